// How bytes pass through a connection.
//
//   socket -> in_filter_chain:   printer -> decoder -> merge filter -> processor
//   socket <- out_filter_chain:  printer <- encoder <- merge filter <-----'
//
// One text is passed along, and every filter may rewrite it in place. The input's merge filter
// collects pieces until a message is whole; the processor turns the message into the reply; the
// output's merge filter may cut the reply into pieces. While either is in the middle of a message,
// the next piece goes to the filter that its resume() returns; printer, decoder and encoder don't
// see it.

#pragma once

#include <atomic>
#include <memory>

#include "adt/xstring.h"
#include "server/hex_mode.h"

namespace vor {

using adt::string::xstring;

class filter {
public:
    virtual ~filter() = default;
    // Processes ("copes with") the text. False ends the work on this message.
    virtual bool cp(xstring&) { return true; }
    // Null: the next piece begins a message.
    virtual filter* resume() { return nullptr; }
};

// Replaces the message with the reply. False: there is nothing to send.
class proto_cp : public filter {};

class inmerge_filter : public filter {
public:
    virtual void clear() {}  // forgets a message that isn't whole
    virtual void close() {}  // forgets the connection

    // How much of a message's first piece the console may show.
    virtual u64 shown_length(const xstring& piece) const { return piece.length; }
};

class outmerge_filter : public filter {
public:
    virtual void clear() {}  // forgets what is left to send
};

// Shows traffic on standard output while it is enabled.
class console_printer : public filter {
public:
    void enable_cout(bool on) { enabled = on; }
    bool is_enabled() const { return enabled; }
    bool cp(xstring& data) override;

protected:
    virtual void print(const xstring& data) const;  // up to the first zero byte

private:
    std::atomic<bool> enabled = true;  // the event thread changes it
};

class console_hex_printer : public console_printer {
public:
    console_hex_printer(u16 text_gap, bool text) : text_gap(text_gap), text(text) {}

protected:
    void print(const xstring& data) const override;

private:
    comm_st::hex_mode mode;
    u16 text_gap;
    bool text;
};

// Hooks for encryption and compression. These leave the traffic as it is.
class decoder : public filter {
public:
    bool cp(xstring& data) override { return decrypt(data) && decompress(data); }
    virtual bool decrypt(xstring&) const { return true; }
    virtual bool decompress(xstring&) const { return true; }
};

class encoder : public filter {
public:
    bool cp(xstring& data) override { return compress(data) && crypt(data); }
    virtual bool compress(xstring&) const { return true; }
    virtual bool crypt(xstring&) const { return true; }
};

enum class flow : i8 {
    failed = -1,
    more = 0,  // input: the message isn't whole yet; output: another piece follows this one
    done = 1,  // input: the reply is there; output: this is the last piece
};

class in_filter_chain {
public:
    // hex: the printer shows bytes in place of text.
    in_filter_chain(bool hex, bool with_printer, std::unique_ptr<inmerge_filter> merge,
                    std::unique_ptr<proto_cp> processor, std::unique_ptr<decoder> dec);

    flow push(xstring& data);
    void clear() { merge->clear(); }
    void close() { merge->close(); }
    void enable_cout(bool on);

private:
    void show(const xstring& piece);

    std::unique_ptr<console_printer> printer;  // null without one
    std::unique_ptr<decoder> dec;
    std::unique_ptr<inmerge_filter> merge;
    std::unique_ptr<proto_cp> processor;
};

class out_filter_chain {
public:
    out_filter_chain(bool hex, bool with_printer, std::unique_ptr<outmerge_filter> merge,
                     std::unique_ptr<encoder> enc);

    flow push(xstring& data);
    void clear() { merge->clear(); }
    void enable_cout(bool on);

private:
    std::unique_ptr<outmerge_filter> merge;
    std::unique_ptr<encoder> enc;
    std::unique_ptr<console_printer> printer;
};

}  // namespace vor
