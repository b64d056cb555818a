// Random joins, filters and orders, with all rows wanted or only the first. Indexes and small
// portions of rows must give the same result as whole tables.

#include <random>

#include "engine.h"

namespace vor::db::sql {
namespace {

// A few values of each type. Some occur in several columns, some can't be stored in others.
struct key_column {
    const char* name;
    const char* type;
    std::initializer_list<const char*> values;
};
const key_column keys[] = {
    {"a", "u08", {"0", "1", "2", "3", "200"}},
    {"b", "i32", {"0", "1", "2", "300", "-56"}},
    {"c", "double", {"0", "1", "2.5", "-56", "0.1"}},
    {"d", "float", {"0", "1", "2.5", "0.1", "3"}},
    {"e", "string04", {"\"\"", "\"1\"", "\"abc\""}},
    {"f", "string16", {"\"1\"", "\"abcd\"", "\"2024-02-01\"", "\"2024-02-02\""}},
    {"g", "date", {"\"2024-02-01\"", "\"2024-02-02\"", "\"2024-02-03\""}},
    {"h", "datetime", {"\"2024-02-01 00:00:00\"", "\"2024-02-02 10:00:00\""}},
    {"i", "string32", {"\"2024-02-01\"", "\"2024-02-02\""}},  // the last row has another text
    {"k", "u16#", {}},                                        // each row has its own
};

class random_joins {
public:
    std::string insert(const std::string& table, int rows) {
        std::string out = "insert into " + table + " (a, b, c, d, e, f, g, h, i, k) values ";
        for (int r = 0; r + 1 < rows; ++r) {
            out += "(";
            for (const key_column& c : keys)
                out += c.values.size() ? value(c) + ", " : std::to_string(r * 7 % 60) + ") ";
        }
        return out +
               "(1, 1, 1, 1, \"1\", \"1\", \"2024-02-01\", \"2024-02-01 00:00:00\", \"soon\", 60)";
    }

    // A "@" marks the end of the first part of a select.
    std::string next() {
        std::string out = "select " + shown() + " from " + word({"few", "many"}) + where() + " @";
        do {
            for (u64 steps = 1 + below(3); steps; --steps) out += step();
            out += first();
        } while (below(5) == 0);
        return out + word({"", "", " group count(1) as n by b", " group max(f) as g by g, c",
                           " project f, c"});
    }

private:
    u64 below(u64 n) { return random() % n; }
    std::string word(std::initializer_list<const char*> words) {
        return words.begin()[below(words.size())];
    }
    const key_column& any() { return keys[below(std::size(keys))]; }
    std::string value(const key_column& c) {
        return c.values.size() ? word(c.values) : std::to_string(below(60));
    }

    std::string shown() {
        return word({"*", "*", "g, f, c, b, a", "k, a / b as b, c, [f], g",
                     "c, e + f as f, day_of(h) as b, i as g, k"});
    }
    std::string first() {
        return below(3) ? word({" first ", " last ", " range 2 "}) + std::to_string(1 + below(6))
                        : "";
    }

    std::string where() {
        if (below(2)) return "";
        std::string out = " where " + condition();
        while (below(3) == 0) out += word({" && ", " && ", " || "}) + condition();
        return out;
    }
    std::string condition() {
        const key_column& c = any();
        if (below(8) == 0)
            return word({"k max 20", "first 30", "k in (select b from few)", "no > 1"});
        return c.name + word({" == ", " != ", " < ", " >= "}) + value(c);
    }

    std::string step() {
        switch (below(12)) {
            case 0:
                return exists();
            case 10:
            case 11:
                return columns();
            case 1:
            case 2:
            case 3:
                return " inner on " + test();
            case 4:
            case 5:
            case 6:
                return " order by " + word({any().name, any().name, "p"}) + word({"", "", ", k"}) +
                       word({" asc", " desc"});
            default:
                return join();
        }
    }

