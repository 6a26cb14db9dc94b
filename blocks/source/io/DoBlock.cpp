// The discrete output: a setpoint, possibly inverted, written to a point of the rack.

#include <blocks/RackOutput.h>
#include <blocks/Types.h>

namespace blocks {

namespace {

using namespace names;

// Gives RackOutput what is particular to a discrete point: an optional inversion on the way to the
// module and back, and the write to the channel. There is neither scale nor ramp, so a new
// setpoint counts in full at the next execution and nothing has to be restarted after a write. A
// failed write is reported through the status of the readback and, for a failed device, through
// the block's errors.
struct DoStatic : OutputStatic {
    be16 pvState = 0;
    be16 xdState = 0;
    std::uint8_t fsafeVal = 0;
};

using DoDynamic = OutputDynamic<DiscreteStatus, DiscreteSimulation>;

struct Do : RackOutput<Do> {
    using Static = DoStatic;
    using Dynamic = DoDynamic;
    using Run = blocks::Run<Do>;
    static constexpr OutputPoint POINT{"Do", HcChannelType::Do, CAS_IN_D};
    static constexpr std::uint8_t FAILED_CASCADE = 0;
    static constexpr bool TRACKS_IN_LO = false;

    // With no scale to check against, the fault-state value may be any state.
    static constexpr Parameter parameters[] = {
        parameter<&DoDynamic::pv>(PV_D, rules::readOnly, VIEW_1 | VIEW_3),
        parameter<&DoDynamic::sp>(SP_D, rules::discreteValue<AUTO>, VIEW_1 | VIEW_3),
        parameter<&DoDynamic::out>(OUT_D, rules::discreteValue<MAN>, VIEW_1 | VIEW_3)
            .as(Role::Output),
        parameter<&DoDynamic::simulate>(SIMULATE_D, rules::simulation),
        parameter<&DoStatic::pvState>(PV_STATE, rules::any, VIEW_2),
        parameter<&DoStatic::xdState>(XD_STATE, rules::any, VIEW_2),
        kGrantDeny,
        parameter<&DoStatic::ioOpts>(IO_OPTS, rules::whileTargetOos<rules::masked<0x03DB>>, VIEW_4),
        parameter<&DoStatic::statusOpts>(
            STATUS_OPTS, rules::whileTargetOos<rules::masked<PROPAGATE_FAULT_BACKWARD>>, VIEW_4),
        parameter<&DoDynamic::readback>(READBACK_D, rules::readOnly, VIEW_1 | VIEW_3),
        parameter<&DoDynamic::casIn>(CAS_IN_D, cascadeInput, VIEW_1 | VIEW_3).as(Role::Input),
        parameter<&DoStatic::channel>(CHANNEL, pointChannel<HcChannelType::Do>, VIEW_4),
        parameter<&DoStatic::fsafeTime>(FSAFE_TIME, rules::notNegative, VIEW_4),
        parameter<&DoStatic::fsafeVal>(FSAFE_VAL_D, rules::any, VIEW_4),
        parameter<&DoDynamic::bkcalOut>(BKCAL_OUT_D, rules::readOnly, VIEW_3).as(Role::Output),
        parameter<&DoDynamic::rcasIn>(RCAS_IN_D, rules::timedRemoteInput<&DoDynamic::rcasShedTimer>,
                                      VIEW_3),
        parameter<&DoStatic::shedOpt>(SHED_OPT, rules::range<0, 8>, VIEW_4),
        parameter<&DoDynamic::rcasOut>(RCAS_OUT_D, rules::readOnly, VIEW_3),
        kUpdateEvent,
        kBlockAlarm,
    };

    static std::uint8_t faultValue(const DoStatic& s) { return s.fsafeVal; }
    // With INVERT, 0 becomes 1 and every other value becomes 0. Without it the value passes
    // unchanged, so a 5 stays 5.
    static std::uint8_t toModule(const DoStatic& s, std::uint8_t value) {
        return s.ioOpts & INVERT ? value == 0 : value;
    }
    static std::uint8_t fromModule(const DoStatic& s, std::uint8_t value) {
        // Inverting twice restores 0 and 1, so one function serves both directions. Other values
        // come back as 1: 5 becomes 0 and then 1.
        return toModule(s, value);
    }

    // A state has nothing between its values to ramp through, so the wanted one is taken at once.
    static std::uint8_t follow(const Run&, std::uint8_t wanted) { return wanted; }
    static std::uint8_t inAuto(const Run& run) { return run.d.sp.value; }

    static HcResult write(const Run& run) { return WrDo(run.d.out, run.s.channel); }
    /// What failed shows in the next readback.
    static void notWritten(Run& run, std::uint8_t status) {
        // Unlike in the analog output, the status of OUT is left alone here.
        run.d.simulate.transducer.status = status;
        // Other statuses show in the readback alone. A block that stays out of service raises no
        // error either, and errors already set are kept.
        if (status == BAD_DEVICE_FAILURE && !execution::staysOutOfService(run))
            run.errors |= ERR_INPUT_FAILURE;
    }
};

} // namespace

constinit const BlockType kDoBlock = blockType<Do>({
    .mnemonic = "DO",
    .purpose = "discrete output",
    .ddItem = 0x80020230,
    .profile = 0x0104,
    .executionTime = 32,
    .blockClass = BlockClass::FBIo,
    .modes = OOS | MAN | AUTO | CAS | RCAS,
});
// The 20 rows and the seven counted ahead of them make 27, so a changed number of rows stops the
// build.
static_assert(7 + std::size(Do::parameters) == 27);

} // namespace blocks
