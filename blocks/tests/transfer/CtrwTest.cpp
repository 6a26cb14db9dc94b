// The CTRW block reads and writes the parameters of live blocks.

#include "RackBlocks.h"
#include <blocks/Resource.h>
#include <blocks/names/Calculation.h>
#include <blocks/names/Transfer.h>

namespace {

using namespace names;

class Ctrw : public RackBlocks {
protected:
    // Both blocks exist by now, as the member initialisers below run before this body.
    Ctrw() { execute({0}); }

    static std::uint8_t make(const BlockType& type, const char* tag) {
        const std::uint8_t slot = FBInstantiate(type.ddItem).value();
        write(slot, BLOCK, Text<32>::of(tag), 1);
        return slot;
    }
    /// Lets the access with that tag parameter name a parameter, and runs the block in Auto.
    void aim(ParameterName access, const char* tag, const BlockType& type, ParameterName name,
             std::uint8_t subindex = 0) {
        // The three parameters of an access lie in a row: tag, relative index, subindex. Writing
        // the tag is refused in Auto, so the block goes to OOS first.
        const std::uint16_t first = kCtrwBlock.indexOf(access);
        setMode(ctrw, OOS);
        EXPECT_EQ(writeParameter(ctrw, first, SUB_WHOLE, Text<32>::of(tag)), WRITE_DONE);
        writeParameter(ctrw, first + 1, SUB_WHOLE, be16{type.indexOf(name)});
        writeParameter(ctrw, first + 2, SUB_WHOLE, subindex);
        setMode(ctrw, AUTO);
        execute({ctrw}, 2);
    }
    void aim(ParameterName access, ParameterName ofPid, std::uint8_t subindex = 0) {
        aim(access, "FIC", kPidBlock, ofPid, subindex);
    }
    template <typename Value>
    void feed(ParameterName input, const Value& value) {
        write(ctrw, input, value);
        execute({ctrw});
    }
    FloatStatus out() { return read<FloatStatus>(ctrw, OUT_5); }
    // Bit 0 stands for IN_1, bit 2 for IN_D1 and bit 4 for OUT_5; bits 0 and 4 mean the same in
    // CONFIG_STATUS.
    int bad() { return read<bits16>(ctrw, BAD_STATUS); }
    int unconfigured() { return read<bits16>(ctrw, CONFIG_STATUS); }
    float gain() { return read<befloat>(pid, GAIN); }

