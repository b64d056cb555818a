// Wire form of a result set, the payload of a server reply after its status byte. Numbers are
// little-endian. C columns, R rows:
//
//   u64 C | C names: u64 length, bytes | u64 R
//   C descriptors: u8 size code, u8 sign, u8 kind             only when R > 0
//   R rows: u64 row id, C cells                               all ones or 0: a computed row
//   u64 count | count u64 positions (row x C + column)        only if a column has values and NULLs
//
// A cell is the bytes of its value as columns store them (val::bytes), for a text after a u16
// length. All cells of a column have the same type (dataset::common_type). A NULL is written as
// that type's zero or empty text and listed after the rows; a reader that stops after the last row
// misses nothing else. A column without any value has the descriptor of NULL and no bytes.
//
// A set without columns is the empty text.

#include <algorithm>
#include <cstring>

#include "adt/fair_part.h"
#include "db/dataset.h"

namespace vor::db::disk {

namespace {

// Bytes of a cell by type index; for a text only those of its length field.
constexpr u8 fixed_width[] = {
#define VOR_WIDTH(T, ...) column_type<T>::info.is_string() ? u8{2} : u8(sizeof(T)),
    VOR_COLUMN_TYPES(VOR_WIDTH)
#undef VOR_WIDTH
};

u64 width_of(const val_info& type) {
    const u8 index = type.index();
    return index == no_column_type ? 0 : fixed_width[index];
}

constexpr val_info string256 = column_type<fs_str<256>>::info;

// Finds the type for the integers of a mixed column.
struct integer_range {
    u8 widest = 0;
    bool all_signed = true;
    bool negative = false;
    u64 largest = 0;

    void add(const val& v) {
        const i64 n = i64(val::val_x2i64(v, false));
        const bool below_0 = n < 0 && !v.info().is_unsigned();
        widest = std::max(widest, v.info().size);
        all_signed &= !v.info().is_unsigned();
        negative |= below_0;
        if (!below_0) largest = std::max(largest, u64(n));
    }

    val_info type() const {
        if (!negative && !all_signed) return {widest, sign_unsigned, kind_integer};
        u8 size = widest;
        while (size < 3 && largest >> ((8 << size) - 1)) ++size;
        if (largest >> 63) return column_type<double>::info;
        return {size, sign_signed, kind_integer};
    }
};

// One type for a column whose values have several.
val_info mixed_type(const dataset& set, u64 col) {
    u32 kinds = 0;
    u8 widest_text = 0;
    integer_range integers;
    for (const dataset::row& line : set.lines) {
        const val& v = line.values[col];
        if (v.is_null()) continue;
        kinds |= 1 << v.info().type;
        if (v.info().is_integer()) integers.add(v);
        if (v.info().is_string()) widest_text = std::max(widest_text, v.info().size);
    }
    constexpr u32 integer = 1 << kind_integer, floating = 1 << kind_float;
    if (kinds == integer) return integers.type();
    if ((kinds & ~(integer | floating)) == 0) return column_type<double>::info;
    if (kinds == 1 << kind_string) return {widest_text, sign_none, kind_string};
    return string256;
}

// What the writer has to know of a column.
struct column_plan {
    val_info type;
    bool mixed = false;
    u64 nulls = 0;
    u64 text = 0;  // bytes of its texts
};

// One pass over the rows, which lie scattered in memory.
adt::vector<column_plan> plans_of(const dataset& set) {
    adt::vector<column_plan> plans;
    if (set.empty()) return plans;
    plans.resize(set.cols());
    for (const dataset::row& line : set.lines) {
        for (u64 c = 0; c < plans.size; ++c) {
            const val& v = line.values[c];
            column_plan& plan = plans[c];
            plan.nulls += v.is_null();
            plan.text += v.text().length;
            if (v.is_null() || v.info() == plan.type) continue;
            plan.mixed |= plan.type.is_valid();
            plan.type = v.info();
        }
    }
    for (u64 c = 0; c < plans.size; ++c) {
        column_plan& plan = plans[c];
        if (!plan.mixed) continue;
        plan.type = mixed_type(set, c);
        plan.text = 0;
        for (const dataset::row& line : set.lines)
            plan.text += val::val_x2val(line.values[c], plan.type).text().length;
    }
    return plans;
}

class writer {
public:
    // Allocates the exact size: a string that grows would get twice the room it needs.
    writer(xstring& out, u64 size) : out(out), at(out.length) {
        adt::fair_part::take(size);
        xstring whole(at + size, 0);
        if (at) std::memcpy(whole.data, out.data, at);
        out.swap(whole);
    }
    ~writer() { out.resize(at); }

