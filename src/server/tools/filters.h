// Names for filters by what they do in a chain (server/filter_chain.h).

#pragma once

#include "server/filter_chain.h"

namespace vor {

using proto_parser = filter;  // makes messages out of what was received
using proto_packer = filter;  // makes what is sent out of replies

// Shows the data and passes it on.
class printer : public filter {
public:
    bool cp(xstring& data) override {
        print(data);
        return true;
    }
    virtual bool print(const xstring&) const { return true; }
};

}  // namespace vor
