#include "server/tools/file_cacher.h"

#include <gtest/gtest.h>

#include <fstream>

#include "temp_dir.h"

using namespace vor;

namespace {

std::string content(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

class file_cacher : public testing::TestWithParam<bool> {
protected:
    // All records, up to the first empty one.
    std::vector<std::string> read() const {
        file_read_cacher reader(path, GetParam());
        std::vector<std::string> all;
        for (std::string s; !(s = reader.read(static_cast<u32>(all.size()))).empty();)
            all.push_back(s);
        return all;
    }

    temp_dir dir;
    const std::string path = dir.path + "/r";
};

TEST_P(file_cacher, keeps_records_in_order) {
    using records = std::vector<std::string>;
    const std::string zero(1, '\0');
    {
        file_write_cacher writer(path, GetParam());
        EXPECT_TRUE(writer.write("abc"));
        EXPECT_TRUE(writer.cp_write("defgh"));
        EXPECT_EQ(read(), records({"abc"}));
        EXPECT_TRUE(writer.cache());
        EXPECT_TRUE(writer.cp_write(zero));
        EXPECT_TRUE(writer.cache());
        EXPECT_TRUE(writer.cp_write("last"));
        EXPECT_EQ(writer.records, 4);
        EXPECT_EQ(writer.bytes, 13);
    }
    EXPECT_EQ(read(), records({"abc", "defgh", zero, "last"}));
    file_write_cacher(path, GetParam()).write("later");
    EXPECT_EQ(read(), records({"abc", "defgh", zero, "last", "later"}));
}

TEST_P(file_cacher, failed_writes_are_told_and_repeated) {
    file_write_cacher writer(dir.path + "/missing/r", GetParam());
    EXPECT_FALSE(writer.write("now"));
    EXPECT_TRUE(writer.cp_write("one"));
    EXPECT_TRUE(writer.cp_write("two"));
    EXPECT_FALSE(writer.cache());
    writer.reset_path(path);
    EXPECT_TRUE(writer.cache());
    EXPECT_EQ(read(), std::vector<std::string>({"one", "two"}));
}

INSTANTIATE_TEST_SUITE_P(one_file_each, file_cacher, testing::Bool());

TEST(file_cacher, common_files) {
    const temp_dir dir;
    const std::string path = dir.path + "/r";
    file_write_cacher writer(path, false);
    writer.write("abc");
    writer.write("defgh");
    EXPECT_EQ(content(path + ".raw"), "abcdefgh");
    EXPECT_EQ(content(path + ".idx"), std::string("\0\0\0\0\3\0\0\0\3\0\0\0\5\0\0\0", 16));

    // What a power cut may leave: half an entry.
    std::filesystem::resize_file(path + ".idx", 12);
    EXPECT_EQ(file_read_cacher(path, false).read(1), "");
    writer.write("ij");
    EXPECT_EQ(file_read_cacher(path, false).read(1), "ij");

    // Offsets have 32 bits.
    std::filesystem::resize_file(path + ".raw", 0xFFFFFFFE);
    EXPECT_FALSE(writer.write("kl"));
    EXPECT_TRUE(writer.write("m"));
    EXPECT_EQ(file_read_cacher(path, false).read(2), "m");
    std::filesystem::resize_file(path + ".raw", 4);
    EXPECT_EQ(file_read_cacher(path, false).read(2), "");
}

}  // namespace
