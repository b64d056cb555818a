#include "util/tools/csv_parallel.h"

#include <gtest/gtest.h>

#include <fstream>
#include <memory>

#include "algorithm/str.h"
#include "temp_dir.h"

namespace vor::util {
namespace {

TEST(csv_parallel, cuts_files_into_rows) {
    const temp_dir dir;
    const struct {
        const char *text, *rows;
    } cases[] = {
        {"a,b\r\n1,\r\n\r\n,2,3\r\nx", "(a)(b) (1)() ()() ()(2)(3) (x)() "},
        {"a\r\n1\r\n2", "(a) (1) (2) "},
        {"a,b", "(a)(b) "},
        {"", "false"},
        {"\r\na", "false"},
    };
    for (const auto& c : cases) {
        const auto path = dir / "rows.csv";
        std::ofstream(path.data, std::ios::binary) << c.text;
        char* buf = nullptr;
        u64 size = 0;
        da<da<data_seg>> rows;
        std::string shown;
        const bool done = read_csv(path, "\r\n", &buf, size, rows);
        const std::unique_ptr<char[]> owner(buf);
        for (const auto& row : rows) {
            for (const data_seg& cell : row)
                shown += "(" + std::string(cell.data, cell.length) + ")";
            shown += ' ';
        }
        EXPECT_EQ(done ? shown : "false", c.rows) << c.text;
    }
}

// Wherever the parts meet, and even if separators could overlap.
TEST(csv_parallel, finds_the_separators_that_one_thread_finds) {
    u32 random = 1;
    for (u64 length = 0; length < 100; length += 9) {
        std::string text(length, 'a');
        for (char& c : text) c = (random = random * 1103515245 + 12345) >> 16 & 3 ? 'a' : 'b';
        for (const std::string separator : {"b", "aa", "aba", "aaaaaaaaaaaaaaaaaa"}) {
            positions one, many;
            split_div(text.data(), length, separator.data(), separator.size(), one);
            split_point_m(text.data(), length, separator.data(), separator.size(), many);
            EXPECT_TRUE(std::equal(one.begin(), one.end(), many.begin(), many.end()))
                << text << ' ' << separator;
        }
    }
}

}  // namespace
}  // namespace vor::util
