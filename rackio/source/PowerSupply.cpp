#include <rackio/PowerSupply.h>

#include <Platform/Hardware.h>
#include <Platform/Traceback.h>
#include <Redund/Redundancy.h>
#include <bsp/KeptMemory.h>
#include <rackio/Clients.h>
#include <rackio/ModuleBus.h>

#include <array>

namespace {

enum State : std::uint8_t {
    Start = 0, ///< until outputs were written
    Good = 1,
    Failed = 2,
    LineLowered = 3,        ///< on a shared rack
    WaitForPartner = 4,     ///< until it has seen the failure too
    WaitForPartnerGood = 5, ///< until it has seen that the racks are good again
    Recovering = 6,
};
NV_COLDZ std::uint8_t __ucProblemState;

// --- diagnostics ---------------------------------------------------------------------------------

std::array<RackDiag, IO_RACKS> ucRackDiag;

RackDiag HW_GetRackDiag(std::uint8_t rack) {
    constexpr std::uint8_t POWER_SUPPLY_SLOT = 7;
    const std::uint8_t answer = IMBGetByte(rack, POWER_SUPPLY_SLOT, 0);
    if (answer != IMBGetByte(rack, POWER_SUPPLY_SLOT, 0))
        return RACK_UNSTABLE;
    if (answer == 0)
        return RACK_NO_ANSWER;
    if ((answer & 0x07) == 0)
        return RACK_NO_SUPPLY;
    const bool ownAnswer = (answer >> 4 & 0x03) == rack % 4;
    return ownAnswer && (answer & 0x80) ? RACK_GOOD : RACK_FAILED;
}

/// Whether no rack has failed; reads all diagnostics anew.
bool IsAllRackStatusOK() {
    bool good = true;
    for (std::uint8_t rack = 0; rack < IO_RACKS; ++rack) {
        ucRackDiag[rack] = HW_GetRackDiag(rack);
        good = good && ucRackDiag[rack] != RACK_FAILED;
    }
    return good;
}

// --- traceback log -------------------------------------------------------------------------------

// What the traceback log has been told of the failure that stands.
bool __RACK_PS_FAIL_Trace_already;          ///< with the feature
bool __RACK_PS_NO_FaultState_Trace_already; ///< without it

void record(const char* text) {
    LogTracebackEvent(0, GetCurPC(), HrdwGetThreadID(), text, 0);
}
void recordOnce(bool& already, const char* text) {
    if (!already)
        record(text);
    already = true;
}

// --- restart wait: the racks must stay good for a while ------------------------------------------

constexpr std::uint32_t RESTART_WAIT = 3000; ///< ms
bool waitStarted;
std::uint32_t waitStart;

void resetRestartIMBWaitTime() {
    waitStarted = false;
}

/// Milliseconds since the first call after the reset.
std::uint32_t getRestartIMBWaitTime() {
    if (!waitStarted)
        waitStart = HrdwGet1msTickCounter();
    waitStarted = true;
    return HrdwGet1msTickCounter() - waitStart;
}

// --- FORCE LED -----------------------------------------------------------------------------------

constexpr std::uint32_t BLINK_TIME = 2000; ///< ms
bool blinking;
std::uint32_t lastToggle;

void setForceLed(bool on) {
    HrdwSetLed(Led::Force, on);
    IMBPutForceLed(on);
}

/// Switches the LED off, or blinks it while it is called again and again.
void BlinkLED_FORCE(bool on) {
    const std::uint32_t now = HrdwGet1msTickCounter();
    if (!on)
        setForceLed(false);
    else if (!blinking || now - lastToggle > BLINK_TIME) {
        setForceLed(!blinking || !HrdwGetLed(Led::Force));
        lastToggle = now;
    }
    blinking = on;
}

// --- steps ---------------------------------------------------------------------------------------

void enter(State state) {
    resetRestartIMBWaitTime();
    __ucProblemState = state;
}

/// Lowering the line of a shared rack also gave the bus away.
void askForTheBusAgain() {
    IMBPutFailRegister(FAIL_LINE_HIGH);
}

bool outputsReleased = false;

/// Whether the feature keeps the outputs off, also for the time that the racks must stay good.
bool IsRackUnavaiablePS() {
    return IsRSFaultStateFeatureSelected() && __ucProblemState != Start && __ucProblemState != Good;
}

/// The outputs may work again.
void resume() {
    IMBRaiseFail();
    BlinkLED_FORCE(false);
    enter(Good);
}

void superviseWithoutFeature() {
    if (IMBRackType() == RACK_REMOTE_IO)
        return;
    if (!IsAllRackStatusOK()) {
        recordOnce(__RACK_PS_NO_FaultState_Trace_already, "RACK_PS_FAIL_DETECT");
    } else if (__RACK_PS_NO_FaultState_Trace_already) {
        record("RACK_PS_OK");
        __RACK_PS_NO_FaultState_Trace_already = false;
    }
    // The feature was deselected while it held the outputs.
    if (__ucProblemState != Start && __ucProblemState != Good) {
        record("RACK_PS_USR_UNLOCK");
        __RACK_PS_FAIL_Trace_already = false;
        if (__ucProblemState == LineLowered)
            askForTheBusAgain();
        resume();
    }
}

/// A failure stands and the fail line has not been lowered for it on a shared rack.
void treatFailure() {
    recordOnce(__RACK_PS_FAIL_Trace_already, "RACK_PS_FAIL_STATE");
    const bool active = redundancy().RedDeviceRoleIsPrimary();
    const bool shared = IMBRackType() == RACK_SHARED;
    if (active && shared && redundancy().RedundDeviceIsStandAlone()) {
        IMBLowerFail();
        __ucProblemState = LineLowered;
        return;
    }
    if (active && shared)
        __ucProblemState = WaitForPartner;
    else if (active)
        IMBLowerFail();
    BlinkLED_FORCE(true);
}

void waitForPartner() {
    BlinkLED_FORCE(true);
    if (IsAllRackStatusOK())
        return enter(WaitForPartnerGood);
    const bool partnerHasSeenIt = tellsFailure(HotCoreGetLastReadMessageBox());
    if (redundancy().RedundDeviceIsStandAlone()) {
        __ucProblemState = Failed;
    } else if (partnerHasSeenIt) {
        IMBLowerFail();
        __ucProblemState = LineLowered;
    }
}

void waitForPartnerGood() {
    const bool partnerHasSeenIt = tellsGoodSupplies(HotCoreGetLastReadMessageBox());
    if (redundancy().RedundDeviceIsStandAlone() || partnerHasSeenIt)
        enter(Recovering);
    else
        BlinkLED_FORCE(true);
}

void recover() {
    if (!IsAllRackStatusOK())
        return enter(Failed);
    __RACK_PS_FAIL_Trace_already = false;
    if (getRestartIMBWaitTime() >= RESTART_WAIT) {
        resume();
        record("RACK_PS_OK");
    }
}

} // namespace

