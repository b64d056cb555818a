#include "disk_adt/avl_t.h"

#include <gtest/gtest.h>

#include <optional>
#include <random>

#include "db/types.h"
#include "disk_adt/tree_check.h"
#include "util/settings.h"

namespace vor::disk_adt {
namespace {

using db::field_sv;
using db::mem::idx_rsv;
using db::mem::idx_sv;

TEST(avl_t, a_given_sequence_gives_the_same_file) {
    tree_files files;
    using tree_t = avl_t<field_sv<i32>, true>;
    tree_t tree(files.open(tree_t::rec_len), 20);
    for (i64 step : {9, 4, 1, 12, -4, 3, 4, 8, -3, -1, 5, -12}) {
        const field_sv<i32> row = {static_cast<u64>(std::abs(step)), 0};
        ASSERT_TRUE(step > 0 ? tree.insert(row) : tree.erase(row)) << step;
    }

    // These records result from all six cases of a rotation, both neighbours and reused slots.
    constexpr i64 none = -1;
    const struct {
        i64 slot, parent, left, right;
        u64 size, row;
        int balance;
    } expected[] = {
        {1, 3, 5, none, 2, 9, 1},
        {3, none, 4, 1, 4, 5, -1},
        {4, 3, none, none, 1, 4, 0},
        {5, 1, none, none, 1, 8, 0},
    };
    const auto pos = [](i64 slot) { return slot == none ? no_node : slot * tree_t::rec_len; };
    EXPECT_EQ(tree.root(), pos(3));
    for (const auto& e : expected) {
        SCOPED_TRACE(e.slot);
        const u8* node = tree.store().view(pos(e.slot));
        EXPECT_EQ(get_field<i64>(node, 0), pos(e.parent));
        EXPECT_EQ(get_field<i64>(node, 8), pos(e.left));
        EXPECT_EQ(get_field<i64>(node, 16), pos(e.right));
        EXPECT_EQ(get_field<u64>(node, 24), e.size);
        EXPECT_EQ(get_field<u64>(node, 32), e.row);
        EXPECT_EQ(get_field<i8>(node, 48), e.balance);
    }
    ASSERT_EQ(tree.store().free_count(), 2u);
    EXPECT_EQ(tree.store().free_at(0), pos(2));
    EXPECT_EQ(tree.store().free_at(1), pos(0));
}

TEST(avl_t, many_rows_change_in_one_walk) {
    using E = idx_rsv<i32>;
    std::mt19937 random(1);
    for (const u64 part : {1, 2, 7, 1000}) {
        SCOPED_TRACE(part);
        tree_files files;
        avl_t<E, false> tree(files.open(avl_t<E, false>::rec_len), 2);
        std::vector<E> expected;
        adt::vector<u64> changed;
        entry_sorter<E> fresh(16, files.dir / "sorted");
        for (u64 id = 1; id <= 3000; ++id) {
            E row{{id, static_cast<i32>(random() % 500)}};
            ASSERT_TRUE(tree.insert(row));
            if (id % part == 0) {
                changed.push_back(id);
                row.value = static_cast<i32>(random() % 900);
                ASSERT_TRUE(fresh.add(row));
            }
            expected.push_back(row);
        }
        const auto expect_rows = [&] {
            std::sort(expected.begin(), expected.end(), adt::key_less<E>);
            tree_check check(tree);
            EXPECT_TRUE(check.is_sound());
            ASSERT_EQ(check.entries.size(), expected.size());
            for (u64 i = 0; i < expected.size(); ++i) {
                EXPECT_EQ(check.entries[i].row_id, expected[i].row_id);
                EXPECT_EQ(check.entries[i].value, expected[i].value);
            }
        };
        const row_set rows(changed);
        EXPECT_TRUE(tree.exchange(rows, fresh));
        expect_rows();
        EXPECT_TRUE(tree.erase_rows(rows));
        std::erase_if(expected, [&](const E& e) { return e.row_id % part == 0; });
        expect_rows();

        for (const u64 id : changed) {  // where the others were
            expected.push_back({{id, static_cast<i32>(random() % 900)}});
            ASSERT_TRUE(tree.insert(expected.back()));
        }
        expect_rows();
        EXPECT_EQ(tree.store().slots(), 3000u);
    }
}

// Whether an entry counts as equal to the stored one, {5, 42}: insert then refuses it, and erase
// removes the stored one.
template <class E, bool sized>
void expect_same(E other, bool same) {
    tree_files files;
    avl_t<E, sized> tree(files.open(avl_t<E, sized>::rec_len), 2);
    E stored;
    stored.row_id = 5;
    stored.value = 42;
    ASSERT_TRUE(tree.insert(stored));
    EXPECT_EQ(tree.insert(other), !same);
    if (!same) {
        EXPECT_TRUE(tree.erase(other));
    }
    EXPECT_EQ(tree.erase(other), same);
    EXPECT_EQ(tree.root() == no_node, same);
}

TEST(avl_t, tells_entries_apart_by_the_order_of_its_kind) {
    const struct {
        u64 row;
        i32 value;
        bool in_rows, in_unique, in_repeat;
    } cases[] = {
        {5, 42, true, true, true},
        {5, 43, true, false, false},
        {6, 42, false, true, false},
        {6, 43, false, false, false},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.row << ", " << c.value);
        const field_sv<i32> e = {c.row, c.value};
        expect_same<field_sv<i32>, true>(e, c.in_rows);
        expect_same<idx_sv<i32>, false>({e}, c.in_unique);
        expect_same<idx_rsv<i32>, false>({e}, c.in_repeat);
    }
}

TEST(avl_t, a_damaged_link_ends_the_way) {
    tree_files files;
    using tree_t = avl_t<field_sv<i32>, true>;
    tree_t tree(files.open(tree_t::rec_len), 20);
    for (u64 row : {2, 1, 3}) ASSERT_TRUE(tree.insert({row, 0}));
    const i64 above = tree.root();  // a link that makes an endless loop
    for (i64 nowhere : {i64{1}, i64{1000} * tree_t::rec_len, i64{-50}, above}) {
        SCOPED_TRACE(nowhere);
        operation damage(tree.store());
        set_field(tree.store().edit(tree.root()), right_at, nowhere);
        ASSERT_TRUE(damage.commit());
        EXPECT_FALSE(tree.insert({4, 0}));
        const field_sv<i32> behind = {3, 0};
        tree.approach(&behind, 1);
        EXPECT_FALSE(tree.erase(behind));
        EXPECT_TRUE(tree.replace({1, 7}));
    }
}

TEST(avl_t, never_takes_a_node_for_a_free_slot) {
    tree_files files;
    using tree_t = avl_t<field_sv<i32>, true>;
    tree_t tree(files.open(tree_t::rec_len), 20);
    for (u64 row : {2, 1, 3}) ASSERT_TRUE(tree.insert({row, 0}));
    for (i64 slot : {0, 2}) {
        operation damage(tree.store());
        tree.store().free(slot * tree_t::rec_len);
        tree.store().free(1);  // no record begins there
        ASSERT_TRUE(damage.commit());
        EXPECT_TRUE(tree.insert({slot + 7ul, 0}));
        tree_check check(tree);
        EXPECT_TRUE(check.is_sound());
    }
}

TEST(avl_t, reads_ahead_only_into_free_memory) {
    tree_files files;
    using tree_t = avl_t<field_sv<i32>, true>;
    {
        tree_t tree(files.open(tree_t::rec_len), 20);
        for (u64 row = 1; row <= 30000; ++row) ASSERT_TRUE(tree.insert({row, 0}));
    }
    frame_pool::set_limit(128);
    tree_t tree(files.open(tree_t::rec_len), 20);
    tree.cache(1);
    EXPECT_FALSE(frame_pool::is_full());
    frame_pool::set_limit(0);
}

// ---- Random changes against a sorted set

template <class T>
T value_of(int i) {
    if constexpr (std::is_same_v<T, db::disk::fs_str<16>>) {
        const std::string text = std::to_string(i);
        return {text.data(), text.size()};
    } else if constexpr (std::is_same_v<T, date_time>) {
        return {{2024, 1, static_cast<u8>(i)}, {0, 0, 0, 0}};
    } else {
        return i;
    }
}

template <class E>
struct less {
    bool operator()(const E& a, const E& b) const { return adt::key_less(a, b); }
};

template <class E>
bool same(const E& a, const E& b) {
    return a.row_id == b.row_id && std::memcmp(&a.value, &b.value, sizeof a.value) == 0;
}

template <class E, bool sized>
void change_at_random(u16 cache_level) {
    using tree_t = avl_t<E, sized>;
    tree_files files;
    std::optional<tree_t> tree;
    tree.emplace(files.open(tree_t::rec_len), cache_level);
    std::set<E, less<E>> model;

    std::mt19937 random(1);
    const auto up_to = [&](int n) { return static_cast<int>(random() % n); };
    for (int step = 0; step < 2000; ++step) {
        SCOPED_TRACE(step);
        E e;
        e.row_id = up_to(40);
        e.value = value_of<decltype(e.value)>(up_to(sized ? 1000 : 7));
        const auto stored = model.find(e);
        const int action = up_to(100);
        if (action < 49) {
            ASSERT_EQ(tree->insert(e), stored == model.end());
            model.insert(e);
        } else if (action < 90) {
            ASSERT_EQ(tree->erase(e), stored != model.end());
            if (stored != model.end()) model.erase(stored);
        } else if (action < 99) {
            ASSERT_EQ(tree->replace(e), stored != model.end());
            if (stored != model.end()) model.insert(model.erase(stored), e);
        } else {
            tree.reset();
            tree.emplace(files.open(tree_t::rec_len), cache_level);
        }

        if (step % 10 != 0 && action < 99) continue;
        tree_check check(*tree);
        ASSERT_TRUE(check.is_sound());
        ASSERT_TRUE(std::equal(check.entries.begin(), check.entries.end(), model.begin(),
                               model.end(), same<E>));
        if (sized) {
            ASSERT_EQ(tree->size(), model.size());
        }
    }
}

template <class T>
void change_all_kinds_at_random() {
    const u32 usual = util::write_cache_count;
    for (u32 cache : {0, 3, 8192}) {
        for (u16 level : {0, 2, 20}) {
            SCOPED_TRACE(testing::Message() << "cache " << cache << ", level " << level);
            util::write_cache_count = cache;
            change_at_random<field_sv<T>, true>(level);
            change_at_random<idx_sv<T>, false>(level);
            change_at_random<idx_rsv<T>, false>(level);
        }
    }
    util::write_cache_count = usual;
}

TEST(avl_t, equals_a_sorted_set_i32) {
    change_all_kinds_at_random<i32>();
}
TEST(avl_t, equals_a_sorted_set_string16) {
    change_all_kinds_at_random<db::disk::fs_str<16>>();
}
TEST(avl_t, equals_a_sorted_set_datetime) {
    change_all_kinds_at_random<date_time>();
}

}  // namespace
}  // namespace vor::disk_adt
