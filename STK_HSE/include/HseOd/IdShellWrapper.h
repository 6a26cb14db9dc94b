// What the SMK cannot answer from its own tables: a Find Tag Query for a VFD, a block or a
// parameter. The device has no fieldbus ports, so the answer comes at once, in the SMK's thread.
#pragma once

#include <CommLib/Message.h>

namespace hse {

class CIDShellWrapper {
public:
    /// Gives a query of type 1 to 4 back with the parameters of its reply, which has no selector
    /// when nothing was found. Header, address and PD tag are left to the SMK. Null for any other
    /// message.
    static Message localFDASMKServiceReq(Message query);
};

} // namespace hse
