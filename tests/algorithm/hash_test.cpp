// The expected hashes must never change: accounts are stored with them.

#include "algorithm/hash.h"

#include <gtest/gtest.h>

#include "text.h"

using vor::adt::string::xstring;

TEST(hash, digest) {
    const auto count_up = [](u64 n) {
        xstring s(n, 0);
        for (u64 i = 0; i < n; ++i) s.data[i] = static_cast<char>(i);
        return s;
    };
    struct {
        xstring text;
        const char* digest;
    } cases[] = {
        {"", ""},
        {"a", "D44BBD3FBAE06133BC03A6AD8E9590DD"},
        {"abc", "3A06C80E6E956E1DD7E41736E6DE7A6E"},
        {"\x80\xff", "F9F1FE08022EB17315A000A6D15E1193"},
        {count_up(64), "7E5B7AEF80AAFFBD6CFD13E8B254FDE9"},
        {count_up(65), "B6FC17E2C58C3420D43D35F3889C2D51"},
        {count_up(256), "6903D6D457E3BCA70BC2F4C55763EC67"},
    };
    for (auto& c : cases) EXPECT_EQ(vor::algorithm::hash(c.text), c.digest);
}

TEST(hash, passwords) {
    struct {
        const char *password, *stored;
    } cases[] = {
        {"", "FFA6D23043B74E2161E75DE58A29EC88"},
        {"root", "7E8D76EE712F8E019C5F5A64C75E3400"},
        {"123456", "447AD8C41A8DE0608016DDD5525DF315"},
        {"\xe5\xaf\x86\xe7\xa0\x81", "3CC52E133A2F3B9D01D812D69F22ABAD"},
    };
    for (auto& c : cases) EXPECT_EQ(vor::db::hash_passwd(c.password), c.stored);
}
