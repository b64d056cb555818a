// Characters in UTF-16, UCS-2, UTF-32, UCS-4 and GB18030; utf8.h has UTF-8.
//
// encode_* and decode_* return the number of bytes written or read, -1 for an invalid character.
// There is no length parameter: the input must hold a whole character, and the output needs four
// bytes. little: the low byte of a unit comes first.

#pragma once

#include "adt/types.h"
#include "algorithm/code_point.h"

namespace vor::algorithm::str {

i32 encode_ucs2(const u16& code, unsigned char* out, const bool& little);
i32 encode_utf16(const u32& code, unsigned char* out, const bool& little);
i32 encode_utf32(const u32& code, unsigned char* out, const bool& little);
i32 encode_gb18030(const u32& code, unsigned char* out);

// code is set even if it is invalid: a surrogate or above U+10FFFF.
i32 decode_ucs2(const unsigned char* bytes, u16& code, const bool& little);
i32 decode_utf32(const unsigned char* bytes, u32& code, const bool& little);

// Takes any surrogate and the unit after it for a pair.
i32 decode_utf16(const unsigned char* bytes, u32& code, const bool& little);

// code is 0 for an invalid character. The character 0 counts as invalid.
i32 decode_gb18030(const unsigned char* bytes, u32& code);

// UCS-4 accepts every number.
i32 encode_ucs4(const u32& code, u32& out, const bool& little);
i32 decode_ucs4(const unsigned char* bytes, u32& code, const bool& little);

// Whole texts. *out is a new text of the returned length; the caller frees it with free. If a
// character can't be converted, *out is null and the result is its position; out of memory, null
// and 0.
u64 utf82gb18030(const char* text, const u32& length, char** out);
u64 gb180302utf8(const char* text, const u32& length, char** out);

// Finds the character that contains the byte at p: it begins back bytes before p and is len bytes
// long. The text has `before` bytes before p and `after` bytes, at least one, from p on. True if it
// holds the whole character.
bool utf8pos(const char* p, const u32& after, const u32& before, u8& back, u8& len);
bool gb18030pos(const char* p, const u32& after, const u32& before, u8& back, u8& len);

// The same for p at a two-byte unit; back counts units.
bool utf16pos(const char* p, const u32& after, u8& back, u8& len, const bool& little);

using algorithm::is_chinese_unicode;
// The same for the first character of a text.
bool is_chinese_utf8(const char* text, const u32& length);

}  // namespace vor::algorithm::str