    // Changes which columns there are, or what they hold.
    std::string columns() {
        const std::string name = any().name, other = any().name;
        return word({" project except " + name, " project g, f, " + name, " rename a " + name,
                     " rename " + name + " z", " recompute " + name + " = " + other,
                     " recompute b = a * 2, " + name + " = b", " all_each on distinct",
                     " group max(k) as k by " + name + ", " + other});
    }

    std::string join() {
        const std::string mine = below(40) ? any().name : "no";
        const std::string theirs = below(2) ? any().name : mine;
        return " join (select " +
               word({"*", "*", "b as p, " + theirs, "f as p, k", "b as a, a as b, f as g"}) +
               " from " + word({"few", "many", "many"}) + where() + behind(theirs) + " on " + mine +
               " == " + theirs + ")";
    }
    // Steps within a join.
    std::string behind(const std::string& key) {
        std::string out;
        while (below(3) == 0)
            out += word({" order by " + key + " asc", " order by c, b desc", " inner on " + test(),
                         " group " + word({"sum", "avg", "max", "first"}) + "(b) as n by " + key,
                         " group count(g) as b by a, " + key, " first 20", " adj on k > _k",
                         columns(), " project c, f, " + key});
        return out;
    }

    std::string exists() {
        const std::string both = any().name;
        return word({" exists", " not exists"}) + " (select k as n from " + word({"few", "many"}) +
               " where " + any().name + " == " + any().name +
               word({"", "", " && " + both + " == " + both, " && " + condition()}) + ")";
    }

    std::string test() {
        std::string out = comparison();
        while (below(3) == 0) out += word({" && ", " || "}) + comparison();
        return out;
    }
    std::string comparison() {
        const key_column& c = any();
        if (below(3) == 0) return c.name + word({" == ", " == ", " > ", " <= "}) + value(c);
        if (below(9) == 0) return value(c) + word({" == ", " >= ", " < "}) + c.name;
        if (below(4) == 0)
            return word({"date_of(h) == g", "!(4 - length(f))", "g > \"2024-02-02\"",
                         "g < \"soon\"", "day_diff(g, x2date(i)) > 0", "starts(f, \"2024\")"});
        return word({"a * 2 > b", "k % a == 1", "c / b < d", "e == f", "f > e", "g == f", "f != 5",
                     "a + 1", "!(b > 1)", "h > g", "abs(b) > 1", "i == g", "contain(f, e)",
                     "reg_match(i, \"2.*\")", "reg_match(\"1\", f)", "length(f) + a > 5",
                     "ends(g, e)", "a == sum(a)", "2 > 1"});
    }

    std::string word(std::initializer_list<std::string> words) {
        return words.begin()[below(words.size())];
    }

