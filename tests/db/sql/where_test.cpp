// Compares random conditions with a look at every row.

#include <map>
#include <random>
#include <vector>

#include "engine.h"

namespace vor::db::sql {
namespace {

using disk::val;

// For each column: its type, what its rows hold, what conditions compare it with.
struct column {
    const char* name;
    const char* type;
    std::vector<const char*> cells;
    std::vector<const char*> constants;
};
const std::vector<column> columns = {
    {"a",
     "u08",
     {"0", "1", "44", "254", "255"},
     {"-1", "0", "1", "1.5", "44", "255", "256", "300"}},
    {"b",
     "i32",
     {"-2147483648", "-1", "0", "7", "2147483647"},
     {"-2147483649", "-2147483648", "-0.5", "0", "7", "6.999", "2147483647", "4294967295", "1e30"}},
    {"c",
     "u64",
     {"0", "5", "9223372036854775808", "18446744073709551615"},
     {"-5", "0", "5.0", "9223372036854775807.5", "18446744073709551615", "1.8446744073709552e19"}},
    {"d",
     "double",
     {"-1e300", "-0.5", "0", "-0.0", "3", "1e300", "sqrt(-1.0)"},
     {"-0.5", "0", "3", "3.5", "-1e300"}},
    {"e",
     "string4",
     {"\"\"", "\"a\"", "\"abc\"", "\"b\""},
     {"\"abcd\"", "\"a\"", "\"b\"", "\"\"", "7"}},
    {"f",
     "date",
     {"\"2023-01-01\"", "\"2024-02-29\""},
     {"\"2023-01-01\"", "\"2023-06-01\"", "\"2024-02-29\""}},
};

using rows = std::vector<bool>;  // whether each row fulfils a condition

class conditions {
public:
    // 40 of the rows differ from the others.
    explicit conditions(int rows = 40) {
        std::string create = "create table t (", insert = "insert into t (";
        for (const column& c : columns) {
            const std::string comma = &c == &columns[0] ? "" : ", ";
            create += comma + c.name + " " + c.type + "(true)";
            insert += comma + c.name;
        }
        insert += ") values ";
        for (int r = 0; r < rows; ++r) {
            const bool differs = r % (rows / 40) == 0;
            insert += r ? ", (" : "(";
            for (const column& c : columns)
                insert += (&c == &columns[0] ? "" : ", ") + (differs ? any(c.cells) : c.cells[0]);
            insert += ")";
        }
        EXPECT_EQ(e.run(create + ")"), "ok");
        EXPECT_EQ(e.run(insert), "ok");
        e.run("select * into u from t where first 2");
        tab& table = *e.database->tab_of("t");
        table.all_id(ids);
        table.select_all_from_id(ids, stored);
    }

    void check_one() {
        rows expected;
        const std::string where = chain(3, expected);
        std::string wanted;
        for (u64 r = 0; r < ids.size; ++r)
            if (expected[r]) wanted += (wanted.empty() ? " " : "; ") + std::to_string(ids[r]);
        EXPECT_EQ(e.run("select id() as i from t where " + where + " order by i asc"),
                  "i:" + (wanted.empty() ? " no rows" : wanted))
            << where;
    }

    // Compares the first rows of an order, found by their keys, with those of the whole order.
    void check_first_rows(int statements) {
        rows any_row;
        for (int i = 0; i < statements && !testing::Test::HasFailure(); ++i) {
            std::string select = "select * from t";
            if (below(2)) select += " where " + chain(1, any_row);
            select += std::string(" order by ") + columns[below(6)].name;
            if (below(2)) select += std::string(", ") + columns[below(6)].name;
            select += below(2) ? " asc" : " desc";
            const std::string k = std::to_string(1 + below(50));
            EXPECT_EQ(e.run(select + " first " + k), e.run(select + " range 1 " + k)) << select;
        }
    }

    // Compares extremes and the first groups, found at the ends of an index, with those computed
    // from all rows.
    void check_ends(int statements) {
        rows any_row;
        const auto any_name = [&] { return std::string(columns[below(6)].name); };
        for (int i = 0; i < statements && !testing::Test::HasFailure(); ++i) {
            const std::string from = " from t where " + chain(1, any_row);
            const std::string extreme = any({"select max(", "select min("}) + any_name() + ") as m";
            EXPECT_EQ(e.run(extreme + from), e.run(extreme + ", sum(a) as s" + from + " project m"))
                << extreme + from;
            const std::string key = any_name();
            std::string groups = "select *" + from + " group sum(d) as n by " + key;
            if (below(2)) groups += ", " + any_name();
            if (below(2)) groups += " order by " + key + any({" asc", " desc"});
            const std::string some = any({" first ", " last "}) + std::to_string(1 + below(4));
            EXPECT_EQ(e.run(groups + some), e.run(groups + " inner on 1 == 1" + some)) << groups;
        }
    }

private:
    int below(int n) { return int(random() % unsigned(n)); }
    std::string any(const std::vector<const char*>& list) { return list[below(int(list.size()))]; }

