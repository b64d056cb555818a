#include "server/sql_s_filter.h"

#include <cstdio>
#include <new>

#include "adt/fair_part.h"
#include "algorithm/hash.h"
#include "db/wire.h"
#include "util/refuse.h"

namespace vor {

namespace {

constexpr u64 longest_login = 4096;  // hashing a password takes time

// A user name as the console may show it: anybody can send one, with line feeds and escape
// sequences.
xstring printable(const xstring_view& name) {
    xstring text(name);
    for (u64 i = 0; i < text.length; ++i) {
        const u8 c = static_cast<u8>(text.data[i]);
        if (c < ' ' || c == 0x7F) text.data[i] = '.';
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
        return refuse(reply);
    const xstring shown = printable(name);
    std::printf("user name = %.*s want to login.\n", static_cast<int>(shown.length), shown.data);
    const auto user = session.service.users.find(name);
    const xstring hash = db::hash_passwd(xstring(password));
    if (!user || !(user->value.second == hash)) return refuse(reply);

    const xstring& ip = session.peer.ip;
    std::printf("ip: %.*s, user: %.*s, login succesful.\n", static_cast<int>(ip.length), ip.data,
                static_cast<int>(shown.length), shown.data);
    session.service.limiter.reset_limit_try_times(ip);
    session.peer.logged_in = true;
    reply = wire::status_frame(wire::done);
    return true;
}

bool sql_s_cp::refuse(xstring& reply) {
    reply = wire::status_frame(wire::failed);
    return session.count_failure();
}

void sql_s_cp::run(const xstring_view& statement, xstring& reply) {
    const adt::fair_part mine;
    const util::session_lines whose(session.peer.sid);
    db::disk::dataset result;
    if (!engine.execute(statement, result) || !pack_result(result, reply))
        reply = wire::status_frame(wire::failed);
    result.clear();  // the system gets back what a large one took
}

// The result set is written right behind the place of its header.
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
