// The module's own variables. A row is a variable: its name, its syntax, what managers are told
// about it, and where its value comes from.

#include "Readings.h"
#include <HotStandby/HotStandby.h>
#include <Modbus/Modbus.h>
#include <Platform/Eeprom.h>
#include <Platform/Hardware.h>
#include <Platform/HostInterface.h>
#include <Platform/Traceback.h>
#include <Redund/Redundancy.h>
#include <Snmp/Mib.h>
#include <rackio/RemoteIo.h>

#include <limits>

namespace snmp {
namespace {

using std::to_string;

/// As they were at the start.
struct {
    // Filled by setDefaultValues() and read when a manager asks, not when the tree is built. Until
    // it is filled, the text is empty and the numbers are zero.
    std::string description;
    std::uint32_t serialNumber;
    Address gateway;
    std::array<Address, 2> address, mask;
} fixed;

// --- syntaxes and codes --------------------------------------------------------------------------

constexpr Syntax BYTE = upTo(255);
constexpr Syntax WORD = upTo(65536);
// The greatest positive INTEGER, 2147483647. encode() passes integers through int32_t, so a larger
// value would reach the manager as a negative one.
constexpr Syntax NUMBER = upTo(std::numeric_limits<std::int32_t>::max());

template <typename Enum>
constexpr Code code(Enum value, const char* name) {
    return {static_cast<std::uint32_t>(value), name};
}

// A Syntax holds only a span of such a table, so the tables need static storage. The names bind
// nothing: errorOf() checks a written value against the maximum alone.
constexpr Code BATTERY_STATES[] = {{0, "retentionBad"}, {1, "low"}, {2, "full"}};
constexpr Code LINK_STATES[] = {{0, "down"}, {1, "up"}};
constexpr Code ROLES[] = {
    {ROLE_NONE, "notSolved"},
    {ROLE_PRIMARY, "primary"},
    {ROLE_SECONDARY, "secondary"},
};
constexpr Code SYNC_STATES[] = {
    code(redund::RedSyncStatus::NotDefined, "notDefined"),
    code(redund::RedSyncStatus::StandAlone, "standAlone"),
    code(redund::RedSyncStatus::Synchronizing, "synchronizing"),
    code(redund::RedSyncStatus::UpdatingSecondary, "updatingSecondary"),
    code(redund::RedSyncStatus::Synchronized, "synchronized"),
    code(redund::RedSyncStatus::RoleConflict, "roleConflict"),
    code(redund::RedSyncStatus::SyncCableFailed, "syncCableFailed"),
    code(redund::RedSyncStatus::UpdateFailed, "updateFailed"),
};
constexpr Code RACK_VOLTAGES[] = {
    code(RackVoltage::Good, "good"),
    code(RackVoltage::Low, "low"),
    code(RackVoltage::NotAvailable, "notAvailable"),
};
// supplyMeasurement() returns only these seven. CODE_FAILURE and CODE_WARNING come from
// supplyStatus(), whose row has no table.
constexpr Code MEASUREMENT_STATES[] = {
    {CODE_ABSENT, "absent"},
    {CODE_SEVERAL, "severalAtOnce"},
    {CODE_FAIL_HIGH, "failHigh"},
    {CODE_FAIL_LOW, "failLow"},
    {CODE_WARNING_LOW, "warningLow"},
    {CODE_WARNING_HIGH, "warningHigh"},
    {CODE_GOOD, "good"},
};

// --- kinds of rows -------------------------------------------------------------------------------

Node branch(std::string name, std::vector<Node> children) {
    // The syntax stays at its default, Type::Branch, by which serve() passes the node over without
    // registering it. Its read and write are empty and must not be called.
    return {.name = std::move(name), .children = std::move(children)};
}

/// An integer or a counter, of whatever type its owner gives it.
template <typename Read>
Node number(std::string name, Syntax syntax, std::string description, Read read) {
    // The cast selects the uint32_t alternative of Value, which encode() takes out with std::get;
    // another alternative would throw there. The reader is copied into the node because it runs at
    // each request, long after this call.
    return {std::move(name), syntax, std::move(description),
            [read] { return static_cast<std::uint32_t>(read()); }};
}

// The value written is ignored, so 0 clears too, but errorOf() first refuses one above the
// maximum. As handle() writes in the commit phase only, a set that is refused for another variable
// clears nothing.
Node reset(std::string name, const std::string& what, std::function<void()> clear) {
    return {std::move(name), WORD, "Setting any value clears " + what + ". Reads 0.",
            [] { return 0u; }, [clear](const Value&) { clear(); }};
}

// --- the groups ----------------------------------------------------------------------------------

Node deviceGroup() {
    // The order of rows is what managers address: serialNumber is row 2 of group 1, so it is
    // PRIVATE_MIB.1.2 and is read at PRIVATE_MIB.1.2.0.
    const std::vector<Node> rows{
        {"deviceDescription", TEXT, "Product, firmware version and build date.",
         [] { return fixed.description; }},
        number("serialNumber", NUMBER, "The module's serial number.",
               [] { return fixed.serialNumber; }),
        number("upTime", COUNTER, "Seconds since the start.", GetRunningTimeSec),
        number("numRestarts", WORD, "Starts since the memory was erased.",
               [] { return GetTraceBackHeader().restarts; }),
        number("batteryStatus", upTo(2, BATTERY_STATES),
               "Whether memory is kept; low is 2.0 to 2.5 V. Renewed at every hundredth read.",
               batteryStatus),
        number("cpuLoad", upTo(100), "Share of the processor in use, in percent.", GetCPULoad),
    };
    return branch("qkrmDevice", rows);
}

// Nothing is cached here: the rows that need the pair's state each call pairStatus() themselves,
// so two values in one answer can come from different moments.
Node redundancyGroup() {
    // Starts with a space because it is joined to the words before it. The numbers are bits of one
    // word: 65 is 64 + 1, Ethernet 1 and Modbus together.
    const std::string conditions = " module's bad conditions, the sum of 1 Modbus, 64 Ethernet 1, "
                                   "128 HSE link, 256 Ethernet 2, 512 serial line, 1024 unable to "
                                   "synchronise.";
    const std::vector<Node> rows{
        number("role", upTo(2, ROLES), "This module's role; the primary is the ACTIVE.", role),
        number("status", upTo(11, SYNC_STATES), "The state of the pair.",
               [] { return redundancy().pairStatus().syncStatus; }),
        {"redPriIP", IP_ADDRESS, "The primary's address on interface A.",
         [] { return redund::RedGetPrimaryIpAddress(0); }},
        {"redSecIP", IP_ADDRESS, "The secondary's address on interface A.",
         [] { return redund::RedGetSecondaryIpAddress(0); }},
        number("primarySN", WORD, "The low 16 bits of the primary's serial number.",
               [] { return redundancy().pairStatus().primary.serialNumber; }),
        number("secondarySN", WORD, "The low 16 bits of the secondary's serial number.",
               [] { return redundancy().pairStatus().secondary.serialNumber; }),
        number("primaryBadCond", WORD, "The primary" + conditions,
               [] { return redundancy().pairStatus().primary.badConditions; }),
        number("secondaryBadCond", WORD, "The secondary" + conditions,
               [] { return redundancy().pairStatus().secondary.badConditions; }),
        number("redNumSwOvr", COUNTER, "Switch-overs, modulo 256.", redund::RedGetNoSwitchOvers),
        number("redStandAlone", COUNTER, "How often the module was left alone, modulo 256.",
               redund::RedGetNoStandAlones),
        reset("redResetStats", "the redundancy's statistics", [] { redund::RedResetStats(); }),
        {"statsSince", TEXT, "Always empty.", [] { return std::string(); }},
        number("localBadCond", WORD, "This" + conditions, redund::RedGetLocalBadConditions),
    };
    return branch("qkrmRedundancy", rows);
}

// One function builds both ports, so a variable has the same place in either branch. The port
// counts from 0 in calls and from 1 in names: port 0 yields ipAddress1.
Node ethernetPort(std::uint32_t port) {
    using Counters = EthernetCounters;
    const std::string n = to_string(port + 1);
    // The member pointer picks the field, so one lambda serves all seven counters. The inner
    // lambda must capture by value, as it lives on in the node when port and count are gone.
    const auto counter = [&](const char* name, const char* what, std::uint32_t Counters::* count) {
        return number(name + n, COUNTER, what + (" at port " + n + "."),
                      [=] { return ethernetCounters(port).*count; });
    };
    const std::vector<Node> rows{
        {"ipAddress" + n, IP_ADDRESS, "The port's address, as it was set up at the start.",
         [=] { return fixed.address[port]; }},
        {"subnetMask" + n, IP_ADDRESS, "The port's mask, as it was set up at the start.",
         [=] { return fixed.mask[port]; }},
        reset("ethResetStats" + n, "the port's counters", [=] { resetEthernetCounters(port); }),
        counter("ethPktSent", "Packets sent", &Counters::packetsSent),
        counter("ethPktRecv", "Packets received", &Counters::packetsReceived),
        counter("multcSent", "Multicast packets sent", &Counters::multicastSent),
        counter("multcRecv", "Multicast packets received", &Counters::multicastReceived),
        counter("noStkBuff", "Frames lost for want of buffers", &Counters::dropped),
        counter("numCRCErr", "Frames with a wrong CRC", &Counters::crcErrors),
        counter("numColl", "Collisions", &Counters::collisions),
        number("ethLinkStatus" + n, upTo(WORD.maximum, LINK_STATES), "The port's link.",
               [=] { return HrdwGetEthernetPortLinkStatus(port); }),
    };
    return branch("qkrmPort" + n, rows);
}

// The gateway takes number 1, so port 0 is branch 2 and port 1 is branch 3. As this is group 3,
// ethPktSent1, row 4 of its port, is PRIVATE_MIB.3.2.4 and ethPktSent2 is PRIVATE_MIB.3.3.4.
Node ethernetGroup() {
    const std::vector<Node> rows{
        {"defaultGateway", IP_ADDRESS, "The gateway, as it was set up at the start.",
         [] { return fixed.gateway; }},
        ethernetPort(0),
        ethernetPort(1),
    };
    return branch("qkrmEthernet", rows);
}

Node serialGroup() {
    using Stats = ModbusSerialStats;
    // The closing phrase is added to each text, which is why one of them ends in a comma.
    const auto counter = [](const char* name, const char* what, std::uint32_t Stats::* count) {
        return number(name, COUNTER, what + std::string(" on the Modbus line."),
                      [=] { return getModbusStats().*count; });
    };
    const std::vector<Node> rows{
        reset("serResetStats", "the Modbus line's counters", resetModbusStats),
        counter("serBytSent", "Bytes sent", &Stats::bytesSent),
        counter("serBytRecv", "Bytes received, without their CRCs,", &Stats::bytesReceived),
        counter("serFCSErr", "Failed receptions", &Stats::failedReceptions),
    };
    return branch("qkrmSerial", rows);
}

/// A pair of cards is named by its scanner and its position under it: 00 to 33.
std::string nameOfPair(unsigned pair) {
    // With four pairs to a scanner, pair 6 is 6 / 4 = 1 and 6 % 4 = 2, hence 12. Two digits for
    // each pair keep the names of the points distinct.
    return to_string(pair / IOR_PAIRS) + to_string(pair % IOR_PAIRS);
}

// The states lie in one array, sixteen in a row for each pair: point 5 of pair 2 is at 2 * 16 + 5
// = 37. Managers count from 1, so that point has number 6 in its branch.
Node pointsOf(unsigned pair) {
    constexpr unsigned POINTS = 16;
    std::vector<Node> points;
    for (unsigned point = 0; point < POINTS; ++point)
        points.push_back(number("point" + nameOfPair(pair) + to_string(point), BYTE,
                                "Point " + to_string(point) + " of module " + nameOfPair(pair) +
                                    ": 255 good, 3 switched off, 1 or 2 an analog module's own "
                                    "code, 0 bad or not read.",
                                [=] { return ucIORPointStatus[pair * POINTS + point]; }));
    return branch("qkrmPoints" + nameOfPair(pair), std::move(points));
}

/// Up to the points, a variable's place in the group is its position for GetIORStatus.
Node remoteIoGroup() {
    constexpr unsigned PAIRS = IOR_RACKS * IOR_PAIRS;
    const std::string bits = "; bit 7 is set while it is good, and 0 is none.";
    // Positions run from 0 to 3 for the overall rows, 4 for the master scanner, then one per slave
    // scanner and two per pair. With four scanners of four pairs, cards start at 9, and card B of
    // pair 6 is at 9 + 2 * 6 + 1 = 22. A row put in among these would make the later ones read a
    // neighbour's status.
    std::vector<Node> rows;
    const auto add = [&](const std::string& name, Syntax syntax, const std::string& description,
                         std::uint32_t (*status)(unsigned)) {
        // Taken before the row is added, so it is the row's index from 0; its number for managers
        // is one more.
        const auto position = static_cast<unsigned>(rows.size());
        rows.push_back(number(name, syntax, description, [=] { return status(position); }));
    };
    for (const std::string name :
         {"FailStatus1", "FailStatus2", "WarningStatus1", "WarningStatus2"})
        add("overall" + name, COUNTER, "Always 0.", remoteStatus);
    add("msStatus", BYTE, "The master scanner" + bits, remoteStatus);
    for (unsigned scanner = 0; scanner < IOR_RACKS; ++scanner)
        add("ss" + to_string(scanner) + "Status", BYTE,
            "Slave scanner " + to_string(scanner) + bits, remoteStatus);
    for (unsigned pair = 0; pair < PAIRS; ++pair)
        for (const std::string card : {"A", "B"})
            add("module" + nameOfPair(pair) + card + "status", BYTE,
                "Card " + card + " of module " + nameOfPair(pair) + bits, cardStatus);
    // These are branches without a position for GetIORStatus, so they bypass add() and must come
    // after the cards.
    for (unsigned pair = 0; pair < PAIRS; ++pair)
        rows.push_back(pointsOf(pair));
    return branch("qkrmRemoteIo", std::move(rows));
}

Node rackVoltage(std::uint8_t rack, const std::string& name) {
    return number("rack" + name, upTo(255, RACK_VOLTAGES), "The voltage of rack " + name + ".",
                  [=] { return getRackVoltageStatus(rack); });
}

// The lambdas capture the index and look into ps_setup when they run, so a changed selection shows
// at the next read without rebuilding the tree.
Node supply(std::size_t index) {
    using enum SupplyMeasurement;
    const std::string n = to_string(index + 1);
    // Each of these five rows makes its own query at every read. By the times in Readings.h, a
    // walk over one supply, its status included, can wait 5 * 110 + 520 = 1070 ms.
    const auto measured = [&](const char* name, const char* what, SupplyMeasurement measurement) {
        return number(name + n, upTo(255, MEASUREMENT_STATES), what + (" of supply " + n + "."),
                      [=] { return supplyMeasurement(ps_setup[index], measurement); });
    };
    const std::vector<Node> rows{
        number("rackPS" + n, BYTE, "The supply's rack: 0 to 15, 16 rack Z, 17 not selected.",
               [=] { return ps_setup[index].rack; }),
        number("slotPS" + n, BYTE, "The supply's slot: 0 to 3, 4 not selected.",
               [=] { return ps_setup[index].slot; }),
        number("statusPS" + n, BYTE,
               "The supply as a whole: 255 good, 128 warning, 1 failure, 0 absent or unable to "
               "tell. One that judges itself adds ten times the number of the cause.",
               [=] { return supplyStatus(ps_setup[index]); }),
        measured("vinPS", "The input voltage", InputVoltage),
        measured("voutPS", "The output voltage", OutputVoltage),
        measured("ioutPS", "The output current", OutputCurrent),
        measured("ripplePS", "The ripple", Ripple),
        measured("tempPS", "The temperature", Temperature),
    };
    return branch("qkrmSupply" + n, rows);
}

// Rack Z comes first, so rack 0 has number 2 and rack 15 number 17; the supplies follow from 18.
// The racks with plain numbers lie below RACK_Z, which therefore ends the loop.
Node powerGroup() {
    std::vector<Node> rows{rackVoltage(SupplyPosition::RACK_Z, "Z")};
    for (std::uint8_t rack = 0; rack < SupplyPosition::RACK_Z; ++rack)
        rows.push_back(rackVoltage(rack, to_string(rack)));
    for (std::size_t index = 0; index < ps_setup.size(); ++index)
        rows.push_back(supply(index));
    return branch("qkrmPower", std::move(rows));
}

} // namespace

// Built at the first call and then kept at one address to the end of the program.
// registerVariable() stores pointers to these nodes, so the tree must not change afterwards. The
// list's order gives the groups their numbers, 1 to 6.
const Node& privateMib() {
    static const Node ZARNDEVICE =
        branch("qkrm", {deviceGroup(), redundancyGroup(), ethernetGroup(), serialGroup(),
                        remoteIoGroup(), powerGroup()});
    return ZARNDEVICE;
}

// Has to run before the first request is answered. There is no lock, so it must not run beside the
// agent's thread, which reads the same fields.
void setDefaultValues() {
    fixed.description = deviceDescription();
    fixed.serialNumber = HrdwGetSerialNumber();
    for (const std::uint32_t port : {0, 1}) {
        fixed.address[port] = HrdwGetIpAddress(port);
        fixed.mask[port] = HrdwGetSubnetMask(port);
    }
    fixed.gateway = HrdwGetDefaultGateway();
}

} // namespace snmp
