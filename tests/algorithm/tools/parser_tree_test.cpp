#include "algorithm/tools/parser_tree.h"

#include <gtest/gtest.h>

namespace vor::algorithm::cfg_parser {
namespace {

// list[ '(' word ',' list[ '(' word ')' ] ')' ]
TEST(parser_tree, finds_nodes_by_type_and_by_place) {
    const auto grammar = compile(
        "start = list; list = '(', part, {',', part}, ')'; part = list | word; word = <'a'~'z'>;");
    const u16 list = ast_cnt + 1, part = ast_cnt + 2, word = ast_cnt + 3;
    const std::string text = "(ab,(c),d)";
    syntax_tree memory;
    const ast_v2* const tree = eval(*grammar, text.data(), text.size(), memory);
    ASSERT_TRUE(tree);

    const auto texts = [](const adt::vector<const ast_v2*>& nodes) {
        std::string out;
        for (const ast_v2* n : nodes) out += std::string(n->start, n->length) + ' ';
        return out;
    };
    adt::vector<const ast_v2*> all, below, top;
    extract_identifier(list, tree, all);
    EXPECT_EQ(texts(all), "(ab,(c),d) (c) ");
    extract_identifier_first(list, tree, below);
    EXPECT_EQ(texts(below), "(c) ");
    EXPECT_TRUE(exists_identifier(word, tree));
    EXPECT_FALSE(exists_identifier(ast_cnt, tree));

    adt::set<u16> parts;
    parts.insert(part);
    ast_v2::tokenize_util(tree, top, parts);
    EXPECT_EQ(texts(top), "ab (c) d ");
    const i64 covering[] = {-1, 0, 0, -1, 1, 1, 1, -1, 2, -1, -1};
    for (u64 i = 0; i <= text.size(); ++i)
        EXPECT_EQ(ast_v2::bsearch_idx(top.data, 0, 2, text.data(), i), covering[i]) << i;

    adt::vector<const ast_v2*> path;
    EXPECT_EQ(ast_v2::type_of_idx(tree, 5, text.data(), parts, path), part);
    EXPECT_EQ(texts(path), "(ab,(c),d) (c) (c) c c ");

    // The word c, by way of its parents.
    std::string way;
    const adt::vector<ast_offset> offsets = tree->as_offset_tree(text.data(), ~u64{0});
    u64 at = 0;
    while (offsets[at].type != word || offsets[at].start != 5) ++at;
    for (; at != ~u64{0}; at = offsets[at].parent)
        way += text.substr(offsets[at].start, offsets[at].length) + ' ';
    EXPECT_EQ(way, "c c (c) (c) (ab,(c),d) ");
}

}  // namespace
}  // namespace vor::algorithm::cfg_parser
