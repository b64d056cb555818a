#include "util/load_settings.h"

#include "util/read_file.h"
#include "util/refuse.h"
#include "util/settings.h"

namespace vor::util {

using adt::string::xstring;
using algorithm::toml;

const toml::table* read_toml_file(const char* path, toml& reader) {
    xstring text;
    if (!read_file(path, text)) return nullptr;
    const xstring document(without_mark(text));
    if (!document.length) return nullptr;
    const toml::table* const root = reader.parse(document, path);
    if (!root) refuse("%s has an error there: the whole file is ignored.\n", path);
    return root;
}

namespace {

void load_cache(const toml::table& cache) {
    for (const toml::val* entry : cache.list("cache_table")) {
        const toml::table& level = entry->sub();
        const xstring name = level.get("name", xstring());
        if (name.length && level.has_key("cache_level"))
            cache_table.insert(name, level.get("cache_level", max_cache_level));
    }
    auto_cache = cache.get("auto_cache", auto_cache);
    auto_cache_ratio = cache.get("auto_cache_ratio", auto_cache_ratio);
    max_cache_level = cache.get("max_cache_level", max_cache_level);
    write_cache_count = cache.get("write_cache_count", write_cache_count);
    if (!cache.get("enable_write_cache", false)) write_cache_count = 0;
}

void take_count(const toml::table& from, const char* key, u32& to) {
    const i64 count = from.get(key, i64{0});
    if (count > 0 && static_cast<u32>(count)) to = static_cast<u32>(count);
}

}  // namespace

void load_engine_settings(const toml::table& root) {
    if (root.has_key("cache")) load_cache(root.sub("cache"));
    const toml::table& csv = root.sub("big_csv");
    take_count(csv, "external_sort_count", external_sort_count);
    take_count(csv, "csv_read_once_size", csv_once_size);
    log_lvl = root.sub("log").get("log_level", log_lvl);
}

}  // namespace vor::util
