// What the keys of a page know of the request that it answers.
#pragma once

#include <string>

namespace web {

struct Context {
    std::string status; ///< what a submitted form was told: "CFGSTAT"
    bool mayAct = true; ///< false: no restart, and no call at the FTP server
};

} // namespace web
