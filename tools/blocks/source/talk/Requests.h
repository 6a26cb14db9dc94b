// HSE messages between this host and modules: a request with its answer, and a group's messages.
#pragma once

#include <CommLib/Errors.h>
#include <blocks/Write.h>
#include <tools/Network.h>

#include <vector>

namespace hsehost {

using hse::Bytes;
using hse::bytesOf;
using tools::Address;
using tools::Clock;
using tools::Failure;
using tools::unpadded;
using Buffer = std::vector<std::uint8_t>;

/// Records and bytes, one behind the other.
template <typename... Parts>
Buffer joined(const Parts&... parts) {
    Buffer result;
    const auto add = [&]<typename Part>(const Part& part) {
        Bytes bytes;
        if constexpr (std::convertible_to<const Part&, Bytes>)
            bytes = part;
        else
            bytes = bytesOf(part);
        std::ranges::copy(bytes, std::back_inserter(result));
    };
    (add(parts), ...);
    return result;
}

/// The record with which a module's answer begins.
template <typename Record>
Record answered(Bytes answer) {
    ByteReader in(answer);
    const auto record = in.take<Record>();
    if (!in.good())
        throw Failure("the module's answer is too short");
    return record;
}

inline hse::IpField fieldOf(const Address& address) {
    return hse::Convert_IP4_To_IP6(std::bit_cast<be32>(address));
}

/// A module that does not answer, or refuses: that may pass.
struct ModuleFailure : Failure {
    using Failure::Failure;
};

/// There is no way to a module, or no answer.
struct Silence : ModuleFailure {
    using ModuleFailure::ModuleFailure;
};

/// A module has answered with an error.
struct Refusal : ModuleFailure {
    explicit Refusal(const hse::SCommonError& error);
    /// Whether a block gave that answer to a write.
    bool is(blocks::FBWriteResult result) const;
    /// Says a better reason than the error's, unless it is empty.
    void explain(const std::string& reason);

    hse::SCommonError error;
};

struct Message {
    Address sender;
    hse::SMsgHeader header;
    std::uint32_t invokeId;
    Buffer parameters;
};

inline constexpr std::chrono::milliseconds REPETITION(1000); ///< of such requests

/// The group of the setting hse-group.
Address group();

class Endpoint {
public:
    /// For requests to one port of a module, from that port of this host if it is free.
    static Endpoint to(const Address& module, std::uint16_t port, std::uint16_t ownPort = 0);
    /// For requests to all modules in the network of that one, and their answers.
    static Endpoint toGroup(const Address& module, std::uint16_t port);
    /// For what the modules in that network send to the group.
    static Endpoint inGroup(const Address& module, std::uint16_t port);

    /// Sends a request under a new invoke id.
    void send(hse::ServiceWord service, std::uint32_t fdaAddress, Bytes parameters);
    /// The next message; none when the time is over.
    std::optional<Message> receive(Clock::time_point end);
    /// Sends a request and waits for its answer. An error in its place is a Refusal. A request that
    /// changes nothing can be repeated: a module that starts may miss the first one.
    Message ask(hse::ServiceWord service, std::uint32_t fdaAddress, Bytes parameters,
                std::chrono::milliseconds interval = tools::PATIENCE);

    std::chrono::milliseconds patience = tools::PATIENCE; ///< with a module that is silent

private:
    explicit Endpoint(tools::Place peer) : _peer(peer) {}

    tools::Descriptor _socket = tools::datagramSocket();
    tools::Place _peer;
    std::uint32_t _invokeId = 0;
    Address _sender{};
    Buffer _rest; ///< of the last datagram
};

} // namespace hsehost
