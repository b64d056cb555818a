#include "util/load_settings.h"

#include <gtest/gtest.h>

#include <fstream>

#include "printed.h"
#include "temp_dir.h"
#include "util/settings.h"

using namespace vor;

namespace {

void load(const char* text) {
    algorithm::toml reader;
    const algorithm::toml::table* root = reader.parse(text);
    ASSERT_TRUE(root);
    util::load_engine_settings(*root);
}

TEST(load_settings, counts) {
    const struct {
        const char* text;
        u32 write_cache, sort, csv;
    } cases[] = {
        {"[log]", 8192, 65536, 33554432},
        {"[cache]\nwrite_cache_count = 100", 0, 65536, 33554432},
        {"[cache]\nwrite_cache_count = 100\nenable_write_cache = true", 100, 65536, 33554432},
        {"[big_csv]\nexternal_sort_count = 1\ncsv_read_once_size = 2", 8192, 1, 2},
        // No part of a file or a sort can be empty, even if only the low 32 bits are 0.
        {"[big_csv]\nexternal_sort_count = 4294967296\ncsv_read_once_size = -1", 8192, 65536,
         33554432},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.text);
        util::write_cache_count = 8192;
        util::external_sort_count = 65536;
        util::csv_once_size = 33554432;
        load(c.text);
        EXPECT_EQ(util::write_cache_count, c.write_cache);
        EXPECT_EQ(util::external_sort_count, c.sort);
        EXPECT_EQ(util::csv_once_size, c.csv);
    }
}

TEST(load_settings, a_file_that_cannot_be_read_is_named) {
    const temp_dir dir;
    const std::string path = dir.path + "/a.toml", below = path + "/b";
    std::ofstream(path) << "[log\n";
    algorithm::toml reader;
    const auto said = [&](const std::string& file) {
        return printed_by([&] { EXPECT_FALSE(util::read_toml_file(file.c_str(), reader)); });
    };
    EXPECT_EQ(said(path), "error at position: 4\n" + path +
                              " has an error there: the whole file is ignored.\n");
    EXPECT_EQ(said(below), below + ": Not a directory.\n");
    EXPECT_EQ(said(dir.path + "/none"), "");
}

TEST(load_settings, a_value_of_another_type_is_named_and_the_default_counts) {
    const temp_dir dir;
    const std::string path = dir.path + "/a.toml";
    std::ofstream(path) << "log = 1\n[big_csv]\nexternal_sort_count = \"5\"\n[cache]\n"
                           "auto_cache = 1\nauto_cache_ratio = true\ncache_table = {}\n";
    std::string expected;
    for (const char* said : {"cache_table is ignored, it must be a list.\n",
                             "auto_cache is ignored, it must be true or false.\n",
                             "auto_cache_ratio is ignored, it must be a number.\n",
                             "external_sort_count is ignored, it must be an integer.\n",
                             "log is ignored, it must be a table.\n"})
        expected += path + ": " + said;
    const auto load = [&] {
        algorithm::toml reader;
        util::load_engine_settings(*util::read_toml_file(path.c_str(), reader));
    };
    util::external_sort_count = 65536;
    EXPECT_EQ(printed_by(load), expected);
    EXPECT_EQ(util::external_sort_count, 65536u);
    EXPECT_TRUE(util::auto_cache);
}

TEST(load_settings, byte_order_mark_is_skipped) {
    const temp_dir dir;
    const adt::string::xstring path = dir / "marked.toml";
    std::ofstream(path.data) << "\xef\xbb\xbf[log]\nlog_level = 1";
    algorithm::toml reader;
    EXPECT_TRUE(util::read_toml_file(path.data, reader));
}

TEST(load_settings, first_level_of_a_table_holds) {
    load(
        "[cache]\ncache_table = [{name = \"t\", cache_level = 3}, {name = \"t\", cache_level = "
        "4}]");
    const auto level = util::cache_table.find("t");
    ASSERT_TRUE(level);
    EXPECT_EQ(level->value.second, 3);
}

}  // namespace
