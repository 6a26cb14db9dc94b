#include <rackio/ModuleScan.h>

#include "Handlers.h"
#include <Platform/Log.h>
#include <bsp/KeptMemory.h>
#include <bsp/Processor.h>
#include <rackio/Debug.h>
#include <rackio/ModuleBus.h>
#include <rackio/PowerSupply.h>

namespace {

template <typename Image>
constexpr IoServerInfo row(ScanHandler read, ScanHandler write, std::uint8_t inGroups,
                           std::uint8_t inPoints, std::uint8_t outGroups, std::uint8_t outPoints,
                           IODirection direction, const Image& image) {
    return {read,      write,     inGroups,      inPoints, outGroups,
            outPoints, direction, sizeof(Image), &image,   nullptr};
}

/// A type whose handlers are not there yet: the scan passes it over.
constexpr IoServerInfo counts(std::uint8_t inGroups, std::uint8_t inPoints, std::uint8_t outGroups,
                              std::uint8_t outPoints, IODirection direction) {
    return {nullptr,   nullptr,   inGroups, inPoints, outGroups,
            outPoints, direction, 0,        nullptr,  nullptr};
}

} // namespace

const std::array<IoServerInfo, IO_TYPES> ksIoServerInfo = {{
    /* none     */ counts(0, 0, 0, 0, IO_INPUT),
    /* NoIO     */ counts(0, 0, 0, 0, IO_INPUT),
    /* 8DI      */ row(IOSRdDI, nullptr, 1, 8, 0, 0, IO_INPUT, ksData8DI),
    /* 16DI     */ row(IOSRdDI, nullptr, 2, 8, 0, 0, IO_INPUT, ksData16DI),
    /* 8DO      */ row(nullptr, IOSWrDO, 0, 0, 1, 8, IO_OUTPUT, ksData8DO),
    /* 16DO     */ row(nullptr, IOSWrDO, 0, 0, 2, 8, IO_OUTPUT, ksData16DO),
    /* 8DI4DO   */ row(IOSRd8DI4DO, IOSWr8DI4DO, 1, 8, 1, 4, IO_MIXED, ksData8DI4DO),
    /* 8AI      */ row(IOSRdAI, nullptr, 1, 8, 0, 0, IO_INPUT, ksData8AI),
    /* 4AO      */ row(nullptr, IOSWr4AO, 0, 0, 1, 4, IO_OUTPUT, ksData4AO),
    /* 8Temp    */ counts(1, 8, 0, 0, IO_INPUT),
    /* 16Pul    */ row(IOSRdPul, nullptr, 2, 8, 0, 0, IO_INPUT, ksData16Pul),
    /* 8HartIn  */ counts(8, 9, 8, 0, IO_INPUT),
    /* 8HartOut */ counts(8, 9, 8, 9, IO_OUTPUT),
    /* 16DI_IOR */ counts(2, 8, 0, 0, IO_INPUT),
    /* 16DO_IOR */ counts(0, 0, 2, 8, IO_OUTPUT),
    /* 8AI_IOR  */ counts(1, 8, 0, 0, IO_INPUT),
    /* 8AO_IOR  */ counts(0, 0, 1, 8, IO_OUTPUT),
}};

std::uint8_t ucIO_RunScan;
std::uint8_t ucScanType;
NV_COLDZ std::uint8_t ucCurrentReadsInterval;

namespace {

std::uint8_t ucDigitalScanCnt;

bool isLocal(std::uint8_t type) {
    return type < IO_16DI_IOR;
}

/// Calls the handlers of one direction for every module of the active area that a client uses.
void scanModules(ScanHandler IoServerInfo::*handler, std::uint8_t IoServerInfo::*groups) {
    const bool parks = IMBRackType() != RACK_REMOTE_IO;
    ModuleArea& area = IOSgetMIOArea(1);
    for (std::size_t i = 0; i < area.size(); ++i) {
        ConfModule& module = area[i];
        if (module.clients == 0 || module.type >= IO_TYPES ||
            (isLocal(module.type) && !ucIO_RunScan))
            continue;
        const IoServerInfo& info = ksIoServerInfo[module.type];
        if (!(info.*handler) || info.*groups == 0)
            continue;
        // A download may have put another module's record into the blocks' image already.
        const std::uint8_t declared = sModuleInfo[i].type;
        const bool replaced = declared > IO_NOIO && declared != module.type;
        const processor::Undivided exchange("in the exchange with a module");
        (info.*handler)(usersOf(module) & (replaced ? IO_LADDER : IO_BOTH), module,
                        static_cast<std::uint8_t>(i / IO_SLOTS),
                        static_cast<std::uint8_t>(i % IO_SLOTS), info.*groups);
        if (parks)
            parkModuleSelect();
    }
}

/// The local modules are scanned only where the configuration and the hardware agree on a local
/// rack.
void chooseScan() {
    ucIO_RunScan = ladderSide.getTypeOfRack() <= 1 && IMBRackType() != RACK_REMOTE_IO;
    if (!ucIO_RunScan && DBG_IOS_MIOCFG)
        UdpLogMsg("Config nao compativel com hardware!!! Scan nao será Realizado!!! ");
}

/// With the interval 2 the HART modules see 0, 1, 1, 0, 1, 1, ...
void alternateHartScan() {
    if (ucScanType == 1)
        ++ucDigitalScanCnt;
    const bool variables = ucDigitalScanCnt < ucCurrentReadsInterval;
    if (!variables)
        ucDigitalScanCnt = 0;
    ucScanType = variables;
}

} // namespace

void IOSMIOScanIn() {
    IOSChkNewDownload();
    chooseScan();
    getRackStatusAndTakeAction();
    if (!IsRackStatusPS_EnableInOut())
        return;
    scanModules(&IoServerInfo::read, &IoServerInfo::inGroups);
    alternateHartScan();
}

void IOSMIOScanOut() {
    chooseScan(); // the scan-out that ends a restart comes before any scan-in
    if (IsRackStatusPS_EnableInOut())
        scanModules(&IoServerInfo::write, &IoServerInfo::outGroups);
}
