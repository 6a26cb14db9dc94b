// The pair's test frame with a ladder engine in the module, and a partner that sends images.
#pragma once

#include "PairTest.h"
#include "ladder/Images.h"
#include "ladder/LadderMirror.h"
#include "mirror/DataSeg.h"
#include <1131/Assembler.h>
#include <1131/LadderHW.h>
#include <Redund/PartnerCommands.h>
#include <rackio/ModuleAreas.h>

#include <algorithm>

namespace redund {

using Image = std::vector<std::uint8_t>;

class LadderPairTest : public PairTest {
protected:
    static constexpr std::uint32_t SCAN = 100; ///< ms in which a pass of the ladder begins

    static void startLadder() {
        IOSInitPointerMioAreas(StartKind::Cold);
        pLadder = new CLadderHW;
        pLadder->InitLadder(StartKind::Cold);
    }

    /// A running ladder whose dynamic data take three segments, in a synchronised pair.
    void runAs(RedundancyRole role) {
        synchroniseAs(role);
        startLadder();
        nvol1131.sVar1131.uiRangeBoolUser = 100;
        nvol1131.sVar1131.uiLongRangeD = 600;
        nvol1131.sVar1131.ulRun = FLAG_ON;
        setDownloadComplete(true);
    }

    /// The partner has found that the application differs, and waits for it.
    void partnerAsksFor(std::uint8_t application) {
        partner.analysis.ucApp = application;
        partner.analysis.ucConfConclusion = CONF_DIFFERENT;
        waitFor([&] {
            partner.tell(DIAG_ANALYSIS);
            return own.analysis.ucConfConclusion == CONF_READY_TO_UPDATE;
        });
        partner.become(STANDBY_RED, MAINTENANCE);
        partner.tell(DIAG_ANALYSIS);
    }

    static HostResult sendProgram(std::string_view text) {
        const auto words = ladder::assemble(text).words;
        return pLadder->DownloadProg({}, ladder::LAST_BLOCK,
                                     std::vector<le16>(words.begin(), words.end()));
    }

    static Image imageOf(std::uint8_t service) {
        Image image(MAX_1131_DATA_IMAGE_SIZE);
        image.resize(RedGet1131Databases(image, service));
        return image;
    }

    /// The frames in which the partner would send an image.
    std::vector<RedSyncFrame> segmentsOf(const Image& image, std::uint8_t service) {
        std::ranges::copy(image, _buffer.begin());
        std::vector<RedSyncFrame> segments;
        for (_sender.begin(image.size()); _sender.inProgress();)
            segments.push_back(_sender.GenerateTransaction(service));
        return segments;
    }

    void sendImage(const Image& image, std::uint8_t service) {
        for (const RedSyncFrame& segment : segmentsOf(image, service))
            partner.send(segment);
    }

    /// The module's images of that service that the partner has heard whole.
    std::vector<Image> imagesHeard(std::uint8_t service) {
        CDataSeg receiver(_buffer);
        std::vector<Image> images;
        for (const auto& heard : partner.heardOf(FrameClass::Database, service))
            if (receiver.GetTransaction(heard.frame) == CDataSeg::Status::Complete)
                images.emplace_back(receiver.item().begin(), receiver.item().end());
        return images;
    }

    /// The payloads of the frames of that service, each followed by a blank.
    std::string payloadsOf(FrameClass frameClass, std::uint8_t service) const {
        std::string text;
        for (const auto& heard : partner.heardOf(frameClass, service))
            text += hex(heard.frame.payload()) + " ";
        return text;
    }

    static Image bytesOf(std::string_view digits) {
        Image bytes;
        for (std::size_t i = 0; i < digits.size(); i += 2)
            bytes.push_back(static_cast<std::uint8_t>(
                std::stoi(std::string(digits.substr(i, 2)), nullptr, 16)));
        return bytes;
    }

private:
    Image _buffer = Image(MAX_1131_DATA_IMAGE_SIZE);
    CDataSeg _sender{_buffer};
};

} // namespace redund
