// The system's digest, and the password hash built on it. Stored accounts depend on both: their
// results must never change.

#pragma once

#include "adt/xstring.h"

namespace vor::algorithm {

// 32 upper-case hexadecimal digits; empty for an empty text.
adt::string::xstring hash(const adt::string::xstring& text);

}  // namespace vor::algorithm

namespace vor::db {

// What an account stores in place of its password: 32 upper-case hexadecimal digits.
adt::string::xstring hash_passwd(const adt::string::xstring& password);

}  // namespace vor::db
