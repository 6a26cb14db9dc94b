/*
 * Reads and changes the identities of modules by requests to their system management port. A
 * request goes either to one module, which must answer, or to the group, where answers are
 * gathered for a fixed time and handed to a callback that can end the search. Both ways yield a
 * Device, and its identity is the basis for what follows: it decides who is a partner or a rival,
 * and its id and tag go back to the module in requests that change it. Such an identity should
 * therefore be fresh, which is why several functions identify the module first.
 */
#include "talk/Devices.h"

#include <tools/UsualModule.h>

namespace hsehost {
namespace {

void askSmk(const Address& module, hse::ServiceWord service, Bytes parameters) {
    // The default interval equals the endpoint's default patience, so the request is sent just
    // once. That matters because these requests change the module.
    Endpoint::to(module, hse::SM_PORT).ask(service, hse::SMK_FDA_ADDRESS, parameters);
}

/// Asks the group some times, and gives `take` every answer until it says that it has enough.
template <typename Take>
void askAll(const Address& near, int times, Take take) {
    Endpoint all = Endpoint::toGroup(near, hse::SM_PORT);
    for (; times > 0; --times) {
        all.send(hse::SM_IDENTIFY, hse::SMK_FDA_ADDRESS, {});
        // The end is fixed before the first answer, so many answers cannot prolong a round: it
        // takes at most 1 s, and three rounds at most about 3 s. Invoke ids are not compared, so a
        // late answer to an earlier round counts too, and `take` may see a module more than once.
        for (const auto end = Clock::now() + REPETITION; const auto answer = all.receive(end);) {
            const auto identity = hse::recordOf<hse::SDevAnnunMsgPar>(answer->parameters);
            if (identity && take(Device{answer->sender, *identity}))
                return;
        }
    }
}

template <typename Condition>
std::optional<Device> findFirst(const Address& near, Condition isWanted) {
    // Asks again only while nothing suitable has answered, which makes up for a lost datagram. The
    // first match ends the search.
    std::optional<Device> found;
    askAll(near, 3, [&](const Device& device) {
        if (isWanted(device))
            found = device;
        return found.has_value();
    });
    return found;
}

void setAssignment(const Device& device, const std::string& tag, std::uint16_t index,
                   std::uint8_t redundancyState) {
    const hse::SDevAnnunMsgPar& present = device.identity;
    askSmk(device.address, hse::SM_SET_ASSIGNMENT_INFO,
           bytesOf(hse::SSetAssignReqMsgPar{.deviceId = present.deviceId,
                                            .pdTag = hse::padded<32>(tag),
                                            .redundancyState = redundancyState,
                                            .lanRedundancyPort = hse::LAN_REDUNDANCY_PORT,
                                            .repeatTime = hse::MAX_REPEAT_TIME,
                                            .deviceIndex = index,
                                            .maxDeviceIndex = hse::MAX_DEVICE_INDEX,
                                            .operationalAddress = present.operationalAddress}));
}

/// Whether two modules with one tag can be a pair: one of them may have no role yet. Devices that
/// know no pairs report less.
bool mayBePair(const Device& one, const Device& other) {
    // If the lower state is at least D3_PRIMARY, the higher one is as well. Equal states, such as
    // two primaries, make no pair.
    const auto [lower, higher] =
        std::minmax(one.identity.redundancyState, other.identity.redundancyState);
    return lower >= hse::D3_PRIMARY && lower != higher;
}

/// A pair has one tag and neighbouring indexes. Two that only share a tag are rivals.
bool bearNamesOfPair(const Device& one, const Device& other) {
    // The indexes are subtracted as int, so the order does not matter: 20 and 21 can be a pair, 20
    // and 22 cannot.
    return one.tag() == other.tag() &&
           std::abs(one.identity.deviceIndex - other.identity.deviceIndex) <= 1;
}

/// The tag or the index, if another module has it; empty for none. The partner of a pair may have
/// both. A module answers from one address, by whichever it is asked.
std::string sharedWith(const Device& other, const Device& device, const std::string& tag,
                       std::uint16_t index) {
    if (other.identity.operationalAddress == device.identity.operationalAddress)
        return "";
    if (other.tag() == tag)
        return mayBePair(device, other) ? "" : "tag " + tag;
    // The index of a module without a tag does not count. This is reached only when the tags
    // differ, so the partner of a pair is never reported for its index.
    return !other.tag().empty() && other.identity.deviceIndex == index
               ? "index " + std::to_string(index)
               : "";
}

} // namespace

Device identify(const Address& module) {
    // Asking changes nothing, so the request is repeated every second until the patience ends.
    // Then it throws Silence.
    const Message answer = Endpoint::to(module, hse::SM_PORT)
                               .ask(hse::SM_IDENTIFY, hse::SMK_FDA_ADDRESS, {}, REPETITION);
    return {module, answered<hse::SDevAnnunMsgPar>(answer.parameters)};
}

std::vector<Device> findDevices(const Address& near) {
    std::vector<Device> devices;
    askAll(near, 1, [&](const Device& device) {
        devices.push_back(device);
        return false;
    });
    std::ranges::sort(devices, {}, &Device::address);
    return devices;
}

std::optional<Device> findOther(const Address& module, const std::string& tag) {
    return findFirst(module, [&](const Device& device) {
        return device.address != module && device.tag() == tag && !isStandby(device);
    });
}

Device findActing(const Address& module, Device& known) {
    // Refers to `known` rather than copying it, so a search after the update below uses the newest
    // tag and index.
    const auto findPartner = [&] {
        return findFirst(module, [&](const Device& device) {
            return device.address != module && acts(device) && bearNamesOfPair(device, known);
        });
    };
    try {
        const Device device = identify(module);
        if (!device.tag().empty())
            known = device;
        // A module that has lost its tag differs from `known`, so its partner is sought even
        // though it may claim to act. Without a partner, the module itself is returned, whatever
        // its state.
        return device.tag() == known.tag() && acts(device) ? device
                                                           : findPartner().value_or(device);
    } catch (const Silence&) {
        // Only silence leads here; a refusal goes on to the caller. If no partner acts either, the
        // first error is passed on.
        if (const auto partner = findPartner())
            return *partner;
        throw;
    }
}

void clearAssignment(const Device& device) {
    askSmk(device.address, hse::SM_CLEAR_ASSIGNMENT_INFO,
           bytesOf(hse::SClearAssignReqMsgPar{device.identity.deviceId, device.identity.pdTag}));
}

void checkAddressee(const Device& device, const std::string& tag, std::uint16_t index) {
    const std::string module = "the module at " + bsp::dotted(device.address);
    if (isStandby(device))
        throw Failure(module + " takes no file" + tools::STANDBY_REFUSES);
    if (!device.tag().empty() && device.tag() != tag)
        throw Failure("the file is for " + tag + ", and " + module + " is " + device.tag() +
                      ": name the right one with --module, or take its tag away with "
                      "\"qkrm-blocks clear\"");
    // For a file with index 20, a module at 20 gives 0 and one at 21 gives 1, and both pass at
    // once. One at 19 gives -1 and goes through the search of the network.
    const int behind = device.identity.deviceIndex - index; // of a pair, it may be the second one
    if (device.tag() == tag && (behind == 0 || behind == 1))
        return;
    for (const Device& other : findDevices(device.address))
        if (const std::string what = sharedWith(other, device, tag, index); !what.empty())
            throw Failure("the module at " + bsp::dotted(other.address) + " has the " + what +
                          ": give this one another, or switch that one off first");
}

Device assign(const Address& module, const std::string& tag, std::uint16_t index) {
    const Device device = identify(module);
    const hse::SDevAnnunMsgPar& present = device.identity;
    // A module marked as a duplicate gets the request even if tag and index are right. Afterwards
    // it is asked again, so the caller sees what it has really taken.
    if (device.tag() == tag && present.deviceIndex == index && present.duplicateState == 0)
        return device;
    setAssignment(device, tag, index, hse::D3_P_NO_CHANGE);
    return identify(module);
}

void restoreAssignment(const Device& before) {
    try {
        // Clearing needs the tag that the module has now, not the empty one from before, hence the
        // new identify.
        if (before.tag().empty())
            clearAssignment(identify(before.address));
        else
            assign(before.address, before.tag(), before.identity.deviceIndex);
    } catch (const Failure&) { // what came before it is the one to tell
    }
}

void tellRivals(const Device& device, const std::vector<Device>& all) {
    // The device itself may be in the list: sharedWith passes over it by its operational address.
    for (const Device& other : all)
        if (const std::string what =
                sharedWith(other, device, device.tag(), device.identity.deviceIndex);
            !what.empty())
            tools::warn("the module at " + bsp::dotted(other.address) + " has the " + what +
                        " too: give one of them another");
}

void switchOver(const Device& device) {
    if (device.identity.redundancyState != hse::D3_PRIMARY || device.tag().empty())
        throw Failure("only the ACTIVE module of a pair that has a tag can switch over");
    try {
        // Tag and index are sent unchanged, so the role is all that the request alters.
        setAssignment(device, device.tag(), device.identity.deviceIndex, hse::D3_SECONDARY);
    } catch (Refusal& refusal) {
        // The refusal is caught by reference, so the rethrown one carries the new text.
        refusal.explain("the STANDBY lacks something yet, the roles have just changed, or there is "
                        "no partner. It has all about a minute after the last change; "
                        "\"qkrm-blocks show\" tells the pair's state");
        throw;
    }
}

} // namespace hsehost