void getRackStatusAndTakeAction() {
    if (!IsRSFaultStateFeatureSelected())
        return superviseWithoutFeature();

    switch (__ucProblemState) {
    case Start:
        return outputsReleased ? resume() : void();
    case Good:
        __RACK_PS_FAIL_Trace_already = false;
        __RACK_PS_NO_FaultState_Trace_already = false;
        if (!IsAllRackStatusOK())
            enter(Failed);
        return;
    case Failed:
        return IsAllRackStatusOK() ? enter(Recovering) : treatFailure();
    case LineLowered:
        askForTheBusAgain();
        if (IsAllRackStatusOK())
            return enter(WaitForPartnerGood);
        BlinkLED_FORCE(true);
        return resetRestartIMBWaitTime();
    case WaitForPartner:
        return waitForPartner();
    case WaitForPartnerGood:
        return waitForPartnerGood();
    case Recovering:
        return recover();
    default:
        record("RACK_PS_UNKNOWN");
        __ucProblemState = Start;
    }
}

void releaseOutputs() {
    outputsReleased = true;
    if (!IsRackUnavaiablePS())
        IMBRaiseFail();
}

bool IsRackStatusPS_EnableInOut() {
    return !IsRackUnavaiablePS() || __ucProblemState == Recovering;
}

bool IsRackProblemPSDetected() {
    return IsRSFaultStateFeatureSelected() && __ucProblemState >= Failed &&
           __ucProblemState <= WaitForPartner;
}

bool IsRSFaultStateFeatureSelected() {
    constexpr std::uint8_t FAULTSTATE = 0x04;
    return IMBRackType() != RACK_REMOTE_IO && (blocksSide.featureSel() & FAULTSTATE) != 0;
}

void setRackStatusStateMachine(RackDiag seen) {
    __ucProblemState = seen == RACK_FAILED ? Failed : Start;
}

RackDiag getIOServerRackDiag(std::uint8_t rack) {
    return rack < IO_RACKS ? ucRackDiag[rack] : RACK_NOT_READ;
}
