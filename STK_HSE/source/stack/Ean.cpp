// Pools, timers and components have their sizes from the start, so making the stack cannot fail
// half-way. Starting it can, for want of a port or a thread; the module then runs on without it.

#include "stack/Ean.h"

#include "stack/Segments.h"
#include <CommLib/Stack.h>
#include <CommLib/Trace.h>
#include <Platform/Hardware.h>
#include <Platform/Traceback.h>

namespace hse {

CEan* pEan = nullptr;

namespace {

constexpr auto SIGNATURE = padded<4>("HSE");
constexpr auto VERSION = padded<5>("02.00");

/// Reports a failed step of the start.
bool passes(bool result, const char* failure) {
    if (!result)
        trace(Log::Errors, "%s", failure);
    return result;
}

template <std::size_t Size>
bool readsAs(const std::array<char, Size>& expected, const char* what) {
    const auto found = readRecord<std::array<char, Size>>();
    if (!found)
        HSE_FAILURE(MODULE_STACK, "CEan::Hse_ReadSegment: error while reading binary file.");
    else if (found != expected)
        HSE_FAILURE(MODULE_STACK, "CEan::Hse_ReadSegment: HSE %s not valid.", what);
    return found == expected;
}

} // namespace

void CEan::Run() {
    const StackLock lock;
    trace(Log::Progress, "Begin Ean::Run().");
    const bool result = start();
    _running = SoftAssertion(result);
    trace(Log::Progress, result ? "End Ean::Run().(OK)" : "End Ean::Run().(FAILED)");
}

bool CEan::start() {
    trace(Log::Progress, "Getting network information from Ethernet Presence...");
    if (!_presenceAgent.InitializeHMA())
        return false;
    trace(Log::Progress, "Hse Presence Agent initialized.");
    trace(Log::Progress, "Lre Powerup initialization...");
    if (!_lre.Ct_LO_Powerup())
        return false;
    _presenceAgent.setLre(_lre);
    if (passes(_fdaAgent.InitializeResources(), "FDA Agent ERROR: Could not open the FMS port!"))
        trace(Log::Progress, "pFdaAgent->InitializeResources PASSED.");
    if (!passes(_smk.Ct_LO_InitializeResources(), "Smk Error. Could not Initialize Resources!") ||
        !passes(_nmaAgent.InitializeResources(),
                "NMA Agent ERROR: Could not create NMA resources!"))
        return false;
    trace(Log::Progress, "pNmaAgent->InitializeResources PASSED.");
    if (passes(_sntpClient.InitializeResources(),
               "WARNING: SNTP client could not initialize succesfully."))
        trace(Log::Progress, "_theSntpClient->InitializeResources PASSED.");
    connectPartner();
    _smk.Ct_LO_Powerup();
    return true;
}

void CEan::InitConfig() {
    trace(Log::Progress, "CEan::InitConfig calling CNmaAgent::InitConfig ");
    CNmaAgent::InitConfig();
    trace(Log::Progress, "CEan::InitConfig calling Smk::InitConfig ");
    Smk::InitConfig();
}

bool CEan::Hse_ReadSegment() {
    return readsAs(SIGNATURE, "signature") && readsAs(VERSION, "version") &&
           CNmaAgent::GetConfig() && Smk::GetConfig();
}

bool CEan::Hse_WriteSegment() {
    return writeRecord(SIGNATURE) && writeRecord(VERSION) && CNmaAgent::SaveConfig() &&
           Smk::SaveConfig();
}

} // namespace hse

void useKeptLocalTime() {
    hse::Smk::applyLocalTime();
}

bool RecoveryHsePersistency() {
    hse::trace(hse::Log::Progress, "HSE Stack initialization starting.");
    hse::pEan = new hse::CEan;
    hse::trace(hse::Log::Progress, "Hse Stack initialization finished.");
    hse::HseCopyMjfMirror();
    const bool stored = hse::Mngr_ReadSegment();
    if (!stored)
        hse::CEan::InitConfig();
    hse::Smk::takeBackHalfAssignment();
    return stored;
}

void InitHseStack() {
    if (!hse::pEan)
        FATAL(0);
    hse::registerConsoleCommands();
    hse::pEan->Run();
}
