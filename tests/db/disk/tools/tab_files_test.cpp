#include <gtest/gtest.h>

#include <fstream>

#include "db/disk/tables.h"
#include "temp_dir.h"

namespace vor::db::disk {
namespace {

class tab_files : public testing::Test {
protected:
    tab_files() : base(dir / "qdb") {
        one = make_table(base, "one", "a u16");
        two = make_table(base, "two", "n i32! s string04");
        for (const char* row : {"1 x", "2 y", "3 z"}) insert(*two, row);
        two->del(ids({2}));
        insert(*one, "8");
    }

    template <class T>
    xstring file(const char* name, const std::vector<T>& records) {
        const xstring path = dir / name;
        std::ofstream(path.data, std::ios::binary)
            .write(reinterpret_cast<const char*>(records.data()), records.size() * sizeof(T));
        return path;
    }
    std::string read(const xstring& path) {
        std::stringstream bytes;
        bytes << std::ifstream(path.data, std::ios::binary).rdbuf();
        return bytes.str();
    }

    // What a call prints and returns.
    std::string told(auto call) {
        testing::internal::CaptureStdout();
        const bool done = call();
        return testing::internal::GetCapturedStdout() + (done ? "done" : "refused");
    }

    temp_dir dir;
    db base;
    tab* one;
    tab* two;
};

using texts = std::vector<fs_str<4>>;
const std::string before = "1:1,x 3:3,z";

TEST_F(tab_files, writes_csv) {
    const xstring path = dir / "a.csv";
    EXPECT_TRUE(two->save_as_csv(path, ";", false));
    EXPECT_EQ(read(path), "n;s\n1;x\n3;z");
    EXPECT_NE(told([&] { return two->save_as_csvs(path, ",", false); }), "done");
    EXPECT_TRUE(two->save_as_csvs(path, ",", true));
    EXPECT_EQ(read(path), "n,s\n1,78\n3,7a");
    // Nothing is left of the old content.
    EXPECT_TRUE(two->truncate());
    EXPECT_TRUE(two->save_as_csv(path, ",", true));
    EXPECT_EQ(read(path), "");
}

TEST_F(tab_files, imports_csv_texts) {
    const std::string old = before, one_row = "\nrows imported before line 3: 1\nrefused";
    const std::string repeated =
        "the field named n of two already contains 1: columns declared without (true) are "
        "unique.\n";
    const struct {
        const char* text;
        std::string told;
        std::string left;
    } cases[] = {
        {"", "done", old},
        {"s;n\n\nb;4\nc;5", "done", old + " 4:4,b 5:5,c"},
        {"n;s\n4;b\n1;c\n6;d", repeated + "import csv(str) failed at the 2 line: 1..." + one_row,
         old + " 4:4,b"},
        {"n;s\n4;b\n5\n6;d", "there is invalid data in line: 2" + one_row, old + " 4:4,b"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.text);
        EXPECT_EQ(told([&] { return two->import_csv_from_str(c.text, ";"); }), c.told);
        EXPECT_EQ(show(*two), c.left);
        EXPECT_TRUE(two->undo_insert(two->rows() - 2));
    }
    EXPECT_EQ(told([&] { return two->import_csvs_from_str("n,s\n4,62\n1,63", ","); }),
              repeated + "import csvs(str) failed at the 2 line: 1..." + one_row);
    EXPECT_EQ(show(*two), old + " 4:4,b");
}

TEST_F(tab_files, loads_value_files) {
    const xstring n = file<i32>("n", {30, 10, 20});
    const xstring s = file("s", texts{{"a", 1}, {"", 0}, {"abc", 3}});
    const struct {
        const char* names;
        std::vector<xstring> paths;
        std::string told;
        const char* left;
    } cases[] = {
        {"n",
         {n},
         "the field named s is missing: all columns must be named.\nrefused",
         before.data()},
        {"n s", {n}, "refused", before.data()},
        {"n x", {n, s}, "not exists field named x\nrefused", before.data()},
        {"n n", {n, n}, "the field named n appears twice.\nrefused", before.data()},
        {"s n", {s, dir / "none"}, "the column named n insert failed.\nrefused", before.data()},
        {"s n",
         {s, file<i32>("twice", {5, 6, 5})},
         "the field named n of two already contains 5: columns declared without (true) are "
         "unique.\n"
         "the column named n insert failed.\nrefused",
         before.data()},
        {"s n",
         {s, file<i32>("short", {5, 6})},
         "load column named n failed(with different row after insert)!\nrefused",
         before.data()},
        {"n s", {file<i32>("no", {}), file("no", texts{})}, "done", before.data()},
        {"s n", {s, n}, "done", "1:30,a 2:10, 3:20,abc"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.names);
        adt::vector<xstring> paths;
        for (const xstring& path : c.paths) paths.push_back(path);
        EXPECT_EQ(told([&] { return two->load_bins(words(c.names), paths); }), c.told);
        EXPECT_EQ(show(*two), c.left);
        EXPECT_EQ(faults(*two), "");
    }
    EXPECT_TRUE(insert(*two, "4 d"));
    EXPECT_EQ(two->now_id(), 4u);
}

TEST_F(tab_files, imports_the_values_of_a_column) {
    const auto values = [](std::initializer_list<i32> list) {
        adt::vector<val> out;
        for (const i32 n : list) out.push_back(val(n));
        return out;
    };
    // If the table has other columns, its rows stay, and each needs a value.
    EXPECT_FALSE(two->import_from(values({5}), "n"));
    EXPECT_FALSE(two->import_from(values({5, 6, 7}), "n"));
    EXPECT_FALSE(two->import_from(values({5, 5}), "n"));
    EXPECT_FALSE(two->import_from(values({5, 6}), "x"));
    EXPECT_EQ(show(*two), before);
    EXPECT_TRUE(two->import_from(values({5, 6}), "n"));
    EXPECT_TRUE(two->import_from(file("s", texts{{"a", 1}, {"b", 1}}), "s"));
    EXPECT_TRUE(insert(*two, "7 c"));
    EXPECT_EQ(show(*two), "1:5,a 3:6,b 4:7,c");
    EXPECT_EQ(faults(*two), "");

    // A table's only column can get different rows.
    EXPECT_FALSE(one->import_from(values({1, 65536}), "a"));
    EXPECT_FALSE(one->import_from(dir / "none", "a"));
    EXPECT_TRUE(one->import_from(values({}), "a"));
    EXPECT_EQ(show(*one), "1:8");
    EXPECT_TRUE(one->import_from(values({1, 65535}), "a"));
    EXPECT_EQ(show(*one), "1:1 2:65535");
}

TEST_F(tab_files, imports_entries) {
    const auto import = [&](tab& table, const char* column, const auto& entries) {
        std::FILE* stream = std::fopen(file("entries", entries).data, "rb");
        const bool done = table.import_from(stream, column);
        std::fclose(stream);
        return done;
    };
    using entries = std::vector<field_sv<i32>>;
    EXPECT_FALSE(import(*two, "n", entries{{1, 5}, {2, 6}}));
    EXPECT_FALSE(import(*two, "n", entries{{3, 5}, {3, 6}}));
    EXPECT_TRUE(import(*two, "n", entries{{3, 5}, {1, 6}}));
    EXPECT_EQ(show(*two), "1:6,x 3:5,z");
    EXPECT_EQ(faults(*two), "");

    using shorts = std::vector<field_sv<u16>>;
    for (const u64 id : {u64{0}, ~u64{0}}) EXPECT_FALSE(import(*one, "a", shorts{{id, 5}}));
    EXPECT_FALSE(import(*one, "a", shorts{{9, 5}, {9, 6}}));
    EXPECT_TRUE(import(*one, "a", shorts{{9, 5}, {4, 6}}));
    EXPECT_TRUE(insert(*one, "1"));
    EXPECT_EQ(show(*one), "4:6 9:5 10:1");
}

}  // namespace
}  // namespace vor::db::disk
