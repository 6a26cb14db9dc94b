#include "MirrorTest.h"

#include "mirror/IoServerImage.h"
#include <APShell/Shell.h>
#include <rackio/ModuleAreas.h>

namespace redund {
namespace {

std::uint32_t ownCrc(int application) {
    switch (application) {
    case RED_STK_HSE_FF:
        return crcOf(Group::Stack);
    case IO_S:
        return RedCalculateCrcOverIO_S();
    case RED_FB_CONFIG:
        return CalculateCrcOverInstantiatedBlocks();
    default:
        return application == RED_FB_SCHEDULE ? crcOf(Group::Schedule) : 0;
    }
}

/// Of an analysis message.
ConfigurationAnalysis analysisIn(const RedSyncFrame& frame, RedState* state = nullptr) {
    Identity identity;
    ConfigurationAnalysis analysis{};
    StatusObject status;
    unpackDiag(frame, {identity, analysis, status});
    if (state)
        *state = status.ucRedState;
    return analysis;
}

} // namespace

MirrorTest::MirrorTest() {
    connectToStack();
    connectToBlocks();
    IOSInitPointerMioAreas(StartKind::Cold);
    blocks::FBFirstTime();
    APShellInit(StartKind::Cold);
    blocks::ucNeedTransfNVGStat = 0;
}

std::vector<Item> MirrorTest::fullCopy() {
    std::vector<Item> messages;
    TransfAppInit(TransferPhase::List);
    for (ucConFinished = FullCopy::UnderWay; ucConFinished == FullCopy::UnderWay;) {
        Item room(LONGEST_ITEM);
        ByteWriter message(room);
        TransfAppSender(message);
        EXPECT_TRUE(message.good());
        messages.push_back(itemOf(message.written()));
    }
    return messages;
}

// --- the partner as the ACTIVE -------------------------------------------------------------------

void MirrorTest::confirm(const RedSyncFrame& frame) {
    RedState state;
    const ConfigurationAnalysis asked = analysisIn(frame, &state);
    const int application = asked.ucApp;
    indications.push_back(application);
    const bool updates = state == MAINTENANCE && asked.ucServConf != application;
    if (updates && application == RED_FB_CONFIG && std::exchange(givesBlocks, false))
        for (const Item& message : fullCopy())
            send(RED_FB_PARAMETERS, message);
    partner.become(ACTIVE_RED, updates                 ? UPDATING_SECONDARY
                               : state == SYNC_STANDBY ? SYNC_ACTIVE
                                                       : SYNCHRONIZING);
    ConfigurationAnalysis& answer = partner.analysis;
    answer.ucApp = asked.ucApp;
    answer.ulCAId = asked.ulCAId - stale.contains(application);
    answer.ulAppCrc = ownCrc(application) + different.contains(application);
    answer.ulMvcCrc = crcOf(Group::Links) + otherLinks;
    answer.ucConfConclusion = notReady.contains(application)             ? CONF_NOT_READY
                              : asked.ucConfConclusion == CONF_DIFFERENT ? CONF_READY_TO_UPDATE
                                                                         : asked.ucConfConclusion;
    partner.send(packDiag(DIAG_ANALYSIS, {partner.identity, answer, partner.status}));
}

void MirrorTest::confirmIndications() {
    partner.onFrame = [this](const RedSyncFrame& frame) {
        if (frame.ucClass == FrameClass::Diag && frame.ucService == DIAG_ANALYSIS)
            confirm(frame);
    };
}

std::vector<RedSyncFrame> MirrorTest::segments(std::uint8_t service, Bytes item) {
    std::vector<RedSyncFrame> frames;
    std::ranges::copy(item, _buffer.begin());
    for (_transaction.begin(item.size()); _transaction.inProgress();)
        frames.push_back(_transaction.GenerateTransaction(service));
    return frames;
}

void MirrorTest::send(std::uint8_t service, Bytes item) {
    for (const RedSyncFrame& frame : segments(service, item))
        partner.send(frame);
}

void MirrorTest::update(std::uint8_t application, const std::function<void()>& transfer) {
    different.insert(application);
    givesBlocks &= application != RED_FB_CONFIG;
    waitFor([=] { return localState() == MAINTENANCE && own.analysis.ucApp == application; },
            60000);
    ASSERT_EQ(own.analysis.ucApp, application);
    different.erase(application);
    RTOS_Sleep(10 * PASS);
    transfer();
    RTOS_Sleep(4 * PASS);
}

// --- the partner as the STANDBY ------------------------------------------------------------------

ConfigurationAnalysis MirrorTest::indicate(std::uint8_t application, Conclusion conclusion) {
    partner.analysis.ucApp = application;
    partner.analysis.ucConfConclusion = conclusion;
    ++partner.analysis.ulCAId;
    partner.tell(DIAG_ANALYSIS);
    RTOS_Sleep(3 * PASS);
    const auto answers = partner.heardOf(FrameClass::Diag, DIAG_ANALYSIS);
    return answers.empty() ? ConfigurationAnalysis{} : analysisIn(answers.back().frame);
}

void MirrorTest::askFor(std::uint8_t application) {
    EXPECT_EQ(indicate(application, CONF_DIFFERENT).ucConfConclusion, CONF_READY_TO_UPDATE);
    partner.heard.clear();
    partner.become(STANDBY_RED, MAINTENANCE);
    indicate(application, CONF_DIFFERENT);
    EXPECT_EQ(localState(), UPDATING_SECONDARY);
    waitFor([=] { return own.analysis.ucServConf == application; }, 60000);
    RTOS_Sleep(PASS);
}

std::vector<MirrorTest::Sent> MirrorTest::sent() const {
    std::vector<Sent> items;
    Item buffer(LONGEST_ITEM);
    CDataSeg receiver(buffer);
    Sent next{};
    for (const auto& [tick, medium, frame] : partner.heardOf(FrameClass::Database)) {
        if (!receiver.inProgress())
            next = {tick, frame.ucService, 0, {}};
        ++next.frames;
        if (receiver.GetTransaction(frame) != CDataSeg::Status::Complete)
            continue;
        next.item = itemOf(receiver.item());
        items.push_back(next);
    }
    return items;
}

} // namespace redund
