// What the two modules of a pair know of each other: three records, each as this module's own copy
// and as the partner last sent it.
//
// The partner's copies hold what came from outside: a role, state or application in them may have
// any value. Booleans that travel are RED_TRUE or RED_FALSE, and true when they are not 0.
#pragma once

#include <Platform/Records.h>
#include <Redund/PairStatus.h>
#include <Redund/Redundancy.h>

#include <array>
#include <cstdint>

namespace redund {

inline constexpr std::uint8_t RED_TRUE = 0xFF, RED_FALSE = 0;

enum RedState : std::uint8_t {
    NO_STATE = 0,           ///< the partner's while it is unknown, the own before the start
    STAND_ALONE = 1,        ///< no partner
    SYNCHRONIZING = 2,      ///< the configurations are compared, application by application
    UPDATING_SECONDARY = 3, ///< the ACTIVE sends one that differs
    ROLE_CONFLICT = 5,
    SYNC_CABLE_FAIL = 6,         ///< the partner is in the rack, and silent on every medium
    UPDATING_SECONDARY_FAIL = 7, ///< an incomplete STANDBY has lost its partner
    SYNC_ACTIVE = 20,
    SYNC_STANDBY = 21,
    MAINTENANCE = 23, ///< the STANDBY receives an application that differs
    INITIAL_FACT = 24,
    INITIAL_RESET = 25,
};

/// Which messages are exchanged.
enum AnalysisPhase : std::uint8_t {
    PHASE_INITIAL = 1,      ///< identities
    PHASE_ANALYSIS = 2,     ///< configuration analyses
    PHASE_SYNCHRONISED = 3, ///< status objects too
};

/// The parts of the configuration, in the order in which they are compared.
enum Application : std::uint8_t {
    RED_NONE = 0, ///< a pause
    RED_STK_HSE_FF = 1,
    IO_S = 2,
    RED_MVC_LINK_OBJ = 3,
    RED_FB_CONFIG = 4,
    RED_FB_SCHEDULE = 5,
    RED_1131_CONFIG = 6, ///< the first of the ladder's eleven
    RED_1131_STATIC_DATA = 12,
    RED_1131_LAST = 16,
    FAKE_APP = 17, ///< no data: the STANDBY declares itself ready
};
constexpr bool is1131Application(std::uint8_t application) {
    return application >= RED_1131_CONFIG && application <= RED_1131_LAST;
}

enum Conclusion : std::uint8_t {
    CONF_WAIT = 0,
    CONF_READY_TO_UPDATE = 2,
    CONF_DIFFERENT = 3,
    CONF_EQUAL = 4,
    BOTH_READY_TO_SYNC = 5,
    CONF_NOT_READY = 7,
};

enum AnalysisKind : std::uint8_t {
    CA_INDICATION = 1,   ///< the STANDBY's
    CA_CONFIRMATION = 2, ///< the ACTIVE's answer
};

/// Why the ACTIVE has given up the best condition.
enum SwitchOverReason : std::uint8_t {
    REASON_NONE = 0,
    REASON_MODBUS = 1,
    REASON_ETHERNET = 3,
    REASON_SCANNERS = 7,
};

/// Bits of the bad-condition word. It is shown to the user and decides nothing.
enum BadCondition : std::uint16_t {
    BAD_MODBUS = 1 << 0,
    BAD_ETH1 = 1 << 6,
    BAD_HSE_LINK = 1 << 7,
    BAD_ETH2 = 1 << 8,
    BAD_SERIAL_SYNC = 1 << 9,
    BAD_UNABLE_SYNC = 1 << 10,
};

inline constexpr std::uint32_t RED_DEVICE_TYPE = 43;
inline constexpr std::uint8_t RED_RDSM_VERSION = 100;
inline constexpr std::uint8_t RED_RDSM_VERSION_INVALID = 0xFF;

using IpAddress = std::array<std::uint8_t, 4>;

/// What a module would lose as a STANDBY.
enum Content : std::uint32_t {
    CONTENT_UNKNOWN = 0, ///< half an update, a deleted plant, or a partner that does not tell
    CONTENT_NONE = 1,    ///< it has never had blocks or a ladder program, or not whole
    CONTENT_WHOLE = 2,   ///< what it has run, or has been given whole
};

/// Which of two that were ACTIVE in turn has the newer plant.
enum Past : std::uint8_t {
    PAST_UNKNOWN = 0, ///< a partner that does not tell
    PAST_IN_PAIR = 1, ///< it has not acted since it last had a partner
    PAST_ALONE = 2,   ///< it has acted without one
};

/// Battery-backed: another name of a member is another layout (bsp/KeptMemory.h).
struct Identity {
    std::uint32_t ulDevType;    ///< 0: a partner that does not send it
    std::uint8_t ucRdsmVersion; ///< of the state machine
    std::uint32_t ulRedSN;
    std::uint8_t ucLastRole;
    std::uint32_t ulLastRemoteSN;       ///< the partner's number at the last role solving
    std::array<IpAddress, 2> aucIpAddr; ///< by interface
    std::uint32_t ulIcRes1;             ///< fingerprint of the mirrored layouts
    std::uint32_t ulIcRes2;             ///< of Content
    Past ucPast;
};

struct ConfigurationAnalysis {
    AnalysisKind ucCAKind;
    std::uint32_t ulCAId; ///< counted by the STANDBY, repeated by the ACTIVE
    AnalysisPhase ucCAPhase;
    std::uint8_t ucApp;
    std::uint32_t ulAppCrc;
    std::uint32_t ulLvnCrc;    ///< of the list of version numbers
    std::uint32_t ulMvcCrc;    ///< of link objects, containers and variable lists
    std::uint8_t ucOnApplyRev; ///< counts the applied Modbus configurations
    Conclusion ucConfConclusion;
    std::uint8_t ucServConf; ///< the application whose transfer was last completed, or 0
    std::uint8_t uc1131DownloadComplete;
    std::uint8_t ucSetLS_FS_Transf; ///< changed static ladder data wait for their transfer
    std::uint8_t ucRackType;
    std::uint8_t ucDebugRequest; ///< for the partner, sent once
};

/// As it travels. Its value is that of a module of which nothing is known.
struct StatusObject {
    std::uint8_t ucHiPri = 0;
    RedundancyRole ucRole = NO_ROLE;
    RedSyncStatus ucSyncStatus = RedSyncStatus::NotDefined;
    std::uint8_t ucBestCond = RED_FALSE; ///< this module is the better one of the pair
    le16 ucBadCondit = 0;                ///< of BadCondition
    be32 ulInvokeId = 0;                 ///< counts the changes of ucEthernetStatus
    SwitchOverReason ucSwitchOverReason = REASON_NONE;
    RedState ucRedState = NO_STATE;
    std::uint8_t ucNoMB_SlaveFail = 0;
    std::uint8_t ucModbusBadComm = RED_TRUE; ///< no Modbus traffic has been seen
    std::uint8_t ucModbusTBadComm = RED_TRUE;
    std::uint8_t ucModbusSBadComm = RED_TRUE;
    std::array<std::uint8_t, 4> ucNoDevLiveListH1{}; ///< this module has no H1 ports
    std::uint8_t ucNoH1WithFail = 0;
    std::uint8_t ucNoScannersWithFail = 0;
    std::uint8_t ucEthernetStatus = 0; ///< 1: both links are down
    std::uint8_t ucLiveListStatus = 0;
    be32 deliverySum = 0;         ///< the STANDBY's answer: over all that has arrived
    be32 configurationSum = 0;    ///< and over its configuration
    std::uint8_t silentMedia = 0; ///< bit n: hears nothing on Ethernet medium n
    std::uint8_t question = 0;    ///< number of the ACTIVE's question, repeated with the answer
    std::uint8_t ucRedReserved2 = 0;
    /// It finds those of the 1131 block behind the ladder's results. In a build that does not, the
    /// new edges of a download could begin with them.
    std::uint8_t mirrorsBlockInputs = RED_FALSE;
};
static_assert(sizeof(StatusObject) == 36);

/// The three records of one module.
struct Side {
    Identity& identity;
    ConfigurationAnalysis& analysis;
    StatusObject& status;
};

// Where the records lie. Kept memory knows those of them that are battery-backed by these names;
// all code says `own` and `partner`.
extern Identity RedL, RedR;
extern ConfigurationAnalysis RedCL, RedCR;
extern StatusObject RedLSO, RedRSO;

/// What this module says of itself. Its identity and its analysis are battery-backed.
inline constexpr Side own{RedL, RedCL, RedLSO};
/// What this module knows of its partner: what that has last said of itself.
inline constexpr Side partner{RedR, RedCR, RedRSO};

} // namespace redund
