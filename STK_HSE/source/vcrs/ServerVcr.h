// A host's connection with a VFD. The host sends an Initiate to the generic VCR, which opens an
// entry of the automatic list; the answer gives that entry's OD index as the FDA address for all
// further requests.
#pragma once

#include "nma/Supervision.h"
#include "sessions/FdaSession.h"
#include "vcrs/HseVcr.h"

namespace hse {

/// The generic VCR, which has no entry and no state.
class CHseServerVcr {
public:
    /// Answers an Initiate that came on that session.
    static void ConveyDownward(Message request, CFdaSession& session);
};

/// Answers Idle and Identify itself, and hands the rest to the object server.
class CHseLocalServerVcr final : public CHseVcr {
public:
    static constexpr VcrKind KIND = VcrKind::LocalServer;

    CHseLocalServerVcr(std::uint32_t index, CListHeader& list);

    /// Opens the free VCR and answers the Initiate.
    void Initialize(Message request, const CFdaSession& session, std::uint32_t vfdReference);

    void ConveyDownward(Message request) override;
    void ConveyUpward(Message message) override;
    /// Closes it and tells the host why.
    void Abort(AbortReason reason) override;
    void RestoreDefaults(Clearing clearing) override;
    std::uint32_t GetIdentifier() const override { return _identifier; }

private:
    CFdaSession& session() const;
    bool mayUpdate() const;
    void dispatch(Message request);
    /// Closes it, and drops the requests that still wait for their answers.
    void CleanUp();
    void vcrInactivityTimerExpiration();

    std::uint32_t _identifier = 0;
    InactivityCloseTimer _inactivity{[this] { vcrInactivityTimerExpiration(); }};
};

} // namespace hse
