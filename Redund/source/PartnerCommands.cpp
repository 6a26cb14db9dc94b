/*
 * Turns the stack's named requests and answers into calls on whichever redundancy object is
 * connected at that moment. Requests leave through askPartner as a command with raw bytes, and
 * local results through answerPartner. Results for the stack come back through answerStack, which
 * passes them to the single registered listener.
 */
#include <Redund/PartnerCommands.h>

#include <Redund/Redundancy.h>

using redund::PartnerCommand;

namespace {

redund::AnswerListener stackListener = nullptr;

} // namespace

void redund::connectStack(AnswerListener listener) {
    stackListener = listener;
}
void redund::answerStack(PartnerCommand command, std::uint32_t result, std::uint32_t reason) {
    // On a module without a partner, askPartner calls this before the request function returns, so
    // the listener runs inside the caller's own request. With no listener the result is dropped.
    if (stackListener)
        stackListener(command, result, reason);
}

void RedundRemoteSetAssignInfoReq(const redund::Assignment& assignment) {
    redundancy().askPartner(PartnerCommand::SetAssignment, memoryOf(assignment));
}
void RedundRemoteClearAssignmentInfReq() {
    redundancy().askPartner(PartnerCommand::ClearAssignment, {});
}
void RedundSwitchOverReq() {
    redundancy().askPartner(PartnerCommand::SwitchOver, {});
}
void RedundRemoteLanPutInfReq(const redund::LanInformation& information) {
    redundancy().askPartner(PartnerCommand::LanPut, memoryOf(information));
}

void RedundLocalSetAssignmentInfResp(std::uint32_t result, std::uint32_t reason) {
    redundancy().answerPartner(PartnerCommand::SetAssignment, result, reason);
}
void RedundLocalClearAssignmentInfResp(std::uint32_t result, std::uint32_t reason) {
    redundancy().answerPartner(PartnerCommand::ClearAssignment, result, reason);
}
void RedundLocalLanPutInfResp(std::uint32_t result, std::uint32_t reason) {
    redundancy().answerPartner(PartnerCommand::LanPut, result, reason);
}