    const std::uint8_t ctrw = make(kCtrwBlock, "CT");
    const std::uint8_t pid = make(kPidBlock, "FIC");
};

TEST_F(Ctrw, GivesConstantsWhereNothingIsNamed) {
    write(ctrw, CT_VAL_1, befloat{1.5f});
    write(ctrw, CT_VAL_D6, std::uint8_t{6});
    write(ctrw, CT_ST_D6, std::uint8_t{UNCERTAIN});
    // BLOCK with subindex 0 counts as naming nothing, so OUT_D6 still gives its constant. The call
    // also leaves the block in Auto, which is why the tag written below is refused.
    aim(BLK_TAG_OUT_D6, BLOCK);
    EXPECT_EQ(read<FloatStatus>(ctrw, OUT_1).value, 1.5f);
    EXPECT_EQ(read<DiscreteStatus>(ctrw, OUT_D6).value, 6);
    EXPECT_EQ(read<DiscreteStatus>(ctrw, OUT_D6).status, UNCERTAIN);
    EXPECT_EQ(write(ctrw, BLK_TAG_OUT_5, Text<32>::of("FIC")), WRITE_WRONG_MODE);
    EXPECT_EQ(writeParameter(ctrw, 82, SUB_WHOLE, std::uint8_t{0}), WRITE_UNKNOWN);
}

TEST_F(Ctrw, ReadsNumbersOfEveryKindAndNothingElse) {
    write(pid, STRATEGY, be16{40000});
    write(pid, CONTROL_OPTS, bits16{0x1021});
    const std::tuple<ParameterName, int, float> numbers[] = {
        {SP_HI_LIM, 250, 100},   {STRATEGY, 0, 40000},    {SHED_OPT, 0, 1},
        {PV_SCALE, 3, 1342},     {BLOCK, 8, 32000},       {MODE_BLK, 1, OOS},
        {CONTROL_OPTS, 1, 0x21}, {CONTROL_OPTS, 2, 0x10},
    };
    for (const auto& [name, subindex, value] : numbers) {
        aim(BLK_TAG_OUT_5, name, subindex);
        aim(BLK_TAG_OUT_D5, name, subindex);
        EXPECT_EQ(out().value, value) << name.text;
        EXPECT_EQ(out().status, GOOD) << name.text;
        // The discrete output takes the low byte: 40000 gives 64, 1342 gives 62 and 32000 gives 0.
        EXPECT_EQ(read<DiscreteStatus>(ctrw, OUT_D5).value, static_cast<int>(value) % 256);
    }
    // Text, a whole record and subindexes without a number do not configure an output. OUT_D5
    // keeps its last valid aim, so bit 4 alone is set.
    for (const auto& [name, subindex] : {std::pair{TAG_DESC, 1},
                                         {SP, 0},
                                         {SP, 3},
                                         {SP, 254},
                                         {CONTROL_OPTS, 3},
                                         {HI_ALM, 3},
                                         {BLOCK, 1}}) {
        aim(BLK_TAG_OUT_5, name, subindex);
        EXPECT_EQ(unconfigured(), 1 << 4) << name.text;
        EXPECT_EQ(out().status, 0);
        EXPECT_EQ(read<bits16>(ctrw, BLOCK_ERR), ERR_CONFIGURATION);
    }
}

TEST_F(Ctrw, WritesBeyondItsDeadBandUnlessDisabled) {
    write(pid, GAIN, befloat{10.0f});
    write(ctrw, DEAD_BAND_2, befloat{0.5f});
    aim(BLK_TAG_IN_2, GAIN);
    // With GAIN at 10 and a band of 0.5, 10.4 is not written, nor is 20 with its Uncertain status.
    // 10.5 is, so a change equal to the band is enough.
    feed(IN_2, FloatStatus{GOOD, 10.4f});
    feed(IN_2, FloatStatus{UNCERTAIN, 20.0f});
    EXPECT_EQ(gain(), 10);
    feed(IN_2, FloatStatus{GOOD, 10.5f});
    EXPECT_EQ(gain(), 10.5f);
    feed(DISABLE_2, DiscreteStatus{GOOD, 1});
    feed(IN_2, FloatStatus{GOOD, 3.0f});
    EXPECT_EQ(gain(), 10.5f);
    // A device failure leaves the disabling in force, while lost communication lifts it: the 3
    // still waiting in IN_2 is then written without being fed again.
    feed(DISABLE_2, DiscreteStatus{BAD_DEVICE_FAILURE, 1});
    EXPECT_EQ(gain(), 10.5f);
    feed(DISABLE_2, DiscreteStatus{BAD_NO_COMMUNICATION, 1});
    EXPECT_EQ(gain(), 3);
}

TEST_F(Ctrw, WritesIntegersAndBitStrings) {
    write(pid, CONTROL_OPTS, bits16{0x0001});
    aim(BLK_TAG_IN_D1, CONTROL_OPTS, 2);
    // Subindex 2 is the high byte: 0x10 turns 0x0001 into 0x1001 and leaves the low byte alone.
    feed(IN_D1, DiscreteStatus{GOOD, 0x10});
    EXPECT_EQ(read<bits16>(pid, CONTROL_OPTS), 0x1001);
    const std::uint16_t revision = read<be16>(pid, ST_REV);
    execute({ctrw});
    EXPECT_EQ(read<be16>(pid, ST_REV), revision) << "written once";

    aim(BLK_TAG_IN_D2, MODE_BLK, 1);
    feed(IN_D2, DiscreteStatus{GOOD, MAN});
    EXPECT_EQ(read<ModeBlock>(pid, MODE_BLK).target, MAN);
    feed(IN_D1, DiscreteStatus{GOOD, 0});
    EXPECT_EQ(bad(), 1 << 2) << "refused in Man";

    aim(BLK_TAG_IN_1, STRATEGY);
    // Fractions are cut off, and values outside the unsigned 16-bit range end at its limits.
    for (const auto& [value, stored] : {std::pair{300.9f, 300}, {-1.0f, 0}, {INFINITE, 65535}}) {
        feed(IN_1, FloatStatus{GOOD, value});
        EXPECT_EQ(read<be16>(pid, STRATEGY), stored);
    }
}

TEST_F(Ctrw, ObeysTheWriteLock) {
    aim(BLK_TAG_IN_1, GAIN, SUB_INTERNAL);
    // Not through feed, which would execute CTRW and pass the 5 on before the lock is set.
    write(ctrw, IN_1, FloatStatus{GOOD, 5.0f});
    sRsPrmUsed.writeLock = LOCKED;
    execute({ctrw});
    EXPECT_EQ(gain(), 0);
    EXPECT_EQ(bad(), 1);
}

TEST_F(Ctrw, StaysWithABlockThatIsRenamed) {
    aim(BLK_TAG_IN_1, GAIN);
    aim(BLK_TAG_OUT_5, GAIN);
    write(pid, BLOCK, Text<32>::of("FIC-OLD"), 1);
    const std::uint8_t other = make(kPidBlock, "FIC");
    // One execution both writes GAIN and shows it on OUT_5, so the inputs are passed on before the
    // outputs are read.
    feed(IN_1, FloatStatus{GOOD, 1.5f});
    EXPECT_EQ(gain(), 1.5f);
    EXPECT_EQ(read<befloat>(other, GAIN), 0);
    EXPECT_EQ(out().value, 1.5f);
    EXPECT_EQ(bad(), 0);

    // IN_1 still holds 1.5, which the executions inside aim write to the tag's new owner.
    aim(BLK_TAG_IN_1, GAIN);
    EXPECT_EQ(read<befloat>(other, GAIN), 1.5f) << "configured anew";
}

TEST_F(Ctrw, FollowsTheTagAndNotTheSlotOfADeletedBlock) {
    aim(BLK_TAG_IN_1, GAIN);
    aim(BLK_TAG_OUT_5, GAIN);
    feed(IN_1, FloatStatus{GOOD, 5.0f});
    ASSERT_EQ(FBDelete(pid), Deletion::Done);
    // The new block must get the freed slot, or the test could not tell following the slot from
    // following the tag. From here on gain() reads OTHER.
    ASSERT_EQ(make(kPidBlock, "OTHER"), pid);
    execute({ctrw});
    EXPECT_EQ(gain(), 0);
    EXPECT_EQ(out().status, BAD_NO_COMMUNICATION_LAST_USABLE);
    EXPECT_EQ(out().value, 5);
    EXPECT_EQ(bad(), 1 << 4 | 1);
    EXPECT_EQ(read<bits16>(ctrw, BLOCK_ERR), 0);

    const std::uint8_t again = make(kPidBlock, "FIC");
    execute({ctrw});
    EXPECT_EQ(read<befloat>(again, GAIN), 5);
    EXPECT_EQ(bad(), 0);
}

TEST_F(Ctrw, WaitsForItsBlockAndDrivesItsFormula) {
    aim(BLK_TAG_IN_1, "FY", kFmthBlock, FAUX, 20);
    aim(BLK_TAG_OUT_5, "FY", kFmthBlock, OUT_1, 2);
    // Neither access has found its block yet, which shows in CONFIG_STATUS; a block lost after it
    // was found shows in BAD_STATUS instead.
    EXPECT_EQ(unconfigured(), 1 << 4 | 1);
    const std::uint8_t fmth = make(kFmthBlock, "FY");
    write(fmth, EXPRESSION_1, Text<100>::of("AO1 = AA20 ^ 2"));
    write(fmth, OP_CMD_FMTH, std::uint8_t{1});
    setMode(fmth, AUTO);
    write(ctrw, IN_1, FloatStatus{GOOD, 3.0f});
    // CTRW runs ahead of FMTH in each pass, so OUT_5 shows the result of an earlier one: 3 goes in
    // as AA20 and 3 ^ 2 = 9 comes back.
    execute({ctrw, fmth}, 3);
    EXPECT_EQ(unconfigured(), 0);
    EXPECT_EQ(out().value, 9);
}

} // namespace
