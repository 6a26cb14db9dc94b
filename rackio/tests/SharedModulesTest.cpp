// A model of the rack in which ladder and blocks share a module of every type. At random one of
// them freezes, stops, goes on, starts again or downloads, blocks take points of the ladder and
// give them back, the ladder drops coils, hosts set outputs of a stopped ladder, or the module
// takes over; after each scan the wires, and what each client reads, must be as the model says.
// STEPS and SEED in the environment say how many such changes and which (docs/endurance.md).

#include "RackTest.h"

#include <Platform/Rtos.h>
#include <rackio/HartImage.h>
#include <rackio/Readings.h>

#include <algorithm>
#include <cstdlib>
#include <functional>
#include <random>
#include <string>
#include <utility>

using backplane::ModuleType;
using backplane::Unit;

namespace {

/// Every terminal is on or off: an analog one carries 20 or 4 mA, a temperature is 100 or 0 °C.
struct Output {
    // Decimal digits for rack, slot, group and point: 1018 is rack 1, slot 0, group 1, point 8.
    // IOChannel takes the number apart again.
    unsigned channel;
    bool isLadders; ///< when no block has it
    // Changes with movePoint(), while isLadders stays as share() set it; that is how a point lent
    // to a block can come back.
    IOClient owner;
    // Writes into the image of the given client and nothing else. The expectation in wanted has to
    // be kept in step by the caller.
    std::function<void(IOClient, bool)> want;
    bool isSlow; ///< written in every third scan only
    bool save;   ///< its save value, while it has a coil
    bool hasCoil = true;
    bool wanted = false;
    bool shown = false; ///< on the wire after the last change
    bool moves = false; ///< to another owner, with one of the next scans

    // Without a coil the output falls back to off, whatever its save value is.
    bool saved() const { return save && hasCoil; }
};

struct Input {
    // The terminal in the rack; read must look at the same point in the image of either client.
    unsigned channel;
    std::function<bool(IOClient)> read;
    bool signal = false;
    bool shownToLadder = false;
};

struct SharedModulesTest : RackTest {
    // Until the last of these scans, slow and moving outputs may lag behind; checkWires() is
    // strict about them at the end.
    static constexpr int SCANS = 12; ///< until each module has been exchanged

    SharedModulesTest() {
        start();
        // 200 ms in units of 1/32 ms. tellScanTypes() chooses scan times just beside it.
        clients.macrocycle = 200 * 32;
        useDiscreteOutputs();
        useAnalogOutputs();
        useInputs();
        usePulses();
    }

    // --- the modules -----------------------------------------------------------------------------

    void use(std::uint8_t number, std::uint8_t slot, ModuleType module, std::uint8_t type,
             LadderRef record) {
        ASSERT_EQ(rack->plug(number, slot, module), "");
        ASSERT_EQ(IOSSetModule(number, slot, type, IO_LADDER, record), iIOSDone);
        ASSERT_EQ(declareForBlocks(number, slot, type), iIOSDone);
        // Captures by value, because downloadLadder() repeats the declaration long after these
        // arguments are gone.
        modulesOfLadder.push_back([=] { IOSSetModule(number, slot, type, IO_LADDER, record); });
    }

    /// The first points of the group are the ladder's, the others the blocks'.
    void share(unsigned group, unsigned points, unsigned ofLadder,
               std::function<void(IOClient, unsigned, bool)> want, bool slow = false,
               unsigned distance = 1) {
        // Gives the common rack and slot. The group is worked out again for each point, since with
        // a distance of 10 every point lies in a group of its own: 1008, 1018, 1028.
        const IOChannel at(static_cast<std::uint16_t>(group));
        for (unsigned point = 0; point < points; ++point) {
            const IOClient owner = point < ofLadder ? IO_LADDER : IO_BLOCKS;
            const IOChannel own(static_cast<std::uint16_t>(group + point * distance));
            ASSERT_TRUE(IOSAddMIOPoint(at.rack, at.slot, own.group, own.point, owner));
            const bool isDiscrete = rack->unitOf(group) == Unit::Bit;
            // The save values must match the 0x55 that useDiscreteOutputs() stores, which has bits
            // 0, 2, 4 and 6 set. Analog outputs get false. The inner lambda copies want and point,
            // as both end with this call or this turn of the loop.
            outputs.push_back({group + point * distance, owner == IO_LADDER, owner,
                               [=](IOClient client, bool on) { want(client, point, on); }, slow,
                               isDiscrete && point % 2 == 0});
        }
    }

