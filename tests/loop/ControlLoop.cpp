// A module with a control loop on its rack, started as
//
//     control_loop DIRECTORY simulated     in jumping time, with a simulated process
//     control_loop DIRECTORY real          in real time, with a process beside it:
//
//         qkrm-rack --rack=DIRECTORY/rack simulate 100 1
//
// The loop is set up at the first start only, as a host does it: through FBAccess, link objects and
// the schedule. The process value comes in at channel 1, the valve is on channel 100, both 4 to 20
// mA for 0 to 100 %.

#include "ApplicationThreads.h"
#include "StartUp.h"
#include <APShell/Links.h>
#include <APShell/Schedule.h>
#include <Platform/Rtos.h>
#include <backplane/Rack.h>
#include <blocks/FBAccess.h>
#include <blocks/Types.h>
#include <blocks/names/Device.h>
#include <blocks/names/Io.h>
#include <bsp/Clock.h>
#include <bsp/KeptMemory.h>
#include <bsp/Processor.h>
#include <bsp/Settings.h>
#include <rackio/IoTypes.h>

#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <string>
#include <unistd.h>

using namespace blocks;

namespace {

using namespace names;

constexpr unsigned PROCESS_VALUE = 1, VALVE = 100; // channels
constexpr float SETPOINT = 60.0f;                  // percent
// The upper end stands first: 20 mA for 100 %, then 4 mA for 0 %.
constexpr Scale CURRENT{20.0f, 4.0f, 1211, 2};

// The text begins with "Loop: " because ControlLoopTest skips other lines; a refusal thus reaches
// its comparison and fails it.
void require(bool condition, const char* what) {
    if (condition)
        return;
    std::printf("Loop: refused: %s\n", what);
    std::exit(EXIT_FAILURE);
}

// --- the host ------------------------------------------------------------------------------------

std::uint8_t make(const BlockType& type) {
    // FBAccess answers in the request itself: `result` is 0 on success, and `slot` is then the new
    // block's, by which set() and indexOf() find it.
    FBAccessRequest request{.command = FBCommand::InstantiateOrDelete, .selector = 1};
    request.ddItem = type.ddItem;
    FBAccess(request);
    require(request.result == 0, type.mnemonic);
    return request.slot;
}

// The value goes out just as its bytes lie in memory, so T must have the parameter's exact size
// and byte order. Hence std::uint8_t{2}, and be16 or befloat for wider numbers; a plain 2 would
// send four bytes.
template <typename T>
void set(std::uint8_t slot, ParameterName name, const T& value, std::uint8_t subindex = SUB_WHOLE) {
    const BlockType& type = blockAt(slot).type;
    const std::uint16_t index = type.indexOf(name);
    FBAccessRequest request{.command = FBCommand::Write,
                            .slot = slot,
                            .relativeIndex = index,
                            .subindex = subindex,
                            .fromHost = true,
                            .data = {reinterpret_cast<const std::uint8_t*>(&value), sizeof value}};
    FBAccess(request);
    require(request.result == WRITE_DONE,
            (std::string(type.mnemonic) + " parameter " + std::to_string(index)).c_str());
}

// Links and the schedule name a parameter by its index in the whole device, while a block type
// knows just the relative one.
std::uint16_t indexOf(std::uint8_t slot, ParameterName name) {
    return FbsGetIdxFromPosAndRelIdx(slot, blockAt(slot).type.indexOf(name));
}

void link(std::uint16_t output, std::uint16_t input) {
    // Keeps counting across calls, so that each link gets an object of its own.
    static std::uint16_t next = FIRST_LINK_INDEX;
    const LinkObject object{
        .localIndex = output, .vcr = 0, .remoteIndex = input, .service = LinkService::Local};
    require(FBWriteLinkObject(next++, SUB_WHOLE,
                              {reinterpret_cast<const std::uint8_t*>(&object), sizeof object}) == 0,
            "a link");
}

void setUp() {
    // Set before the first block is made and cleared after the last mode is written, so the whole
    // configuration lies between the two.
    constexpr bits16 DOWNLOADING = 1 << 1;
    constexpr std::uint8_t RESOURCE = 0;
    set(RESOURCE, RES_STATUS, DOWNLOADING);
    const std::uint8_t hc = make(kHcBlock);
    const std::uint8_t ai = make(kAiBlock);
    const std::uint8_t pid = make(kPidBlock);
    const std::uint8_t ao = make(kAoBlock);

    set(hc, IO_TYPE_R0, std::array<std::uint8_t, 4>{IO_8AI, IO_4AO, IO_NONE, IO_NONE});
    set(ai, XD_SCALE, CURRENT);
    set(ai, L_TYPE, std::uint8_t{2}); // by the scales
    set(ai, CHANNEL, be16{PROCESS_VALUE});
    set(pid, GAIN, befloat{1.0f});
    set(pid, RESET, befloat{10.0f});
    set(pid, SP, befloat{SETPOINT}, 2);
    set(ao, XD_SCALE, CURRENT);
    set(ao, CHANNEL, be16{VALVE});

    // The signal runs from AI through PID to AO. The third link leads back, so that the PID knows
    // what the AO works with and can take over without a jump.
    link(indexOf(ai, OUT), indexOf(pid, IN));
    link(indexOf(pid, OUT), indexOf(ao, CAS_IN));
    link(indexOf(ao, BKCAL_OUT), indexOf(pid, BKCAL_IN));

    // Subindex 1 is the target mode. The AO gets CAS too, since it has to follow the PID at CAS_IN
    // and not a setpoint of its own.
    for (const std::uint8_t slot : {hc, ai, pid})
        set(slot, MODE_BLK, bits8{AUTO}, 1);
    set(ao, MODE_BLK, bits8{AUTO | CAS}, 1);
    set(RESOURCE, RES_STATUS, bits16{0});

    constexpr std::uint32_t MS = 32;
    SmSetTargetFbMacrocycle(1000 * MS);
    // The offsets follow the signal: what the AI reads at 0 ms passes the PID at 100 ms and the AO
    // at 200 ms, within the same cycle of 1000 ms.
    const FbStart starts[] = {
        {0, indexOf(ai, BLOCK)}, {100 * MS, indexOf(pid, BLOCK)}, {200 * MS, indexOf(ao, BLOCK)}};
    OrderFBStart(starts);
    std::printf("Loop: set up\n");
}

// --- the process ---------------------------------------------------------------------------------

/// Runs until the process value has stayed at the setpoint for a minute.
void simulate(backplane::Rack& rack) {
    constexpr int STEP = 20, MINUTE = 60'000; // ms
    backplane::FirstOrderLag process(VALVE, PROCESS_VALUE);
    int steady = 0;
    for (int time = 0; time < 60 * MINUTE && steady < MINUTE; time += STEP) {
        // Sleeping lets the module's threads run for these 20 ms before the process moves on by
        // the same time.
        RTOS_Sleep(STEP);
        process.step(rack, STEP / 1000.0);
        // One step that is off by 0.5 % or more starts the minute again, so 3000 good steps in a
        // row are needed. Counting in steps of 20 reaches MINUTE exactly, as the comparison after
        // the loop requires.
        steady = std::abs(process.value() - SETPOINT) < 0.5 ? steady + STEP : 0;
    }
    if (steady == MINUTE)
        std::printf("Loop: settled\n");
    else
        std::printf("Loop: not settled, at %.1f %%\n", process.value());
}

// --- the module ----------------------------------------------------------------------------------

/// Addresses that no other test has.
void chooseAddresses() {
    const auto number = static_cast<unsigned>(1 << 23 | getpid() << 1);
    for (const char* interface : {"interface-a", "interface-b"}) {
        // The shifted process number leaves the lowest bit free for the interface: character 10 is
        // its letter, giving 0 for a and 1 for b.
        const unsigned own = number + (interface[10] - 'a');
        settings::set(interface, "127." + std::to_string(own >> 16 & 255) + "." +
                                     std::to_string(own >> 8 & 255) + "." +
                                     std::to_string(own & 255));
    }
}

} // namespace

