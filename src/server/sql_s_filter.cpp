#include "server/sql_s_filter.h"

#include <cstdio>
#include <cstring>
#include <new>

#include "adt/fair_part.h"
#include "algorithm/code_point.h"
#include "algorithm/hash.h"
#include "db/wire.h"
#include "util/refuse.h"

namespace vor {

namespace {

constexpr u64 longest_login = 4096;  // hashing a password takes time

// Neither a control character nor one that breaks lines or changes the writing direction.
bool is_shown(const algorithm::code_point& c) {
    if (c.width == 1) return c.code >= ' ' && c.code < 0x7F;
    const auto within = [&c](u32 first, u32 last) { return c.code >= first && c.code <= last; };
    return !within(0x80, 0x9F) && c.code != 0x61C && !within(0x200E, 0x200F) &&
           !within(0x2028, 0x202E) && !within(0x2066, 0x2069);
}

// A user name made safe for the console: anybody can send one.
xstring printable(const xstring_view& name) {
    xstring text(name);
    const char* const end = text.data + text.length;
    for (char* at = text.data; at < end;) {
        const algorithm::code_point c = algorithm::code_at(at, end);
        if (!is_shown(c)) std::memset(at, '.', c.width);
        at += c.width;
    }
    return text;
}

}  // namespace

void sql_packet::add(const xstring& piece) {
    frame.append(piece);
    in_progress = wire::state_of(frame) == wire::state::incomplete;
}

// ---- session

bool sql_session::leave() {
    close_sid(peer);
    packet = {};
    return false;
}

bool sql_session::count_failure() {
    return service.limiter.limit_try_times(peer.ip) || leave();
}

bool sql_session::may_continue() {
    if (peer.logged_in) return true;
    if (service.limiter.is_baned(peer.ip)) return leave();
    const bool is_no_login =
        packet.frame.length >= 4 && wire::get_u32(packet.frame.data) > longest_login;
    return count_failure() && (!is_no_login || leave());
}

// ---- frames

bool sql_s_parser::cp(xstring& piece) {
    session.packet.frame.resize(0);
    session.packet.add(piece);
    return !session.packet.in_progress || session.may_continue();
}

bool sql_s_follow_parser::cp(xstring& piece) {
    if (!session.may_continue()) return false;
    session.packet.add(piece);
    return true;
}

u64 sql_s_parser::shown_length(const xstring& piece) const {
    return session.peer.logged_in ? piece.length : 4;
}

// ---- answers

bool sql_s_cp::cp(xstring& reply) {
    const xstring frame = std::move(session.packet.frame);
    if (wire::state_of(frame) == wire::state::close) {
        const xstring who = session.peer.logged_in ? session.peer.ip : xstring();
        std::printf("close by client: %.*s.\n", static_cast<int>(who.length), who.data);
        return session.leave();
    }
    if (session.peer.logged_in) {
        run(wire::payload_of(frame), reply);
        return true;
    }
    if (session.service.limiter.is_baned(session.peer.ip)) return session.leave();
    return login(wire::payload_of(frame), reply);
}

bool sql_s_cp::login(const xstring_view& payload, xstring& reply) {
    xstring_view name, password;
    if (payload.length > longest_login || !wire::read_login(payload, name, password))
        return refuse("", "it is not a login request", reply);
    const xstring shown = printable(name);
    std::printf("user name = %.*s want to login.\n", static_cast<int>(shown.length), shown.data);
    const auto user = session.service.users.find(name);
    const xstring hash = db::hash_passwd(xstring(password));
    if (!user) return refuse(shown, "there is no such user", reply);
    if (!(user->value.second == hash)) return refuse(shown, "wrong password", reply);

    const xstring& ip = session.peer.ip;
    std::printf("ip: %.*s, user: %.*s, login succesful.\n", static_cast<int>(ip.length), ip.data,
                static_cast<int>(shown.length), shown.data);
    session.service.limiter.reset_limit_try_times(ip);
    engine.emplace(session.service.database);
    session.peer.logged_in = true;
    reply = wire::status_frame(wire::done);
    return true;
}

bool sql_s_cp::refuse(const xstring_view& user, const char* why, xstring& reply) {
    const xstring& ip = session.peer.ip;
    std::printf("ip: %.*s, user: %.*s, login failed: %s.\n", static_cast<int>(ip.length), ip.data,
                static_cast<int>(user.length), user.data, why);
    reply = wire::status_frame(wire::failed);
    return session.count_failure();
}

void sql_s_cp::run(const xstring_view& statement, xstring& reply) {
    const adt::fair_part mine;
    const util::session_lines whose(session.peer.sid);
    db::disk::dataset result;
    if (!engine->execute(statement, result) || !pack_result(result, reply))
        reply = wire::status_frame(wire::failed);
    result.clear();  // the memory of a large one goes back to the system
}

// Writes the result set right after the space for its header.
bool sql_s_cp::pack_result(const db::disk::dataset& result, xstring& reply) {
    constexpr u64 length_field = 4, header = length_field + sizeof wire::done;
    reply.resize(0);
    reply.resize(header, wire::done);
    try {
        result.as_string(reply);
    } catch (const std::bad_alloc&) {
        return util::refuse("the result doesn't fit into the memory.\n");
    }
    const u64 length = reply.length - length_field;
    if (length >= wire::close_mark) return util::refuse("the result is too long to be sent.\n");
    wire::put_u32(reply.data, static_cast<u32>(length));
    return true;
}

}  // namespace vor
