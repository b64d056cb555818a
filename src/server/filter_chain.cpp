#include "server/filter_chain.h"

#include <cstdio>
#include <cstring>

namespace vor {

namespace {

std::unique_ptr<console_printer> make_printer(bool hex) {
    if (hex) return std::make_unique<console_hex_printer>(8, true);
    return std::make_unique<console_printer>();
}

}  // namespace

bool console_printer::cp(xstring& data) {
    if (enabled) print(data);
    return true;
}

void console_printer::print(const xstring& data) const {
    std::printf("%.*s", static_cast<int>(data.length), data.data);
}

void console_hex_printer::print(const xstring& data) const {
    xstring dump = data;
    comm_st::hex_mode::hex_mode_str(dump, mode.group, mode.factor, mode.gap, text_gap, text);
    console_printer::print(dump);
}

in_filter_chain::in_filter_chain(bool hex, bool with_printer, std::unique_ptr<inmerge_filter> merge,
                                 std::unique_ptr<proto_cp> processor, std::unique_ptr<decoder> dec)
    : printer(with_printer ? make_printer(hex) : nullptr),
      dec(std::move(dec)),
      merge(std::move(merge)),
      processor(std::move(processor)) {}

flow in_filter_chain::push(xstring& data) {
    if (filter* rest = merge->resume()) {
        if (!rest->cp(data)) return flow::failed;
    } else {
        show(data);
        if (!dec->cp(data) || !merge->cp(data)) return flow::failed;
    }
    if (merge->resume()) return flow::more;
    return processor->cp(data) ? flow::done : flow::failed;
}

void in_filter_chain::show(const xstring& piece) {
    if (!printer || !printer->is_enabled()) return;
    xstring shown = piece;
    const u64 open = merge->shown_length(piece);
    if (open < shown.length) std::memset(shown.data + open, '*', shown.length - open);
    printer->cp(shown);
}

void in_filter_chain::enable_cout(bool on) {
    if (printer) printer->enable_cout(on);
}

out_filter_chain::out_filter_chain(bool hex, bool with_printer,
                                   std::unique_ptr<outmerge_filter> merge,
                                   std::unique_ptr<encoder> enc)
    : merge(std::move(merge)),
      enc(std::move(enc)),
      printer(with_printer ? make_printer(hex) : nullptr) {}

flow out_filter_chain::push(xstring& data) {
    if (filter* rest = merge->resume()) {
        if (!rest->cp(data)) return flow::failed;
    } else {
        if (!merge->cp(data) || !enc->cp(data)) return flow::failed;
        if (printer) printer->cp(data);
    }
    return merge->resume() ? flow::more : flow::done;
}

void out_filter_chain::enable_cout(bool on) {
    if (printer) printer->enable_cout(on);
}

}  // namespace vor
