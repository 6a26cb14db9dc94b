// Without a session a host can only ask for one; the network management agent finds the place.

#include "transport/FdaAgent.h"

#include "transport/EPAgent.h"
#include <CommLib/Trace.h>
#include <HseNma/NmaAgent.h>
#include <HseNma/NmibImages.h>
#include <HseSmk/State.h>

namespace hse {
namespace {

HSE_COUNTER(numOfOpenSessionsReceivedOnFdaAgent);
HSE_COUNTER(numOfMessagesDiscardedByFdaAgent);

} // namespace

bool CFdaAgent::InitializeResources() {
    if (!_endpoint)
        _endpoint = _theEPAgent->Bind2AutoEp(AutoEp::Fms, *this);
    _listener.reset();
    return _endpoint && _queue.AllocateResources("MQueue") &&
           (sNmCharacteristics.fmsOverTcp == 0 || _listener.emplace(*this).open());
}

void CFdaAgent::ConveyDownward(Message message) {
    const bool openSession = (message->header.service | CONFIRMED) == FDA_OPEN_SESSION;
    if (!openSession || !smkIsOperational() || !_queue.Insert(std::move(message)))
        ++numOfMessagesDiscardedByFdaAgent;
}

void CFdaAgent::ProcessDownward(Message message) {
    ++numOfOpenSessionsReceivedOnFdaAgent;
    if (!smkIsOperational())
        return;
    const auto sound = message->CheckMsg();
    if (sound)
        _theNma->openSessionReq(std::move(message));
    else if (message->header.isConfirmedRequest())
        _endpoint->Send(BuildError(std::move(message), *sound.fault));
}

bool CFdaAgent::AttachTcpEndpointToSession(std::unique_ptr<CliSerEp>& connection) {
    return smkIsOperational() && _theNma->AttachTcpEndpointToSession(connection);
}

} // namespace hse
