#include "db/disk/row_positions.h"

#include "disk_adt/tree_reads.h"

namespace vor::db::disk {

bool select_at(const disk_adt::tree_core& rows, op_type op, u64 a, u64 b, adt::vector<u64>& out) {
    const selection& s = selection::of_code(op);
    const u64 size = rows.size();
    if (s.most == selection::a_many && size == 0) return a != 0;
    u64 from = s.from == selection::open ? 1 : a;
    u64 to = s.to == selection::open ? size : s.to == selection::at_a ? a : b;
    if (op == op_type::first_k && b > 1) from += disk_adt::rank_of(rows, b);
    if (op == op_type::last_k && b) to = disk_adt::rank_of(rows, b);
    if (from == 0 || from > size || to < from) return false;
    if (s.most != selection::every) {
        const u64 most = std::min(s.most == selection::one ? 1 : a, to);
        if (most == 0) return false;
        (s.from_end ? from : to) = s.from_end ? to - most + 1 : from + most - 1;
    }
    disk_adt::range(rows, from - 1, to - 1, out);
    return out.size;  // none in a damaged tree
}

}  // namespace vor::db::disk
