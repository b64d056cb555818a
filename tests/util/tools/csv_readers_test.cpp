#include "util/tools/csv_readers.h"

#include <gtest/gtest.h>

#include <fstream>

#include "temp_dir.h"

namespace vor::util {
namespace {

using adt::list_v1;
using adt::vector;

std::string show(const xstring_view& s) {
    return std::string(s.data, s.length);
}
template <class T>
std::string show(const vector<T>& parts) {
    std::string out;
    for (const T& part : parts) out += "(" + show(part) + ")";
    return out;
}
template <class T>
std::string show(const list_v1<T>& parts) {
    std::string out;
    for (auto* at = parts.head; at; at = at->next) out += "(" + show(at->value) + ")";
    return out;
}

class csv_readers : public testing::Test {
protected:
    // What the call returns and appends.
    template <class Out, class Read>
    std::string read(const char* text, Read read) {
        std::ofstream(path.data, std::ios::binary) << text;
        Out out;
        const bool done = read(out);
        return show(out) + (done ? "" : " false");
    }

    const temp_dir dir;
    const xstring path = dir / "rows.csv";
};

TEST_F(csv_readers, whole_files) {
    const struct {
        const char* text;
        bool skip_empty;
        const char* rows;
    } cases[] = {
        {"a,b\n1,2\n", false, "((a)(b))((1)(2))"},
        {"a,,b\n,a\na,b,\n\n,,", false, "((a)()(b))(()(a))((a)(b)())(()()())"},
        {"a,,b\n,a\na,b,\n\n,,", true, "((a)(b))((a))((a)(b))((,,))"},
        {"", false, ""},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.text);
        EXPECT_EQ(
            read<vector<vector<xstring>>>(
                c.text, [&](auto& out) { return read_csv_ex(path, "\n", ",", c.skip_empty, out); }),
            c.rows);
        xstring buf;
        EXPECT_EQ(
            read<list_v1<list_v1<xstring_view>>>(
                c.text,
                [&](auto& out) { return read_csv_ex(path, "\n", ",", c.skip_empty, buf, out); }),
            c.rows);
    }
    EXPECT_EQ(read<vector<vector<xstring>>>("a,,b;;c",
                                            [&](auto& out) { return read_csv(path, ";", out); }),
              "((a)(b))((c))");
    EXPECT_EQ(read<vector<xstring>>("a,,b;;c", [&](auto& out) { return read_csv(path, ";", out); }),
              "(a,,b)(c)");
    EXPECT_EQ(
        read<vector<xstring>>("a,,b;;c", [&](auto& out) { return read_lines(path, ";", out); }),
        "(a,,b)()(c)");
    testing::internal::CaptureStdout();
    vector<xstring> lines;
    EXPECT_FALSE(read_lines("missing", "\n", lines));
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "unable to open file missing\n");
}

TEST_F(csv_readers, one_column) {
    const struct {
        const char *text, *column, *values;
    } cases[] = {
        {"id,name\n1,x\n2\n", "name", "(name)(x) false"},
        {"id,name\n1,x\n2\n", "id", "(id)(1)(2)"},
        {"id,name\n1,x\n2\n", "ID", " false"},
        {"id\n1\n\n2\n", "id", "(id)(1)(2)"},  // a blank line isn't the end
        {"", "id", " false"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(
            read<vector<xstring>>(
                c.text,
                [&](auto& out) { return read_csv_ex_col(path, c.column, "\n", ",", false, out); }),
            c.values)
            << c.text << c.column;
    }
}

TEST_F(csv_readers, go_on_where_an_open_file_stands) {
    const struct {
        const char* text;
        int size;  // of a batch; -1: record by record
        const char* calls;
    } cases[] = {
        {"a\n\nb", -1, "(a) | false | (b)"},
        {"ab,c\nde\nf\n", 5, "((ab)(c))((de)) | ((f)) | "},
        {"ab,c\nde\nf\n", 4, "((ab)(c)) | ((de))((f)) | "},
        {"ab,c\nde", 0, "((ab)(c)) | ((de)) | "},
        {"a,b\n1,\n\n2,", 100, "((a)(b))((1))()((2)) |  | "},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.text);
        std::ofstream(path.data, std::ios::binary) << c.text;
        FILE* const file = std::fopen(path.data, "rb");
        std::string calls;
        for (int i = 0; i < 3; ++i) {
            if (i) calls += " | ";
            vector<xstring> fields;
            vector<vector<xstring>> rows;
            if (c.size < 0) {
                const bool got = read_csv_ex_once(file, "\n", ",", false, fields);
                calls += got ? show(fields) : "false";
            } else {
                EXPECT_TRUE(read_csv_ex_some_lines(file, "\n", ",", false, c.size, rows));
                calls += show(rows);
            }
        }
        std::fclose(file);
        EXPECT_EQ(calls, c.calls);
    }
}

// The next batch continues wherever one ends, even within a record or its separator.
TEST_F(csv_readers, batches_of_all_sizes_give_the_same_rows) {
    std::ofstream(path.data) << "a,1\n\n\nb\n\n\n\nc";
    for (u64 size = 0; size < 14; ++size) {
        FILE* const file = std::fopen(path.data, "rb");
        vector<vector<xstring>> rows;
        while (!std::feof(file))
            ASSERT_TRUE(read_csv_ex_some_lines(file, "\n\n", ",", true, size, rows));
        std::fclose(file);
        EXPECT_EQ(show(rows), "((a)(1))((\nb))((c))") << size;
    }
}

}  // namespace
}  // namespace vor::util
