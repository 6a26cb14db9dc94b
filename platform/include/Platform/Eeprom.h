// The module's network identity, serial numbers and login: the EEPROM record, read from a RAM
// mirror.
//
// The addresses are the device's own set-up; where its services listen on this machine is told by
// HostInterface.h.
//
// An interface is 0 for A or 1 for B. A setter stores the value at once.
#pragma once

#include <Platform/Records.h>
#include <bsp/IpAddress.h>

#include <array>
#include <cstdint>
#include <string_view>

enum StartUpConditions : std::uint16_t {
    START_FIRMWARE = 0x0001,
    START_MONITOR = 0x0002,
    START_DHCP = 0x0020,
    START_FTP_UPDATE = 0x0040,
    START_DEFAULT_ADDRESSES = 0x0080,
};

struct EepromInterface {
    std::uint8_t ipAddress[4];
    std::uint8_t subnetMask[4];
    std::uint8_t macPrefix[3];
    be16 productCode;
};

struct EepromParams {
    char magic[4]; ///< "QTLW"
    be16 version;
    be32 serialNumber;
    char extendedSerialNumber[16];
    be16 startUpConditions;
    EepromInterface interfaces[2];
    std::uint8_t defaultGateway[4];
    char username[8];      ///< a shorter one ends in NUL
    char passwordHash[85]; ///< salted, as crypt(3) makes it
    be16 crc;              ///< CalculateCrc over what precedes it
};
static_assert(sizeof(EepromParams) == 153);

/// How the record was found at power on.
enum class EepromState {
    Whole,
    Repaired,        ///< one copy was damaged and has been written again from the other
    FactoryDefaults, ///< none was usable: a new module, or one that lost its set-up
};
EepromState eepromState();

bsp::IpAddress HrdwGetIpAddress(std::uint32_t interface);
bsp::IpAddress HrdwGetSubnetMask(std::uint32_t interface);
bsp::Network storedNetwork(std::uint32_t interface); ///< both
/// Sets both in one change of the record: no power loss leaves an address with another's mask.
void HrdwSetNetwork(const bsp::Network& network, std::uint32_t interface);
bsp::IpAddress HrdwGetDefaultGateway();
void HrdwSetDefaultGateway(const bsp::IpAddress& gateway);
/// Vendor prefix, low byte of the product code, low 16 bits of the serial number.
std::array<std::uint8_t, 6> HrdwGetMacAddr(std::uint32_t interface);
std::uint16_t HrdwGetProductCode(std::uint32_t interface);
std::uint32_t HrdwGetSerialNumber(); ///< 0 when there is none yet
void HrdwSetSerialNumber(std::uint32_t number);
std::uint16_t HrdwGetStartUpConditions();
void HrdwSetStartUpConditions(std::uint16_t conditions);
void HrdwSetUsername(const char* name);
/// Whether every way in can take the name: 1 to 8 letters, digits and underscores. A browser could
/// not send a colon.
bool isUserName(std::string_view name);
/// Sets both in one change of the record; a null name keeps the present one. Keeps the password's
/// salted hash, never the password; only its first 8 characters count. False when it cannot be
/// hashed.
bool HrdwSetLogin(const char* name, const char* password);

struct NetworkSetUp {
    std::array<bsp::Network, 2> networks;
    bsp::IpAddress gateway;
    bool dhcp;

    bool operator==(const NetworkSetUp&) const = default;
};
NetworkSetUp storedNetworkSetUp();
/// All of it in one change of the record.
void storeNetworkSetUp(const NetworkSetUp& setUp);

/// The login as the record has it at one moment.
struct StoredLogin {
    decltype(EepromParams::username) username;
    decltype(EepromParams::passwordHash) passwordHash;
};
StoredLogin storedLogin();

/// Whether the name and password are that login; takes the same time for every wrong one.
bool checkLogin(const char* name, const char* password, const StoredLogin& login = storedLogin());
