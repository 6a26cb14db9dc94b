#include <Platform/Crc.h>
#include <Platform/Eeprom.h>
#include <Platform/Provisioning.h>
#include <bsp/KeptMemory.h>
#include <bsp/Settings.h>

#include <array>
#include <cstddef>
#include <gtest/gtest.h>
#include <string>

namespace {

constexpr std::size_t BACKUP = 256;

/// The chip as the module finds it at power on.
std::span<std::uint8_t> chip() {
    return bsp::keptChip("eeprom", 512);
}

EepromParams recordWithSerialNumber(std::uint32_t number) {
    EepromParams record{};
    std::memcpy(record.magic, "QTLW", 4);
    record.serialNumber = number;
    record.crc = CalculateCrc(&record, offsetof(EepromParams, crc), 0);
    return record;
}

void putCopy(std::size_t place, const EepromParams& record) {
    std::memcpy(chip().data() + place, &record, sizeof record);
}

struct Damage {
    const char* name;
    std::uint32_t first; ///< serial number in the copy, 0: damaged
    std::uint32_t backup;
    EepromState state;
    std::uint32_t serialNumber;
};
void PrintTo(const Damage& damage, std::ostream* out) {
    *out << damage.name;
}

class EepromDamage : public testing::TestWithParam<Damage> {};

std::array<std::uint8_t, 4> ipAddress(std::uint32_t interface) {
    std::array<std::uint8_t, 4> address;
    EXPECT_TRUE(HrdwGetIpAddress(address.data(), interface));
    return address;
}

} // namespace

TEST_P(EepromDamage, IsRepairedOrSaid) {
    auto& damage = GetParam();
    putCopy(0, recordWithSerialNumber(damage.first));
    putCopy(BACKUP, recordWithSerialNumber(damage.backup));
    if (!damage.first)
        chip()[10] ^= 1;
    if (!damage.backup)
        chip()[BACKUP + 10] ^= 1;

    EXPECT_EQ(eepromState(), damage.state);
    EXPECT_EQ(HrdwGetSerialNumber(), damage.serialNumber);
    EXPECT_EQ(std::memcmp(chip().data(), chip().data() + BACKUP, sizeof(EepromParams)), 0);
}
INSTANTIATE_TEST_SUITE_P(Copies, EepromDamage,
                         testing::Values(Damage{"None", 7, 7, EepromState::Whole, 7},
                                         Damage{"First", 0, 8, EepromState::Repaired, 8},
                                         Damage{"Backup", 7, 0, EepromState::Repaired, 7},
                                         Damage{"Both", 0, 0, EepromState::FactoryDefaults, 0},
                                         Damage{"CutBetweenTheCopies", 9, 8, EepromState::Whole,
                                                9}),
                         [](auto& test) { return test.param.name; });

TEST(Eeprom, KeepsTheNetworkSetUp) {
    EXPECT_EQ(ipAddress(0), (std::array<std::uint8_t, 4>{192, 168, 164, 100}));
    EXPECT_EQ(ipAddress(1), (std::array<std::uint8_t, 4>{192, 168, 165, 100}));
    std::uint8_t address[] = {10, 0, 0, 5};
    std::uint8_t mask[] = {255, 0, 0, 0};
    EXPECT_TRUE(HrdwSetNetwork(address, mask, 1));
    HrdwGetSubnetMask(address, 1);
    EXPECT_EQ(std::to_array(address), std::to_array(mask));
    EXPECT_EQ(ipAddress(1), (std::array<std::uint8_t, 4>{10, 0, 0, 5}));
    EXPECT_FALSE(HrdwGetIpAddress(address, 2)) << "there are two interfaces";
    EXPECT_FALSE(HrdwSetNetwork(address, mask, 2));

    HrdwSetSerialNumber(0x12345);
    std::uint8_t macA[6], macB[6];
    HrdwGetMacAddr(macA, 0);
    HrdwGetMacAddr(macB, 1);
    std::uint8_t prefix[] = {0x02, 0x7B, 0xE4};
    EXPECT_EQ(std::memcmp(macA, prefix, 3), 0);
    EXPECT_EQ(macA[4] << 8 | macA[5], 0x2345);
    EXPECT_NE(macA[3], macB[3]);
}

TEST(Login, FirstStartMakesOneUpAndTellsItOnce) {
    EXPECT_FALSE(checkLogin("admin", ""));
    NewLogin login;
    ASSERT_TRUE(provideLogin(login));
    EXPECT_STREQ(login.user, "admin");
    EXPECT_EQ(std::string(login.password).size(), 8u);
    EXPECT_TRUE(checkLogin(login.user, login.password));
    EXPECT_FALSE(checkLogin("other", login.password));
    EXPECT_FALSE(checkLogin(login.user, "password"));
    EXPECT_FALSE(checkLogin(login.user, ""));

    NewLogin again;
    EXPECT_FALSE(provideLogin(again));
    EXPECT_TRUE(checkLogin(login.user, login.password));

    const auto memory = chip();
    const std::string kept(memory.begin(), memory.end());
    EXPECT_EQ(kept.find(login.password), std::string::npos) << "kept in the clear";
}

TEST(Login, SettingsDecideAtEveryStart) {
    settings::set("login-user", "operator1");
    settings::set("login-password", "long enough");
    NewLogin login;
    EXPECT_FALSE(provideLogin(login));
    EXPECT_TRUE(checkLogin("operator", "long eno")) << "8 characters count";
    HrdwSetPassword("changed");
    EXPECT_FALSE(checkLogin("operator", "long enough"));
    EXPECT_FALSE(provideLogin(login));
    EXPECT_TRUE(checkLogin("operator", "long enough"));
}
