#include "server/tools/filters.h"

#include <gtest/gtest.h>

#include "text.h"

using namespace vor;

namespace {

struct counter : printer {
    bool print(const xstring& data) const override {
        bytes += data.length;
        return false;
    }
    mutable u64 bytes = 0;
};

TEST(printer, lets_everything_pass) {
    counter shown;
    xstring data = "abc";
    EXPECT_TRUE(shown.cp(data));
    EXPECT_EQ(data, "abc");
    EXPECT_EQ(shown.bytes, 3);
}

}  // namespace
