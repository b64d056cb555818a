// Whenever a process is killed or the disk gets full, each change of a database is there completely
// or not at all.

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <map>
#include <utility>
#include <vector>

#include "db/disk/commit_unit.h"
#include "db/disk/large_change.h"
#include "db/disk/tables.h"
#include "disk_adt/journal.h"
#include "kill_at.h"
#include "printed.h"
#include "temp_dir.h"
#include "util/settings.h"

namespace vor::db::disk {
namespace {

namespace fs = std::filesystem;

adt::vector<dataset::col> same_for_all(std::initializer_list<i32> values) {
    adt::vector<dataset::col> out;
    for (const i32 n : values) {
        dataset::col column;
        column.add(0, val(n));
        out.push_back(std::move(column));
    }
    return out;
}

struct change {
    const char* name;
    bool (*run)(db& base);
};
void PrintTo(const change& c, std::ostream* out) {
    *out << c.name;
}

// On the tables t (a i32! b i32 c string08) with rows 1 to 5 and u (a i32) with one row.
const change row_changes[] = {
    {"insert", [](db& b) { return insert(*b.tab_of("t"), "6 6 f"); }},
    {"refused insert",
     [](db& b) {
         // The order of the names puts the refusing column last.
         adt::vector<val> row;
         for (const i32 n : {9, 8, 1}) row.push_back(val(n));
         return b.tab_of("t")->insert_into(words("c b a"), row);
     }},
    {"update of two columns",
     [](db& b) {
         return b.tab_of("t")->update(words("b a"), same_for_all({7, 9}), ids({2}));
     }},
    {"refused update",
     [](db& b) {
         return b.tab_of("t")->update(words("b a"), same_for_all({7, 9}), ids({2, 3}));
     }},
    {"delete",
     [](db& b) {
         return b.tab_of("t")->del(ids({1, 5, 3})) == 3;
     }},
    {"two tables in one unit",
     [](db& b) {
         commit_unit unit(b);
         return insert(*b.tab_of("t"), "6 6 f") && b.tab_of("u")->del(ids({1})) == 1 &&
                insert(*b.tab_of("u"), "2") && unit.commit();
     }},
    {"import", [](db& b) { return b.import_tab_from_csv("t", b.path() + ".csv", ",", false); }},
    {"a unit that is dropped",
     [](db& b) {
         commit_unit unit(b);
         insert(*b.tab_of("t"), "6 6 f");
         b.tab_of("t")->del(ids({2}));
         return false;
     }},
};

const change column_changes[] = {
    {"truncate", [](db& b) { return b.truncate_tab("t"); }},
    {"load", [](db& b) { return b.load_tab_from_csv("t", b.path() + ".csv", ",", false, false); }},
    {"delete with columns written anew",
     [](db& b) {
         tab& t = *b.tab_of("t");
         return run(t, large_change(t, ids({1, 5, 3})));
     }},
    {"update with columns written anew",
     [](db& b) {
         tab& t = *b.tab_of("t");
         return run(t, large_change(t, words("b a"), same_for_all({7, 9}), ids({2})));
     }},
    {"add a column", [](db& b) { return add_columns(*b.tab_of("t"), "A i16!"); }},
    {"refused column", [](db& b) { return add_columns(*b.tab_of("t"), "A date!"); }},
    {"rename a column", [](db& b) { return b.tab_of("t")->rename_fd("a", "z"); }},
    {"modify a column",
     [](db& b) { return b.tab_of("t")->alter_fd("b", column_type<u64>::info, {}); }},
    {"drop a column", [](db& b) { return b.tab_of("t")->drop_fd("a"); }},
    {"create a table",
     [](db& b) {
         auto table = b.make_tab("n");
         return table && add_columns(*table, "x i32 y string04!") && b.insert_tab(std::move(table));
     }},
    {"drop a table", [](db& b) { return b.drop_tab("t"); }},
    {"rename a table", [](db& b) { return b.rename_tab("t", "n"); }},
    {"values for a column",
     [](db& b) {
         adt::vector<val> values;
         for (const i32 n : {9, 1, 8, 2, 7}) values.push_back(val(n));
         return b.tab_of("t")->import_from(values, "a");
     }},
};

std::string state(const db& base) {
    if (!base.is_open()) return "not open";
    adt::vector<xstring> names;
    base.tables_name(names);
    std::string out;
    for (const xstring& name : names) {
        const tab& table = *base.tab_of(name);
        dataset info;
        table.fields_info(info);
        out += str(name) + " (";
        for (const dataset::row& row : info.lines) {
            for (const val& v : row.values) out += str(v.text()) + " ";
        }
        out += ") " + show(table) + faults(table) + "\n";
    }
    return out;
}

// The next row must get the same id in every column.
void expect_sound(db& base) {
    adt::vector<xstring> names;
    base.tables_name(names);
    for (const xstring& name : names) {
        tab& table = *base.tab_of(name);
        std::string row;
        for (u64 i = 0; i < table.cols(); ++i) row += "99 ";
        EXPECT_TRUE(insert(table, row));
        EXPECT_EQ(faults(table), "") << str(name);
    }
}

class statement_kill : public testing::TestWithParam<change> {
protected:
    explicit statement_kill(const char* columns = "a i32! b i32 c string08") : columns(columns) {}
    ~statement_kill() override { util::write_cache_count = cache; }

