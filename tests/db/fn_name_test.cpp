#include <gtest/gtest.h>

#include <cstring>

#include "db/fn.h"

TEST(fn_name, longest_name_wins) {
    const struct {
        const char* text;
        const char* name;  // null: begins with no function name
    } cases[] = {
        {"log10(x)", "log10"},
        {"log1p", "log1p"},
        {"log1(x)", "log"},
        {"find_first_of(a, b)", "find_first_of"},
        {"x2datetime(a)", "x2datetime"},
        {"x2str04(a)", "x2str04"},
        {"x2str4(a)", nullptr},
        {"pix", "pi"},
        {"zero", nullptr},
        {"ABS(x)", nullptr},
        {"\xe5\xb9\xb4", nullptr},
        {"reg_replace(a)", nullptr},
        {"now_id()", "now_id"},
        {"abs", "abs"},
        {"ab", nullptr},
        {"", nullptr},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.text);
        const char* end = vor::db::match_fn_name(c.text, c.text + std::strlen(c.text));
        EXPECT_EQ(std::string(c.text, end ? end : c.text), c.name ? c.name : "");
    }
}
