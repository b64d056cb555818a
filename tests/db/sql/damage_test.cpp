// Files damaged from outside: a statement that meets the damage fails and changes nothing,
// everything else keeps working.

#include "db/disk/catalogue.h"
#include "db/sql/engine.h"
#include "disk_adt/node_layout.h"

namespace vor::db::sql {
namespace {

// Makes the tree's root its own left child.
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
    const char* const refused = "refused \"a damaged file keeps rows from being found.\"";
    EXPECT_EQ(e.run("select v from t where k < 9"), refused);
    EXPECT_EQ(e.run("select v from t where k < 0 && nosuch == 1"), refused);
    for (const char* s : {"delete from t where k < 9", "delete from t where k == 1"})
        EXPECT_EQ(e.run(s), refused);
    EXPECT_EQ(e.run("insert into t (k, v) values (-1, 9)"), refused);
    EXPECT_EQ(e.run("update t set k = -1 where v == 3"), refused);
    EXPECT_EQ(e.run("select k from t where v > 3"), "k: 4; 5; 6");
    EXPECT_EQ(e.run("select k from t all_each on distinct first 2"), "k: 0; 1");
    EXPECT_EQ(e.run("select v from t where v not in (select k from t)"), "v: no rows");
    EXPECT_EQ(e.run("rows_of t"), "rows: 7");

    e.close();
    std::filesystem::remove("qdb/t/k.ix");  // it is rebuilt from the rows
    e.open();
    EXPECT_EQ(e.run("select v from t where k < 2"), "v: 0; 1");
}

// Rows that no link leads to any more don't go missing silently.
TEST(damage, of_a_link_hides_no_rows) {
    for (const u64 link : {disk_adt::left_at, disk_adt::right_at}) {
        engine e;
        ASSERT_EQ(e.run("create table t (k i32(true), v i32(true))"), "ok");
        ASSERT_EQ(e.run("insert into t (k, v) select seq(20) as k, seq(20) as v"), "ok");
        e.close();
        std::fstream file("qdb/t/k.dt", std::ios::in | std::ios::out | std::ios::binary);
        i64 root;
        file.read(reinterpret_cast<char*>(&root), sizeof root);
        file.seekp(static_cast<std::streamoff>(sizeof root + root + link));
        file.write("\xff\xff\xff\xff\xff\xff\xff\xff", 8);
        file.close();
        testing::internal::CaptureStdout();
        e.open();
        testing::internal::GetCapturedStdout();
        for (const char* steps : {"", " first 18", " last 18", " inner on k >= 0", " nth 10",
                                  " group count(k) as n by v"}) {
            const std::string got = e.run("select * from t" + std::string(steps));
            EXPECT_EQ(got.substr(0, 7), "refused") << link << steps << got;
        }
    }
}

// The newest row has an impossible id in one column: the sound columns aren't affected.
TEST(damage, of_the_last_row_stays_in_its_column) {
    engine e;
    ASSERT_EQ(e.run("create table t (k i32(true), v i32(true))"), "ok");
    ASSERT_EQ(e.run("insert into t (k, v) select seq(7) as k, seq(7) as v"), "ok");
    e.close();
    std::fstream file("qdb/t/k.dt", std::ios::in | std::ios::out | std::ios::binary);
    std::string bytes((std::istreambuf_iterator<char>(file)), {});
    const u64 last = bytes.rfind(std::string("\7\0\0\0\0\0\0\0\6", 9));
    ASSERT_NE(last, std::string::npos);
    file.seekp(static_cast<std::streamoff>(last)).write("\xff\xff\xff\xff\xff\xff\xff\xff", 8);
    file.close();
    testing::internal::CaptureStdout();
    e.open();
    EXPECT_NE(testing::internal::GetCapturedStdout(), "");
    e.run("insert into t (k, v) values (7, 7)");
    e.close();
    std::filesystem::remove("qdb/t/k.dt");  // it is rebuilt from the index
    testing::internal::CaptureStdout();
    e.open();
    testing::internal::GetCapturedStdout();
    EXPECT_EQ(e.run("select k, v from t where v > 4"), "k|v: 5|5; 6|6; 7|7");
}

// An update doesn't find the row's old value, whether it walks through the index or searches it. To
// an insert, the next row seems to exist already.
TEST(damage, of_a_row_in_the_index_is_named_by_its_change) {
    for (const char* statement :
         {"update t set k = 7", "update t set k = 7 where v > 97",
          "update t set k = 7 where v == 99", "insert into t (k, v) values (99, 1)"}) {
        engine e;
        ASSERT_EQ(e.run("create table t (k i32(true), v i32(true))"), "ok");
        ASSERT_EQ(e.run("insert into t (k, v) select seq(100) as k, seq(100) as v"), "ok");
        e.close();
        std::fstream file("qdb/t/k.ix", std::ios::in | std::ios::out | std::ios::binary);
        std::string bytes((std::istreambuf_iterator<char>(file)), {});
        const u64 last = bytes.rfind(std::string("\x64\0\0\0\0\0\0\0\x63", 9));
        ASSERT_NE(last, std::string::npos);
        file.seekp(static_cast<std::streamoff>(last)).put(101);
        file.close();
        e.open();
        EXPECT_EQ(
            e.run(statement),
            "refused \"qdb/t/k.ix: damaged.\" \"a damaged file keeps rows from being found.\"");
        EXPECT_EQ(e.run("select k from t where v > 97"), "k: 98; 99");
    }
}

// A root that counts more rows than the file can hold: there is no memory for so many.
TEST(damage, of_the_count_of_rows_is_named) {
    engine e;
    ASSERT_EQ(e.run("create table t (k i32(true))"), "ok");
    ASSERT_EQ(e.run("insert into t (k) values (5)"), "ok");
    e.close();
    std::fstream file("qdb/t/k.dt", std::ios::in | std::ios::out | std::ios::binary);
    file.seekp(8 + disk_adt::subtree_size_at + 7).put(1);
    file.close();
    testing::internal::CaptureStdout();
    e.open();
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "qdb/t/k.dt: damaged.\n");
    EXPECT_EQ(e.run("select * from t"), "refused \"a damaged file keeps rows from being found.\"");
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
    const char* const refused = "refused \"a damaged file keeps rows from being found.\"";
    EXPECT_EQ(e.run("alter table t add z u8(true)"), refused);
    EXPECT_EQ(e.run("alter table t modify k i64(true)"), refused);
    EXPECT_EQ(e.run("fields_of t"), "name|type|allow repeat: k|i32|Yes");
    EXPECT_EQ(e.run("truncate table t"), "ok");  // gives up the rows and starts over
    EXPECT_EQ(e.run("insert into t (k) values (1)"), "ok");
    EXPECT_EQ(e.run("select * from t"), "k: 1");
}

