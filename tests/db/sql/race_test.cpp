// Random statements on two equal tables. On one of them, conditions race from the first row on and
// use the indexes; the other one counts as too small for that.

#include <random>

#include "engine.h"

namespace vor::db::sql {
namespace {

constexpr const char* types[] = {"i08",       "i16",       "i32",      "i64",      "u08",
                                 "u16",       "u32",       "u64",      "float",    "double",
                                 "string04",  "string08",  "string16", "string32", "string64",
                                 "string128", "string256", "date",     "time",     "datetime"};

struct column {
    std::string name;
    std::string type;
};

class random_statements {
public:
    // k is unique, m has slots for 0 to 99, the values of up often ascend from row to row, and the
    // others are named after their types.
    random_statements() : columns({{"k", "u32!"}, {"m", "u16#"}, {"up", "u32"}}) {
        for (const char* type : types) columns.push_back({std::string("of_") + type, type});
    }

    std::string declaration() const {
        std::string out;
        for (const column& c : columns) out += (out.empty() ? "" : " ") + c.name + ' ' + c.type;
        return out;
    }

    std::string insert(int rows) {
        std::string names, out;
        for (const column& c : columns) names += (names.empty() ? "" : ", ") + c.name;
        for (int r = 0; r < rows; ++r) {
            out += r ? ", (" : "insert into t (" + names + ") values (";
            for (u64 c = 0; c < columns.size(); ++c)
                out += (c ? ", " : "") + (c < 2 ? std::to_string(r * 7 % rows) : value(columns[c]));
            out += ")";
        }
        return out;
    }

    std::string next() {
        const column& c = any();
        const std::string where = "where " + chain(2);
        switch (below(12)) {
            case 0:
                return "update t set " + c.name + " = " + value(c) + ' ' + where;
            case 1:
                return "update t set k = k + 100, m = m - 1 " + where;
            case 2:
                return "delete from t where " + condition(0) + " && " + condition(0) + " && k < 9";
            case 3:
                return "update t set up = " + (below(2) ? "id()" : number(60) + ' ' + where);
            default:
                return select(where);
        }
    }

private:
    u64 below(u64 n) { return random() % n; }
    std::string number(u64 n) { return std::to_string(below(n)); }
    const column& any() { return columns[below(columns.size())]; }
    std::string word(std::initializer_list<const char*> words) {
        return words.begin()[below(words.size())];
    }

    // A few values of each type, so that rows share them.
    std::string value(const column& c) {
        const std::string n = number(9);
        if (c.type.starts_with("string")) return "\"" + n + "\"";
        if (c.type == "date") return "\"2024-01-1" + n + "\"";
        if (c.type == "time") return "\"10:00:0" + n + "\"";
        if (c.type == "datetime") return "\"2024-01-1" + n + " 10:00:00\"";
        return &c < &columns[3] ? number(60) : n;
    }
    std::string constant(const column& c) {
        return below(60) ? value(c) : word({"1 / 0", "\"x\"", "2.5", "-1", "70000"});
    }

    std::string select(const std::string& where) {
        const bool all = below(3);
        std::string out = all ? "*" : word({"k", "id() as i, m", "k + m as s"});
        out = "select " + out + " from t " + (below(6) ? where : "");
        if (all && below(4))
            out += " order by " + any().name + word({"", "", ", k"}) + word({" asc", " desc"});
        if (all) out += word({"", "", " inner on up % 3 == 1"});
        return below(3) ? out + word({" first ", " last ", " range 3 "}) + number(12) : out;
    }

    std::string chain(int depth) {
        std::string out = condition(depth);
        while (below(5) < 3) out += word({" && ", " && ", " || "}) + condition(depth);
        return out;
    }