    void useDiscreteOutputs() {
        struct Row {
            ModuleType module;
            IOType type;
            std::vector<unsigned> groups, points, ofLadder;
        };
        std::uint8_t slot = 0;
        for (const Row& row : {Row{ModuleType::DO8, IO_8DO, {0}, {8}, {4}},
                               Row{ModuleType::DO16, IO_16DO, {0, 1}, {8, 8}, {4, 8}},
                               Row{ModuleType::DI8DO4, IO_8DI4DO, {1}, {4}, {2}}}) {
            // Two records per slot, one for each group of eight: slot 1 uses sPoint[2] and
            // sPoint[3].
            SPoint* points = &nvol1131.sPoint[2 * slot];
            use(0, slot, row.module, row.type, points);
            for (std::size_t i = 0; i < row.groups.size(); ++i) {
                // The mixed module keeps its outputs inside a larger image; the other types have
                // one ImageDO per group, one behind the other.
                ImageDO* image = row.type == IO_8DI4DO ? &this->image<Image8DI4DO>(0, slot).outputs
                                                       : &this->image<ImageDO>(0, slot) + i;
                SPoint* ladder = points + row.groups[i];
                ladder->configured = FLAG_ON;
                nvol1131.ucSaveMode[2 * slot + row.groups[i]] = 0x55; // those with an even number
                share(slot * 100 + row.groups[i] * 10, row.points[i], row.ofLadder[i],
                      [=](IOClient client, unsigned point, bool on) {
                          std::uint8_t& bits = client == IO_LADDER ? ladder->bits : image->outputs;
                          // Changes one bit and keeps its neighbours: 0b0101 with point 1 on
                          // becomes 0b0111. The clients share a group, so each image also holds
                          // bits for points of the other.
                          bits = static_cast<std::uint8_t>((bits & ~(1 << point)) | on << point);
                      });
            }
            ++slot;
        }
    }

    void useAnalogOutputs() {
        SAnalogOut& ladder = nvol1131.sAnalogOut[0];
        use(0, 3, ModuleType::AO4, IO_4AO, &ladder);
        auto& blocks = image<Image4AO>(0, 3);
        // The captured references name the record in nvol1131 and the module's image, not locals,
        // so the function stays valid after this method returns.
        share(300, 4, 2, [&](IOClient client, unsigned point, bool on) {
            (client == IO_LADDER ? ladder.value : blocks.outputs.data())[point] = on ? 4095 : 2457;
        });
        SAnalogHart& hart = nvol1131.sAnalogHart[0];
        use(1, 0, ModuleType::HART_OUT8, IO_8HARTOUT, &hart);
        auto& hartOfBlocks = image<ImageHart>(1, 0);
        const auto want = [&](IOClient client, unsigned loop, bool on) {
            (client == IO_LADDER ? hart.channel[loop].value[HART_CURRENT]
                                 : hartOfBlocks.loops[loop].variables[HART_CURRENT].value) =
                on ? 20.0f : 4.0f;
        };
        // Eight loops at channels 1008 to 1078, the first four for the ladder. They are slow, so
        // checkWires() accepts the old value until the last scan.
        share(1008, 8, 4, want, true, 10);
    }