    void SetUp() override {
        db base(dir / "made");
        tab* t = make_table(base, "t", columns);
        for (const char* row : {"1 1 a", "2 2 b", "3 3 c", "4 4 d", "5 5 e"}) {
            ASSERT_TRUE(insert(*t, row));
        }
        ASSERT_TRUE(insert(*make_table(base, "u", "a i32"), "1"));
        base.close();
        const std::string made = dir.path + "/made/";
        for (const auto& entry : fs::recursive_directory_iterator(made)) {
            if (!entry.is_regular_file()) continue;
            std::string bytes(entry.file_size(), 0);
            std::ifstream(entry.path(), std::ios::binary).read(bytes.data(), bytes.size());
            bytes.resize(bytes.find_last_not_of('\0') + 1);
            files[entry.path().string().substr(made.size())] = {bytes, entry.file_size()};
        }
        std::ofstream(dir.path + "/qdb.csv") << "c,a,b\nx,11,12\ny,21,22\n";
        find_states();
    }

    // The catalogues end in megabytes of zeros: only the bytes before these are copied.
    void fresh_copy() {
        fs::remove_all(dir.path + "/qdb");
        fs::create_directories(dir.path + "/qdb/t");
        fs::create_directories(dir.path + "/qdb/u");
        for (const auto& [name, content] : files) {
            const std::string file = dir.path + "/qdb/" + name;
            std::ofstream(file, std::ios::binary) << content.bytes;
            fs::resize_file(file, content.length);
        }
    }

    void kill_everywhere();
    template <class trouble>
    void fail_from_everywhere_on();

    // What the tables hold before and after an undisturbed change.
    void find_states() {
        fresh_copy();
        db base(path);
        before = state(base);
        run(base);
        after = state(base);
    }

    const char* const columns;  // of t
    bool (*const run)(db& base) = GetParam().run;
    std::string before, after;

