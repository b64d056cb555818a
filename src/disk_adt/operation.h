// One operation on a store, by scope: what is not committed is taken back, also when an exception
// passes. Operations nest: several tree operations within one are whole or absent together.

#pragma once

#include "disk_adt/node_store.h"

namespace vor::disk_adt {

class operation {
public:
    explicit operation(node_store& store) : store(store) { store.begin_op(); }
    ~operation() {
        if (!open) return;
        store.fail();
        (void)store.cancel_log();
    }
    operation(const operation&) = delete;
    operation& operator=(const operation&) = delete;

    // False: the store is as before, or will be when the outermost operation ends. No pointer from
    // view or edit holds any more.
    [[nodiscard]] bool commit() {
        open = false;
        const bool done = store.cancel_log();
        store.ease();
        return done;
    }

private:
    node_store& store;
    bool open = true;
};

}  // namespace vor::disk_adt
