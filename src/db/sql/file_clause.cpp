#include "db/sql/file_clause.h"

#include "db/sql/literals.h"
#include "util/refuse.h"

namespace vor::db::sql {

file_clause::file_clause(const node& statement) {
    bool split = false;
    for (const node& part : children(statement)) {
        if (is_literal(part, "csvs")) hex = true;
        if (is_literal(part, "big_")) big = true;
        if (is_literal(part, "+")) replace = true;
        if (is_literal(part, "by")) split = true;
        if (part.type != r_string) continue;
        xstring text = eval_str(part);
        if (split && text.length == 0) return;
        (split ? separator : path) = std::move(text);
        split = false;
    }
}

bool file_clause::is_named() const {
    return path.length || util::refuse("the path or the separator is empty.\n");
}

}  // namespace vor::db::sql
