// The System Management Kernel: the device's tag, index and addresses, its annunciation, and the
// answers to hosts that look for it.
//
// Requests and internal events pass through one queue, so its thread makes one transition at a
// time. All calls need the stack's lock. Smk.cpp has the queue, Reception.cpp the checks and the
// answers, Transitions.cpp the states, Attributes.cpp what is stored and announced.
#pragma once

#include <CommLib/Queue.h>
#include <CommLib/Timer.h>
#include <Ethernet/Endpoints.h>
#include <HseSmk/SmkImages.h>
#include <HseSmk/State.h>

namespace hse {

class CLre;
class SntpClient;
struct SntpMessage;
struct SntpTimestamps;

enum class SmkEventCode : std::uint8_t {
    // Requests that have passed their checks.
    FindTagQuery = 1,
    FindTagReply = 2,
    Identify = 3,
    ClearAddress = 12,
    SetAssignmentInfo = 14,
    ClearAssignmentInfo = 15,
    // Internal events.
    DeviceSynchFinished = 21,
    SntpConf = 22,
    NewIpReceived = 23, ///< with address and interface
    DeviceSynchStarting = 25,
    RemoteSetAssignRsp = 26, ///< these three with result and reason
    RemoteClearAssignRsp = 27,
    SwitchOverRsp = 28,
};

struct SmkEvent {
    SmkEventCode code{};
    std::uint32_t first = 0;
    std::uint32_t second = 0;
    Message request; ///< in the queue: one that is still to be checked
};

/// Why a request is refused. Below 100 the code names the parameter that is wrong.
enum SmAdditionalCode : std::uint8_t {
    BAD_SERVICE = 0,
    BAD_DATA = 1,
    UNRECOGNISED_ADDRESS = 2,
    CONFIRMED_TO_GROUP = 3,
    BAD_DUPLICATE_STATE = 5,
    BAD_DEVICE_ID = 10,
    BAD_DEVICE_INDEX = 20,
    BAD_REDUNDANCY_STATE = 25,
    BAD_INTERFACE = 50,
    BAD_PD_TAG = 60,
    BAD_REPEAT_TIME = 65,
    BAD_LAN_PORT = 70,
    BAD_MAX_INDEX = 75,
    BAD_OPERATIONAL_IP = 80,
    NO_ADDRESS = 101,
    FIXED_ADDRESS = 102,
};

/// The error class and code of a refusal.
struct SmError {
    std::uint8_t errorClass;
    std::uint8_t errorCode;
};
inline constexpr SmError SM_CONSTRAINT{5, 3};
inline constexpr SmError SM_INVALID{5, 4};
inline constexpr SmError SM_MISMATCH{5, 12};
inline constexpr SmError SM_ADDRESS{6, 13};

constexpr bool isValidMaximum(std::uint16_t maxDeviceIndex) {
    return maxDeviceIndex <= MAX_DEVICE_INDEX && maxDeviceIndex % 32 == 0;
}
constexpr bool isValidLanPort(std::uint16_t port) {
    return port != SM_PORT && port != FMS_PORT && port != ANNUNCIATION_PORT;
}
constexpr bool isValidDuplicateState(std::uint8_t state) {
    return state <= (DUPLICATE_DEVICE_INDEX | DUPLICATE_PD_TAG);
}
constexpr std::uint32_t inRepeatRange(std::uint32_t ms) {
    return std::clamp(ms, MIN_REPEAT_TIME, MAX_REPEAT_TIME);
}

class Smk final : public Client {
public:
    Smk(CLre& lre, SntpClient& sntpClient) : _lre(lre), _sntpClient(sntpClient) {}

    bool Ct_LO_InitializeResources();
    /// Checks the stored attributes and takes the interfaces' addresses.
    void Ct_LO_Powerup();
    /// Whether the stored attributes were accepted.
    bool isRunning() const { return _running; }

    /// Not while the pair does not agree.
    static bool takesRequests() {
        return smkState() == SmkState::NoTag || smkState() == SmkState::Operational;
    }
    /// A request whose peer has no address is the partner's, and so is its answer.
    void ConveyDownward(Message message) override;
    void Op_LO_DispatchSevice_In(SmkEventCode code, std::uint32_t first = 0,
                                 std::uint32_t second = 0);
    /// Submits a request of the partner; false when the state does not allow it.
    bool submitLocal(std::uint16_t service, Bytes params);

