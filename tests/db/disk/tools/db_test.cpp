#include "db/disk/db.h"

#include <gtest/gtest.h>

#include <optional>

#include "db/disk/column_files.h"
#include "db/disk/tables.h"
#include "temp_dir.h"

namespace vor::db::disk {
namespace {

namespace fs = std::filesystem;

class db_tools : public testing::Test {
protected:
    db_tools() { reopen(); }
    void reopen() {
        base.reset();
        base.emplace(dir / "qdb");
    }
    std::string names() const {
        adt::vector<xstring> out;
        base->tables_name(out);
        EXPECT_EQ(base->tab_count(), out.size);
        std::string line;
        for (const xstring& name : out) line += str(name) + ' ';
        return line;
    }
    bool has_files(const char* table) const { return fs::exists(dir.path + "/qdb/" + table); }

    temp_dir dir;
    std::optional<db> base;
};

TEST_F(db_tools, renames_a_table) {
    ASSERT_TRUE(insert(*make_table(*base, "old", "a i32! b string08"), "1 x"));
    ASSERT_TRUE(make_table(*base, "other", "a i32"));
    fs::create_directories(dir.path + "/qdb/new/left");  // by an interrupted drop
    mark_unfinished(dir / "qdb/new", true);
    for (const char* name : {"other", "old", "../new", "meta", ""})
        EXPECT_FALSE(base->rename_tab("old", name)) << name;
    EXPECT_FALSE(base->rename_tab("new", "x"));
    {
        const std::unique_ptr<tab> unfinished = base->make_tab("new");
        EXPECT_FALSE(base->rename_tab("old", "new"));
        EXPECT_EQ(base->tab_count(), 2u);
    }
    EXPECT_EQ(names(), "old other ");

    EXPECT_TRUE(base->rename_tab(base->tab_of("old")->name(), "new"));
    for (const char* row : {"2 y", "3 z"}) {
        SCOPED_TRACE(row);
        EXPECT_EQ(names(), "new other ");
        EXPECT_FALSE(has_files("old"));
        ASSERT_TRUE(insert(*base->tab_of("new"), row));
        reopen();
    }
    EXPECT_EQ(show(*base->tab_of("new")), "1:1,x 2:2,y 3:3,z");
    EXPECT_EQ(faults(*base->tab_of("new")), "");
}

TEST_F(db_tools, makes_tables_in_any_free_slot) {
    EXPECT_TRUE(base->insert_tab_at(2, "c"));
    EXPECT_FALSE(base->insert_tab_at(2, "x"));
    EXPECT_FALSE(base->insert_tab_at(4096, "x"));
    EXPECT_FALSE(base->insert_tab_at(~u64{0}, "x"));
    EXPECT_TRUE(base->tab2md(0, "b"));
    for (const char* name : {"a", "d"}) EXPECT_TRUE(base->insert_tab(name));  // slots 1 and 3
    EXPECT_FALSE(base->insert_tab("a"));
    EXPECT_FALSE(base->insert_tab("/"));
    EXPECT_FALSE(base->insert_tab_at(3, "x"));
    EXPECT_FALSE(has_files("x"));
    reopen();
    EXPECT_EQ(names(), "a b c d ");
    EXPECT_TRUE(base->clear_tabs());
    reopen();
    EXPECT_EQ(names(), "");
}

TEST_F(db_tools, keeps_a_table_for_the_time_being) {
    ASSERT_TRUE(base->mem_itd("m"));
    EXPECT_FALSE(base->tab2mem("m"));
    EXPECT_FALSE(base->insert_tab("m"));
    EXPECT_FALSE(base->rename_tab("m", "n"));
    tab& table = *base->tab_of("m");
    ASSERT_TRUE(add_columns(table, "a i32!"));
    EXPECT_TRUE(insert(table, "7"));
    EXPECT_FALSE(insert(table, "7"));
    EXPECT_EQ(show(table), "1:7");
    ASSERT_TRUE(base->tab2mem("dropped"));
    EXPECT_TRUE(base->drop_tab("dropped"));
    EXPECT_FALSE(has_files("dropped"));
    EXPECT_EQ(names(), "m ");
    reopen();
    EXPECT_EQ(names(), "");
    EXPECT_FALSE(has_files("m"));
}

}  // namespace
}  // namespace vor::db::disk
