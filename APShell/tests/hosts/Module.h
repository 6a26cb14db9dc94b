// The module's blocks, shell and stack after a cold start, and a host that configures it through
// sockets. Values are written in hexadecimal digits.
#pragma once

#include <APShell/BlockVfd.h>
#include <Environment.h>
#include <HseNma/NmibRecords.h>
#include <HseOd/FmsPdus.h>
#include <TestStack.h>
#include <blocks/Types.h>

using namespace hse;
using namespace hse::test;

template <typename Record>
std::string digitsOf(const Record& record) {
    return digits(bytesOf(record));
}
/// Values of u32.
std::string words(std::initializer_list<std::uint32_t> values);

/// One VFD, as a host reaches it through its VCR. An answer is "ok", the digits of its parameters,
/// or an error as "6/7/0".
struct VfdOfHost {
    Host& host;
    std::uint32_t vcr = 0;

    Received exchange(std::uint16_t service, const std::string& parameters);
    std::string ask(std::uint16_t service, const std::string& parameters);
    std::string read(std::uint32_t index, std::uint32_t subindex = 0);
    std::string write(std::uint32_t index, const std::string& value, std::uint32_t subindex = 0);
    std::string describe(std::uint32_t index, bool longForm = false, bool andFollowing = false);
};

class ModuleTest : public StackTest {
protected:
    ModuleTest();
    /// Makes the host the configurator, with a VCR to each VFD.
    void openSession();

    /// Of the first block that a test makes.
    static constexpr std::uint16_t FIRST_BLOCK = 1740;
    /// Makes a block in the next slot; answers its OD index.
    std::uint16_t make(const blocks::BlockType& type);
    /// The OD index of a parameter of the block at that index.
    static std::uint16_t at(std::uint16_t block, blocks::ParameterName name);

    /// Times in ms; the blocks start 100 ms after each other.
    static std::string schedule(std::uint16_t version, std::uint32_t macrocycle,
                                const std::vector<std::uint16_t>& blocks);
    std::string segment(std::uint16_t domain, const std::string& data, bool moreFollows = false);
    /// Answers the first refusal, or the answer to the end of the download.
    std::string download(std::uint16_t domain, std::string data);
    /// Runs the blocks once a second, and returns half a second after their first execution.
    void run(const std::vector<std::uint16_t>& blocks);

    VfdOfHost management{host};
    VfdOfHost application{host};

private:
    std::uint16_t _nextBlock = FIRST_BLOCK;
};

inline constexpr char DOWNLOADED[] = "FF000000";
