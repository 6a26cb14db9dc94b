// The firmware's identification table is made at its first use from the program's own file, so
// size, date and check sums are those of what really runs.

#include <labeling/Identity.h>

#include <Platform/Crc.h>
#include <Platform/Eeprom.h>
#include <Platform/HostInterface.h>
#include <bsp/KeptMemory.h>
#include <bsp/Processor.h>

#include <cstddef>
#include <cstring>
#include <fcntl.h>
#include <string>
#include <string_view>
#include <sys/auxv.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

extern "C" const char __executable_start[]; // the linker's

NV_COLDZ char aaucSmPdTag[32];
char aaucSmDevId[32];

namespace {

constexpr std::string_view FIRMWARE_VERSION = "QKRM 1.00";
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

std::uint32_t relativeToStart(std::uintptr_t address) {
    return static_cast<std::uint32_t>(address -
                                      reinterpret_cast<std::uintptr_t>(__executable_start));
}

void seal(FirmwareIdTable& table) {
    table.tableCrc = CalculateCrc(&table, offsetof(FirmwareIdTable, tableCrc), 0);
}

/// Fills in what the program's file tells.
void describeProgram(FirmwareIdTable& table) {
    processor::Away away(processor::Away::On::File);
    const int file = open("/proc/self/exe", O_RDONLY | O_CLOEXEC);
    struct stat status;
    if (file < 0 || fstat(file, &status) != 0)
        return;
    const auto size = static_cast<std::size_t>(status.st_size);
    void* image = mmap(nullptr, size, PROT_READ, MAP_PRIVATE, file, 0);
    close(file);
    if (image == MAP_FAILED)
        return;
    table.buildDate = static_cast<std::uint32_t>(status.st_mtime);
    table.imageSize = table.imageEnd = static_cast<std::uint32_t>(size);
    table.firmwareCrc = crc32_calculate(image, size);
    munmap(image, size);
}

} // namespace

const FirmwareIdTable& firmwareIdTable() {
    static FirmwareIdTable table;
    if (table.programId == FIRMWARE_PROGRAM)
        return table;
    FirmwareIdTable made{};
    made.entryAddress = relativeToStart(getauxval(AT_ENTRY));
    made.ownAddress = relativeToStart(reinterpret_cast<std::uintptr_t>(&table));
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
std::uint8_t MON_GetProgramRunningId() {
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
    copyPadded(text, 32, versionOf(firmwareIdTable()));
}
void IDSInitIDSTrdTag(char* tag) {
    copyPadded(tag, 32, "");
}
