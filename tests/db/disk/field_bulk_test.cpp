#include "db/disk/field_bulk.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/resource.h>
#include <sys/wait.h>

#include <cmath>
#include <fstream>
#include <random>

#include "db/disk/column_fixture.h"
#include "db/disk/tools/field_files.h"

namespace {

using namespace vor::db::disk;
using vor::adt::string::xstring;
using rows_t = std::map<u64, i32>;

// Short runs, so that a few rows go through files and a merge.
class field_bulk : public testing::Test {
protected:
    field_bulk() { vor::util::external_sort_count = 4; }
    ~field_bulk() override { vor::util::external_sort_count = 65536; }
};

template <class T>
xstring value_file_of(const temp_dir& dir, const std::vector<T>& values) {
    const xstring path = dir / "values";
    std::ofstream file(path.data, std::ios::binary);
    file.write(reinterpret_cast<const char*>(values.data()), values.size() * sizeof(T));
    return path;
}

// Skips empty logs: only new files have them from the start.
std::vector<std::string> names_in(const std::string& dir) {
    std::vector<std::string> names;
    for (const auto& file : std::filesystem::directory_iterator(dir)) {
        if (file.path().extension() != ".log" || file.file_size())
            names.push_back(file.path().filename().string());
    }
    std::sort(names.begin(), names.end());
    return names;
}

template <class T>
void import_many(T (*value)(u32 random)) {
    SCOPED_TRACE(column_type<T>::name);
    std::mt19937 random(1);
    std::vector<T> values;
    for (int i = 0; i < 30; ++i) values.push_back(value(random()));

    test_column<T> col(true);
    const xstring path = value_file_of(col.dir, values);
    const auto before = names_in(col.dir.path);
    ASSERT_TRUE(col->import_from(path));
    EXPECT_EQ(names_in(col.dir.path), before);
    EXPECT_EQ(col->last_id, 30u);

    // The index is the same, built from the file or from a list of the rows.
    vor::adt::vector<vor::db::field_sv<T>> entries;
    for (int round = 0; round < 3; ++round) {
        auto rows = col.rows();
        ASSERT_EQ(rows.size(), values.size());
        for (u64 i = 0; i < values.size(); ++i) {
            EXPECT_EQ(std::memcmp(&rows[i + 1], &values[i], sizeof(T)), 0) << i;
        }
        auto& idx = col->by_value();
        if (round == 0) {
            idx.entries({}, idx.no_limit, false, entries);
            std::reverse(entries.begin(), entries.end());
            ASSERT_TRUE(idx.recreate(entries));
        } else {
            ASSERT_TRUE(idx.import_from(path));
        }
    }
}

TEST_F(field_bulk, orders_values_of_every_kind) {
    import_many<i8>([](u32 r) { return static_cast<i8>(r % 20 - 10); });
    import_many<u64>([](u32 r) { return u64{r % 9} << 60; });
    import_many<double>([](u32 r) {
        const double odd[] = {std::nan(""), -0.0, 0.0, 1e300, -1.5, HUGE_VAL};
        return odd[r % 6];
    });
    import_many<fs_str<8>>([](u32 r) { return fs_str<8>("aab\xe4z", r % 6); });
    import_many<vor::date_time>([](u32 r) {
        vor::date_time t;
        t.time.nanosecond = r % 7;
        t.date.year = 2000 + r % 2;
        return t;
    });
    import_many<fs_str<256>>(
        [](u32 r) { return fs_str<256>(std::string(r % 300, 'x').data(), r % 300); });
}

TEST_F(field_bulk, replaces_a_column_in_use) {
    test_column<i32> col(false);
    for (i32 v = 1; v <= 10; ++v) ASSERT_TRUE(col->insert(v));
    for (u64 id : {2, 9, 10}) ASSERT_TRUE(col->delete_by_id(id));
    ASSERT_TRUE(col->import_from(value_file_of<i32>(col.dir, {40, 30, 20, 10})));
    ASSERT_TRUE(col->insert(50));
    const rows_t want = {{1, 40}, {2, 30}, {3, 20}, {4, 10}, {5, 50}};
    EXPECT_EQ(col.rows(), want);
    col.open();
    EXPECT_EQ(col.rows(), want);
}

TEST_F(field_bulk, keeps_the_old_rows_when_nothing_comes) {
    test_column<i32> col(false);
    ASSERT_TRUE(col->insert(1));
    EXPECT_TRUE(col->import_from(value_file_of<i32>(col.dir, {})));
    EXPECT_FALSE(col->import_from(col.dir / "missing"));
    EXPECT_EQ(col.rows(), (rows_t{{1, 1}}));
}

TEST_F(field_bulk, refuses_repeats_in_a_unique_column) {
    const std::vector<i32> values = {5, 3, 8, 1, 5};
    for (const bool allow_repeat : {true, false}) {
        SCOPED_TRACE(allow_repeat);
        test_column<i32> col(allow_repeat);
        ASSERT_TRUE(col->insert(99));
        const auto before = names_in(col.dir.path);
        const xstring path = value_file_of(col.dir, values);
        EXPECT_EQ(col->import_from(path), allow_repeat);
        std::filesystem::remove(path.data);
        EXPECT_EQ(names_in(col.dir.path), before);
        EXPECT_EQ(col.rows().size(), allow_repeat ? 5u : 1u);
        EXPECT_EQ(col->last_id, allow_repeat ? 5u : 1u);

        vor::adt::vector<vor::db::field_sv<i32>> rows;
        for (u64 i = 0; i < values.size(); ++i) rows.push_back({i + 1, values[i]});
        EXPECT_EQ(col->by_value().recreate(rows), allow_repeat);
        rows.push_back({1, values[0]});
        EXPECT_FALSE(col->by_value().recreate(rows));
        col.rows();
    }
}

TEST_F(field_bulk, reads_entries_in_any_order) {
    test_column<i32> col(true);
    const auto import = [&](std::vector<vor::db::field_sv<i32>> entries) {
        std::FILE* stream = std::tmpfile();
        std::fwrite(entries.data(), sizeof entries[0], entries.size(), stream);
        std::fputs("cut", stream);
        std::rewind(stream);
        const bool done = col->import_from(stream);
        std::fclose(stream);
        return done;
    };
    EXPECT_TRUE(import({{5, 50}, {1, 10}, {9, 90}}));
    EXPECT_FALSE(import({{2, 0}, {3, 0}, {2, 1}}));
    for (const u64 id : {u64{0}, ~u64{0}}) EXPECT_FALSE(import({{id, 0}}));
    EXPECT_EQ(col.rows(), (rows_t{{1, 10}, {5, 50}, {9, 90}}));
    EXPECT_EQ(col->last_id, 9u);
}

// A build that meets a full disk, in its temporary file or in a new one, changes nothing.
TEST_F(field_bulk, survives_a_full_disk) {
    test_column<i32> col(true);
    ASSERT_TRUE(col->insert(1));
    std::vector<i32> values(20000);
    for (i32 i = 0; i < 20000; ++i) values[i] = i * 7919 % 20011;
    const xstring path = value_file_of(col.dir, values);
    const auto before = names_in(col.dir.path);

    ::signal(SIGXFSZ, SIG_IGN);
    rlimit old;
    ::getrlimit(RLIMIT_FSIZE, &old);
    for (const rlim_t limit : {4, 4096, 300000, 900000}) {
        SCOPED_TRACE(limit);
        rlimit small = {limit, old.rlim_max};
        ::setrlimit(RLIMIT_FSIZE, &small);
        const bool done = col->import_from(path);
        ::setrlimit(RLIMIT_FSIZE, &old);
        EXPECT_FALSE(done);
        EXPECT_EQ(names_in(col.dir.path), before);
        EXPECT_EQ(col.rows(), (rows_t{{1, 1}}));
    }
    EXPECT_TRUE(col->import_from(path));
    EXPECT_TRUE(col->insert(2));
    EXPECT_EQ(col.rows().size(), 20001u);
}

// Ends the process without closing anything.
TEST_F(field_bulk, outlives_the_process) {
    const temp_dir dir;
    for (const bool cleared : {false, true}) {
        SCOPED_TRACE(cleared);
        const pid_t child = ::fork();
        if (child == 0) {
            vor::disk_adt::journal log;
            bool done = log.open(dir / "meta.undo.log");
            auto col = field<i32>::open(log, dir / "c", {}, 20);
            done = done && col->import_from(value_file_of<i32>(dir, {3, 2, 1}));
            if (cleared) done = done && col->by_value().clear();
            ::_exit(done ? 0 : 1);
        }
        int status = -1;
        ::waitpid(child, &status, 0);
        ASSERT_EQ(status, 0);

        vor::disk_adt::journal log;
        ASSERT_TRUE(log.open(dir / "meta.undo.log"));
        auto idx = idx_t<i32, true>::open(log, dir / "c", 20);
        vor::db::field_sv<i32> smallest;
        EXPECT_EQ(idx->select_min(smallest), !cleared);
        idx.reset();
        auto col = field<i32>::open(log, dir / "c", {}, 20);
        EXPECT_EQ(col->size(), 3u);
        EXPECT_TRUE(col->insert(4));
    }
}

}  // namespace
