// What a host tells one module of a pair, and the HSE stack wants the partner to have as well.
//
// Every request is answered, perhaps inside the call: by the partner's stack, or by the redundancy
// itself. After a time-out the partner's own answer can still follow.
#pragma once

#include <Platform/Records.h>

#include <array>
#include <cstdint>

namespace redund {

enum class PartnerCommand : std::uint8_t { ClearAssignment, SetAssignment, SwitchOver, LanPut };

/// The redundancy's own result; the partner's stack answers 0 or an error class.
inline constexpr std::uint32_t COMMAND_FAILED = 1;
enum FailureReason : std::uint32_t { TIMED_OUT = 1, NOT_SYNCHRONISED = 2, NO_PARTNER = 3 };

struct Assignment {
    be16 lanRedundancyPort;
    be32 repeatTime;
    be16 deviceIndex;
    be16 originalDeviceIndex;
    be16 maxDeviceIndex;
    std::uint8_t duplicateState;
    std::array<char, 32> pdTag;
};
static_assert(sizeof(Assignment) == 45);

struct LanInformation {
    std::uint8_t maxSeqNumDiff;
    std::uint8_t flags;
    be32 diagMsgInterval;
    be32 agingTime;
    std::array<std::uint8_t, 64> addresses;
};
static_assert(sizeof(LanInformation) == 74);

/// The stack tells where the answers go.
using AnswerListener = void (*)(PartnerCommand command, std::uint32_t result, std::uint32_t reason);
void connectStack(AnswerListener listener);
/// For the machinery: gives the stack the answer to its request.
void answerStack(PartnerCommand command, std::uint32_t result, std::uint32_t reason);

} // namespace redund

void RedundRemoteSetAssignInfoReq(const redund::Assignment& assignment);
void RedundRemoteClearAssignmentInfReq();
void RedundSwitchOverReq();
void RedundRemoteLanPutInfReq(const redund::LanInformation& information);

// The stack's answers to requests that came from the partner.
void RedundLocalSetAssignmentInfResp(std::uint32_t result, std::uint32_t reason);
void RedundLocalClearAssignmentInfResp(std::uint32_t result, std::uint32_t reason);
void RedundLocalLanPutInfResp(std::uint32_t result, std::uint32_t reason);
