// SNMP versions 1 and 2c on the module's sockets. There is one agent in a program, and after its
// start only one thread calls it.
#pragma once

#include <Platform/Socket.h>
#include <Snmp/Mib.h>

namespace snmp::agent {

/// An empty one lets nobody in.
struct Communities {
    std::string read;
    std::string write; ///< reads too
};

/// Before all else.
void start(Communities communities);

/// Serves the variables below the branch, which must stay. False when one cannot be registered.
bool serve(const Node& branch, const Oid& identifier);

/// Takes requests from the socket, which is open, does not block and must stay.
void attach(Socket& socket);
/// Answers one request that has arrived at an attached socket, or drops it in silence.
void answer(Socket& socket);

/// Sends the trap coldStart of version 1 from an attached socket, under the read community.
void sendColdStart(Socket& socket, const SocketAddress& to, const Oid& enterprise,
                   std::uint32_t upTime);

} // namespace snmp::agent
