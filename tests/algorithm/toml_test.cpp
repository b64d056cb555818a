#include "algorithm/toml.h"

#include <gtest/gtest.h>

#include <string>

#include "text.h"

namespace vor::algorithm {
namespace {

using adt::string::xstring;

TEST(toml, a_whole_configuration) {
    const xstring text(
        "# server\r\n"
        "[server]\r\n"
        "port = 70_000 # 4464\r\n"
        "\n"
        "[ users ]\n"
        "users_list = [\n"
        "    {name = \"b\\u00e9a\", password = 'a\\b#'}, # first\n"
        "    { \"name\" = \"ch\\\"en\" , password = \"\\U0001F600\\t\" },\n"
        "]\n"
        "[cache]\n"
        "\tauto_cache = false\n"
        "'auto cache' = true\n"
        "ratio = -1.5e-1\nwhole = 1\nhex = 0xF_f\nempty = []\nlow = -9223372036854775808\n"
        "nested = [[1, 2.5], [{}, \"x\"]]");
    toml reader;
    const toml::table* root = reader.parse(text);
    ASSERT_TRUE(root);

    EXPECT_EQ(root->sub("server").get("port", u16{5}), 4464);
    EXPECT_EQ(root->sub("server").get("port", i64{5}), 70000);
    const auto& users = root->sub("users").list("users_list").values();
    ASSERT_EQ(users.size, 2u);
    EXPECT_EQ(users[0]->sub().get("name", xstring()), xstring("b\xc3\xa9"
                                                              "a"));
    EXPECT_EQ(users[0]->sub().get("password", xstring()), xstring("a\\b#"));
    EXPECT_EQ(users[1]->sub().get("name", xstring()), xstring("ch\"en"));
    EXPECT_EQ(users[1]->sub().get("password", xstring()), xstring("\xf0\x9f\x98\x80\t"));

    const toml::table& cache = root->sub("cache");
    EXPECT_FALSE(cache.get("auto_cache", true));
    EXPECT_TRUE(cache.get("auto cache", false));
    EXPECT_DOUBLE_EQ(cache.get("ratio", 0.0), -0.15);
    EXPECT_FLOAT_EQ(cache.get("whole", 0.5f), 1.0f);
    EXPECT_EQ(cache.get("hex", 0), 255);
    EXPECT_EQ(cache.get("low", i64{0}), INT64_MIN);
    EXPECT_EQ(cache.list("empty").values().size, 0u);
    EXPECT_EQ(cache.list("nested").values()[1]->as_list->values().size, 2u);

    // Absent, or of another kind.
    EXPECT_EQ(cache.get("ratio", 7), 7);
    EXPECT_EQ(cache.get("auto_cache", 7), 7);
    EXPECT_EQ(root->sub("log").get("log_level", u8{2}), 2);
    EXPECT_EQ(root->sub("users").sub("users_list").get("name", xstring("none")), xstring("none"));
    EXPECT_FALSE(root->has_key("port"));
}

TEST(toml, broken_texts_are_refused_with_the_position) {
    const struct {
        const char* text;
        int position;
    } cases[] = {
        {"a = ", 4},
        {"a 1", 2},
        {"a = 1 2", 6},
        {"[a", 2},
        {"[[a]]", 1},
        {"a.b = 1", 1},
        {"a = \"x", 6},
        {"a = \"\\q\"", 6},
        {"a = [1, 2", 9},
        {"a = {b = 1,}", 11},
        {"a = 2020-01-01", 8},
        {"a = 1\rb = 2", 6},
        {"a = 1\na = 2", 6},
        {"[a]\n[b]\n[a]", 9},
        {"a = {b = 1, b = 2}", 12},
        {"a = 9223372036854775808", 4},
        {"a = [1e999]", 5},
        {"a = \"\\ud800\"", 4},
        {"a = \"\\U00110000\"", 4},
        {"a = \"\xff\n", 6},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.text);
        toml reader;
        testing::internal::CaptureStdout();
        EXPECT_EQ(reader.parse(xstring(c.text)), nullptr);
        EXPECT_EQ(testing::internal::GetCapturedStdout(),
                  "error at position: " + std::to_string(c.position) + "\n");
    }
}

TEST(toml, an_empty_text_is_an_empty_table) {
    toml reader;
    EXPECT_TRUE(reader.parse(xstring()));
    EXPECT_TRUE(reader.parse(xstring("\n # nothing")));
}

}  // namespace
}  // namespace vor::algorithm
