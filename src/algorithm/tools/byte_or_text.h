// An argument that is a single byte or a text. It owns neither: use it only for parameters.

#pragma once

#include "adt/xstring.h"

namespace vor::algorithm::str {

struct byte_or_text : adt::string::xstring_view {
    using xstring_view::xstring_view;
    byte_or_text(const char& byte) : xstring_view(&byte, 1) {}
    byte_or_text(const xstring_view& text) : xstring_view(text) {}
};

}  // namespace vor::algorithm::str
