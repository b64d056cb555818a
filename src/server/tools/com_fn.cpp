#include "server/tools/com_fn.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdio>
#include <cstring>
#include <iterator>

#include "adt/xstring.h"

namespace vor {

namespace {

constexpr std::string_view signs = "+-*/ca";

struct function {
    const char* name;
    bool takes_k;
    double (*eval)(double k, double x);
};

constexpr function functions[] = {
    {"cnt", true, [](double k, double) { return k; }},
    {"sin", false, [](double, double x) { return std::sin(x); }},
    {"cos", false, [](double, double x) { return std::cos(x); }},
    {"tan", false, [](double, double x) { return std::tan(x); }},
    {"p1", false, [](double, double x) { return x; }},
    {"p2", false, [](double, double x) { return x * x; }},
    {"p3", false, [](double, double x) { return x * x * x; }},
    {"p4", false, [](double, double x) { return x * x * x * x; }},
    {"r2", false, [](double, double x) { return std::sqrt(x); }},
    {"r3", false, [](double, double x) { return std::cbrt(x); }},
    {"r4", false, [](double, double x) { return std::sqrt(std::sqrt(x)); }},
    {"exp", true, [](double k, double x) { return std::exp(std::log(k) * x); }},
    {"pow", true, [](double k, double x) { return std::pow(x, k); }},
    {"log", true, [](double k, double x) { return std::log(x) / std::log(k); }},
};

const function& function_of(u32 type) {
    static constexpr function none = {"", false, [](double, double) { return 0.0; }};
    return type < std::size(functions) ? functions[type] : none;
}

double number_in(std::string_view text) {
    double number = 0;
    std::from_chars(text.data(), text.data() + text.size(), number);
    return number;
}

// Six decimals, or as many digits as it takes to read back the same number.
std::string exact_text(double number) {
    const adt::string::xstring plain = adt::string::xstring::to_string(number);
    const std::string text(plain.data, plain.length);
    if (number_in(text) == number) return text;
    char shortest[32];
    return {shortest, std::to_chars(shortest, std::end(shortest), number).ptr};
}

// Returns the text before the next separator, and removes both from rest.
std::string_view take_field(std::string_view& rest, char separator = ':') {
    const std::string_view field = rest.substr(0, rest.find(separator));
    rest.remove_prefix(std::min(rest.size(), field.size() + 1));
    return field;
}

}  // namespace

void com_fn::cst_atomic_fn(const eft& t, const double& k) {
    cst_compound_fn(t, atomic, k, nullptr, nullptr);
}

void com_fn::cst_compound_fn(const eft& t, const op& o, const double& k, com_fn* l, com_fn* r) {
    operation = o;
    type = t;
    constant = k;
    child[0].reset(l);
    child[1].reset(r);
}

double com_fn::operator()(const double& x) const {
    const double l = child[0] ? child[0]->val(x) : 0;
    const double r = child[1] ? child[1]->val(x) : 0;
    switch (operation) {
        case add:
            return l + r;
        case sub:
            return l - r;
        case mul:
            return l * r;
        case div:
            return l / r;
        case compose:
            return val(l);
        case atomic:
            return val(x);
        default:
            return 0;
    }
}

double com_fn::val(const eft& t, const double& k, const double& x) {
    return function_of(t).eval(k, x);
}

bool com_fn::type_of_str(const char* s, u8& len) {
    for (const function& f : functions) {
        const size_t length = std::strlen(f.name);
        if (std::strncmp(s, f.name, length) != 0) continue;
        type = static_cast<eft>(&f - functions);
        len = static_cast<u8>(length);
        return true;
    }
    return false;
}

std::string com_fn::str_of_type() const {
    return function_of(type).name;
}

// ---- text

std::string com_fn::to_str() const {
    if (operation >= empty) return "";
    std::string text = {'[', signs[operation], ':'};
    text += str_of_type() + ':';
    if (function_of(type).takes_k) text += exact_text(constant);
    for (int i = 0; i < 2; ++i)
        text += ':' + (i < children() && child[i] ? child[i]->to_str() : "");
    return text + ']';
}

com_fn& com_fn::cst_from_str(const std::string& text) {
    com_fn read;
    std::string_view rest = text;
    read.read_text(rest, max_depth);
    return *this = std::move(read);
}

// After a part that it can't read, the rest has no meaning and is dropped, too.
void com_fn::read_text(std::string_view& rest, int depth) {
    const size_t sign = rest.size() > 1 ? signs.find(rest[1]) : signs.npos;
    if (sign == signs.npos || depth == 0) return rest.remove_prefix(rest.size());
    operation = static_cast<op>(sign);
    take_field(rest);
    u8 length;
    if (!type_of_str(take_field(rest).data(), length)) std::puts("error function name.");
    const std::string_view number = take_field(rest);
    if (function_of(type).takes_k) constant = number_in(number);
    for (int i = 0; i < children(); ++i) {
        if (i > 0) take_field(rest);
        child[i] = std::make_unique<com_fn>();
        if (rest.starts_with('[')) child[i]->read_text(rest, depth - 1);
        if (child[i]->operation == empty)
            std::puts(i == 0 ? "error data struct in lfn." : "error data struct in rfn.");
    }
    take_field(rest, ']');
}

// ---- binary

std::string com_fn::pack() const {
    std::string bytes = {static_cast<char>(operation), static_cast<char>(type)};
    if (function_of(type).takes_k)
        bytes.append(reinterpret_cast<const char*>(&constant), sizeof constant);
    for (int i = 0; i < children(); ++i) bytes += child[i] ? child[i]->pack() : com_fn().pack();
    return bytes;
}

com_fn& com_fn::unpack(const std::string& bytes) {
    com_fn read;
    std::string_view rest = bytes;
    if (!read.read_packed(rest, max_depth)) read = {};
    return *this = std::move(read);
}

bool com_fn::read_packed(std::string_view& rest, int depth) {
    if (rest.size() < 2 || static_cast<u8>(rest[0]) > empty || depth == 0) return false;
    operation = static_cast<op>(rest[0]);
    type = static_cast<eft>(static_cast<u8>(rest[1]));
    rest.remove_prefix(2);
    if (function_of(type).takes_k) {
        if (rest.size() < sizeof constant) return false;
        std::memcpy(&constant, rest.data(), sizeof constant);
        rest.remove_prefix(sizeof constant);
    }
    for (int i = 0; i < children(); ++i) {
        child[i] = std::make_unique<com_fn>();
        if (!child[i]->read_packed(rest, depth - 1)) return false;
    }
    return true;
}

}  // namespace vor
