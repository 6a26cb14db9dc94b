/*
 * Handles what a block does with a cascade or remote partner: it answers whether the partner may
 * start to initialize, ages the commands of remote hosts, and goes to MAN after a fault state.
 */
#include <blocks/Cascade.h>

#include <blocks/Execution.h>

namespace blocks {

std::uint8_t answerCascade(const ModeBlock& mode, bool ready) {
    return mode.target == (CAS | AUTO) && ready ? INITIALIZATION_REQUEST : NOT_INVITED;
}

std::uint8_t answerRemote(const ModeBlock& mode, Mode remote, bool accepted, bool cascadeAccepted,
                          std::uint8_t* cascadeAnswer) {
    const std::uint8_t target = mode.target;
    if ((target & (remote | AUTO)) != (remote | AUTO))
        return NOT_INVITED;
    if (accepted)
        return INITIALIZATION_REQUEST;
    // The caller's answer is written only when the cascade is invited, so it must hold a value
    // before the call.
    if (cascadeAccepted && ((target & ~remote) == (CAS | AUTO) || (mode.permitted & CAS)))
        *cascadeAnswer = INITIALIZATION_REQUEST;
    return NOT_INVITED;
}

template <typename Value>
void RemoteInput<Value>::age() const {
    // The marks share one word with the elapsed time, so they are taken apart here and joined
    // again at the end.
    constexpr std::uint32_t MARKS = TAKEN_OVER | AWAITED;
    std::uint64_t passed = time & ~MARKS;
    std::uint32_t marks = time & MARKS;
    if (limit != 0 && isRemote(block.staticArea.mode.target)) {
        const bool isOld = passed > limit;
        // Only a block that was already remote takes an old command for lost communication. One
        // that has just become remote starts a new wait from 0.
        if (isRemote(block.dynamicArea.modeInput.previousTarget)) {
            if (isOld)
                command.status = BAD_NO_COMMUNICATION_LAST_USABLE;
        } else if (isOld || marks != TAKEN_OVER) {
            marks |= isOld ? MARKS : TAKEN_OVER;
            passed = 0;
            if (isOld && asksForFaultState(command.status))
                command.status = GOOD_CASCADE;
        }
        if (marks & AWAITED)
            command.value = present.value;
    }
    // Adds in 64 bits and stops at the largest value; a sum that wrapped round would make an old
    // command look fresh.
    passed = std::min<std::uint64_t>(passed + periodOf(block), UINT32_MAX);
    time = (static_cast<std::uint32_t>(passed) & ~MARKS) | marks;
}
template struct RemoteInput<FloatStatus>;
template struct RemoteInput<DiscreteStatus>;

void targetManAfterFaultState(const Block& block, std::uint8_t previousActual) {
    ModeBlock& mode = block.staticArea.mode;
    if (previousActual != LO || mode.actual == LO || (mode.target & OOS))
        return;
    mode.target = MAN;
    execution::calculateMode(block);
}

} // namespace blocks
