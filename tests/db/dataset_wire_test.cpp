// Wire form of result sets.

#include <gtest/gtest.h>

#include <cstring>

#include "db/sets.h"

using namespace vor::db::disk;

namespace {

xstring packed(const dataset& set) {
    xstring out;
    set.as_string(out);
    return out;
}

// One value of each column type.
std::vector<val> all_types() {
    return {val(i8{-8}),
            val(u8{8}),
            val(i16{-16}),
            val(u16{16}),
            val(i32{-32}),
            val(u32{32}),
            val(i64{-64}),
            val(u64{64}),
            val(1.5f),
            val(2.5),
            val(fs_str<4>("abc", 3)),
            val(fs_str<8>("", 0)),
            val(fs_str<16>("x\0y", 3)),
            val(fs_str<32>("abcdefghijklmnopqrstuvwxyz", 26)),
            val(fs_str<64>("a", 1)),
            val(fs_str<128>("b", 1)),
            val(fs_str<256>(std::string(255, 'z').data(), 255)),
            val(vor::date{2024, 2, 29}),
            val(vor::time{23, 59, 59, 7}),
            val(vor::date_time{{2024, 2, 29}, {23, 59, 59, 7}})};
}

}  // namespace

TEST(wire_form, bytes) {
    const char expected[] =
        "\1\0\0\0\0\0\0\0"            // one column
        "\1\0\0\0\0\0\0\0a"           // its name
        "\2\0\0\0\0\0\0\0"            // two rows
        "\2\0\0"                      // i32
        "\1\0\0\0\0\0\0\0\7\0\0\0"    // row 1: 7
        "\2\0\0\0\0\0\0\0\x8\0\0\0";  // row 2: 8
    xstring out("status ");
    table({"a"}, {{val(i32{7})}, {val(i32{8})}}).as_string(out);
    EXPECT_EQ(out, xstring_view("status ") + xstring_view(expected, sizeof expected - 1));

    EXPECT_EQ(packed(dataset()), xstring());
}

// Two columns of each type, one of them with NULLs at the start and in the middle, and a column of
// nothing but NULLs. Every truncated text is handled cleanly and gives the complete rows.
TEST(wire_form, round_trip) {
    dataset set;
    const std::vector<val> values = all_types();
    set.resize(4, 2 * values.size() + 1);
    for (u64 c = 0; c < 2 * values.size(); ++c) {
        set.names.push_back(xstring::to_string(c));
        for (u64 r = 0; r < 4; ++r) {
            const bool null = c % 2 && (r == 0 || r == 2);
            set.lines[r].values[c] = null ? val() : values[c / 2];
        }
    }
    set.names.push_back("null");
    for (u64 r = 0; r < 3; ++r) set.lines[r].id = r + 1;

    const xstring bytes = packed(set);
    dataset back = table({"old"}, {{val(1)}, {val(2)}, {val(3)}, {val(4)}, {val(5)}});
    ASSERT_TRUE(back.from_string(bytes));
    ASSERT_EQ(show(back), show(set));
    for (u64 r = 0; r < 4; ++r)
        for (u64 c = 0; c < set.cols(); ++c)
            EXPECT_EQ(back.at(r, c).info(), set.at(r, c).info()) << r << ' ' << c;

    u64 rows = 0;
    for (u64 n = 0; n < bytes.length; ++n) {
        // A copy of exactly that size, so that a read past its end is caught.
        const std::vector<char> cut(bytes.data, bytes.data + n);
        dataset part;
        // The text may end after the last row: only the list of NULL cells follows.
        const bool whole = part.from_string({cut.data(), n});
        EXPECT_EQ(whole, n == 0 || (part.rows() == 4 && n + 8 * 41 == bytes.length)) << n;
        EXPECT_GE(part.rows(), rows);
        rows = part.rows();
    }
    EXPECT_EQ(rows, 4u);
}

TEST(wire_form, damaged_counts) {
    const xstring good = packed(table({"a"}, {{val(i32{7})}, {val()}}));
    for (u64 at = 0; at + 8 <= good.length; ++at) {
        xstring bad = good;
        std::memset(bad.data + at, 0x7f, 8);
        dataset set;
        set.from_string(bad);  // the sanitizers watch
        EXPECT_LE(set.rows(), good.length / 8);
    }
}

TEST(wire_form, common_type) {
    const struct {
        const char* what;
        std::initializer_list<std::initializer_list<val>> rows;
        const char* type;
        const char* result;  // the column as received
    } cases[] = {
        {"one type", {{val(i8{1})}, {val()}, {val(i8{2})}}, "i08", "1 NULL 2"},
        {"widest unsigned", {{val(u8{1})}, {val(i16{2})}}, "u16", "1 2"},
        {"all signed", {{val(i8{1})}, {val(i32{2})}}, "i32", "1 2"},
        {"negative", {{val(i8{-1})}, {val(u8{100})}}, "i08", "-1 100"},
        {"negative and wider", {{val(i8{-1})}, {val(u8{200})}}, "i16", "-1 200"},
        {"beyond i64",
         {{val(i8{-1})}, {val(~u64{0})}},
         "double",
         "-1.000000 18446744073709551616.000000"},
        {"float", {{val(u8{3})}, {val(1.5f)}}, "double", "3.000000 1.500000"},
        {"float, double", {{val(1.5f)}, {val(2.5)}}, "double", "1.500000 2.500000"},
        {"texts", {{val(fs_str<4>("ab", 2))}, {val(fs_str<32>("c", 1))}}, "string32", "ab c"},
        {"mixture", {{val(u8{3})}, {val(vor::date{2024, 3, 1})}}, "string256", "3 2024-03-01"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        const dataset set = table({"a"}, c.rows);
        EXPECT_STREQ(type_name_t[set.common_type(0).index()], c.type);
        dataset back;
        ASSERT_TRUE(back.from_string(packed(set)));
        std::string cells;
        for (u64 r = 0; r < back.rows(); ++r) cells += (r ? " " : "") + show(back.at(r, 0));
        EXPECT_EQ(cells, c.result);
    }
}
