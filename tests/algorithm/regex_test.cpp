#include "algorithm/regex.h"

#include <gtest/gtest.h>

#include <string>

namespace vor::algorithm {
namespace {

bool match(const std::string& pattern, const std::string& subject) {
    reg_v1 engine;
    return engine.match({pattern.data(), pattern.size()}, {subject.data(), subject.size()});
}

TEST(regex, syntax) {
    const struct {
        const char* pattern;
        std::initializer_list<const char*> matches;
        std::initializer_list<const char*> others;
    } cases[] = {
        {"", {""}, {"a"}},
        {"abc", {"abc"}, {"", "ab", "abcd", "xabc"}},
        {"a.*", {"a", "ab\nc"}, {"", "ba"}},
        {".", {"a", "\xe4\xb8\xad", "\xff", "\n"}, {"", "ab", "\xe4\xb8"}},
        {"\xe4\xb8\xad+]}", {"\xe4\xb8\xad\xe4\xb8\xad]}"}, {"\xe4\xb8\xad"}},
        {"[a-cx-]", {"a", "c", "x", "-"}, {"d", "", "ab"}},
        {"[-^.]", {"-", "^", "."}, {"a"}},
        {"[^a-z\\d]", {"A", "\xc3\xa9", "\n"}, {"b", "5", ""}},
        {"[\\]\\n-\\r]", {"]", "\n", "\v"}, {"\t", "\\"}},
        {"[\\Wa]", {"a", " ", "\xc3\xa9"}, {"b", "_"}},
        {"a|[^\\w\\W]", {"a"}, {"", "b"}},
        {"\\d\\D\\w\\W\\s\\S", {"1a_- b", "0 Z \tx"}, {"aa_- b", "1a_-bb"}},
        {"\\f\\n\\r\\t\\v\\x41\\u00e9\\U0001F600\\.\\\\",
         {"\f\n\r\t\vA\xc3\xa9\xf0\x9f\x98\x80.\\"},
         {""}},
        {"(ab|c|)d", {"abd", "cd", "d"}, {"ab", "abcd"}},
        {"(?:a|b)*", {"", "abba"}, {"abc"}},
        {"a+b?", {"a", "aab"}, {"b", "abb"}},
        {"a*?b+?c??", {"b", "aabbc"}, {"a"}},
        {"(ab){2}", {"abab"}, {"ab", "ababab"}},
        {"a{2,}", {"aa", "aaaa"}, {"a"}},
        {"a{0,2}b{0}", {"", "a", "aa"}, {"aaa", "b"}},
        {"(a*)*(b?){3,5}", {"", "aabbbbb"}, {"bbbbbb", "ba"}},
        {"^a$|^$", {"a", ""}, {"b"}},
        {"(^a|b)*c$", {"abc", "c", "bbc"}, {"bac"}},
        {"$^", {""}, {"a"}},
        {"a^b|a$b", {}, {"ab", "a", "b"}},
        {"((((((((((((((a+)+)+)+)+)+)+)+)+)+)+)+)+)+)+", {"a", "aaa"}, {"", "b"}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.pattern);
        for (const char* s : c.matches) EXPECT_TRUE(match(c.pattern, s)) << s;
        for (const char* s : c.others) EXPECT_FALSE(match(c.pattern, s)) << s;
    }
}

TEST(regex, invalid_patterns_match_nothing) {
    for (const char* pattern : {"(",
                                ")",
                                "a)",
                                "[",
                                "[]",
                                "[^]",
                                "[a",
                                "*",
                                "a**",
                                "a+*",
                                "^*",
                                "{",
                                "a{",
                                "a{1",
                                "a{,2}",
                                "a{3,2}",
                                "a{5001}",
                                "a{99999999999}",
                                "(a{100}){100}",
                                "((){5000}){5000}",
                                "[z-a]",
                                "[a-c-e]",
                                "[a-\\d]",
                                "[[]",
                                "\\",
                                "\\b",
                                "\\1",
                                "\\x4",
                                "\\U00110000",
                                "(?=a)",
                                "(a)\\1"}) {
        SCOPED_TRACE(pattern);
        for (const char* s : {"", "a", "aa", pattern}) EXPECT_FALSE(match(pattern, s)) << s;
    }
}

TEST(regex, time_grows_with_the_subject_alone) {
    const std::string as(200000, 'a');
    EXPECT_FALSE(match("(a|a)*b", as));
    EXPECT_TRUE(match("(a*)*", as));
    EXPECT_FALSE(match("(.*)(.*)(.*)(.*)(.*)[^a]", as));
    EXPECT_FALSE(match(std::string(100000, '('), as));
}

// More deterministic states than are kept: dropping them must not change the answers.
TEST(regex, patterns_with_very_many_states) {
    reg_v1 engine;
    std::string text;
    for (u32 n = 1; text.size() < 50000; n = n * 1103515245 + 12345)
        text += n >> 16 & 1 ? 'a' : 'b';
    for (u64 end = 14; end < text.size(); end += 997) {
        const bool expected = text[end - 14] == 'a';
        EXPECT_EQ(engine.match(".*a.{13}", {text.data(), end}), expected) << end;
    }
}

}  // namespace
}  // namespace vor::algorithm
