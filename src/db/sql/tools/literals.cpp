#include "db/sql/tools/literals.h"

#include "util/refuse.h"

namespace vor::db::sql {

using disk::val;

val eval_int(const node& integer, const disk::val_info& type) {
    const auto refuse = [](const char* why) {
        util::refuse("%s\n", why);
        return val();
    };
    const node& sign = *integer.first();
    const bool negative = is_literal(sign, "-");
    if (!type.is_integer()) return refuse("int field not match");
    if (negative && type.is_unsigned()) return refuse("int field unsigned not match");
    u64 value;
    val out;
    if (!magnitude(sign.type == r_literal ? *sign.next() : sign, value)) return val();
    if (negative && value > u64{1} << 63) return val();
    const val exact = negative ? val(i64(-value)) : val(value);
    return val_to_column(exact, type, out) == disk::fit::taken ? out : val();
}

bool eval_bool(const node& boolean) {
    return boolean.text() == "true";
}

xstring eval_fod_str(const node& name) {
    const xstring_view text = name.text();
    if (text.length < 2 || text.data[0] != '[') return {};
    return from_bs({text.data + 1, text.length - 2});
}

const node* tab_name(const node& part) {
    // A node comes before everything below it.
    for (const node* at = &part; at != part.next(); ++at)
        if (at->type == r_table_name) return at;
    return nullptr;
}

bool is_valid_field(const xstring& name, const row_scope* scope) {
    return find_in(scope, name) != nullptr;
}

}  // namespace vor::db::sql
