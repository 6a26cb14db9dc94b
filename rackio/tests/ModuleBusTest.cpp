/*
 * Tests access to the rack's modules over the bus: what reads and writes do without it, how it is
 * acquired, passed on and taken over from a second CPU module, and how the fail line governs
 * outputs. A second board plugged into the rack plays the partner until it is reset. Bytes pass
 * through the IMB functions, while the rack object shows the same signals from the field side.
 */
#include "RackTest.h"
#include <Platform/Rtos.h>
#include <Redund/Redundancy.h>

#include <string_view>

using backplane::Kind;
using backplane::ModuleType;
using backplane::Unit;

namespace {

struct ModuleBusTest : RackTest {};

TEST_F(ModuleBusTest, NothingReachesTheModulesBeforeTheBusIsAcquired) {
    rack->plug(0, 0, ModuleType::DI16);
    rack->plug(0, 1, ModuleType::DO8);
    rack->set(3, 1, Unit::Bit);
    IMBInit();
    IMBPutByte(0xFF, 0, 1, 0);
    // Point 3 is on, so the 0 comes from the missing bus and not from the module. With the bus the
    // same read gives 1 << 3 = 0x08.
    EXPECT_EQ(IMBGetByte(0, 0, 0), 0);
    EXPECT_TRUE(IMBCheckReadyStatus(0, 3));
    EXPECT_EQ(rack->writes(), 0u);

    EXPECT_TRUE(IMBTryAcquireBus());
    EXPECT_EQ(IMBGetByte(0, 0, 0), 0x08);
    EXPECT_FALSE(IMBCheckReadyStatus(0, 3)) << "an empty slot";
    EXPECT_EQ(IMBGetByte(0, 3, 0), 0);
    EXPECT_EQ(IMBGetByte(16, 0, 0), 0) << "beyond the rack";
}

/// The same accesses do the same through every kind of bus hardware.
TEST_F(ModuleBusTest, EveryDriverReadsWritesAndHoldsTheFailLine) {
    struct Hardware {
        Kind kind;
        // On the shared bus both go into the name: the revision is its number, and board version 2
        // puts Fast Access in front.
        unsigned revision, boardVersion;
        std::uint8_t rackType, identification;
        std::string_view name;
    };
    for (const Hardware& hardware : {
             Hardware{Kind::Standard, 2, 2, RACK_STANDARD, 0, "Standard IMB"},
             Hardware{Kind::Shared, 1, 1, RACK_SHARED, 193, "IMB Redund Revision 0x01"},
             Hardware{Kind::Shared, 2, 1, RACK_SHARED, 193, "IMB Redund Revision 0x02"},
             Hardware{Kind::Shared, 1, 2, RACK_SHARED, 193, "Fast Access IMB Redund Revision 0x01"},
             Hardware{Kind::Shared, 2, 2, RACK_SHARED, 193, "Fast Access IMB Redund Revision 0x02"},
         }) {
        SCOPED_TRACE(hardware.name);
        rack->setBoardVersion(hardware.boardVersion);
        start(hardware.kind, hardware.revision);
        IMBLowerFail();
        rack->plug(5, 2, ModuleType::DO16);
        EXPECT_EQ(IMBRackType(), hardware.rackType);
        EXPECT_EQ(IMBGetInterfaceName(), hardware.name);
        EXPECT_EQ(IMBGetSlotNumber(), hardware.identification);
        ASSERT_TRUE(IMBTryAcquireBus()); // lowering the line gave a shared bus away

        IMBPutByte(0x81, 5, 2, 1);
        EXPECT_EQ(IMBGetByte(5, 2, 1), 0x81) << "reading must not write";
        EXPECT_EQ(IMBGetByte(5, 2, 1), 0x81);
        EXPECT_TRUE(IMBCheckReadyStatus(5, 2));
        EXPECT_FALSE(IMBCheckReadyStatus(5, 3));

        // Signal 5217 is rack 5, slot 2, group 1, point 7. The byte 0x81 has bit 7 set, so the
        // module already holds the point on, but the output stays off until the line is raised.
        EXPECT_EQ(rack->get(5217, Unit::Bit), 0) << "asking for the bus does not raise the line";
        IMBRaiseFail();
        EXPECT_EQ(rack->get(5217, Unit::Bit), 1);
        IMBLowerFail();
        EXPECT_EQ(rack->get(5217, Unit::Bit), 0) << "outputs are off while the line is low";
    }
}

TEST_F(ModuleBusTest, OneOfTwoModulesGetsTheBus) {
    start(Kind::Shared);
    auto partner = plugPartner();
    partner->write(backplane::FAIL_LINE, 1);
    EXPECT_TRUE(IMBTryAcquireBus()) << "the first to ask keeps it";
    IMBReleaseBus();
    EXPECT_FALSE(IMBTryAcquireBus()) << "it has passed on";
    EXPECT_TRUE(rack->failLineUp());
    partner.reset();
    EXPECT_TRUE(IMBTryAcquireBus());
}

TEST_F(ModuleBusTest, RevisionOneRefusesTheBusWhileAPartnerIsPresent) {
    start(Kind::Shared, 1);
    EXPECT_FALSE(IMBIsAnotherCPUModulePresent());
    const auto partner = plugPartner();
    // The partner has not even raised its line here; being plugged in is enough for a refusal.
    EXPECT_FALSE(IMBTryAcquireBus());
    EXPECT_TRUE(IMBIsAnotherCPUModulePresent());
}

TEST_F(ModuleBusTest, ThePartnerIsAbsentOnceItsMessagesStop) {
    clients.featureSel = 0x04;
    start(Kind::Shared);
    const auto boxByte = backplane::WINDOW + 3;
    auto partner = plugPartner();
    const std::uint8_t codes[] = {3, 4, 3};
    // A call leaves a code in the box, and the partner's echo of it lets the next call go on to
    // the next code.
    for (const std::uint8_t code : codes) {
        EXPECT_TRUE(IMBIsAnotherCPUModulePresent());
        EXPECT_EQ(partner->read(boxByte), code);
        partner->write(boxByte, code); // the echo
    }
    partner.reset();
    int calls = 0;
    // Counts the calls that still find the partner: the last echo is news for one, 51 more get
    // nothing new, and call 53 returns false. The limit of 100 ends a loop that would not stop by
    // itself.
    while (IMBIsAnotherCPUModulePresent())
        ASSERT_LT(++calls, 100);
    EXPECT_EQ(calls, 52) << "one new message and 51 times nothing new";
    for (int i = 0; i < 300; ++i)
        ASSERT_FALSE(IMBIsAnotherCPUModulePresent()) << "it stays absent, call " << i;
}

} // namespace

// A module that stands alone acts on the modules only while it has the bus, and takes it over from
// a module that leaves the rack.
TEST(StandAloneTest, TheBusOfAnotherModuleIsTakenOverWhenItLeaves) {
    const OwnRack rack;
    std::string error;
    ASSERT_EQ(rack->rebuild(backplane::Kind::Shared), "");
    auto other = backplane::Board::plug(backplane::Rack::open(rack.path, error), 2, error);
    other->write(backplane::FAIL_LINE, 1);

    IMBInit();
    redundancy().RedundancyFirstStartUp();
    EXPECT_EQ(redundancy().RedDeviceRoleIsPrimaryAndHasTheBus(), redund::Readiness::None);
    // Waiting alone must not win the bus, even for ten seconds. Once the other module has left,
    // one second is enough.
    RTOS_Sleep(10000);
    EXPECT_EQ(redundancy().RedDeviceRoleIsPrimaryAndHasTheBus(), redund::Readiness::None);
    other.reset();
    RTOS_Sleep(1000);
    EXPECT_EQ(redundancy().RedDeviceRoleIsPrimaryAndHasTheBus(), redund::Readiness::ActiveWithBus);
}
