// A power cut loses at most the last statements: what is left is the state after an earlier one, no
// older than the journal's last sync.

#include "disk_adt/frame_pool.h"
#include "disk_adt/journal.h"
#include "engine.h"
#include "power_cut.h"
#include "util/settings.h"

namespace vor::db::sql {
namespace {

using lines = std::vector<std::string>;

// "flush" stands for what the engine does when the journal has grown.
const lines made = {
    "create table t (a i32(), s string8(true))",
    "insert into t (a, s) values (1, \"a\"), (2, \"b\"), (3, \"c\")",
};

struct sequence {
    const char* name;
    lines statements;
    u64 frames = 0;  // that may be in memory; 0: enough
};
void PrintTo(const sequence& s, std::ostream* out) {
    *out << s.name;
}

const sequence sequences[] = {
    {"rows",
     {"insert into t (a, s) values (4, \"d\")", "flush", "update t set s = \"x\" where a > 2",
      "delete from t where a == 2", "flush", "insert into t (a, s) values (5, \"e\")"}},
    {"rows_without_memory",
     {"insert into t (a, s) values (4, \"d\"), (5, \"e\")", "flush", "update t set s = \"x\"",
      "delete from t where a == 2", "insert into t (a, s) values (6, \"f\")"},
     1},
    {"columns",
     {"insert into t (a, s) values (5, \"e\")", "alter table t add d i8(true)",
      "alter table t modify d i32(true)", "update t set d = 7 where a == 1",
      "alter table t rename d z", "insert into t (a, s, z) values (7, \"g\", 1)",
      "alter table t drop z", "update t set a = 8 where a == 7"}},
    {"whole_columns",
     {"insert into t (a, s) values (5, \"e\")", "load t from csv path = \"t.csv\"",
      "insert into t (a, s) values (9, \"h\")", "truncate table t",
      "insert into t (a, s) values (1, \"j\")", "flush", "update t set s = \"z\""}},
    {"tables",
     {"insert into t (a, s) values (5, \"e\")", "select a * 2 as b, s into n from t",
      "insert into n (b, s) values (1, \"i\")", "drop table t", "create table t (m string8(true))",
      "insert into t (m) values (\"new\")"}},
    {"restore",
     {"backup path = \"b.gz\"", "insert into t (a, s) values (5, \"e\")", "restore path = \"b.gz\"",
      "insert into t (a, s) values (6, \"f\")"}},
};

void run(engine& e, const lines& statements) {
    for (const std::string& s : statements) {
        if (s == "flush")
            EXPECT_TRUE(e.database->journal().flush());
        else
            EXPECT_EQ(e.run(s).find("refused"), std::string::npos) << s;
        ++finished_steps();
    }
}

// All that a query can see: rows, and the names of columns.
std::string state(engine& e) {
    if (!e.database->is_open()) return "not open";
    std::string out = e.tables() + e.faults();
    adt::vector<xstring> names;
    e.database->tables_name(names);
    for (const xstring& name : names) out += e.run("fields_of " + str(name)) + '\n';
    return out;
}

class power_cut : public testing::TestWithParam<sequence> {
protected:
    power_cut() {
        disk_adt::frame_pool::set_limit(GetParam().frames);
        if (GetParam().frames) util::write_cache_count = 1;
    }
    ~power_cut() override {
        disk_adt::frame_pool::set_limit(0);
        util::write_cache_count = cache;
    }

    static void prepare(engine& e) {
        e.make_file("file t.csv: a,s⏎11,k⏎12,l⏎");
        run(e, made);
    }

