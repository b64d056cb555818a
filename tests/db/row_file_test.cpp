// Result sets written to files.

#include <gtest/gtest.h>

#include <fstream>
#include <sstream>

#include "db/sets.h"
#include "temp_dir.h"

using namespace vor::db::disk;

namespace {

std::string content(const xstring& path) {
    std::ostringstream out;
    out << std::ifstream(path.data).rdbuf();
    return out.str();
}

const dataset rows = table({"id", "my name"}, {{val(1), str("a,b")}, {val(1e-20), val()}});
// Its decimals wouldn't fit into a cell.
const dataset large = table({"d"}, {{val(-1e300)}});

}  // namespace

TEST(row_file, formats) {
    const temp_dir dir;
    ASSERT_TRUE(rows.export_csv(dir / "csv", ";", false, false));
    EXPECT_EQ(content(dir / "csv"), "id;my name\n1;a,b\n1e-20;");
    ASSERT_TRUE(rows.export_csvs(dir / "csvs", ",", false, false));
    EXPECT_EQ(content(dir / "csvs"), "id,my name\n1,612c62\n1e-20,");
    ASSERT_TRUE(large.export_csv(dir / "large", ",", false, false));
    EXPECT_EQ(content(dir / "large"), "d\n-1e+300");

    const dataset full = table({"id", "my name"}, {{val(1), str("a\"b")}});
    ASSERT_TRUE(full.export_sql(dir / "sql", "1t", "create;", false, false));
    EXPECT_EQ(content(dir / "sql"),
              "create;\ninsert into [1t] (id, [my name] ) values ( 1u4, \"\\x61\\x22\\x62\" );");

    const dataset none = table({"a", "b"}, {});
    ASSERT_TRUE(none.export_csv(dir / "none", ",", false, false));
    EXPECT_EQ(content(dir / "none"), "a,b\n");
    EXPECT_FALSE(dataset().export_csv(dir / "nothing", ",", false, false));
    EXPECT_FALSE(std::ifstream((dir / "nothing").data));
}

TEST(row_file, existing_files) {
    const temp_dir dir;
    const dataset one = table({"a"}, {{val(1)}}), two = table({"a"}, {{val(2)}, {val(3)}});
    const xstring path = dir / "f";
    ASSERT_TRUE(one.export_csv(path, ",", false, true));
    ASSERT_TRUE(two.export_csv(path, ",", true, true));
    EXPECT_EQ(content(path), "a\n1\n2\n3");

    testing::internal::CaptureStdout();
    EXPECT_FALSE(two.export_csvs(path, ",", false, false));
    EXPECT_EQ(testing::internal::GetCapturedStdout(),
              std::string("exists csvs file named ") + path.data + '\n');
    EXPECT_EQ(content(path), "a\n1\n2\n3");

    ASSERT_TRUE(two.export_csv(path, ",", true, false));
    EXPECT_EQ(content(path), "a\n2\n3");
}

TEST(row_file, full_disk_is_a_failure) {
    EXPECT_FALSE(rows.export_csv("/dev/full", ",", true, false));
    EXPECT_FALSE(rows.export_sql("/dev/full", "t", "", false, true));
}
