// The firmware's identification table is made at its first use from the program's own file, so
// size, date and check sums are those of what really runs.

#include <labeling/Identity.h>

#include <Platform/Crc.h>
#include <Platform/Eeprom.h>
#include <Platform/HostInterface.h>
#include <bsp/KeptMemory.h>
#include <bsp/Processor.h>
#include <bsp/ProgramFile.h>
#include <bsp/Version.h>

#include <cstddef>
#include <cstdio>
#include <cstring>
#include <string>
#include <string_view>
#include <sys/auxv.h>

NV_COLDZ char aaucSmPdTag[32];
char aaucSmDevId[32];

namespace {

// The pages offer no firmware update to a monitor whose version begins with B.
constexpr std::string_view MONITOR_VERSION = "BUILT-IN";
constexpr std::string_view DEVICE_TYPE = "00A5E1002B:ZARN-QKRM:";
constexpr std::string_view NO_SERIAL_NUMBER = "INVALID SERIAL NUMBER";

/// Copies as much of the text as fits and fills up with blanks.
void copyPadded(char* to, std::size_t size, std::string_view text) {
    const std::size_t length = text.copy(to, size);
    std::memset(to + length, ' ', size - length);
}

std::string_view versionOf(const FirmwareIdTable& table) {
    return {table.version, sizeof table.version};
}

void seal(FirmwareIdTable& table) {
    table.tableCrc = CalculateCrc(&table, offsetof(FirmwareIdTable, tableCrc));
}

/// Fills in what the program's file tells.
void describeProgram(FirmwareIdTable& table) {
    processor::Away away(processor::Away::On::File);
    const bsp::ProgramFile program;
    table.buildDate = static_cast<std::uint32_t>(program.written());
    table.imageSize = table.imageEnd = static_cast<std::uint32_t>(program.bytes().size());
    table.firmwareCrc = crc32_calculate(program.bytes().data(), program.bytes().size());
}

} // namespace

const FirmwareIdTable& firmwareIdTable() {
    static FirmwareIdTable table;
    if (table.programId == FIRMWARE_PROGRAM)
        return table;
    FirmwareIdTable made{};
    made.entryAddress = bsp::programPosition(reinterpret_cast<const void*>(getauxval(AT_ENTRY)));
    made.ownAddress = bsp::programPosition(&table);
    made.programId = FIRMWARE_PROGRAM;
    copyPadded(made.version, sizeof made.version, FIRMWARE_VERSION);
    describeProgram(made);
    seal(made);
    return table = made;
}

const FirmwareIdTable& monitorIdTable() {
    static const FirmwareIdTable table = [] {
        FirmwareIdTable made{};
        made.programId = MONITOR_PROGRAM;
        copyPadded(made.version, sizeof made.version, MONITOR_VERSION);
        seal(made);
        return made;
    }();
    return table;
}

std::string firmwareBuild() {
    char crc[16];
    std::snprintf(crc, sizeof crc, "0x%08X", firmwareIdTable().firmwareCrc.get());
    return std::string(FIRMWARE_VERSION) + ", CRC " + crc;
}

void MON_GetFirmwareVersion(char* text) {
    versionOf(firmwareIdTable()).copy(text, 16);
}
void MON_GetMonitorVersion(char* text) {
    versionOf(monitorIdTable()).copy(text, 16);
}
std::uint32_t MON_GetFirmwareDate() {
    return firmwareIdTable().buildDate;
}
std::uint32_t MON_GetMonitorDate() {
    return monitorIdTable().buildDate;
}
std::uint32_t MON_GetSerialNumber() {
    return HrdwGetSerialNumber();
}
ProgramId MON_GetProgramRunningId() {
    return FIRMWARE_PROGRAM;
}

std::uint16_t MON_GetHardwareCompatibilityByIp(const std::uint8_t* address) {
    const bool onlyB = !hostInterface(0).holds(address) && hostInterface(1).holds(address);
    return HrdwGetProductCode(onlyB ? 1 : 0);
}

void AssemblyDeviceID() {
    const std::uint32_t serialNumber = HrdwGetSerialNumber();
    copyPadded(aaucSmDevId, sizeof aaucSmDevId,
               serialNumber == 0 ? std::string(NO_SERIAL_NUMBER)
                                 : std::string(DEVICE_TYPE) + std::to_string(serialNumber));
}

void IDSHTrdGetSoftwareName(char* text) {
    copyPadded(text, 32, FIRMWARE_VERSION);
}
