// A host's link to a module: the module is asked by datagram and connects to the host, which then
// sends requests and gets a reply to each.
#pragma once

#include <1131/HostFrames.h>
#include <tools/Network.h>

#include <functional>
#include <optional>
#include <span>
#include <string>
#include <vector>

namespace host {

using enum ladder::FcpiServiceCode;
using enum ladder::LadderCommandCode;

using tools::failBy;
using tools::Failure;

/// The bytes of a request, field by field.
class Bytes : public std::vector<std::uint8_t> {
public:
    using vector::vector;

    template <typename T>
    Bytes& put(const T& record) {
        static_assert(std::is_trivially_copyable_v<T> && alignof(T) == 1);
        return add(memoryOf(record));
    }
    Bytes& add(std::span<const std::uint8_t> bytes) {
        for (const std::uint8_t byte : bytes)
            push_back(byte);
        return *this;
    }
};

/// The module has said no to a request.
struct Refused : Failure {
    Refused() : Failure("the module refuses it") {}
};

struct Module {
    HostAddress address;
    HostIdentityRecord identity;
};

/// The modules that answer within three seconds, on this machine and in its networks.
std::vector<Module> findModules();
/// What a module tells of itself.
Module askModule(const HostAddress& address);

class Link {
public:
    /// Links to a module from an address of this machine, which is chosen when it is 0.0.0.0.
    explicit Link(const HostAddress& module, HostAddress own = {});

    /// Sends a request and answers the data of its reply.
    Bytes ask(ladder::FcpiServiceCode service, const Bytes& data = {});
    /// The same for a request that the module may pass over in silence.
    std::optional<Bytes> askPerhaps(ladder::FcpiServiceCode service, const Bytes& data);
    /// As `ask`, for a general command.
    Bytes command(ladder::LadderCommandCode code, const Bytes& data = {},
                  std::uint8_t block = ONLY_BLOCK);
    /// Does a reading of several requests again when another host's download has ended meanwhile.
    template <typename Read>
    auto undisturbed(Read read) {
        for (;;) {
            const Bytes stamp = command(COMMAND_READ_STAMP);
            const auto isSame = [&] { return command(COMMAND_READ_STAMP) == stamp; };
            try {
                const auto result = read();
                if (isSame())
                    return result;
            } catch (const Refused&) {
                if (isSame())
                    throw;
            }
        }
    }
    /// Begins a download, of which the module takes one at a time. While another host's is in the
    /// way it is tried again, for some seconds.
    void inTurn(const std::function<void()>& begin);
    /// Lets the module take the download over, and waits until it has.
    void commit(const Bytes& stamp);
    /// Waits until the program that runs has the modules of the last download. False when that
    /// takes too long for a person.
    bool awaitModules();
    /// Reads so many bytes with a command that answers them in parts. `what` names them for a
    /// person.
    Bytes readBack(ladder::LadderCommandCode code, std::size_t size, const std::string& what);

    /// The data of the next publication, if one comes in time.
    std::optional<Bytes> awaitPublication(tools::Clock::time_point end);

    /// The number of a list's last block, which is also its first if there is only one.
    static constexpr std::uint8_t ONLY_BLOCK = 255;

private:
    void send(std::span<const std::uint8_t> bytes);
    /// Answers its handle.
    std::uint16_t request(ladder::FcpiServiceCode service, const Bytes& data);
    bool receive(tools::Clock::time_point end); ///< into `_message`
    std::uint32_t handleOfNextReply();
    /// None while there is none, and from modules that do not tell.
    ladder::DownloadUnderWay readDownload();
    Bytes replyData() const;

    HostAddress _module, _own;
    tools::Descriptor _datagrams;
    tools::Descriptor _link;
    std::uint16_t _handle = 0;
    Bytes _received;
    JoinedMessage _message;
};

/// The blocks of a list are numbered from 0 on, and again from 0 when the numbers are used up. The
/// last one is ONLY_BLOCK.
inline std::uint8_t numberOf(std::size_t block) {
    constexpr std::size_t NUMBERS = 254;
    return static_cast<std::uint8_t>(block % NUMBERS);
}

inline constexpr std::size_t MOST_BYTES = 960; ///< of a list in one request

/// Cuts a list into blocks of that size and gives `sendBlock` the number and the bytes of each.
template <typename Send>
void sendBlocks(std::span<const std::uint8_t> list, Send sendBlock, std::size_t size = MOST_BYTES) {
    std::size_t block = 0;
    for (; list.size() > size; list = list.subspan(size))
        sendBlock(numberOf(block++), list.first(size));
    sendBlock(Link::ONLY_BLOCK, list);
}

inline Bytes counted(const Bytes& list, std::size_t count) {
    return Bytes().put(le16(static_cast<std::uint16_t>(count))).add(list);
}

} // namespace host
