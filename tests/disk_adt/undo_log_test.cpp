#include "disk_adt/undo_log.h"

#include <gtest/gtest.h>
#include <sys/resource.h>

#include <csignal>
#include <filesystem>
#include <string>

#include "disk_adt/file_bytes.h"
#include "disk_adt/journal.h"
#include "disk_adt/node_store.h"
#include "temp_dir.h"

using namespace vor::disk_adt;
using std::string;
using vor::adt::string::xstring;

namespace {

const string marker = word(~u64{0});

// An undo entry whose payload is one repeated letter.
string entry(u64 offset, u64 len, char c, u64 payload_len) {
    return word(offset) + word(len) + string(payload_len, c);
}

TEST(undo_log, puts_back_what_stands_behind_the_last_marker) {
    for (const u64 p : {u64{49}, u64{8}}) {
        const string a = entry(8, p, 'a', p), b = entry(8, p, 'b', p),
                     other = entry(8 + p, p, 'o', p);
        const string head = entry(0, 8, 'h', p);
        const string record(p, '-');
        const struct {
            const char* what;
            string log, data;
        } cases[] = {
            {"the oldest bytes win", a + b, "12345678" + string(p, 'a') + record},
            {"a finished operation stays", a + marker + other,
             "12345678" + record + string(p, 'o')},
            {"nothing unfinished", a + b + marker, "12345678" + record + record},
            {"an entry cut short", a + other.substr(0, other.size() - 1),
             "12345678" + string(p, 'a') + record},
            {"the head word alone", head, "hhhhhhhh" + record + record},
            {"a length that no entry has", a + entry(8, p + 1, 'x', p),
             "12345678" + string(p, 'a') + record},
            {"the end of the file", a + entry(8 + p, 0, 0, p), "12345678" + string(p, 'a')},
            {"no log", "", "12345678" + record + record},
        };
        for (const auto& c : cases) {
            SCOPED_TRACE(c.what);
            const temp_dir dir;
            save(dir / "a.dt", "12345678" + record + record);
            save(dir / "a.dt.undo.log", c.log);
            ASSERT_TRUE(undo_log::recover(dir / "a.dt", p));
            EXPECT_EQ(load(dir / "a.dt"), c.data);
        }
    }
}

TEST(undo_log, an_interrupted_recovery_begins_again) {
    const string notice =
        "backup file is exists, last undo operation is not succefull, will restore it to log.\n";
    for (const bool record_file : {true, false}) {
        const u64 p = record_file ? 49 : 8;
        const char* file = record_file ? "a.dt" : "a.us";
        const struct {
            const char* what;
            bool log, backup;
            char expected;
        } cases[] = {{"neither", false, false, '-'},
                     {"log", true, false, 'l'},
                     {"backup", false, true, 'b'},
                     {"both", true, true, 'b'}};
        for (const auto& c : cases) {
            SCOPED_TRACE(string(file) + ", " + c.what);
            const temp_dir dir;
            const string path = dir.path + "/" + file, log = path + ".undo.log",
                         backup = log + ".bak";
            save(dir / "a.dt", word(~u64{0}) + string(record_file ? p : 49, '-'));
            save(dir / "a.us", word(record_file ? 0 : 1) + string(8, '-'));
            if (c.log) save(log.c_str(), entry(8, p, 'l', p));
            if (c.backup) save(backup.c_str(), entry(8, p, 'b', p));

            journal units;
            ASSERT_TRUE(units.open(dir / "meta.undo.log"));
            testing::internal::CaptureStdout();
            const auto store = node_store::open_store(units, dir / "a.dt", dir / "a.us", 49);
            const string printed = testing::internal::GetCapturedStdout();
            ASSERT_TRUE(store);
            EXPECT_EQ(printed, c.backup ? backup + (record_file ? "  " : " ") + notice : "");
            EXPECT_EQ(load(path.c_str()).substr(8), string(p, c.expected));
            EXPECT_EQ(load(log.c_str()), "");
            EXPECT_FALSE(std::filesystem::exists(backup));
        }
    }
}

// What lost entries cover hadn't been overwritten yet. An entry without its length looks like one
// that says where the file ended.
TEST(undo_log, passes_over_entries_that_a_power_cut_took) {
    constexpr u64 payload = 49, len = undo_log::payload_at + payload;
    const auto pos = [](u64 record) { return 8 + record * payload; };
    string entries = entry(pos(4), 0, 0, payload);
    for (const u64 record : {1, 2, 3}) entries += entry(pos(record), payload, 'o', payload);
    const temp_dir dir;
    undo_log log;
    log.begin(dir / "a.dt");
    ASSERT_TRUE(log.append(reinterpret_cast<u8*>(entries.data()), entries.size(), len));
    entries.replace(0, len, len, 0);
    entries.replace(2 * len + undo_log::length_at, 60, 60, 0);
    save(dir / "a.dt.undo.log", entries);
    save(dir / "a.dt", word(0) + string(4 * payload, 'n'));

    ASSERT_TRUE(undo_log::recover(dir / "a.dt", payload));
    EXPECT_EQ(load(dir / "a.dt"), word(0) + string(payload, 'n') + string(payload, 'o') +
                                      string(payload, 'n') + string(payload, 'n'));
}

TEST(undo_log, keeps_no_part_of_an_entry_that_did_not_fit) {
    constexpr u64 payload = 49;
    const temp_dir dir;
    undo_log log;
    log.begin(dir / "a.dt");
    string entries = entry(8, payload, 'a', payload);
    const u64 len = entries.size();
    const auto append = [&] {
        return log.append(reinterpret_cast<u8*>(entries.data()), entries.size(), len);
    };
    ASSERT_TRUE(append());

    std::signal(SIGXFSZ, SIG_IGN);
    rlimit usual;
    ASSERT_EQ(getrlimit(RLIMIT_FSIZE, &usual), 0);
    const rlimit small = {len + len / 2, usual.rlim_max};
    ASSERT_EQ(setrlimit(RLIMIT_FSIZE, &small), 0);
    const bool fitted = append();
    ASSERT_EQ(setrlimit(RLIMIT_FSIZE, &usual), 0);
    EXPECT_FALSE(fitted);
    EXPECT_EQ(std::filesystem::file_size(dir.path + "/a.dt.undo.log"), len);
}

}  // namespace
