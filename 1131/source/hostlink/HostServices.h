// What hosts can ask for.
#pragma once

#include <1131/HostProtocol.h>

#include <cstdint>

/// Serves a message. It is done when its reply has been sent, will be sent later, or is none;
/// otherwise the host must be told.
HostResult serveHost(std::uint16_t service, const HostLink& link, std::uint32_t client,
                     ByteReader data);
