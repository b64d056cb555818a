// com_fn: a function of one number, composed of elementary ones, with a text and a binary form.
//
//   text     [operation:function:constant:left:right]; an empty function has none
//            [+:cnt:0.000000:[a:p2:::]:[a:cnt:1.000000::]] is x*x + 1
//   packed   u8 operation | u8 function | f64 constant | left | right
//
// Only cnt, exp, pow and log have a constant. A packed function has as many children as its
// operation takes, with empty ones for those that are missing.

#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "adt/types.h"

namespace vor {

class com_fn {
public:
    enum op : u32 {
        add,  // left + right, and so on
        sub,
        mul,
        div,
        compose,  // its own function of left
        atomic,   // its own function of x
        empty,    // 0
    };
    enum eft : u32 { cnt, sin, cos, tan, p1, p2, p3, p4, r2, r3, r4, exp, pow, log };

    // Neither form is read beyond this nesting depth.
    static constexpr int max_depth = 1000;

    void cst_atomic_fn(const eft& t, const double& k);
    // Takes ownership of the children; either may be null, which is 0.
    void cst_compound_fn(const eft& t, const op& o, const double& k, com_fn* l, com_fn* r);

    // Of each child, only its own function is evaluated, whatever its operation and children are.
    double operator()(const double& x) const;
    double val(const double& x) const { return val(type, constant, x); }  // its own function
    static double val(const eft& t, const double& k, const double& x);

    // Takes the function whose name s begins with; len is the name's length. False: there is none.
    bool type_of_str(const char* s, u8& len);
    std::string str_of_type() const;

    std::string to_str() const;
    com_fn& cst_from_str(const std::string& text);  // prints what is missing, and does without it
    std::string pack() const;
    com_fn& unpack(const std::string& bytes);  // empty when the bytes are no packed function

private:
    int children() const { return operation < compose ? 2 : operation == compose; }
    void read_text(std::string_view& rest, int depth);
    bool read_packed(std::string_view& rest, int depth);

    op operation = empty;
    eft type = cnt;
    double constant = 0;
    std::unique_ptr<com_fn> child[2];  // left, right
};

// The elementary functions by themselves.

template <com_fn::eft type>
struct fn_of_x {
    static double eval(const double& x) { return com_fn::val(type, 0, x); }
};
template <com_fn::eft type>
struct fn_of_k_and_x {
    static double eval(const double& k, const double& x) { return com_fn::val(type, k, x); }
};

using const_fn = fn_of_k_and_x<com_fn::cnt>;  // k
using sin_fn = fn_of_x<com_fn::sin>;
using cos_fn = fn_of_x<com_fn::cos>;
using tan_fn = fn_of_x<com_fn::tan>;
using p1_fn = fn_of_x<com_fn::p1>;  // x
using p2_fn = fn_of_x<com_fn::p2>;  // x * x
using p3_fn = fn_of_x<com_fn::p3>;
using p4_fn = fn_of_x<com_fn::p4>;
using r2_fn = fn_of_x<com_fn::r2>;  // square root
using r3_fn = fn_of_x<com_fn::r3>;
using r4_fn = fn_of_x<com_fn::r4>;
using exp_fn = fn_of_k_and_x<com_fn::exp>;  // k to the power of x
using pow_fn = fn_of_k_and_x<com_fn::pow>;  // x to the power of k
using log_fn = fn_of_k_and_x<com_fn::log>;  // logarithm of x to the base k

}  // namespace vor
