#include "adt/tools/trie.h"

#include <gtest/gtest.h>

#include <cstring>

using vor::adt::hash_map_v2;
using vor::adt::trie_map;
using vor::adt::trie_v0;

TEST(trie, finds_the_longest_key_that_a_text_begins_with) {
    trie_v0<unsigned char, 0, 127> t;
    const auto bytes = [](const char* s) { return reinterpret_cast<const unsigned char*>(s); };
    const auto match = [&](const char* s) { return t.max_match(bytes(s), std::strlen(s)); };
    EXPECT_EQ(match("abs"), 0u);
    for (const char* key : {"abs", "abstract", "abs", "", "x\x80y", "\xff"}) {
        t.insert(bytes(key), std::strlen(key));
    }
    struct {
        const char* text;
        u64 length;
    } cases[] = {{"abstraction", 8}, {"absolve", 3}, {"ab", 0}, {"xyz", 0}, {"", 0},
                 {"\x80zz", 0},      {"\xff", 0}};
    for (auto& c : cases) EXPECT_EQ(match(c.text), c.length) << c.text;
}

TEST(trie, maps_a_key_to_its_first_value) {
    trie_map<int, 0, 255> t;
    t.insert("max", 1);
    t.insert("max", 2);
    t.insert("max_k", 3, 4);
    t.insert("m\xc3", 5);
    t.insert("", 6);
    const auto find = [&](const char* s) {
        const auto* n = t.find_ptr(s, std::strlen(s));
        return n ? *n->value : 0;
    };
    EXPECT_EQ(find("max"), 1) << "the third key was given with three bytes";
    EXPECT_EQ(find("m\xc3"), 5);
    EXPECT_EQ(find("ma"), 0);
    EXPECT_EQ(find("max_k"), 0);
    EXPECT_EQ(find(""), 0);
}

TEST(hash_map_v2, ignores_keys_without_a_slot) {
    hash_map_v2<u16, int> m(3072);
    m.insert_or_assign(3071, 1);
    const int* const cell = m.find(3071);
    m.insert_or_assign(3071, 2);
    m.insert_or_assign(3072, 3);
    EXPECT_EQ(m.find(3071), cell);
    EXPECT_EQ(*cell, 2);
    EXPECT_EQ(m.find(3072), nullptr);
    EXPECT_EQ(m.find(0), nullptr);
}
