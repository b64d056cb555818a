// A power cut costs the last statements at most: what is left is what was there after an earlier
// one, no older than the journal's last sync.

#include "disk_adt/frame_pool.h"
#include "engine.h"
#include "power_cut.h"
#include "util/settings.h"

namespace vor::db::sql {
namespace {

// "flush" stands for what the engine does when the journal has grown.
const char* const statements[] = {
    "create table t (a i32(), s string8(true))",
    "insert into t (a, s) values (1, \"a\"), (2, \"b\"), (3, \"c\")",
    "insert into t (a, s) values (4, \"d\")",
    "flush",
    "update t set s = \"x\" where a > 2",
    "delete from t where a == 2",
    "insert into t (a, s) values (5, \"e\")",
    "create table u (n i32(true))",
    "insert into u (n) values (1), (2)",
    "flush",
    "insert into u (n) values (3)",
    "many",
    "flush",
    "update t set s = \"y\" where a < 100",
    "alter table t add d i8(true)",
    "insert into t (a, s, d) values (6, \"f\", 1)",
    "alter table t modify d i32(true)",
    "update t set d = 7 where a == 6",
    "alter table t rename d z",
    "insert into t (a, s, z) values (7, \"g\", 1)",
    "alter table t drop z",
    "update t set a = 8 where a == 7",
    "load t from csv path = \"t.csv\"",
    "insert into t (a, s) values (9, \"h\")",
    "flush",
    "delete from t where a == 12",
    "select a * 2 as b, s into n from t",
    "insert into n (b, s) values (1, \"i\")",
    "drop table u",
    "update t set s = \"z\"",
    "truncate table t",
    "insert into t (a, s) values (1, \"j\")",
    "create table u (m string8(true))",
    "insert into u (m) values (\"new\")",
    "backup path += \"b.gz\"",
    "drop table n",
    "insert into u (m) values (\"newer\")",
    "restore path = \"b.gz\"",
    "insert into u (m) values (\"newest\")",
    "flush",
    "update t set s = \"end\"",
};

void run(engine& e, const std::string& statement) {
    if (statement == "flush") {
        EXPECT_TRUE(e.database->flush_journal());
    } else if (statement == "many") {
        std::string rows;
        for (int i = 20; i < 420; ++i)
            rows += (i > 20 ? ", (" : "(") + std::to_string(i * 7 % 400 + 20) + ", \"many\")";
        EXPECT_EQ(e.run("insert into t (a, s) values " + rows), "ok");
    } else {
        EXPECT_EQ(e.run(statement).substr(0, 7) == "refused", false) << statement;
    }
}

std::string state(engine& e) {
    std::string out = e.tables();
    adt::vector<xstring> names;
    e.database->tables_name(names);
    for (const xstring& name : names) {
        disk::name_list columns;
        e.database->tab_of(name)->fields_name(columns);
        for (const xstring& column : columns) out += str(column) + ' ';
    }
    return out;
}

class power_cut : public testing::TestWithParam<u64> {};

TEST_P(power_cut, costs_the_last_statements_at_most) {
    const char* only = getenv("ONLY");
    const u64 step = getenv("STEP") ? std::stoul(getenv("STEP")) : 7;
    disk_adt::frame_pool::set_limit(GetParam());
    if (GetParam()) util::write_cache_count = 1;
    const std::string csv = "a,s\n11,k\n12,l\n";
    std::vector<std::string> states;
    {
        engine e;
        e.make_file("file t.csv: " + csv);
        states.push_back(state(e));
        for (const char* s : statements) {
            run(e, s);
            states.push_back(state(e));
        }
    }
    u64 cuts = 0, failed = 0;
    std::map<std::string, u64> where;
    for (u64 n = only ? std::stoul(only) : 1, killed = 1; killed; n += step) {
        for (u64 seed = n * 4; seed < n * 4 + 4; ++seed) {
            engine e;
            e.make_file("file t.csv: " + csv);
            e.close();
            const std::string dir = std::filesystem::current_path();
            killed = cut_power_at(n, dir, seed, [&] {
                e.open();
                for (const char* s : statements) {
                    run(e, s);
                    ++finished_steps();
                }
                _exit(testing::Test::HasFailure());
            });
            const u64 done = finished_steps(), least = synced_steps();  // the next one resets them
            ++cuts;
            // Repair may be cut as well.
            if (n % 3 == 0)
                cut_power_at(seed % 29 + 1, dir, seed + 1, [&] {
                    e.open();
                    _exit(0);
                });
            testing::internal::CaptureStdout();
            e.open();
            std::string now = e.database->is_open() ? state(e) : "not open";
            const std::string faults = e.database->is_open() ? e.faults() : "";
            const std::string said = testing::internal::GetCapturedStdout();
            bool found = false;
            for (u64 k = least; k <= std::min(done + 1, u64(std::size(statements))); ++k)
                found = found || now == states[k];
            if (!found || faults != "") {
                ++failed;
                if (!where[done < std::size(statements) ? statements[done] : "end"]++ || only)
                    printf(
                        "n %lu seed %lu steps %lu..%lu (%s): %.600s\nfaults %.300s\nsaid %.300s\n",
                        n, seed, least, done,
                        done < std::size(statements) ? statements[done] : "end", now.c_str(),
                        faults.c_str(), said.c_str());
            }
        }
        if (only) break;
    }
    for (const auto& [s, k] : where) printf("%lu failures in: %s\n", k, s.c_str());
    printf("%lu cuts, %lu failures\n", cuts, failed);
    EXPECT_EQ(failed, 0u);
    disk_adt::frame_pool::set_limit(0);
    util::write_cache_count = 8192;
}

INSTANTIATE_TEST_SUITE_P(frames, power_cut, testing::Values(0, 4));

}  // namespace
}  // namespace vor::db::sql
