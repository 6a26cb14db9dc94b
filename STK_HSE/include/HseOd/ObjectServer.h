// The FMS server of the device's own two VFDs: the way of requests from the VCRs into the function
// block shell, and of its answers, publications and alerts back out.
#pragma once

#include <CommLib/Message.h>
#include <HseOd/ShellSide.h>

namespace hse {

/// The side of the VCRs and the agent, who hold the stack's lock.
class COd {
public:
    /// Whether Request takes the service: Read, Write, Get OD, Acknowledge and generic download.
    static bool serves(std::uint16_t service);
    /// Takes a request whose transaction names the VCR that carries it. Every answer, also a
    /// refusal during this call, goes through SendRspOnServerCommunicationPath.
    static void Request(Message request, std::uint32_t vfdReference);
    /// Drops the requests of that VCR that wait for their answers.
    static void AbortReq(std::uint32_t vcrOdIndex);
    /// Drops all of them.
    static void RestoreDefaults();

    /// Hands the shell a report that a local subscriber VCR has received; false when it is dropped.
    static bool InformationReportInd(Message report, std::uint32_t vcrOdIndex,
                                     std::uint32_t vfdReference);
};

// --- the side of the shell -----------------------------------------------------------------------
// These take the stack's lock. An answer to a request that was dropped meanwhile goes nowhere.

/// `value`: what was read; nothing for the other services.
void OdLocalRspPos(std::uint32_t invokeId, Bytes value = {});
void OdLocalRspNeg(std::uint32_t invokeId, const SCommonError& error);
/// The descriptions are in the form, short or long, that was asked for.
void OdLocalGetOdRspPos(std::uint32_t invokeId, std::span<const SFmsDataPtr> descriptions,
                        bool moreFollows);

/// Send on a configured VCR, while the SMK is operational.
void FbapHseInformationReportReq(const SInfoReport& report);
void FbapHseEventNotificationReq(const SEventNotificationReq& notification);

} // namespace hse
