#include "algorithm/tools/encodings.h"

#include <gtest/gtest.h>

#include "algorithm/crc.h"
#include "algorithm/tools/cp_table.h"

using namespace vor::algorithm;

namespace {

const unsigned char* raw(const std::string& s) {
    return reinterpret_cast<const unsigned char*>(s.data());
}

std::string gb18030(u32 code) {
    unsigned char out[4];
    const i32 n = str::encode_gb18030(code, out);
    return n < 0 ? "none" : std::string(out, out + n);
}

u32 unicode(const std::string& bytes) {
    u32 code;
    const i32 n = str::decode_gb18030(raw(bytes), code);
    EXPECT_EQ(n, code ? static_cast<i32>(bytes.size()) : -1);
    return code;
}

}  // namespace

TEST(encodings, units_in_both_byte_orders) {
    struct {
        decltype(str::encode_utf16)* encode;
        decltype(str::decode_utf16)* decode;
        u32 code;
        std::string little, big;
    } cases[] = {
        {str::encode_utf16, str::decode_utf16, 0xffee, "\xee\xff", "\xff\xee"},
        {str::encode_utf16, str::decode_utf16, 0x1f602, "\x3d\xd8\x02\xde", "\xd8\x3d\xde\x02"},
        {str::encode_utf16, str::decode_utf16, 0x10ffff, "\xff\xdb\xff\xdf", "\xdb\xff\xdf\xff"},
        {str::encode_utf32,
         str::decode_utf32,
         0x1f602,
         {"\x02\xf6\x01\0", 4},
         {"\0\x01\xf6\x02", 4}},
    };
    for (auto& c : cases) {
        for (bool little : {true, false}) {
            SCOPED_TRACE(c.code);
            const std::string& bytes = little ? c.little : c.big;
            unsigned char out[4];
            const i32 n = static_cast<i32>(bytes.size());
            ASSERT_EQ(c.encode(c.code, out, little), n);
            EXPECT_EQ(std::string(out, out + n), bytes);
            u32 code;
            EXPECT_EQ(c.decode(out, code, little), n);
            EXPECT_EQ(code, c.code);
            for (u32 invalid : {0xd800u, 0xdfffu, 0x110000u}) {
                EXPECT_EQ(c.encode(invalid, out, little), -1);
            }
        }
    }
    u32 code;
    EXPECT_EQ(str::decode_utf32(raw({"\0\x11\0\0", 4}), code, false), -1);
    EXPECT_EQ(code, 0x110000u);
    u16 unit;
    EXPECT_EQ(str::decode_ucs2(raw("\x41\xd8"), unit, true), -1);
    EXPECT_EQ(str::decode_ucs2(raw("\x41\xd8"), unit, false), 2);
    EXPECT_EQ(unit, 0x41d8);
}

TEST(encodings, gb18030_codes) {
    struct {
        u32 unicode;
        const char* bytes;
    } pairs[] = {
        {'a', "a"},
        {0x30fb, "\xa1\xa4"},
        {0x4e02, "\x81\x40"},  // the first and the last of each area
        {0xfa29, "\xfe\x4f"},
        {0xe000, "\xaa\xa1"},
        {0xe765, "\xa7\xa0"},
        {0xe766, "\xa2\xab"},
        {0xe864, "\xfe\xa0"},
        {0x3400, "\x81\x39\xee\x39"},
        {0x4db5, "\x82\x35\x87\x38"},
        {0x20000, "\x95\x32\x82\x36"},
        {0x2a6d6, "\x98\x35\xf3\x36"},
    };
    for (auto& p : pairs) {
        EXPECT_EQ(gb18030(p.unicode), p.bytes) << p.unicode;
        EXPECT_EQ(unicode(p.bytes), p.unicode) << p.unicode;
    }
    EXPECT_EQ(gb18030(0x303e), "\xa9\x89");
    EXPECT_EQ(unicode("\xa9\x89"), 0xe7e7u);
    for (u32 code : {0x80u, 0x20acu, 0x2525u, 0x3447u, 0x10000u, 0x30000u}) {
        EXPECT_EQ(gb18030(code), "none") << code;
    }
    for (const char* bytes :
         {"", "\x80@", "\xff@", "\x81\x7f", "\x81\xff", "\x81:", "\x81\x30\x81\x30",
          "\x95\x32\x82:", "\x95\x32\x32\x36", "\x98\x35\xf3\x37"}) {
        EXPECT_EQ(unicode(bytes), 0u) << bytes;
    }

    // The digest reveals accidental changes to the table.
    u64 mapped = 0, digest = 0;
    for (u32 i = 0; i < 126 * 191; ++i) {
        const u32 code = vor::cp_table::c2u1()[i];
        mapped += code != 0;
        digest = digest * 31 + code;
    }
    EXPECT_EQ(mapped, 23939u);
    EXPECT_EQ(digest, 0xc4f645bfed311a77u);
}

