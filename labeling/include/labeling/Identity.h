// The product's identity: firmware identification table, fieldbus device identifier and tag.
#pragma once

#include <Platform/Records.h>

#include <cstdint>

/// Stands near the start of the firmware image and of the boot monitor's.
struct FirmwareIdTable {
    be32 entryAddress;
    char version[16];
    be32 buildDate; ///< seconds since 1970
    be32 imageSize;
    be32 programId;
    be32 imageStart;
    be32 imageEnd;
    be32 ownAddress;
    std::uint8_t reserved[204];
    be32 firmwareCrc;
    be32 tableCrc; ///< CalculateCrc of what precedes it
};
static_assert(sizeof(FirmwareIdTable) == 256);

const FirmwareIdTable& firmwareIdTable();
const FirmwareIdTable& monitorIdTable();

/// 16-byte version texts, or a fixed invalid text when the table's check sum does not match.
void MON_GetFirmwareVersion(char* text);
void MON_GetMonitorVersion(char* text);
std::uint32_t MON_GetFirmwareDate();
std::uint32_t MON_GetMonitorDate();
std::uint32_t MON_GetSerialNumber();
/// Product code of the interface whose subnet holds the address, interface A's when neither does.
std::uint16_t MON_GetHardwareCompatibilityByIp(const std::uint8_t* address);
std::uint8_t MON_GetProgramRunningId(); ///< names the program that runs: firmware or boot monitor

extern char aaucSmDevId[32]; ///< "00A5E1002B:ZARN-QKRM:", the serial number, blanks
extern char aaucSmPdTag[32]; ///< blank-padded, no terminating zero
void AssemblyDeviceID();

/// The version text of the firmware, padded with blanks to 32 characters.
void IDSHTrdGetSoftwareName(char* text);
void IDSInitIDSTrdTag(char* tag); ///< 32 blanks
