// A layer of the stack: the agents, the SMK, the LAN redundancy entity, each session and VCR.
//
// Others call the Convey operations: downward what comes from the network, upward what goes there.
// A layer that has a queue only puts the message there, and its own thread runs ProcessDownward.
// All of them run under the stack's lock.
#pragma once

#include <CommLib/Message.h>

namespace hse {

class CliSerEp;

class Client {
public:
    Client() = default;
    Client(const Client&) = delete;
    Client& operator=(const Client&) = delete;
    virtual ~Client() = default;

    virtual void ConveyDownward(Message) {}
    virtual void ConveyUpward(Message) {}
    /// A host has connected to the client's listening endpoint. Answers whether the client has
    /// taken the connection; otherwise it is closed.
    virtual bool AttachTcpEndpointToSession(std::unique_ptr<CliSerEp>&) { return false; }
    /// The connection of the client's endpoint is lost. The client may destroy the endpoint here.
    virtual void ErrorToArpm() {}
    virtual void ProcessDownward(Message) {}
};

} // namespace hse
