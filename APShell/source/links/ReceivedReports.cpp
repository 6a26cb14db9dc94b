// The stack's threads fill the ring, one at a time under the stack's lock.

#include "links/ReceivedReports.h"

#include "Log.h"
#include "links/Containers.h"
#include "links/LinkLists.h"
#include <HseNma/NmibRecords.h>
#include <Platform/Ring.h>

namespace shell {
namespace {

struct ReceivedReport {
    hse::SInfoReport head;
    std::array<std::uint8_t, LONGEST_REPORT> data; ///< what the head's data point to
};
Ring<ReceivedReport, 386> HSEQueue;

} // namespace

bool HseFbapInformationReportInd(const hse::SInfoReport& report) {
    if (!hse::CONFIGURED_VCRS.hasEntry(report.vcr)) {
        if (logs(LOG_WARNING))
            UdpLogMsg("!!!PutInfoRep: HSE Invalid VCR (%u)", report.vcr);
    } else if (report.data.size() > LONGEST_REPORT) {
        if (logs(LOG_WARNING))
            UdpLogMsg("!!!PutInfoRep: Buffer too long for link HSE (%zu)", report.data.size());
    } else if (ReceivedReport* entry = HSEQueue.PutStart()) {
        entry->head = {report.vcr, report.index,
                       ByteWriter(entry->data).bytes(report.data).written()};
        HSEQueue.PutEnd();
        return true;
    } else if (logs(LOG_WARNING)) {
        UdpLogMsg("!!!PutInfoRep: link HSE %u no room, PROD=%d, CONS=%d)", report.vcr,
                  HSEQueue.producer(), HSEQueue.consumer());
    }
    return false;
}

void deliverReports() {
    while (const ReceivedReport* entry = HSEQueue.GetStart()) {
        FmsUserInformationReportInd(entry->head);
        HSEQueue.GetEnd();
    }
}

} // namespace shell
