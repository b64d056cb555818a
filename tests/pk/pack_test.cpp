// Archives and compressed files, written and read back.

#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdlib>
#include <fstream>
#include <random>

#include "pk/gzip.h"
#include "pk/tar.h"
#include "temp_dir.h"
#include "text.h"

namespace vor::pk {
namespace {

using adt::vector;
using adt::string::xstring;
using adt::string::xstring_view;
using util::new_file;

class pack : public testing::Test {
protected:
    pack() : before(std::filesystem::current_path()) { std::filesystem::current_path(dir.path); }
    ~pack() override { std::filesystem::current_path(before); }

    const temp_dir dir;
    const std::filesystem::path before;
};

void write_file(const char* name, const std::string& text) {
    std::ofstream(name, std::ios::binary) << text;
}

std::string read_file(const char* name) {
    std::ifstream file(name, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

std::string text_of(const xstring_view& s) {
    return {s.data, s.length};
}

bool compress(const std::string& text, const char* name) {
    new_file packed;
    return packed.open(name, new_file::old::goes) &&
           gzip_pk_file({text.data(), text.size()}, "t", packed) && packed.finish();
}

// What is in the file, or why it can't be read.
std::string decompress(const char* name) {
    new_file content;
    EXPECT_TRUE(content.open_unnamed("."));
    testing::internal::CaptureStdout();
    const bool done = gzip_uk_file(name, content);
    const std::string said = testing::internal::GetCapturedStdout();
    return done ? text_of(content.content()) : "refused " + said;
}

// Lines as a backup has them, or bytes without any pattern.
std::string content(u64 length, bool noise) {
    std::mt19937 random(7);
    std::string text;
    while (text.size() < length) {
        if (noise)
            text += static_cast<char>(random());
        else
            text +=
                "insert into t (a, b ) values ( " + std::to_string(random() % 100000) + "u4 );\n";
    }
    text.resize(length);
    return text;
}

TEST_F(pack, gzip_round_trip) {
    std::vector<std::string> texts;
    for (const u64 length : {0, 1, 65529, 524288, 524289, 1048576, 2000000})
        for (const bool noise : {false, true}) texts.push_back(content(length, noise));
    texts.push_back(std::string(1000, 'a'));
    texts.push_back(content(600000, false) + content(600000, true) + content(600000, false));
    for (const std::string& text : texts) {
        SCOPED_TRACE(std::to_string(text.size()) + " bytes");
        ASSERT_TRUE(compress(text, "t.gz"));
        EXPECT_EQ(std::system("gzip -t t.gz"), 0);
        EXPECT_LE(read_file("t.gz").size(), text.size() + text.size() / 1000 + 64);
        EXPECT_TRUE(decompress("t.gz") == text);
        write_file("t", text);
        ASSERT_EQ(std::system("gzip -9f t"), 0);  // by another program, with longer matches
        EXPECT_TRUE(decompress("t.gz") == text);
    }
}

TEST_F(pack, a_damaged_gzip_file_is_refused) {
    const std::string text = content(900, false);
    ASSERT_TRUE(compress(text, "t.gz"));
    const std::string packed = read_file("t.gz");
    for (u64 at = 0; at < packed.size(); ++at) {
        SCOPED_TRACE(at);
        std::string damaged = packed;
        damaged[at] = static_cast<char>(damaged[at] ^ 1 << at % 8);
        for (const std::string& bytes : {damaged, packed.substr(0, at)}) {
            write_file("t.gz", bytes);
            const std::string got = decompress("t.gz");
            // Names and comments may change.
            ASSERT_TRUE(got == text || got.rfind("refused ", 0) == 0);
        }
    }
}

TEST_F(pack, tar_round_trip) {
    new_file file;
    ASSERT_TRUE(file.open_unnamed("."));
    tar_v1 archive(file);
    ASSERT_TRUE(archive.app("a") && file.write("first", 5));
    EXPECT_FALSE(archive.app(xstring(std::string(256, 'n').c_str())));
    ASSERT_TRUE(archive.app("b") && archive.finish());
    EXPECT_EQ(text_of(file.content()), std::string("QARCV1\2\0\0\0"
                                                   "\1a\5\0\0\0\0\0\0\0first"
                                                   "\1b\0\0\0\0\0\0\0\0",
                                                   35));
    vector<tar_v1::fi> members;
    ASSERT_TRUE(tar_uk(file.content(), members));
    ASSERT_EQ(members.size, 2u);
    EXPECT_EQ(members[0].name, "a");
    EXPECT_EQ(text_of(members[0].content), "first");
    EXPECT_EQ(members[1].name, "b");
    EXPECT_EQ(members[1].content.length, 0u);

    new_file empty;
    ASSERT_TRUE(empty.open_unnamed("."));
    ASSERT_TRUE(tar_v1(empty).finish());
    EXPECT_EQ(text_of(empty.content()), std::string("QARCV1\0\0\0\0", 10));
}

TEST_F(pack, hostile_archives) {
    const std::string head("QARCV1\1\0\0\0", 10), size("\1\0\0\0\0\0\0\0x", 9);
    const struct {
        const char* name;
        std::string archive;
    } cases[] = {
        {"nothing", ""},
        {"other magic", "PK" + head},
        {"size beyond the end", head + "\1x" + std::string(8, '\x7f') + "x"},
        {"count beyond the end", std::string("QARCV1\2\0\0\0", 10) + "\1x" + size},
        {"cut", head + "\1x"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        vector<tar_v1::fi> members;
        EXPECT_FALSE(tar_uk({c.archive.data(), c.archive.size()}, members));
    }
}

}  // namespace
}  // namespace vor::pk