    struct content {
        std::string bytes;
        u64 length;  // with the zeros at the end
    };
    std::map<std::string, content> files;  // of the database as every case finds it
    const u32 cache = util::write_cache_count;
    temp_dir dir;
    const xstring path = dir / "qdb";
};

void statement_kill::kill_everywhere() {
    // Opening changes files, too; kills during that are tested with the stores.
    fresh_copy();
    const u64 opened = changes_of([&] { new db(path); });
    fresh_copy();
    const auto change = [&] {
        db& base = *new db(path);  // never closed: finished changes must last anyway
        run(base);
        ++finished_steps();
        EXPECT_TRUE(util::write_cache_count || base.journal().flush());
    };
    const auto check = [&](u64 n) {
        SCOPED_TRACE("killed at change " + std::to_string(n));
        const bool finished = finished_steps();
        // Sometimes the repair is killed as well, or a call in it fails.
        if (n % 4 == 0) kill_at(n % 16 + 1, [&] { db again(path); });
        if (n % 4 == 1)
            printed_by([&] {
                const call_fails_at one(call(n / 4 % 6), n % 16 + 1);
                db again(path);
            });
        db base(path);
        const std::string now = state(base);
        EXPECT_TRUE(now == after || (now == before && !finished)) << now;
        expect_sound(base);
    };
    at_every_kill(dir.path + "/qdb", change, check, {.first = opened + 1});
}

template <class trouble>
void statement_kill::fail_from_everywhere_on() {
    bool failed = true;
    for (u64 n = 1; failed && !HasFailure(); ++n) {
        SCOPED_TRACE("from call " + std::to_string(n) + " on");
        fresh_copy();
        std::string left;
        bool done;
        {
            db base(path);
            {
                testing::internal::CaptureStdout();
                const trouble begun(n);
                done = run(base);
                failed = begun.was_reached();
                testing::internal::GetCapturedStdout();
            }
            base.go_on();  // as the next statement would
            left = state(base);
        }
        db base(path);
        const std::string now = state(base);
        EXPECT_TRUE(now == after || (now == before && !done)) << now;
        EXPECT_TRUE(!done || left == after) << left;
        expect_sound(base);
    }
}

TEST_P(statement_kill, anywhere) {
    kill_everywhere();
}

TEST_P(statement_kill, disk_full) {
    fail_from_everywhere_on<disk_full_at>();
}

TEST_P(statement_kill, nothing_lasts) {
    fail_from_everywhere_on<nothing_lasts_at>();
}

TEST_P(statement_kill, no_memory) {
    bool gone = true;
    for (u64 n = 1; gone && !HasFailure(); n += 1 + n / 16) {
        SCOPED_TRACE("no memory from request " + std::to_string(n));
        fresh_copy();
        bool done = false;
        {
            db base(path);
            const no_memory_at request(n);
            try {
                done = run(base);
            } catch (const std::bad_alloc&) {
            }
            gone = request.was_reached();
        }
        db base(path);
        const std::string now = state(base);
        EXPECT_TRUE(now == after || (now == before && !done)) << now;
        expect_sound(base);
    }
}

// Done or refused, the outcome is visible at once and lasts, and the next statement works.
TEST_P(statement_kill, one_failed_call) {
    constexpr const char* names[] = {"open",   "read",   "write",  "sync",
                                     "rename", "remove", "memory", "measure"};
    bool failed = true;
    const auto run_once = [&](db& base, call which, u64 n) {
        const call_fails_at one(which, n);
        bool done = false;
        try {
            commit_unit unit(base);  // as around a statement
            done = run(base) && unit.commit();
        } catch (const std::bad_alloc&) {
        }
        failed = one.was_reached();
        return done;
    };
    for (u64 kind = 0; kind < std::size(names); ++kind) {
        failed = true;
        for (u64 n = 1; failed && !HasFailure(); n += 1 + n / 32) {
            SCOPED_TRACE(names[kind] + (" " + std::to_string(n)));
            fresh_copy();
            bool done = false;
            std::string left;
            {
                db base(path);
                const std::string said = printed_by([&] { done = run_once(base, call(kind), n); });
                left = state(base);
                EXPECT_EQ(left, done ? after : before) << said;
                // Once a sync of rows has failed, nothing is changed until the next opening.
                if (call(kind) != call::sync) expect_sound(base);
                left = state(base);
            }
            db base(path);
            EXPECT_EQ(state(base), left);
            if (call(kind) == call::sync) expect_sound(base);
        }
    }
}

// A file whose first rename fails is still put in place. Reads that fail after that don't make the
// load fail.
TEST(load_kill, is_not_refused_for_what_fails_when_it_is_done) {
    bool failed = true;
    for (u64 n = 1; failed && !HasFailure(); ++n) {
        SCOPED_TRACE("read " + std::to_string(n));
        const temp_dir dir;
        std::ofstream(dir.path + "/t.csv") << "a\n2\n";
        bool done = false;
        {
            db base(dir / "qdb");
            ASSERT_TRUE(insert(*make_table(base, "t", "a i32"), "1"));
            printed_by([&] {
                const call_fails_at rename(call::rename, 1), read(call::read, n);
                commit_unit unit(base);
                done =
                    base.load_tab_from_csv("t", dir / "t.csv", ",", false, false) && unit.commit();
                failed = read.was_reached();
            });
        }
        const db base(dir / "qdb");
        EXPECT_EQ(show(*base.tab_of("t")), done ? "1:2" : "1:1");
    }
}

std::string name_of(const testing::TestParamInfo<change>& info) {
    std::string name = info.param.name;
    std::replace(name.begin(), name.end(), ' ', '_');
    return name;
}
INSTANTIATE_TEST_SUITE_P(rows, statement_kill, testing::ValuesIn(row_changes), name_of);
INSTANTIATE_TEST_SUITE_P(columns, statement_kill, testing::ValuesIn(column_changes), name_of);

// Here the record files are written after each statement.
using statement_kill_with_a_flush = statement_kill;

TEST_P(statement_kill_with_a_flush, anywhere) {
    util::write_cache_count = 0;
    kill_everywhere();
}

INSTANTIATE_TEST_SUITE_P(rows, statement_kill_with_a_flush, testing::ValuesIn(row_changes),
                         name_of);

struct statement_kill_direct_mapped : statement_kill {
    statement_kill_direct_mapped() : statement_kill("a i32# b i32 c string08") {}
};

TEST_P(statement_kill_direct_mapped, anywhere) {
    kill_everywhere();
}

TEST_P(statement_kill_direct_mapped, disk_full) {
    fail_from_everywhere_on<disk_full_at>();
}

INSTANTIATE_TEST_SUITE_P(rows, statement_kill_direct_mapped, testing::ValuesIn(row_changes),
                         name_of);

// A process was killed while it put new files in place. Whatever fails while the next one finishes
// that, no file is forgotten. A table that can be used has nothing left to repair, because a later
// opening would repeat the repair.
TEST(repair_kill, one_failed_call) {
    const temp_dir dir;
    const xstring path = dir / "qdb";
    const fs::path qdb = path.data, begun = dir.path + "/begun";
    {
        db base(path);
        ASSERT_TRUE(insert(*make_table(base, "t", "a i32 b i32"), "1 1"));
        ASSERT_TRUE(insert(*make_table(base, "u", "a i32 b i32"), "2 2"));
    }
    for (const char* file : {"a.dt", "a.us", "a.ix", "a.iu", "b.dt", "b.us", "b.ix", "b.iu"})
        fs::copy(qdb / "u" / file, qdb / "t" / (std::string(file) + ".new"));
    std::fstream(qdb / "t/meta.undo.log") << "\5\5\5";
    fs::rename(qdb, begun);
    for (const call kind : {call::open, call::read, call::write, call::sync, call::rename,
                            call::remove, call::measure}) {
        bool failed = true;
        for (u64 n = 1; failed && !HasFailure(); ++n) {
            SCOPED_TRACE("call " + std::to_string(n) + " of kind " + std::to_string(int(kind)));
            fs::remove_all(qdb);
            fs::copy(begun, qdb, fs::copy_options::recursive);
            bool is_usable = false;
            printed_by([&] {
                const call_fails_at one(kind, n);
                const db base(path);
                is_usable = base.is_open() && base.tab_of("t")->is_open();
                failed = one.was_reached();
            });
            const bool is_repaired = std::ifstream(qdb / "t/meta.undo.log").get() == 0;
            EXPECT_TRUE(is_repaired || !is_usable);
            const db base(path);
            EXPECT_EQ(show(*base.tab_of("t")), "1:2,2");
        }
    }
}

// A list of tables that is inaccessible for a moment isn't rebuilt: it would name some twice.
TEST(repair_kill, a_dropped_table_stays_away) {
    const temp_dir dir;
    const xstring path = dir / "qdb";
    {
        db base(path);
        for (const char* name : {"t", "u", "v"}) make_table(base, name, "a i32");
        ASSERT_TRUE(base.drop_tab("t"));
    }
    {
        const call_fails_at one(call::measure, 1);
        const db base(path);
    }
    ASSERT_TRUE(db(path).drop_tab("v"));
    EXPECT_FALSE(db(path).is_exists_tab("v"));
}

// The last step of a change could be neither synced nor reverted: the change is undone anyway.
TEST(repair_kill, two_failed_calls) {
    bool syncs = true;
    for (u64 n = 1; std::exchange(syncs, false) && !HasFailure(); ++n) {
        bool writes = true;
        for (u64 m = 1; writes && !HasFailure(); ++m) {
            SCOPED_TRACE("sync " + std::to_string(n) + ", write " + std::to_string(m));
            const temp_dir dir;
            bool done = false;
            {
                db base(dir / "qdb");
                printed_by([&] {
                    const call_fails_at sync(call::sync, n), write(call::write, m);
                    done = make_table(base, "t", "a i32");
                    syncs |= sync.was_reached();
                    writes = write.was_reached();
                });
                base.go_on();  // as the next statement would
            }
            const db base(dir / "qdb");
            EXPECT_EQ(state(base), done ? "t (a i32 Yes ) \n" : "");
        }
    }
}

// Earlier changes have left files of a column that can't be removed at once. When another change
// fails half-way, its repair must not take them for its own.
TEST(repair_kill, abandoned_files) {
    const struct {
        const char* end;
        bool (*run)(tab& t);
    } cases[] = {
        {".new",
         [](tab& t) { return run(t, large_change(t, words("b"), same_for_all({3}), ids({1}))); }},
        {".will_delete", [](tab& t) { return t.alter_fd("a", column_type<u64>::info, {}); }},
    };
    for (const auto& c : cases) {
        bool failed = true;
        for (u64 n = 1; failed && !HasFailure(); ++n) {
            SCOPED_TRACE(c.end + (", removal " + std::to_string(n)));
            const temp_dir dir;
            const fs::path qdb = dir.path + "/qdb";
            {
                db base(dir / "qdb");
                ASSERT_TRUE(insert(*make_table(base, "t", "a i32 b i32"), "1 1"));
                ASSERT_TRUE(insert(*make_table(base, "u", "a i32"), "2"));
            }
            {
                db base(dir / "qdb");
                for (const char* file : {"a.dt", "a.us", "a.ix", "a.iu"})
                    fs::copy(qdb / "u" / file, qdb / "t" / (std::string(file) + c.end));
                printed_by([&] {
                    const call_fails_at rename(call::rename, 1), removal(call::remove, n);
                    c.run(*base.tab_of("t"));
                    failed = removal.was_reached();
                });
            }
            const db base(dir / "qdb");
            EXPECT_EQ(show(*base.tab_of("t")).substr(0, 4), "1:1,");
        }
    }
}

// What a killed process had finished survives an opening that runs out of memory.
TEST(repair_kill, no_memory) {
    const temp_dir dir;
    const xstring path = dir / "qdb";
    {
        db base(path);
        ASSERT_TRUE(make_table(base, "t", "a i32"));
    }
    bool gone = true;
    for (u64 n = 1, rows = 1; gone && !HasFailure(); n += 1 + n / 16, ++rows) {
        SCOPED_TRACE("no memory from request " + std::to_string(n));
        kill_at(~u64{0}, [&] { insert(*(new db(path))->tab_of("t"), std::to_string(n)); });
        printed_by([&] {
            const no_memory_at request(n);
            try {
                const db base(path);
            } catch (const std::bad_alloc&) {
            }
            gone = request.was_reached();
        });
        const db base(path);
        EXPECT_EQ(base.tab_of("t")->rows(), rows);
    }
}

}  // namespace
}  // namespace vor::db::disk
