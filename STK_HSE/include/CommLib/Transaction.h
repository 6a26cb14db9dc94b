// What the answer to a confirmed FMS request needs to find its way back.
//
// Each automatic session has its own records, so no host can use up another one's. A request is
// outstanding for exactly as long as somebody holds its transaction.
#pragma once

#include <CommLib/Pool.h>
#include <CommLib/Wire.h>

namespace hse {

struct xaction_to_wrapper {
    std::uint32_t sessionOdIndex = 0;
    std::uint32_t vcrOdIndex = 0;
};

using Transaction = Pooled<xaction_to_wrapper>;

class CTransactionManager {
public:
    static constexpr std::uint32_t FIRST_SESSION = 901;
    static constexpr std::size_t SESSIONS = 5;
    static constexpr std::size_t PER_SESSION = 50;

    /// A transaction of that automatic session, or null when all of them are out.
    Transaction Get(std::uint32_t sessionOdIndex);
    /// How many of the session's records are free.
    std::size_t Count(std::uint32_t sessionOdIndex) const;
    std::size_t Outstanding(std::uint32_t sessionOdIndex) const {
        return PER_SESSION - Count(sessionOdIndex);
    }

private:
    std::array<CHsePool<xaction_to_wrapper, PER_SESSION>, SESSIONS> _pools;
};

extern CTransactionManager xactionManager;

} // namespace hse