    void useInputs() {
        SPoint* points = &nvol1131.sPoint[10];
        for (SPoint* group : {points, points + 1})
            group->configured = group->input = FLAG_ON;
        use(1, 1, ModuleType::DI16, IO_16DI, points);
        auto& discrete = image<ImageDI>(1, 1);
        // The local pointer points is copied, the image is taken by reference. Shifting by 3 picks
        // the bit of channel 1103 for both clients.
        inputs.push_back({1103, [=, &discrete](IOClient client) -> bool {
                              return (client == IO_LADDER ? points->bits : discrete.inputs) >> 3 &
                                     1;
                          }});

        SAnalogIn& analog = nvol1131.sAnalogIn[0];
        analog.bIsThere = 1;
        use(1, 2, ModuleType::AI8, IO_8AI, &analog);
        auto& analogOfBlocks = image<Image8AI>(1, 2);
        inputs.push_back({1205, [&](IOClient client) {
                              return (client == IO_LADDER
                                          ? analog.value
                                          : analogOfBlocks.raw.data())[5] < 23000; // 12 mA
                          }});

        STemperatureIn& temperature = nvol1131.sTemperatureIn[0];
        std::ranges::copy(ksData8Temp.channel, temperature.channel);
        use(1, 3, ModuleType::TEMP8, IO_8TEMP, &temperature);
        auto& temperatureOfBlocks = image<ImageTemp>(1, 3);
        temperatureOfBlocks.configuring = 0; // a TEMP block is in service
        // 50 lies midway between the 0 and 100 °C that changeSignals() applies, so small
        // conversion errors do not matter.
        inputs.push_back({1302, [&](IOClient client) {
                              return (client == IO_LADDER ? temperature.value
                                                          : temperatureOfBlocks.value)[2] > 50;
                          }});

        SAnalogHart& hart = nvol1131.sAnalogHart[1];
        use(2, 0, ModuleType::HART_IN8, IO_8HARTIN, &hart);
        auto& hartOfBlocks = image<ImageHart>(2, 0);
        // Group 4 in the channel number is loop 4 in both images. 12 mA is midway between the two
        // signals.
        inputs.push_back({2048, [&](IOClient client) {
                              const float current =
                                  client == IO_LADDER
                                      ? hart.channel[4].value[HART_CURRENT]
                                      : hartOfBlocks.loops[4].variables[HART_CURRENT].value;
                              return current > 12;
                          }});
    }

    void usePulses() {
        SDataPulse& module = nvol1131.sDataPulse[0];
        use(2, 1, ModuleType::PUL16, IO_16PUL, &module);
        // Both clients count the same terminal, 2111 in the rack: channel 9 of the ladder is
        // channel 1 of the second group of eight in the blocks' image, as 8 + 1 = 9.
        pulsesOfLadder = &module.channel[9];
        ImagePul& group = (&image<ImagePul>(2, 1))[1];
        group.inUse = 1 << 1;
        pulsesOfBlocks = &group.channels[1];
    }

    // --- the clients -----------------------------------------------------------------------------

    bool chance(int of = 2) { return random() % static_cast<unsigned>(of) == 0; }

    bool rests(IOClient client) const {
        // A client rests when its outputs must stay as they are on the wire. A stopped ladder does
        // not: its outputs go to their save values, and hosts may set them.
        return client == IO_BLOCKS ? blocksStopped : freezesOutputs && !ladderStopped;
    }

    void tellScanTypes() {
        // Stopping wins over freezing, and freezing over safe mode. The flags are independent, so
        // several can be on at once, and rests() has to follow the same order.
        clients.ladderInScan = ladderStopped ? LadStop : freezesInputs ? LadFreeze : InScan;
        clients.ladderOutScan = ladderStopped    ? LadStop
                                : freezesOutputs ? LadFreeze
                                : safeMode       ? LadSafeMode
                                                 : OutScanMirror;
        ucBlkInScanType = blocksStopped ? BlockStop : InScan;
        ucBlkOutScanType = blocksStopped ? BlockStop : OutScanMirror;
        // Against the macrocycle of 200, a scan time of 199 makes the ladder the owner and 201 the
        // blocks, as long as both run.
        clients.ladderScanTime = chance() ? 201 : 199; // either of them drives the scan
    }

