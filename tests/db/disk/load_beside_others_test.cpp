// A load blocks other threads only to put its files in place, not while these are synced.

#include <gtest/gtest.h>
#include <unistd.h>

#include <fstream>
#include <set>
#include <string>

#include "db/disk/tables.h"
#include "temp_dir.h"

static vor::util::fair_lock* everybody = nullptr;
static std::set<std::string> synced;
static bool was_free = true;

// Replaces the system's fdatasync: checks that the lock is free when a new file is first synced.
extern "C" int fdatasync(int fd) {
    char path[4096] = "";
    const std::string link = "/proc/self/fd/" + std::to_string(fd);
    if (readlink(link.data(), path, sizeof path - 1) < 0) return -1;
    const std::string file = path;
    if (!everybody || !file.ends_with(".new") || !synced.insert(file).second) return 0;
    if (!everybody->try_lock()) return was_free = false, 0;
    everybody->unlock();
    return 0;
}

namespace vor::db::disk {
namespace {

TEST(load, syncs_new_files_while_others_go_on) {
    const temp_dir dir;
    db base(dir / "qdb");
    tab& table = *make_table(base, "t", "a i32 b string08");
    std::ofstream(dir.path + "/t.csv") << "a,b\n1,x\n2,y\n";
    everybody = &base.lock;
    EXPECT_TRUE(table.load_columns(dir / "t.csv", ",", false, false));
    everybody = nullptr;
    EXPECT_EQ(synced.size(), 8u);
    EXPECT_TRUE(was_free);
    EXPECT_EQ(show(table), "1:1,x 2:2,y");
}

}  // namespace
}  // namespace vor::db::disk
