// Backup and restore, and the files of single tables: what comes back is what was there, and a
// backup that can't be restored changes nothing.

#include <fstream>
#include <iterator>
#include <limits>

#include "engine.h"
#include "pk/gzip.h"
#include "pk/tar.h"

namespace vor::db::sql {
namespace {

using disk::val;

// Every value with its type and its bytes: texts would hide differences.
std::string exact_tables(const disk::db& database) {
    adt::vector<xstring> names;
    database.tables_name(names);
    std::string out;
    for (const xstring& name : names) {
        id_list ids;
        dataset rows;
        database.tab_of(name)->all_id(ids);
        database.tab_of(name)->select_all_from_id(ids, rows);
        out += str(name) + ':';
        for (const dataset::row& row : rows.lines)
            for (const val& v : row.values) out += str(v.info().as_str()) + str(v.bytes()) + '|';
        out += '\n';
    }
    return out;
}

u64 files() {
    return u64(std::distance(std::filesystem::directory_iterator("."), {}));
}

template <class T>
void make_filled(engine& e, const char* name, const std::vector<T>& values) {
    tab* table =
        disk::make_table(*e.database, name, std::string("v ") + disk::column_type<T>::name);
    ASSERT_TRUE(table) << name;
    for (const T& v : values) {
        adt::vector<val> row;
        row.push_back(val(v));
        EXPECT_TRUE(table->insert_into(disk::words("v"), row)) << name;
    }
}

// The largest, smallest and odd values, and those that only a computation can yield.
template <class T>
std::vector<T> odd_values() {
    using limits = std::numeric_limits<T>;
    constexpr disk::val_info type = disk::column_type<T>::info;
    if constexpr (type.is_integer()) {
        return {limits::min(), T(-1), 0, 100, limits::max()};
    } else if constexpr (type.is_float()) {
        return {T(0.1),
                T(-0.0),
                T(1e-30),
                limits::infinity(),
                limits::max(),
                -limits::infinity(),
                T(1) / 3,
                -limits::quiet_NaN(),
                limits::quiet_NaN(),
                limits::min(),
                limits::denorm_min(),
                T(16777217.5),
                T(12345678901234.5)};
    } else if constexpr (type.is_string()) {
        const std::string longest(255, 'x');
        std::vector<T> texts = {{longest.data(), longest.size()}};
        for (const char* text :
             {"", " ", "a,;", "\"\\", "\xf0\x9f\x87\xa9", "\xe9\x83", "\r\t", "07", "]#"})
            texts.push_back({text, strlen(text)});
        texts.push_back({"a\0b", 3});
        return texts;
    } else if constexpr (std::is_same_v<T, vor::date>) {
        return {{0, 0, 0}, {0, 1, 1}, {2024, 2, 29}, {9999, 12, 31}, {28277, 1, 18}};
    } else if constexpr (std::is_same_v<T, vor::time>) {  // additions can exceed a day
        return {{0, 0, 0}, {23, 59, 59, 5}, {25, 0, 0, 0}, {255, 59, 59, 999999999}};
    } else {
        return {{}, {{9999, 12, 31}, {23, 59, 59, 999999999}}, {{2024, 2, 29}}, {{65535, 1, 1}}};
    }
}

template <class T>
void make_filled(engine& e) {
    make_filled<T>(e, disk::column_type<T>::name, odd_values<T>());
}

void make_all_types(engine& e) {
#define VOR_MAKE(T, ...) make_filled<T>(e);
    VOR_COLUMN_TYPES(VOR_MAKE)
#undef VOR_MAKE
}

TEST(backup, brings_back_every_value) {
    engine e;
    make_all_types(e);
    make_filled<disk::fs_str<8>>(e, "a\n]\"b", {{"a\"\\\n'\0b", 7}});
    make_filled<u32>(e, "empty", {});

    const std::string before = exact_tables(*e.database);
    EXPECT_EQ(e.run("backup path = \"b.gz\""), "ok");
    EXPECT_EQ(e.run("drop table double"), "ok");
    EXPECT_EQ(e.run("create table other (a i8())"), "ok");
    EXPECT_EQ(e.run("delete from i64"), "ok");
    EXPECT_EQ(e.run("restore path = \"b.gz\""), "ok");
    EXPECT_EQ(exact_tables(*e.database), before);
    EXPECT_EQ(e.faults(), "");
    EXPECT_EQ(files(), 2u);  // the database and the backup
    e.reopen();
    EXPECT_EQ(exact_tables(*e.database), before);
}

TEST(files, of_single_tables_bring_back_every_value) {
    const char* const statements[] = {
        "save T path = \"t.sql\"",
        "drop table T",
        "load T path = \"t.sql\"",
        "select * from T export as csv split by \"\\x01\" path = \"t.csv\"",
        "select * from T export as csvs path = \"t.csvs\"",
        "truncate table T",
        "import T from csv split by \"\\x01\" path = \"t.csv\"",
        "load T from csv split by \"\\x01\" path = \"t.csv\"",
        "load T from big_csv split by \"\\x01\" path = \"t.csv\"",
        "truncate table T",
        "import T from csvs path = \"t.csvs\"",
        "load T from csvs path = \"t.csvs\"",
    };
    engine e;
    make_all_types(e);
    const std::string before = exact_tables(*e.database);
    for (const char* type : disk::type_name_t) {
        for (const char* file : {"t.sql", "t.csv", "t.csvs"}) std::filesystem::remove(file);
        for (const std::string statement : statements) {
            SCOPED_TRACE(type + (": " + statement));
            EXPECT_NE(e.run(replace(statement, "T", type)).substr(0, 7), "refused");
            if (statement[0] == 'l' || statement[0] == 'i') {
                ASSERT_EQ(exact_tables(*e.database), before);
            }
        }
    }
}

struct member {
    const char* name;
    const char* script;
};

void make_backup(const std::vector<member>& members) {
    util::new_file content, file;
    ASSERT_TRUE(content.open_unnamed(".") && file.open("b.gz", util::new_file::old::goes));
    pk::tar_v1 archive(content);
    for (const member& m : members)
        ASSERT_TRUE(archive.app(m.name) && content.write(m.script, strlen(m.script)));
    ASSERT_TRUE(archive.finish() && pk::gzip_pk_file(content.content(), "b", file) &&
                file.finish());
}

TEST(backup, that_fails_half_way_changes_nothing) {
    const member good = {"74_1", "create table t (a i8()); insert into t (a) values (7);"};
    const struct {
        std::vector<member> members;
        const char* answer;
    } cases[] = {
        {{good, {"75_1", "create table u (a i8()); insert into u (a) values (1), (1);"}},
         "refused \"the field named a of u already contains 1: columns declared without (true) are "
         "unique.\" "
         "\"exec failed at position: 25\""
         " \"        ->insert into u (a) values (1), (1);\""
         " \"exec create from table 'u' failed.\""},
        {{good, {"75_1", "nonsense"}},
         "refused \"syntax error at position: 0, at \"nonsense\": "
         "expected select, insert, update, delete or another statement\" \"        ->nonsense\""
         " \"exec create from table 'u' failed.\""},
        {{good, {"75_1", ""}},
         "refused \"the script is empty.\" \"exec create from table 'u' failed.\""},
        {{good, {"75", ""}}, "refused \"tar file not include valid table files.\""},
        {{good, {"7x_1", ""}}, "refused \"tar file not include valid table's name.\""},
    };
    engine e;
    EXPECT_EQ(e.run("create table t (a i8())"), "ok");
    EXPECT_EQ(e.run("insert into t (a) values (1)"), "ok");
    const std::string before = e.tables();
    for (const auto& c : cases) {
        make_backup(c.members);
        EXPECT_EQ(e.run("restore path = \"b.gz\""), c.answer);
        EXPECT_EQ(e.tables(), before);
        EXPECT_EQ(files(), 2u);
        std::filesystem::remove("b.gz");
    }
    make_backup({good});
    EXPECT_EQ(e.run("restore from sql path = \"b.gz\""), "ok");
    EXPECT_EQ(e.tables(), "t 1:7\n");
    std::filesystem::remove("b.gz");
    make_backup({});
    EXPECT_EQ(e.run("restore path = \"b.gz\""), "ok");
    EXPECT_EQ(e.tables(), "");
}

// The folder of a table to be removed may belong to root.
TEST(backup, stays_away_when_an_old_table_cannot_be_moved) {
    namespace fs = std::filesystem;
    constexpr uid_t nobody = 65534;
    const uid_t me = geteuid();
    engine e;
    for (const char* s : {"create table t (k i8())", "insert into t (k) values (1)",
                          "backup path = \"b.gz\"", "create table u (k i8())"})
        ASSERT_EQ(e.run(s), "ok");
    e.close();
    if (me == 0) {
        for (const auto& entry : fs::recursive_directory_iterator("."))
            ASSERT_EQ(chown(entry.path().c_str(), nobody, gid_t(-1)), 0);
        ASSERT_EQ(chown(".", nobody, gid_t(-1)) + seteuid(nobody), 0);
    }
    fs::permissions("qdb/u", fs::perms::owner_read | fs::perms::owner_exec);
    e.open();
    EXPECT_EQ(e.run("restore path = \"b.gz\""), "refused \"qdb/u: Permission denied.\"");
    EXPECT_EQ(e.run("drop table u"), "refused \"qdb/u: Permission denied.\"");
    EXPECT_EQ(e.run("select k from t"), "k: 1");
    fs::permissions("qdb/u", fs::perms::owner_all);
    EXPECT_EQ(e.run("restore path = \"b.gz\""), "ok");
    EXPECT_EQ(seteuid(me), 0);
}

// In a folder like /tmp, users can't remove the files of others. A change that found this out
// halfway would leave the table or the whole database closed.
TEST(backup, and_changes_of_files_are_refused_where_they_belong_to_others) {
    if (geteuid() != 0) GTEST_SKIP() << "needs several users";
    engine e(false);
    const auto open_to_all = [] {
        ASSERT_EQ(chmod(".", 01777), 0);
        for (const auto& entry : std::filesystem::recursive_directory_iterator("."))
            ASSERT_EQ(chmod(entry.path().c_str(), 01777), 0);
    };
    std::filesystem::create_directory("qdb");
    open_to_all();
    for (const uid_t owner : {65534, 0}) {  // of the tables
        ASSERT_EQ(seteuid(owner), 0);
        e.open();
        for (const char* s : {"create table t (a i8(), b i8())",
                              "insert into t (a, b) values (1, 2)", "backup path += \"b.gz\""})
            ASSERT_EQ(e.run(s), "ok");
        e.close();
        if (owner == 0) open_to_all();
        ASSERT_EQ(seteuid(65534), 0);
        e.open();
        for (const char* s : {"restore path = \"b.gz\"", "truncate table t", "alter table t drop b",
                              "drop table t"}) {
            EXPECT_EQ(e.run(s).substr(0, 7), owner ? "ok" : "refused") << s;
            e.reopen();
            EXPECT_TRUE(owner || e.run("select * from t") == "a|b: 1|2") << s;
        }
        e.close();
        ASSERT_EQ(seteuid(0), 0);
    }
}

// Scripts are named after their tables: two characters for each byte, too many for a file name.
TEST(backup, of_long_names) {
    engine e;
    const std::string name(240, 'n');
    for (const char* end : {"1", "2"}) {
        ASSERT_EQ(e.run("create table " + name + end + " (a i8())"), "ok");
        ASSERT_EQ(e.run("insert into " + name + end + " (a) values (" + end + ")"), "ok");
    }
    const std::string before = e.tables();
    EXPECT_EQ(e.run("backup path = \"b.gz\""), "ok");
    EXPECT_EQ(e.run("drop table " + name + "1"), "ok");
    EXPECT_EQ(e.run("restore path = \"b.gz\""), "ok");
    EXPECT_EQ(e.tables(), before);
}

// Values that a file may contain but no statement can make.
TEST(backup, of_odd_files_can_be_restored) {
    engine e;
    make_filled<vor::date>(e, "d", {{10000, 1, 1}, {28277, 1, 18}, {65535, 12, 31}});
    make_filled<date_time>(e, "m", {{{10000, 1, 1}, {23, 59, 59, 5}}});
    make_filled<i8>(e, "no columns", {1});
    ASSERT_EQ(e.run("create table t (__ix u8(), ___id u8())"), "ok");
    ASSERT_EQ(e.run("insert into t (__ix, ___id) values (1, 2)"), "ok");
    e.close();
    {
        std::fstream meta("qdb/t/meta", std::ios::in | std::ios::out | std::ios::binary);
        meta.seekp(3);
        meta << 'd';
    }
    for (const char* end : {"dt", "us", "ix", "iu"})
        std::filesystem::rename(std::string("qdb/t/__ix.") + end, std::string("qdb/t/__id.") + end);
    e.open();
    ASSERT_EQ(e.run("select * from t"), "___id|__id: 2|1");
    const std::string before = exact_tables(*e.database);
    ASSERT_EQ(e.run("alter table [no columns] drop v"), "ok");

    EXPECT_EQ(e.run("backup path = \"b.gz\""), "ok");
    EXPECT_EQ(e.run("restore path = \"b.gz\""), "ok");
    EXPECT_EQ(e.run("select * from t"), "____id|___id: 1|2");
    EXPECT_EQ(e.run("show tables"), "tables: d; m; t");
    EXPECT_EQ(e.run("drop table t"), "ok");
    EXPECT_EQ(before.rfind(exact_tables(*e.database), 0), 0u);
}

TEST(backup, of_a_file_that_is_none) {
    engine e;
    std::ofstream("text.gz") << "no backup";
    std::ofstream("a.z") << "no backup";
    std::filesystem::create_directory("dir.gz");
    EXPECT_EQ(e.run("restore path = \"nosuch.gz\""), "refused \"open file 'nosuch.gz' failed\"");
    EXPECT_EQ(e.run("restore path = \"text.gz\""), "refused \"read file 'text.gz' failed\"");
    EXPECT_EQ(e.run("restore path = \"a.z\""),
              "refused \"the name of a backup must have more than 3 characters: rename 'a.z'.\" "
              "\"gzip unpk failed\"");
    EXPECT_EQ(e.run("restore path = \"dir.gz\""),
              "refused \"dir.gz: Not a regular file.\" \"open file 'dir.gz' failed\"");
    EXPECT_EQ(files(), 4u);
    EXPECT_EQ(e.run("backup path = \"half.gz\""), "ok");
    std::filesystem::resize_file("half.gz", std::filesystem::file_size("half.gz") - 9);
    EXPECT_EQ(e.run("restore path = \"half.gz\""),
              "refused \"size = 10 is error\" \"gzip unpk failed\" \"read file 'half.gz' failed\"");
}

}  // namespace
}  // namespace vor::db::sql
