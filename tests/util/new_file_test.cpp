#include "util/new_file.h"

#include <fcntl.h>
#include <grp.h>
#include <gtest/gtest.h>
#include <linux/filter.h>
#include <linux/seccomp.h>
#include <sys/prctl.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cerrno>
#include <cstddef>
#include <cstdlib>
#include <fstream>
#include <iterator>
#include <thread>

#include "temp_dir.h"

namespace vor::util {
namespace {

namespace fs = std::filesystem;
using old = new_file::old;

struct in_temp_dir : testing::Test {
    const temp_dir dir;
    const fs::path before = fs::current_path();
    in_temp_dir() { fs::current_path(dir.path); }
    ~in_temp_dir() override { fs::current_path(before); }
};
using a_new_file = in_temp_dir;

std::string content(const char* name) {
    std::ifstream file(name);
    return {std::istreambuf_iterator<char>(file), {}};
}

u64 files() {
    return u64(std::distance(fs::directory_iterator("."), {}));
}

TEST_F(a_new_file, has_its_name_when_it_is_whole) {
    std::ofstream("there") << "before";
    {
        new_file given_up, replaces;
        ASSERT_TRUE(given_up.open("new", old::stays) && given_up.write("x", 1));
        ASSERT_TRUE(replaces.open("there", old::goes) && replaces.write("x", 1));
        EXPECT_FALSE(new_file().open("there", old::stays));
        EXPECT_EQ(errno, EEXIST);
    }
    EXPECT_EQ(files(), 1u);
    EXPECT_EQ(content("there"), "before");

    new_file first, second, third;
    ASSERT_TRUE(first.open("new", old::stays) && first.write("1", 1));
    ASSERT_TRUE(second.open("new", old::stays) && second.write("2", 1));
    ASSERT_TRUE(third.open("new", old::goes) && third.write("34", 2) && third.overwrite(0, "x", 1));
    EXPECT_TRUE(first.finish());
    EXPECT_FALSE(second.finish());
    EXPECT_EQ(errno, EEXIST);
    EXPECT_EQ(content("new"), "1");
    EXPECT_TRUE(third.finish());
    EXPECT_EQ(content("new"), "x4");
    EXPECT_EQ(files(), 2u);
}

TEST_F(a_new_file, keeps_links_and_rights_of_the_one_it_replaces) {
    std::ofstream("real") << "before";
    ASSERT_EQ(::chmod("real", 0600), 0);
    fs::create_symlink("real", "link");
    new_file file;
    ASSERT_TRUE(file.open("link", old::goes) && file.write("x", 1) && file.finish());
    EXPECT_TRUE(fs::is_symlink("link"));
    EXPECT_EQ(content("real"), "x");
    EXPECT_EQ(fs::status("real").permissions(), fs::perms(0600));

    fs::create_directory("elsewhere");
    fs::create_symlink("elsewhere/first", "latest");
    new_file first;
    ASSERT_TRUE(first.open("latest", old::goes) && first.write("y", 1) && first.finish());
    EXPECT_EQ(content("elsewhere/first"), "y");
}

// Two members of a group write the same report in turn.
TEST_F(a_new_file, stays_with_the_group_of_the_one_it_replaces) {
    if (::geteuid() != 0) GTEST_SKIP() << "needs several users";
    static constexpr uid_t ann = 65533, bob = 65534;
    static constexpr gid_t team = 65532;
    std::ofstream("report") << "ann's";
    ASSERT_EQ(::chown("report", ann, team) + ::chmod("report", 0660) + ::chmod(".", 0777), 0);
    const auto work = [] {
        new_file file;
        return ::setgroups(1, &team) == 0 && ::setgid(bob) == 0 && ::setuid(bob) == 0 &&
               file.open("report", old::goes) && file.write("bob's", 5) && file.finish();
    };
    EXPECT_EXIT(std::exit(!work()), testing::ExitedWithCode(0), "");
    struct stat now;
    ASSERT_EQ(::stat("report", &now), 0);
    EXPECT_EQ(content("report"), "bob's");
    EXPECT_EQ(now.st_gid, team);
    EXPECT_EQ(now.st_mode & 0777, 0660u);
}

TEST_F(a_new_file, is_appended_or_written_to_a_device_at_once) {
    new_file more;
    std::ofstream("there") << "before";
    ASSERT_TRUE(more.open("there", old::goes_on));
    EXPECT_EQ(more.length(), 6u);
    ASSERT_TRUE(more.write("x", 1) && more.finish());
    EXPECT_EQ(content("there"), "beforex");

    new_file full;
    ASSERT_TRUE(full.open("/dev/full", old::goes));
    EXPECT_FALSE(full.write("x", 1));
    errno = 0;
    EXPECT_FALSE(full.finish());
    EXPECT_EQ(errno, ENOSPC);
    EXPECT_TRUE(fs::is_character_file("/dev/full"));
}

TEST_F(a_new_file, stands_in_the_output_where_it_was_written) {
    testing::internal::CaptureStdout();
    std::printf("before ");
    new_file file;
    const bool done = file.open("/dev/stdout", old::goes) && file.length() == 0 &&
                      file.write("x", 1) && file.finish();
    std::printf(" behind");
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "before x behind");
    EXPECT_TRUE(done);
}

#ifndef SYS_link  // on arm64, link() calls that one
#define SYS_link SYS_linkat
#endif

// From now on, this process can't create unnamed files or links, or rename with a flag that forbids
// replacing.
void live_with_shared_folders() {
    constexpr u32 call = offsetof(seccomp_data, nr), arguments = offsetof(seccomp_data, args);
    sock_filter steps[] = {
        BPF_STMT(BPF_LD | BPF_W | BPF_ABS, call),
        BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, SYS_link, 6, 0),
        BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, SYS_renameat2, 3, 0),
        BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, SYS_openat, 0, 5),
        BPF_STMT(BPF_LD | BPF_W | BPF_ABS, arguments + 2 * sizeof(u64)),
        BPF_JUMP(BPF_JMP | BPF_JSET | BPF_K, O_TMPFILE & ~O_DIRECTORY, 2, 3),
        BPF_STMT(BPF_LD | BPF_W | BPF_ABS, arguments + 4 * sizeof(u64)),
        BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, 0, 1, 0),
        BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ERRNO | EINVAL),
        BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ALLOW),
    };
    const sock_fprog filter{std::size(steps), steps};
    ASSERT_EQ(::prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0), 0);
    ASSERT_EQ(::prctl(PR_SET_SECCOMP, SECCOMP_MODE_FILTER, &filter), 0);
}

TEST_F(a_new_file, takes_its_name_in_a_shared_folder) {
    const auto work = [] {
        new_file first, second;
        return first.open("new", old::stays) && first.write("1", 1) &&
               second.open("new", old::stays) && first.finish() && !second.finish() &&
               errno == EEXIST;
    };
    EXPECT_EXIT((live_with_shared_folders(), std::exit(!work())), testing::ExitedWithCode(0), "");
    EXPECT_EQ(content("new"), "1");
    EXPECT_EQ(files(), 1u);
}

// Each thread writes the whole file; the last one wins, and nothing is mixed.
TEST_F(a_new_file, of_many_threads) {
    std::vector<std::thread> writers;
    for (char c = 'a'; c < 'i'; ++c)
        writers.emplace_back([c] {
            const std::string text(10000, c);
            for (int i = 0; i < 20; ++i) {
                new_file file;
                EXPECT_TRUE(file.open("new", old::goes) && file.write(text.data(), text.size()) &&
                            file.finish(false));
            }
        });
    for (std::thread& writer : writers) writer.join();
    const std::string now = content("new");
    EXPECT_EQ(now, std::string(10000, now[0]));
    EXPECT_EQ(files(), 1u);
}

}  // namespace
}  // namespace vor::util
