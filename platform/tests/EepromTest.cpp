/*
 * Checks the EEPROM record, which the chip holds in two copies, and the login kept with it. The
 * damage tests write both copies straight into the chip's memory and then ask the platform what it
 * makes of them. The other tests go through the platform's own functions and expect the values of
 * a new module at first, so they count on a chip that nothing has written before.
 */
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

// Place of the second copy, in the middle of the chip's 512 bytes.
constexpr std::size_t BACKUP = 256;

/// The chip as the module finds it at power on.
std::span<std::uint8_t> chip() {
    return bsp::keptChip("eeprom", 512);
}

EepromParams recordWithSerialNumber(std::uint32_t number) {
    // Cleared as a whole, so that the CRC is taken over defined bytes.
    EepromParams record{};
    std::memcpy(record.magic, "QTLW", 4);
    record.serialNumber = number;
    // The CRC covers what lies before its own field, so those fields must have their final values
    // by now.
    record.crc = CalculateCrc(&record, offsetof(EepromParams, crc));
    return record;
}

void putCopy(std::size_t place, const EepromParams& record) {
    std::memcpy(chip().data() + place, &record, sizeof record);
}

// One state of the two copies at power on and what the platform must make of it: the reported
// state and the serial number in force.
struct Damage {
    const char* name;
    std::uint32_t first; ///< serial number in the copy, 0: damaged
    std::uint32_t backup;
    EepromState state;
    std::uint32_t serialNumber;
};
// Lets GoogleTest print the name of a case instead of its raw bytes.
void PrintTo(const Damage& damage, std::ostream* out) {
    *out << damage.name;
}

class EepromDamage : public testing::TestWithParam<Damage> {};

} // namespace

TEST_P(EepromDamage, IsRepairedOrSaid) {
    auto& damage = GetParam();
    putCopy(0, recordWithSerialNumber(damage.first));
    putCopy(BACKUP, recordWithSerialNumber(damage.backup));
    // One bit changed after the CRC was taken makes the copy disagree with it.
    if (!damage.first)
        chip()[10] ^= 1;
    if (!damage.backup)
        chip()[BACKUP + 10] ^= 1;

    EXPECT_EQ(eepromState(), damage.state);
    EXPECT_EQ(HrdwGetSerialNumber(), damage.serialNumber);
    // Whatever was found, both copies are alike afterwards. In CutBetweenTheCopies both are valid,
    // but 9 and 8 differ: the first copy counts and the backup is brought up to 9.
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
    EXPECT_EQ(HrdwGetIpAddress(0), (bsp::IpAddress{192, 168, 164, 100}));
    EXPECT_EQ(HrdwGetIpAddress(1), (bsp::IpAddress{192, 168, 165, 100}));
    const bsp::Network network{{10, 0, 0, 5}, {255, 0, 0, 0}};
    HrdwSetNetwork(network, 1);
    EXPECT_EQ(storedNetwork(1), network);

    HrdwSetSerialNumber(0x12345);
    const auto macA = HrdwGetMacAddr(0), macB = HrdwGetMacAddr(1);
    const std::uint8_t prefix[] = {0x02, 0x7B, 0xE4};
    EXPECT_EQ(std::memcmp(macA.data(), prefix, 3), 0);
    // The last two bytes are the low 16 bits of the serial number: 0x12345 gives 0x23 and 0x45.
    // The byte before them tells the two interfaces apart.
    EXPECT_EQ(macA[4] << 8 | macA[5], 0x2345);
    EXPECT_NE(macA[3], macB[3]);
}

TEST(Login, FirstStartMakesOneUpAndTellsItOnce) {
    // Before a login exists, an empty password must not open the module.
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
    // A login that exists is neither replaced nor told again, so the password from the first call
    // stays valid.
    EXPECT_FALSE(provideLogin(again));
    EXPECT_TRUE(checkLogin(login.user, login.password));

    // Searches the whole chip, both copies included, for the password as it was told.
    const auto memory = chip();
    const std::string kept(memory.begin(), memory.end());
    EXPECT_EQ(kept.find(login.password), std::string::npos) << "kept in the clear";
}

TEST(Login, SettingsDecideAtEveryStart) {
    settings::set("login-user", "operator1");
    settings::set("login-password", "long enough");
    NewLogin login;
    EXPECT_FALSE(provideLogin(login));
    // User and password count up to 8 characters, so "operator1" is known as "operator" and "long
    // eno" is as good as "long enough".
    EXPECT_TRUE(checkLogin("operator", "long eno")) << "8 characters count";
    HrdwSetLogin(nullptr, "changed");
    EXPECT_FALSE(checkLogin("operator", "long enough"));
    // As at the next start: the password from the settings replaces the one set in between, and
    // false says that none was made up.
    EXPECT_FALSE(provideLogin(login));
    EXPECT_TRUE(checkLogin("operator", "long enough"));
}
