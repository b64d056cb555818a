#include "adt/types.h"

#include <gtest/gtest.h>

#include <type_traits>

TEST(types, u64_prints_with_lu) {
    EXPECT_TRUE((std::is_same_v<u64, unsigned long>));
}
