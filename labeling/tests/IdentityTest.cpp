/*
 * Checks what the firmware says of itself: sizes and checksums against the program file on disk,
 * the device identifier before and after a serial number is set, and the product code chosen by a
 * host's address. The identity calls work on state of the whole process, so the order of calls
 * within a test matters.
 */
#include <Platform/Crc.h>
#include <Platform/Eeprom.h>
#include <bsp/Settings.h>
#include <labeling/Identity.h>

#include <fstream>
#include <gtest/gtest.h>
#include <iterator>
#include <string>

namespace {

// The fields have a fixed size and may lack a terminator, so the padding is compared too.
std::string text(const char* characters, std::size_t size) {
    return {characters, size};
}

} // namespace

TEST(Identity, TableTellsAboutTheProgramThatRuns) {
    std::ifstream file("/proc/self/exe", std::ios::binary);
    std::string program{std::istreambuf_iterator<char>(file), {}};
    const FirmwareIdTable& table = firmwareIdTable();
    EXPECT_EQ(table.imageSize, program.size());
    EXPECT_EQ(table.firmwareCrc, crc32_calculate(program.data(), program.size()));
    EXPECT_EQ(table.tableCrc, CalculateCrc(&table, 252));
    EXPECT_EQ(monitorIdTable().tableCrc, CalculateCrc(&monitorIdTable(), 252));
    EXPECT_GT(MON_GetFirmwareDate(), 1700000000u);

    char name[32];
    IDSHTrdGetSoftwareName(name);
    char version[16];
    MON_GetFirmwareVersion(version);
    EXPECT_EQ(text(name, 32), text(version, 16) + std::string(16, ' '));
}

TEST(Identity, DeviceIdentifierCarriesTheSerialNumber) {
    AssemblyDeviceID();
    EXPECT_EQ(text(aaucSmDevId, 32), "INVALID SERIAL NUMBER           ");
    // The largest 32-bit number is the longest case: 21 characters before it and ten digits make
    // 31, which leaves one blank of the 32.
    HrdwSetSerialNumber(4294967295);
    AssemblyDeviceID();
    EXPECT_EQ(text(aaucSmDevId, 32), "00A5E1002B:ZARN-QKRM:4294967295 ");
}

TEST(Identity, ProductCodeFollowsTheInterfaceThatAHostSees) {
    std::uint8_t anywhere[] = {203, 0, 113, 7};
    std::uint8_t onTheLoopback[] = {127, 0, 0, 9};
    settings::set("interface-a", "198.51.100.1"); // no address of this machine
    EXPECT_EQ(MON_GetHardwareCompatibilityByIp(onTheLoopback), HrdwGetProductCode(1));
    EXPECT_EQ(MON_GetHardwareCompatibilityByIp(anywhere), HrdwGetProductCode(0));
}
