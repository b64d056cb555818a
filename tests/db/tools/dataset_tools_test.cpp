#include <gtest/gtest.h>

#include "adt/tools/list.h"
#include "db/sets.h"
#include "db/tools/prefix_path.h"

namespace vor::db::disk {
namespace {

adt::vector<xstring> list(std::initializer_list<const char*> names) {
    adt::vector<xstring> out;
    for (const char* name : names) out.push_back(name);
    return out;
}

// Rows with these ids, in which v names the set.
dataset rows(const char* v, std::initializer_list<u64> ids) {
    dataset set = table({"v"}, {});
    set.resize(ids.size(), 1);
    for (u64 i = 0; i < ids.size(); ++i) {
        set.row_at(i).id = ids.begin()[i];
        set.at(i, 0) = str(v);
    }
    return set;
}

TEST(dataset_tools, sets_of_rows) {
    const struct {
        const char* name;
        dataset& (dataset::*combine)(const dataset&);
        const char* rows;
    } cases[] = {
        {"or", &dataset::set_or, "v|1:a|2:a|3:a|4:b"},
        {"and", &dataset::set_and, "v|2:b|3:b"},
        {"com", &dataset::set_com, "v|1:a"},
        {"syd", &dataset::set_syd, "v|1:a|4:b"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        dataset a = rows("a", {1, 2, 3});
        EXPECT_EQ(show((a.*c.combine)(rows("b", {2, 3, 4}))), c.rows);
        dataset other = table({"k", "v"}, {{val(1), val(2)}});
        EXPECT_EQ(show((other.*c.combine)(a)), "k,v|1:1,2");
    }
    EXPECT_TRUE(rows("a", {1, 2}) == rows("b", {1, 2}));
    EXPECT_TRUE(rows("a", {1, 2}) != rows("a", {2, 1}));
}

TEST(dataset_tools, columns_by_name) {
    const dataset set =
        table({"k", "v", "w"},
              {{val(2), str("x"), val(1)}, {val(1), str("y"), val(2)}, {val(2), str("z"), val(3)}});
    const struct {
        const char* name;
        bool (*change)(dataset&);
        const char* rows;  // null: refused
    } cases[] = {
        {"order", [](dataset& s) { return s.order_by(list({"k"})); },
         "k,v,w|2:1,y,2|3:2,z,3|1:2,x,1"},
        {"order by nothing", [](dataset& s) { return s.order_by(list({})); },
         "k,v,w|3:2,z,3|2:1,y,2|1:2,x,1"},
        {"order by none",
         [](dataset& s) {
             return s.order_by(list({"k", "K"}));
         },
         nullptr},
        {"one a key", [](dataset& s) { return s.unqiue_by(list({"k"})); }, "k,v,w|2:1,y,2|3:2,z,3"},
        {"one a column", [](dataset& s) { return s.unqiue_by(0); }, "k,v,w|2:1,y,2|3:2,z,3"},
        {"one a missing column", [](dataset& s) { return s.unqiue_by(3); }, nullptr},
        {"project",
         [](dataset& s) {
             return s.project(list({"w", "k"}), false);
         },
         "k,w|1:2,1|2:1,2|3:2,3"},
        {"join with itself", [](dataset& s) { return s.join_h("w", "k", s); },
         "k,v,w,k,v,w|1:2,x,1,1,y,2|2:1,y,2,2,x,1"},
        {"join on none", [](dataset& s) { return s.join_h("w", "x", dataset(s)); }, nullptr},
        {"join texts on dates",
         [](dataset& s) {
             return s.join_h("v", "d", table({"d"}, {{val(vor::date{2024, 3, 1})}}));
         },
         nullptr},
        {"rename", [](dataset& s) { return s.rename("v", "w") && s.rename("w", "u"); },
         "k,u,w|1:2,x,1|2:1,y,2|3:2,z,3"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        dataset changed = set;
        EXPECT_EQ(c.change(changed), c.rows != nullptr);
        EXPECT_EQ(show(changed), c.rows ? c.rows : show(set));
    }

    adt::vector<dataset> groups;
    dataset grouped = set;
    EXPECT_TRUE(grouped.group_by(list({"k"}), groups));
    ASSERT_EQ(groups.size, 2);
    EXPECT_EQ(show(groups[0]), "k,v,w|2:1,y,2");
    EXPECT_EQ(show(groups[1]), "k,v,w|3:2,z,3|1:2,x,1");

    dataset::col v;
    EXPECT_TRUE(set.col_at("v", v));
    EXPECT_EQ(show(v), "x@1 y@2 z@3");
    EXPECT_FALSE(set.col_at("x", v));
}

TEST(dataset_tools, copies_blocks_and_compares_rows) {
    const dataset set =
        table({"a", "b", "c"},
              {{val(1), val(2), val(3)}, {val(4), val(5), val(6)}, {val(7), val(8), val(9)}});
    dataset block;
    set.sub(1, 2, 0, 1, block);
    EXPECT_EQ(show(block), "a,b|2:4,5|3:7,8");
    set.sub(1, 0, 1, 0, block);
    EXPECT_EQ(show(block), "");

    adt::vector<u64> columns;
    EXPECT_EQ(set.row_at(1).lex_compare(set.row_at(0), columns), 0);
    columns.push_back(0);
    EXPECT_EQ(set.row_at(1).lex_compare(set.row_at(0), columns), 1);

    adt::vector<val> memory;
    dataset::row line = set.row_at(0);
    line.expand(set.row_at(1), memory);
    line.expand(line, memory);
    EXPECT_EQ(line.values.size, 12);
    EXPECT_EQ(show(line.values[11]), "6");
    EXPECT_EQ(set.row_at(0).values.size, 3);
}

TEST(dataset_tools, changes_columns_in_place) {
    dataset::col c = column({val(2), val(1), val(2), val(1)});
    c.unique_val();
    EXPECT_EQ(show(c), "2@1 1@2");
    c.sort_by_val();
    EXPECT_EQ(show(c), "1@2 2@1");
    c = dataset::col();
    c.unique_val();
    EXPECT_EQ(c.rows(), 0);

    adt::list_v1<xstring> cases;
    dataset::col::all_cases_str("", cases);
    EXPECT_EQ(cases.count, 0);
    dataset::col::all_cases_str("a1B", cases);
    std::string all;
    for (auto* at = cases.head; at; at = at->next) all += std::string(at->value.data) + ' ';
    EXPECT_EQ(all, "a1b A1b a1B A1B ");
}

TEST(prefix_path, joins_whatever_there_is) {
    EXPECT_TRUE(prefix_path("qdb", "meta") == "qdb/meta");
    EXPECT_TRUE(prefix_path("", "meta") == "/meta");
}

}  // namespace
}  // namespace vor::db::disk
