// The configured VCRs, which carry unconfirmed messages one way. A host can configure the kinds of
// a linking device too; they do their part towards the network, though no H1 link stands behind
// them.
#pragma once

#include "nma/Supervision.h"
#include "vcrs/HseVcr.h"

namespace hse {

class CHseMulticastVcr : public CHseVcr {
public:
    using CHseVcr::CHseVcr;

protected:
    bool isConfigured() const override;
    void setUp() override { _expected = {}; }
    /// Reports a message that is about another object than the first one was.
    void CheckDataOdIndex(const CMessage& message);

private:
    struct DataOdIndex {
        std::uint32_t index = 0;
        std::uint32_t subindex = 0;

        bool operator==(const DataOdIndex&) const = default;
    };

    DataOdIndex _expected;
};

// --- sending -------------------------------------------------------------------------------------

/// Hands messages to its session as they are.
class CHseH1ReportSinkVcr : public CHseMulticastVcr {
public:
    using CHseMulticastVcr::CHseMulticastVcr;

    void ConveyUpward(Message message) override;

private:
    virtual const char* className() const { return "CHseH1ReportSinkVcr"; } ///< for the log
    /// Gives the message the header of the kind.
    virtual void address(CMessage&) {}
};

/// Sends under its FDA address: the source of alert notifications.
class CHseLocRepSrcH1SubVcr : public CHseH1ReportSinkVcr {
public:
    using CHseH1ReportSinkVcr::CHseH1ReportSinkVcr;

protected:
    void address(CMessage& message) override;

private:
    const char* className() const override { return "CHseLocRepSrcH1SubVcr"; }
    bool isConfigured() const override;
};

class CHseLocalPublisherVcr final : public CHseLocRepSrcH1SubVcr {
public:
    using CHseLocRepSrcH1SubVcr::CHseLocRepSrcH1SubVcr;

private:
    const char* className() const override { return "CHseLocalPublisherVcr"; }
    void address(CMessage& message) override;
};

// --- receiving -----------------------------------------------------------------------------------

/// Is bound to its session. No application of this device takes its reports.
class CHseReportSinkVcr : public CHseMulticastVcr {
public:
    using CHseMulticastVcr::CHseMulticastVcr;

protected:
    bool isConfigured() const override;
    void setUp() override;
};

/// Hands publications to the blocks. From the first one on it watches that they keep coming: a
/// whole time-out without any makes its path bad, and the next one makes it good again.
class CHseLocalSubscriberVcr : public CHseReportSinkVcr {
public:
    using CHseReportSinkVcr::CHseReportSinkVcr;
    ~CHseLocalSubscriberVcr() override;

    void ConveyDownward(Message message) override;
    void UpdateSubscriptionTimeout(std::uint16_t changedLink) override;

private:
    bool isConfigured() const override;
    /// Where the subscribing input is: its link (0: HSE), and the VCR that its link object names.
    virtual std::uint32_t linkId() const { return 0; }
    virtual std::uint32_t linkVcr() const { return odIndex; }
    virtual void deliver(Message report);

    /// Whether the message comes from the subnet of the publisher.
    bool Validate(const CMessage& message) const;
    /// Whether the other network has brought it already, or a newer one.
    bool isOvertaken(const CMessage& message) const;
    std::uint32_t GetSubscriptionTimeout() const;
    void CreateSubscriptionTimer(std::uint32_t timeout);
    void SubscriptionTimerExpiration();

    std::uint32_t _timeout = 0;   ///< ms; 0 until the first publication
    Interface _cameIn = ITF_NONE; ///< where the last publication did
    std::uint32_t _number = 0;    ///< of that
    Supervision _supervision{1, [this] { SubscriptionTimerExpiration(); }};
};

/// Is supervised like a subscriber, but has nobody to deliver to.
class CHseH1PublisherVcr final : public CHseLocalSubscriberVcr {
public:
    using CHseLocalSubscriberVcr::CHseLocalSubscriberVcr;

private:
    std::uint32_t linkId() const override { return _entry.VcrUserId >> 16; }
    std::uint32_t linkVcr() const override { return _entry.VcrUserId & 0xFFFF; }
    void deliver(Message report) override { CheckDataOdIndex(*report); }
};

} // namespace hse
