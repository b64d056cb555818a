#include "db/date.h"

#include <gtest/gtest.h>

#include "text.h"

namespace vor {
namespace {

TEST(date, every_day_of_ten_thousand_years_comes_back) {
    u32 days = 0;
    for (u32 year = 0; year < 10'000; ++year)
        for (u32 month = 1; month <= 12; ++month)
            for (u32 day = 1; day <= days_of_month(year, month); ++day) {
                ASSERT_EQ(days_from_0(year, month, day), ++days);
                const date d = days2ymd(days);
                ASSERT_TRUE(d.year == year && d.month == month && d.day == day) << days;
            }
    EXPECT_EQ(days, 3'652'425u);
}

TEST(date, day_numbers_at_the_edges) {
    EXPECT_EQ(days_from_0(0, 1, 1), 1u);
    EXPECT_EQ(days_from_0(1970, 1, 1), 719'529u);
    EXPECT_EQ(weekday_of(days_from_0(2024, 1, 1)), 0);
    EXPECT_EQ(days_from_0(0, 0, 0), 0u);
    EXPECT_EQ(days_from_0(2024, 13, 1), days_from_0(2024, 1, 1));
    EXPECT_EQ(days2ymd(0).as_str(), "65535-12-31");
    EXPECT_EQ(days_of_month(2024, 0), 0);
}

TEST(date, texts) {
    EXPECT_EQ((date{24, 3, 1}.as_str()), "0024-03-01");
    EXPECT_EQ((time{7, 5, 9, 0}.as_str()), "07:05:09");
    EXPECT_EQ((time{8, 30, 0, 120'000'000}.as_str()), "08:30:00.12");
    EXPECT_EQ((time{12, 0, 0, 1}.as_str()), "12:00:00.000000001");
    EXPECT_EQ(date_time().as_str(), "0000-00-00 00:00:00");
}

TEST(date, date_times_order_and_subtract) {
    const date_time before{{2023, 12, 31}, {23, 59, 59, 500'000'000}};
    const date_time after{{2024, 1, 1}, {0, 0, 0, 0}};
    EXPECT_EQ(after - before, 500'000'000);
    EXPECT_EQ(before - after, -500'000'000);
    EXPECT_TRUE(before < after && after > before && !(before > after) && !(before < before));
    EXPECT_EQ(time_of_nanos(static_cast<u64>(nanos_of(before.time))), before.time);
}

}  // namespace
}  // namespace vor
