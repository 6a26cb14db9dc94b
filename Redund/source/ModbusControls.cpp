#include <Redund/ModbusControls.h>

namespace {

redund::ModbusControls alone;
redund::ModbusControls* controls = &alone;

} // namespace

void redund::connect(ModbusControls& connected) {
    controls = &connected;
}

std::uint8_t RedundDeviceIsSynchronized() {
    return controls->isSynchronised() ? RED_TRUE : RED_FALSE;
}
std::uint8_t RedundSendModbusForwardWrite(std::span<const std::uint8_t> request) {
    return controls->forwardWrite(FORWARD_TCP_WRITE, request);
}
std::uint8_t RedSerialForwardWrite(std::span<const std::uint8_t> frame) {
    return controls->forwardWrite(FORWARD_RTU_WRITE, frame);
}

void RedCheckSlaveCommunication(std::size_t length) {
    controls->serialReception(length);
}
void RedCheckSlaveTCPCommunication() {
    controls->tcpRequest();
}
std::uint8_t RedAbleToAnswerSerialSlave() {
    return controls->mayAnswerOnLine() ? RED_TRUE : RED_FALSE;
}

void RedSetModbusControlsInDefault() {
    controls->setDefaults();
}
void RedSetUsingModbusSerialAndTCP() {
    controls->useSerialAndTcp();
}
void RedClearModMaster() {
    controls->clearMaster();
}
void RedSetRedCheckCommSby(std::uint8_t seconds) {
    controls->setStandbyCheck(seconds);
}
std::uint8_t RedIfLocalStateNotActive() {
    return controls->appliesAtOnce() ? RED_TRUE : RED_FALSE;
}
void RedIncrementLocalOnApply_Rev() {
    controls->countRevision();
}
void RedUpdateLocalOnApply_Rev() {
    controls->takePartnersRevision();
}
void RedResetModbusControlsAfterOnApply() {
    controls->applyBegins();
}
std::uint8_t RedIsPowerUpOnApplyNecessary(std::uint16_t* countdown) {
    return controls->needsPowerUpApply(*countdown) ? RED_TRUE : RED_FALSE;
}
