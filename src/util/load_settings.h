// Reads a configuration file and takes the engine settings (util/settings.h) from it.

#pragma once

#include "algorithm/toml.h"

namespace vor::util {

// The root table, which lives as long as the reader. Null when the file is missing, empty or, after
// a message, can't be read.
const algorithm::toml::table* read_toml_file(const char* path, algorithm::toml& reader);

// Reads the tables `cache`, `big_csv` and `log`, if present. A `cache` table that doesn't enable
// the write cache turns it off.
void load_engine_settings(const algorithm::toml::table& root);

}  // namespace vor::util
