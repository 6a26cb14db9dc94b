// Start values and change counts of the shared management objects.

#include <HseOd/Smib.h>

#include <HseNma/NmibRecords.h>
#include <HseOd/ShellSide.h>
#include <bsp/KeptMemory.h>
#include <labeling/Identity.h>

namespace hse {

NV_MIRRORED VersionNumbers aulListOfVersionNumbers;
NV_MIRRORED SyncAndScheduling sSyncAndScheduling;
NV_MIRRORED DeviceIdentification sDeviceIdentification;
NV_COLDZ VfdReference aasSmVfdRefHse[VFDS];

IpField aulOperationIpAddress;
IpField aaulLocalIpAddressArray[2];
std::array<std::uint8_t, 48> aucLastSNTPMessage;
std::array<be32, 8> aulSNTPTimestamps;
NmaConfigurationAccess sCurrentNmaConfigurationAccess;
NmaConfigurationAccess sPreviousNmaConfigurationAccess;

namespace {

constexpr std::uint32_t CAPABLE_CLASS = 3;
constexpr std::uint8_t FIELD_DEVICE = 64;

void InitializeHseSmibWithDefault(Restore kind) {
    aulListOfVersionNumbers.all = 0;
    aulListOfVersionNumbers.applicationVfdReference = FUNCTION_BLOCK_VFD;
    aulListOfVersionNumbers.applicationChanges = 0;
    sSyncAndScheduling = {};
    // A memory that was just erased has no tag to keep.
    if (kind == Restore::Defaults || sDeviceIdentification.pdTag == Tag{})
        odUpdatePdTag(BLANK_TAG);
    sDeviceIdentification.deviceIndex = 0;
    sDeviceIdentification.spare = 0;
    for (VfdReference& vfd : aasSmVfdRefHse)
        vfd.tag = BLANK_TAG;
}

/// Whether a write of this management object, from the NM characteristics on, changes the NMIB.
bool isNmibConfiguration(std::uint16_t index) {
    const auto belongsTo = [index](const NmibList& list) {
        return index >= list.header && index <= list.last();
    };
    return index == OD_NM_CHARACTERISTICS || index >= od::BRIDGE_CHARACTERISTICS ||
           belongsTo(CONFIGURED_SESSIONS) || belongsTo(SESSION_STATISTICS) ||
           belongsTo(CONFIGURED_VCRS) || belongsTo(VCR_STATISTICS);
}

} // namespace

void InitializeHseSmib(Restore kind) {
    if (kind != Restore::Stored)
        InitializeHseSmibWithDefault(kind);
    VersionNumbers& versions = aulListOfVersionNumbers;
    versions.h1Vfds = versions.h1Interfaces = 0;
    versions.applicationVfds = versions.managementVfd = 1;
    versions.nmibChanges = versions.smibChanges = 0;
    sSyncAndScheduling.capableClass = CAPABLE_CLASS;
    sDeviceIdentification.deviceType = FIELD_DEVICE;
    aulOperationIpAddress = {};
    std::ranges::fill(aaulLocalIpAddressArray, IpField{});
    for (const Vfd vfd : {MANAGEMENT_VFD, FUNCTION_BLOCK_VFD})
        aasSmVfdRefHse[vfd] = {vfd, aasSmVfdRefHse[vfd].tag, vfd, 0};
    shellSide.initializeSchedules(kind);
}

void InitializeHseNmib(Restore kind) {
    sCurrentNmaConfigurationAccess = sPreviousNmaConfigurationAccess = {};
    shellSide.initializeBridge(kind);
}

void odUpdatePdTag(const Tag& tag) {
    sDeviceIdentification.pdTag = tag;
    std::ranges::copy(tag, aaucSmPdTag);
}

void UpdateHseListVersionNumbers(Vfd vfd, std::uint16_t index) {
    VersionNumbers& versions = aulListOfVersionNumbers;
    if (vfd == FUNCTION_BLOCK_VFD)
        ++versions.applicationChanges;
    else if (index < OD_NM_CHARACTERISTICS)
        ++versions.smibChanges;
    else if (isNmibConfiguration(index))
        ++versions.nmibChanges;
    else
        return;
    ++versions.all;
}

} // namespace hse