TEST(damage, fails_a_backup_or_an_export_and_the_older_one_stays) {
    engine e;
    ASSERT_EQ(e.run("create table t (k i32(true))"), "ok");
    ASSERT_EQ(e.run("insert into t (k) select seq(7) as k"), "ok");
    ASSERT_EQ(e.run("backup path = \"b.gz\""), "ok");
    e.make_file("file t.csv: older");
    e.close();
    bend_root("qdb/t/k.dt");
    testing::internal::CaptureStdout();
    e.open();
    testing::internal::GetCapturedStdout();
    EXPECT_EQ(e.run("backup path += \"b.gz\""), "refused \"a part of the table t can't be read.\"");
    EXPECT_EQ(e.run("select * from t export as csv path += \"t.csv\""),
              "refused \"a damaged file keeps rows from being found.\"");
    EXPECT_EQ(std::filesystem::file_size("t.csv"), 5);
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator("."), {}), 3);
    EXPECT_EQ(e.run("restore path = \"b.gz\""), "ok");
    EXPECT_EQ(e.run("rows_of t"), "rows: 7");
}

// Opens the database again and returns what that prints.
std::string opening(engine& e) {
    testing::internal::CaptureStdout();
    e.open();
    return testing::internal::GetCapturedStdout();
}

TEST(damage, of_a_column_refuses_the_table_and_no_other) {
    engine e;
    ASSERT_EQ(e.run("create table t (k i32(true), v i32(true))"), "ok");
    ASSERT_EQ(e.run("insert into t (k, v) values (1, 2)"), "ok");
    ASSERT_EQ(e.run("create table u (a i32(true))"), "ok");
    ASSERT_EQ(e.run("insert into u (a) values (3)"), "ok");
    e.close();
    std::filesystem::rename("qdb/t/v.dt", "v.dt");
    std::filesystem::create_directory("qdb/t/v.dt");  // can't be opened, not even by root
    opening(e);
    const std::string refused =
        "refused \"the table t can't be used: qdb/t/v.dt: Is a directory.\"";
    for (const char* statement :
         {"select * from t", "select k from t", "select * from u not exists (select * from t)",
          "select k into n from t", "fields_of t", "rows_of t", "cols_of t",
          "insert into t (k) values (1)", "delete from t", "save t path = \"t.sql\"",
          "backup path = \"b.gz\"", "insert into u (a) select k from t",
          "select * from t export as csv path = \"t.csv\""})
        EXPECT_EQ(e.run(statement), refused) << statement;
    EXPECT_EQ(e.run("alter table t drop k").substr(0, 7), "refused");
    EXPECT_EQ(e.run("select * from u"), "a: 3");
    EXPECT_EQ(e.run("show tables"), "tables: t; u");

    // Either the file comes back, or the column or the table is dropped.
    e.close();
    std::filesystem::remove("qdb/t/v.dt");
    std::filesystem::rename("v.dt", "qdb/t/v.dt");
    EXPECT_EQ(opening(e), "");
    EXPECT_EQ(e.run("select * from t"), "k|v: 1|2");
    e.close();
    for (const char* file : {"qdb/t/v.dt", "qdb/t/v.ix"}) std::filesystem::remove(file);
    EXPECT_NE(opening(e), "");
    EXPECT_EQ(e.run("rows_of t").substr(0, 7), "refused");
    EXPECT_EQ(e.run("alter table t drop v"), "ok");
    EXPECT_EQ(e.run("select * from t"), "k: 1");
    e.close();
    std::filesystem::remove_all("qdb/t");
    EXPECT_EQ(opening(e), "the table t can't be used: qdb/t/meta: No such file or directory.\n");
    EXPECT_EQ(e.run("drop table t"), "ok");
    EXPECT_EQ(e.run("create table t (k i32())"), "ok");
}

