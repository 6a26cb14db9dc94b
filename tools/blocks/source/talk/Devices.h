// Finds modules in the network, and gives them tag and index, by system management.
#pragma once

#include "talk/Requests.h"
#include <HseSmk/SmPdus.h>

namespace hsehost {

struct Device {
    Address address;
    hse::SDevAnnunMsgPar identity;

    std::string tag() const { return unpadded(identity.pdTag); }
};

Device identify(const Address& module);
/// All modules in the network of that address, in the order of their addresses.
std::vector<Device> findDevices(const Address& near);
/// Another module in the network, by its tag; the given one may have it by mistake. Of a pair it is
/// the one that acts.
std::optional<Device> findOther(const Address& module, const std::string& tag);
/// The module, or its partner while that one acts. `known` is the module as it was when it had a
/// tag last: by that, this also finds the partner of one that is silent or new.
Device findActing(const Address& module, Device& known);

/// Of a pair, one acts. The other one is its STANDBY, or has no role yet.
inline bool acts(const Device& device) {
    return device.identity.redundancyState < hse::D3_SECONDARY;
}
inline bool isStandby(const Device& device) {
    return device.identity.redundancyState == hse::D3_SECONDARY;
}

/// Takes tag and index away. The module forgets its schedule, sessions and VCRs with them.
void clearAssignment(const Device& device);
/// Fails unless a file for that tag and index may be for the module. Another device's would replace
/// all that the module does. With the tag or index of another module in the network it would send
/// its values in that one's name.
void checkAddressee(const Device& device, const std::string& tag, std::uint16_t index);
/// Gives a module tag and index, unless it has them. That also ends the mark of one that has met
/// another with the same; it gets the mark again where that one is still there.
Device assign(const Address& module, const std::string& tag, std::uint16_t index);
/// Gives a module back the tag and index that it had, or none.
void restoreAssignment(const Device& before);
/// Warns of those modules that have the device's tag or index, too.
void tellRivals(const Device& device, const std::vector<Device>& all);
/// Asks the ACTIVE of a synchronised pair to change roles with its partner.
void switchOver(const Device& device);

} // namespace hsehost