TEST(encodings, whole_texts) {
    struct {
        std::string utf8, gb18030;
    } texts[] = {{"a中1𠀀",
                  "a\xd6\xd0"
                  "1\x95\x32\x82\x36"},
                 {"㐀", "\x81\x39\xee\x39"},
                 {"", ""}};
    char* out;
    const auto take = [&out](u64 n) {
        const std::string s(out, n);
        free(out);
        return s;
    };
    for (auto& t : texts) {
        EXPECT_EQ(take(str::utf82gb18030(t.utf8.data(), t.utf8.size(), &out)), t.gb18030);
        EXPECT_EQ(take(str::gb180302utf8(t.gb18030.data(), t.gb18030.size(), &out)), t.utf8);
    }

    struct {
        decltype(str::utf82gb18030)* convert;
        std::string text;
        u64 stops;
    } failures[] = {
        {str::utf82gb18030, "中€", 3},
        {str::utf82gb18030, "a\xe4\xb8", 1},
        {str::gb180302utf8, std::string("ab\0c", 4), 2},
        {str::gb180302utf8, "\xd6\xd0\x95\x32\x82", 2},
    };
    for (auto& f : failures) {
        const std::vector<char> exact(f.text.begin(), f.text.end());
        EXPECT_EQ(f.convert(exact.data(), exact.size(), &out), f.stops) << f.text;
        EXPECT_EQ(out, nullptr);
    }
}

TEST(encodings, the_character_around_a_byte) {
    struct {
        decltype(str::utf8pos)* pos;
        std::vector<std::string> characters;
    } texts[] = {
        {str::utf8pos, {"a", "é", "中", "𠀀", "𠀀", "b"}},
        // Digits and high bytes whose meaning depends on what precedes them.
        {str::gb18030pos,
         {"\xd6\xd0", "1", "\x95\x32\x82\x36", "\x95\x32\x82\x36", "2", "3", "\xb0\xa1", "\xb0\x41",
          "A", "\x95\x32\x82\x36", "\xb0\xa1"}},
    };
    u8 back, len;
    for (auto& t : texts) {
        std::string text;
        for (auto& c : t.characters) text += c;
        const std::vector<char> exact(text.begin(), text.end());
        u32 at = 0;
        for (auto& c : t.characters) {
            for (u32 i = 0; i < c.size(); ++i, ++at) {
                const u32 after = static_cast<u32>(exact.size()) - at;
                SCOPED_TRACE(at);
                EXPECT_TRUE(t.pos(&exact[at], after, at, back, len));
                EXPECT_EQ(back, i);
                EXPECT_EQ(len, c.size());
                EXPECT_EQ(t.pos(&exact[at], 1, at, back, len), i + 1 == c.size())
                    << "cut behind it";
            }
        }
    }
    EXPECT_FALSE(str::utf8pos("\x80", 1, 0, back, len));
    EXPECT_FALSE(str::utf8pos("\xfe", 1, 0, back, len));

    const char pair[] = "\xd8\x3d\xde\x02";
    EXPECT_TRUE(str::utf16pos(pair, 4, back, len, false));
    EXPECT_FALSE(str::utf16pos(pair, 2, back, len, false));
    EXPECT_TRUE(str::utf16pos(pair + 2, 2, back, len, false));
    EXPECT_EQ(back, 1);
    EXPECT_EQ(len, 4);
}

TEST(encodings, chinese) {
    EXPECT_TRUE(str::is_chinese_unicode(0x3007));
    EXPECT_FALSE(str::is_chinese_unicode(0x3006));
    EXPECT_TRUE(str::is_chinese_utf8("中a", 4));
    EXPECT_FALSE(str::is_chinese_utf8("a中", 4));
    EXPECT_FALSE(str::is_chinese_utf8("中", 2));
    EXPECT_FALSE(str::is_chinese_utf8("", 0));
}
