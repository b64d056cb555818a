#include "algorithm/tools/parser_tree.h"

#include <cstdio>

namespace vor::algorithm::cfg_parser {

void ast_v2::cout(u64 indent, const adt::map<u16, adt::string::xstring>* names) const {
    const auto* const name = names ? names->find(u16(type)) : nullptr;
    const auto shown = name ? name->value.second : adt::string::xstring::to_string(u16(type));
    std::printf("%*s%.*s", int(2 * indent), "", int(shown.length), shown.data);
    if (leaf()) std::printf(" '%.*s'", int(length), start);
    std::printf("\n");
    for (const ast_v2& part : children(*this)) part.cout(indent + 1, names);
}

void ast_v2::tokenize_util(const ast_v2* tree, adt::vector<const ast_v2*>& out,
                           const adt::set<u16>& types) {
    const ast_v2* const end = tree->next();
    while (tree != end) {
        const bool wanted = types.find(u16(tree->type));
        if (wanted) out.push_back(tree);
        tree = wanted ? tree->next() : tree->first();
    }
}

i64 ast_v2::bsearch_idx(const ast_v2* const* nodes, i64 low, i64 high, const char* text,
                        u64 offset) {
    if (low > high) return -1;
    const char* const at = text + offset;
    const auto* const end = nodes + high + 1;
    const auto* const found =
        std::partition_point(nodes + low, end, [=](const ast_v2* n) { return n->end() <= at; });
    return found != end && (*found)->start <= at ? found - nodes : -1;
}

u16 ast_v2::type_of_idx(const ast_v2* node, u64 offset, const char* text,
                        const adt::set<u16>& types, adt::vector<const ast_v2*>& path) {
    const char* const at = text + offset;
    u16 innermost = no_type;
    for (const ast_v2* end = node->next(); node != end;) {
        if (at < node->start || at >= node->end()) {
            node = node->next();
            continue;
        }
        path.push_back(node);
        if (types.find(u16(node->type))) innermost = node->type;
        end = node->next();
        node = node->first();
    }
    return innermost;
}

adt::vector<ast_offset> ast_v2::as_offset_tree(const char* base, u64 parent) const {
    adt::vector<ast_offset> out;
    for (const ast_v2* at = this; at != next(); ++at)
        out.push_back({u64(at->start - base), at->length, parent, u16(at->type)});
    for (const ast_v2* at = this; at != next(); ++at)
        for (const ast_v2& part : children(*at)) out[u64(&part - this)].parent = u64(at - this);
    return out;
}

}  // namespace vor::algorithm::cfg_parser
