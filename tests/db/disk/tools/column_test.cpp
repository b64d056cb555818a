// What single columns offer to embedding programs.

#include <cstdio>
#include <memory>

#include "db/disk/column_fixture.h"
#include "db/disk/tools/field_files.h"

namespace vor::db::disk {
namespace {

// The names of the type's predicates that are true.
std::string types(const type_fd& column) {
    using question = bool (type_fd::*)() const;
    const std::pair<const char*, question> questions[] = {
        {"int08 ", &type_fd::is_type_int08},   {"int16 ", &type_fd::is_type_int16},
        {"int32 ", &type_fd::is_type_int32},   {"int64 ", &type_fd::is_type_int64},
        {"uint08 ", &type_fd::is_type_uint08}, {"uint16 ", &type_fd::is_type_uint16},
        {"uint32 ", &type_fd::is_type_uint32}, {"uint64 ", &type_fd::is_type_uint64},
        {"float ", &type_fd::is_type_float},   {"double ", &type_fd::is_type_double},
        {"string ", &type_fd::is_type_string}, {"date ", &type_fd::is_type_date},
        {"time ", &type_fd::is_type_time},     {"fp ", &type_fd::is_type_fp},
        {"bin ", &type_fd::is_type_bin},
    };
    std::string out;
    for (const auto& [name, ask] : questions) out += (column.*ask)() ? name : "";
    return out;
}

TEST(column, tells_what_was_declared) {
    const fd_opt opt{.allow_repeat = true, .allow_null = true, .dis_ate_r = true};
    EXPECT_EQ(types(*test_column<u32>(opt).col), "uint32 ");
    EXPECT_EQ(types(*test_column<double>(opt).col), "double ");
    EXPECT_EQ(types(*test_column<date>(opt).col), "");
    test_column<i8> column(opt);
    EXPECT_TRUE(column->is_allow_repeat() && column->is_allow_null() && column->is_dis_ate_r());
    EXPECT_FALSE(column->is_allow_inc() || column->is_range_full() || column->is_range_ate_f() ||
                 column->is_dis_ate_u() || column->create_index());
}

TEST(column, is_exported_as_it_is_imported) {
    test_column<i32> column(false), copy(false);
    for (const i32 v : {5, 9, 7, 1}) ASSERT_TRUE(column->insert(v));
    ASSERT_TRUE(column->delete_by_id(2));
    const std::unique_ptr<std::FILE, int (*)(std::FILE*)> file(std::tmpfile(), std::fclose);
    EXPECT_TRUE(column->export_to(file.get()));
    std::rewind(file.get());
    EXPECT_TRUE(copy->import_from(file.get()));
    EXPECT_EQ(copy.rows(), column.rows());
    EXPECT_EQ(copy->last_id, 4u);
}

}  // namespace
}  // namespace vor::db::disk
