#include "adt/tools/list.h"

#include <gtest/gtest.h>

#include <string>

#include "text.h"

using vor::adt::list_v0;
using vor::adt::list_v1;
using vor::adt::string::xstring;

namespace {

// The elements from front to back. The backward links must agree.
template <class L>
std::string read(const L& l) {
    std::string all;
    const typename L::node* before = nullptr;
    for (auto* n = l.head; n; before = n, n = n->next) {
        EXPECT_EQ(n->prev, before);
        all += n->value.data;
    }
    EXPECT_EQ(l.tail, before);
    return all;
}

}  // namespace

TEST(list, grows_and_shrinks_at_both_ends_and_within) {
    list_v1<xstring> l;
    l.push_back("c");
    l.push_front("a");
    l.push_back("d");
    l.insert_before(l.head->next, "b");
    EXPECT_EQ(read(l), "abcd");
    EXPECT_EQ(l.count, 4u);
    l.pop_front();
    EXPECT_EQ(read(l), "bcd");
    l.clear();
    EXPECT_EQ(read(l), "");
    EXPECT_EQ(l.count, 0u);
    l.push_back("e");
    EXPECT_EQ(read(l), "e");
    l.pop_front();
    EXPECT_EQ(read(l), "");
}

TEST(list, the_bare_form_has_no_count) {
    list_v0<xstring> l;
    l.push_back("a");
    l.push_back("b");
    EXPECT_EQ(read(l), "ab");
    EXPECT_EQ(sizeof l, 2 * sizeof(void*));
}
