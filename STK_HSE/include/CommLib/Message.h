// One message on its way through the stack.
//
// A `Message` owns its place in the pool and the transaction that rides on it. Handing it on is a
// move; whoever keeps quiet about it has freed both.
#pragma once

#include <CommLib/Errors.h>
#include <CommLib/Transaction.h>

namespace hse {

class Client;
class EPEndpoint;

/// The other end of a message.
struct Peer {
    std::uint32_t ip = 0;
    std::uint16_t port = 0;

    bool operator==(const Peer&) const = default;
};

enum Interface : std::uint8_t {
    ITF_A = 0,
    ITF_B = 1,
    ITF_NONE = 255, ///< the endpoint chooses
};
inline constexpr std::array INTERFACES{ITF_A, ITF_B};
constexpr Interface otherThan(Interface interface) {
    return interface == ITF_A ? ITF_B : ITF_A;
}

class CMessage {
public:
    static constexpr std::size_t MAX_PARAMS = MAX_MESSAGE_LENGTH - sizeof(SMsgHeader);

    /// Its length is that of the message as it was received; sending works it out anew.
    SMsgHeader header;
    /// Sent with the fields that the header's options name at that time.
    SMsgTrailer trailer;
    Peer peer;                      ///< who sent it, or where it goes
    Interface interface = ITF_NONE; ///< where it came in, and where its answer leaves
    EPEndpoint* endpoint = nullptr; ///< the automatic endpoint that received it, if it was one
    Transaction transaction;

    Bytes params() const { return {_params.data(), _paramsLength}; }
    /// The parameters as a record; none when their length is another.
    template <typename Record>
    std::optional<Record> getParams() const {
        return recordOf<Record>(params());
    }
    /// False, and nothing changes, when they are too many. They may be a part of the present ones.
    bool setParams(Bytes params);

    struct Soundness {
        const SCommonError* fault; ///< null for a sound one
        explicit operator bool() const { return !fault; }
    };
    /// Whether the datagram in which it came was sound. From another it has its header and what
    /// could be made of its trailer, and no parameters.
    Soundness CheckMsg() const { return {_fault}; }

    Pdu pdu() const { return {header, params(), trailer}; }
    /// Becomes a copy of that message.
    void assign(const Pdu& pdu, const SCommonError* fault = nullptr);

private:
    const SCommonError* _fault = nullptr;
    std::size_t _paramsLength = 0;
    std::array<std::uint8_t, MAX_PARAMS> _params;
};

using Message = Pooled<CMessage>;

/// A request becomes its own answer: trailer, peer, interface and transaction stay.
Message BuildRsp(Message request, Bytes params = {});
Message BuildError(Message request, const SCommonError& error);

/// A new message; null, with an exception, when the pool is empty or the parameters are too many.
Message BuildMessage(std::uint16_t service, Bytes params = {}, std::uint32_t fdaAddress = 0,
                     std::uint8_t options = 0);

/// The network can take the general messages only. The others are left for what the stack itself
/// has to say, so no flood keeps it from answering, aborting or announcing.
class CMsgPool {
public:
    static constexpr std::size_t GENERAL = 293;
    static constexpr std::size_t RESERVED = 64;

    Message GetMsg() { return _pool.Get(); }
    Message GetGeneralMsg() { return Count() > RESERVED ? GetMsg() : nullptr; }
    std::size_t Count() const { return _pool.Count(); } ///< how many are free
    std::size_t InUse() const { return GENERAL + RESERVED - Count(); }

private:
    CHsePool<CMessage, GENERAL + RESERVED> _pool;
};

extern CMsgPool msgPool;

} // namespace hse
