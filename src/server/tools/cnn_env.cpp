#include "server/tools/cnn_env.h"

namespace vor::comm_st {

xstring cnn_info::hid(const u16& number, const xstring& host, const u16& port) {
    return xstring::to_string(number) + ":" + host + ":" + xstring::to_string(port);
}

xstring dyn_mode::as_str() const {
    return (flag ? "1:" : "0:") + xstring::to_string(first) + ":" + xstring::to_string(character) +
           "(" + static_cast<char>(character) + "):" + xstring::to_string(second) + ":" +
           xstring::to_string(third);
}

}  // namespace vor::comm_st
