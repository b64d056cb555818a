// Rows of a table: insert, select, conditions, update, delete and their undo. After everything that
// is refused or undone, all columns must still hold the same rows and give the next one the same
// id.

#include <gtest/gtest.h>

#include <optional>

#include "db/disk/tables.h"
#include "disk_adt/frame_pool.h"
#include "disk_adt/journal.h"
#include "temp_dir.h"

namespace vor::db::disk {
namespace {

class table_test : public testing::Test {
protected:
    temp_dir dir;
    std::optional<db> base{dir / "qdb"};

    tab* reopen(const char* table) {
        base.reset();
        base.emplace(dir / "qdb");
        return base->tab_of(table);
    }
};

TEST_F(table_test, holds_every_type_across_reopening) {
    const std::pair<const char*, std::string> cells[] = {
        {"i08", "-128"},
        {"u08", "255"},
        {"i16", "-32768"},
        {"u16", "65535"},
        {"i32", "-2147483648"},
        {"u32", "4294967295"},
        {"i64", "-9000000000"},
        {"u64", "18446744073709551615"},
        {"float", "0.5"},
        {"double", "-0.25"},
        {"string04", "abc"},
        {"string08", "abcdefg"},
        {"string16", "x"},
        {"string32", "部门"},
        {"string64", std::string(63, 'y')},
        {"string128", "z"},
        {"string256", std::string(255, 'w')},
        {"date", "2024-02-29"},
        {"time", "23:59:58"},
        {"datetime", "2024-02-29_01:02:03"},
    };
    for (const auto& [type, cell] : cells) {
        SCOPED_TRACE(type);
        tab* table = make_table(*base, type, std::string("v ") + type + "! w " + type);
        ASSERT_TRUE(table);
        ASSERT_TRUE(insert(*table, cell + " " + cell));
        EXPECT_FALSE(insert(*table, cell + " " + cell));
        const std::string rows = show(*table);
        EXPECT_EQ(faults(*table), "");
        EXPECT_EQ(table->rows(), 1);

        id_list found;
        dataset set;
        ASSERT_TRUE(table->select_all_from_id(ids({1}), set));
        EXPECT_TRUE(table->find_id("v", op_type::eq, set.at(0, 0), {}, found));
        table = reopen(type);
        ASSERT_TRUE(table);
        EXPECT_EQ(show(*table), rows);
        EXPECT_EQ(faults(*table), "");
        EXPECT_EQ(table->del(ids({1})), 1);
        EXPECT_EQ(show(*table), "");
    }
}

TEST_F(table_test, refuses_a_row_without_a_trace) {
    tab* table = make_table(*base, "t", "a i32! b u08 c string08!");
    ASSERT_TRUE(table);
    ASSERT_TRUE(insert(*table, "1 1 x"));
    const struct {
        const char* names;
        const char* values;
    } refused[] = {
        {"a b", "2 2"},        {"a b c", "2 2"},     {"a b d", "2 2 y"},
        {"a b a", "2 2 3"},    {"a b c", "1 2 y"},   {"a b c", "2 2 x"},
        {"a b c", "2 NULL y"}, {"a b c", "2 300 y"}, {"c b a", "y 2 1"},
    };
    for (const auto& [names, values] : refused) {
        SCOPED_TRACE(std::string(names) + " = " + values);
        adt::vector<val> row;
        for (const xstring& word : words(values)) {
            const i64 number = xstring_view::stol(word, nullptr, 10);
            row.push_back(word == "NULL" ? val() : number ? val(number) : val::fs_from_str(word));
        }
        EXPECT_FALSE(table->insert_into(words(names), row));
        EXPECT_EQ(show(*table), "1:1,1,x");
        EXPECT_EQ(faults(*table), "");
    }
    EXPECT_TRUE(insert(*table, "2 2 y"));
    EXPECT_EQ(show(*table), "1:1,1,x 2:2,2,y");
}

TEST_F(table_test, takes_many_rows_up_to_the_refused_one) {
    tab* table = make_table(*base, "t", "a i32! b i32! c i32");
    tab::row_target to;
    ASSERT_TRUE(table->resolve(words("a b c"), to));
    adt::vector<val> values;
    for (const i32 n : {1, 1, 1, 2, 2, 2, 3, 3, 3, 4, 2, 4, 1, 5, 5}) values.push_back(val(n));
    EXPECT_EQ(table->insert_rows(to, values), 3);  // a refuses the fifth row, b the fourth
    EXPECT_EQ(show(*table), "1:1,1,1 2:2,2,2 3:3,3,3");
    EXPECT_EQ(table->insert_rows(to, values), 0);
    EXPECT_TRUE(insert(*table, "4 4 4"));
    EXPECT_EQ(faults(*table), "");
}

// Each column counts row ids itself: they agree only if all count alike.
TEST_F(table_test, gives_all_columns_the_same_next_id) {
    tab* table = make_table(*base, "t", "a i32 b i32!");
    for (const char* row : {"1 1", "2 2", "3 3", "4 4", "5 5"}) ASSERT_TRUE(insert(*table, row));
    EXPECT_EQ(table->del(ids({5, 9})), 2);
    EXPECT_EQ(table->now_id(), 5);
    EXPECT_FALSE(insert(*table, "6 1"));  // refused by b, after a has taken it
    EXPECT_TRUE(insert(*table, "6 6"));
    EXPECT_EQ(show(*table), "1:1,1 2:2,2 3:3,3 4:4,4 6:6,6");
    EXPECT_EQ(faults(*table), "");

    EXPECT_TRUE(table->undo_insert(1));
    EXPECT_EQ(table->now_id(), 5);
    EXPECT_FALSE(table->undo_insert(9));
    EXPECT_EQ(show(*table), "");
    EXPECT_TRUE(insert(*table, "7 7"));
    EXPECT_EQ(faults(*table), "");
}

TEST_F(table_test, selects_by_every_operator) {
    tab* table = make_table(*base, "t", "k i32 u i16! s string08");
    for (const char* row : {"30 a 3", "10 b 1", "20 a 2", "10 c 4"}) {
        ASSERT_TRUE(insert(*table, row));
    }
    const struct {
        const char* column;
        op_type op;
        i64 a, b;
        const char* ids;  // null: nothing, and false
    } cases[] = {
        {"k", op_type::all, 0, 0, "1 2 3 4"},
        {"k", op_type::max_k, 2, 0, "3 1"},
        {"k", op_type::max_k, 5, 0, "2 4 3 1"},
        {"k", op_type::min_k, 3, 0, "2 4 3"},
        {"k", op_type::max, 0, 0, "1"},
        {"k", op_type::min, 0, 0, "2"},
        {"k", op_type::eq, 10, 0, "2 4"},
        {"k", op_type::eq, 99, 0, nullptr},
        {"k", op_type::gt, 15, 0, "3 1"},
        {"k", op_type::lt, 20, 0, "2 4"},
        {"k", op_type::ge, 20, 0, "3 1"},
        {"k", op_type::le, 20, 0, "2 4 3"},
        {"k", op_type::btw_lege, 10, 20, "2 4 3"},
        {"k", op_type::btw_ltge, 10, 30, "2 4 3"},
        {"k", op_type::btw_legt, 10, 30, "3 1"},
        {"k", op_type::btw_ltgt, 10, 30, "3"},
        {"k", op_type::btw_lege, 25, 15, nullptr},
        {"k", op_type::nth, 3, 0, "3"},
        {"k", op_type::nth, 5, 0, nullptr},
        {"k", op_type::first, 0, 0, "1"},
        {"k", op_type::last, 0, 0, "4"},
        {"k", op_type::range, 2, 9, "2 3 4"},
        {"k", op_type::range, 0, 2, nullptr},
        {"k", op_type::first_k, 2, 0, "1 2"},
        {"k", op_type::last_k, 2, 0, "3 4"},
        {"k", op_type::last_k, 0, 0, nullptr},
        {"__id", op_type::eq, 3, 0, "3"},
        {"__id", op_type::eq, 9, 0, nullptr},
        {"__id", op_type::gt, 1, 0, nullptr},
        {"nosuch", op_type::eq, 1, 0, nullptr},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(std::string(c.column) + " " + std::to_string(int(c.op)));
        const bool by_value = c.op >= op_type::eq && c.op <= op_type::btw_ltgt;
        const auto operand = [&](i64 n) { return by_value ? val(i32(n)) : val(u64(n)); };
        id_list found;
        EXPECT_EQ(table->find_id(c.column, c.op, operand(c.a), operand(c.b), found),
                  c.ids != nullptr);
        EXPECT_EQ(show(found), c.ids ? c.ids : "");
    }
    id_list found;
    EXPECT_TRUE(table->find_id("s", op_type::eq, val(fs_str<8>("a", 1)), {}, found));
    EXPECT_EQ(show(found), "1 3");
    EXPECT_TRUE(table->find_id("u", op_type::ge, val(i16(2)), {}, found));
    EXPECT_EQ(show(found), "3 1 4");
}

TEST_F(table_test, fetches_rows_in_the_order_asked_for) {
    tab* table = make_table(*base, "t", "b i32 A date a string04");
    for (const char* row : {"2024-01-01 x 1", "2024-01-02 y 2", "2024-01-03 z 3"}) {
        ASSERT_TRUE(insert(*table, row));
    }
    const auto rows = [&](std::initializer_list<u64> list) {
        dataset out;
        if (!table->select_all_from_id(ids(list), out))
            return "refused " + std::to_string(out.rows());
        std::string shown = str(out.names[0]) + str(out.names[1]) + str(out.names[2]);
        for (const dataset::row& row : out.lines) {
            shown += " " + std::to_string(row.id) + ":" + str(val::as_str(row.values[0])) +
                     str(val::as_str(row.values[1])) + str(val::as_str(row.values[2]));
        }
        return shown;
    };
    EXPECT_EQ(rows({}), "Aab");
    EXPECT_EQ(rows({3, 1}), "Aab 3:2024-01-03z3 1:2024-01-01x1");
    EXPECT_EQ(rows({2, 2}), "Aab 2:2024-01-02y2 2:2024-01-02y2");
    EXPECT_EQ(rows({1, 9, 2}), "refused 0");
    // A longer list gets default values for a row that doesn't exist.
    EXPECT_EQ(rows({2, 9, 1, 2}), "Aab 2:2024-01-02y2 9:2020-10-160 1:2024-01-01x1 2:2024-01-02y2");

    adt::vector<val> cells;
    EXPECT_TRUE(table->select_from_id("b", ids({2, 1}), cells));
    EXPECT_EQ(str(val::as_str(cells[0])), "2");
    EXPECT_FALSE(table->select_from_id("__id", ids({2, 1}), cells));
    EXPECT_EQ(cells.size, 2);
    EXPECT_TRUE(cells[0].is_null());
}

TEST_F(table_test, combines_ids) {
    const auto run = [](auto combine, id_list a, id_list b) {
        id_list out;
        combine(a, b, out, false);
        return show(out);
    };
    EXPECT_EQ(run(tab::id_or, ids({5, 1, 3}), ids({6, 3, 2})), "1 2 3 5 6");
    EXPECT_EQ(run(tab::id_or, {}, ids({9, 3})), "9 3");
    EXPECT_EQ(run(tab::id_and, ids({5, 1, 3}), ids({6, 3, 2})), "3");
    EXPECT_EQ(run(tab::id_and, {}, ids({3})), "");
    EXPECT_EQ(run(tab::id_complement, ids({5, 1, 3}), ids({6, 3, 2})), "1 5");
    EXPECT_EQ(run(tab::id_complement, ids({5, 1}), {}), "5 1");
}

adt::vector<dataset::col> columns(std::initializer_list<std::initializer_list<i32>> lists) {
    adt::vector<dataset::col> out;
    for (const auto& list : lists) {
        dataset::col column;
        for (const i32 n : list) column.add(0, val(n));
        out.push_back(std::move(column));
    }
    return out;
}

TEST_F(table_test, updates_all_rows_or_none) {
    tab* table = make_table(*base, "t", "a i32 b i32!");
    for (const char* row : {"1 1", "2 2", "3 3"}) ASSERT_TRUE(insert(*table, row));
    const struct {
        const char* names;
        adt::vector<dataset::col> values;
        id_list rows;
        bool done;
        const char* after;
    } cases[] = {
        {"a", columns({{7}}), ids({1, 2, 3}), true, "1:7,1 2:7,2 3:7,3"},
        {"b a", columns({{8, 9}, {5}}), ids({3, 1}), true, "1:5,9 2:7,2 3:5,8"},
        {"a b", columns({{0}, {4, 2}}), ids({3, 1}), false, "1:5,9 2:7,2 3:5,8"},
        {"b", columns({{6}}), ids({1, 2}), false, "1:5,9 2:7,2 3:5,8"},
        {"b", columns({{6, 9, 2}}), ids({1, 2, 1}), true, "1:5,2 2:7,9 3:5,8"},
        {"a b", columns({{0}}), ids({1}), false, "1:5,2 2:7,9 3:5,8"},
        {"a c", columns({{0}, {0}}), ids({1}), false, "1:5,2 2:7,9 3:5,8"},
        {"a", columns({{}}), ids({1}), false, "1:5,2 2:7,9 3:5,8"},
        {"a", columns({{0}}), ids({9}), false, "1:5,2 2:7,9 3:5,8"},
        {"nosuch", columns({{0}}), {}, true, "1:5,2 2:7,9 3:5,8"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.after);
        const std::string before = show(*table);
        dataset saved;
        EXPECT_EQ(table->update_for_trans(words(c.names), c.values, c.rows, saved), c.done);
        EXPECT_EQ(show(*table), c.after);
        EXPECT_EQ(faults(*table), "");
        if (!c.done || c.rows.size == 0) {
            EXPECT_EQ(saved.rows(), 0);
            continue;
        }
        EXPECT_TRUE(table->undo_update(saved));
        EXPECT_EQ(show(*table), before);
        EXPECT_TRUE(table->update(words(c.names), c.values, c.rows));
    }
}

TEST_F(table_test, deleted_rows_come_back_under_their_ids) {
    tab* table = make_table(*base, "t", "a i32 b string08!");
    for (const char* row : {"1 x", "2 y", "3 z"}) ASSERT_TRUE(insert(*table, row));
    dataset saved;
    ASSERT_TRUE(table->select_all_from_id(ids({3, 1}), saved));
    EXPECT_EQ(table->del(ids({3, 1})), 2);
    EXPECT_EQ(table->del({}), 0);
    EXPECT_EQ(show(*table), "2:2,y");
    EXPECT_TRUE(table->undo_del(saved));
    EXPECT_EQ(show(*table), "1:1,x 2:2,y 3:3,z");
    EXPECT_TRUE(insert(*table, "4 w"));
    EXPECT_EQ(table->now_id(), 4);

    // A reopened table has forgotten their ids.
    EXPECT_EQ(table->del(ids({1, 3, 4})), 3);
    table = reopen("t");
    EXPECT_TRUE(table->undo_del(saved));
    EXPECT_TRUE(insert(*table, "5 v"));
    EXPECT_EQ(show(*table), "1:1,x 2:2,y 3:3,z 4:5,v");

    // All rows come back or none: x is taken.
    EXPECT_EQ(table->del(ids({1, 3})), 2);
    EXPECT_TRUE(insert(*table, "6 x"));
    EXPECT_FALSE(table->undo_del(saved));
    EXPECT_TRUE(add_columns(*table, "c i32"));
    EXPECT_FALSE(table->undo_del(saved));
    EXPECT_EQ(show(*table), "2:2,y,0 4:5,v,0 5:6,x,0");
    EXPECT_EQ(faults(*table), "");
}

TEST_F(table_test, truncates_at_once) {
    tab* table = make_table(*base, "t", "a i32 b string08!");
    for (const char* row : {"1 x", "2 y"}) ASSERT_TRUE(insert(*table, row));
    EXPECT_TRUE(base->truncate_tab("t"));
    EXPECT_FALSE(base->truncate_tab("nosuch"));
    EXPECT_EQ(table->rows(), 0);
    EXPECT_TRUE(insert(*table, "1 x"));
    EXPECT_EQ(show(*table), "1:1,x");
    EXPECT_EQ(faults(*table), "");
}

// A backup reads a few rows at a time, as often as it takes. An opening reads some of each column.
TEST_F(table_test, short_reads_give_memory_back) {
    tab* table = make_table(*base, "t", "a string256 b i32");
    name_list names;
    table->fields_name(names);
    tab::row_target to;
    ASSERT_TRUE(table->resolve(names, to));
    adt::vector<val> cells;
    for (i32 i = 0; i < 1000; ++i) {
        cells.push_back(val::fs_from_str("x"));
        cells.push_back(val(i));
    }
    ASSERT_EQ(table->insert_rows(to, cells), 1000);
    ASSERT_TRUE(base->journal().flush());

    disk_adt::frame_pool::set_limit(10);
    for (u64 id = 1; id <= 1000; id += 50) {
        id_list ids;
        for (u64 i = 0; i < 50; ++i) ids.push_back(id + i);
        dataset rows;
        ASSERT_TRUE(table->select_all_from_id(ids, rows));
        EXPECT_EQ(rows.at(49, 1), val(static_cast<i32>(id + 48)));
        EXPECT_FALSE(disk_adt::frame_pool::is_full()) << id;
    }
    disk_adt::frame_pool::set_limit(2);
    ASSERT_TRUE(reopen("t"));
    EXPECT_FALSE(disk_adt::frame_pool::is_full());
    disk_adt::frame_pool::set_limit(0);
}

}  // namespace
}  // namespace vor::db::disk
