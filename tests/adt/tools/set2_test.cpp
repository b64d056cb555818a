#include "adt/tools/set2.h"

#include <gtest/gtest.h>

#include "text.h"

using vor::adt::set2;
using vor::adt::string::xstring_view;

namespace {

// id and text of every entry in the order of an index.
template <class Index>
std::string entries(const Index& index) {
    std::string all;
    for (auto* n = index.begin(); n; n = index.next(n)) {
        all += std::to_string(n->value->id) + std::string(n->value->text.data) + " ";
    }
    return all;
}

}  // namespace

TEST(set2, keeps_both_orders_and_no_entry_twice) {
    set2<u16, xstring_view> s;
    // Balancing moves entries with equal ids to both sides of the root.
    for (int round = 0; round < 2; ++round) {
        for (const char* text : {"e", "d", "c", "b", "a"}) s.insert({3, text});
        s.insert({1, "c"});
        s.insert({40000, "a"});
    }
    EXPECT_EQ(s.count, 7u);
    EXPECT_EQ(entries(s.by_id), "1c 3e 3d 3c 3b 3a 40000a ");
    EXPECT_EQ(entries(s.by_text), "3a 40000a 3b 3c 1c 3d 3e ");
    EXPECT_EQ(s.by_id.find(40000)->value->text, "a");
    EXPECT_EQ(s.by_text.find("e")->value->id, 3);
    EXPECT_EQ(s.by_text.find("f"), nullptr);
}