    /// The program computes on while it is frozen, and not while it is stopped.
    void want(Output& output, IOClient client, bool on) {
        // To reach the image of a stopped ladder, as saving and hosts do, output.want is called
        // directly.
        if (client == IO_BLOCKS || !ladderStopped)
            output.want(client, on);
    }

    void saveOutput(Output& output) {
        // The ladder's image gets the save value even while a block owns the output; the expected
        // wire changes only if the ladder owns it.
        output.want(IO_LADDER, output.saved());
        if (output.owner == IO_LADDER)
            output.wanted = output.saved();
    }

    void stopOrRun() {
        ladderStopped = !ladderStopped;
        // Values are saved only on the way into the stop. On the way out compute() chooses new
        // ones before the next scan.
        for (Output& output : outputs)
            if (ladderStopped)
                saveOutput(output);
    }

    /// The other client wants the opposite, but while the output passes from one to the other. Of a
    /// stopped ladder hosts set some.
    void compute() {
        for (Output& output : outputs) {
            // Stopped blocks compute nothing, so the last expectation and both images stay.
            if (output.owner == IO_BLOCKS && blocksStopped)
                continue;
            // In safe mode the ladder's outputs are expected at their save values, not at random
            // ones.
            if (output.owner == IO_BLOCKS || !ladderStopped)
                output.wanted = output.owner == IO_LADDER && safeMode ? output.saved() : chance();
            else if (isDiscrete(output) && !output.moves && chance(4))
                output.want(IO_LADDER, output.wanted = chance());
            // The last argument for the other client is !wanted in normal operation and wanted
            // during a move. With wanted on and moves false it is off, so a wire that follows the
            // wrong client shows; with moves true both images agree.
            want(output, output.owner, output.wanted);
            want(output, output.owner == IO_LADDER ? IO_BLOCKS : IO_LADDER,
                 output.wanted == output.moves);
        }
    }

    void changeSignals() {
        for (Input& input : inputs) {
            input.signal = chance();
            const Unit unit = *rack->unitOf(input.channel);
            // Multiplying by the bool gives the two levels: 4 + 16 * 0 = 4 mA and 4 + 16 * 1 = 20
            // mA.
            const double value = unit == Unit::Bit       ? input.signal
                                 : unit == Unit::Celsius ? 100 * input.signal
                                                         : 4 + 16 * input.signal;
            ASSERT_EQ(rack->set(input.channel, value, unit), "");
        }
        const unsigned pulses = random() % 300;
        rack->set(2111, pulses, Unit::Pulses);
        // The same pulses are booked three times: as still in the module, and as owed to each
        // client until that client takes them.
        inModule += pulses;
        owedToLadder += pulses;
        owedToBlocks += pulses;
    }

    /// The image of the blocks is kept. The ladder engine switches all outputs off, and its own
    /// begin with their save values; while it is frozen they stay as the modules have them.
    void startAgain() {
        IMBInit();
        IMBTryAcquireBus();
        IOSForgetModules();
        // With 250 pulses still in the module, the blocks are owed 250 after a first restart and 0
        // after a second one right behind it. What the ladder is owed stays, as its record
        // outlives the restart.
        owedToBlocks = std::exchange(inModule, 0); // the partner has taken the others
        IOSInitPointerMioAreas(StartKind::Warm);
        // Slots 0 to 2 hold the discrete output modules. A frozen ladder skips the loop
        // altogether.
        for (std::uint8_t slot = 0; slot < 3 && !rests(IO_LADDER); ++slot)
            for (const std::uint8_t group : {0, 1})
                IMBPutByte(0, 0, slot, group);
        // Analog outputs are left out: their values in the ladder's image survive the restart.
        for (Output& output : outputs)
            if (isDiscrete(output))
                saveOutput(output);
        // Set even if the blocks are stopped; tellScanTypes() puts the proper types back before
        // the next scan.
        ucBlkInScanType = InScan;
        ucBlkOutScanType = OutScanPowerUp;
        IOSPowerUpBlocks();
        releaseOutputs();
    }