// A killed process left statements to replay in a table whose folder the next one can't enter.
TEST(damage, of_a_folder_loses_no_finished_statement) {
    engine e;
    ASSERT_EQ(e.run("create table t (k i32(true))"), "ok");
    ASSERT_EQ(e.run("insert into t (k) values (1)"), "ok");
    std::filesystem::copy("qdb", "killed", std::filesystem::copy_options::recursive);
    e.close();
    std::filesystem::remove_all("qdb");
    std::filesystem::rename("killed", "qdb");
    std::filesystem::rename("qdb/t", "t");
    std::filesystem::create_directory_symlink("t", "qdb/t");  // leads to itself, even for root
    EXPECT_EQ(opening(e),
              "qdb/t/k.dt: Too many levels of symbolic links.\n"
              "the database 'qdb' is not open: recovering its last statements failed.\n");
    e.close();
    std::filesystem::remove("qdb/t");
    std::filesystem::rename("t", "qdb/t");
    EXPECT_EQ(opening(e), "");
    EXPECT_EQ(e.run("select * from t"), "k: 1");
}

// The same for a restore that was committed, and whose folder the next process can't enter.
TEST(damage, of_a_restored_folder_isnt_the_end_of_the_restore) {
    engine e;
    e.close();
    std::filesystem::create_directory_symlink("meta.restored", "qdb/meta.restored");
    EXPECT_EQ(opening(e),
              "qdb/meta.restored: Too many levels of symbolic links: the database is not open.\n");
    e.close();
    std::filesystem::remove("qdb/meta.restored");
    EXPECT_EQ(opening(e), "");
}

