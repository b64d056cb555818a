#include "shell/printer.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace vor::shell {
namespace {

TEST(width_of, counts_terminal_columns) {
    const struct {
        const char* name;
        std::string text;
        u64 local, client;
    } cases[] = {
        {"empty", "", 0, 0},
        {"ascii", "abc", 3, 3},
        {"control character", "a\tb", 2, 3},
        {"accent", "\u00e9", 2, 1},
        {"ideograph", "\u90e8", 2, 2},
        {"hangul", "\uac00", 2, 1},
        {"four bytes, wide", "\U00020000", 2, 2},
        {"four bytes, narrow", "\U0001f600", 2, 1},
        {"malformed in the middle",
         "ab\xff"
         "cd",
         2, 3},
        {"cut at the end", "a\xe9\x83", 1, 2},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const std::vector<char> text(c.text.begin(), c.text.end());  // has no terminator
        EXPECT_EQ(width_of_local(text.data(), text.size()), c.local);
        EXPECT_EQ(width_of_client(text.data(), text.size()), c.client);
    }
}

TEST(print_table, aligns_columns_and_centres_names) {
    db::disk::dataset set;
    set.names.push_back("id");
    set.names.push_back("na");
    set.resize(3, 2);
    set.at(0, 0) = db::disk::val(u32{1});
    set.at(0, 1) = db::disk::val::fs_from_str("bob", 3);
    set.at(1, 0) = db::disk::val(u32{220});
    set.at(1, 1) = db::disk::val::fs_from_str("alice", 5);
    set.at(2, 0) = db::disk::val(u32{3});
    set.at(2, 1) = db::disk::val();
    testing::internal::CaptureStdout();
    print_table(set, width_of_local);
    EXPECT_EQ(testing::internal::GetCapturedStdout(),
              "\n|-id--|--na---| \n"
              "| 1   | bob   |\n"
              "| 220 | alice |\n"
              "| 3   |       |\n");
}

}  // namespace
}  // namespace vor::shell
