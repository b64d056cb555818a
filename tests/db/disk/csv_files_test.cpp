// The same small CSV files through the three ways into a table: import appends rows, both loads
// replace them.

#include <fstream>

#include "db/disk/tables.h"
#include "temp_dir.h"

#include <gtest/gtest.h>

namespace vor::db::disk {
namespace {

const std::string old = "1:2020-01-01,9,old";
const std::string long_text(257, 'x');

struct file_case {
    const char* name;
    std::string text;
    // What the table holds then, and the line that was printed by a refusal.
    std::string imported, import_refused;
    std::string loaded, load_refused;
    bool hex = false;
};

const file_case cases[] = {
    {"blank lines, columns in any order", "\nd,id,s\n2024-01-02,1,x\n\n2024-01-03,2,y",
     old + " 2:2024-01-02,1,x 3:2024-01-03,2,y", "", "1:2024-01-02,1,x 2:2024-01-03,2,y", ""},
    {"hexadecimal texts", "d,id,s\n2024-01-02,31,6162\n", old + " 2:2024-01-02,31,ab", "",
     "1:2024-01-02,31,ab", "", true},
    {"an empty text at the end of a line", "id,d,s\n1,2024-01-02,\n", old + " 2:2024-01-02,1,", "",
     "1:2024-01-02,1,", ""},
    {"empty cells", "id,d,s\n,,\n", old + " 2:0000-00-00,0,", "", "1:0000-00-00,0,", ""},
    {"no number", "id,d,s\n12ab,2024-01-02,x\n", old, "import csv failed at the 1 line: 12ab...",
     old, "load column named id failed!"},
    {"an empty file", "", old, "", old, "load column named d failed!"},
    {"no rows", "id,d,s\n", old, "", old, ""},
    {"no such date", "d,id,s\n2024-01-02,1,x\n2023-02-29,2,y\n", old + " 2:2024-01-02,1,x",
     "import csv failed at the 2 line: 2023-02-29...", old, "load column named d failed!"},
    {"a unique value twice", "id,d,s\n1,2024-01-02,x\n1,2024-01-03,y\n", old + " 2:2024-01-02,1,x",
     "import csv failed at the 2 line: 1...", old, "the column named id insert failed."},
    {"a number out of range", "id,d,s\n1,2024-01-02,x\n4294967296,2024-01-03,y\n",
     old + " 2:2024-01-02,1,x", "import csv failed at the 2 line: 4294967296...", old,
     "load column named id failed!"},
    {"a cell that is too long", "id,d,s\n1,2024-01-02," + long_text + "\n", old,
     "import csv failed at the 1 line: 1...", old, "load column named s failed!"},
    {"too many digits", "id,d,s\n1,2024-01-02," + long_text + long_text + "\n", old,
     "import csvs failed at the 1 line: 1...", old, "load column named s failed!", true},
    {"a missing column", "id,d\n1,2024-01-02\n", old, "import csv failed at the 1 line: 1...", old,
     "load column named s failed!"},
    {"a column twice", "id,d,id\n1,2024-01-02,2\n", old, "import csv failed at the 1 line: 1...",
     old, "load column named id failed!"},
    {"another column", "id,d,s,z\n1,2024-01-02,x,7\n", old, "not such column named z",
     "1:2024-01-02,1,x", ""},
    {"a short line", "id,d,s\n1,2024-01-02,x\n2,y\n", old,
     "the column count is cant match at line 3", old, "the column count is cant match at line 3"},
};

class csv_files : public testing::Test {
protected:
    csv_files() : base(dir / "qdb") { table = make_table(base, "t", "id u32! s string08 d date"); }

    void expect(const std::string& rows, const std::string& refused,
                const std::function<bool()>& read) {
        table->truncate();
        insert(*table, "2020-01-01 9 old");
        testing::internal::CaptureStdout();
        const bool done = read();
        EXPECT_EQ(testing::internal::GetCapturedStdout(), refused.empty() ? "" : refused + "\n");
        EXPECT_EQ(done, refused.empty());
        EXPECT_EQ(show(*table), rows);
        EXPECT_EQ(faults(*table), "");
        EXPECT_TRUE(insert(*table, "2020-01-02 99 next"));
    }

    temp_dir dir;
    const xstring file = dir / "t.csv";
    db base;
    tab* table;
};

TEST_F(csv_files, give_the_same_rows_or_the_listed_refusal) {
    for (const file_case& c : cases) {
        std::ofstream(str(file)) << c.text;
        {
            SCOPED_TRACE(std::string("import: ") + c.name);
            expect(c.imported, c.import_refused,
                   [&] { return table->import_csv(file, ",", c.hex); });
        }
        {
            SCOPED_TRACE(std::string("load: ") + c.name);
            expect(c.loaded, c.load_refused,
                   [&] { return table->load_columns(file, ",", c.hex, false); });
        }
        SCOPED_TRACE(std::string("big load: ") + c.name);
        std::string refused = c.load_refused;
        if (refused.rfind("load column named ", 0) == 0) {
            refused =
                "export filed '" + refused.substr(18, refused.find(" failed!") - 18) + "' failed";
        }
        expect(c.loaded, refused, [&] { return table->load_columns(file, ",", c.hex, true); });
    }
}

// More rows than are kept in memory, and more than an import keeps in one unit.
TEST_F(csv_files, many_rows) {
    constexpr u64 rows = 100'000;
    {
        std::ofstream out(str(file));
        out << "id;s;d\n";
        for (u64 i = 0; i < rows; ++i)
            out << (i * 7919) % rows << ";n" << i % 10 << ";2024-01-02\n";
    }
    for (const bool load : {true, false}) {
        table->truncate();
        ASSERT_TRUE(load ? table->load_columns(file, ";", false, false)
                         : table->import_csv(file, ";", false));
        EXPECT_EQ(table->rows(), rows);
        EXPECT_EQ(table->now_id(), rows);
        id_list one;
        EXPECT_TRUE(table->find_id("id", op_type::eq, val(u32{7919}), {}, one));
        EXPECT_EQ(show(one), "2");
        id_list some;
        EXPECT_TRUE(table->find_id("s", op_type::eq, val(fs_str<8>("n3", 2)), {}, some));
        EXPECT_EQ(some.size, rows / 10);
    }
}

}  // namespace
}  // namespace vor::db::disk
