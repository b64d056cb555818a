#include "adt/vector.h"

#include <gtest/gtest.h>

#include <limits>
#include <stdexcept>

#include "adt/xstring.h"

using vor::adt::vector;
using vor::adt::string::xstring;

namespace {

// Counts its live objects, and throws when it is copied more often than allowed.
struct counted {
    static inline i64 alive = 0;
    static inline i64 copies_left = 0;

    int value = 7;

    counted() { ++alive; }
    explicit counted(int v) : value(v) { ++alive; }
    counted(const counted& other) : value(other.value) {
        spend();
        ++alive;
    }
    counted& operator=(const counted& other) {
        spend();
        value = other.value;
        return *this;
    }
    ~counted() { --alive; }

    static void spend() {
        if (copies_left-- == 0) throw std::runtime_error("copy");
    }
};

struct counted_vector : testing::Test {
    void SetUp() override { counted::copies_left = std::numeric_limits<i64>::max(); }
    void TearDown() override { EXPECT_EQ(counted::alive, 0); }
};

}  // namespace

TEST_F(counted_vector, grows_from_the_requested_size_and_every_slot_is_alive) {
    vector<counted> v;
    v.resize(0);
    EXPECT_EQ(v.data, nullptr);
    const u64 capacities[] = {2, 2, 6, 6, 6, 6, 14};
    for (u64 c : capacities) {
        v.push_back(counted(static_cast<int>(v.size)));
        EXPECT_EQ(v.capacity, c);
        EXPECT_EQ(counted::alive, static_cast<i64>(c));
    }
    for (u64 i = 0; i < 7; ++i) EXPECT_EQ(v[i].value, static_cast<int>(i));
    EXPECT_EQ(v[7].value, 7) << "fresh slots are made by the element's default constructor";
}

TEST_F(counted_vector, leftovers_come_back_and_are_carried_through_growth) {
    vector<counted> v;
    for (int i = 0; i < 5; ++i) v.push_back(counted(i * 10));
    v.resize(1);
    v.resize(5);
    EXPECT_EQ(v[4].value, 40);
    v.resize(1);
    v.resize(7);
    EXPECT_EQ(v.capacity, 14u);
    EXPECT_EQ(v[4].value, 40);
}

TEST_F(counted_vector, a_throwing_copy_leaves_the_vector_as_it_was) {
    vector<counted> v;
    for (int i = 0; i < 6; ++i) v.push_back(counted(i));
    const auto* const block = v.data;
    counted::copies_left = 3;
    EXPECT_THROW(v.resize(7), std::runtime_error);
    EXPECT_EQ(v.data, block);
    EXPECT_EQ(v.size, 6u);
    EXPECT_EQ(counted::alive, 6);
}

TEST_F(counted_vector, copy_assignment_keeps_the_block_or_takes_twice_the_need) {
    vector<counted> small, big;
    small.push_back(counted(1));
    big.resize(3, counted(9));
    EXPECT_EQ(big.capacity, 6u);
    big = small;
    EXPECT_EQ(big.size, 1u);
    EXPECT_EQ(big.capacity, 6u);
    EXPECT_EQ(big[0].value, 1);
    EXPECT_EQ(big[1].value, 9);
    big.resize(5);
    small = big;
    EXPECT_EQ(small.capacity, 10u);
    EXPECT_EQ(small[4].value, 9);
    EXPECT_EQ(small[5].value, 7);
}

TEST(vector, resize_with_a_value_fills_up_to_the_capacity) {
    vector<u64> v;
    v.resize(5, 1);
    v.resize(3, 2);
    v.resize(10);
    const u64 expected[] = {1, 1, 1, 1, 1, 2, 2, 2, 2, 2};
    for (u64 i = 0; i < 10; ++i) EXPECT_EQ(v[i], expected[i]) << i;
}

TEST(vector, growth_moves_elements_that_can_be_moved) {
    vector<xstring> v;
    v.push_back("a text");
    const char* const buffer = v[0].data;
    v.resize(100);
    EXPECT_EQ(v[0].data, buffer);
    vector<xstring> taken = std::move(v);
    EXPECT_EQ(taken[0].data, buffer);
    EXPECT_EQ(v.capacity, 0u);
}

TEST(vector, appends_an_element_of_its_own) {
    vector<xstring> v;
    v.push_back("a text that is long enough");
    while (v.size < 7) v.push_back(v[0]);
    EXPECT_EQ(v[0], v[6]);
    EXPECT_EQ(v[6].length, 26u);
}

TEST(vector, reserve_exact_takes_no_spare_and_other_ratios_hold) {
    vector<int> row;
    row.reserve_exact(5);
    EXPECT_EQ(row.capacity, 5u);
    EXPECT_EQ(row.size, 0u);
    vector<int*, 1, 16> children;
    children.push_back(nullptr);
    EXPECT_EQ(children.capacity, 16u);
    children.resize(17);
    EXPECT_EQ(children.capacity, 272u);
}

TEST(vector, a_size_beyond_memory_is_refused_by_the_allocator) {
    vector<u64> v;
    v.push_back(3);
    EXPECT_THROW(v.resize(u64{1} << 63), std::bad_alloc);
    EXPECT_EQ(v.size, 1u);
    EXPECT_EQ(v[0], 3u);
}
