#include "db/comment.h"

#include <algorithm>

#include "adt/types.h"

namespace vor::db {

// One pass, however many are left open.
static const char* behind_block(const char* at, const char* end) {
    u64 depth = 0;
    while (end - at > 1) {
        if (at[0] == '/' && at[1] == '*') {
            ++depth;
            at += 2;
        } else if (at[0] == '*' && at[1] == '/') {
            at += 2;
            if (--depth == 0) return at;
        } else {
            ++at;
        }
    }
    return nullptr;
}

const char* behind_comment(const char* at, const char* end) {
    const char first = at == end ? 0 : *at, second = end - at > 1 ? at[1] : 0;
    if (first == '/' && second == '*') return behind_block(at, end);
    if (first != '#' && !(first == '/' && second == '/')) return at;
    const char* const feed = std::find(at, end, '\n');
    return feed == end ? end : feed + 1;
}

}  // namespace vor::db
