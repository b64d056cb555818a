#include "pk/tools/file_n.h"

#include <gtest/gtest.h>

#include <fstream>

#include "temp_dir.h"
#include "util/tools/file_size.h"

namespace vor::pk {
namespace {

TEST(file_n, reads_no_further_than_the_member) {
    const temp_dir dir;
    const auto path = dir / "archive";
    std::ofstream(path.data) << "memberNEXT";
    i64 size = -1;
    EXPECT_FALSE(util::file_size(dir.path.c_str(), size));
    EXPECT_EQ(size, -1);
    EXPECT_TRUE(util::file_size(path.data, size));
    EXPECT_EQ(size, 10);

    member_source from{std::fopen(path.data, "rb"), 6};
    std::string pieces;
    for (bool end = false; !end;) {
        char buffer[4];
        pieces.append(buffer, file_n(&from, 4, buffer, end)) += '|';
    }
    std::fclose(from.file);
    EXPECT_EQ(pieces, "memb|er|");
}

}  // namespace
}  // namespace vor::pk
