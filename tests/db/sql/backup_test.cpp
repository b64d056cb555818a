// Backup and restore: what comes back is what was there, and a backup that can't be restored
// changes nothing.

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
void make_filled(engine& e, const char* name, std::initializer_list<T> values) {
    tab* table =
        disk::make_table(*e.database, name, std::string("v ") + disk::column_type<T>::name);
    ASSERT_TRUE(table) << name;
    for (const T& v : values) {
        adt::vector<val> row;
        row.push_back(val(v));
        EXPECT_TRUE(table->insert_into(disk::words("v"), row)) << name;
    }
}

TEST(backup, brings_back_every_value) {
    using f4 = std::numeric_limits<float>;
    using f8 = std::numeric_limits<double>;
    using text = disk::fs_str<8>;
    engine e;
    make_filled<double>(e, "f8",
                        {1e-300, 0.1, -0.0, f8::infinity(), -f8::infinity(), -f8::quiet_NaN(),
                         f8::max(), f8::denorm_min(), 12345678901234.5});
    make_filled<float>(e, "f4", {0.1f, f4::infinity(), f4::max(), f4::denorm_min(), 16777216.0f});
    make_filled<i8>(e, "i1", {-128, 127});
    make_filled<i64>(e, "i8", {std::numeric_limits<i64>::min(), -1});
    make_filled<u64>(e, "u8", {~u64{0}});
    make_filled<date_time>(e, "dt",
                           {{}, {{9999, 12, 31}, {23, 59, 59, 999999999}}, {{2024, 2, 29}}});
    // Adding to a time can lead past its day.
    make_filled<vor::time>(e, "tm", {{23, 59, 59, 5}, {25, 0, 0, 0}, {255, 59, 59, 999999999}});
    // The last text was cut inside a character.
    make_filled<text>(e, "a\n]\"b",
                      {{"", 0}, {"a\"\\\n'\0b", 7}, {"\xe9\x83\xa8\xe9\x97\xa8\xe8", 7}});
    make_filled<u32>(e, "empty", {});

    const std::string before = exact_tables(*e.database);
    EXPECT_EQ(e.run("backup path = \"b.gz\""), "ok");
    EXPECT_EQ(e.run("drop table f8"), "ok");
    EXPECT_EQ(e.run("create table other (a i8())"), "ok");
    EXPECT_EQ(e.run("delete from i8"), "ok");
    EXPECT_EQ(e.run("restore path = \"b.gz\""), "ok");
    EXPECT_EQ(exact_tables(*e.database), before);
    EXPECT_EQ(e.faults(), "");
    EXPECT_EQ(files(), 2u);  // the database and the backup
    e.reopen();
    EXPECT_EQ(exact_tables(*e.database), before);
}

struct member {
    const char* name;
    const char* script;
};

void make_backup(const std::vector<member>& members) {
    pk::tar_v1 archive;
    ASSERT_TRUE(archive.create("b"));
    for (const member& m : members) {
        std::ofstream(m.name) << m.script;
        ASSERT_TRUE(archive.app(m.name));
        std::filesystem::remove(m.name);
    }
    ASSERT_TRUE(archive.finish() && pk::gzip_pk_file("b"));
    std::filesystem::remove("b");
}

TEST(backup, that_fails_half_way_changes_nothing) {
    const member good = {"74_1", "create table t (a i8()); insert into t (a) values (7);"};
    const struct {
        std::vector<member> members;
        const char* answer;
    } cases[] = {
        {{good, {"75_1", "create table u (a i8()); insert into u (a) values (1), (1);"}},
         "refused \"exec failed at position: 25\""
         " \"        ->insert into u (a) values (1), (1);\""
         " \"exec create from table 'u' failed.\""},
        {{good, {"75_1", "nonsense"}},
         "refused \"syntax error at position: 0\" \"        ->nonsense\""
         " \"exec create from table 'u' failed.\""},
        {{good, {"75_1", ""}}, "refused \"exec create from table 'u' failed.\""},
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

// Scripts are named after their tables, and a file name holds half of such a name.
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

// What queries and moved dates could once leave behind, and no statement makes any more.
TEST(backup, of_an_old_database_can_be_restored) {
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
    EXPECT_EQ(e.run("restore path = \"text.gz\""), "refused \"read file '' failed\"");
    EXPECT_EQ(e.run("restore path = \"a.z\""), "refused \"gzip unpk failed\"");
    EXPECT_EQ(e.run("restore path = \"dir.gz\""), "refused \"open file 'dir.gz' failed\"");
    EXPECT_EQ(files(), 4u);
}

}  // namespace
}  // namespace vor::db::sql
