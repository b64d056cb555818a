#include "adt/avl.h"

#include <gtest/gtest.h>

#include <map>
#include <random>
#include <string>

#include "text.h"

using namespace vor::adt;
using tree::bst::avl_t;
using tree::bst::links;
using vor::adt::string::xstring;

namespace {

// Height of the subtree. Fails when a link, a balance or a size is wrong.
template <class E, bool S>
int check_subtree(links* n, links* parent) {
    if (!n) return 0;
    EXPECT_EQ(n->parent, parent);
    const int left = check_subtree<E, S>(n->left, n), right = check_subtree<E, S>(n->right, n);
    EXPECT_EQ(n->balance, left - right);
    EXPECT_LE(std::abs(left - right), 1);
    if constexpr (S) {
        const auto size = [](links* c) {
            return c ? static_cast<tree::bst::sized_links*>(c)->size : 0;
        };
        EXPECT_EQ(size(n), 1 + size(n->left) + size(n->right));
    }
    return 1 + std::max(left, right);
}

template <class E, bool S>
void check(const avl_t<E, S>& t, u64 elements) {
    check_subtree<E, S>(t.root, nullptr);
    u64 n = 0;
    for (auto it = t.begin(), next = it; it; it = next, ++n) {
        next = t.next(it);
        ASSERT_TRUE(!next || key_less(it->value, next->value));
    }
    ASSERT_EQ(n, elements);
}

// (left value right); a balance other than 0 adds its sign to the value.
std::string shape(links* n) {
    if (!n) return "";
    std::string s = std::to_string(static_cast<avl_t<int, false>::ptr>(n)->value);
    if (n->balance) s += n->balance > 0 ? "+" : "-";
    if (!n->left && !n->right) return s;
    return "(" + shape(n->left) + " " + s + " " + shape(n->right) + ")";
}

template <class E, class Make>
void compare_with_model(Make make) {
    std::mt19937 draw(7);
    avl_t<E, false> t;
    std::map<u32, typename avl_t<E, false>::ptr> model;
    for (int step = 0; step < 6000; ++step) {
        const u32 range = step < 3000 ? 400 : 60;  // later steps erase more than they insert
        const u32 k = draw() % 400;
        const E key = make(k);
        const auto known = model.find(k);
        ASSERT_EQ(t.find(key), known == model.end() ? nullptr : known->second);
        if (k < range && draw() % 2) {
            ASSERT_EQ(t.insert(key), known == model.end());
            model[k] = t.find(key);
        } else if (known != model.end() && draw() % 2) {
            ASSERT_TRUE(t.erase_ptr(known->second));
            model.erase(known);
        } else {
            ASSERT_EQ(t.erase(key), model.erase(k) == 1);
        }
        if (step % 16 == 0) check(t, model.size());
        for (auto& [number, node] : model) ASSERT_EQ(order<E>::cmp(node->value, make(number)), 0);
    }
    EXPECT_EQ(t.count, 0u) << "only map and set count";
}

// Texts that are prefixes of each other, the empty one and bytes above 0x7F.
xstring text_of(u32 k) {
    xstring s;
    for (; k; k /= 3) s = s + "\x80z\x01"[k % 3];
    return s;
}

struct entry {
    u64 id;
    double value;
};

}  // namespace

template <>
struct vor::adt::order<entry> {
    static i64 cmp(const entry& a, const entry& b) { return order<u64>::cmp(a.id, b.id); }
};

TEST(avl, numbers_against_a_model) {
    compare_with_model<u64>([](u32 k) { return u64{k} << 55; });
}

TEST(avl, texts_against_a_model) {
    compare_with_model<xstring>(text_of);
}

TEST(avl, sizes_are_exact_after_every_insertion) {
    std::mt19937 draw(3);
    avl_t<entry, true> t;
    u64 held = 0;
    for (int step = 0; step < 1500; ++step) {
        held += t.insert({draw() % 1000, 0.5});
        check(t, held);
    }
    EXPECT_FALSE(t.insert({t.begin()->value.id, 7}));
    EXPECT_EQ(t.begin()->value.value, 0.5);
}

TEST(avl, shapes) {
    struct {
        std::initializer_list<int> keys;
        int erased;
        const char* shape;
    } cases[] = {
        {{5, 2, 6, 1, 4, 3}, 0, "((1 2 3) 4 ( 5- 6))"},
        {{5, 2, 6, 1, 3, 4}, 0, "((1 2+ ) 3 (4 5 6))"},
        {{4, 2, 5, 1, 3}, 5, "(1 2- (3 4+ ))"},
        {{5, 2, 8, 1, 4, 9, 3}, 5, "((1 2 3) 4 ( 8- 9))"},
        {{11, 4, 9, 15, 10, 16, 24, 27, 5, 29, 18, 21},
         10,
         "(((4 5 9) 11+ 15) 16 (( 18- 21) 24 ( 27- 29)))"},
    };
    for (auto& c : cases) {
        avl_t<int, false> t;
        for (int k : c.keys) t.insert(k);
        EXPECT_EQ(t.erase(c.erased), c.erased != 0);
        EXPECT_EQ(shape(t.root), c.shape);
    }
}
