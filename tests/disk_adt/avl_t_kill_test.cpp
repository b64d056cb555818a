// Changes of a tree that are cut short: by a kill at any moment, or by a full disk.

#include <gtest/gtest.h>

#include "db/types.h"
#include "disk_adt/tools/whole_trees.h"
#include "disk_adt/tree_check.h"
#include "power_cut.h"

namespace vor::disk_adt {
namespace {

using rows = std::vector<u64>;
using tree_t = avl_t<db::field_sv<i32>, true>;

// The smallest tree of this height, higher on the left throughout: its rows from the top down.
void fibonacci(u64 first, int height, std::vector<rows>& levels, u64 level = 0) {
    constexpr u64 size[] = {0, 1, 2, 4, 7, 12};
    if (height <= 0) return;
    if (levels.size() <= level) levels.resize(level + 1);
    const u64 left = size[height - 1];
    levels[level].push_back(first + left);
    fibonacci(first, height - 1, levels, level + 1);
    fibonacci(first + left + 1, height - 2, levels, level + 1);
}

rows fibonacci_rows() {
    std::vector<rows> levels;
    fibonacci(1, 5, levels);
    rows all;
    for (const rows& level : levels) all.insert(all.end(), level.begin(), level.end());
    return all;
}

struct {
    const char* name;
    rows before;
    bool (*change)(tree_t&);
    rows after;
} const cases[] = {
    {"the first row",
     {},
     [](tree_t& t) {
         return t.insert({1, 0});
     },
     {1}},
    {"an insert that rotates twice",
     {50, 20, 60, 10, 30},
     [](tree_t& t) {
         return t.insert({40, 0});
     },
     {10, 20, 30, 40, 50, 60}},
    {"an erase with two repairs",
     fibonacci_rows(),
     [](tree_t& t) {
         return t.erase({12, 0});
     },
     {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11}},
    {"the last row",
     {1},
     [](tree_t& t) {
         return t.erase({1, 0});
     },
     {}},
    {"clear", {2, 1, 3, 4}, [](tree_t& t) { return t.clear(); }, {}},
};

void fill(tree_t& tree, const rows& ids) {
    for (u64 id : ids) ASSERT_TRUE(tree.insert({id, 0}));
}

rows content(const tree_t& tree) {
    tree_check check(tree);
    EXPECT_TRUE(check.is_sound());
    rows ids;
    for (const auto& e : check.entries) ids.push_back(e.row_id);
    return ids;
}

TEST(avl_t_kill, leaves_the_tree_of_before_or_after) {
    for (const auto& c : cases) {
        const temp_dir dir;
        {
            tree_files files(dir);
            tree_t tree(files.open(tree_t::rec_len), 2);
            fill(tree, c.before);
        }
        const auto change = [&] {
            tree_files files(dir);
            tree_t tree(files.open(tree_t::rec_len), 2);
            finished_steps() += c.change(tree);
        };
        const auto check = [&](u64 n) {
            SCOPED_TRACE(testing::Message() << c.name << ", killed at change " << n);
            tree_files files(dir);
            tree_t tree(files.open(tree_t::rec_len), 2);
            rows before = c.before;
            std::sort(before.begin(), before.end());
            const rows now = content(tree);
            EXPECT_TRUE(now == c.after || (now == before && !finished_steps()));
        };
        at_every_kill(dir.path, change, check);
    }
}

TEST(avl_t_kill, a_full_disk_changes_nothing) {
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        temp_dir dir;
        tree_files files(dir);
        tree_t tree(files.open(tree_t::rec_len), 2);
        fill(tree, c.before);
        const rows before = content(tree);
        {
            disk_full_at full(1);
            EXPECT_FALSE(c.change(tree));
            EXPECT_TRUE(full.was_reached());
        }
        EXPECT_EQ(content(tree), before);
        EXPECT_TRUE(c.change(tree));
        EXPECT_EQ(content(tree), c.after);
    }
}

// The journal must not hold changes of a new tree whose files have lost their names.
TEST(avl_t_kill, a_power_cut_after_an_import_leaves_a_sound_tree) {
    for (u64 seed = 0; seed < 20 && !HasFailure(); seed += 4) {
        const temp_dir dir;
        {
            tree_files files(dir);
            ASSERT_TRUE(tree_t(files.open(tree_t::rec_len), 2).insert({5, 0}));
        }
        const auto import_and_insert = [&] {
            tree_files& files = *new tree_files(dir);
            tree_t& tree = *new tree_t(files.open(tree_t::rec_len), 2);
            adt::vector<db::field_sv<i32>> all;
            for (u64 id = 1; id < 9; ++id) all.push_back({id, 0});
            ASSERT_TRUE(tree.mtr_import(all));
            fill(tree, {11, 12, 13});
        };
        const auto check = [&](u64 n) {
            SCOPED_TRACE("cut at change " + std::to_string(n));
            tree_files files(dir);
            const u64 rows = content(tree_t(files.open(tree_t::rec_len), 2)).size();
            EXPECT_TRUE(rows == 1 || rows >= 8) << rows;
        };
        at_every_power_cut(dir.path, "meta.undo.log", import_and_insert, check, {}, seed);
    }
}

}  // namespace
}  // namespace vor::disk_adt
