#include "server/tools/com_fn.h"

#include <gtest/gtest.h>

#include <cmath>

using namespace vor;

namespace {

com_fn* atomic(com_fn::eft type, double k = 0) {
    auto* const f = new com_fn;
    f->cst_atomic_fn(type, k);
    return f;
}

com_fn compound(com_fn::op operation, com_fn* left, com_fn* right, com_fn::eft type = com_fn::cnt) {
    com_fn f;
    f.cst_compound_fn(type, operation, 0, left, right);
    return f;
}

TEST(com_fn, values) {
    const double x = 0.7;
    const struct {
        const char* name;
        double value, wanted;
    } elementary[] = {
        {"cnt", const_fn::eval(4, x), 4},
        {"sin", sin_fn::eval(x), std::sin(x)},
        {"cos", cos_fn::eval(x), std::cos(x)},
        {"tan", tan_fn::eval(x), std::tan(x)},
        {"p1", p1_fn::eval(3), 3},
        {"p2", p2_fn::eval(3), 9},
        {"p3", p3_fn::eval(3), 27},
        {"p4", p4_fn::eval(3), 81},
        {"r2", r2_fn::eval(81), 9},
        {"r3", r3_fn::eval(-27), -3},
        {"r4", r4_fn::eval(81), 3},
        {"exp", exp_fn::eval(3, 2), 9},
        {"pow", pow_fn::eval(3, 2), 8},
        {"log", log_fn::eval(2, 8), 3},
        {"unknown", com_fn::val(static_cast<com_fn::eft>(14), 1, 1), 0},
    };
    for (const auto& c : elementary) EXPECT_DOUBLE_EQ(c.value, c.wanted) << c.name;

    using f = com_fn;
    EXPECT_EQ(f()(5), 0);
    EXPECT_EQ(compound(f::add, atomic(f::p1), atomic(f::cnt, 4))(10), 14);
    EXPECT_EQ(compound(f::sub, atomic(f::p1), atomic(f::cnt, 4))(10), 6);
    EXPECT_EQ(compound(f::mul, atomic(f::p1), atomic(f::cnt, 4))(10), 40);
    EXPECT_EQ(compound(f::div, atomic(f::p1), atomic(f::cnt, 4))(10), 2.5);
    EXPECT_EQ(compound(f::sub, nullptr, atomic(f::p1))(10), -10);
    EXPECT_EQ(compound(f::compose, atomic(f::sin), nullptr, f::p2)(x), std::sin(x) * std::sin(x));
    EXPECT_EQ(compound(f::compose, nullptr, nullptr, f::p2)(x), 0);
}

TEST(com_fn, both_forms_read_back) {
    using f = com_fn;
    const com_fn cases[] = {
        compound(f::add, atomic(f::p2), atomic(f::cnt, 1)),
        compound(f::mul, atomic(f::cnt, 1e-7), atomic(f::pow, 1.0 / 3)),
        compound(f::sub, nullptr, atomic(f::p1)),
        compound(f::sub, new com_fn(compound(f::div, atomic(f::exp, 1e300), nullptr)),
                 atomic(f::p1)),
        compound(f::compose, atomic(f::sin), nullptr, f::p2),
        com_fn(),
    };
    for (const com_fn& c : cases) {
        const std::string text = c.to_str();
        SCOPED_TRACE(text);
        com_fn read = compound(f::add, atomic(f::p1), atomic(f::p1));
        EXPECT_EQ(read.cst_from_str(text).to_str(), text);
        EXPECT_EQ(read(3), c(3));
        EXPECT_EQ(read.unpack(c.pack()).to_str(), text);
    }
    EXPECT_EQ(cases[0].to_str(), "[+:cnt:0.000000:[a:p2:::]:[a:cnt:1.000000::]]");
    const std::unique_ptr<com_fn> x(atomic(f::p1)), one(atomic(f::cnt, 1));
    EXPECT_EQ(x->to_str(), "[a:p1:::]");
    EXPECT_EQ(x->pack(), "\5\4");
    EXPECT_EQ(one->pack(), std::string("\5\0\0\0\0\0\0\0\xF0\x3F", 10));
}

TEST(com_fn, texts_that_nobody_wrote) {
    const struct {
        std::string text, read, printed;
    } cases[] = {
        {"[a:sinx:::]", "[a:sin:::]", ""},
        {"", "", ""},
        {"[?:p1:::]", "", ""},
        {"[a:abc:::]", "[a:cnt:0.000000::]", "error function name.\n"},
        {"[+:p1:::[a:p1:::]]", "[+:p1:::[a:p1:::]]", "error data struct in lfn.\n"},
        {"[*:p1::[a:p1", "[*:p1::[a:p1:::]:]", "error data struct in rfn.\n"},
        {"[+:p1::[?]:[a:p1:::]]", "[+:p1:::]",
         "error data struct in lfn.\nerror data struct in rfn.\n"},
        {"[+:p1::[a:cnt:2:::]:[a:p1:::]]", "[+:p1::[a:cnt:2.000000::]:[a:p1:::]]", ""},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.text.substr(0, 50));
        com_fn f;
        testing::internal::CaptureStdout();
        f.cst_from_str(c.text);
        EXPECT_EQ(testing::internal::GetCapturedStdout(), c.printed);
        EXPECT_EQ(f.to_str(), c.read);
    }
}

TEST(com_fn, texts_have_a_depth) {
    std::string deep;
    for (int i = 0; i < 100'000; ++i) deep += "[c:p1::";
    EXPECT_EQ(com_fn().cst_from_str(deep)(3), 3);
}

TEST(com_fn, bytes_that_nobody_packed) {
    const std::string good =
        compound(com_fn::add, atomic(com_fn::p1), atomic(com_fn::cnt, 1)).pack();
    std::vector<std::string> cases = {"\7\1", std::string(200'000, '\4')};
    for (size_t n = 0; n < good.size(); ++n) cases.push_back(good.substr(0, n));
    for (const std::string& bytes : cases) {
        com_fn f;
        f.cst_atomic_fn(com_fn::p1, 0);
        EXPECT_EQ(f.unpack(bytes).to_str(), "") << bytes.size();
    }
}

}  // namespace
