// The same small CSV files through the three ways into a table: import appends rows, both loads
// replace them.

#include <fstream>
#include <map>
#include <regex>

#include "db/disk/tables.h"
#include "temp_dir.h"
#include "util/settings.h"

#include <gtest/gtest.h>

namespace vor::db::disk {
namespace {

const std::string old = "1:2020-01-01,9,old";

const std::string incomplete = "import csv failed at the 1 line: ";
const std::string quotes =
    "note: quotes have no special meaning: they are part of the cell, and a separator between them "
    "ends it";

std::string unnamed(const std::string& column) {
    return "the first line, split by \",\", must name the column " + column +
           " once\nload column named " + column + " failed!";
}

struct file_case {
    const char* name;
    std::string text;
    // What the table holds afterwards, and the line printed if the file is refused.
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
    {"an empty file", "", old, "", old, unnamed("d")},
    {"no rows", "id,d,s\n", old, "", old, ""},
    {"a unique value twice", "id,d,s\n1,2024-01-02,x\n1,2024-01-03,y\n", old + " 2:2024-01-02,1,x",
     "import csv failed at the 2 line: 1...", old, "the column named id insert failed."},
    {"marks of other systems", "\xef\xbb\xbfid,d,s\r\n\r\n1,2024-01-02,x\r\n",
     old + " 2:2024-01-02,1,x", "", "1:2024-01-02,1,x", ""},
    {"a missing column", "id,d\n1,2024-01-02\n", old, incomplete + "1...", old, unnamed("s")},
    {"a column twice", "id,d,id\n1,2024-01-02,2\n", old, incomplete + "1...", old, unnamed("id")},
    {"another column", "id,d,s,z\n1,2024-01-02,x,7\n", old, "not such column named z",
     "1:2024-01-02,1,x", ""},
    {"quoted names", "\"id\",\"d\",\"s\"\n1,2024-01-02,x\n", old,
     "not such column named \"id\"\n" + quotes, old, unnamed("d") + "\n" + quotes},
    {"a short line", "id,d,s\n1,2024-01-02,x\n2,y\n", old,
     "the column count is cant match at line 3", old, "the column count is cant match at line 3"},
};

// The second record has a cell that isn't a valid value for its column.
struct cell_case {
    const char *column, *what;
    std::string cell;
    bool hex = false;
    size_t shown = 40;
};

const cell_case no_values[] = {
    {"id", "not a valid u32", "12ab"},
    {"id", "not a valid u32", "4294967296"},
    {"d", "not a valid date", "2023-02-29"},
    {"s", "longer than 7 bytes", "12345678"},
    {"s", "longer than 7 bytes", std::string(39, 'x') + "ä", false, 39},
    {"s", "not a text of at most 7 bytes in hexadecimal digits", "6x", true},
    {"s", "not a text of at most 7 bytes in hexadecimal digits", std::string(1000, '6'), true},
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
        std::string printed = testing::internal::GetCapturedStdout();
        if (printed.rfind("the field named", 0) == 0)  // why the table refused the row
            printed.erase(0, printed.find('\n') + 1);
        EXPECT_EQ(printed, refused.empty() ? "" : refused + "\n");
        EXPECT_EQ(done, refused.empty());
        EXPECT_EQ(show(*table), rows);
        EXPECT_EQ(faults(*table), "");
        EXPECT_TRUE(insert(*table, "2020-01-02 99 next"));
    }

    void import(const std::string& rows, std::string refused, bool hex, int blank_lines = 0) {
        if (refused.find("import") != std::string::npos) {
            const auto kept = std::count(rows.begin(), rows.end(), ':') - 1;
            refused += "\nrows imported before line " + std::to_string(kept + 2 + blank_lines) +
                       ": " + std::to_string(kept);
        }
        SCOPED_TRACE("import");
        expect(rows, refused, [&] { return table->import_csv(file, ",", hex); });
    }

    void load(const std::string& rows, const std::string& refused, bool hex) {
        {
            SCOPED_TRACE("load");
            expect(rows, refused, [&] { return table->load_columns(file, ",", hex, false); });
        }
        SCOPED_TRACE("big load");
        const std::regex message("load column named (.*) failed!");
        expect(rows, std::regex_replace(refused, message, "export filed '$1' failed"),
               [&] { return table->load_columns(file, ",", hex, true); });
    }

    temp_dir dir;
    const xstring file = dir / "t.csv";
    db base;
    tab* table;
};

TEST_F(csv_files, give_the_same_rows_or_the_listed_refusal) {
    for (const file_case& c : cases) {
        SCOPED_TRACE(c.name);
        std::ofstream(str(file)) << c.text;
        import(c.imported, c.import_refused, c.hex);
        load(c.loaded, c.load_refused, c.hex);
    }
}

TEST_F(csv_files, name_the_cell_that_is_no_value) {
    for (const cell_case& c : no_values) {
        SCOPED_TRACE(c.cell);
        std::map<std::string, std::string> cells = {{"d", "2024-01-02"}, {"id", "2"}, {"s", ""}};
        cells[c.column] = c.cell;
        std::ofstream(str(file)) << "id,d,s\n1,2024-01-02,\n\n"
                                 << cells["id"] << ',' << cells["d"] << ',' << cells["s"];
        const std::string cell = std::string("line 4, column ") + c.column + ": \"" +
                                 c.cell.substr(0, c.shown) + (c.cell.size() > 40 ? "..." : "") +
                                 "\" is " + c.what + '\n';
        import(old + " 2:2024-01-02,1,",
               cell + (c.hex ? "import csvs" : "import csv") +
                   " failed at the 2 line: " + cells["id"] + "...",
               c.hex, 1);
        load(old, cell + "load column named " + c.column + " failed!", c.hex);
    }
}

// The temporary files of a sort must not have names that a column could have.
TEST_F(csv_files, load_columns_whose_names_begin_with_numbers) {
    const u32 usual = std::exchange(util::external_sort_count, 2);
    std::string columns = "c i32!", names = "c", rows;
    for (int i = 0; i < 40; ++i) {
        columns += ' ' + std::to_string(i) + ".c i32!";
        names += ',' + std::to_string(i) + ".c";
    }
    for (const char value : {'1', '5', '3', '9', '2', '4'}) {
        rows += std::string("\n") + value;
        for (int i = 0; i < 40; ++i) rows += std::string(",") + value;
    }
    std::ofstream(str(file)) << names << rows;
    tab* many = make_table(base, "many", columns);
    EXPECT_TRUE(many->load_columns(file, ",", false, false));
    EXPECT_EQ(many->rows(), 6u);
    EXPECT_EQ(faults(*many), "");
    util::external_sort_count = usual;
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
