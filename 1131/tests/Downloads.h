// An engine that takes downloads and general commands as the configuration tool sends them.
#pragma once

#include "TestProgram.h"
#include "Wire.h"
#include <1131/HostProtocol.h>
#include <1131/LadderHW.h>
#include <Redund/Redundancy.h>
#include <rackio/ModuleAreas.h>
#include <rackio/ModuleBus.h>

#include <optional>

using namespace ladder;

/// A command's reply, as its host gets it.
struct Reply {
    // The client number is checked on arrival and not stored. `count` is 0 for a plain
    // acknowledgement and 1 for a single number, as result() and number() expect.
    std::uint32_t kind;
    HostResult result;
    std::uint32_t count;
    Bytes data;
};
extern std::optional<Reply> lastReply;

class DownloadTest : public testing::Test {
protected:
    // Each test gets a newly made engine after a cold start. The bus and the redundancy are set up
    // before it.
    DownloadTest() {
        IMBInit();
        redundancy().RedundancyFirstStartUp();
        pLadder = new CLadderHW;
        pLadder->InitLadder(StartKind::Cold);
    }

    // The helpers read it at each call, so a test changes hosts by assigning it.
    static inline HostLink sender{}; ///< over which all this comes

    static HostResult session(std::string_view identity, std::vector<std::uint16_t> inputs = {},
                              std::vector<std::uint16_t> outputs = {}) {
        std::vector<le16> in(inputs.begin(), inputs.end()), out(outputs.begin(), outputs.end());
        return pLadder->DownloadConf(
            sender, {reinterpret_cast<const std::uint8_t*>(identity.data()), identity.size()}, in,
            out);
    }
    // The text is assembled block by block, so a block always ends between two instructions.
    static HostResult program(std::uint8_t block, std::string_view text) {
        std::vector<std::uint16_t> words = assemble(text).words;
        return pLadder->DownloadProg(sender, block, std::vector<le16>(words.begin(), words.end()));
    }
    static HostResult parameters(std::uint8_t block, std::vector<std::uint16_t> indexes,
                                 std::vector<std::uint32_t> values) {
        return pLadder->DownloadParam(sender, block,
                                      std::vector<le16>(indexes.begin(), indexes.end()),
                                      std::vector<le32>(values.begin(), values.end()));
    }

    // The code goes in front of the data as one byte. GeneralCommand must report success even for
    // a refused command; the refusal itself is in the reply's `result`.
    static Reply command(LadderCommandCode code, const Bytes& data = {},
                         std::uint8_t block = LAST_BLOCK) {
        lastReply.reset();
        EXPECT_EQ(pLadder->GeneralCommand(sender, 77, block, wire(std::uint8_t{code}) + data),
                  LADDER_DONE);
        EXPECT_TRUE(lastReply);
        return *lastReply;
    }
    // Only for commands that answer with a bare acknowledgement. Those that return data go through
    // command() or number().
    static HostResult result(LadderCommandCode code, const Bytes& data = {},
                             std::uint8_t block = LAST_BLOCK) {
        const Reply reply = command(code, data, block);
        EXPECT_EQ(reply.kind, REPLY_ACKNOWLEDGE);
        EXPECT_EQ(reply.count, 0);
        return reply.result;
    }
    static std::uint32_t number(LadderCommandCode code) {
        Reply reply = command(code);
        EXPECT_EQ(reply.result, LADDER_DONE);
        EXPECT_EQ(reply.count, 1);
        return ByteReader(reply.data).take<le32>();
    }
    // The pause gives the engine time to take the download over. Tests of what happens before that
    // send COMMAND_COMMIT through result().
    static HostResult commit(std::uint32_t stamp = 1) {
        const HostResult answer = result(COMMAND_COMMIT, wire(le32(stamp)));
        RTOS_Sleep(100);
        return answer;
    }
    /// The first words of the program that runs.
    static std::vector<std::uint16_t> running(std::size_t words) {
        // `words` must not exceed the length of the active program, which is not checked here.
        const auto program = CLadder::activeProgram();
        return {program.begin(), program.begin() + static_cast<std::ptrdiff_t>(words)};
    }
};