    // Compares a cell with a constant: numbers by value, others as the column would store them.
    i64 compare(u64 row, u64 c, const std::string& constant) {
        const val& cell = stored.at(row, c);
        auto known = values.find({c, constant});
        if (known == values.end()) {
            dataset set;
            EXPECT_TRUE(e.runner->execute(text("select " + constant), set));
            val v = set.at(0, 0);
            if (!cell.info().is_integer()) v = val::val_x2val(v, cell.info());
            known = values.emplace(std::make_pair(c, constant), v).first;
        }
        return adt::order<val>::cmp(cell, known->second);
    }

    template <class Test>
    void fill(rows& out, Test test) {
        out.assign(ids.size, false);
        for (u64 r = 0; r < ids.size; ++r) out[r] = test(r);
    }

    static bool holds(const std::string& sign, i64 order) {
        return sign == "<"    ? order < 0
               : sign == "<=" ? order <= 0
               : sign == ">"  ? order > 0
               : sign == ">=" ? order >= 0
               : sign == "==" ? order == 0
                              : order != 0;
    }

    std::string chain(int depth, rows& out) {
        if (depth == 0 || below(3) == 0) return condition(out);
        const bool both = below(2);
        rows left, right;
        const std::string a = chain(depth - 1, left), b = chain(depth - 1, right);
        fill(out, [&](u64 r) { return both ? left[r] && right[r] : left[r] || right[r]; });
        return "(" + a + (both ? " && " : " || ") + b + ")";
    }

    std::string condition(rows& out) {
        const u64 at = u64(below(int(columns.size())));
        const column& c = columns[at];
        const std::string name = c.name;
        const std::vector<std::string> list = {any(c.constants), any(c.constants)};
        const std::string both = "(" + list[0] + ", " + list[1] + ")";
        const std::string sign = any({"<", "<=", ">", ">=", "==", "!="});
        const auto fits = [&](u64 r, u64 i) { return holds(sign, compare(r, at, list[i])); };
        const auto equals = [&](u64 r, u64 i) { return compare(r, at, list[i]) == 0; };
        switch (below(7)) {
            case 0:
                fill(out, [&](u64 r) { return fits(r, 0) || fits(r, 1); });
                return name + " " + sign + " any " + both;
            case 1:
                fill(out, [&](u64 r) { return fits(r, 0) && fits(r, 1); });
                return name + " " + sign + " all " + both;
            case 2:
                fill(out, [&](u64 r) { return equals(r, 0) || equals(r, 1); });
                return name + " in " + both;
            case 3:
                fill(out, [&](u64 r) { return !equals(r, 0) && !equals(r, 1); });
                return name + " not in " + both;
            case 4: {
                const std::string first = any({"<", "<="}), second = any({"<", "<="});
                fill(out, [&](u64 r) {
                    return holds(first == "<" ? ">" : ">=", compare(r, at, list[0])) &&
                           holds(second, compare(r, at, list[1]));
                });
                return list[0] + " " + first + " " + name + " " + second + " " + list[1];
            }
            case 5: {
                const bool others = below(2);
                const auto same = [&](u64 r, u64 other) {
                    return adt::order<val>::cmp(stored.at(r, at), stored.at(other, at)) == 0;
                };
                fill(out, [&](u64 r) { return (same(r, 0) || same(r, 1)) != others; });
                return name + (others ? " not" : "") + " in (select " + name + " from u)";
            }
            default:
                fill(out, [&](u64 r) { return fits(r, 0); });
                return name + " " + sign + " " + list[0];
        }
    }

    engine e;
    std::mt19937 random{11};
    id_list ids;
    dataset stored;
    std::map<std::pair<u64, std::string>, val> values;
};

TEST(where, finds_what_a_look_at_every_row_finds) {
    conditions random;
    for (int i = 0; i < 3000 && !testing::Test::HasFailure(); ++i) random.check_one();
}

TEST(where, finds_the_first_rows_of_an_order_by_their_keys) {
    conditions().check_first_rows(500);
}

TEST(where, finds_extremes_and_the_first_groups_by_their_keys) {
    set_sizes({"race"}, true);
    conditions().check_ends(500);
    set_sizes({"race"}, false);
}

TEST(where, finds_a_few_of_many_rows) {
    conditions random(2000);
    for (int i = 0; i < 100 && !testing::Test::HasFailure(); ++i) random.check_one();
    random.check_first_rows(400);
}

}  // namespace
}  // namespace vor::db::sql
