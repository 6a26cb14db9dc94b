// One bit for each configured VCR, changed by the NMA's command thread.

#include "vcrs/SubscriptionPaths.h"

#include <CommLib/Trace.h>
#include <HseNma/NmibRecords.h>
#include <Redund/Redundancy.h>

#include <bitset>

namespace hse {
namespace {

std::bitset<CONFIGURED_VCRS.capacity> goodPaths;
bool badPaths = true; ///< what the redundancy was told last

} // namespace

void InitSubscriptionTimeoutArray() {
    goodPaths.reset();
    badPaths = true;
}

void removeSubscriptionPath(std::uint32_t odIndex) {
    trace(Log::Subscriptions, "SetBadSubscriptionPath received for HSE VCR %u.", odIndex);
    goodPaths.reset(odIndex - CONFIGURED_VCRS.first());
}

void SetBadSubscriptionPath(std::uint32_t odIndex) {
    removeSubscriptionPath(odIndex);
    if (badPaths || goodPaths.any())
        return;
    trace(Log::Subscriptions, "SetBadSubscriptionPath propagating for HSE VCR %u.", odIndex);
    redundancy().RedundHSESubscriptionTimeoutInd();
    badPaths = true;
}

void SetGoodSubscriptionPath(std::uint32_t odIndex) {
    trace(Log::Subscriptions, "SetGoodSubscriptionPath received for HSE VCR %u.", odIndex);
    goodPaths.set(odIndex - CONFIGURED_VCRS.first());
    if (!badPaths)
        return;
    trace(Log::Subscriptions, "SetGoodSubscriptionPath propagating for HSE VCR %u.", odIndex);
    redundancy().RedundHSESubscriptionRecoveryInd();
    badPaths = false;
}

} // namespace hse
