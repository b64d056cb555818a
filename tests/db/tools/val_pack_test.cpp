#include <gtest/gtest.h>

#include "algorithm/str.h"
#include "db/sets.h"

namespace vor::db::disk {
namespace {

std::string hex(const xstring_view& bytes) {
    const xstring digits = algorithm::str::hex_from_raw(bytes.data, u32(bytes.length), "");
    return {digits.data, digits.length};
}

TEST(val_pack, writes_cells_and_values_that_read_back) {
    const struct {
        const char* name;
        val v;
        const char *cell, *packed;
    } cases[] = {
        {"i32", val(1), "01000000", "02000001000000000000000000000000000000"},
        {"u16", val(u16{258}), "0201", "01010002010000000000000000000000000000"},
        {"empty text", str(""), "0000", "0a02020000"},
        {"text", str("ab"), "02006162", "0a020202006162"},
        {"time", val(vor::time{13, 5, 9, 7}), "0d050907000000",
         "0b0204000000000d0509070000000000000000"},
        {"NULL", val(), "", "0b020600000000000000000000000000000000"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const xstring cell = c.v.pack_val(), packed = c.v.pack();
        EXPECT_EQ(hex(cell), c.cell);
        EXPECT_EQ(hex(packed), c.packed);

        val from_cell(u8{9}), from_packed(u8{9});
        EXPECT_EQ(from_cell.parse_val(cell.data, cell.length, c.v.info()), cell.length);
        EXPECT_EQ(show(from_cell, !c.v.is_null()), show(c.v, !c.v.is_null()));
        EXPECT_EQ(from_packed.parse(packed.data, packed.length), packed.length);
        EXPECT_EQ(show(from_packed, !c.v.is_null()), show(c.v, !c.v.is_null()));

        // Cut anywhere.
        val kept(u8{9});
        for (u64 n = 0; n < cell.length; ++n)
            EXPECT_EQ(kept.parse_val(xstring(cell.data, n).data, n, c.v.info()), 0);
        for (u64 n = 0; n < packed.length; ++n)
            EXPECT_EQ(kept.parse(xstring(packed.data, n).data, n), 0);
        EXPECT_EQ(show(kept, true), "u08:9");
    }
    EXPECT_EQ(val::val_hex2str(xstring(600, '4')).text().length, 255);
}

}  // namespace
}  // namespace vor::db::disk
