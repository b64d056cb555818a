// Time to parse some statements, best of many runs.

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <string>

#include "db/sql/rules.h"

using namespace vor::algorithm;

namespace {

double best_time(const std::string& text, cfg_parser::syntax_tree& tree) {
    using clock = std::chrono::steady_clock;
    const int times = text.size() > 1000 ? 10 : 5000;
    double best = 1e9;
    for (int run = 0; run < 50; ++run) {
        const auto begin = clock::now();
        for (int i = 0; i < times; ++i) {
            cfg_parser::eval(vor::db::sql::sql_grammar(), text.data(), text.size(), tree);
        }
        best = std::min(best, std::chrono::duration<double>(clock::now() - begin).count() / times);
    }
    return best;
}

}  // namespace

int main() {
    std::string rows = "insert into t (a, b, c) values ";
    for (int i = 0; i < 1000; ++i) rows += "(" + std::to_string(i) + ", 17, 4711), ";

    const struct {
        const char* name;
        std::string text;
    } cases[] = {
        {"point select", "select a, b from t where id == 4711"},
        {"select, 3 conditions",
         "select a, b from t where a == 1 && b >= 20 && c in (1, 2, 3) order by a asc"},
        {"insert, 1 row", "insert into t (a, b, c) values (1, 17, 4711)"},
        {"insert, 1000 rows", rows + "(1, 2, 3)"},
    };
    cfg_parser::syntax_tree tree;
    for (const auto& c : cases) {
        const double seconds = best_time(c.text, tree);
        std::printf("%-22s %8.2f us %6lu nodes\n", c.name, seconds * 1e6, tree.count());
    }
}
