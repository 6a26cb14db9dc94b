// Spoilt requests at the SNMP agent of a running plant.

#include "WholeModule.h"
#include <Platform/HostInterface.h>
#include <Platform/Socket.h>

#include <Fuzzer.h>

namespace {

using Input = Fuzzer::Input;

constexpr std::uint16_t PORT = 1161;
// Tags of the BER encoding; NOTHING and NAME count on from TEXT, as 5 and 6.
enum Tag : std::uint8_t { INTEGER = 2, TEXT = 4, NOTHING, NAME, SEQUENCE = 0x30 };
enum Kind : std::uint8_t { GET = 0xA0, GET_NEXT, SET = 0xA3, GET_BULK = 0xA5, LAST_KIND = 0xA8 };

// The first byte holds two numbers, 40 * 1 + 3 = 43 for 1.3; the last 0 picks the single instance.
const Input SYS_NAME{43, 6, 1, 2, 1, 1, 5, 0};

/// Of less than 128 bytes.
Input field(std::uint8_t tag, std::initializer_list<Input> parts = {}) {
    // The length is filled in once the parts are in: for text("Boiler") the field has 8 bytes and
    // the length is 6. From 128 on, BER needs a longer form.
    Input bytes{tag, 0};
    for (const Input& part : parts)
        bytes.insert(bytes.end(), part.begin(), part.end());
    bytes[1] = static_cast<std::uint8_t>(bytes.size() - 2);
    return bytes;
}

// For values up to 127; a set top bit would make the number negative.
Input integer(std::uint8_t value) {
    return {INTEGER, 1, value};
}

Input text(std::string_view letters) {
    return field(TEXT, {Input(letters.begin(), letters.end())});
}

Input privateVariable(std::uint8_t group, std::uint8_t number) {
    // 0x83, 0xD2, 0x41 are one number in base 128, where a set top bit says that more follows: 3 *
    // 16384 + 82 * 128 + 65 = 59713.
    return {43, 6, 1, 4, 1, 0x83, 0xD2, 0x41, 1, 3, group, number, 0};
}

/// For the variable, twice. A bulk request asks for nine of each.
Input request(std::uint8_t kind, const Input& name, const Input& value = field(NOTHING),
              std::uint8_t version = 1, const Input& number = integer(1)) {
    const Input binding = field(SEQUENCE, {field(NAME, {name}), value});
    // The two integers after the request's number are error fields in most kinds. In a bulk
    // request they say how many variables are not repeated, 0, and how often the others are, 9.
    return field(SEQUENCE, {integer(version), text("k5t8v6x9"),
                            field(kind, {number, integer(0), integer(kind == GET_BULK ? 9 : 0),
                                         field(SEQUENCE, {binding, binding})})});
}

// Gives 99 sound starting points: 3 versions by 9 kinds, then 18 private variables with 4 requests
// each. The first loop also runs over kinds that have no name here.
std::vector<Input> examples() {
    std::vector<Input> all;
    for (const std::uint8_t version : {0, 1, 3})
        for (std::uint8_t kind = GET; kind <= LAST_KIND; ++kind)
            all.push_back(request(kind, SYS_NAME, text("Boiler"), version));
    for (std::uint8_t group = 1; group <= 6; ++group)
        for (const std::uint8_t number : {1, 5, 11}) {
            for (const Kind kind : {GET, GET_NEXT, GET_BULK})
                all.push_back(request(kind, privateVariable(group, number)));
            all.push_back(request(SET, privateVariable(group, number), integer(1)));
        }
    return all;
}

class SnmpNonsense : public WholeModule {
protected:
    void connect() {
        std::ranges::copy(hostInterface(0).address, _agent.ip);
        ASSERT_TRUE(_manager.create(0, Socket::Datagram));
        _manager.setReceiveTimeout(60'000);
    }

    void send(const Input& datagram) { _manager.sendto(datagram.data(), datagram.size(), _agent); }

    /// Counts the answers that come before that to a sound request; negative when it gets none.
    int takeAnswers() {
        // Four bytes that set this request apart from the examples, which are numbered 1. Finding
        // them in an answer means that the agent has got past what was sent before.
        const Input number{INTEGER, 4, 'l', 'a', 's', 't'};
        send(request(GET, SYS_NAME, field(NOTHING), 1, number));
        for (int count = 0;; ++count) {
            // Large enough for any UDP datagram, and static to keep 64 KiB off the stack.
            static std::uint8_t answer[0x10000];
            const int length = _manager.recv(answer, sizeof answer);
            // Silence for the whole receive timeout counts as a dead agent.
            if (length <= 0)
                return -1;
            if (std::ranges::search(std::span(answer, answer + length), number))
                return count;
        }
    }

private:
    Socket _manager;
    SocketAddress _agent{.port = PORT};
};

TEST_F(SnmpNonsense, HarmsNobody) {
    startPlant();
    connect();
    long answers = 0;
    for (Fuzzer fuzzer(examples()); fuzzer.more(); RTOS_Sleep(20)) {
        // Batches stay small because UDP drops what a full buffer cannot take, and a lost closing
        // request would look like a dead agent. The fuzzer may run out within a batch.
        for (int i = 0; i < 20 && fuzzer.more(); ++i)
            send(fuzzer.next());
        const int count = takeAnswers();
        ASSERT_GE(count, 0);
        answers += count;
    }
    // Without this the test would also pass if the agent dropped nearly all requests unread.
    EXPECT_GT(answers, 100);
    EXPECT_NE(shell("qkrm-blocks show").find("macrocycle 200 ms"), std::string::npos);
}

} // namespace