    /// Announces the device now and from now on.
    void announce();

    // For the LAN redundancy entity.
    void Ct_LO_SetRedParams(std::uint16_t port, std::uint16_t deviceIndex, std::uint16_t maximum);
    void Ct_LO_SetPutInfoParams(const SLanInformation& information);
    void duplicateDetected(Duplicate what);

    // For the SNTP client.
    void Op_LO_Set_LastSNTPMsg(const SntpMessage& message, const SntpTimestamps& stamps);
    void Ct_LO_SetSynchState(bool synchronised);

    /// Makes the stored local time the module's.
    static void applyLocalTime();

    // The SMK's record in the open persistency file.
    static void InitConfig();
    static bool GetConfig();
    static bool SaveConfig();

    // Tag and index are kept as they change, and the rest of an assignment by the file.
    /// Before any of it changes: until the next save a power loss takes all of it back.
    static void beginAssignment();
    /// At the start, when the file has been read.
    static void takeBackHalfAssignment();

private:
    /// So many requests may wait. The rest of the queue is for events, which must not be lost.
    static constexpr std::size_t REQUESTS_WAITING = 59;
    static constexpr std::size_t QUEUE_DEPTH = REQUESTS_WAITING + 16;

    // Reception.cpp
    struct Validity {
        std::optional<SmAdditionalCode> fault;
        explicit operator bool() const { return !fault; }
    };
    void CbRcvMsg(Message message);
    Validity CoIsValid(const CMessage& request);
    Validity Se_Check_SetAssignInfoIsValid(const SSetAssignReqMsgPar& wanted, bool fromHost);
    void AcInitiateQuery(Message query);
    void Pr_SM_FindTagReplyRsp(Message query, SFindTagReplyMsgPar head, Bytes selectors = {});
    void Pr_SM_FindTagQueryReq();
    void Pr_SM_SetAssignmentInfoRsp(Message request);
    void Pr_SM_CommonErrorRsp(Message request, SmError error, SmAdditionalCode additional);
    void Op_LO_DispatchService_Out(Message message);

    // Transitions.cpp
    struct Transition;
    static const Transition TRANSITIONS[];
    void handle(SmkEvent event);
    void ChangeState(SmkState state);
    void settle();
    void forward(Message request, SmkState waitingState);
    bool refuseOtherTag(SmkEvent& event);
    void EvFirstIpReceived(SmkEvent& event);
    void EvNewIpReceived(SmkEvent& event);
    void EvIdentify(SmkEvent& event);
    void EvFindTagQuery(SmkEvent& event);
    void EvFindTagReply(SmkEvent& event);
    void EvClearAddress(SmkEvent& event);
    void EvSetAssignmentInfo(SmkEvent& event);
    void EvClearAssignmentInfo(SmkEvent& event);
    void EvPartnerRsp(SmkEvent& event);
    void EvSntpConf(SmkEvent& event);
    void EvDeviceSynchStarting(SmkEvent& event);
    void EvDeviceSynchFinished(SmkEvent& event);
    void complete(Message request, bool partnerAgrees = true);

    // Attributes.cpp
    SDevAnnunMsgPar CopyAnnunPar() const;
    void Pr_SM_DeviceAnnunciationReq();
    void AcSet_Assigment_Data(const SSetAssignReqMsgPar& wanted);
    static void clearDuplicates(std::uint8_t bits);
    void AcChangeAddress(const IpField& address);
    void AcSetSntpClient();
    void AcRestoreDefaults();
    void Se_Set_SmkFromNonVolArea();

    CLre& _lre;
    SntpClient& _sntpClient;
    CQueue<SmkEvent> _queue{QUEUE_DEPTH, [this](SmkEvent event) {
                                event.request ? CbRcvMsg(std::move(event.request))
                                              : handle(std::move(event));
                            }};
    std::unique_ptr<EPEndpoint> _theSmEp;
    CCyclicTimer _repeatTimer{[this] { Pr_SM_DeviceAnnunciationReq(); }};
    Message _stored;            ///< a Set or Clear Assignment Info that waits for the partner
    std::vector<Message> _next; ///< what came together with it, and has its turn after it
    bool _ownQueryOpen = false; ///< nobody has answered the query for the own tag
    bool _running = false;
    std::uint16_t _checkBits = 0;
};

extern Smk* _theGlobalSmk; ///< null until the SMK has its queue

} // namespace hse
