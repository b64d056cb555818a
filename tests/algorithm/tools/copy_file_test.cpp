#include "algorithm/tools/copy_file.h"

#include <gtest/gtest.h>
#include <sys/resource.h>

#include <csignal>
#include <filesystem>
#include <fstream>
#include <sstream>

#include "temp_dir.h"

struct file_copy : testing::Test {
    temp_dir folder;

    void write(const char* name, const std::string& content) {
        std::ofstream((folder / name).data, std::ios::binary) << content;
    }
    std::string read(const char* name) {
        std::ostringstream all;
        all << std::ifstream((folder / name).data, std::ios::binary).rdbuf();
        return all.str();
    }
    bool copy(const char* from, const char* to) {
        return vor::copy((folder / from).data, (folder / to).data);
    }
    i64 files() { return std::distance(std::filesystem::directory_iterator(folder.path), {}); }
};

TEST_F(file_copy, replaces_the_destination_whole) {
    const std::string big(3 << 20, 'x');
    for (const std::string& content : {std::string(), std::string("short"), big}) {
        write("a", content);
        write("b", "what was there before");
        EXPECT_TRUE(copy("a", "b"));
        EXPECT_TRUE(read("b") == content);
    }
    EXPECT_EQ(files(), 2);
}

TEST_F(file_copy, leaves_everything_as_it_was_when_it_fails) {
    EXPECT_FALSE(copy("missing", "b"));
    EXPECT_EQ(files(), 0);

    write("a", std::string(1 << 20, 'x'));
    write("b", "old");
    rlimit usual;
    ASSERT_EQ(getrlimit(RLIMIT_FSIZE, &usual), 0);
    const rlimit small{1 << 16, usual.rlim_max};
    const auto handler = std::signal(SIGXFSZ, SIG_IGN);
    ASSERT_EQ(setrlimit(RLIMIT_FSIZE, &small), 0);
    const bool copied = copy("a", "b");
    ASSERT_EQ(setrlimit(RLIMIT_FSIZE, &usual), 0);
    std::signal(SIGXFSZ, handler);
    EXPECT_FALSE(copied);
    EXPECT_EQ(read("b"), "old");
    EXPECT_EQ(files(), 2);
}
