// The interpreter: runs the active word-code program once for each scan, prepares downloaded
// programs, and holds what the instructions share during a scan.
//
// The passes run in thread "Ladder", inside the scan cycle's hold of "CYCLE_1131".
#pragma once

#include <1131/Program.h>
#include <rackio/IoTypes.h>

#include <array>
#include <cstdint>
#include <span>

namespace ladder {
struct Interpreter;
}

class CLadder {
public:
    // --- what instruction bodies read and write --------------------------------------------------

    std::int32_t lScanDelta = 0;    ///< ms since the previous scan; advances every timer
    std::uint32_t lCurrentTime = 0; ///< local time in seconds since 1970, if the program reads it
    bool wantsLongScans = false;    ///< the program asks for scans of at least 105 ms
    std::array<std::uint8_t, IO_RACKS> aucRackDiag{}; ///< of the power supplies; 1 is good
    bool areModuleIdsOutdated = false;                ///< until the next scan has read them

    float scanSeconds() const { return static_cast<float>(lScanDelta / 1000.0); }

    // --- passes ----------------------------------------------------------------------------------

    /// Runs the active program from its first word to its _END. The rack and everyone else learn of
    /// its points and outputs when it has ended.
    void Execute_opcode();
    /// Runs only the moves of the active program, as a standby does with the partner's data.
    void Execute_MOV_opcode();
    /// What those moves get wrong. Not during a pass of the program.
    const ladder::Results& results();

    // --- preparation -----------------------------------------------------------------------------

    /// Prepares a downloaded program, in which findFault found nothing, into a buffer: finds its
    /// channels and cuts it into time slices.
    static void Pre_Process_opcode(std::span<const be16> downloaded,
                                   std::span<be16, ladder::PROGRAM_WORDS> prepared);
    /// Enters a channel number into sChannel and answers its index; none when no point has it.
    static std::optional<std::uint16_t> Scan_sChannel(std::uint16_t number);

    /// Makes a prepared program the one that the passes run.
    void load(std::span<const be16, ladder::PROGRAM_WORDS> program, const SExtent& configuration);
    /// Says that the partner has replaced the active program, its channels or the configuration.
    void programReplaced() {
        _loaded = false;
        newEdges.clear();
    }
    /// Says that other temporary bools travel with it to the partner.
    void roomChanged() { _loaded = false; }

    /// The first temporary bool that a configuration leaves to its program's edges.
    static std::uint16_t firstEdgeMemory(const SExtent& configuration);
    /// How many there are in use with a prepared program: those of the configuration, its edges and
    /// its results, and those of the 1131 block's inputs.
    static std::uint16_t rangeOfTemporaryBools(std::span<const be16> program,
                                               const SExtent& configuration,
                                               bool withInputs = false);

    static std::span<be16, ladder::PROGRAM_WORDS> activeProgram();
    static std::span<be16, ladder::PROGRAM_WORDS> freeProgram();

protected:
    /// Loads the active program for the pass unless it is loaded.
    void makeReady(ladder::Program::Pass pass);
    bool readsClock() const { return _program.readsClock(); }

    ladder::EdgeMemories newEdges; ///< of a program that has not run yet

private:
    friend struct ladder::Interpreter;

    void run(ladder::Program::Pass pass);

    ladder::Program _program;
    ladder::Program::Pass _pass = ladder::Program::Pass::Scan;
    bool _loaded = false;
    const ladder::Cell* _next = nullptr; ///< the next step while the steps do not call each other
};

/// Suspends the calling thread for that many ms, at least one.
void Ladder_Sleep(std::uint32_t ms);

namespace ladder {
/// Sleeps the background time, `whenZero` when it is 0. A shorter time that the tool sets meanwhile
/// counts within a second, so a mistaken one does not stop the ladder for good.
void sleepBackgroundTime(std::uint32_t whenZero);
} // namespace ladder
