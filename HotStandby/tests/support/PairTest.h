// One module's redundancy, with its six threads, in jumping time against a partner that does what
// the test says.
#pragma once

#include "link/Diag.h"
#include "link/Link.h"
#include "roles/Roles.h"
#include "state/State.h"
#include <OwnRack.h>
#include <Platform/Rtos.h>
#include <backplane/Board.h>

#include <deque>
#include <functional>
#include <gtest/gtest.h>
#include <string>
#include <vector>

namespace redund {

std::string hex(Bytes bytes);

/// The other ends of the three cables.
class ScriptedPartner : public SyncPath {
public:
    struct Heard {
        std::uint32_t tick;
        SyncMedium medium;
        RedSyncFrame frame;
    };

    ScriptedPartner();

    /// Puts bytes on a cable. The module's receive thread has treated them when the call returns.
    void send(Bytes bytes, SyncMedium medium);
    void send(const RedSyncFrame& frame, SyncMedium medium = SYNC_PATH_SERIAL) {
        send(frame.bytes(), medium);
    }
    /// Sends a message made of the records below, and waits for the pass that treats it.
    void tell(DiagService service);
    /// Sets role and state in the records, and what follows from them.
    void become(RedundancyRole role, RedState state);

    /// What the module has sent of that class, and of that service unless it is negative.
    std::vector<Heard> heardOf(FrameClass frameClass, int service = -1) const;

    Identity identity;
    ConfigurationAnalysis analysis{};
    StatusObject status;

    bool alive = false;          ///< sends an idle frame on every cable, every 200 ms
    std::array<bool, 3> cut{};   ///< by medium: frames vanish both ways
    std::array<bool, 3> fails{}; ///< by medium: with a send error
    bool hasLine = true;
    bool reports = true; ///< that all has arrived, when the ACTIVE asks for that
    bool lacks = false;  ///< something, and says so
    std::optional<std::uint32_t> configuration; ///< the sum of its own, unless it is the module's
    std::vector<Heard> heard;
    /// Gets every frame too, in the module's sending thread.
    std::function<void(const RedSyncFrame&)> onFrame;

private:
    bool open() override { return hasLine; }
    void setPartner(SyncMedium, const Address&) override {}
    bool transmit(Bytes frame, SyncMedium medium) override;
    std::optional<std::size_t> receive(std::span<std::uint8_t> buffer, SyncMedium medium) override;

    void answerQuestion(const RedSyncFrame& frame, SyncMedium medium);

    std::array<std::deque<std::vector<std::uint8_t>>, 3> _onTheWay;
    std::array<RtosSemaphore*, 3> _arrivals;
};

class PairTest : public testing::Test {
protected:
    static constexpr std::uint32_t OWN_SERIAL_NUMBER = 1000;
    static constexpr std::uint32_t PASS = 30; ///< ms

    /// Before power on: the rack is a shared one, with the partner in it.
    void shareRack(backplane::Kind kind = backplane::Kind::Shared);
    /// Starts the redundancy as the start-up does, in a thread of its own, and returns at once.
    void powerOn(bool cold = true);
    /// Powers on, and meets a living partner that takes the other role: the module is SYNCHRONIZING
    /// and has started.
    void solveAs(RedundancyRole role);
    /// Goes on to SYNC_ACTIVE or SYNC_STANDBY on Ethernet 1, past all hold-offs, as if nothing
    /// differed. The partner is silent but for its idle frames; what it has heard is forgotten.
    void synchroniseAs(RedundancyRole role);

    /// The ms until the condition holds; fails the test when the limit passes first.
    std::uint32_t waitFor(const std::function<bool()>& condition, std::uint32_t limit = 20000);
    std::uint32_t waitFor(RedState state, std::uint32_t limit = 20000) {
        return waitFor([state] { return localState() == state; }, limit);
    }
    /// How often the traceback log holds the event.
    static int recorded(std::string_view event);

    // The module's threads outlive the fixture, and so must what they use.
    ScriptedPartner& partner = *new ScriptedPartner;
    static constexpr const Side& knownPartner = redund::partner; ///< what the module knows of it
    OwnRack rack;
    std::unique_ptr<backplane::Board> partnersBoard; ///< reset it to take the partner out
    static inline bool started = false;              ///< the start-up has returned
};

} // namespace redund
