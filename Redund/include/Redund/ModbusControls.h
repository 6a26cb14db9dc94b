// What the Modbus slave and its configuration block tell and ask the redundancy.
//
// The answers are those of a lone ACTIVE until the machinery of a pair connects its own.
#pragma once

#include <Redund/Redundancy.h>

#include <cstddef>
#include <cstdint>
#include <span>

// --- writes go to the partner too ----------------------------------------------------------------

/// The services of a forwarded write; the answer to each has the next number.
enum ModbusService : std::uint8_t { FORWARD_TCP_WRITE = 171, FORWARD_RTU_WRITE = 173 };

std::uint8_t RedundDeviceIsSynchronized();
/// Send a request as it was received, an RTU frame without its CRC, and wait for the partner's
/// result: 0 when it has written.
std::uint8_t RedundSendModbusForwardWrite(std::span<const std::uint8_t> request);
std::uint8_t RedSerialForwardWrite(std::span<const std::uint8_t> frame);

// --- proof of traffic ----------------------------------------------------------------------------

/// After every attempt to receive on the line, with the length of the sound frame or 0.
void RedCheckSlaveCommunication(std::size_t length);
void RedCheckSlaveTCPCommunication(); ///< for every request
std::uint8_t RedAbleToAnswerSerialSlave();

// --- the configuration ---------------------------------------------------------------------------

void RedSetModbusControlsInDefault();
void RedSetUsingModbusSerialAndTCP();
void RedClearModMaster();
void RedSetRedCheckCommSby(std::uint8_t seconds);
/// RED_TRUE: no block executes here, so an apply that is asked for is done at once.
std::uint8_t RedIfLocalStateNotActive();
/// The revision of the applied configuration: one more, or the partner's.
void RedIncrementLocalOnApply_Rev();
void RedUpdateLocalOnApply_Rev();
/// At the start of every apply.
void RedResetModbusControlsAfterOnApply();
/// Whether the kept configuration is to be applied after a warm start. Sets `countdown` to 0 when
/// it comes from the partner instead.
std::uint8_t RedIsPowerUpOnApplyNecessary(std::uint16_t* countdown);

namespace redund {

/// One function for each call above. The machinery overrides what is different with a partner.
class ModbusControls {
public:
    virtual ~ModbusControls() = default;

    virtual bool isSynchronised() const { return false; }
    virtual std::uint8_t forwardWrite(ModbusService, std::span<const std::uint8_t>) { return 1; }

    virtual void serialReception(std::size_t /*length*/) {}
    virtual void tcpRequest() {}
    virtual bool mayAnswerOnLine() { return true; }

    virtual void setDefaults() {}
    virtual void useSerialAndTcp() {}
    virtual void clearMaster() {}
    virtual void setStandbyCheck(std::uint8_t /*seconds*/) {}
    virtual bool appliesAtOnce() { return false; }
    virtual void countRevision() {}
    virtual void takePartnersRevision() {}
    virtual void applyBegins() {}
    virtual bool needsPowerUpApply(std::uint16_t& /*countdown*/) { return true; }
};

/// From now on the answers are those of `controls`, which must stay.
void connect(ModbusControls& controls);

} // namespace redund
