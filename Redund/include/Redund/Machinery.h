// Who gives the redundancy's answers.
//
// Everyone asks the redundancy, so its answers stand below everyone. The machinery of a pair
// mirrors everyone, so it stands above: it derives from StandAlone, overrides what is different
// with a partner, and connects itself before the start-up. Redundancy.h tells what each answer
// means.
#pragma once

#include <Redund/PairStatus.h>
#include <Redund/PartnerCommands.h>
#include <Redund/Redundancy.h>

#include <cstdint>
#include <span>

namespace redund {

/// What a module is in its pair, with the values of RedDeviceRoleIsPrimaryAndHasTheBus.
enum class Readiness : std::uint8_t { None = 0, SynchronisedStandby = 1, ActiveWithBus = 2 };

/// The redundancy of a module without a partner: ACTIVE from its start on, and what would go to the
/// partner is settled at once.
class StandAlone {
public:
    virtual ~StandAlone() = default;

    virtual void startUp(bool cold);
    virtual void waitSynchronismComplete() {}
    virtual void endOfInitHseStack() {}

    virtual bool canExecuteBlock(std::uint8_t /*blockType*/) const { return isPrimary(); }
    virtual void macrocycleBegins() {}
    virtual void ladderBlockHasExecuted() {}
    virtual bool hasMirroredSchedule() const { return false; }
    virtual bool isPrimary() const;
    virtual bool isSecondary() const { return false; }
    virtual Readiness readiness() const;
    virtual bool isStandAlone() const { return isPrimary(); }
    virtual bool isCommunicatingWithPartner() const { return false; }
    virtual std::uint32_t remoteSerialNumber() const { return 0; }
    virtual bool isPartnersAddress(const std::array<std::uint8_t, 4>& /*address*/) const {
        return false;
    }
    virtual PairStatus pairStatus() const;

    virtual bool is1131CyclicTransferAllowed(bool /*run*/) const { return false; }
    virtual bool make1131CyclicTransfer() { return false; }
    virtual void apply1131Data() {}
    virtual std::uint32_t timeInMsToSync1131() const { return 1000000; }
    virtual std::uint32_t difRef1131() const { return 10; }
    virtual void lsTransferencePending() {}
    virtual void fsTransferencePending() {}
    virtual void startOf1131Download() {}
    virtual void endOf1131Download() {}
    virtual bool logs1131Commands() const { return false; }
    virtual void note1131Write(std::uint8_t /*kind*/, std::uint16_t /*index*/) {}
    virtual bool forward1131Write(const Write1131&) { return false; }
    virtual bool mirror1131Write(const Write1131&) { return false; }

    virtual void askPartner(PartnerCommand command, std::span<const std::uint8_t> /*values*/) {
        answerStack(command, COMMAND_FAILED,
                    command == PartnerCommand::SwitchOver ? NOT_SYNCHRONISED : NO_PARTNER);
    }
    virtual void answerPartner(PartnerCommand, std::uint32_t /*result*/, std::uint32_t /*reason*/) {
    }
    virtual void assignmentFinished() {}
    virtual void hseSubscriptions(bool /*received*/) {}
};

/// From now on the answers are those of `machinery`, which must stay.
void connect(StandAlone& machinery);

/// The module bus tells how it is asked for: true when this module then holds it. Until then there
/// is no bus to be had.
void connectBus(bool (*tryAcquire)());

} // namespace redund