    void number(u64 n, u64 width = 8) {
        std::memcpy(out.data + at, &n, width);
        at += width;
    }
    void bytes(const xstring_view& s) {
        if (s.length) std::memcpy(out.data + at, s.data, s.length);
        at += s.length;
    }
    void cell(const val& v, const val_info& type) {
        if (v.is_null()) {
            at += width_of(type);  // already zero
        } else if (v.info() == type) {
            const xstring_view s = v.bytes();
            if (type.is_string()) number(s.length, 2);
            bytes(s);
        } else {
            cell(val::val_x2val(v, type), type);
        }
    }

private:
    xstring& out;
    u64 at;
};

class reader {
public:
    explicit reader(const xstring_view& in) : at(in.data), end(in.data + in.length) {}

    u64 left() const { return end - at; }

    bool number(u64& n, u64 width = 8) {
        n = 0;
        xstring_view s;
        if (!bytes(width, s)) return false;
        std::memcpy(&n, s.data, width);
        return true;
    }
    bool bytes(u64 n, xstring_view& s) {
        if (n > left()) return false;
        s = {at, n};
        at += n;
        return true;
    }
    bool cell(const val_info& type, val& v) {
        u64 n = width_of(type);
        xstring_view s;
        if (type.is_string() && !number(n, 2)) return false;
        if (!bytes(n, s)) return false;
        v = val::from_bytes(type, s.data, s.length);
        return true;
    }

private:
    const char* at;
    const char* end;
};

bool read_names(reader& in, adt::vector<xstring>& names) {
    u64 count;
    if (!in.number(count) || count > in.left() / 8) return false;
    names.reserve_exact(count);
    for (u64 i = 0; i < count; ++i) {
        u64 length;
        xstring_view name;
        if (!in.number(length) || !in.bytes(length, name)) return false;
        names.push_back(xstring(name));
    }
    return true;
}

bool read_types(reader& in, u64 count, adt::vector<val_info>& types) {
    for (u64 i = 0; i < count; ++i) {
        xstring_view s;
        if (!in.bytes(val_info::as_str_size(), s)) return false;
        val_info type;
        type.from_str(s);
        if (type.is_valid() && type.index() == no_column_type) return false;
        types.push_back(type);
    }
    return true;
}

bool read_row(reader& in, const adt::vector<val_info>& types, dataset::row& line) {
    if (!in.number(line.id)) return false;
    for (u64 i = 0; i < types.size; ++i)
        if (!in.cell(types[i], line.values[i])) return false;
    return true;
}

// The list of NULL cells is missing when there are none.
bool read_nulls(reader& in, dataset& set) {
    if (in.left() == 0) return true;
    u64 count, position;
    if (!in.number(count)) return false;
    for (; count > 0; --count) {
        if (!in.number(position) || position >= set.rows() * set.cols()) return false;
        set.lines[position / set.cols()].values[position % set.cols()] = val();
    }
    return true;
}

}  // namespace

val_info dataset::common_type(u64 col) const {
    val_info type;
    for (const row& line : lines) {
        const val_info& info = line.values[col].info();
        if (!info.is_valid() || info == type) continue;
        if (type.is_valid()) return mixed_type(*this, col);
        type = info;
    }
    return type;
}

void dataset::as_string(xstring& out) const {
    if (cols() == 0) return;

    const adt::vector<column_plan> plans = plans_of(*this);
    u64 size = 16, nulls = 0;
    for (const xstring& name : names) size += 8 + name.length;
    size += 8 * rows();
    for (const column_plan& plan : plans) {
        size += val_info::as_str_size() + rows() * width_of(plan.type) + plan.text;
        if (plan.type.is_valid()) nulls += plan.nulls;
    }
    if (nulls) size += 8 * (nulls + 1);

    writer to(out, size);
    to.number(cols());
    for (const xstring& name : names) {
        to.number(name.length);
        to.bytes(name);
    }
    to.number(rows());
    for (const column_plan& plan : plans) to.bytes(plan.type.as_str());
    for (const row& line : lines) {
        to.number(line.id);
        for (u64 c = 0; c < cols(); ++c) to.cell(line.values[c], plans[c].type);
    }
    if (nulls == 0) return;
    to.number(nulls);
    for (u64 r = 0; r < rows(); ++r)
        for (u64 c = 0; c < cols(); ++c)
            if (plans[c].type.is_valid() && lines[r].values[c].is_null()) to.number(r * cols() + c);
}

bool dataset::from_string(const xstring_view& in) {
    clear();
    if (in.length == 0) return true;

    reader from(in);
    u64 count;
    adt::vector<val_info> types;
    if (!read_names(from, names) || !from.number(count)) return false;
    if (count == 0) return true;
    if (!read_types(from, cols(), types)) return false;

    u64 row_size = 8;
    for (const val_info& type : types) row_size += width_of(type);
    resize(std::min(count, from.left() / row_size), cols());
    for (u64 i = 0; i < rows(); ++i) {
        if (read_row(from, types, lines[i])) continue;
        lines.size = i;
        return false;
    }
    return rows() == count && read_nulls(from, *this);
}

}  // namespace vor::db::disk
