// GB18030 codes to Unicode code points and back. 0 means that there is no counterpart.
//
// The tables cover the two-byte codes and, of the four-byte ones, those of the ideographs in
// Extension A and plane 2. They are built on the first call.

#pragma once

#include "adt/types.h"

namespace vor::cp_table {

// Codes by code point, up to U+2FFFF. The first byte of a code is the most significant one.
const u32* u2c();

// Code points by two-byte code: (first - 0x81) * 191 + second - 0x40.
const u32* c2u1();

// Code points by four-byte code, starting at the first byte 0x81, 0x85, 0x86, 0x90, 0xE4 or 0xFD:
// (first - start) * 12600 + (second - 0x30) * 1260 + (third - 0x81) * 10 + fourth - 0x30.
// They are parts of one table, so c2u2 reaches all codes.
const u32* c2u2();
const u32* c2u3();
const u32* c2u4();
const u32* c2u5();
const u32* c2u6();
const u32* c2u7();

}  // namespace vor::cp_table
