#include "server/tools/cnn_env.h"

#include <gtest/gtest.h>

#include "text.h"

using namespace vor;

namespace {

TEST(cnn_env, text_forms) {
    comm_st::cnn_env env;
    EXPECT_EQ(env.hid(), "0:127.0.0.1:55555");
    EXPECT_EQ(env.dynamic.as_str(), "1:0:107(k):169997:169997");
    env.dynamic = {0, -1, -2, -3, -4};
    EXPECT_EQ(env.dynamic.as_str(), "0:-1:-2(\xFE):-3:-4");
}

}  // namespace