    /// The images are old where a client runs. The blocks do again at the end of their macrocycle.
    void takeOver() {
        // These values are deliberately not entered in wanted. compute() replaces them below, so a
        // wire that still takes one fails wherever it differs from the model.
        for (Output& output : outputs)
            if (output.owner == IO_LADDER || !blocksStopped)
                want(output, output.owner, chance());
        IOSForgetModules();
        // Unlike after a restart, inModule keeps its number here.
        owedToBlocks = inModule; // the partner has taken the others
        IOSHoldOutputsOfBlocks();
        // From here checkWires() expects the blocks' outputs, and those without a coil, at the
        // level last shown.
        areBlocksHeld = true;
        tellScanTypes();
        compute();
        // No block executes in this loop, so the hold must last through every scan of it. The
        // ladder's outputs follow their new values meanwhile.
        for (int scan = 1; scan <= SCANS; ++scan) {
            IOSMIOScanIn();
            IOSLadderWaits();
            IOSMIOScanOut();
            checkWires(scan == SCANS);
        }
    }

    // --- downloads, each perhaps with restarts in the middle -------------------------------------

    void perhapsStartAgain() {
        if (chance(4))
            startAgain();
    }

    /// A block is bound to an output of the ladder, or leaves it again.
    void movePoint(bool download) {
        Output* output;
        // Draws again until the output is one the ladder declared. With both clients stopped,
        // analog outputs are passed over too.
        do
            output = &outputs[random() % outputs.size()];
        while (!output->isLadders || (ladderStopped && blocksStopped && !isDiscrete(*output)));
        // Both images start from the level on the wire, so the handover itself gives no reason for
        // a jump. A stopped ladder ignores this write.
        for (const IOClient client : {IO_LADDER, IO_BLOCKS}) // one that rests begins with that
            want(*output, client, output->shown);
        if (download)
            IOSIniDownload(IO_BLOCKS);
        perhapsStartAgain();
        const IOChannel at(static_cast<std::uint16_t>(output->channel));
        // Only the blocks' claim is added or deleted. The ladder's declaration stays, and the
        // point falls back to it.
        if (output->owner == IO_LADDER)
            IOSAddMIOPoint(at.rack, at.slot, at.group, at.point, IO_BLOCKS);
        else
            IOSDelMIOPoint(at.rack, at.slot, at.group, at.point, IO_BLOCKS);
        perhapsStartAgain();
        IOSEndDownload(IO_BLOCKS);
        perhapsStartAgain();
        // The model changes owner only after the last possible restart, because startAgain()
        // decides by the old owner whose expectation to save.
        output->owner = output->owner == IO_LADDER ? IO_BLOCKS : IO_LADDER;
        output->moves = true;
        // compute() chooses no value for a moving output of a stopped ladder, so the expectation
        // is settled here: the save value, or the present level if it is analog.
        if (output->owner == IO_LADDER && ladderStopped)
            output->wanted = isDiscrete(*output) ? output->saved() : output->shown;
    }

    /// After a restart the ladder begins again.
    void downloadLadder() {
        // Runs at most twice. If interrupted, the first pass ends in a restart and whole stays
        // false; the loop then clears interrupted, and the second pass completes.
        for (bool interrupted = chance(4), whole = false; !whole; interrupted = false) {
            IOSIniDownload(IO_LADDER);
            for (const auto& declare : modulesOfLadder)
                declare();
            if (interrupted)
                startAgain();
            whole = !interrupted;
        }
        for (Output& output : outputs) {
            const IOChannel at(static_cast<std::uint16_t>(output.channel));
            // Analog outputs always keep their coil, a discrete one loses it in about one of four
            // downloads. A coil gained or lost counts as a move, so the wire gets time to follow.
            const bool had = std::exchange(output.hasCoil, !isDiscrete(output) || !chance(4));
            output.moves = output.moves || had != output.hasCoil;
            // A coil is dropped by leaving its point out of the new declaration.
            if (output.isLadders && output.hasCoil)
                IOSAddMIOPoint(at.rack, at.slot, at.group, at.point, IO_LADDER);
        }
        IOSEndDownload(IO_LADDER);
        perhapsStartAgain();
    }

