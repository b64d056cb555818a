// Frames that the server and its clients exchange over TCP. All integers are little-endian.
//
//   frame       u32 N | N bytes of payload
//   close       u32 FF FF FF FF, nothing else: the client leaves; there is no reply
//
//   payload, client to server
//     login       u32 U | user name, U bytes | u32 P | password, P bytes
//     statement   SQL text
//   payload, server to client
//     status      0: done, followed by the result set (db/dataset_wire.cpp)
//                 1: refused or failed
//
// The client speaks first. It gets one reply to each frame and waits for it before sending the
// next. Every frame is taken as a login until one is accepted. Send each frame with one call: a
// login that arrives in pieces counts as that many failed attempts.

#pragma once

#include <cstring>

#include "adt/xstring.h"

namespace vor::wire {

using adt::string::xstring;
using adt::string::xstring_view;

inline constexpr u32 close_mark = 0xFFFFFFFF;  // so a payload is shorter than this
inline constexpr char done = 0, failed = 1;

inline void put_u32(char* to, u32 v) {
    std::memcpy(to, &v, sizeof v);
}

inline u32 get_u32(const char* from) {
    u32 v;
    std::memcpy(&v, from, sizeof v);
    return v;
}

// How much of a frame the bytes hold; they start at its first byte. Only servers receive close
// frames: a client that reads one has lost its place in the stream.
enum class state { incomplete, complete, close };

inline state state_of(const xstring_view& bytes) {
    if (bytes.length < 4) return state::incomplete;
    const u32 n = get_u32(bytes.data);
    if (n == close_mark) return state::close;
    return bytes.length >= u64{n} + 4 ? state::complete : state::incomplete;
}

// The payload of a complete frame. It points into the frame.
inline xstring_view payload_of(const xstring_view& frame) {
    return {frame.data + 4, get_u32(frame.data)};
}

// Whether the payload of a reply says that the login or the statement succeeded.
inline bool is_done(const xstring_view& reply) {
    return reply.length > 0 && reply.data[0] == done;
}

// ---- Frames to send

inline void append_u32(xstring& to, u32 v) {
    to.append(reinterpret_cast<const char*>(&v), sizeof v);
}

inline xstring login_frame(const xstring_view& user, const xstring_view& password) {
    xstring frame;
    append_u32(frame, 8 + user.length + password.length);
    append_u32(frame, user.length);
    frame.append(user);
    append_u32(frame, password.length);
    frame.append(password);
    return frame;
}

// The text must be shorter than close_mark.
inline xstring statement_frame(const xstring_view& text) {
    xstring frame;
    append_u32(frame, text.length);
    frame.append(text);
    return frame;
}

inline xstring_view close_frame() {
    return {reinterpret_cast<const char*>(&close_mark), sizeof close_mark};
}

// A reply without a result set.
inline xstring status_frame(char status) {
    xstring frame;
    append_u32(frame, 1);
    frame.append(&status, 1);
    return frame;
}

// Splits a login's payload. The parts point into it, and anything after them is ignored. False when
// it is shorter than its lengths say.
inline bool read_login(const xstring_view& payload, xstring_view& user, xstring_view& password) {
    if (payload.length < 4) return false;
    const u64 u = get_u32(payload.data);
    if (payload.length < u + 8) return false;
    const u64 p = get_u32(payload.data + 4 + u);
    if (payload.length < u + 8 + p) return false;
    user = {payload.data + 4, u};
    password = {payload.data + 8 + u, p};
    return true;
}

}  // namespace vor::wire
