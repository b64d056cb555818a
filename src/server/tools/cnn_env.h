// Records for programs that keep their own list of connections: cnn_info says where one leads,
// cnn_env also how it is shown, stored and paced.

#pragma once

#include <memory>

#include "adt/xstring.h"
#include "server/hex_mode.h"
#include "server/tools/file_cacher.h"
#include "server/tools/sim_ctrl.h"

namespace vor::comm_st {

struct cnn_info {
    xstring host = "127.0.0.1";
    u16 port = 55555;
    u16 number = 0;
    i32 descriptor = -1;
    i32 more = 0;

    xstring hid() const { return hid(number, host, port); }  // 0:127.0.0.1:55555
    static xstring hid(const u16& number, const xstring& host, const u16& port);
};

struct dyn_mode {
    u8 flag;
    i32 first;
    i8 character;
    i32 second, third;

    xstring as_str() const;  // 1:0:107(k):169997:169997
};

struct cnn_env : cnn_info {
    xstring text, more_text;
    u8 byte = 0;
    hex_mode hex;
    dyn_mode dynamic = {1, 0, 'k', 169997, 169997};
    std::unique_ptr<file_write_cacher> writer;
    std::unique_ptr<sim_ctrl> control = std::make_unique<sim_ctrl>(1, 0, 50'000'000, false, false);
};

}  // namespace vor::comm_st
