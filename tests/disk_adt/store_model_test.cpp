// Compares the store with plain vectors through thousands of random operations.

#include <gtest/gtest.h>

#include <cstring>
#include <fstream>
#include <random>
#include <vector>

#include "disk_adt/node_store.h"
#include "temp_dir.h"
#include "util/settings.h"

using namespace vor::disk_adt;
using bytes = std::vector<u8>;

namespace {

bytes content(const vor::adt::string::xstring& path) {
    std::ifstream file(path.data, std::ios::binary);
    return bytes(std::istreambuf_iterator<char>(file), {});
}

template <class T>
void put(bytes& to, const T& v) {
    const u8* at = reinterpret_cast<const u8*>(&v);
    to.insert(to.end(), at, at + sizeof v);
}

struct model {
    i64 root = -1;
    std::vector<bytes> records;
    std::vector<i64> slots;  // the free-slot file, including stale ones
    u64 count = 0;

    bytes record_file() const {
        bytes file;
        put(file, root);
        for (const bytes& r : records) file.insert(file.end(), r.begin(), r.end());
        return file;
    }
    bytes free_file() const {
        bytes file;
        put(file, count);
        for (i64 s : slots) put(file, s);
        return file;
    }
};

struct setting {
    u32 cache;   // write_cache_count
    u64 frames;  // limit for all stores, 0: the machine's
    u64 rec_len;
    u8 log_lvl = 2;  // below 2, changed frames of an operation stay in memory

    friend std::ostream& operator<<(std::ostream& out, const setting& s) {
        return out << "cache " << s.cache << " frames " << s.frames << " record " << s.rec_len
                   << " log " << u32{s.log_lvl};
    }
};

class store_model : public testing::TestWithParam<setting> {
protected:
    void SetUp() override {
        vor::util::write_cache_count = GetParam().cache;
        vor::util::log_lvl = GetParam().log_lvl;
        frame_pool::set_limit(GetParam().frames);
        ASSERT_TRUE(log.open(dir / "meta.undo.log"));
        open();
    }
    void TearDown() override {
        store.reset();
        EXPECT_TRUE(log.close());
        frame_pool::set_limit(0);
        vor::util::write_cache_count = 8192;
        vor::util::log_lvl = 2;
    }
    void open() {
        store = node_store::open_store(log, dir / "a.dt", dir / "a.us", GetParam().rec_len);
        ASSERT_TRUE(store);
    }

    u64 below(u64 n) { return random() % n; }
    bytes new_record() {
        bytes r(GetParam().rec_len);
        for (u8& b : r) b = static_cast<u8>(random());
        return r;
    }

    void change(model& m) {
        const u64 len = GetParam().rec_len;
        const u64 what = below(10);
        if (what < 3 || m.records.empty()) {
            const bytes r = new_record();
            const i64 pos = store->alloc(r.data());
            const i64 expected =
                m.count ? m.slots[--m.count] : static_cast<i64>(m.records.size() * len);
            ASSERT_EQ(pos, expected);
            if (pos == static_cast<i64>(m.records.size() * len)) m.records.emplace_back();
            m.records[static_cast<u64>(pos) / len] = r;
        } else if (what < 8) {
            const u64 i = below(m.records.size()), at = below(len);
            m.records[i][at] = store->edit(static_cast<i64>(i * len))[at] =
                static_cast<u8>(random());
        } else if (what == 8) {
            m.root = static_cast<i64>(below(m.records.size()) * len);
            store->set_root(m.root);
        } else if (m.count < m.records.size()) {
            const i64 pos = static_cast<i64>(below(m.records.size()) * len);
            store->free(pos);
            m.slots.resize(std::max<u64>(m.slots.size(), m.count + 1));
            m.slots[m.count++] = pos;
        }
    }

    void expect_same(const model& m) {
        ASSERT_EQ(store->root(), m.root);
        ASSERT_EQ(store->slots(), m.records.size());
        ASSERT_EQ(store->free_count(), m.count);
        for (u64 i = 0; i < m.count; ++i) ASSERT_EQ(store->free_at(i), m.slots[i]);
        for (u64 i = 0; i < m.records.size(); ++i) {
            const u8* r = store->view(static_cast<i64>(i * GetParam().rec_len));
            ASSERT_EQ(std::memcmp(r, m.records[i].data(), m.records[i].size()), 0)
                << "record " << i;
            store->ease();
        }
    }

    temp_dir dir;
    journal log;
    std::unique_ptr<node_store> store;
    std::mt19937_64 random{7};
};

TEST_P(store_model, holds_what_was_committed) {
    model m;
    for (u64 op = 0; op < 600; ++op) {
        model next = m;
        store->begin_op();
        const u64 length = below(50) ? below(8) : below(2000);
        for (u64 i = 0; i < length; ++i) {
            operation inner(*store);
            change(next);
            if (HasFatalFailure()) return;
            ASSERT_TRUE(inner.commit());
            if (below(4) == 0) store->ease();
        }
        if (below(4)) {
            ASSERT_TRUE(store->end_op());
            m = std::move(next);
        } else if (below(2)) {
            store->drop();
        } else {
            store->fail();
            ASSERT_FALSE(store->end_op());
        }
        if (below(10) == 0) expect_same(m);
        if (below(20) == 0) {
            ASSERT_TRUE(log.flush());
        }
        if (below(40) == 0) {
            ASSERT_TRUE(store->close());
            ASSERT_EQ(content(dir / "a.dt"), m.record_file());
            ASSERT_EQ(content(dir / "a.us"), m.free_file());
            ASSERT_TRUE(store->reopen());
        }
        if (HasFatalFailure()) return;
    }
}

INSTANTIATE_TEST_SUITE_P(settings, store_model,
                         testing::Values(setting{8192, 0, 41}, setting{8192, 0, 297},
                                         setting{0, 1, 41}, setting{0, 1, 297}, setting{1, 8, 297},
                                         setting{0, 1, 297, 1}));

}  // namespace
