// The FDA agent: the FMS port for hosts that have no session yet.
#pragma once

#include "transport/TcpListener.h"
#include <CommLib/Queue.h>
#include <Ethernet/Endpoints.h>

namespace hse {

class CFdaAgent final : public Client {
public:
    /// Opens the UDP port, and the TCP port if the NM characteristics ask for it.
    bool InitializeResources();

    void ConveyDownward(Message message) override;
    void ProcessDownward(Message message) override;
    bool AttachTcpEndpointToSession(std::unique_ptr<CliSerEp>& connection) override;

private:
    static constexpr std::size_t QUEUE_DEPTH = 20;

    CMessageQueue _queue{QUEUE_DEPTH, *this};
    std::unique_ptr<EPEndpoint> _endpoint;
    std::optional<TcpListener> _listener;
};

} // namespace hse
