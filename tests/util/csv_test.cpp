#include "util/csv.h"

#include <gtest/gtest.h>

#include <fstream>

#include "temp_dir.h"
#include "text.h"

namespace vor::util {
namespace {

using adt::vector;
using adt::string::xstring;
using adt::string::xstring_view;

xstring write_file(const temp_dir& dir, const std::string& text) {
    const xstring path = dir / "rows.csv";
    std::ofstream(path.data, std::ios::binary) << text;
    return path;
}

// Cells in parentheses, records one after the other.
std::string show(csv_rows& rows) {
    std::string out;
    vector<xstring_view> cells;
    csv_rows::got got;
    while ((got = rows.next(cells)) == csv_rows::got::record) {
        for (const xstring_view& c : cells) out += "(" + std::string(c.data, c.length) + ")";
        out += " ";
    }
    return out + (got == csv_rows::got::end ? "." : "error");
}

TEST(csv_rows, cuts_records_and_cells_whatever_the_block_size) {
    const temp_dir dir;
    const struct {
        const char *name, *text, *separator, *rows;
    } cases[] = {
        {"empty file", "", ",", "."},
        {"plain", "a,b\n1,2\n", ",", "(a)(b) (1)(2) ."},
        {"no final line feed", "a,b\n1,2", ",", "(a)(b) (1)(2) ."},
        {"one record", "abc", ",", "(abc) ."},
        {"blank lines", "\n\na\n\n1\n\n", ",", "(a) (1) ."},
        {"empty cells", "a,b,c\n,2,3\n1,,3\n", ",", "(a)(b)(c) ()(2)(3) (1)()(3) ."},
        {"empty last cell", "a,b\n1,\n", ",", "(a)(b) (1)() ."},
        {"two cells short stays short", "a,b,c\n1,\n", ",", "(a)(b)(c) (1) ."},
        {"a trailing separator adds nothing", "a,b,\n1,2,\n", ",", "(a)(b) (1)(2) ."},
        {"carriage return, quotes", "a,b\r\n\"1,2\"\r\n", ",", "(a)(b\r) (\"1)(2\"\r) ."},
        {"long separator", "a||b\n1|||2\n", "||", "(a)(b) (1)(|2) ."},
        {"no separator", "a,b\n1,2\n", "", "(a,b) (1,2) ."},
    };
    for (const auto& c : cases) {
        const xstring path = write_file(dir, c.text);
        for (const u64 block : {1, 4, 5, 1 << 20}) {
            SCOPED_TRACE(std::string(c.name) + ", block " + std::to_string(block));
            csv_rows rows(path, c.separator, block);
            ASSERT_TRUE(rows.is_open());
            EXPECT_EQ(show(rows), c.rows);
            ASSERT_TRUE(rows.rewind());
            EXPECT_EQ(show(rows), c.rows);
        }
    }
}

TEST(csv_rows, reads_texts_of_other_forms) {
    const temp_dir dir;
    const struct {
        const char *name, *text, *record_end;
        bool skip_blank, skip_empty;
        const char* rows;
    } cases[] = {
        {"an end of two bytes", "a,b\r\n1\r,\r\n\r\n2\n", "\r\n", true, false,
         "(a)(b) (1\r)() (2\n) ."},
        {"no end", "a\nb,c", "", true, false, "(a\nb)(c) ."},
        {"blank lines count", "\na\n\n1\n\n", "\n", false, false, " (a)  (1)  ."},
        {"empty cells don't", "a,,b\n,1,\n,,\n\n", "\n", true, true, "(a)(b) (1) (,,) ."},
    };
    for (const auto& c : cases) {
        const xstring path = write_file(dir, c.text);
        const auto check = [&](csv_rows&& rows) {
            rows.record_end = c.record_end;
            rows.skip_blank = c.skip_blank;
            rows.skip_empty = c.skip_empty;
            ASSERT_TRUE(rows.is_open());
            EXPECT_EQ(show(rows), c.rows);
            ASSERT_TRUE(rows.rewind());
            EXPECT_EQ(show(rows), c.rows);
        };
        SCOPED_TRACE(c.name);
        check({path, ",", 1});
        check({path, ","});
        check({csv_text{c.text}, ","});
    }
    // Marks of other systems: a byte order mark at the start, carriage returns at line ends.
    const struct {
        const char *text, *rows;
    } marked[] = {
        {"\xef\xbb\xbf"
         "a,b\r\n\r\n1,x\r\r\n\xef\xbb\xbf,2",
         "(a)(b) (1)(x\r) (\xef\xbb\xbf)(2) ."},
        {"\na,b\n1,2\r\n", "(a)(b) (1)(2\r) ."},
    };
    for (const auto& c : marked) {
        csv_rows rows(csv_text{c.text}, ",");
        rows.skip_marks = true;
        EXPECT_EQ(show(rows), c.rows);
    }
    csv_rows nothing(csv_text{}, ",");
    EXPECT_EQ(show(nothing), ".");
}

TEST(check_csv_or_csvs, wants_as_many_cells_everywhere_as_in_the_header) {
    const temp_dir dir;
    const struct {
        const char *text, *printed;
    } cases[] = {
        {"", ""},
        {"a,b\n\n1,2\n3,\n", ""},
        {"a,b\n1,2\n\n3\n", "the column count is cant match at line 4\n"},
        {"a\n1,2\n", "the column count is cant match at line 2\n"},
        {"a,b\r\n1,2\r\n\r\n", ""},
        {"a,b\n\"1,5\",2\n",
         "the column count is cant match at line 2\n"
         "note: quotes have no special meaning: they are part of the cell, and a separator between "
         "them ends it\n"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.text);
        const xstring path = write_file(dir, c.text);
        testing::internal::CaptureStdout();
        EXPECT_EQ(check_csv_or_csvs(path, ","), *c.printed == 0);
        EXPECT_EQ(testing::internal::GetCapturedStdout(), c.printed);
    }
    for (const xstring& path : {dir / "missing", dir / "."}) {
        testing::internal::CaptureStdout();
        EXPECT_FALSE(check_csv_or_csvs(path, ","));
        const xstring why = path == dir / "." ? path + ": Not a regular file.\n" : "";
        const xstring printed = why + "unable check csv/csvs when open file: " + path + "\n";
        EXPECT_EQ(testing::internal::GetCapturedStdout(), printed.data);
    }
}

}  // namespace
}  // namespace vor::util
