#include "server/tools/qtp_commit.h"

#include <gtest/gtest.h>

using namespace vor;

namespace {

TEST(qtp, futures_tell_results_and_discarded_tasks) {
    conpar::qtp pool(2);
    int sum = 0;
    pool.commit([](int& to, const int& a, int b) { to = a + b; }, std::ref(sum), 2, 3).get();
    EXPECT_EQ(sum, 5);
    EXPECT_EQ(pool.commit([] { return std::string("done"); }).get(), "done");

    std::future<int> never;
    {
        conpar::qtp idle(0);
        never = idle.commit([] { return 1; });
    }
    EXPECT_THROW(never.get(), std::future_error);
}

}  // namespace
