// The path of a name in a directory.

#pragma once

#include "adt/xstring.h"

namespace vor::db::disk {

inline adt::string::xstring prefix_path(const adt::string::xstring& dir,
                                        const adt::string::xstring& name) {
    return dir + "/" + name;
}

}  // namespace vor::db::disk
