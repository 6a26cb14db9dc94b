// The stack's threads fill the ring, one at a time under the stack's lock. "OdTask" serves the
// requests in their order and answers each of them.

#include "dictionary/Requests.h"

#include "Cycle.h"
#include "dictionary/Engine.h"
#include "links/AlertObjects.h"
#include <APShell/Shell.h>
#include <HseOd/ObjectServer.h>
#include <Platform/Hardware.h>

using namespace hse;

namespace shell {
namespace {

constexpr std::size_t LONGEST_WRITE = 1049;

struct SMonitQue {
    OdRequest request;
    /// What the request's data point to. Longer ones are cut to this length, and refused for it.
    std::array<std::uint8_t, LONGEST_WRITE + 1> data;
};
Ring<SMonitQue, 180> asSmMonitQue;

/// Describes the object at the index and, if asked, those behind it up to the first that fails.
void serveGetOd(const OdRequest& request) {
    std::array<std::uint8_t, 1000> area;
    ByteWriter out(area);
    std::array<SFmsDataPtr, DESCRIPTION_SLOTS> slots;
    const std::uint32_t wanted = request.andFollowing ? DESCRIPTION_SLOTS : 1;
    std::uint32_t filled = 0;
    for (; filled < wanted; ++filled) {
        const std::size_t start = out.size();
        const Refusal refusal =
            describeObject(request.vfd, request.index + filled, request.longForm, out);
        if (refusal && filled == 0)
            return OdLocalRspNeg(request.invokeId, *refusal);
        if (refusal)
            break;
        slots[filled] = out.written().subspan(start);
    }
    const bool more = request.index + filled <= dictionaryOf(request.vfd).highest;
    OdLocalGetOdRspPos(request.invokeId, std::span(slots).first(filled),
                       request.andFollowing && more);
}

Refusal serve(const OdRequest& request, ByteWriter& value) {
    switch (request.service) {
    case OdService::Read:
        return readObject(request, value);
    case OdService::Write:
        return request.data.size() > LONGEST_WRITE ? DATA_TOO_LONG : writeObject(request);
    case OdService::Acknowledge:
        return FbsFmsAlertAckInd(request.index, request.eventNumber);
    default:
        return download(request);
    }
}

void answer(const OdRequest& request) {
    if (request.service == OdService::GetOd)
        return serveGetOd(request);
    std::array<std::uint8_t, 1068> room;
    ByteWriter value(room);
    if (const Refusal refusal = serve(request, value))
        OdLocalRspNeg(request.invokeId, *refusal);
    else
        OdLocalRspPos(request.invokeId, value.written());
}

} // namespace

bool OdLocalReq(const OdRequest& request) {
    SMonitQue* record = asSmMonitQue.PutStart();
    if (!record)
        return false;
    const Bytes data = request.data.first(std::min(request.data.size(), record->data.size()));
    record->request = request;
    record->request.data = ByteWriter(record->data).bytes(data).written();
    asSmMonitQue.PutEnd();
    HrdwSetEvents(EVENT_REQUEST_QUEUED);
    return true;
}

} // namespace shell

void ApInterfaceTask(std::uintptr_t eventGroup) {
    for (;;) {
        waitForWakeUp(eventGroup);
        while (const shell::SMonitQue* record = shell::asSmMonitQue.GetStart()) {
            shell::answer(record->request);
            shell::asSmMonitQue.GetEnd();
        }
    }
}
