// Settings of the engine, one set for the process. Programs fill them from their configuration
// before they open a database; without one the defaults below hold.

#pragma once

#include "adt/map.h"
#include "adt/types.h"
#include "adt/xstring.h"

namespace vor::util {

// How many records a store may keep when memory is short, as set when the store is opened. With 0,
// the record files are also brought up to date more often.
inline u32 write_cache_count = 8192;

// With 2 or more, stores have undo logs, so that a statement can change more than fits into memory.
inline u8 log_lvl = 2;

// Whether opening a tree loads its top levels: as many as its cache level times auto_cache_ratio,
// rounded down.
inline bool auto_cache = true;
inline float auto_cache_ratio = 0.1f;

// Cache level of the trees of every table that cache_table doesn't name.
inline u16 max_cache_level = 20;

// Table name to the cache level of its trees.
inline constinit adt::map<adt::string::xstring, u16> cache_table;

// Entries in one run that an external sort sorts in memory.
inline u32 external_sort_count = 65536;

// Bytes that loading a big CSV file reads at a time.
inline u32 csv_once_size = 33554432;

}  // namespace vor::util
