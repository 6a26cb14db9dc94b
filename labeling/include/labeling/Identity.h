// The product's identity: firmware identification table, fieldbus device identifier and tag.
#pragma once

#include <Platform/Records.h>

#include <cstdint>
#include <string>

enum ProgramId : std::uint8_t { MONITOR_PROGRAM = 1, FIRMWARE_PROGRAM = 2 };

/// What a program of the module is. Addresses are relative to its start.
struct FirmwareIdTable {
    be32 entryAddress;
    char version[16];
    be32 buildDate; ///< seconds since 1970
    be32 imageSize;
    be32 programId; ///< ProgramId
    be32 imageStart;
    be32 imageEnd;
    be32 ownAddress;
    std::uint8_t reserved[204];
    be32 firmwareCrc;
    be32 tableCrc; ///< CalculateCrc of what precedes it
};
static_assert(sizeof(FirmwareIdTable) == 256);

const FirmwareIdTable& firmwareIdTable();
/// The boot monitor is no program of its own here: its table is all there is of it.
const FirmwareIdTable& monitorIdTable();

/// Names the build that runs, which the version does not: "QKRM 1.00, CRC 0x1A2B3C4D".
std::string firmwareBuild();

/// 16-byte version texts, padded with blanks.
void MON_GetFirmwareVersion(char* text);
void MON_GetMonitorVersion(char* text);
std::uint32_t MON_GetFirmwareDate();
std::uint32_t MON_GetMonitorDate();
std::uint32_t MON_GetSerialNumber();
/// Product code of the interface whose subnet holds the address, interface A's when neither does.
std::uint16_t MON_GetHardwareCompatibilityByIp(const std::uint8_t* address);
ProgramId MON_GetProgramRunningId();

extern char aaucSmDevId[32]; ///< "00A5E1002B:ZARN-QKRM:", the serial number, blanks
/// Makes aaucSmDevId from the serial number; "INVALID SERIAL NUMBER" without one.
void AssemblyDeviceID();
extern char aaucSmPdTag[32]; ///< battery-backed, blank-padded, no terminating zero

/// The version text of the firmware, padded with blanks to 32 characters.
void IDSHTrdGetSoftwareName(char* text);