    const u32 cache = util::write_cache_count;
};

TEST_P(power_cut, costs_the_last_statements_at_most) {
    const lines& statements = GetParam().statements;
    lines states;
    {
        engine e;
        prepare(e);
        states.push_back(state(e));
        for (const std::string& s : statements) {
            run(e, {s});
            states.push_back(state(e));
        }
    }
    engine e;
    prepare(e);
    e.close();
    const std::string dir = std::filesystem::current_path();
    const auto change = [&] {
        e.open();
        run(e, statements);
    };
    u64 seed = 0;
    const auto check = [&](u64 n) {
        SCOPED_TRACE("cut at change " + std::to_string(n));
        const u64 least = synced_steps(), most = std::min(finished_steps() + 1, statements.size());
        // The power may fail during the repair, too.
        if (seed++ % 3 == 0) cut_power_at(dir, n % 53 + 1, seed, [&] { e.open(); });
        testing::internal::CaptureStdout();  // messages about repairs
        e.open();
        testing::internal::GetCapturedStdout();
        const std::string now = state(e);
        const auto last = states.begin() + i64(most) + 1;
        EXPECT_NE(std::find(states.begin() + i64(least), last, now), last)
            << "none of the states " << least << " to " << most << ": " << now;
        e.close();
    };
    at_every_power_cut(dir, "qdb/meta.undo.log", change, check);
}

INSTANTIATE_TEST_SUITE_P(sequences, power_cut, testing::ValuesIn(sequences),
                         [](const auto& info) { return info.param.name; });

// The kernel has forgotten what it couldn't write: the next process must not take it for synced.
TEST(failed_sync, leaves_a_journal_that_the_next_opening_saves) {
    engine e;
    run(e, {"create table t (a i32(), b i32(true))",
            "insert into t (a, b) select seq(1000) * 7919 % 1009 as a, seq(1000) as b"});
    e.close();
    const auto work = [&] {
        e.open();
        for (const char* from : {"100", "300", "500", "700"})
            run(e, {std::string("update t set b = -1 where ") + from + " < a < " + from + " + 20"});
        printed_by([&] {
            const sync_fails_at one(1);
            e.close();
        });
        e.open();
    };
    const auto check = [&](u64 n) {
        SCOPED_TRACE("power cut at change " + std::to_string(n));
        const std::string said = printed_by([&] { e.open(); });
        EXPECT_EQ(said.find("damaged"), std::string::npos) << said;
        EXPECT_EQ(e.faults(), "");
        e.close();
    };
    at_every_power_cut(std::filesystem::current_path(), "qdb/meta.undo.log", work, check,
                       {.step = 3});
}

// Leaves the files as a process does that ends in its n-th sync. False if it makes fewer.
bool end_at_sync(engine& e, u64 n, const std::string& statement) {
    bool ended = false;
    printed_by([&] {
        const nothing_lasts_at here(n, false);
        e.run(statement);
        e.close();
        ended = here.was_reached();
    });
    return ended;
}

// The next process must not assume that what it finds was synced.
TEST(new_column, stays_once_the_next_process_has_found_it) {
    engine e;
    run(e, made);
    static u64& syncs = shared_number();
    u64 times_found = 0;
    do {
        ++syncs;
        const auto work = [&] {
            e.open();
            if (!end_at_sync(e, syncs, "alter table t add c i8(true)")) syncs = 0;
            printed_by([&] { e.open(); });
            if (e.run("update t set c = 7") == "ok") run(e, {"flush"});
        };
        e.close();
        cut_power_at(std::filesystem::current_path(), ~u64{0}, 0, work);
        printed_by([&] { e.open(); });
        if (!finished_steps()) continue;
        ++times_found;
        ASSERT_EQ(e.run("select c from t"), "c: 7; 7; 7") << "ended at sync " << syncs;
        EXPECT_EQ(e.run("alter table t drop c"), "ok");
    } while (syncs);
    EXPECT_GT(times_found, 1u);
}

TEST(restore, is_over_once_the_next_process_has_opened_the_database) {
    engine e;
    run(e, made);
    run(e, {"backup path = \"b.gz\""});
    static u64& syncs = shared_number();
    do {
        ++syncs;
        const auto work = [&] {
            e.open();
            if (!end_at_sync(e, syncs, "restore path = \"b.gz\"")) syncs = 0;
            printed_by([&] { e.open(); });
            end_at_sync(e, 2, "drop table t");
        };
        e.close();
        cut_power_at(std::filesystem::current_path(), ~u64{0}, 0, work);
        const std::string said = printed_by([&] { e.open(); });
        ASSERT_EQ(said.find("can't be used"), said.npos) << said << "ended at sync " << syncs;
        if (e.tables().empty()) run(e, {"restore path = \"b.gz\""});
    } while (syncs);
}

TEST(lost_file, is_safe_as_soon_as_it_is_made_anew) {
    engine e;
    run(e, made);
    e.close();
    u64 seed = 0;
    for (const char* file : {"qdb/t/a.dt", "qdb/t/a.ix"}) {
        for (int i = 0; i < 20; ++i) {
            SCOPED_TRACE(file + (" " + std::to_string(++seed)));
            std::filesystem::remove(file);
            const auto work = [&] {
                e.open();
                run(e, {"insert into t (a, s) values (" + std::to_string(10 + seed) + ", \"d\")"});
            };
            cut_power_at(std::filesystem::current_path(), ~u64{0}, seed, work);  // at its end
            e.open();
            EXPECT_EQ(e.run("select s from t where a < 10"), "s: a; b; c");
            EXPECT_EQ(e.faults(), "");
            e.close();
        }
    }
}

}  // namespace
}  // namespace vor::db::sql
