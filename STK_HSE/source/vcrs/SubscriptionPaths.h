// Which subscribers receive. The redundancy hears once when the last of them has timed out, and
// once when the first of them receives again. A VCR that never received counts as a bad path.
#pragma once

#include <cstdint>

namespace hse {

/// All paths are bad, and the redundancy is taken to know it.
void InitSubscriptionTimeoutArray();
// These take the OD index of a configured VCR.

void SetBadSubscriptionPath(std::uint32_t odIndex);
void SetGoodSubscriptionPath(std::uint32_t odIndex);
/// The VCR has gone: its path is bad, but nothing has failed.
void removeSubscriptionPath(std::uint32_t odIndex);

} // namespace hse
