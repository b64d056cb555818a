// A client's session: its frames (db/wire.h) are collected, its login is checked and its
// statements run.
//
//   sql_s_parser          begins a frame  \  both add to the session's sql_packet
//   sql_s_follow_parser   continues it    /
//   sql_s_cp              answers the frame that the packet holds
//   sql_s_packer          sends each reply as one piece
//
// Before the login, any byte from a banned address ends its connection, and every piece of a frame
// that comes in pieces counts as a failed attempt.

#pragma once

#include <optional>

#include "adt/map.h"
#include "db/dataset.h"
#include "db/disk/db.h"
#include "db/sql/sql.h"
#include "server/filter_chain.h"
#include "server/login_limiter.h"
#include "server/sip.h"

namespace vor {

using adt::string::xstring_view;

// What all sessions of a server share.
struct sql_service {
    db::disk::db& database;
    const adt::map<xstring, xstring>& users;  // name -> hash_passwd of the password
    login_limiter limiter = {};
};

struct sql_packet {
    xstring frame;             // what has arrived of it
    bool in_progress = false;  // more of it must come

    void add(const xstring& piece);
};

// What the filters of one connection share. Operations that return false have ended the connection
// and forgotten the login.
struct sql_session {
    sql_service& service;
    sip& peer;
    sql_packet packet;

    bool leave();          // always false
    bool count_failure();  // false: that was one too many
    bool may_continue();   // called for each piece of a frame that comes in pieces
};

class sql_s_follow_parser : public filter {
public:
    explicit sql_s_follow_parser(sql_session& session) : session(session) {}
    bool cp(xstring& piece) override;
    bool* release();  // server/tools/follow_parser.cpp

private:
    sql_session& session;
};

class sql_s_parser : public inmerge_filter {
public:
    sql_s_parser(sql_service& service, sip& peer) : session{service, peer, {}}, rest(session) {}

    bool cp(xstring& piece) override;
    filter* resume() override { return session.packet.in_progress ? &rest : nullptr; }
    void clear() override { session.packet.in_progress = false; }
    void close() override { session.packet = {}; }
    u64 shown_length(const xstring& piece) const override;  // a password is never shown

    sql_session session;

private:
    sql_s_follow_parser rest;
};

class sql_s_cp : public proto_cp {
public:
    explicit sql_s_cp(sql_session& session) : session(session) {}
    bool cp(xstring& reply) override;

private:
    bool login(const xstring_view& payload, xstring& reply);
    bool refuse(const xstring_view& user, const char* why, xstring& reply);
    void run(const xstring_view& statement, xstring& reply);
    static bool pack_result(const db::disk::dataset& result, xstring& reply);  // false: too large

    sql_session& session;
    std::optional<db::sql::sql> engine;  // new at each login: it notes how long statements take
};

class sql_s_packer : public outmerge_filter {};

}  // namespace vor
