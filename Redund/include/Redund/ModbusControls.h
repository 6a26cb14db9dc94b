// What the Modbus slave and its configuration block ask and tell the redundancy.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

namespace redund {

/// Whether the kept configuration is to be applied after a warm start.
enum class PowerUpApply { NotYet, Necessary, ComesFromPartner };

/// The answers here are those of a lone ACTIVE. The machinery of a pair overrides what is different
/// with a partner.
class ModbusControls {
public:
    virtual ~ModbusControls() = default;

    /// False in a STANDBY that has lost its partner: its data stand still, and may be days old.
    virtual bool hasPresentData() const { return true; }

    // --- writes go to the partner too ------------------------------------------------------------

    virtual bool RedundDeviceIsSynchronized() const { return false; }
    /// Send a request as it was received, an RTU frame without its CRC, and wait for the partner's
    /// result: true when it has written.
    virtual bool RedundSendModbusForwardWrite(std::span<const std::uint8_t> /*request*/) {
        return false;
    }
    virtual bool RedSerialForwardWrite(std::span<const std::uint8_t> /*frame*/) { return false; }

    // --- proof of traffic ------------------------------------------------------------------------

    /// After every attempt to receive on the line, with the length of the sound frame or 0.
    virtual void RedCheckSlaveCommunication(std::size_t /*length*/) {}
    virtual void RedCheckSlaveTCPCommunication() {} ///< for every request
    virtual bool RedAbleToAnswerSerialSlave() const { return true; }

    // --- the configuration -----------------------------------------------------------------------

    virtual void RedSetModbusControlsInDefault() {}
    virtual void RedSetUsingModbusSerialAndTCP() {}
    virtual void RedClearModMaster() {}
    virtual void RedSetRedCheckCommSby(std::uint8_t /*seconds*/) {}
    /// No block executes here then, so an apply that is asked for is done at once.
    virtual bool RedIfLocalStateNotActive() const { return false; }
    /// The revision of the applied configuration: one more, or the partner's.
    virtual void RedIncrementLocalOnApply_Rev() {}
    virtual void RedUpdateLocalOnApply_Rev() {}
    /// At the start of every apply.
    virtual void RedResetModbusControlsAfterOnApply() {}
    virtual PowerUpApply RedIsPowerUpOnApplyNecessary() const { return PowerUpApply::Necessary; }
};

/// From now on the answers are those of `controls`, which must stay.
void connect(ModbusControls& controls);

} // namespace redund

/// The one to ask.
redund::ModbusControls& modbusControls();
