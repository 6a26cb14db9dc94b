// Who may act: what the other subsystems ask and tell the hot-standby redundancy.
//
// Everyone asks the redundancy, so its answers stand below everyone. The machinery of a pair
// mirrors everyone, so it stands above: it overrides what is different with a partner, and connects
// itself before the start-up.
#pragma once

#include <Redund/PairStatus.h>
#include <Redund/PartnerCommands.h>

#include <array>
#include <cstdint>
#include <span>

namespace redund {

/// Protocols show it as other numbers, which they make themselves.
enum RedundancyRole : std::uint8_t { NO_ROLE = 0, ACTIVE_RED = 1, STANDBY_RED = 2 };

/// Whether a module acts on the rack, could do so at once, or neither.
enum class Readiness { None, SynchronisedStandby, ActiveWithBus };

/// A host's write into the 1131 data, as it goes to the partner.
struct Write1131 {
    static constexpr std::uint8_t VIEW = 8;

    std::uint8_t kind;     ///< of the tag, or VIEW
    std::uint16_t address; ///< the tag's index, or the view's number
    std::uint16_t offset;  ///< the view's element
    std::span<const std::uint8_t> value;
};

/// The answers here are those of a module without a partner: ACTIVE from its start on, and what
/// would go to the partner is settled at once.
class Redundancy {
public:
    virtual ~Redundancy() = default;

    // --- start-up --------------------------------------------------------------------------------

    /// Solve the role at a cold or a warm start and settle who holds the module bus.
    virtual void RedundancyFirstStartUp();
    virtual void RedundancyNotFirstStartUp() { RedundancyFirstStartUp(); }
    /// On the STANDBY of a pair, waits until every database is synchronised.
    virtual void RedWaitSynchronismComplete() {}
    virtual void RedSignalizeEndOfInitHseStack() {}

    // --- role and state --------------------------------------------------------------------------

    virtual RedundancyRole role() const;
    bool RedDeviceRoleIsPrimary() const { return role() == ACTIVE_RED; }
    bool RedDeviceRoleIsSecondary() const { return role() == STANDBY_RED; }
    virtual Readiness RedDeviceRoleIsPrimaryAndHasTheBus() const;
    virtual bool RedundDeviceIsStandAlone() const { return RedDeviceRoleIsPrimary(); }
    virtual bool RedIsCommunicatingWithPartner() const { return false; }
    /// 0 without a partner.
    virtual std::uint32_t RedGetRemoteSerialNumber() const { return 0; }
    /// Whether it is an address of the partner, as far as that has told them.
    virtual bool isPartnersAddress(const std::array<std::uint8_t, 4>& /*address*/) const {
        return false;
    }
    virtual PairStatus pairStatus() const;

    // --- the blocks ------------------------------------------------------------------------------

    /// Whether this module may execute, and publish for, a block of that type now. Refuses every
    /// block until the redundancy start-up has run.
    virtual bool RedCanExecuteBlock(std::uint8_t /*blockType*/) const {
        return RedDeviceRoleIsPrimary();
    }
    // After a take-over all blocks wait for the 1131 block, but for no longer than a whole
    // macrocycle.
    virtual void macrocycleBegins() {}
    virtual void ladderBlockHasExecuted() {}
    /// Whether a take-over would go on with the partner's blocks.
    virtual bool hasMirroredSchedule() const { return false; }

    // --- the HSE stack ---------------------------------------------------------------------------

    /// Every subscription has timed out, and one has recovered since.
    virtual void RedundHSESubscriptionTimeoutInd() {}
    virtual void RedundHSESubscriptionRecoveryInd() {}

    /// PartnerCommands.h has a function for each command and each answer.
    virtual void askPartner(PartnerCommand command, std::span<const std::uint8_t> values);
    virtual void answerPartner(PartnerCommand, std::uint32_t /*result*/, std::uint32_t /*reason*/) {
    }
    /// The sequence of an assignment or a switch-over has ended.
    virtual void RedundLocalSetAssignmentFinishInd() {}

    // --- the 1131 data ---------------------------------------------------------------------------

    /// Whether the module has just taken over the ACTIVE role; the ladder's next scan clears it.
    bool RedGetHasJustTakenOver() const { return _hasJustTakenOver; }
    void RedSetHasJustTakenOver(bool flag) { _hasJustTakenOver = flag; }
    /// The scan delta in ms with which the ladder goes on then.
    virtual std::int32_t Red1131DifRef() const { return 10; }

    virtual bool RedIs1131CyclicTransferAllowed() const { return false; }
    /// Sends the next part. True when that was the last one, or nothing may be sent any more.
    virtual bool RedMake1131CyclicTransfer() { return true; }
    /// Between two passes: takes the data that the partner has sent meanwhile.
    virtual void apply1131Data() {}
    /// A million, and the ms from one transfer to the next in a synchronised pair.
    virtual std::uint32_t RedGetTimeInMsToSync1131() const { return 1000000; }
    /// Static integers or floats have changed, and have to go to the partner.
    virtual void RedSetLS_TransferencePending() {}
    virtual void RedSetFS_TransferencePending() {}
    /// Nothing of the ladder is compared or mirrored between the two.
    virtual void RedSetStartOf1131Download() {}
    virtual void RedSetEndOf1131Download() {}
    /// The redundancy's log switch DBG_1131_CMDS, which the ladder's HART and remote modules obey
    /// too.
    virtual bool logs1131Commands() const { return false; }

    /// A host has just written that datum. No image that is older undoes it, and the STANDBY gets
    /// it even if it is not sent now.
    virtual void note1131Write(std::uint8_t /*kind*/, std::uint16_t /*index*/) {}
    /// From the STANDBY to the ACTIVE, and back. False when it could not be sent.
    virtual bool RedForward1131WriteToPrimary(const Write1131&) { return false; }
    virtual bool Red1131Write(const Write1131&) { return false; }

private:
    bool _hasJustTakenOver = false;
};

/// From now on the answers are those of `machinery`, which must stay.
void connect(Redundancy& machinery);

/// The module bus tells how it is asked for: true when this module then holds it. Until then there
/// is no bus to be had.
void connectBus(bool (*tryAcquire)());

} // namespace redund

/// The one to ask.
redund::Redundancy& redundancy();
