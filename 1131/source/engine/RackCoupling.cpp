// The ladder as a client of the I/O server, which owns the rack's modules.
//
// The engine registers its modules after a download and drives the module scan when the I/O server
// has given it that part; otherwise it only says how it takes part.

#include <1131/LadderHW.h>

#include "engine/ScanThread.h"
#include <1131/Datum.h>
#include <Platform/Log.h>
#include <rackio/Downloads.h>
#include <rackio/ModuleAreas.h>
#include <rackio/ModuleScan.h>
#include <rackio/PowerSupply.h>
#include <rackio/Readings.h>
#include <rackio/ScanOwner.h>
#include <rackio/Temperature.h>

#include <utility>

namespace {

/// Keeps the I/O configuration as it is for the life of the object.
class ConfigurationLock {
public:
    ConfigurationLock() { RTOS_GetSem(pLadder->configurationLock); }
    ~ConfigurationLock() { RTOS_PutSem(pLadder->configurationLock); }
    ConfigurationLock(const ConfigurationLock&) = delete;
    ConfigurationLock& operator=(const ConfigurationLock&) = delete;
};

/// The type of the module whose two digital groups are configured like this.
IOType digitalModule(const SPoint& first, const SPoint& second, bool remote) {
    if (!second.configured)
        return first.input ? IO_8DI : IO_8DO;
    if (first.input && !second.input)
        return IO_8DI4DO;
    if (first.input)
        return remote ? IO_16DI_IOR : IO_16DI;
    return remote ? IO_16DO_IOR : IO_16DO;
}

/// Registers the module of a local slot and claims the output points of the mask. A remote module
/// takes two places.
void registerDigitalModule(std::uint8_t rack, std::uint8_t slot, const std::uint8_t* claimed) {
    const std::size_t group = rack * 8 + slot * 2;
    const SPoint* points = &nvol1131.sPoint[group];
    if (!points[0].configured)
        return;
    const IOType type = digitalModule(points[0], points[1], nvol1131.ulTypeOfRack == REMOTE_RACK);
    const IODirection direction = getInOutType(type);
    const bool remote = type == IO_16DI_IOR || type == IO_16DO_IOR;
    std::uint8_t place = remote ? slot * 2 : slot;
    for (const std::uint8_t last = remote ? place + 1 : place; place <= last; ++place) {
        IOSSetModule(rack, place, type, IO_LADDER, points);
        for (std::uint8_t half = 0; half < 2; ++half)
            for (std::uint8_t point = 0; point < 8; ++point)
                if (direction != IO_INPUT && !points[half].input && (claimed[half] >> point & 1))
                    IOSAddMIOPoint(rack, place, half, point, IO_LADDER);
    }
}

bool isRemoteAnalog(IOType type) {
    return type == IO_8AI_IOR || type == IO_8AO_IOR;
}

/// Says what the ladder's module meets in its slot.
void logRegistration(const STemperatureIn& module) {
    const int rack = module.rack, place = module.slot, code = module.code;
    const ConfModule& slot = *IOSgetMIOCfgRS(module.rack, module.slot, IO_LADDER);
    if (slot.clients == 0) {
        UdpLogMsg("FillTempStructure [%d,%d] channel=%d nrClient=%d MODULO SOMENTE DA LADDER!!!!! ",
                  rack, place, code, slot.registrations);
    } else if (slot.type != IO_8TEMP) {
        UdpLogMsg("FillTempStructure [%d,%d] channel=%d nrClient=%d MODULO DIFERENTE!!!!! ", rack,
                  place, code, slot.registrations);
    } else if (slot.clients == IO_LADDER) {
        UdpLogMsg("FillTempStructure0 [%d,%d] channel=%d ucClientType=%d MIO SOMENTE LADDER!!!!! ",
                  rack, place, code, slot.clients);
    } else {
        const TempComparison found = IOSchkTempCfg(slot.blocks.as<ImageTemp>(), &module);
        UdpLogMsg("FillTempStructure [%d,%d] ucClientType=%d IOSchkTempCfg=%d CONFIG %s!!!!! ",
                  rack, place, slot.clients, found,
                  found == TEMP_DIFFERENT ? "DIFERENTE" : "IGUAL");
    }
    UdpLogMsg("FillTempStructure_CfgTemp [%d,%d] ucIoType=%d", rack, place, IO_8TEMP);
}
void logRegistration(const SDataPulse& module) {
    UdpLogMsg("FillPulStructure_CfgPul [%d,%d] ucIoType=%d", module.rack, module.slot, IO_16PUL);
}
void logRegistration(const auto& module) {
    UdpLogMsg("BuildIOSConfigTable Ana -> [%d,%d] ", module.rack, module.slot);
}

/// Registers the module of a record, at both places of a remote pair, and claims all its outputs.
template <typename Record>
void registerModule(const Record& module, IOType type) {
    if (DBG_LAD_MIOCFG)
        logRegistration(module);
    const IODirection direction = getInOutType(type);
    const std::uint8_t places = isRemoteAnalog(type) ? 2 : 1;
    for (std::uint8_t i = 0; i < places; ++i) {
        const auto place = static_cast<std::uint8_t>(module.slot * places + i);
        if (IOSSetModule(module.rack, place, type, IO_LADDER, &module) != iIOSDone)
            continue;
        if (direction == IO_OUTPUT)
            IOSAddMIOPoint(module.rack, place, 0, IO_WHOLE_GROUP, IO_LADDER);
        if constexpr (std::same_as<Record, STemperatureIn>) {
            const ConfModule& slot = *IOSgetMIOCfgRS(module.rack, place, IO_LADDER);
            if (usersOf(slot) == IO_BOTH &&
                IOSchkTempCfg(slot.blocks.as<ImageTemp>(), &module) == TEMP_DIFFERENT)
                IOSSetErrorModule(module.rack, place, 0, IO_WHOLE_MODULE, TempUsedBlock, IO_LADDER);
        }
    }
}

} // namespace

