// One call of a built-in function: its arguments, what it gives and what it prints.

#pragma once

#include <gtest/gtest.h>

#include "db/fn.h"
#include "db/sets.h"

namespace vor::db::disk {

inline const dataset::col none;

struct fn_case {
    const char* name;
    std::initializer_list<dataset::col> args;
    const char* result;  // as show() writes it, with types; null: the call fails
    const char* printed = "";
};

inline void check(const fn_case& c) {
    SCOPED_TRACE(c.name);
    adt::vector<dataset::col> args;
    for (const dataset::col& arg : c.args) args.push_back(arg);
    const fn_evaluator eval = find_fn(c.name);
    ASSERT_TRUE(eval);

    dataset::col out;
    testing::internal::CaptureStdout();
    const bool done = eval(out, args);
    EXPECT_EQ(testing::internal::GetCapturedStdout(), c.printed);
    ASSERT_EQ(done, c.result != nullptr);
    EXPECT_EQ(done ? show(out, true) : "", c.result ? c.result : "");
}

}  // namespace vor::db::disk
