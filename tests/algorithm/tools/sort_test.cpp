#include "algorithm/tools/sort.h"

#include <gtest/gtest.h>

#include "algorithm/tools/run_file.h"
#include "db/types.h"
#include "temp_dir.h"

using namespace vor::algorithm::sort::cg;

TEST(sort, merging_takes_equal_elements_from_the_second_run_first) {
    using entry = vor::db::mem::idx_sv<i32>;
    const entry a[] = {{{1, 1}}, {{10, 2}}}, b[] = {{{20, 2}}, {{3, 3}}};
    entry both[4];
    merge_sorted(a, 2, b, 2, both);
    std::string ids;
    for (const entry& e : both) ids += std::to_string(e.row_id) + " ";
    EXPECT_EQ(ids, "1 20 10 3 ");
}

TEST(sort, runs_in_files) {
    const temp_dir dir;
    const auto path = dir / "run";
    EXPECT_TRUE(external::write_str(path.data, "old", 3, false));
    EXPECT_TRUE(external::write_str(path.data, "abc", 3, false));
    EXPECT_TRUE(external::write_str(path.data, "def", 3, true));
    char slice[] = "....";
    EXPECT_FALSE(external::read_splice(path, slice, 7, 4));
    EXPECT_STREQ(slice, "....");
    EXPECT_TRUE(external::read_splice(path, slice, 2, 4));
    EXPECT_STREQ(slice, "cdef");
    EXPECT_FALSE(external::write_str(dir.path.c_str(), "a", 1, true));
}
