#include "disk_adt/tree_reads.h"

#include <gtest/gtest.h>
#include <malloc.h>

#include <random>

#include "disk_adt/tree_check.h"
#include "other_size.h"

namespace vor::disk_adt {
namespace {

using tree_t = row_tree<i32>;

// Checks every row, absent row, rank and range against the stored ids. A row's value is 10 * id.
void expect_rows(const tree_t& tree, const std::vector<u64>& ids) {
    for (u64 id = 0; id <= 40; ++id) {
        const bool there = std::binary_search(ids.begin(), ids.end(), id);
        const i64 pos = find_node(tree, id);
        ASSERT_EQ(pos != no_node, there) << id;
        const auto row = entry_at(tree, pos);
        EXPECT_EQ(row.row_id, there ? id : 0);
        EXPECT_EQ(row.value, there ? static_cast<i32>(10 * id) : 0);
    }
    const other_size large("bytes of a file whose rows are read alone", 0);
    for (u64 step : {1, 2, 12, 7}) {
        row_lookup lookup(tree);
        if (step == 7) tree.values().has_read(1);  // from now on they are in memory
        for (u64 id = 0; id <= 45; id += step) {
            const u8* entry = lookup.find(id, step > 2);
            ASSERT_EQ(entry != nullptr, std::binary_search(ids.begin(), ids.end(), id)) << id;
            if (entry) {
                EXPECT_EQ(stored_entry<i32>(entry).value, static_cast<i32>(10 * id));
            }
        }
    }
    const u64 n = ids.size();
    for (u64 i = 0; i < n; ++i) EXPECT_EQ(select(tree, i).row_id, ids[i]);
    for (u64 i : {n, n + 1, ~u64{0}}) EXPECT_EQ(select(tree, i).row_id, 0u);
    EXPECT_EQ(entry_at(tree, min_node(tree)).row_id, n ? ids.front() : 0);
    EXPECT_EQ(entry_at(tree, max_node(tree)).row_id, n ? ids.back() : 0);

    for (u64 from = 0; from <= n; ++from) {
        for (u64 to : {from, from + 3, n - 1, ~u64{0}}) {
            SCOPED_TRACE(testing::Message() << from << " to " << to);
            adt::vector<u64> out;
            out.resize(50);
            range(tree, from, to, out);
            if (from >= n) {
                EXPECT_EQ(out.size, 50u);
                continue;
            }
            ASSERT_EQ(out.size, std::min(to, n - 1) - from + 1);
            EXPECT_TRUE(std::equal(out.begin(), out.end(), ids.begin() + from));
        }
    }
}

TEST(tree_reads, by_row_id_and_rank) {
    tree_files files;
    tree_t tree(files.open(tree_t::rec_len), 3);
    std::vector<u64> ids;
    const auto insert = [&](u64 id) {
        ASSERT_TRUE(tree.insert({id, static_cast<i32>(10 * id)}));
        ids.insert(std::lower_bound(ids.begin(), ids.end(), id), id);
    };
    expect_rows(tree, ids);

    for (u64 id = 1; id <= 31; ++id) insert(id);  // appended: each in its own slot
    expect_rows(tree, ids);

    std::mt19937 random(5);
    for (int i = 0; i < 8; ++i) {  // gaps: entries move between slots
        const auto gone = ids.begin() + random() % ids.size();
        ASSERT_TRUE(tree.erase({*gone, 0}));
        ids.erase(gone);
        expect_rows(tree, ids);
    }
    for (u64 id = 1; id <= 31; ++id) {  // no gaps and no free slot any more, but no order either
        if (find_node(tree, id) == no_node) insert(id);
    }
    expect_rows(tree, ids);
    ASSERT_TRUE(tree.erase({1, 0}));
    ids.erase(ids.begin());
    insert(39);
    expect_rows(tree, ids);
}

TEST(tree_reads, a_deleted_row_hides_no_later_ones) {
    const other_size large("bytes of a file whose rows are read alone", 0);
    tree_files files;
    tree_t tree(files.open(tree_t::rec_len), 0);
    operation op(tree.store());
    for (u64 id = 1; id <= 20000; ++id) {
        ASSERT_TRUE(tree.ins_i({id, static_cast<i32>(id)}));
        if (id == 2) tree.erase_i({1, 0});  // the next one takes its place
    }
    ASSERT_TRUE(op.commit());
    ASSERT_TRUE(tree.store().close() && tree.store().reopen());

    row_lookup lookup(tree);
    const u64 before = tree.store().reads();
    for (const u64 id : {5000, 10000, 15000}) ASSERT_TRUE(lookup.find(id, true)) << id;
    EXPECT_EQ(tree.store().reads() - before, 4u);  // the first one is looked for at home, too
}

TEST(tree_reads, values_in_memory_take_little_more_than_a_byte_each) {
    tree_files files;
    row_tree<u8> tree(files.open(row_tree<u8>::rec_len), 0);
    constexpr u64 rows = 20000;
    operation op(tree.store());
    for (u64 id = 1; id <= rows; ++id) {
        ASSERT_TRUE(tree.ins_i({id, static_cast<u8>(id)}));
        if (id == 2) tree.erase_i({1, 0});  // later rows are not at home
    }
    ASSERT_TRUE(op.commit());

    const auto find_alone = [&] { return row_lookup(tree).find(rows / 2, true); };
    EXPECT_TRUE(find_alone());
    tree.values().has_read(rows);  // from now on they are in memory
    const u64 before = mallinfo2().uordblks;
    EXPECT_TRUE(find_alone());
    EXPECT_LT(mallinfo2().uordblks, before + rows * 3 / 2);
}

TEST(tree_reads, an_absent_row_has_the_default_value) {
    tree_files files;
    row_tree<date> tree(files.open(row_tree<date>::rec_len), 0);
    EXPECT_EQ(select(tree, 0).value, (date{2020, 10, 16}));
}

}  // namespace
}  // namespace vor::disk_adt
