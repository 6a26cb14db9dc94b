// The network management agent: it owns the lists of FDA sessions and HSE VCRs, and is the way to
// their objects.
//
// A request of a host comes from an endpoint to its server session, from there to a server VCR and
// to the object server; the answer goes back the same way. Publications and alerts leave through a
// configured VCR and its session, and subscriptions come in through a session and its VCRs.
//
// An entry's object is replaced when the entry is written or cleared. So nobody keeps a pointer to
// one: keep its OD index, and protect it for each use. The functions outside the class, and those
// of it that say so, take the stack's lock; callers of the others hold it.
#pragma once

#include <CommLib/Queue.h>
#include <HseNma/NmibRecords.h>

namespace hse {

class CFdaSession;
class CHseVcr;
struct NmibLists;

/// Why an access to the NMIB is refused: an FMS error class and code.
struct SNeg {
    std::uint8_t errorClass;
    std::uint8_t errorCode;

    bool operator==(const SNeg&) const = default;
};
using NmibRefusal = std::optional<SNeg>; ///< none: done

/// Why the device aborts a VCR.
enum class AbortReason : std::uint8_t {
    Inactivity = 170,
    VcrListCleared = 171,
    SessionListCleared = 173,
    RestoreDefaults = 175,
    SessionClosed = 176,
    Synchronisation = 178,
};

/// Work for the thread "NmaCmd".
struct nma_command {
    enum Code : std::uint32_t {
        ABORT_INACTIVE_VCR = 0xA5A5A5A8,
        PATH_REMOVED = 0xA5A5A5AD,
        PATH_BAD = 0xA5A5A5AE,
        PATH_GOOD = 0xA5A5A5AF,
    };
    Code code{};
    std::uint32_t vcr = 0;        ///< OD index
    std::uint32_t identifier = 0; ///< of the server VCR's connection
};

/// A session or VCR that no other thread uses or replaces while this guard lives.
template <typename Object>
class Protected {
public:
    /// `find` runs under the protection.
    template <typename Find>
    explicit Protected(Find find) : _object(find()) {}

    explicit operator bool() const { return _object != nullptr; }
    Object* operator->() const { return _object; }

private:
    StackLock _lock;
    Object* _object;
};

class CNmaAgent {
public:
    /// There is one, for the life of the module. It becomes `_theNma`.
    CNmaAgent();
    ~CNmaAgent();

    /// Starts the threads and builds the lists from their images. Takes the lock.
    bool InitializeResources();
    /// Clears every list and gives SMIB and NMIB their defaults; the addresses stay. Takes the
    /// lock.
    void RestoreDefaults();
    bool IsRunning() const { return _state == State::Running; }
    bool IsReinitializing() const { return _state == State::Reinitializing; }

    // --- the stored configuration ----------------------------------------------------------------

    /// Defaults for the images, SMIB and NMIB, before there is an agent.
    static void InitConfig();
    /// Reads the agent's records from the open persistency file into the images. After a failure
    /// the caller loads the defaults.
    static bool GetConfig();
    /// Writes the images to the open persistency file.
    static bool SaveConfig();
    /// On the STANDBY: takes over what differs in the backup images. Takes the lock.
    bool UpdateSecondaryDevice();

    // --- sessions of hosts -----------------------------------------------------------------------

    /// Answers an Open Session that came to the FMS port, by `request->endpoint` if it refuses.
    void openSessionReq(Message request);
    /// Gives a new connection a free session, which gets all its messages from now on.
    bool AttachTcpEndpointToSession(std::unique_ptr<CliSerEp>& connection);
    /// Takes the lock.
    void CloseDynamicSessionsDueToSynchronization();

    /// Whether a host has a session as the configurator, which only one can have.
    bool IsConfiguratorActive() const { return _configuratorActive; }
    void SetConfigurationStatus(bool active);
    /// Tells the NMIB who configures.
    static void setConfiguratorInfo(std::uint32_t ip);

    // --- finding and protecting ------------------------------------------------------------------

    /// Empty unless the OD index is an entry of that kind of list and the agent runs.
    Protected<CFdaSession> ProtectSession(std::uint32_t odIndex);
    Protected<CHseVcr> ProtectVcr(std::uint32_t odIndex);
    /// For the sessions and VCRs themselves.
    NmibLists& lists() { return *_lists; }
    /// The queue of an automatic session, whose thread protects the session for each message.
    CMessageQueue* AttachProtectedMessageQueue(std::uint32_t sessionOdIndex);

    void EnqueueCommand(nma_command command);

    // --- the application VFDs --------------------------------------------------------------------

    /// Whether hosts reach an application VFD under that reference.
    static bool FindAvfd(std::uint32_t reference);
    /// The reference of the application VFD with that ordinal number, if there is one.
    static std::optional<std::uint32_t> GetAppVfdRef(std::uint32_t ordinal);

private:
    enum class State : std::uint8_t { Closed, Reinitializing, Running };

    void ExecuteNmaCommand(nma_command command);

    State _state = State::Closed;
    bool _configuratorActive = false;
    std::unique_ptr<NmibLists> _lists;
    CQueue<nma_command> _commands;
    std::array<std::unique_ptr<CMessageQueue>, AUTOMATIC_SESSIONS.capacity> _sessionQueues;
};

extern CNmaAgent* _theNma; ///< null until the stack is made

// --- for the dictionary --------------------------------------------------------------------------

/// Reads the NM characteristics, a list's header or an entry. Subindex 0 is the whole object.
NmibRefusal HseNmibAccess(std::uint32_t odIndex, std::uint32_t subindex, ByteWriter& value);
/// Writes one of them as a host does.
NmibRefusal HseNmibAccess(std::uint32_t odIndex, std::uint32_t subindex, Bytes value);

// --- for the object server and the shell ---------------------------------------------------------

/// Sends a request that has become its answer back the way that its transaction names. False when
/// the host's VCR has gone meanwhile.
bool SendRspOnServerCommunicationPath(Message response);
/// Hands a publication or a notification to a configured VCR, if there is such an entry.
void SendMsgToNmibObject(Message message, std::uint32_t vcrOdIndex);
/// The macrocycle of a link (0: HSE) has changed, and the time-outs of subscriptions with it.
void H1HseChangeMacrocycleInd(std::uint16_t linkId);

} // namespace hse
