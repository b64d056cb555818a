#include "server/sql_s_filter.h"

namespace vor {

// Abandons the frame that is being collected: the next piece begins a new one. Returns the flag
// that says whether more of a frame must come.
bool* sql_s_follow_parser::release() {
    session.packet.in_progress = false;
    return &session.packet.in_progress;
}

}  // namespace vor
