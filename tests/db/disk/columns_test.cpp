// Columns and tables as a whole: which names they may have, adding, replacing, renaming and
// dropping them, and what an interrupted change leaves behind.

#include <gtest/gtest.h>
#include <sys/resource.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <optional>
#include <set>

#include "db/disk/column_files.h"
#include "db/disk/tables.h"
#include "temp_dir.h"

namespace vor::db::disk {
namespace {

namespace fs = std::filesystem;

class columns_test : public testing::Test {
protected:
    temp_dir dir;
    std::optional<db> base{dir / "qdb"};
    const std::string qdb = dir.path + "/qdb";

    tab* reopen(const char* table) {
        base.reset();
        base.emplace(dir / "qdb");
        return base->tab_of(table);
    }

    std::set<std::string> files(const std::string& below) const {
        std::set<std::string> out;
        for (const auto& entry : fs::recursive_directory_iterator(below)) {
            out.insert(fs::relative(entry.path(), below).string());
        }
        return out;
    }

    static std::string read(const std::string& path, size_t from, size_t n) {
        std::ifstream file(path, std::ios::binary);
        file.seekg(std::streamoff(from));
        std::string bytes(n, 0);
        file.read(bytes.data(), std::streamsize(n));
        bytes.resize(size_t(file.gcount()));
        return bytes;
    }
    static void write(const std::string& path, size_t at, const std::string& bytes) {
        std::fstream file(path, std::ios::binary | std::ios::in | std::ios::out);
        file.seekp(std::streamoff(at));
        file.write(bytes.data(), std::streamsize(bytes.size()));
    }
};

TEST_F(columns_test, refuses_names_that_are_no_file_of_the_table) {
    tab* table = make_table(*base, "t", "a i32");
    ASSERT_TRUE(table);
    const auto before = files(dir.path);
    const std::string with_nul("a\0b", 3);
    for (const std::string& name : {std::string(), std::string("../x"), std::string("x/y"),
                                    with_nul, std::string(240, 'n')}) {
        SCOPED_TRACE(name);
        EXPECT_FALSE(table->add_column(text(name), column_type<i32>::info, {}));
        EXPECT_FALSE(table->rename_fd("a", text(name)));
    }
    for (const std::string& name :
         {std::string(), std::string("../x"), std::string("x/y"), with_nul, std::string("."),
          std::string(".."), std::string("meta"), std::string("meta.undo.log"),
          std::string("meta.undo.log.bak"), std::string(256, 'n'), std::string("t")}) {
        SCOPED_TRACE(name);
        EXPECT_FALSE(base->make_tab(text(name)));
    }
    EXPECT_EQ(files(dir.path), before);
    const std::string longest(239, 'c');
    EXPECT_TRUE(make_table(*base, std::string(255, 'n'), longest + " i32"));
    table = reopen(std::string(255, 'n').c_str());
    EXPECT_TRUE(table->alter_fd(text(longest), column_type<i64>::info, {}));
    EXPECT_TRUE(insert(*table, "1"));
}

// An old catalogue may list a table with the name of the catalogue's own file.
TEST_F(columns_test, dropping_a_table_never_touches_the_catalogue) {
    base.reset();
    write(qdb + "/meta", 0, "meta");
    testing::internal::CaptureStdout();
    base.emplace(dir / "qdb");
    testing::internal::GetCapturedStdout();
    ASSERT_TRUE(base->is_open());
    EXPECT_TRUE(base->drop_tab("meta"));
    EXPECT_TRUE(make_table(*base, "t", "a i32"));
    EXPECT_TRUE(reopen("t"));
}

TEST_F(columns_test, fills_a_new_column) {
    const struct {
        const char* column;
        u64 rows;
        const char* last;  // its cell in the last row; null: refused
        const char* next;  // a row that can be inserted afterwards
    } cases[] = {
        {"c i32", 3, "0", "1 0"},
        {"c i32!", 3, "2", "1 3"},
        {"c string04!", 3, "2", "1 3"},
        {"c i08!", 256, "-1", nullptr},
        {"c u08!", 257, nullptr, "1"},
        {"c date", 2, "2020-10-16", "1 2020-10-16"},
        {"c date!", 2, nullptr, "1"},
        {"c double!", 3, "2.00000000000000000", "1 3"},
        {"c time!", 1, "17:34:36", "1 17:34:37"},
        {"A string08", 2, "", "x 1"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(std::string(c.column) + " " + std::to_string(c.rows));
        tab* table = make_table(*base, "t", "b i32");
        for (u64 i = 0; i < c.rows + 2; ++i) ASSERT_TRUE(insert(*table, "7"));
        table->del(ids({1, c.rows + 2}));
        const auto before = files(qdb);
        EXPECT_EQ(add_columns(*table, c.column), c.last != nullptr);
        EXPECT_EQ(table->cols(), c.last ? 2 : 1);
        if (c.last) {
            dataset rows;
            ASSERT_TRUE(table->select_all_from_id(ids({c.rows + 1}), rows));
            EXPECT_EQ(str(val::as_str(rows.at(0, c.column[0] == 'A' ? 0 : 1))), c.last);
        } else {
            EXPECT_EQ(files(qdb), before);
        }
        EXPECT_EQ(table->now_id(), c.rows + 2);
        EXPECT_EQ(c.next && insert(*table, c.next), c.next != nullptr);
        EXPECT_EQ(faults(*table), "");
        EXPECT_EQ(faults(*reopen("t")), "");
        base->drop_tab("t");
    }
}

TEST_F(columns_test, takes_the_cells_of_a_result_set) {
    dataset set;
    set.resize(2, 2);
    set.at(0, 0) = val(i64(-2));
    set.at(1, 0) = val(u8(6));
    set.at(0, 1) = val::fs_from_str("y", 1);
    name_list names;
    names.push_back("twice");
    names.push_back("text");
    EXPECT_FALSE(base->make_tab("r")->make_of(set, names));
    set.at(1, 1) = val::fs_from_str("x", 1);
    std::unique_ptr<tab> made = base->make_tab("r");
    EXPECT_TRUE(made->make_of(set, names));
    EXPECT_TRUE(base->insert_tab(std::move(made)));
    EXPECT_EQ(show(*base->tab_of("r")), "1:y,-2 2:x,6");
    EXPECT_EQ(faults(*reopen("r")), "");
}

TEST_F(columns_test, replaces_renames_and_drops) {
    tab* table = make_table(*base, "t", "a i32 b string08!");
    for (const char* row : {"1 x", "2 y", "3 z"}) ASSERT_TRUE(insert(*table, row));
    table->del(ids({3}));

    EXPECT_FALSE(table->alter_fd("b", column_type<date>::info, {}));
    EXPECT_FALSE(table->alter_fd("c", column_type<i32>::info, {}));
    EXPECT_EQ(show(*table), "1:1,x 2:2,y");
    EXPECT_TRUE(table->alter_fd("a", column_type<u64>::info, {}));
    EXPECT_EQ(show(*table), "1:0,x 2:1,y");
    EXPECT_TRUE(insert(*table, "7 v"));
    EXPECT_EQ(show(*table), "1:0,x 2:1,y 4:7,v");

    EXPECT_FALSE(table->rename_fd("a", "b"));
    EXPECT_FALSE(table->rename_fd("c", "d"));
    EXPECT_TRUE(table->rename_fd("a", "c"));
    EXPECT_EQ(show(*table), "1:x,0 2:y,1 4:v,7");
    EXPECT_TRUE(insert(*table, "w 8"));
    table = reopen("t");
    EXPECT_EQ(show(*table), "1:x,0 2:y,1 4:v,7 5:w,8");
    EXPECT_EQ(faults(*table), "");

    EXPECT_FALSE(table->drop_fd("a"));
    EXPECT_TRUE(table->drop_fd("b"));
    EXPECT_TRUE(table->drop_fd("c"));
    EXPECT_EQ(table->cols(), 0);
    EXPECT_EQ(files(qdb + "/t"), (std::set<std::string>{"meta", "meta.undo.log"}));
    EXPECT_TRUE(base->drop_tab("t"));
    EXPECT_FALSE(base->drop_tab("t"));
    EXPECT_FALSE(fs::exists(qdb + "/t"));
}

TEST_F(columns_test, describes_itself) {
    tab* table = make_table(*base, "t", "b i32 a string16!");
    dataset info;
    EXPECT_TRUE(table->fields_info(info));
    std::string shown;
    for (const dataset::row& row : info.lines) {
        for (const val& v : row.values) shown += str(v.text()) + " ";
    }
    EXPECT_EQ(shown, "a string16 No b i32 Yes ");
    val_info type;
    EXPECT_TRUE(table->vi_of("__id", type));
    EXPECT_EQ(type, column_type<u64>::info);
    EXPECT_TRUE(table->is_exists_field("__id"));
    EXPECT_FALSE(table->is_exists_field("__idx"));
    EXPECT_FALSE(table->vi_of("c", type));
}

TEST_F(columns_test, keeps_the_catalogue_format) {
    EXPECT_EQ(fs::file_size(qdb + "/meta"), 4096 * 256);
    tab* table = make_table(*base, "t", "n i32");
    ASSERT_TRUE(table->add_column("s", column_type<fs_str<32>>::info, {.allow_inc = true}));
    EXPECT_EQ(read(qdb + "/meta", 0, 3), std::string("t\0\0", 3));
    EXPECT_EQ(fs::file_size(qdb + "/t/meta"), 4096 * 282);
    const std::string name(254, 0);
    EXPECT_EQ(read(qdb + "/t/meta", 0, 282), "n" + name + '\0' +
                                                 std::string("\2\0\0\1\0\0\0\0\0\0", 10) +
                                                 std::string(8, 0) + '\1' + std::string(7, 0));
    EXPECT_EQ(read(qdb + "/t/meta", 282, 282),
              "s" + name + '\0' + std::string("\7\2\2\0\1\0", 6) + std::string(20, 0));
    ASSERT_TRUE(add_columns(*table, "f float"));
    EXPECT_EQ(read(qdb + "/t/meta", 2 * 282 + 256, 26),
              std::string("\2\2\1\1", 4) + std::string(22, 0));
    // A rename leaves its record behind, marked as finished.
    ASSERT_TRUE(table->rename_fd("s", "r"));
    EXPECT_EQ(read(qdb + "/t/meta.undo.log", 0, 13), std::string("\0\0\0\1\0\0\0\0\0\0\0s\0", 13));
}

// The record that a killed process left, and what the next opening makes of it.
TEST_F(columns_test, repairs_what_was_interrupted) {
    const auto record = [](char op, u64 slot, const std::string& name, const std::string& details) {
        std::string bytes(293, 0);
        bytes.replace(0, 3, 3, op);
        std::memcpy(bytes.data() + 3, &slot, sizeof slot);
        bytes.replace(11, name.size(), name);
        bytes.replace(267, details.size(), details);
        return bytes;
    };
    const std::string i32_unique("\2\0\0\0\0\0\0\0\0\0", 10);
    const struct {
        const char* what;
        std::string log;
        std::function<void(const std::string&)>
            half;  // what had been done, in the table's directory
        const char* after;
    } cases[] = {
        {"add: the slot is written", record(1, 1, "", ""), {}, "1:1"},
        {"rename: the slot and two files are renamed", record(2, 1, "b", ""),
         [](const std::string& t) {
             write(t + "/meta", 282, "c");
             fs::rename(t + "/b.dt", t + "/c.dt");
             fs::rename(t + "/b.us", t + "/c.us");
         },
         "1:1,x"},
        {"drop: the slot is free", record(3, 1, "b", ""),
         [](const std::string& t) { write(t + "/meta", 282, std::string(256, 0)); }, "1:1"},
        {"drop: it was given up, as its undo log could not be replayed", record(3, 1, "b", ""),
         [](const std::string& t) { std::ofstream(t + "/b.dt.undo.log.bak") << "\x8"; }, "1:1"},
        {"modify: the old files wait aside", record(4, 0, "", i32_unique),
         [](const std::string& t) {
             write(t + "/meta", 256, std::string("\3\1\0", 3));
             for (const char* file : {"/a.dt", "/a.us", "/a.ix", "/a.iu"}) {
                 fs::rename(t + file, t + file + ".will_delete");
             }
             fs::copy_file(t + "/a.us.will_delete", t + "/a.us");
         },
         "1:1,x"},
        {"a record without a slot", record(3, ~u64{0}, "b", ""), {}, "1:1,x"},
        {"a torn record", "\1\1\2", {}, "1:1,x"},
        {"a copy of an old record", std::string(3, 0),
         [](const std::string& t) { std::ofstream(t + "/meta.undo.log.bak") << "\3\3\3"; },
         "1:1,x"},
        {"files that were built and not used", std::string(3, 0),
         [](const std::string& t) {
             fs::copy_file(t + "/b.us", t + "/a.us.new");
             fs::copy_file(t + "/b.dt", t + "/b.dt.will_delete");
         },
         "1:1,x"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        tab* table = make_table(*base, "t", "a i32! b string08");
        ASSERT_TRUE(insert(*table, "1 x"));
        base.reset();
        write(qdb + "/t/meta.undo.log", 0, c.log);
        if (c.half) c.half(qdb + "/t");
        table = reopen("t");
        ASSERT_TRUE(table);
        EXPECT_EQ(show(*table), c.after);
        EXPECT_EQ(faults(*table), "");
        EXPECT_TRUE(insert(*table, table->cols() == 1 ? "2" : "2 y"));
        const std::string op = read(qdb + "/t/meta.undo.log", 0, 3);
        EXPECT_FALSE(op[0] && op[0] == op[1] && op[1] == op[2]);
        for (const std::string& file : files(qdb + "/t")) {
            EXPECT_FALSE(file.ends_with(".bak") || file.ends_with(".new") ||
                         file.ends_with(".will_delete"))
                << file;
        }
        // Nothing of an earlier column shows up in a new one of its name.
        if (table->cols() == 1) {
            EXPECT_TRUE(add_columns(*table, "b u08"));
            EXPECT_EQ(show(*table), "1:1,0 2:2,0");
        }
        base->drop_tab("t");
    }
}

// The column's direct-mapped index was being replaced by a tree.
TEST_F(columns_test, a_column_that_comes_back_leaves_nothing_of_its_successor) {
    const std::string table = dir.path + "/t/";
    for (const std::string& column : {std::string("c"), std::string(longest_column_name, 'c')}) {
        SCOPED_TRACE(column);
        fs::create_directory(table);
        for (const char* file :
             {".dt.will_delete", ".ih.will_delete", ".us.will_delete", ".dt", ".us", ".ix", ".iu"})
            std::ofstream(table + column + file) << file;
        EXPECT_TRUE(column_files::bring_back(text(table + column)));
        EXPECT_EQ(files(table), (std::set{column + ".dt", column + ".ih", column + ".us"}));
        EXPECT_EQ(read(table + column + ".dt", 0, 100), ".dt.will_delete");
        fs::remove_all(table);
    }
}

TEST_F(columns_test, a_new_table_takes_the_place_of_no_other_folder) {
    ASSERT_TRUE(insert(*make_table(*base, "t", "a i32"), "1"));
    base.reset();
    write(qdb + "/meta", 0, std::string(1, 0));
    ASSERT_FALSE(reopen("t")->is_open());
    EXPECT_FALSE(base->make_tab("t"));
    base.reset();
    write(qdb + "/meta", 0, "t");
    EXPECT_EQ(show(*reopen("t")), "1:1");
    fs::create_directories(qdb + "/w/of somebody");
    testing::internal::CaptureStdout();
    EXPECT_FALSE(base->make_tab("w"));
    EXPECT_EQ(testing::internal::GetCapturedStdout(),
              qdb + "/w already exists, but belongs to no table: move it away first.\n");

    // What interrupted creations left is removed, even an empty directory. A table that is never
    // registered leaves nothing.
    fs::create_directories(qdb + "/u/left");
    mark_unfinished(dir / "qdb/u", true);
    fs::create_directories(qdb + "/v");
    rlimit files;
    getrlimit(RLIMIT_NOFILE, &files);
    const rlimit none{0, files.rlim_max};
    testing::internal::CaptureStdout();
    setrlimit(RLIMIT_NOFILE, &none);
    EXPECT_FALSE(base->make_tab("u"));
    setrlimit(RLIMIT_NOFILE, &files);
    EXPECT_EQ(testing::internal::GetCapturedStdout(), qdb + "/u: Too many open files.\n");
    EXPECT_TRUE(make_table(*base, "u", "a i32"));
    EXPECT_FALSE(is_unfinished(dir / "qdb/u"));
    EXPECT_TRUE(base->make_tab("v"));
    EXPECT_FALSE(fs::exists(qdb + "/v"));
}

TEST_F(columns_test, folders_to_which_others_may_write_stay) {
    const mode_t usual = umask(2);
    ASSERT_TRUE(insert(*make_table(*base, "t", "a i32"), "1"));
    umask(usual);
    EXPECT_EQ(fs::status(qdb + "/t").permissions(), fs::perms(0775));
    base.reset();
    fs::create_directories(qdb + "/backups/of somebody");
    ASSERT_EQ(chmod((qdb + "/t").data(), 01777) + chmod((qdb + "/backups").data(), 01770), 0);
    fs::remove(qdb + "/meta");
    const tab* const table = reopen("t");
    ASSERT_TRUE(table);
    EXPECT_EQ(show(*table), "1:1");
    EXPECT_TRUE(fs::exists(qdb + "/backups/of somebody"));
    mark_unfinished(dir / "qdb/backups", true);
    reopen("t");
    EXPECT_FALSE(fs::exists(qdb + "/backups"));
}

// Each of its files can be opened, but not all at once.
TEST_F(columns_test, a_column_that_lacks_descriptors_is_not_damaged) {
    ASSERT_TRUE(make_table(*base, "t", "a i32"));
    base.reset();
    rlimit files;
    getrlimit(RLIMIT_NOFILE, &files);
    const int next = dup(STDIN_FILENO);
    close(next);
    const rlimit one{rlim_t(next) + 1, files.rlim_max};
    setrlimit(RLIMIT_NOFILE, &one);
    const xstring fault = column_files::fault_of(dir / "qdb/t/a");
    setrlimit(RLIMIT_NOFILE, &files);
    EXPECT_EQ(str(fault), qdb + "/t/a.dt.undo.log: Too many open files");
}

TEST_F(columns_test, rebuilds_a_lost_index) {
    tab* table = make_table(*base, "t", "a i32 b string08!");
    for (const char* row : {"5 x", "5 y", "1 z"}) ASSERT_TRUE(insert(*table, row));
    base.reset();
    fs::remove(qdb + "/t/a.ix");
    fs::remove(qdb + "/t/b.ix");
    EXPECT_EQ(faults(*reopen("t")), "");
}

TEST_F(columns_test, a_column_without_content_is_not_an_empty_one) {
    tab* table = make_table(*base, "t", "a i32 b i32");
    for (const char* row : {"1 10", "2 20", "3 30"}) ASSERT_TRUE(insert(*table, row));
    for (const bool is_emptied : {true, false}) {
        base.reset();
        for (const char* name : {"/t/a.dt", "/t/a.ix"}) {
            fs::remove(qdb + name);
            if (is_emptied) std::ofstream(qdb + name) << "half";
        }
        testing::internal::CaptureStdout();
        table = reopen("t");
        EXPECT_NE(testing::internal::GetCapturedStdout(), "");
        EXPECT_FALSE(table->is_open());
    }
    EXPECT_FALSE(insert(*table, "4 40"));
    ASSERT_TRUE(table->drop_fd("a"));
    ASSERT_TRUE(insert(*table, "40"));
    EXPECT_EQ(show(*table), "1:10 2:20 3:30 4:40");
}

// Names of unfinished files begin like this, too, and opening the database removes those.
TEST_F(columns_test, a_name_like_that_of_a_new_file) {
    ASSERT_TRUE(insert(*make_table(*base, "t", ".new-1-2 i32"), "7"));
    std::ofstream(qdb + "/t/.new-1-2") << "left by a killed process";
    EXPECT_EQ(show(*reopen("t")), "1:7");
    EXPECT_FALSE(fs::exists(qdb + "/t/.new-1-2"));
}

// /proc behaves like a folder shared with a virtual machine.
TEST_F(columns_test, a_file_system_may_know_no_syncing_of_folders) {
    EXPECT_TRUE(sync_dir("/proc"));
    EXPECT_FALSE(sync_dir(dir / "none"));
}

TEST_F(columns_test, one_database_object_at_a_time) {
    testing::internal::CaptureStdout();
    db second(dir / "qdb");
    EXPECT_NE(testing::internal::GetCapturedStdout(), "");
    EXPECT_FALSE(second.is_open());
    EXPECT_FALSE(second.make_tab("t"));
    EXPECT_TRUE(make_table(*base, "t", "a i32"));
}

// Another process may replace the list of tables with a restored one after this one has opened it.
TEST_F(columns_test, a_lock_is_for_the_file_that_is_there) {
    const xstring list = dir / "list";
    std::ofstream(list.data) << "old";
    disk_adt::rec_file file;
    ASSERT_TRUE(file.open(list, disk_adt::rec_file::mode::existing));
    std::ofstream((dir / "next").data) << "restored";
    fs::rename((dir / "next").data, list.data);
    EXPECT_FALSE(file.lock(list));
    ASSERT_TRUE(file.open(list, disk_adt::rec_file::mode::existing));
    EXPECT_TRUE(file.lock(list));
}

TEST_F(columns_test, makes_a_lost_catalogue_anew) {
    for (const char* name : {"t", "u"}) ASSERT_TRUE(insert(*make_table(*base, name, "a i32"), "1"));
    fs::create_directories(qdb + "/no table");
    base.reset();
    fs::remove(qdb + "/meta");
    // The undo record of a change in the lost catalogue.
    write(qdb + "/meta.undo.log", 0, std::string(3, 1) + std::string(8, 0));
    testing::internal::CaptureStdout();
    EXPECT_EQ(show(*reopen("t")), "1:1");
    EXPECT_NE(testing::internal::GetCapturedStdout(), "");
    EXPECT_EQ(show(*reopen("u")), "1:1");
    EXPECT_EQ(show(*reopen("t")), "1:1");
    EXPECT_FALSE(base->tab_of("no table"));
}

TEST_F(columns_test, takes_over_another_database) {
    ASSERT_TRUE(insert(*make_table(*base, "old", "a i32"), "1"));
    ASSERT_TRUE(insert(*make_table(*base, "both", "a i32"), "1"));
    fs::create_directories(qdb + "/mine/left");
    const auto take = [&](const char* table) {
        db fresh(base->workshop());
        EXPECT_TRUE(insert(*make_table(fresh, "both", "b i32"), "2"));
        EXPECT_TRUE(insert(*make_table(fresh, table, "b i32"), "2"));
        const bool taken = base->exchange_with(fresh);
        EXPECT_NE(fresh.is_open(), taken);
        return taken;
    };
    testing::internal::CaptureStdout();
    EXPECT_FALSE(take("mine"));
    EXPECT_NE(testing::internal::GetCapturedStdout(), "");
    EXPECT_EQ(show(*base->tab_of("both")), "1:1");
    remove_tree(base->workshop());

    EXPECT_TRUE(take("new"));
    EXPECT_FALSE(base->tab_of("old"));
    EXPECT_EQ(show(*base->tab_of("new")), "1:2");
    EXPECT_TRUE(insert(*base->tab_of("both"), "3"));
    EXPECT_EQ(show(*reopen("both")), "1:2 2:3");
    EXPECT_FALSE(fs::exists(qdb + "/meta.temp"));
    EXPECT_TRUE(fs::exists(qdb + "/mine/left"));
}

}  // namespace
}  // namespace vor::db::disk