    std::string condition(int depth) {
        const column& c = below(4) ? any() : columns[2];
        const std::string list = "(" + constant(c) + ", " + constant(c) + ")";
        const std::string sign = word({"<", "<=", ">", ">=", "==", "==", "!="});
        switch (below(depth ? 16 : 12)) {
            case 0:
                return c.name + word({" in ", " not in "}) + list;
            case 1:
                return c.name + ' ' + sign + word({" any ", " all "}) + list;
            case 2:
                return constant(c) + word({" < ", " <= "}) + c.name + " <= " + constant(c);
            case 3:
                return c.name + word({" max ", " min "}) + number(30);
            case 4:
                return word({"first ", "last ", "nth "}) + number(60);
            case 5:
                return "__id" + word({" == ", " == ", " == ", " > "}) + number(60);
            case 6:
                return below(4) ? "k in (select m from t where " + condition(0) + ")" : "no == 1";
            case 12:
            case 13:
            case 14:
            case 15:
                return "(" + chain(depth - 1) + ")";
            default:
                return c.name + ' ' + sign + ' ' + constant(c);
        }
    }

    std::mt19937_64 random{7};
    std::vector<column> columns;
};

TEST(race, finds_what_each_condition_finds_alone) {
    random_statements random;
    engine e;
    const auto run = [&](std::string statement, bool racing) {
        set_sizes({"race", "cell", "slots", "tried", "page"}, racing);
        if (racing) statement = replace(statement, " t ", " u ");
        return replace(e.run(statement), " of u ", " of t ");
    };
    for (const char* name : {"t", "u"}) disk::make_table(*e.database, name, random.declaration());
    const std::string rows = random.insert(60);
    for (const bool racing : {false, true}) ASSERT_EQ(run(rows, racing), "ok");
    for (int i = 0; i < 2000 && !HasFailure(); ++i) {
        const std::string statement = random.next();
        EXPECT_EQ(run(statement, true), run(statement, false)) << statement;
    }
    set_sizes({"race", "cell", "slots", "tried", "page"}, false);
    EXPECT_EQ(disk::show(*e.database->tab_of("t")), disk::show(*e.database->tab_of("u")));
    EXPECT_EQ(e.faults(), "");
}

// If a column's values ascend, they tell from which row on to look at the others.
TEST(race, follows_a_column_as_long_as_it_counts_up) {
    engine e;
    disk::make_table(*e.database, "t", "up u32 odd u08");
    std::string rows;
    for (int i = 1; i <= 60; ++i)
        rows += (i > 1 ? ", (" : "(") + std::to_string(i) + ", " + std::to_string(i % 2) + ")";
    ASSERT_EQ(e.run("insert into t (up, odd) values " + rows), "ok");
    for (const std::string change : {
             "update t set odd = 1 where up == 50",
             "update t set up = 90 where up == 21",
             "atom_exec delete from t where up == 90; insert into t (up, odd) select up, odd "
             "from t where odd == 1 && up > 40 first 1; insert into t (up) values (1); commit",
             "update t set up = 21 where up == 90",
             "delete from t where up == 47",
             "insert into t (up, odd) values (45, 1), (99, 1)",
             "update t set up = id()",
             "update t set up = 92 where up in (27, 29)",
             "truncate table t",
         }) {
        SCOPED_TRACE(change);
        for (const char* order :
             {" first 1", " last 1", " order by odd desc first 1", " order by odd asc first 1"}) {
            for (const char* up : {"up > 40", "up < 20", "30 < up <= 45"}) {
                const std::string select =
                    std::string("select * from t where odd == 1 && ") + up + order;
                const std::string alone = e.run(select);
                set_sizes({"race"}, true);
                EXPECT_EQ(e.run(select), alone) << select;
                set_sizes({"race"}, false);
            }
        }
        set_sizes({"race"}, true);
        e.run(change);
        set_sizes({"race"}, false);
    }
}

// Each round looks at four times as many rows as the one before.
TEST(race, ends_however_many_rows_are_wanted) {
    engine e;
    ASSERT_EQ(e.run("create table t (a u32())"), "ok");
    ASSERT_EQ(e.run("insert into t (a) select seq(64)"), "ok");
    set_sizes({"race"}, true);
    for (const char* most : {"4611686018427387904", "9223372036854775808", "18446744073709551615"})
        for (const char* end : {"first ", "last "})
            EXPECT_EQ(e.run(std::string("select a from t where a != 3 && a != 4 ") + end + most +
                            " first 4"),
                      "a: 0; 1; 2; 5");
    set_sizes({"race"}, false);
}

}  // namespace
}  // namespace vor::db::sql
