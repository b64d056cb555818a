#include "algorithm/parser.h"

#include <gtest/gtest.h>

#include <cstring>
#include <thread>

#include "tree_text.h"

namespace vor::algorithm::cfg_parser {
namespace {

i64 fault_of(const std::string& text) {
    return eval_err.pos - text.data();
}

// Every grammar here calls its root "top".
std::unique_ptr<const cst> grammar_of(const std::string& rules) {
    return compile(("start = top; " + rules).c_str());
}

TEST(parser, notation) {
    const struct {
        const char* rules;
        const char* text;
        const char* tree;
        i64 farthest;
    } cases[] = {
        // literals, sets, ranges, any and no character
        {"top = 'ab', \"'\";", "ab'", "top['ab' ''']", 0},
        {"top = `+-`, 'a'~'c', .;", "-b\xc3\xa9!", "top['-' 'b' '\xc3\xa9']", 0},
        {"top = 0x80~0x3134f;", "\xe4\xb8\xad", "top['\xe4\xb8\xad']", 0},
        {"top = 0xe4~0xe4, .;", "\xe4\xb8", "top['\xe4' '\xb8']", 0},  // a truncated character
        {"top = !'ab', .;", "aab", "top['a' 'a']", 0},
        {"top = !'ab';", "ab", "none", 0},
        // choice: the first that matches, without backtracking
        {"top = ('a' | 'ab'), 'c';", "abc", "none", 1},
        {"top = 'a', ('b' |), 'c';", "ac", "top['a' 'c']", 1},
        {"top = 'ax' | 'ay' | b; b = 'a', 'z';", "az", "top[b['a' 'z']]", 0},
        // repetitions are greedy; an empty match ends them
        {"top = {'a'}, 'a';", "aaa", "none", 3},
        {"top = ['x', 'y'], {'x', 'z'}, 'x';", "xzxzx", "top['x' 'z' 'x' 'z' 'x']", 5},
        {"top = <['a', 'b']>, 'c';", "c", "top['c']", 0},
        {"top = 2{'a', 'b'}2, 'a';", "ababab", "top['a' 'b' 'a' 'b' 'a']", 0},
        {"top = 2{'a', 'b'}2;", "abb", "none", 2},
        // nodes: for rules, but not for groups or repeated characters
        {"top = a, [b], c; a = ['x']; b = 'b'; c = {b};", "bbb", "top[a[] b['b'] c[b['b'] b['b']]]",
         3},
        {"top = word, {(',', word)}; word = <letter | '_'>; letter = 'a'~'z';", "a_b,c",
         "top[word'a_b' ',' word'c']", 5},
        {"top = '\"', {plain | '\\', .}, '\"'; plain = 0x23~0x5b | 0x5d~0x7e;", "\"ab\\\"c\"",
         "top['\"' '\\' '\"' '\"']", 6},
        // looking past blanks, even comments, for an optional part
        {"top = 'a', {igs, ',', 'a'}, igs; igs = {' ' | note}; note = '#';", "a #,a #",
         "top['a' igs[note['#']] ',' 'a' igs[note['#']]]", 7},
        {"top = 'a', [igs, 'b'], igs, 'c'; igs = {' '};", "a  d", "none", 3},
        // levels of operators
        {"top = sum, {igs, '=', igs, sum}; sum = term, {igs, '+', igs, term};"
         "term = one, {igs, '*', igs, one}; one = 'x'; igs = {' '};",
         "x +x= x ",
         "top[sum[term[one['x']] ~1 '+' ~0 term[one['x']]] ~0 '=' ~1 sum[term[one['x']]]]", 8},
    };
    syntax_tree tree;
    for (const auto& c : cases) {
        SCOPED_TRACE(std::string(c.rules) + "  <-  " + c.text);
        const auto grammar = grammar_of(c.rules);
        const std::string text = c.text;
        EXPECT_EQ(tree_text(*grammar, eval(*grammar, text.data(), text.size(), tree)), c.tree);
        if (c.farthest) {
            EXPECT_EQ(fault_of(text), c.farthest);
        }
    }
}

TEST(parser, broken_grammars_are_refused_at_their_fault) {
    const struct {
        const char* text;
        i64 fault;
    } cases[] = {{"a = 'x'", 7}, {"a = 'x;", 4}, {"a = ('x';", 8}, {"a = 2{'x'}3;", 9}, {"", 0}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.text);
        err_info err;
        EXPECT_EQ(parse_psg_syntax(c.text, std::strlen(c.text), err), nullptr);
        EXPECT_EQ(err.code, err_info::bad_grammar);
        EXPECT_EQ(err.pos - c.text, c.fault);
    }
    EXPECT_EXIT(compile("a = b;"), testing::ExitedWithCode(1), "");
}

TEST(parser, past_the_step_limit_there_is_no_tree) {
    // An option that ran out of steps must not count as absent.
    const auto grammar = grammar_of("top = 'a', [igs, 'b', 'b', 'b', 'b']; igs = {' '};");
    const std::string text = "a bbbb";
    syntax_tree tree;
    ASSERT_NE(eval(*grammar, text.data(), text.size(), tree), nullptr);
    const u64 needed = eval_err.steps;
    for (u64 limit = 0; limit < needed; ++limit) {
        err_info::max_loop_times = limit;
        EXPECT_EQ(eval(*grammar, text.data(), text.size(), tree), nullptr) << limit;
        EXPECT_EQ(eval_err.code, err_info::too_many_steps);
    }
    err_info::max_loop_times = ~u64{0};
    EXPECT_NE(eval(*grammar, text.data(), text.size(), tree), nullptr);
}

TEST(parser, every_thread_sees_its_own_failure) {
    const auto grammar = grammar_of("top = {'a', 'b'}, 'c';");
    const auto parse = [&](u64 pairs) {
        std::string text;
        for (u64 i = 0; i < pairs; ++i) text += "ab";
        syntax_tree tree;
        for (int i = 0; i < 2000; ++i) {
            if (eval(*grammar, text.data(), text.size(), tree)) return false;
            if (fault_of(text) != i64(text.size())) return false;
        }
        return true;
    };
    bool other = false;
    std::thread second([&] { other = parse(7); });
    EXPECT_TRUE(parse(3));
    second.join();
    EXPECT_TRUE(other);
}

}  // namespace
}  // namespace vor::algorithm::cfg_parser
