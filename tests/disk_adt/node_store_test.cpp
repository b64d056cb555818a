// Files and formats of a store: what it makes, what it takes over, what it leaves.

#include "disk_adt/node_store.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <string>
#include <vector>

#include "disk_adt/file_bytes.h"
#include "printed.h"
#include "temp_dir.h"

using namespace vor::disk_adt;
using std::string;
using vor::adt::string::xstring;

namespace {

string half_word(u32 w) {
    return string(reinterpret_cast<const char*>(&w), sizeof w);
}

constexpr u64 rec_len = 41;
string record(char c) {
    return string(rec_len, c);
}

struct node_store_test : testing::Test {
    void SetUp() override { ASSERT_TRUE(log.open(dir / "meta.undo.log")); }
    bool open() {
        store = node_store::open_store(log, dir / "a.ix", dir / "a.iu", rec_len);
        return store != nullptr;
    }
    i64 insert(char c) {
        store->begin_op();
        const i64 pos = store->alloc(record(c).data());
        store->set_root(pos);
        EXPECT_TRUE(store->end_op());
        return pos;
    }
    void free(i64 pos) {
        store->begin_op();
        store->free(pos);
        EXPECT_TRUE(store->end_op());
    }

    temp_dir dir;
    journal log;
    std::unique_ptr<node_store> store;
};

TEST_F(node_store_test, writes_its_files_byte_for_byte) {
    ASSERT_TRUE(open());
    EXPECT_EQ(load(dir / "a.ix"), word(~u64{0}));
    EXPECT_EQ(load(dir / "a.iu"), word(0));
    EXPECT_TRUE(std::filesystem::exists(dir.path + "/a.ix.undo.log"));

    EXPECT_EQ(insert('a'), 0);
    EXPECT_EQ(insert('b'), 41);
    EXPECT_EQ(insert('c'), 82);
    free(0);
    free(82);
    EXPECT_EQ(insert('d'), 82);  // the slot freed last
    ASSERT_TRUE(store->close());

    EXPECT_EQ(load(dir / "a.ix"), word(82) + record('a') + record('b') + record('d'));
    EXPECT_EQ(load(dir / "a.iu"), word(1) + word(0) + word(82));
    ASSERT_TRUE(log.close());
    EXPECT_EQ(load(dir / "meta.undo.log").size(), journal::begin);
    u64 files = 0;
    for (const auto& f : std::filesystem::directory_iterator(dir.path)) files += f.exists();
    EXPECT_EQ(files, 3u);
}

TEST_F(node_store_test, writes_units_byte_for_byte) {
    ASSERT_TRUE(open());
    insert('a');
    free(0);
    const string all = load(dir / "meta.undo.log").substr(journal::begin);
    const string key = all.substr(0, 8);
    const auto sum = [&](string bytes) {
        bytes = key + bytes + string(-bytes.size() % 8, '\0');
        u64 sum = 0;
        for (u64 at = 0, next; at < bytes.size(); at += 8) {
            memcpy(&next, bytes.data() + at, 8);
            sum = (sum << 5 | sum >> 59) + next;
        }
        return word(sum);
    };
    const string end = word(0) + word(0);
    const string first = half_word(1) + half_word(4) + "a.ix" + word(41) + word(0) +  // head word 0
                         word(0) + word(41) + record('a') + end;
    const string second = half_word(2) + half_word(4) + "a.iu" + word(8) + word(1) + word(0) +
                          word(8) + word(0) + end;
    EXPECT_EQ(all, key + word(first.size()) + first + sum(first) + key + word(second.size()) +
                       second + sum(second));
}

TEST_F(node_store_test, the_journal_gives_back_what_one_long_operation_took) {
    ASSERT_TRUE(open());
    const string one = record('x');
    store->begin_op();
    for (u64 i = 0; i <= journal::limit / rec_len; ++i) store->alloc(one.data());
    ASSERT_TRUE(store->end_op());
    const string path = dir.path + "/meta.undo.log";
    EXPECT_GT(std::filesystem::file_size(path), journal::limit);
    ASSERT_TRUE(log.flush());
    EXPECT_LE(std::filesystem::file_size(path), journal::limit);
}

// A unit is incomplete if a power cut kept part of it from the device, or its process didn't finish
// it. It counts as damaged if the mark of a sync follows it.
TEST_F(node_store_test, a_journal_damaged_in_the_middle_is_refused) {
    ASSERT_TRUE(open());
    insert('a');
    const size_t second = load(dir / "meta.undo.log").size();
    insert('b');
    const string whole = load(dir / "meta.undo.log");
    const string key = whole.substr(journal::begin, 8);
    for (const size_t at : {size_t{journal::begin + 8}, second - 60, second + 60}) {
        for (const bool synced : {false, true}) {
            SCOPED_TRACE(at);
            string damaged = whole + (synced ? key + word(0) + key : "");
            damaged[at] ^= 4;
            const temp_dir other;
            save(other / "meta.undo.log", damaged);
            const string said =
                printed_by([&] { EXPECT_EQ(journal().open(other / "meta.undo.log"), !synced); });
            // The last unit may be unfinished, so its loss isn't reported.
            EXPECT_EQ(said.find("are lost") != string::npos, !synced && at < second) << said;
        }
    }
}

TEST_F(node_store_test, takes_over_damaged_files) {
    const string empty_tree = word(~u64{0});
    const struct {
        const char* what;
        string data, slots;
        u64 records, free;
        i64 next;  // position of a new record
    } cases[] = {
        {"whole", word(0) + record('a'), word(1) + word(0), 1, 1, 0},
        {"record cut short", word(0) + record('a') + "aaaa", word(0), 1, 0, 41},
        {"record file shorter than its root", "abc", word(0), 0, 0, 0},
        {"stack shorter than its count", word(0) + record('a') + record('b'), word(9) + word(41), 2,
         1, 41},
        {"stack cut in its count", word(0) + record('a'), "\1", 1, 0, 41},
        {"stack of positions that the file lacks", word(0) + record('a'),
         word(4) + word(0) + word(400) + word(~u64{0}) + word(7), 1, 4, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        save(dir / "a.ix", c.data);
        save(dir / "a.iu", c.slots);
        ASSERT_TRUE(open());
        EXPECT_EQ(store->slots(), c.records);
        EXPECT_EQ(store->free_count(), c.free);
        EXPECT_EQ(insert('n'), c.next);
        store.reset();
    }
}

TEST_F(node_store_test, a_missing_file_is_made) {
    save(dir / "a.iu", word(1) + word(0));
    ASSERT_TRUE(open());  // a new tree owns no freed slot
    EXPECT_EQ(store->free_count(), 0u);
    insert('a');
    ASSERT_TRUE(store->close());

    ASSERT_EQ(std::remove((dir / "a.iu").data), 0);
    ASSERT_TRUE(store->reopen());
    EXPECT_EQ(store->slots(), 1u);
    EXPECT_EQ(store->free_count(), 0u);
}

TEST_F(node_store_test, refuses_what_cannot_be_opened) {
    EXPECT_FALSE(node_store::open_store(log, dir / "no/a.ix", dir / "no/a.iu", rec_len));
    EXPECT_FALSE(node_store::open_store(log, "elsewhere.ix", "elsewhere.iu", rec_len));
    for (const u64 len : {0, 7, 1025})
        EXPECT_FALSE(node_store::open_store(log, dir / "b.ix", dir / "b.iu", len));
    std::filesystem::create_directory(dir.path + "/a.ix");
    EXPECT_FALSE(open());
}

TEST_F(node_store_test, a_block_that_cannot_be_read_counts_as_damage) {
    ASSERT_TRUE(open());
    insert('a');
    ASSERT_TRUE(store->close() && store->reopen());
    make_unreadable(dir / "a.ix");
    const damage_watch damage;
    (void)store->view(0);
    EXPECT_TRUE(damage.met());
}

// Each store needs some frames for its part of the journal.
TEST_F(node_store_test, an_operation_on_many_stores_fits_into_little_memory) {
    frame_pool::set_limit(8);
    std::vector<std::unique_ptr<node_store>> stores;
    std::vector<node_store*> group;
    for (char c = 'a'; c <= 'z'; ++c) {
        const xstring name = dir / string(1, c).c_str();
        stores.push_back(node_store::open_store(log, name + ".ix", name + ".iu", rec_len));
        ASSERT_TRUE(stores.back());
        node_store& s = *stores.back();
        s.begin_op();
        for (u64 i = 0; i < 1000; ++i) s.append(record(c).data());
        ASSERT_TRUE(s.end_op());
        s.begin_op();
        for (i64 i = 0; i < 1000; i += 200) s.edit(i * i64{rec_len})[0] = '-';
        s.ease();
        group.push_back(&s);
    }
    EXPECT_TRUE(log.commit(group.data(), group.size()));
    EXPECT_FALSE(frame_pool::is_full());
    stores.clear();
    frame_pool::set_limit(0);
}

TEST_F(node_store_test, positions_without_a_record_are_harmless) {
    ASSERT_TRUE(open());
    insert('a');
    for (const i64 pos : {i64{-1}, i64{41}, i64{1}, i64{40}, INT64_MIN, INT64_MAX}) {
        SCOPED_TRACE(pos);
        EXPECT_EQ(string(reinterpret_cast<const char*>(store->view(pos)), rec_len),
                  string(24, '\xff') + string(rec_len - 24, '\0'));
        store->begin_op();
        store->edit(pos)[0] = 'x';
        EXPECT_FALSE(store->end_op());
    }
    EXPECT_EQ(string(reinterpret_cast<const char*>(store->view(0)), rec_len), record('a'));
}

TEST_F(node_store_test, a_closed_store_refuses_changes) {
    ASSERT_TRUE(open());
    insert('a');
    ASSERT_TRUE(store->close());
    EXPECT_TRUE(store->close());
    EXPECT_TRUE(store->end_op());  // of no operation
    EXPECT_EQ(store->root(), -1);
    store->begin_op();
    store->alloc(record('b').data());
    EXPECT_FALSE(store->end_op());
    ASSERT_TRUE(store->reopen());
    EXPECT_EQ(store->slots(), 1u);
}

}  // namespace
