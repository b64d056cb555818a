#include "disk_adt/tools/whole_trees.h"

#include <filesystem>

#include "db/types.h"
#include "disk_adt/tree_check.h"

namespace vor::disk_adt {
namespace {

template <class E>
adt::vector<E> entries(std::initializer_list<std::pair<u64, i32>> list) {
    adt::vector<E> out;
    for (const auto& [row, value] : list) {
        E e;
        e.row_id = row;
        e.value = value;
        out.push_back(e);
    }
    return out;
}

template <class E>
std::string show(const E& list) {
    std::string out;
    for (const auto& e : list)
        out += std::to_string(e.row_id) + ":" + std::to_string(e.value) + " ";
    return out;
}

// An import with two entries that are equal in the tree's order is refused; the old entries stay.
template <class E, bool sized>
void import_some(const char* in_order, const char* refused_by) {
    tree_files files;
    avl_t<E, sized> tree(files.open(avl_t<E, sized>::rec_len), 20);
    const auto content = [&] {
        tree_check<E, sized> check(tree);
        EXPECT_TRUE(check.is_sound());
        return show(check.entries);
    };
    ASSERT_TRUE(tree.insert(entries<E>({{9, 9}})[0]));
    EXPECT_TRUE(tree.mtr_import({}));
    EXPECT_EQ(content(), "9:9 ");
    EXPECT_TRUE(tree.mtr_import(entries<E>({{7, 1}, {2, 5}, {3, 2}})));
    EXPECT_EQ(content(), in_order);

    const std::pair<const char*, adt::vector<E>> repeats[] = {
        {"row", entries<E>({{1, 1}, {2, 2}, {1, 3}})},
        {"value", entries<E>({{1, 1}, {2, 2}, {3, 1}})},
        {"both", entries<E>({{1, 1}, {2, 2}, {1, 1}})},
    };
    for (const auto& [repeated, list] : repeats) {
        SCOPED_TRACE(repeated);
        const std::string before = content();
        const bool refused = std::string(refused_by).find(repeated) != std::string::npos;
        EXPECT_EQ(tree.mtr_import(list), !refused);
        EXPECT_EQ(content() == before, refused);
    }
}

TEST(whole_trees, replace_the_content_of_any_kind) {
    import_some<db::field_sv<i32>, true>("2:5 3:2 7:1 ", "row both");
    import_some<db::mem::idx_sv<i32>, false>("7:1 3:2 2:5 ", "value both");
    import_some<db::mem::idx_rsv<i32>, false>("7:1 3:2 2:5 ", "both");
}

TEST(whole_trees, go_through_an_entry_file) {
    using tree_t = avl_t<db::field_sv<i32>, true>;
    tree_files files;
    tree_t tree(files.open(tree_t::rec_len), 20);
    for (u64 row = 1; row <= 6; ++row) ASSERT_TRUE(tree.insert({row, static_cast<i32>(-row)}));
    for (u64 row : {2, 5}) ASSERT_TRUE(tree.erase({row, 0}));
    const adt::string::xstring path = files.dir / "entries";
    std::FILE* file = std::fopen(path.data, "wb");
    EXPECT_TRUE(tree.dump(file));
    std::fwrite("piece", 5, 1, file);
    std::fclose(file);
    EXPECT_EQ(std::filesystem::file_size(path.data), 4 * 16u + 5);  // freed records are left out

    ASSERT_TRUE(tree.clear());
    EXPECT_FALSE(tree.import_from_disk(files.dir / "missing"));
    EXPECT_TRUE(tree.import_from_disk(path));
    adt::vector<db::field_sv<i32>> rows;
    tree.range(0, ~u64{0}, rows);
    EXPECT_EQ(show(rows), "1:-1 3:-3 4:-4 6:-6 ");
    tree.range(1, 2, rows);
    EXPECT_EQ(show(rows), "3:-3 4:-4 ");
    for (const auto& [from, to] : {std::pair(4, 9), std::pair(2, 1)}) tree.range(from, to, rows);
    EXPECT_EQ(show(rows), "3:-3 4:-4 ");
}

}  // namespace
}  // namespace vor::disk_adt
