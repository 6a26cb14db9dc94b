// The SMK's attributes as they are stored and mirrored. Only the redundancy transfer writes the
// backups ("Bk").
#pragma once

#include <Ethernet/LanPdus.h>
#include <HseOd/MibRecords.h>
#include <HseSmk/SmPdus.h>

namespace hse {

struct SmkAttribs {
    be32 hse_repeatTime = MAX_REPEAT_TIME; ///< ms between two annunciations
    be32 stateCounter = 0;                 ///< of the changes that hosts should notice
    std::uint8_t dup_detection_state = 0;
    std::uint8_t spare[3]{};
};
static_assert(sizeof(SmkAttribs) == 12);

struct RedSmParams {
    be16 lan_redundancy_port = 0;
    be16 max_dev_index = MAX_DEVICE_INDEX;
    be16 deviceIndex = 0; ///< as assigned
    be16 spare = 0;
    SLanInformation information{}; ///< zeros until a host has put some
};
static_assert(sizeof(RedSmParams) == 88);

extern SmkAttribs sNonVolSmkAttribs, sNonVolSmkAttribsBk;
extern RedSmParams sNonVolRedSmParams, sNonVolRedSmParamsBk;
extern DeviceIdentification sDeviceIdentificationBk;

/// A pair has two device indexes, the assigned one and the next. Answers the one that a module has
/// whose partner has `index`.
constexpr std::uint16_t partnersDeviceIndex(std::uint16_t assigned, std::uint16_t index) {
    return assigned != 0 && index == assigned ? assigned + 1 : assigned;
}

} // namespace hse
