// No text that a client can send ends the process, hangs it or changes more than it says.

#include <fstream>
#include <random>
#include <set>
#include <vector>

#include "engine.h"

namespace vor::db::sql {
namespace {

std::string repeat(const std::string& s, u64 n) {
    std::string out;
    while (n--) out += s;
    return out;
}

TEST(hostile, deep_and_long_statements) {
    engine e;
    ASSERT_EQ(e.run("create table t (a i32(true))"), "ok");
    ASSERT_EQ(e.run("insert into t (a) values (1)"), "ok");
    const std::string deep = repeat("(", 100000);
    const std::string statements[] = {
        "select " + deep,
        "select " + deep + "1" + repeat(")", 100000),
        "select " + repeat("- ", 100000) + "1",
        "select " + repeat("abs(", 100000),
        "select * from t where " + deep + "a == 1",
        "select * from t " + repeat("exists (select * from t ", 100000),
        repeat("/*", 100000),
        "select " + repeat("[", 100000),
    };
    for (const std::string& s : statements) {
        SCOPED_TRACE(s.substr(0, 60));
        EXPECT_EQ(e.run(s).substr(0, 20), "refused \"parse error");
    }
    // Nested as deeply as the parser allows.
    EXPECT_EQ(e.run("select " + repeat("(", 300) + "7" + repeat(")", 300) + " as n"), "n: 7");
    EXPECT_EQ(e.run("select " + repeat("-", 3900) + "7 as n"), "n: 7");
    EXPECT_EQ(e.run("select a from t where " + repeat("(", 290) + "a == 1" + repeat(")", 290)),
              "a: 1");
    EXPECT_EQ(e.run("select a from t where " + repeat("a in (select a from t where ", 440) +
                    "a == 1" + repeat(")", 440)),
              "a: 1");
    // A level of nesting must not double the work of those in it.
    const std::string levels = "select a from t where " + repeat("(", 100) + "a > 0";
    EXPECT_EQ(e.run(levels + repeat(" || a == 2)", 100) + " first 1"), "a: 1");
    EXPECT_EQ(e.run(levels + repeat(" || a > 0 || a > 0) && a > -1", 100)), "a: 1");

    const std::string sum = "select 0" + repeat(" + 1", 50000) + " as n";
    EXPECT_EQ(e.run(sum), "n: 50000");
    EXPECT_EQ(e.run("select a from t"), "a: 1");
}

bool has(const std::string& s, const char* word) {
    return s.find(word) != std::string::npos;
}

// The statements of the scripts, with bytes changed and words taken from each other.
TEST(hostile, mutated_statements) {
    // Sorted, so that the same seed gives the same statements on every machine.
    const std::set<std::filesystem::path> scripts(
        std::filesystem::directory_iterator(std::filesystem::absolute("db/sql/scripts")), {});
    engine e;
    std::vector<std::string> statements, words;
    for (const std::filesystem::path& script : scripts) {
        std::ifstream file(script);
        for (std::string line; std::getline(file, line);) {
            if (line.rfind("file ", 0) == 0) engine::make_file(line);
            // Makes too many rows to look at after each statement.
            if (has(line, "20000") || has(line, "seq(400)")) continue;
            const size_t arrow = line.rfind("=>");
            if (arrow == std::string::npos || line[0] == '#') continue;
            statements.push_back(line.substr(0, arrow));
            std::istringstream parts(statements.back());
            for (std::string word; parts >> word;) words.push_back(word);
        }
    }

    std::mt19937 random(17);
    const auto below = [&](size_t n) { return random() % n; };
    const auto mutate = [&](std::string s) {
        for (u64 changes = 1 + below(3); changes--;) {
            const size_t at = below(s.size() + 1);
            const std::string& word = words[below(words.size())];
            const size_t space = std::min(s.find(' ', at), s.size());
            switch (below(4)) {
                case 0:
                    s.erase(at, 1 + below(3));
                    break;
                case 1:
                    s.insert(space, " " + word + " ");
                    break;
                case 2:
                    s.replace(space, s.find(' ', space + 1) - space, " " + word);
                    break;
                default:
                    s.insert(at, 1, char(random()));
            }
        }
        return s;
    };
    for (int round = 0; round < 12; ++round) {
        for (const std::string& original : statements) {
            const std::string s = below(3) ? mutate(original) : original;
            const std::string before = e.tables();
            const bool refused = e.run(s).rfind("refused", 0) == 0;
            // Scripts and imports keep what they did before they were stopped.
            if (refused && !has(s, "exec \"") && !has(s, "import") && !has(s, "load")) {
                ASSERT_EQ(e.tables(), before) << s;
            }
        }
        ASSERT_EQ(e.faults(), "");
    }
    const std::string stored = e.tables();
    e.reopen();
    EXPECT_EQ(e.tables(), stored);
}

}  // namespace
}  // namespace vor::db::sql
