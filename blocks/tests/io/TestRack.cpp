/*
 * Implements the channel services and the I/O server on a map of points, so that I/O blocks run
 * without hardware. A test plugs a point, keeps the reference and changes its result or values;
 * the services look the same point up by channel number and answer from it. Calls that name a
 * channel nobody plugged are refused.
 */
#include "TestRack.h"

#include <rackio/BlocksImage.h>
#include <rackio/ModuleAreas.h>
#include <rackio/PowerSupply.h>

#include <algorithm>
#include <cmath>

namespace {

std::uint8_t typeOf(std::uint16_t channel) {
    const IOChannel place(channel);
    return sModuleInfo[place.rack * IO_SLOTS + place.slot].type;
}

testRack::Point* find(std::uint16_t channel) {
    const auto found = testRack::points.find(channel);
    return found == testRack::points.end() ? nullptr : &found->second;
}

// Slot, group and point take one decimal digit each: 3, 1, 0, 2 gives channel 3102. A value above
// 9 would run into the next place.
std::uint16_t number(std::uint8_t rack, std::uint8_t slot, std::uint8_t group, std::uint8_t point) {
    return static_cast<std::uint16_t>(rack * 1000 + slot * 100 + group * 10 + point);
}

} // namespace

testRack::Point& testRack::plug(std::uint16_t channel, std::uint8_t type) {
    const IOChannel place(channel);
    sModuleInfo[place.rack * IO_SLOTS + place.slot].type = type;
    // Makes a point only if the channel has none; otherwise the existing one comes back as it
    // stands. References into a std::map stay valid when further points are added.
    Point& point = points[channel];
    if (type != IO_8TEMP)
        point.items[HC_UNITS] = {MILLIAMPERE >> 8, MILLIAMPERE & 0xFF};
    return point;
}

// --- channel services ----------------------------------------------------------------------------

HcResult blocks::RdAi(FloatStatus& value, std::uint16_t channel) {
    const auto* point = find(channel);
    // HC_NOT_ALLOWED leaves the caller's value untouched, whereas another failure such as
    // HC_FAULTY still delivers the point's value along with the result.
    if (!point || point->result == HC_NOT_ALLOWED)
        return HC_NOT_ALLOWED;
    value = point->analog;
    return point->result;
}
HcResult blocks::RdDi(DiscreteStatus& value, std::uint16_t channel) {
    const auto* point = find(channel);
    if (!point || point->result == HC_NOT_ALLOWED)
        return HC_NOT_ALLOWED;
    value = point->discrete;
    return point->result;
}
HcResult blocks::WrAo(const FloatStatus& value, std::uint16_t channel) {
    auto* point = find(channel);
    if (!point)
        return HC_NOT_ALLOWED;
    // NaN and infinity are turned down before the point's own result counts, so they never get
    // into the stored value.
    if (!std::isfinite(value.value))
        return HC_FAULTY;
    // A failing point keeps the last value that was written while it was HC_DONE.
    if (point->result == HC_DONE)
        point->analog = value;
    return point->result;
}
HcResult blocks::WrDo(const DiscreteStatus& value, std::uint16_t channel) {
    auto* point = find(channel);
    if (!point)
        return HC_NOT_ALLOWED;
    if (point->result == HC_DONE)
        point->discrete = value;
    return point->result;
}

HcResult blocks::HcChkCh(std::uint16_t channel, HcChannelType, std::uint8_t value) {
    auto* point = find(channel);
    // A value other than 0 binds the point and is refused if it is bound already; 0 releases it
    // and succeeds even if it was free.
    if (!point || (value && point->bound))
        return HC_REFUSED;
    point->bound = value != 0;
    return HC_DONE;
}

HcResult blocks::HcWrConfig(std::uint16_t channel, HcItem item,
                            std::span<const std::uint8_t> data) {
    auto* point = find(channel);
    if (!point)
        return HC_NO_MODULE;
    // Items other than the units take 1211, an accepted code, so that the check below can refuse
    // units alone.
    const std::uint16_t units = item == HC_UNITS ? ByteReader(data).take<be16>() : be16{1211};
    if (units != 1211 && units != 1240)
        return HC_REFUSED;
    point->items[item].assign(data.begin(), data.end());
    return HC_DONE;
}
HcResult blocks::HcRdConfig(std::uint16_t channel, HcItem item, std::span<std::uint8_t> room) {
    const auto* point = find(channel);
    if (!point || !point->items.contains(item))
        return HC_NO_MODULE;
    // Copies the item in its full stored length, so the room must be at least that long. The check
    // for the item comes first because at() throws for a missing key.
    std::ranges::copy(point->items.at(item), room.begin());
    return HC_DONE;
}

// --- the I/O server ------------------------------------------------------------------------------

void IOSIniDownload(IOClient) {}
void IOSEndDownload(IOClient) {}
ConfigPhase phaseOf(IOClient) {
    return testRack::phase;
}
bool IsRackStatusPS_EnableInOut() {
    return true;
}
SlotUse chkRackSlot(std::uint8_t rack, std::uint8_t slot, IOClient) {
    const std::uint8_t type = typeOf(number(rack, slot, 0, 0));
    return {type == IO_NONE ? SlotHolder::Nobody : SlotHolder::ThisClient, type};
}
bool IOSClaimsPoint(std::uint8_t, std::uint8_t, std::uint8_t, std::uint8_t, IOClient) {
    return false;
}
// Does not look at the claimed flag: a point that a block has claimed still counts as free here.
PointHolder chkPointAvailable(std::uint8_t, std::uint8_t, std::uint8_t, std::uint8_t, IOClient) {
    return PointHolder::Nobody;
}
bool IOSAddMIOPoint(std::uint8_t rack, std::uint8_t slot, std::uint8_t group, std::uint8_t point,
                    IOClient) {
    auto* found = find(number(rack, slot, group, point));
    if (found)
        found->claimed = true;
    return found != nullptr;
}
void IOSDelMIOPoint(std::uint8_t rack, std::uint8_t slot, std::uint8_t group, std::uint8_t point,
                    IOClient) {
    if (auto* found = find(number(rack, slot, group, point)))
        found->claimed = false;
}