/// A download may move a module's record within its table. The configuration in use lasts until
/// the areas change places: it has to find each record where it lies now, or none.
void CLadderHW::followModuleRecords() {
    staged.forEachModuleTable([](auto& table, auto&, IOType type) {
        const unsigned places = isRemoteAnalog(type) ? 2 : 1;
        for (std::uint8_t rack = 0; rack < IO_RACKS; ++rack)
            for (std::uint8_t place = 0; place < IO_SLOTS; ++place)
                if (ConfModule& slot = *IOSgetMIOAreaRS(MioArea::Active, rack, place);
                    slot.type == type && (slot.clients & IO_LADDER))
                    slot.ladder = findModule(table, rack * 1000 + place / places * 100);
    });
}

/// Declares the modules of the download to the I/O server, which serves those before until a later
/// scan-in.
void CLadderHW::BuildIOSConfigTable() {
    ConfigurationLock lock;
    IOSIniDownload(IO_LADDER);
    for (std::uint8_t rack = 0; rack <= nvol1131.sVar1131.ucMaxRackActive; ++rack)
        for (std::uint8_t slot = 0; slot < IO_LOCAL_SLOTS; ++slot)
            registerDigitalModule(rack, slot, &staged.aucRetainPointMask[rack * 8 + slot * 2]);
    staged.forEachModuleTable([](const auto& table, auto&, IOType type) {
        for (const auto& module : table)
            if (isPresent(module))
                registerModule(module, type);
    });
    if (DBG_LAD_MIOCFG)
        UdpLogMsg("Ladder Config MIO --> End ");
    IOSEndDownload(IO_LADDER);
}

void CLadderHW::MioScanIn(ScanType type) {
    ConfigurationLock lock;
    if (const ScanType before = std::exchange(ucLadInScanType, type);
        type != before && before != InScan)
        IOSLadderBegins();
    // While a stopped program has new inputs to read it scans, too: they may be frozen, and a
    // restart or the partner would not know that they have not been read.
    const bool reads = nvol1131.sVar1131.ulRun || (type == LadStop && IOSLadderWaits());
    IOSLadderScans();
    if (ucCallMIOScan == ScanOwner::Ladder)
        reads ? IOSMIOScanIn() : IOSChkNewDownload();
}

void CLadderHW::MioScanOut(ScanType type) {
    // The output modules hold their outputs off until the first scan has written them.
    static bool failRaised = false;
    const bool raisesFail = !failRaised && !ladder::scanIsPutOff;
    {
        ConfigurationLock lock;
        ucLadOutScanType = type;
        const bool outputs = nvol1131.sVar1131.ulRun || ladder::isBeingStopped() || type == LadStop;
        if (outputs && (raisesFail || ucCallMIOScan == ScanOwner::Ladder))
            IOSMIOScanOut();
    }
    if (raisesFail)
        releaseOutputs();
    failRaised |= raisesFail;
}

void CLadderHW::WriteIO(std::uint16_t channel, std::uint8_t value) {
    const bool hasOwnBit = value >> channel % 10 & 1;
    if (value == ladder::BOOL_OFF || hasOwnBit)
        ladder::Datum{ladder::DATA_POINT, channel}.setBit(hasOwnBit);
}

std::uint8_t CLadderHW::ReadIO(std::uint16_t channel) const {
    return ladder::Datum{ladder::DATA_POINT, channel}.bit() ? ladder::BOOL_ON : ladder::BOOL_OFF;
}

ScanType getLadInScanType() {
    return pLadder->ucLadInScanType;
}
ScanType getLadOutScanType() {
    return pLadder->ucLadOutScanType;
}