    // --- the model -------------------------------------------------------------------------------

    bool isDiscrete(const Output& output) const {
        return rack->unitOf(output.channel) == Unit::Bit;
    }
    bool wire(const Output& output) const {
        // 12 mA is midway between off and on.
        return isDiscrete(output) ? rack->get(output.channel, Unit::Bit) == 1
                                  : rack->get(output.channel, Unit::Milliampere) > 12;
    }

    void checkWires(bool last) {
        for (Output& output : outputs) {
            // Such an output must be off while the ladder runs, but a stopped ladder keeps the
            // save or host value in wanted.
            const bool isNobodys = output.owner == IO_LADDER && !output.hasCoil;
            const bool rest =
                rests(output.owner) || (areBlocksHeld && (output.owner == IO_BLOCKS || isNobodys));
            const bool is = wire(output), wanted = output.wanted && (!isNobodys || ladderStopped);
            const bool oneRests = rests(IO_LADDER) || rests(IO_BLOCKS) || areBlocksHeld;
            // A slow output may still show its old level before the last scan. A moving one may
            // show either level until then, and even in the last scan if a client rests or the
            // blocks are held.
            const bool may = (output.isSlow && !last && is == output.shown) ||
                             (output.moves && (!last || oneRests));
            EXPECT_TRUE(may || is == (rest ? output.shown : wanted))
                << "output " << output.channel << " of client " << int{output.owner}
                << (rest ? " moves" : " does not follow");
            if (last) {
                // What is on the wire now becomes the level that a resting owner must keep,
                // including a level tolerated just above.
                output.shown = is;
                output.moves = false;
            }
        }
    }

    void checkInputs(bool last) {
        for (Input& input : inputs) {
            const bool shown = input.read(IO_LADDER);
            // Frozen inputs are compared in every scan, since one passing change would be an
            // error. Running ones need to be right only in the last scan, and those of a stopped
            // ladder are not checked.
            if (freezesInputs && !ladderStopped) {
                EXPECT_EQ(shown, input.shownToLadder) << "input " << input.channel << " moves";
            } else if (last && !ladderStopped) {
                EXPECT_EQ(shown, input.signal) << "the ladder's input " << input.channel;
            }
            // Also recorded while the ladder is stopped, so that a later start with frozen inputs
            // has a value to compare with.
            if (last)
                input.shownToLadder = shown;
            if (last && !blocksStopped) {
                EXPECT_EQ(input.read(IO_BLOCKS), input.signal) << "the blocks' " << input.channel;
            }
        }
    }

    /// Those that take part find every pulse since they did so last.
    void takePulses() {
        // One client that takes part is enough to empty the module; what the other is owed stays
        // in its own counter.
        if (!blocksStopped || (!ladderStopped && !freezesInputs))
            inModule = 0;
        if (!ladderStopped && !freezesInputs) {
            // A client that was frozen for 100 pulses and then sees 50 more must find 150.
            // Clearing the counters plays the program that has used them.
            EXPECT_EQ(pulsesOfLadder->count + pulsesOfLadder->untimed, owedToLadder);
            pulsesOfLadder->count = pulsesOfLadder->untimed = 0;
            owedToLadder = 0;
        }
        if (!blocksStopped) {
            EXPECT_EQ(pulsesOfBlocks->counted() + pulsesOfBlocks->untimed, owedToBlocks);
            *pulsesOfBlocks = {};
            owedToBlocks = 0;
        }
    }