    std::mt19937_64 random{5};
};

TEST(join, partners_of_indexes_are_those_of_whole_tables) {
    random_joins random;
    engine e;
    std::string declared;
    for (const key_column& c : keys) declared += c.name + std::string(" ") + c.type + ' ';
    for (const auto& [name, rows] : {std::pair("few", 20), {"many", 60}}) {
        disk::make_table(*e.database, name, declared);
        ASSERT_EQ(e.run(random.insert(name, rows)), "ok");
        ASSERT_EQ(e.run(std::string("delete from ") + name + " where k in (0, 7, 21, 28)"), "ok");
    }
    for (int i = 0; i < 2000 && !HasFailure(); ++i) {
        const std::string found = random.next(), statement = replace(found, "@", "");
        // After a step that looks at the previous row, no step is tried on the first rows alone.
        const std::string expected = e.run(replace(found, "@", "adj on 1 == 1"));
        set_sizes({"search", "tried", "race"}, true);
        const std::string answer = e.run(statement);
        // The reason why a nested select fails depends on the rows that it is tried for.
        const bool may_say_other = statement.find("exists") != statement.npos;
        const auto of = [&](const std::string& said) {
            return may_say_other ? said.substr(0, said.find(" \"")) : said;
        };
        EXPECT_EQ(of(answer), of(expected)) << statement;
        set_sizes({"search", "tried", "race"}, false);
    }
}

// Some keys have two partners, of which the first one counts.
TEST(join, finds_the_first_rows_in_an_order_by_a_column_of_partners) {
    std::mt19937 random{2};
    engine e;
    e.run("create table t (uid u16(true), k u16())");
    e.run("create table u (id u16(true), p u8(true), q double(true))");
    for (int i = 0; i < 300; ++i) {
        const auto below = [&](int n) { return std::to_string(random() % n); };
        e.run("insert into t (uid, k) values (" + below(320) + ", " + std::to_string(i) + ")");
        e.run("insert into u (id, p, q) values (" + std::to_string(i % 292) + ", " +
              (i < 292 ? below(39) : "39") + ", " + below(9) + " / 2.0)");
    }
    set_sizes({"tried"}, true);
    for (const char* where : {"", "where k < 200", "where uid > 250 || k == 3"})
        for (const char* partners : {"", "inner on q > 1", "order by p asc", "project id, p"})
            for (const char* order : {"p asc", "p desc", "p, k asc", "p desc inner on k > 99"})
                for (const char* wanted : {"first 1", "first 9", "last 4", "range 3 5"}) {
                    const auto found = [&](const std::string& first) {
                        return e.run("select * from t " + std::string(where) + first +
                                     " join (select * from u " + partners + " on uid == id)" +
                                     " order by " + order + ' ' + wanted);
                    };
                    EXPECT_EQ(found(""), found(" adj on 1 == 1"))
                        << where << ", " << partners << ", " << order << ", " << wanted;
                }
    set_sizes({"tried"}, false);
}

// The second of two orders reverses rows with equal values, unless it descends.
TEST(join, meets_the_first_of_equal_partners) {
    engine e;
    e.run("create table t (a u8(true), b u8(true), k u8())");
    for (int k = 0; k < 40; ++k)
        e.run("insert into t (a, b, k) values (" + std::to_string(k % 2) + ", " +
              std::to_string(k % 3) + ", " + std::to_string(k) + ")");
    e.run("create table u (id u8())");
    e.run("insert into u (id) values (0), (1)");
    const struct {
        const char* orders;
        const char* found;
    } cases[] = {
        {"order by b asc", "k: 36; 39"},
        {"order by b desc", "k: 2; 5"},
        {"order by b, k desc", "k: 38; 35"},
        {"order by k desc order by b asc", "k: 0; 3"},
        {"order by k desc order by b desc", "k: 38; 35"},
    };
    for (const bool looks_at_few : {false, true}) {
        set_sizes({"search", "race"}, looks_at_few);
        for (const auto& c : cases)
            EXPECT_EQ(e.run("select * from u join (select * from t " + std::string(c.orders) +
                            " on id == a) project k"),
                      c.found)
                << c.orders;
    }
    set_sizes({"search", "race"}, false);
}

// An exists is tried on the rows in the wanted order, until this turns out to save nothing.
TEST(exists, finds_few_of_equal_rows) {
    engine e;
    e.run("create table t (a u8(true), b u8(true), c u8(true), d u8(true), e u8(true), k u8())");
    for (int k = 0; k < 40; ++k)
        e.run("insert into t (a, b, c, d, e, k) values (1, 1, 1, 1, 1, " + std::to_string(k) + ")");
    e.run("create table u (id u8())");
    e.run("insert into u (id) values (2), (35)");
    set_sizes({"tried", "race"}, true);
    for (const char* where : {"", " where a == 1", " where k < 99"})
        for (const char* order : {" order by a, k asc", " order by k asc order by a desc"})
            EXPECT_EQ(
                e.run("select * from t" + std::string(where) +
                      " exists (select id from u where id == k)" + order + " first 3 project k"),
                "k: 2; 35");
    set_sizes({"tried", "race"}, false);
}

}  // namespace
}  // namespace vor::db::sql
