// A set that has taken all the memory.

#include "kill_at.h"
#include "printed.h"
#include "shell/printer.h"

namespace vor::shell {
namespace {

TEST(write_table, says_when_there_is_no_memory_for_it) {
    db::disk::dataset set;
    set.names.push_back("id");
    set.resize(1, 1);
    set.at(0, 0) = db::disk::val(u32{1});
    const std::string said = printed_by([&] {
        const no_memory_at request(1);
        write_table(set, width_of_local);
    });
    EXPECT_EQ(said, "the rows can't be shown: that needs more memory than is free\n");
}

}  // namespace
}  // namespace vor::shell