    void runOn() {
        // compute() and the checks read the same flags, so nothing may change these between here
        // and the end of the scans.
        tellScanTypes();
        compute();
        changeSignals();
        for (int scan = 1; scan <= SCANS; ++scan) {
            // As long as the macrocycle, and followed by a block execution before the scan, so the
            // blocks do not lose the scan for having been silent.
            RTOS_Sleep(200);
            IOSHcBlockSeesConfiguration();
            IOSHcBlockExecutes();
            // The owner of a moving output repeats its value in each scan, as the handover may
            // come with any of them. checkWires() ends this by clearing moves.
            for (Output& output : outputs)
                if (output.moves && (output.owner == IO_LADDER || !blocksStopped))
                    want(output, output.owner, output.wanted);
            // The hold outlasts takeOver() by one scan and is over from the second.
            areBlocksHeld = areBlocksHeld && scan == 1;
            IOSMIOScanIn();
            IOSLadderWaits();
            IOSMIOScanOut();
            releaseOutputs();
            checkWires(scan == SCANS);
            checkInputs(scan == SCANS);
        }
        takePulses();
    }

    bool freezesInputs = false, freezesOutputs = false, safeMode = false;
    bool ladderStopped = false, blocksStopped = false, areBlocksHeld = false;
    std::vector<Output> outputs;
    std::vector<Input> inputs;
    std::vector<std::function<void()>> modulesOfLadder; ///< declare them
    SPulseChannel* pulsesOfLadder;
    ImagePulse* pulsesOfBlocks;
    // inModule counts what neither client has fetched from the module yet; the other two count
    // what each client still has to find.
    unsigned inModule = 0, owedToLadder = 0, owedToBlocks = 0;
    std::minstd_rand random;
};

unsigned setting(const char* name, unsigned usual) {
    const char* given = std::getenv(name);
    // Text that is not a number becomes 0, so such a STEPS leaves just the first runOn().
    return given ? static_cast<unsigned>(std::atoi(given)) : usual;
}

TEST_F(SharedModulesTest, AreAsTheModelSays) {
    const struct {
        const char* what;
        std::function<void()> happen;
    } steps[] = {
        {"signals change", [] {}},
        {"the inputs freeze or thaw", [&] { freezesInputs = !freezesInputs; }},
        {"the outputs freeze or thaw", [&] { freezesOutputs = !freezesOutputs; }},
        {"safe mode begins or ends", [&] { safeMode = !safeMode; }},
        {"the program stops or runs", [&] { stopOrRun(); }},
        {"the blocks stop or run", [&] { blocksStopped = !blocksStopped; }},
        {"the module starts again", [&] { startAgain(); }},
        {"the module takes over", [&] { takeOver(); }},
        {"a point moves with a download", [&] { movePoint(true); }},
        {"a point moves", [&] { movePoint(false); }},
        {"the ladder downloads", [&] { downloadLadder(); }},
    };
    const unsigned seed = setting("SEED", std::random_device()());
    // Must come before the first runOn(), which already draws values; otherwise SEED would not
    // repeat the whole run.
    random.seed(seed);
    std::string history = "SEED=" + std::to_string(seed);
    // Establishes the first levels in shown, which later steps take as the state to keep.
    runOn();
    // Stops at the first failure, because from then on model and module disagree and later
    // messages would mislead.
    for (unsigned step = 0; step < setting("STEPS", 100) && !HasFailure(); ++step) {
        const auto& next = steps[random() % std::size(steps)];
        history += std::string("\n") + next.what;
        // Shows the last 600 characters of the steps taken. The seed stands at the start of
        // history and may be cut off, so it is added again at the end.
        SCOPED_TRACE(history.substr(history.size() > 600 ? history.size() - 600 : 0) +
                     "\nSEED=" + std::to_string(seed));
        next.happen();
        // Each change is followed by a full round of scans, so the next one starts from checked
        // levels.
        runOn();
    }
}

} // namespace
