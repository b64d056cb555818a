#include "disk_adt/bulk_build.h"

#include <gtest/gtest.h>

#include <random>

#include "db/types.h"
#include "disk_adt/entry_sorter.h"
#include "disk_adt/tree_check.h"
#include "disk_adt/tree_reads.h"
#include "other_size.h"

namespace {

using namespace vor::disk_adt;
using vor::db::field_sv;
using vor::db::mem::idx_rsv;

// Replaces the content of a tree by the entries 1 to n.
template <class E>
void build(const tree_files& files, node_store& store, u64 n, bool sized) {
    const auto data = files.dir / "t.dt.new", free = files.dir / "t.us.new";
    balanced_writer writer(data, free, n, layout_of<E>(sized));
    for (u64 i = 1; i <= n; ++i) {
        E e;
        e.row_id = i;
        e.value = static_cast<i32>(i);
        ASSERT_TRUE(writer.put(e));
    }
    ASSERT_TRUE(writer.finish());
    ASSERT_TRUE(swap_in(store));
}

TEST(balanced_writer, puts_entry_i_into_slot_i) {
    constexpr i64 no = -1;
    struct node {
        i64 parent, left, right;  // slots
        u64 size;
        int balance;
    };
    const std::vector<node> trees[] = {
        {{no, no, no, 1, 0}},
        {{no, no, 1, 2, -1}, {0, no, no, 1, 0}},
        {{1, no, no, 1, 0}, {no, 0, 2, 3, 0}, {1, no, no, 1, 0}},
        {{1, no, no, 1, 0}, {no, 0, 2, 4, -1}, {1, no, 3, 2, -1}, {2, no, no, 1, 0}},
        {{1, no, no, 1, 0},
         {3, 0, 2, 3, 0},
         {1, no, no, 1, 0},
         {no, 1, 5, 8, -1},
         {5, no, no, 1, 0},
         {3, 4, 6, 4, -1},
         {5, no, 7, 2, -1},
         {6, no, no, 1, 0}},
    };
    for (const bool sized : {true, false}) {
        for (const auto& nodes : trees) {
            SCOPED_TRACE(testing::Message() << nodes.size() << (sized ? " sized" : ""));
            tree_files files;
            const auto layout = layout_of<field_sv<i32>>(sized);
            const i64 len = layout.rec_len();
            auto store = files.open(len);
            build<field_sv<i32>>(files, *store, nodes.size(), sized);

            for (u64 i = 0; i < nodes.size(); ++i) {
                const u8* record = store->view(i * len);
                const node& want = nodes[i];
                const auto pos = [&](i64 slot) { return slot == no ? no : slot * len; };
                EXPECT_EQ(get_field<i64>(record, parent_at), pos(want.parent)) << i;
                EXPECT_EQ(get_field<i64>(record, left_at), pos(want.left)) << i;
                EXPECT_EQ(get_field<i64>(record, right_at), pos(want.right)) << i;
                EXPECT_TRUE(!sized || get_field<u64>(record, subtree_size_at) == want.size) << i;
                EXPECT_EQ(get_field<i8>(record, layout.balance_at()), want.balance) << i;
                EXPECT_EQ(store->root() == pos(i), want.parent == no) << i;
            }
        }
    }
}

TEST(balanced_writer, makes_sound_trees_of_any_size) {
    for (u64 n : {0, 1, 2, 5, 6, 7, 9, 30, 31, 32, 33, 100, 1000, 30000}) {
        SCOPED_TRACE(n);
        tree_files files;
        avl_t<field_sv<i32>, true> tree(files.open(row_tree<i32>::rec_len), 20);
        // The old content of the tree must leave nothing behind, not even free slots.
        for (u64 id = 1; id <= 40; ++id) ASSERT_TRUE(tree.insert({id, 7}));
        for (u64 id = 1; id <= 40; id += 3) ASSERT_TRUE(tree.erase({id, 0}));
        build<field_sv<i32>>(files, tree.store(), n, true);

        tree_check check(tree);
        EXPECT_TRUE(check.is_sound());
        ASSERT_EQ(check.entries.size(), n);
        for (u64 i = 0; i < n; ++i) ASSERT_EQ(check.entries[i].value, static_cast<i32>(i + 1));
        EXPECT_TRUE(tree.insert({n + 1, 0}));
        EXPECT_EQ(tree.size(), n + 1);
    }
}

// With groups of two levels and more, every size meets each border between them.
TEST(balanced_writer, makes_sound_indexes_of_any_size) {
    using index = avl_t<idx_rsv<i32>, false>;
    for (const u64 together : {1, 7, 12}) {
        const other_size group("bytes of a group of levels", together * index::rec_len);
        const other_size block("bytes of a built block", 5 * index::rec_len);
        tree_files files;
        index tree(files.open(index::rec_len), 20);
        for (u64 n = 0; n <= 300; ++n) {
            SCOPED_TRACE(testing::Message() << n << ", together " << together);
            build<idx_rsv<i32>>(files, tree.store(), n, false);
            tree_check check(tree);
            ASSERT_TRUE(check.is_sound());
            ASSERT_EQ(check.entries.size(), n);
            for (u64 i = 0; i < n; ++i) ASSERT_EQ(check.entries[i].row_id, i + 1);
        }
    }
}

TEST(balanced_writer, makes_indexes_whose_searches_read_few_blocks) {
    using index = avl_t<idx_rsv<i32>, false>;
    constexpr u64 n = 100000, block = 8160 / index::rec_len * index::rec_len;
    tree_files files;
    index tree(files.open(index::rec_len), 20);
    build<idx_rsv<i32>>(files, tree.store(), n, false);
    u64 blocks = 0;
    for (u64 slot = 0; slot < n; ++slot) {
        std::set<u64> on_the_way;
        for (i64 pos = slot * index::rec_len; pos != no_node; pos = tree.p_node(pos))
            on_the_way.insert(pos / block);
        blocks += on_the_way.size();
    }
    EXPECT_LT(blocks,
              4 * n);  // 17 levels in three groups; some of their subtrees lie in two blocks
}

TEST(balanced_writer, leaves_no_file_unless_finished) {
    tree_files files;
    const auto data = files.dir / "new.dt", free = files.dir / "new.us";
    {
        balanced_writer writer(data, free, 2, layout_of<field_sv<i32>>(true));
        EXPECT_TRUE(writer.put(field_sv<i32>{1, 1}));
        EXPECT_FALSE(writer.finish());  // one is missing
    }
    EXPECT_FALSE(file_exists(data));
    EXPECT_FALSE(file_exists(free));
}

// A statement may sort while the column is being loaded.
TEST(entry_sorter, leaves_files_that_are_built_in_its_place) {
    tree_files files;
    const auto data = files.dir / "new.dt", free = files.dir / "new.us";
    balanced_writer writer(data, free, 0, layout_of<field_sv<i32>>(true));
    entry_sorter<idx_rsv<i32>> sorter(1, data);
    for (u64 id = 1; id <= 3; ++id) ASSERT_TRUE(sorter.add({{id, 0}}));
    EXPECT_TRUE(writer.finish());
    EXPECT_TRUE(file_exists(data));
}

TEST(entry_sorter, agrees_with_a_plain_sort) {
    temp_dir dir;
    std::mt19937 rnd(7);
    for (u64 run_length : {1, 4, 64, 100000}) {
        for (u64 n : {0, 1, 3, 4, 5, 8, 30, 1000}) {
            SCOPED_TRACE(testing::Message() << n << " in runs of " << run_length);
            entry_sorter<idx_rsv<i32>> sorter(run_length, dir / "run");
            std::vector<idx_rsv<i32>> want;
            for (u64 id = 1; id <= n; ++id) {
                want.push_back({{id, static_cast<i32>(rnd() % 20) - 10}});
                ASSERT_TRUE(sorter.add(want.back()));
            }
            std::sort(want.begin(), want.end(), vor::adt::key_less<idx_rsv<i32>>);

            ASSERT_EQ(sorter.count(), n);
            idx_rsv<i32> e;
            for (const auto& w : want) {
                ASSERT_TRUE(sorter.next(e));
                ASSERT_EQ(e.row_id, w.row_id);
                ASSERT_EQ(e.value, w.value);
            }
            EXPECT_FALSE(sorter.next(e));
            EXPECT_TRUE(std::filesystem::is_empty(dir.path));
        }
    }
}

}  // namespace