int main(int count, char** arguments) {
    // Into a pipe, output would be held back in a large buffer and be lost when the process is
    // killed. Line by line, the test sees each report at once.
    std::setvbuf(stdout, nullptr, _IOLBF, 0);
    if (count != 3)
        return EXIT_FAILURE;
    const std::string directory = arguments[1];
    const bool simulated = arguments[2] == std::string("simulated");
    std::string error = settings::load();
    settings::set("state", directory);
    std::unique_ptr<backplane::Rack> rack = backplane::Rack::open(directory + "/rack", error);
    require(error.empty(), error.c_str());
    // The rack lies in the directory and outlives the process, so it is filled at the first start
    // only. The two types match what setUp() writes to IO_TYPE_R0.
    if (rack->plugged(0, 0) == backplane::ModuleType::None) {
        rack->plug(0, 0, backplane::ModuleType::AI8);
        rack->plug(0, 1, backplane::ModuleType::AO4);
    }
    if (simulated) {
        bsp::setTimeMode(bsp::TimeMode::Jumping);
        chooseAddresses();
    }
    // Comes before applicationStart(), so that the application finds the blocks of its last life.
    const bsp::KeptMemoryResult memory = bsp::attachKeptMemory(directory.c_str());
    require(memory.ok, memory.error);

    // Makes the main thread one of the processor's threads, with priority 16, before it sleeps and
    // calls into the blocks.
    processor::Visitor host("Host", 16);
    platformStart(false);
    applicationStart();
    RTOS_Sleep(10'000); // a host comes later, too
    // A position outside the slots means that there is no HC block yet. After a restart the
    // position is valid, and the loop must go on without setUp().
    if (ucHC_position >= BLOCK_SLOTS)
        setUp();
    if (simulated)
        simulate(*rack);
    // Returning would end the module, so it runs on until it is killed.
    RTOS_Sleep(RTOS_FOREVER);
}
