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
    if (cascadeAccepted && ((target & ~remote) == (CAS | AUTO) || (mode.permitted & CAS)))
        *cascadeAnswer = INITIALIZATION_REQUEST;
    return NOT_INVITED;
}

void shedRemote(const Block& block, Mode remote, std::uint8_t& status, be32& timer,
                std::uint32_t limit) {
    if ((block.staticArea.mode.target & ~CAS) != (remote | AUTO) || limit == 0)
        return;
    if (timer > limit)
        status = BAD_NO_COMMUNICATION_LAST_USABLE;
    else
        timer += periodOf(block);
}

void targetManAfterFaultState(const Block& block, std::uint8_t previousActual) {
    ModeBlock& mode = block.staticArea.mode;
    if (previousActual != LO || mode.actual == LO || (mode.target & OOS))
        return;
    mode.target = MAN;
    execution::calculateMode(block);
}

} // namespace blocks
