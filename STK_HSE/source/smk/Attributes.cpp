// The SMK's attributes. They live in the images and in the SMIB, with no copy beside them, so what
// is announced, stored and mirrored cannot drift apart.

#include "smk/Smk.h"

#include "lan/Lre.h"
#include "stack/Segments.h"
#include "time/SntpClient.h"
#include "transport/EPAgent.h"
#include <CommLib/Persistence.h>
#include <CommLib/Trace.h>
#include <HseNma/NmaAgent.h>
#include <HseOd/ShellSide.h>
#include <Platform/Persistency.h>
#include <Platform/RealTimeClock.h>
#include <Redund/Redundancy.h>
#include <bsp/KeptMemory.h>

namespace hse {

SmkAttribs sNonVolSmkAttribs, sNonVolSmkAttribsBk;
RedSmParams sNonVolRedSmParams, sNonVolRedSmParamsBk;
DeviceIdentification sDeviceIdentificationBk;

namespace {

HSE_COUNTER(numOfAnnunciationRequests);

constexpr std::uint8_t DEVICE_TYPE_PREFIX = 0x02;
constexpr std::array<char, 16> RECORD_HEAD{'S', 'M', 'K', ' '};

/// What tag and index were before the assignment that the file does not have yet.
struct FormerIdentification {
    be32 voidSince; ///< the write of the file; 0 for none
    be16 deviceIndex;
    Tag pdTag;
};
NV_COLDZ FormerIdentification former;

/// Stores a value; one that differs moves the counter.
template <typename Field, typename Value>
void change(Field& field, const Value& value, be32& counter = sNonVolSmkAttribs.stateCounter) {
    if (field == value)
        return;
    field = value;
    ++counter;
    SetContextChanging();
}

/// Whether an assignment leaves the index as it is. Of a pair's two indexes the ACTIVE has either,
/// as the roles may have changed since they were assigned. A host that repeats what the ACTIVE
/// announces changes neither; one that repeats the assigned index does so only for a module alone,
/// which gives the second one back.
bool Se_CheckDevIdxIsInRange(std::uint16_t index) {
    const std::uint16_t assigned = sNonVolRedSmParams.deviceIndex;
    const std::uint16_t held = sDeviceIdentification.deviceIndex;
    trace(
        Log::Progress,
        "Smk::Se_Check_DevIdxIsInRange: original_value (%d), assign_value (%d), cur_dev_index (%d)",
        assigned, index, held);
    if (assigned == 0 || (held != assigned && held != assigned + 1))
        return false;
    const bool secondary = CoDeviceRedundancyState() == Role::Secondary;
    return index == (secondary ? partnersDeviceIndex(assigned, held) : held) ||
           (index == assigned && !redundancy().RedundDeviceIsStandAlone());
}

void Set_dev_index(std::uint16_t index) {
    if (Se_CheckDevIdxIsInRange(index))
        return;
    sNonVolRedSmParams.deviceIndex = index;
    const bool secondary = CoDeviceRedundancyState() == Role::Secondary;
    change(sDeviceIdentification.deviceIndex, static_cast<std::uint16_t>(index + secondary));
}

} // namespace

// --- the annunciation ----------------------------------------------------------------------------

SDevAnnunMsgPar Smk::CopyAnnunPar() const {
    return {
        .stateCode = smkStateCode,
        .deviceType =
            static_cast<std::uint8_t>(DEVICE_TYPE_PREFIX | sDeviceIdentification.deviceType),
        .redundancyState = RedundGetDeviceRedundancyState(),
        .duplicateState = sNonVolSmkAttribs.dup_detection_state,
        .deviceIndex = sDeviceIdentification.deviceIndex,
        .maxDeviceIndex = sNonVolRedSmParams.max_dev_index,
        .operationalAddress = aulOperationIpAddress,
        .deviceId = sDeviceIdentification.deviceId,
        .pdTag = sDeviceIdentification.pdTag,
        .repeatTime = sNonVolSmkAttribs.hse_repeatTime,
        .lanRedundancyPort = sNonVolRedSmParams.lan_redundancy_port,
        .checkBits = _checkBits,
        .stateCounter = sNonVolSmkAttribs.stateCounter,
        .versionNumber = aulListOfVersionNumbers.all,
        .versionEntries = 0,
    };
}

void Smk::Pr_SM_DeviceAnnunciationReq() {
    Message message =
        BuildMessage(SM_DEVICE_ANNUNCIATION, bytesOf(CopyAnnunPar()), SMK_FDA_ADDRESS);
    if (!message)
        return;
    trace(Log::SmServices, "HSE SMK sending ANNUNCIATION ...");
    ++numOfAnnunciationRequests;
    message->peer = {_theEPAgent->getMulticastIp(), ANNUNCIATION_PORT};
    _theEPAgent->sender().Send(std::move(message));
}

void Smk::announce() {
    Pr_SM_DeviceAnnunciationReq();
    if (takesRequests())
        _repeatTimer.set(inRepeatRange(sNonVolSmkAttribs.hse_repeatTime));
}

// --- the assignment ------------------------------------------------------------------------------

void Smk::beginAssignment() {
    const std::uint32_t nextWrite = persistencyWrites() + 1;
    if (former.voidSince == nextWrite)
        return;
    former.voidSince = 0;
    bsp::orderStores();
    former.deviceIndex = sDeviceIdentification.deviceIndex;
    former.pdTag = sDeviceIdentification.pdTag;
    bsp::orderStores();
    former.voidSince = nextWrite;
}

void Smk::takeBackHalfAssignment() {
    if (former.voidSince != persistencyWrites() + 1)
        return;
    odUpdatePdTag(former.pdTag);
    sDeviceIdentification.deviceIndex = former.deviceIndex;
    former.voidSince = 0;
}

void Smk::AcSet_Assigment_Data(const SSetAssignReqMsgPar& wanted) {
    beginAssignment();
    clearDuplicates(static_cast<std::uint8_t>(~wanted.duplicateState));
    if (wanted.pdTag != sDeviceIdentification.pdTag) {
        odUpdatePdTag(wanted.pdTag);
        ++sNonVolSmkAttribs.stateCounter;
    }
    change(sNonVolSmkAttribs.hse_repeatTime, inRepeatRange(wanted.repeatTime));
    SoftAssertion(_lre.Ct_LO_SetAssignmentInfo(wanted.lanRedundancyPort, wanted.deviceIndex,
                                               wanted.maxDeviceIndex));
    AcChangeAddress(wanted.operationalAddress);
    SetContextChanging();
    savePersistencyNow(); // so that the host hears of nothing that a power loss would take back
}

void Smk::AcChangeAddress(const IpField& address) {
    aulOperationIpAddress = address;
    _theEPAgent->setOperationalAddress(address.ipv4);
}

void Smk::Ct_LO_SetRedParams(std::uint16_t port, std::uint16_t deviceIndex, std::uint16_t maximum) {
    change(sNonVolRedSmParams.max_dev_index, maximum);
    Set_dev_index(deviceIndex);
    change(sNonVolRedSmParams.lan_redundancy_port, port);
}

void Smk::Ct_LO_SetPutInfoParams(const SLanInformation& information) {
    trace(Log::Progress,
          "Smk::Ct_LO_SetPutInfoParams: agingTime=%u - diagMsgInterval=%u - maxSeqNumDiff=%d",
          information.agingTime.get(), information.diagMsgInterval.get(),
          information.maxSeqNumDiff);
    SLanInformation& held = sNonVolRedSmParams.information;
    change(held.maxSeqNumDiff, information.maxSeqNumDiff, held.version);
    change(held.flags, information.flags, held.version);
    change(held.diagMsgInterval, information.diagMsgInterval, held.version);
    change(held.agingTime, information.agingTime, held.version);
    for (const Interface interface : INTERFACES) {
        const auto& wanted = information.addresses[interface];
        change(held.addresses[interface].send, wanted.send, held.version);
        change(held.addresses[interface].receive, wanted.receive, held.version);
    }
}

void Smk::duplicateDetected(Duplicate what) {
    std::uint8_t& state = sNonVolSmkAttribs.dup_detection_state;
    if (state & what)
        return;
    change(state, static_cast<std::uint8_t>(state | what));
    if (_repeatTimer.running())
        announce();
}

void Smk::clearDuplicates(std::uint8_t bits) {
    std::uint8_t& state = sNonVolSmkAttribs.dup_detection_state;
    for (const Duplicate what : {DUPLICATE_PD_TAG, DUPLICATE_DEVICE_INDEX})
        change(state, static_cast<std::uint8_t>(state & ~(bits & what)));
}

void Smk::AcRestoreDefaults() {
    _sntpClient.stop_xmt();
    smkStateCode &= ~TIME_SYNCHRONISED;
    _ownQueryOpen = false;
    _theNma->RestoreDefaults();
    applyLocalTime();
    trace(Log::Progress, "Smk::Se_Set_SmkToFFDefaultInit.");
    former.voidSince = 0;
    sDeviceIdentification.deviceIndex = 0;
    InitConfig();
    _lre.follow();
}

// --- time ----------------------------------------------------------------------------------------

void Smk::applyLocalTime() {
    constexpr std::int32_t SECOND = 32000;
    constexpr std::uint32_t EPOCH = 63072000; ///< 1972, in seconds since 1970
    const SyncAndScheduling& sync = sSyncAndScheduling;
    setLocalTimeRule({sync.localTimeDifference / SECOND, sync.daylightDifference / SECOND,
                      static_cast<std::uint32_t>(EPOCH + sync.daylightStart / SECOND),
                      static_cast<std::uint32_t>(EPOCH + sync.daylightEnd / SECOND)});
}

void Smk::AcSetSntpClient() {
    applyLocalTime();
    const SyncAndScheduling& sync = sSyncAndScheduling;
    const bool started =
        _sntpClient.setNewParms(sync.requestInterval, sync.requestTimeout, sync.targetClass,
                                sync.primaryServer.ipv4, sync.secondaryServer.ipv4);
    if (sync.primaryServer.ipv4 == 0 && sync.secondaryServer.ipv4 == 0) {
        trace(Log::TimeSync, "SMKP: (SNTP_INVALID_TIMESYNCH_DATA).");
        Ct_LO_SetSynchState(false);
    } else {
        trace(Log::TimeSync, SoftAssertion(started) ? "SMKP: (SNTP_CLIENT_STARTED)."
                                                    : "SMKP: (SNTP_CLIENT_NOT_STARTED).");
    }
}

void Smk::Op_LO_Set_LastSNTPMsg(const SntpMessage& message, const SntpTimestamps& stamps) {
    aucLastSNTPMessage = std::bit_cast<decltype(aucLastSNTPMessage)>(message);
    aulSNTPTimestamps = std::bit_cast<decltype(aulSNTPTimestamps)>(stamps);
}

void Smk::Ct_LO_SetSynchState(bool synchronised) {
    if (synchronised == ((smkStateCode & TIME_SYNCHRONISED) != 0))
        return;
    smkStateCode ^= TIME_SYNCHRONISED;
    if (synchronised) {
        shellSide.FbsTimeSync(HseGet_SmCurrentTime());
    } else if (_repeatTimer.running()) {
        announce();
    }
}

// --- the stored record ---------------------------------------------------------------------------

void Smk::InitConfig() {
    sNonVolSmkAttribs = {};
    sNonVolRedSmParams = {};
}

bool Smk::GetConfig() {
    const auto head = readRecord<decltype(RECORD_HEAD)>();
    const auto attributes = readRecord<SmkAttribs>();
    if (!head || !std::equal(head->begin(), head->begin() + 4, RECORD_HEAD.begin()) ||
        !attributes) {
        trace(Log::Progress, " Smk::GetConfig calling Smk::InitConfig ");
        InitConfig();
        return false;
    }
    sNonVolSmkAttribs = *attributes;
    sNonVolRedSmParams = readRecord<RedSmParams>().value_or(sNonVolRedSmParams);
    return true;
}

bool Smk::SaveConfig() {
    return writeRecord(RECORD_HEAD) && writeRecord(sNonVolSmkAttribs) &&
           writeRecord(sNonVolRedSmParams);
}

/// Attributes that are out of range stay, and every annunciation tells which they are.
void Smk::Se_Set_SmkFromNonVolArea() {
    trace(Log::Progress, "Se_Set_SmkFromNonVolArea: Use Non-Volatile contents:");
    const std::uint32_t repeatTime = sNonVolSmkAttribs.hse_repeatTime;
    const std::uint16_t maximum = sNonVolRedSmParams.max_dev_index;
    const std::uint8_t duplicates = sNonVolSmkAttribs.dup_detection_state;
    const std::uint16_t port = sNonVolRedSmParams.lan_redundancy_port;
    _checkBits = 0;
    const auto check = [this](std::uint16_t bit, bool sound, const char* text, unsigned value) {
        if (!sound) {
            _checkBits |= bit;
            trace(Log::Errors, text, value);
        }
    };
    check(1, repeatTime == inRepeatRange(repeatTime),
          "ERROR:Incorrect value for sNonVolSmkAttribs.hse_repeatTime:%d", repeatTime);
    check(2, isValidMaximum(maximum),
          "ERROR:Incorrect value for sNonVolRedSmParams.max_dev_index: %d", maximum);
    check(4, isValidDuplicateState(duplicates),
          "ERROR:Incorrect value for sNonVolSmkAttribs.dup_detection_state:0x %d", duplicates);
    check(8, isValidLanPort(port),
          "ERROR:Incorrect value for sNonVolRedSmParams.lan_redundancy_port: 0x %x", port);
    trace(Log::Progress,
          sDeviceIdentification.pdTag == BLANK_TAG
              ? "SMKP(N1): NO_TAG (we'll do a restore default)"
              : "SMKP(N2): SM_OPERATIONAL (assignment from Non-Volatile mirror areas)");
    if (SoftAssertion(_checkBits == 0)) {
        _running = true;
        trace(Log::Progress, "SMK at SMK_RUNNING state.(ok).smk_presence == 2");
    } else {
        trace(Log::Errors, "SMK did not entered SMK_RUNNING state.(fail).smk_presence == %d",
              _running ? 2 : 1);
    }
}

} // namespace hse
