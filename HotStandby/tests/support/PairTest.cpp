/*
 * Runs the redundancy of one module against a partner made of plain records and queues. What the
 * partner sends is queued by cable and fetched by the module's receive threads, and what the
 * module sends lands in heard and may be answered on the spot. The fixture builds on this in a
 * fixed order: the rack if one is wanted, power on, a first exchange of identities, and then a
 * shortcut to the synchronised state. The partner's records are shaped by the module's own state
 * table, so both sides follow the same rules.
 */
#include "PairTest.h"

#include "mirror/Applications.h"
#include "mirror/Delivery.h"
#include "mirror/Mirror.h"
#include <HotStandby/HotStandby.h>
#include <Platform/Eeprom.h>
#include <Platform/Traceback.h>
#include <rackio/ModuleBus.h>

#include <algorithm>

namespace redund {
namespace {

constexpr SyncMedium MEDIA[] = {SYNC_PATH_ETH1, SYNC_PATH_ETH2, SYNC_PATH_SERIAL};

void startThread(RtosThreadEntry body, std::uintptr_t argument, const char* name,
                 std::uint32_t priority) {
    RTOS_CreateThread(body, argument, name, 16000, 0, priority);
}

void startThreads() {
    startThread(RedSOTask, 0, "RedSOTask", 7);
    startThread(RedAppTask, 0, "Redundancy", 8);
    // One receive thread for each cable, because receive() blocks until its own cable has a frame.
    // A shared thread would be held up by a silent one.
    for (const SyncMedium medium : MEDIA)
        startThread(RedRxLinkTask, medium, "Redund Rx Link", 8);
    startThread(RedTxLinkTask, 0, "Redund Tx Link", 8);
}

void showLife(std::uintptr_t argument) {
    // The sleep is the loop's step, and the loop does not end. alive is read before each frame, so
    // a test can silence the partner or wake it at any time.
    for (auto& scripted = *reinterpret_cast<ScriptedPartner*>(argument);; RTOS_Sleep(200))
        for (const SyncMedium medium : MEDIA)
            if (scripted.alive)
                scripted.send({FrameClass::Idle, 0}, medium);
}

} // namespace

std::string hex(Bytes bytes) {
    std::string text;
    // High half first, so 0x2f becomes "2f".
    for (const std::uint8_t byte : bytes)
        text += {"0123456789abcdef"[byte >> 4], "0123456789abcdef"[byte & 15]};
    return text;
}

// --- the partner ---------------------------------------------------------------------------------

ScriptedPartner::ScriptedPartner()
    : identity{.ulDevType = RED_DEVICE_TYPE,
               .ucRdsmVersion = RED_RDSM_VERSION,
               .ulRedSN = 2000,
               .aucIpAddr = {{{127, 21, 0, 2}, {127, 21, 1, 2}}},
               .ulIcRes1 = mirroredLayoutFingerprint()} {
    become(NO_ROLE, INITIAL_FACT);
    // The semaphores have to exist before the thread below can send anything.
    for (RtosSemaphore*& arrivals : _arrivals)
        arrivals = RTOS_CreateSemaphore("Cable", 0);
    startThread(showLife, reinterpret_cast<std::uintptr_t>(this), "Partner", 12);
}

void ScriptedPartner::become(RedundancyRole role, RedState state) {
    // The module's own table knows what follows from a state.
    std::swap(status, own.status);
    // Between the swaps own holds the partner's records, so setState() fills in those. The second
    // pair of swaps gives the module its own back.
    std::swap(analysis, own.analysis);
    setState(state);
    std::swap(status, own.status);
    std::swap(analysis, own.analysis);
    status.ucRole = role;
    status.ucBestCond = state == SYNC_ACTIVE ? RED_TRUE : RED_FALSE;
    analysis.ucCAKind = role == ACTIVE_RED ? CA_CONFIRMATION : CA_INDICATION;
    // With NO_ROLE the last role is kept, so a partner that was active and restarts still says so
    // in its identity.
    if (role != NO_ROLE)
        identity.ucLastRole = role;
}

void ScriptedPartner::send(Bytes bytes, SyncMedium medium) {
    // A cut cable loses the frame without a word to the sender. Otherwise the bytes are queued
    // before the semaphore is raised, since receive() takes the front of the queue unchecked.
    if (cut[medium])
        return;
    _onTheWay[medium].emplace_back(bytes.begin(), bytes.end());
    RTOS_PutSem(_arrivals[medium]);
}

void ScriptedPartner::tell(DiagService service) {
    send(packDiag(service, {identity, analysis, status}));
    // Sleeping gives the module's threads time to empty the queue. If the serial cable is cut, the
    // message is lost and there is nothing to wait for.
    while (sDIAGQueueRx[0].full())
        RTOS_Sleep(1);
}

std::vector<ScriptedPartner::Heard> ScriptedPartner::heardOf(FrameClass frameClass,
                                                             int service) const {
    std::vector<Heard> found;
    for (const Heard& one : heard)
        if (one.frame.ucClass == frameClass && (service < 0 || one.frame.ucService == service))
            found.push_back(one);
    return found;
}

void ScriptedPartner::answerQuestion(const RedSyncFrame& frame, SyncMedium medium) {
    // Each new question is answered once, and just while the module is active. The number stored
    // below keeps a repeated status from being answered again.
    if (frame.ucClass != FrameClass::Diag || frame.ucService != DIAG_STATUS || !isActive() ||
        own.status.question == status.question)
        return;
    status.question = own.status.question;
    // lacks adds 1 to the sum, so with a sum of 40 the partner reports 41 and the module sees that
    // something is missing.
    status.deliverySum = delivered.sum() + lacks;
    status.configurationSum = configuration.value_or(sumOfConfiguration());
    send(packDiag(DIAG_STATUS, {identity, analysis, status}), medium);
}

bool ScriptedPartner::transmit(Bytes frame, SyncMedium medium) {
    // A failing cable reports the error to the module, whereas a cut one still returns true: the
    // module believes that the frame has gone out.
    if (fails[medium])
        return false;
    if (!cut[medium]) {
        Heard one{RTOS_GetTicks(), medium, {}};
        std::ranges::copy(frame, reinterpret_cast<std::uint8_t*>(&one.frame));
        heard.push_back(one);
        if (onFrame)
            onFrame(one.frame);
        if (reports)
            answerQuestion(one.frame, medium);
    }
    return true;
}

std::optional<std::size_t> ScriptedPartner::receive(std::span<std::uint8_t> buffer,
                                                    SyncMedium medium) {
    // One count stands for one queued frame, so after the wait the queue is not empty. The frame
    // is copied before pop_front(), which destroys what bytes refers to, and is shortened if the
    // buffer is smaller.
    RTOS_GetSem(_arrivals[medium]);
    const std::vector<std::uint8_t>& bytes = _onTheWay[medium].front();
    const std::size_t length = std::min(bytes.size(), buffer.size());
    std::copy_n(bytes.begin(), length, buffer.begin());
    _onTheWay[medium].pop_front();
    return length;
}

// --- the module ----------------------------------------------------------------------------------

void PairTest::shareRack(backplane::Kind kind) {
    std::string error = rack->rebuild(kind);
    partnersBoard = backplane::Board::plug(backplane::Rack::open(rack.path, error), 2, error);
    partner.analysis.ucRackType = kind == backplane::Kind::Shared ? RACK_SHARED : RACK_REMOTE_IO;
    ASSERT_EQ(error, "");
}

void PairTest::powerOn(bool cold) {
    TracebackPowerOn();
    HrdwSetSerialNumber(OWN_SERIAL_NUMBER);
    IMBInit();
    connectHotStandby(partner, startThreads);
    // The start-up may wait for the partner, so it gets its own thread and the test can go on to
    // play the partner. started tells when it has returned.
    startThread(
        [](std::uintptr_t isCold) {
            isCold ? redundancy().RedundancyFirstStartUp()
                   : redundancy().RedundancyNotFirstStartUp();
            started = true;
        },
        cold, "Father", 15);
}

void PairTest::solveAs(RedundancyRole role) {
    const RedundancyRole partnersRole = role == ACTIVE_RED ? STANDBY_RED : ACTIVE_RED;
    // A partner that is to be active has its fail line up before the module starts, so that the
    // module finds it in place. A standby partner raises its line after the module has started.
    if (partnersBoard && partnersRole == ACTIVE_RED)
        partnersBoard->write(backplane::FAIL_LINE, 1);
    powerOn();
    partner.alive = true;
    partner.become(partnersRole, SYNCHRONIZING);
    partner.tell(DIAG_IDENTITY);
    waitFor([] { return started; });
    if (partnersBoard)
        partnersBoard->write(backplane::FAIL_LINE, 1);
}

void PairTest::synchroniseAs(RedundancyRole role) {
    solveAs(role);
    partner.tell(DIAG_ANALYSIS);
    // Longer than the 30 s hold-off of a switch-over, so that none is still running when a test
    // begins.
    RTOS_Sleep(31000);
    noteAllEqual();
    own.analysis.ucSetLS_FS_Transf = RED_FALSE;
    if (role == ACTIVE_RED) {
        RedGoToStateSyncActive();
        partner.become(STANDBY_RED, SYNC_STANDBY);
    } else {
        RedGoToStateSyncStandby();
        partner.become(ACTIVE_RED, SYNC_ACTIVE);
    }
    ucRed_LastStateRCA = partner.status.ucRedState;
    partner.tell(DIAG_STATUS);
    RTOS_Sleep(100);
    // Done last, so that a test sees just the frames sent after the synchronisation.
    partner.heard.clear();
}

std::uint32_t PairTest::waitFor(const std::function<bool()>& condition, std::uint32_t limit) {
    const std::uint32_t start = RTOS_GetTicks();
    // The condition is tried before the first sleep, so one that already holds gives 0. Time is
    // read in steps of 10 ms, and the unsigned difference stays right when the tick counter wraps.
    // The condition runs once more after the loop, which matters if it has side effects.
    while (!condition() && RTOS_GetTicks() - start < limit)
        RTOS_Sleep(10);
    EXPECT_TRUE(condition()) << "after " << limit << " ms, in state " << int{localState()};
    return RTOS_GetTicks() - start;
}

int PairTest::recorded(std::string_view event) {
    int count = 0;
    for (std::optional i = GetFirstTraceBackIdx(); i; i = GetNextTraceBackIdx(*i))
        count += GetTraceBack(*i).code == TRACEBACK_REDUNDANCY &&
                 event.substr(0, sizeof TracebackEvent::file - 1) == GetTraceBack(*i).file;
    return count;
}

} // namespace redund