// A load was killed while it put its files in place, and one of them still can't be moved.
TEST(damage, of_a_half_loaded_table_loses_nothing) {
    engine e;
    ASSERT_EQ(e.run("create table t (k i32(true))"), "ok");
    ASSERT_EQ(e.run("insert into t (k) values (1)"), "ok");
    e.close();
    std::filesystem::rename("qdb/t/k.dt", "qdb/t/k.dt.new");
    std::filesystem::create_directory("qdb/t/k.dt");
    std::fstream("qdb/t/meta.undo.log", std::ios::in | std::ios::out) << "\5\5\5";
    EXPECT_EQ(opening(e), "the table t can't be used: qdb/t: Is a directory.\n");
    e.close();
    std::filesystem::remove("qdb/t/k.dt");
    EXPECT_EQ(opening(e), "");
    EXPECT_EQ(e.run("select * from t"), "k: 1");
}

TEST(damage, of_a_catalogue_without_room_is_told) {
    engine e;
    ASSERT_EQ(e.run("create table t (k i32(true))"), "ok");
    e.close();
    using disk::catalogue;
    const u64 slot_length = catalogue::name_length + catalogue::column_details;
    std::fstream file("qdb/t/meta", std::ios::in | std::ios::out | std::ios::binary);
    for (u64 slot = 1; slot < catalogue::slot_count; ++slot)  // of a type that doesn't exist
        file.seekp(std::streamoff(slot * slot_length)) << 'x' << std::string(257, '\0') << '\x7f';
    file.close();
    e.open();
    EXPECT_EQ(e.run("alter table t add v i32(true)"),
              "refused \"qdb/t can't hold any more columns.\"");
}

TEST(damage, of_a_catalogue_hides_nothing) {
    engine e;
    ASSERT_EQ(e.run("create table t (k i32(true))"), "ok");
    ASSERT_EQ(e.run("insert into t (k) values (1)"), "ok");
    e.close();
    std::filesystem::copy("qdb", "whole", std::filesystem::copy_options::recursive);
    for (const u64 left : {0, 300}) {
        SCOPED_TRACE(left);
        std::filesystem::resize_file("qdb/t/meta", left);
        EXPECT_EQ(opening(e), "the table t can't be used: qdb/t/meta: a part of it is missing.\n");
        for (const char* statement : {"select * from t", "alter table t add k i32()"})
            EXPECT_EQ(e.run(statement).substr(0, 7), "refused");
        e.close();
        std::filesystem::copy_file("whole/t/meta", "qdb/t/meta",
                                   std::filesystem::copy_options::overwrite_existing);
        std::filesystem::resize_file("qdb/meta", left);
        EXPECT_EQ(opening(e), "qdb/meta: a part of it is missing: the database is not open.\n");
        for (const char* s : {"create table t (k i32())", "show tables", "backup path = \"b.gz\""})
            EXPECT_EQ(e.run(s), "refused \"qdb: the database is not open.\"");
        e.close();
        std::filesystem::copy_file("whole/meta", "qdb/meta",
                                   std::filesystem::copy_options::overwrite_existing);
    }
    EXPECT_EQ(opening(e), "");
    EXPECT_EQ(e.run("select * from t"), "k: 1");
}

void clear_block(const std::string& path) {
    std::fstream(path, std::ios::in | std::ios::out) << std::string(4096, 0);
}

