// A file that was damaged from outside: a statement that meets the damage fails and changes
// nothing, everything else goes on.

#include "db/sql/engine.h"

namespace vor::db::sql {
namespace {

// Lets the tree's root be its own left child.
void bend_root(const char* path) {
    std::fstream file(path, std::ios::in | std::ios::out | std::ios::binary);
    i64 root;
    file.read(reinterpret_cast<char*>(&root), sizeof root);
    file.seekp(static_cast<std::streamoff>(sizeof root) + root + 8);
    file.write(reinterpret_cast<const char*>(&root), sizeof root);
}

TEST(damage, fails_the_statement_that_meets_it) {
    engine e;
    ASSERT_EQ(e.run("create table t (k i32(true), v i32(true))"), "ok");
    ASSERT_EQ(e.run("insert into t (k, v) select seq(7) as k, seq(7) as v"), "ok");
    e.close();
    bend_root("qdb/t/k.ix");
    testing::internal::CaptureStdout();
    e.open();
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "qdb/t/k.ix: damaged.\n");
    EXPECT_EQ(e.run("select v from t where k < 9"), "refused");
    EXPECT_EQ(e.run("delete from t where k < 9"), "refused");
    EXPECT_EQ(e.run("select k from t where v > 3"), "k: 4; 5; 6");
    EXPECT_EQ(e.run("rows_of t"), "rows: 7");

    e.close();
    std::filesystem::remove("qdb/t/k.ix");  // it is made anew from the rows
    e.open();
    EXPECT_EQ(e.run("select v from t where k < 2"), "v: 0; 1");
}

TEST(damage, keeps_new_columns_out_when_not_every_row_is_found) {
    engine e;
    ASSERT_EQ(e.run("create table t (k i32(true))"), "ok");
    ASSERT_EQ(e.run("insert into t (k) select seq(7) as k"), "ok");
    e.close();
    bend_root("qdb/t/k.dt");
    testing::internal::CaptureStdout();
    e.open();
    testing::internal::GetCapturedStdout();
    EXPECT_EQ(e.run("alter table t add z u8(true)"), "refused");
    EXPECT_EQ(e.run("alter table t modify k i64(true)"), "refused");
    EXPECT_EQ(e.run("fields_of t"), "name|type|allow repeat: k|i32|Yes");
    EXPECT_EQ(e.run("truncate table t"), "ok");  // gives the rows up and goes on
    EXPECT_EQ(e.run("insert into t (k) values (1)"), "ok");
    EXPECT_EQ(e.run("select * from t"), "k: 1");
}

TEST(damage, fails_a_backup_and_the_older_one_stays) {
    engine e;
    ASSERT_EQ(e.run("create table t (k i32(true))"), "ok");
    ASSERT_EQ(e.run("insert into t (k) select seq(7) as k"), "ok");
    ASSERT_EQ(e.run("backup path = \"b.gz\""), "ok");
    e.close();
    bend_root("qdb/t/k.dt");
    testing::internal::CaptureStdout();
    e.open();
    testing::internal::GetCapturedStdout();
    EXPECT_EQ(e.run("backup path += \"b.gz\""), "refused \"the table t can't be read whole.\"");
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator("."), {}), 2);
    EXPECT_EQ(e.run("restore path = \"b.gz\""), "ok");
    EXPECT_EQ(e.run("rows_of t"), "rows: 7");
}

}  // namespace
}  // namespace vor::db::sql
