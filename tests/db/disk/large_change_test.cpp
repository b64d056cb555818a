// Rewritten columns hold what a change row by row would have left.

#include <gtest/gtest.h>

#include <future>
#include <mutex>
#include <random>

#include "db/disk/column_files.h"
#include "db/disk/large_change.h"
#include "db/disk/tables.h"
#include "other_size.h"
#include "temp_dir.h"

namespace vor::db::disk {
namespace {

TEST(large_change, does_what_the_change_row_by_row_does) {
    const temp_dir dir;
    db base(dir / "qdb");
    const char* const columns = "a i32! b double c string08 d u08#";
    tab& anew = *make_table(base, "anew", columns);
    tab& in_place = *make_table(base, "in_place", columns);
    std::mt19937 dice(7);
    i32 fresh = 100;
    u64 done = 0, refused = 0;
    for (int round = 0; round < 60 && !HasFailure(); ++round) {
        SCOPED_TRACE(round);
        while (in_place.rows() < 10) {
            const std::string row = std::to_string(fresh) + " -0 s" + std::to_string(dice() % 3) +
                                    ' ' + std::to_string(fresh % 100);
            ++fresh;
            ASSERT_TRUE(insert(anew, row) && insert(in_place, row));
        }
        id_list ids;
        in_place.all_id(ids);
        if (dice() % 2) std::shuffle(ids.begin(), ids.end(), dice);
        ids.size = 1 + dice() % ids.size;
        if (round % 5 == 0) {
            EXPECT_EQ(run(anew, large_change(anew, ids)), in_place.del(ids) == ids.size);
        } else {
            // A unique value can be reused once the row that had it has changed.
            adt::vector<val> old;
            in_place.select_from_id("a", ids, old);
            adt::vector<dataset::col> values;
            values.resize(2);
            for (u64 i = 0; i < ids.size; ++i) {
                const val taken[] = {i ? old[i - 1] : val(fresh++),
                                     i + 1 < ids.size ? old[i + 1] : val(fresh++),
                                     val(i32(90 + dice() % u32(fresh - 90)))};
                values[0].add(0, taken[round % 3]);
                values[1].add(0, val(double(dice() % 3)));
            }
            const bool updated = in_place.update(words("a b"), values, ids);
            EXPECT_EQ(run(anew, large_change(anew, words("a b"), values, ids)), updated);
            ++(updated ? done : refused);
        }
        EXPECT_EQ(show(anew), show(in_place));
        EXPECT_EQ(faults(anew), "");
        EXPECT_EQ(anew.now_id(), in_place.now_id());
    }
    EXPECT_GT(done, 10u);
    EXPECT_GT(refused, 10u);
}

// Deleting scattered rows in place costs more than deleting neighbours.
TEST(large_change, pays_from_fewer_rows_on_when_they_lie_apart) {
    const temp_dir dir;
    const other_size any("rows of a large change", 2);
    db base(dir / "qdb");
    tab& table = *make_table(base, "t", "a i32");
    for (int row = 0; row < 8000; ++row) ASSERT_TRUE(insert(table, "1"));
    const struct {
        u64 rows, step;
        bool deletes, pays;
    } cases[] = {{488, 1, true, false}, {489, 1, true, true},    {20, 400, true, false},
                 {21, 380, true, true}, {160, 64, false, false}, {161, 64, false, true}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.rows);
        id_list ids;
        for (u64 i = 0; i < c.rows; ++i) ids.push_back(1 + i * c.step);
        EXPECT_EQ(large_change::pays(table, ids, c.deletes), c.pays);
    }
}

// Another thread may build the table's columns as soon as run() returns.
TEST(large_change, leaves_no_files_when_it_is_refused) {
    const temp_dir dir;
    db base(dir / "qdb");
    tab& table = *make_table(base, "t", "a i32 b i32!");
    ASSERT_TRUE(insert(table, "1 1") && insert(table, "2 2"));
    adt::vector<dataset::col> values;
    values.resize(2);
    for (dataset::col& column : values) column.add(0, val(2));
    EXPECT_FALSE(run(table, large_change(table, words("a b"), values, ids({1}))));
    leftovers left;
    EXPECT_TRUE(find_leftovers(dir / "qdb/t", left));
    EXPECT_EQ(left.with_new.size, 0u);
}

// A load keeps its files beside the columns until it gets the table's lock. A truncation waits for
// the load; any other change is refused and must find its rows again.
TEST(large_change, leaves_the_files_of_a_load_alone) {
    const temp_dir dir;
    db base(dir / "qdb");
    tab& table = *make_table(base, "t", "a i32!");
    ASSERT_TRUE(insert(table, "1") && insert(table, "2"));
    std::unique_lock load(table.building);
    const auto beside = [](auto work) { return std::async(std::launch::async, work); };
    EXPECT_FALSE(beside([&] { return run(table, large_change(table, ids({1}))); }).get());
    EXPECT_EQ(show(table), "1:1 2:2");
    auto truncation = beside([&] { return run(table, large_change(table)); });
    {
        const std::lock_guard alone(table.lock);
        EXPECT_TRUE(insert(table, "3"));
    }
    load.unlock();
    EXPECT_TRUE(truncation.get());
    EXPECT_EQ(show(table), "");
}

// A truncation empties whatever the table holds by then.
TEST(large_change, truncates_a_table_that_somebody_has_changed) {
    const temp_dir dir;
    db base(dir / "qdb");
    tab& table = *make_table(base, "t", "a i32!");
    ASSERT_TRUE(insert(table, "1"));
    large_change change(table);
    ASSERT_TRUE(add_columns(table, "b i32") && insert(table, "2 2"));
    EXPECT_TRUE(run(table, std::move(change)));
    EXPECT_TRUE(insert(table, "3 3"));
    EXPECT_EQ(show(table), "1:3,3");
    EXPECT_EQ(faults(table), "");
}

}  // namespace
}  // namespace vor::db::disk
