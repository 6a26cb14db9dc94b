/*
 * Hands callers the object connected last, or a built-in one before any connect.
 */
#include <Redund/ModbusControls.h>

namespace {

redund::ModbusControls alone;
redund::ModbusControls* connected = &alone;

} // namespace

void redund::connect(ModbusControls& controls) {
    connected = &controls;
}

redund::ModbusControls& modbusControls() {
    return *connected;
}
