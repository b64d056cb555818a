#include "server/filter_chain.h"

#include <gtest/gtest.h>

#include "text.h"

using namespace vor;

namespace {

// A message ends with a full stop; "!" is refused.
class sentences : public inmerge_filter {
public:
    bool cp(xstring& piece) override {
        text.resize(0);
        return rest.cp(piece);
    }
    filter* resume() override { return open ? &rest : nullptr; }

private:
    struct follower : filter {
        explicit follower(sentences& all) : all(all) {}
        bool cp(xstring& piece) override {
            all.text.append(piece);
            const char last = piece.data[piece.length - 1];
            all.open = last != '.';
            if (!all.open) piece = all.text;
            return last != '!';
        }
        sentences& all;
    };

    xstring text;
    bool open = false;
    follower rest{*this};
};

struct answer : proto_cp {
    bool cp(xstring& data) override {
        data = "<" + data + ">";
        return data.length > 3;
    }
};

struct counter : decoder {
    explicit counter(int& seen) : seen(seen) {}
    bool decrypt(xstring&) const override { return ++seen; }
    int& seen;
};

TEST(filter_chain, pieces_become_one_message) {
    const struct {
        const char* name;
        std::vector<const char*> pieces;
        std::vector<flow> flows;
        const char* reply;
    } cases[] = {
        {"one piece", {"Hi."}, {flow::done}, "<Hi.>"},
        {"three pieces", {"He", "llo", "."}, {flow::more, flow::more, flow::done}, "<Hello.>"},
        {"refused", {"No!"}, {flow::failed}, "No!"},
        {"refused later", {"No", "!"}, {flow::more, flow::failed}, "!"},
        {"nothing to send", {"."}, {flow::failed}, "<.>"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        int decoded = 0;
        in_filter_chain chain(true, false, std::make_unique<sentences>(),
                              std::make_unique<answer>(), std::make_unique<counter>(decoded));
        chain.enable_cout(true);  // there is none
        xstring data;
        for (size_t i = 0; i < c.pieces.size(); ++i) {
            data = c.pieces[i];
            EXPECT_EQ(chain.push(data), c.flows[i]);
        }
        EXPECT_EQ(data, c.reply);
        EXPECT_EQ(decoded, 1);
    }
}

TEST(filter_chain, console_shows_a_message_once) {
    in_filter_chain in(false, true, std::make_unique<sentences>(), std::make_unique<answer>(),
                       std::make_unique<decoder>());
    out_filter_chain out(true, true, std::make_unique<outmerge_filter>(),
                         std::make_unique<encoder>());
    testing::internal::CaptureStdout();
    for (const char* piece : {"He", "llo."}) {
        xstring data = piece;
        if (in.push(data) == flow::done) out.push(data);
    }
    out.enable_cout(false);
    xstring data = "silent";
    EXPECT_EQ(out.push(data), flow::done);
    EXPECT_EQ(testing::internal::GetCapturedStdout(),
              "He3c48656c 6c6f2e3e" + std::string(62, ' ') + "<Hello.>\n");
}

TEST(hex_mode, text_form) {
    comm_st::hex_mode mode;
    EXPECT_EQ(mode.as_str(), "1:8:4:1:1");
    mode = {.first = 0, .second = 0, .group = 16, .gap = 2, .factor = 3};
    EXPECT_EQ(mode.as_str(), "0:16:3:2:0");
}

}  // namespace