// A block of zeros looks like free slots: the files show which names were in them.
TEST(damage, of_a_catalogue_loses_no_name) {
    engine e;
    for (const char* s :
         {"create table t (k i32(true))", "insert into t (k) values (1)",
          "create table u (a i32())", "insert into u (a) values (3)", "backup path = \"b.gz\""})
        ASSERT_EQ(e.run(s), "ok") << s;
    const std::string whole = e.tables();
    e.close();
    std::filesystem::copy("qdb", "whole", std::filesystem::copy_options::recursive);
    const auto damage = [&](const char* catalogue) {
        e.close();
        std::filesystem::remove_all("qdb");
        std::filesystem::copy("whole", "qdb", std::filesystem::copy_options::recursive);
        clear_block(catalogue);
        return opening(e);
    };
    const auto refused = [](const std::string& reason) { return "refused \"" + reason + '"'; };

    const std::string column = "the table t can't be used: qdb/t/meta doesn't list the column k.";
    EXPECT_EQ(damage("qdb/t/meta"), column + '\n');
    for (const char* s : {"select * from t", "backup path += \"b.gz\"",
                          "insert into t () values ()", "alter table t add k i32()"})
        EXPECT_EQ(e.run(s).substr(0, 7), "refused") << s;
    EXPECT_EQ(e.run("select * from t"), refused(column));
    EXPECT_EQ(e.run("select * from u"), "a: 3");
    EXPECT_EQ(e.run("restore path = \"b.gz\""), "ok");
    EXPECT_EQ(e.tables() + e.faults(), whole);
    damage("qdb/t/meta");
    for (const char* s : {"alter table t drop k", "alter table t add k u8()"})
        EXPECT_EQ(e.run(s), "ok");

    const std::string table = "the table t can't be used: qdb/meta doesn't list it.";
    EXPECT_NE(damage("qdb/meta").find(table + '\n'), std::string::npos);
    EXPECT_EQ(e.run("select * from t"), refused(table));
    EXPECT_EQ(e.run("backup path += \"b.gz\""), refused(table));
    EXPECT_EQ(e.run("restore path = \"b.gz\""), "ok");
    e.reopen();
    EXPECT_EQ(e.tables() + e.faults(), whole);
    damage("qdb/meta");
    for (const char* s : {"drop table u", "create table u (a i32())"}) EXPECT_EQ(e.run(s), "ok");
    e.close();
    std::filesystem::remove("qdb/meta");
    EXPECT_EQ(opening(e), "qdb/meta is rebuilt from the tables' directories.\n");
    EXPECT_EQ(e.run("select * from t"), "k: 1");
}

// A user may have made the copy in case the restore fails.
TEST(damage, a_restore_leaves_the_copy_of_a_table_alone) {
    engine e;
    for (const char* s : {"create table t (k i32())", "backup path = \"b.gz\""})
        ASSERT_EQ(e.run(s), "ok") << s;
    e.close();
    std::filesystem::copy("qdb/t", "qdb/copy");
    opening(e);
    EXPECT_EQ(e.run("restore path = \"b.gz\"").substr(0, 2), "ok");
    EXPECT_TRUE(std::filesystem::exists("qdb/copy/k.dt"));
}

TEST(damage, of_names_neither_stops_a_restore_nor_leads_it_elsewhere) {
    engine e;
    for (const char* s : {"create table t (k i32())", "backup path = \"b.gz\""})
        ASSERT_EQ(e.run(s), "ok") << s;
    std::filesystem::create_directory("beside");
    for (const std::string& name : {std::string("../beside"), std::string(256, 'x')}) {
        e.close();
        std::fstream catalogue("qdb/meta");
        catalogue.seekp(256) << name;
        catalogue.close();
        opening(e);
        EXPECT_EQ(e.run("restore path = \"b.gz\"").substr(0, 2), "ok");
        e.close();
        EXPECT_EQ(opening(e), "");
        EXPECT_EQ(e.run("show tables"), "tables: t");
        EXPECT_TRUE(std::filesystem::exists("beside"));
    }
}

// Rows are appended, so row i has its id at (i - 1) records after the root and the links.
void set_row_id(const std::string& path, u64 row, u64 id) {
    constexpr disk_adt::node_layout node{16, true};
    std::fstream file(path, std::ios::in | std::ios::out | std::ios::binary);
    file.seekp(static_cast<std::streamoff>(8 + (row - 1) * node.rec_len() + node.entry_at()));
    file.write(reinterpret_cast<const char*>(&id), sizeof id);
}

TEST(damage, of_row_ids_is_noticed) {
    const struct {
        const char* column;
        u64 row, id;
    } cases[] = {{"v", 4, 9}, {"v", 4, 3}, {"k", 4, 3}, {"k", 4, 9}};
    for (const auto& c : cases) {
        SCOPED_TRACE(std::string(c.column) + " " + std::to_string(c.id));
        engine e;
        ASSERT_EQ(e.run("create table t (k i32(true), v i32(true))"), "ok");
        ASSERT_EQ(e.run("insert into t (k, v) select seq(7) as k, seq(7) as v"), "ok");
        e.close();
        set_row_id(std::string("qdb/t/") + c.column + ".dt", c.row, c.id);
        opening(e);
        EXPECT_EQ(e.run("select * from t").substr(0, 7), "refused");
        EXPECT_EQ(e.run("delete from t where k == 3").substr(0, 7), "refused");
    }
}

}  // namespace
}  // namespace vor::db::sql
