#include "db/fn.h"

#include <algorithm>
#include <array>
#include <string_view>

#include "db/fn_list.h"

namespace vor::db {

namespace {

#define VOR_FN_NAME(name) std::string_view(#name),

constexpr auto sorted_names = [] {
    std::array names{VOR_FN_LIST(VOR_FN_NAME) VOR_ENGINE_FN_LIST(VOR_FN_NAME)};
    std::sort(names.begin(), names.end());
    return names;
}();

#undef VOR_FN_NAME

// Where the names with a given first letter begin; they end where the next letter's begin.
constexpr auto first_of_letter = [] {
    std::array<u8, 'z' - 'a' + 2> first{};
    for (u64 letter = 0; letter < first.size(); ++letter)
        while (first[letter] < sorted_names.size() &&
               sorted_names[first[letter]][0] < char('a' + letter))
            ++first[letter];
    return first;
}();

}  // namespace

const char* match_fn_name(const char* at, const char* end) {
    if (at == end || *at < 'a' || *at > 'z') return nullptr;
    const std::string_view text(at, end - at);
    const u64 letter = *at - 'a';
    // Backwards, so that a name comes before those it begins with.
    for (u64 i = first_of_letter[letter + 1]; i > first_of_letter[letter]; --i)
        if (text.starts_with(sorted_names[i - 1])) return at + sorted_names[i - 1].size();
    return nullptr;
}

}  // namespace vor::db
