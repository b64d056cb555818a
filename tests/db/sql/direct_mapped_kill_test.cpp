// A column whose catalogue slot asks for a direct-mapped index is a column like any other.

#include "db/disk/catalogue.h"
#include "engine.h"
#include "kill_at.h"

namespace vor::db::sql {
namespace {

// No statement declares such a column.
void ask_for_slots(const char* catalogue_file, u64 min, u64 max) {
    u8 details[disk::catalogue::column_details];
    disk::pack({disk::column_type<u32>::info, {.range_full = true, .min = min, .max = max}},
               details);
    std::fstream file(catalogue_file, std::ios::in | std::ios::out | std::ios::binary);
    file.seekp(disk::catalogue::name_length);
    file.write(reinterpret_cast<const char*>(details), sizeof details);
}

TEST(direct_mapped_index, serves_all_statements) {
    constexpr u64 never = ~u64{0};
    engine e;
    ASSERT_EQ(e.run("create table t (k u32(), s string8(true))"), "ok");
    ASSERT_EQ(e.run("insert into t (k, s) values (10, \"a\"), (19, \"b\")"), "ok");
    e.close();
    ask_for_slots("qdb/t/meta", 10, 1000);

    kill_at(never, [&] {  // ends without closing the database
        e.open();
        EXPECT_EQ(e.run("insert into t (k, s) values (15, \"c\"), (12, \"d\")"), "ok");
        EXPECT_EQ(
            e.run("insert into t (k, s) values (16, \"e\"), (12, \"f\")"),
            "refused \"the field named k of t already contains 12: columns declared without (true) "
            "are unique.\"");
        EXPECT_EQ(e.run("insert into t (k, s) values (9, \"e\")"),
                  "refused \"the field named k of type u32 can't take 9\"");
        EXPECT_EQ(e.run("update t set k = 11 where k == 10"), "ok");
        EXPECT_EQ(e.run("delete from t where k > 15"), "ok");
    });
    e.open();
    EXPECT_EQ(e.run("select s from t where k == 12"), "s: d");
    EXPECT_EQ(e.run("select k, s from t where 10 < k <= 15"), "k|s: 11|a; 12|d; 15|c");
    EXPECT_EQ(e.faults(), "");

    bool failed = true;
    for (u64 n = 1; failed; ++n) {  // what can't be read isn't missing
        const util::muted quiet;
        dataset found;
        const call_fails_at one(call::read, n);
        const bool done = sql(*e.database).execute("select s from t where k == 12", found);
        failed = one.was_reached();
        EXPECT_EQ(done, !failed);
    }
    e.reopen();
    {
        const call_fails_at one(call::measure, 1);  // of its file, which is rebuilt
        EXPECT_EQ(e.run("select s from t where k == 12").substr(0, 4), "s: d");
    }
    EXPECT_EQ(e.run("select k from t order by k desc first 1"), "k: 15");

    const std::string rows = e.run("select * from t");
    EXPECT_EQ(e.run("backup path = \"b.gz\""), "ok");
    e.make_file("file a.csv: k,s⏎999,x⏎998,y⏎");
    EXPECT_EQ(e.run("load t from csv path = \"a.csv\""), "ok");
    EXPECT_EQ(e.run("select s from t where k max 1"), "s: x");
    e.make_file("file a.csv: k,s⏎1000,x⏎");
    EXPECT_EQ(e.run("load t from csv path = \"a.csv\""),
              "refused \"the column named k insert failed.\"");
    EXPECT_EQ(e.run("alter table t rename k id"), "ok");
    EXPECT_EQ(e.run("truncate table t"), "ok");
    EXPECT_EQ(e.run("insert into t (id, s) values (10, \"z\")"), "ok");
    EXPECT_EQ(e.faults(), "");
    EXPECT_EQ(e.run("restore path = \"b.gz\""), "ok");
    EXPECT_EQ(e.run("select * from t"), rows);
}

}  // namespace
}  // namespace vor::db::sql
