// Archives and compressed files, written and read back. They are made in the working directory, so
// every test changes into one of its own, whose parent is the test's as well.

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

class pack : public testing::Test {
protected:
    pack() : before(std::filesystem::current_path()) {
        std::filesystem::create_directory(dir.path + "/in");
        std::filesystem::current_path(dir.path + "/in");
    }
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

u64 files() {
    return std::distance(std::filesystem::directory_iterator("."), {});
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

// Runs the check with what the system prints thrown away.
template <class F>
bool quietly(F check) {
    testing::internal::CaptureStdout();
    const bool result = check();
    testing::internal::GetCapturedStdout();
    return result;
}

TEST_F(pack, gzip_round_trip) {
    std::vector<std::string> texts;
    for (const u64 length : {0, 1, 65529, 524288, 524289, 2000000})
        for (const bool noise : {false, true}) texts.push_back(content(length, noise));
    texts.push_back(std::string(1000, 'a'));
    texts.push_back(content(600000, false) + content(600000, true) + content(600000, false));
    for (const std::string& text : texts) {
        SCOPED_TRACE(std::to_string(text.size()) + " bytes");
        write_file("t", text);
        ASSERT_TRUE(gzip_pk_file("t"));
        EXPECT_EQ(std::system("gzip -t t.gz"), 0);
        EXPECT_LE(read_file("t.gz").size(), text.size() + text.size() / 1000 + 64);
        unlink("t");
        gz_h header;
        ASSERT_TRUE(gzip_uk_file("t.gz", header));
        EXPECT_EQ(header.name, "t");
        EXPECT_TRUE(read_file("t") == text);
        unlink("t.gz");
        ASSERT_EQ(std::system("gzip -9 t"), 0);  // somebody else's file, with longer copies
        ASSERT_TRUE(gzip_uk_file("t.gz", header));
        EXPECT_TRUE(read_file("t") == text);
        unlink("t.gz");
    }
}

TEST_F(pack, a_damaged_gzip_file_is_refused_and_leaves_nothing) {
    const std::string text = content(900, false);
    write_file("t", text);
    ASSERT_TRUE(gzip_pk_file("t"));
    unlink("t");
    const std::string packed = read_file("t.gz");
    for (u64 at = 0; at < packed.size(); ++at) {
        SCOPED_TRACE(at);
        std::string damaged = packed;
        damaged[at] = static_cast<char>(damaged[at] ^ 1 << at % 8);
        for (const std::string& bytes : {damaged, packed.substr(0, at)}) {
            write_file("t.gz", bytes);
            gz_h header;
            if (quietly([&] { return gzip_uk_file("t.gz", header); })) {
                ASSERT_TRUE(read_file(header.name.data) == text);
                unlink(header.name.data);
            }
            ASSERT_EQ(files(), 1u);
        }
    }
}

TEST_F(pack, tar_round_trip) {
    write_file("a", "first");
    write_file("b", "");
    {
        tar_v1 archive;
        ASSERT_TRUE(archive.create("all"));
        EXPECT_EQ(read_file("all"), std::string("QARCV1\0\0\0\0", 10));
        EXPECT_TRUE(archive.app("a"));
        EXPECT_TRUE(archive.app("b"));
        EXPECT_FALSE(archive.app("missing"));
        EXPECT_FALSE(archive.app("."));
        EXPECT_TRUE(archive.finish());
    }
    EXPECT_EQ(read_file("all"), std::string("QARCV1\2\0\0\0"
                                            "\1a\5\0\0\0\0\0\0\0first"
                                            "\1b\0\0\0\0\0\0\0\0",
                                            35));
    unlink("a");
    vector<tar_v1::fi> members;
    EXPECT_FALSE(quietly([&] { return tar_uk("all", members); }));  // b exists
    EXPECT_EQ(files(), 2u);
    unlink("b");
    members.size = 0;
    ASSERT_TRUE(tar_uk("all", members));
    ASSERT_EQ(members.size, 2u);
    EXPECT_EQ(members[0].name, "a");
    EXPECT_EQ(members[0].size, 5u);
    EXPECT_EQ(read_file("a"), "first");
    EXPECT_EQ(read_file("b"), "");
}

TEST_F(pack, hostile_archives_touch_nothing) {
    const std::string head("QARCV1\1\0\0\0", 10), size("\1\0\0\0\0\0\0\0x", 9);
    const struct {
        const char* name;
        std::string archive;
    } cases[] = {
        {"other magic", "PK" + head},
        {"parent folder", head + "\4../x" + size},
        {"no name", head + std::string(1, '\0') + size},
        {"this folder", head + "\1." + size},
        {"size beyond the end", head + "\1x" + std::string(8, '\x7f') + "x"},
        {"count beyond the end", std::string("QARCV1\2\0\0\0", 10) + "\1x" + size},
        {"cut", head + "\1x"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        write_file("all", c.archive);
        vector<tar_v1::fi> members;
        EXPECT_FALSE(quietly([&] { return tar_uk("all", members); }));
        EXPECT_EQ(files(), 1u);
        EXPECT_FALSE(std::filesystem::exists("../x"));
    }
}

TEST_F(pack, a_stored_name_never_leads_to_another_file) {
    write_file("victim", "kept");
    for (const char* name : {"victim", "../x", "..", "sub/x"}) {
        SCOPED_TRACE(name);
        std::string packed("\x1f\x8b\x08\x08\0\0\0\0\0\x03", 10);
        packed += name;
        packed += std::string("\0\x03\0\0\0\0\0\0\0\0\0", 11);  // an empty block, its checks
        write_file("t.gz", packed);
        gz_h header;
        EXPECT_FALSE(quietly([&] { return gzip_uk_file("t.gz", header); }));
        EXPECT_EQ(read_file("victim"), "kept");
        EXPECT_EQ(files(), 2u);
    }
}

TEST_F(pack, an_existing_target_is_not_replaced) {
    write_file("t", "new");
    write_file("t.gz", "old");
    EXPECT_FALSE(gzip_pk_file("t"));
    EXPECT_FALSE(tar_v1().create("t.gz"));
    EXPECT_EQ(read_file("t.gz"), "old");
}

}  // namespace
}  // namespace vor::pk
