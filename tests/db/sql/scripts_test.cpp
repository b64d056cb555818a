// Runs the scripts in scripts/, each in an empty database. A line of a script is one of
//
//   statement => answer      the answer as engine.h writes it
//   file a.csv: text         makes a file; ⏎ stands for a line feed
//   show a.csv => text       what a file holds
//   # comment

#include <fstream>
#include <sstream>

#include "engine.h"

namespace vor::db::sql {
namespace {

const std::filesystem::path scripts = std::filesystem::absolute("db/sql/scripts");

std::string trim(const std::string& s) {
    const size_t from = s.find_first_not_of(' ');
    return from == std::string::npos ? "" : s.substr(from, s.find_last_not_of(' ') + 1 - from);
}

std::string read(const std::string& path) {
    std::stringstream text;
    text << std::ifstream(path).rdbuf();
    return text.str();
}

class script : public testing::TestWithParam<std::string> {};

TEST_P(script, answers_as_written) {
    std::istringstream lines(read((scripts / (GetParam() + ".txt")).string()));
    engine e;
    std::string line;
    for (u64 number = 1; std::getline(lines, line); ++number) {
        if (line.empty() || line[0] == '#') continue;
        SCOPED_TRACE(GetParam() + ".txt:" + std::to_string(number) + ": " + line);
        if (line.rfind("file ", 0) == 0) {
            engine::make_file(line);
            continue;
        }
        const size_t arrow = line.rfind("=>");
        ASSERT_NE(arrow, std::string::npos);
        const std::string statement = trim(line.substr(0, arrow));
        const std::string answer = trim(line.substr(arrow + 2));
        if (statement.rfind("show ", 0) == 0 && statement != "show tables") {
            EXPECT_EQ(replace(read(statement.substr(5)), "\n", "⏎"), answer);
            continue;
        }
        const std::string before = e.tables();
        const std::string got = e.run(statement);
        EXPECT_EQ(got, answer);
        // Scripts and imports keep what they did before they were stopped.
        const bool stepwise = statement.rfind("exec", 0) == 0 || statement.rfind("import", 0) == 0;
        if (got.rfind("refused", 0) == 0 && !stepwise) {
            EXPECT_EQ(e.tables(), before);
        }
    }
    EXPECT_EQ(e.faults(), "");
    const std::string stored = e.tables();
    e.reopen();
    EXPECT_EQ(e.tables(), stored);
}

std::vector<std::string> all_scripts() {
    std::vector<std::string> names;
    for (const auto& entry : std::filesystem::directory_iterator(scripts))
        names.push_back(entry.path().stem().string());
    std::sort(names.begin(), names.end());
    return names;
}

INSTANTIATE_TEST_SUITE_P(sql, script, testing::ValuesIn(all_scripts()),
                         [](const auto& info) { return info.param; });

}  // namespace
}  // namespace vor::db::sql
