// The ladder's images as a way into the module: whatever a STANDBY has taken of them, it can act
// on.

#include "LadderPairTest.h"
#include "mirror/IoServerImage.h"
#include "mirror/Services.h"

#include <1131/Mirrored.h>
#include <1131/ModbusAccess.h>
#include <Fuzzer.h>
#include <blocks/FBAccess.h>

#include <map>
#include <set>

using namespace ladder;

namespace redund {
namespace {

// Overwrites parts of valid images, lets the STANDBY take them and then makes it work with the
// result. A project that uses every instruction and every kind of module is downloaded first; its
// images and tables are kept as the sound state. The fuzzer varies short patches cut from these
// images, and each patch is laid over a fresh copy of its image. After every eighth input the
// module takes over, the tables are checked with isSound, and the sound state is put back. In the
// end the sound images must be accepted again and the program must still run to its last
// instruction.
constexpr std::uint16_t DATA = 40; ///< of each kind that the project uses
constexpr std::uint16_t LAMP = 1000;

/// The images are long and nearly empty, so an input is this and the bytes that go there.
struct Patch {
    std::uint8_t service;
    be16 offset;
};

class SpoiltImagesTest : public LadderPairTest {
protected:
    SpoiltImagesTest() { blocks::FBFirstTime(); }

    /// Every instruction once, and at the end one that lights the lamp.
    static std::vector<le16> wholeVocabulary() {
        // LDFF 0 fills the first two words, which are reused below in front of each instruction.
        // The lamp comes last, so it lights only if the scan gets through all the others.
        const auto end = assemble("LDFF 0; STM " + std::to_string(LAMP) + "; _END").words;
        std::vector<le16> words;
        for (std::uint16_t opcode = OPCODE_END + 1; opcode < NUM_OF_OPCODES; ++opcode) {
            const OpCodeInfo& info = kasOpCodeInfo[opcode];
            // Opcodes without a step function or not marked as used are left out, as the program
            // has to be accepted.
            if (!info.step || info.eStatus != OpCodeStatus_Used)
                continue;
            words.insert(words.end(), end.begin(), end.begin() + 2); // enables it
            words.push_back(opcode);
            // An edge memory gets no word of its own. The other operands take the current length
            // modulo 40, which spreads them over the indexes in use.
            for (const Kind kind : info.operands)
                if (kind != Kind::EdgeMemory)
                    words.push_back(kind == Kind::Channel ? 100 : words.size() % DATA);
        }
        words.insert(words.end(), end.begin(), end.end());
        return words;
    }

    /// With a module of every kind, an entry in every table, and the modules' codes in LS.
    void downloadProject() {
        StagedDownload& staged = pLadder->staged;
        pLadder->DownloadConf({}, {}, std::vector<le16>{0}, std::vector<le16>{10, 11});
        std::uint8_t place = 2;
        staged.forEachModuleTable([&](auto&, auto& table, IOType) {
            auto& module = table[0];
            // The place is counted up after the rack was taken from it. Place 2 gives rack 0, slot
            // 2 and code 200; place 4 gives rack 1, slot 0 and code 1000.
            module.rack = place / 4, module.slot = place++ % 4;
            module.code = module.rack * 1000 + module.slot * 100;
            if constexpr (requires { module.present; })
                module.present = 1;
            else
                module.bIsThere = 1;
            // Place is already one further, so the first module starts at LS[0] and fills 0, 8,
            // 16, 24 and 32, and the next one starts at LS[1]. Blocks that look up a module by its
            // code find one at many indexes.
            for (std::size_t i = place - 3; i < DATA; i += 8)
                staged.LS.put(i, module.code.get());
        });
        static_cast<SModuleCounts&>(staged) = {1, 1, 1, 1, 2, 2, 3, 3, 1, 1, {}};
        staged.uiLongRangeS = staged.uiLongRangeD = staged.uiFloatRangeS = staged.uiFloatRangeD =
            staged.uiRangeBoolUser = staged.uiRangeBoolFunction = DATA;
        staged.ulNumLS = staged.ulNumFS = staged.ulPgxSize = DATA;
        staged.sNumIO.DI = staged.sNumIO.DO = staged.sNumIO.AO = staged.sNumIO.MAI = 1;
        staged.sIOLocator[0] = staged.sIOLocator[1] = {1, DATA_BOOL, 0};
        staged.sModBusDI[1].item = staged.sModBusDO[1].item = 100;
        for (const int half : {1, 2})
            staged.sModBusAI[half] = staged.sModBusAO[half] = {0, 1, DATA_LD, 0};
        staged.uiBoolRetentive[0] = 1;
        ASSERT_EQ(pLadder->DownloadProg({}, LAST_BLOCK, wholeVocabulary()), LADDER_DONE);
        ASSERT_EQ(pLadder->commitDownload({}, 0), LADDER_DONE);
        ASSERT_TRUE(pLadder->awaitActivation());
        RTOS_Sleep(1000);
    }

    static std::map<std::uint8_t, Image> images() {
        std::map<std::uint8_t, Image> all;
        for (std::uint8_t service = FIRST_1131_SERVICE; service <= RED_1131_DYNAMIC; ++service)
            if (service != RED_1131_PGX) // means nothing to the module
                all[service] = imageOf(service);
        // This image comes in pieces, which are joined so that it can be patched like the others.
        for (const Bytes piece : ioServerImage())
            std::ranges::copy(piece, std::back_inserter(all[RED_IO_SERVER]));
        return all;
    }

    /// The stretches of each image that differ from those before them.
    static std::vector<Image> patchesOf(const std::map<std::uint8_t, Image>& all) {
        constexpr std::size_t LENGTH = 16, MOST = 100;
        std::vector<Image> patches;
        for (const auto& [service, image] : all) {
            // One set for each image: a stretch seen before, such as a run of zeros, gives no
            // second patch. The limit of 100 counts different stretches, not the bytes passed.
            std::set<Image> seen;
            for (std::size_t at = 0; at < image.size() && seen.size() < MOST; at += LENGTH) {
                const Bytes piece = Bytes(image).subspan(at, std::min(LENGTH, image.size() - at));
                if (!seen.emplace(piece.begin(), piece.end()).second)
                    continue;
                ByteWriter(patches.emplace_back(sizeof(Patch) + piece.size()))
                    .put(Patch{service, static_cast<std::uint16_t>(at)})
                    .bytes(piece);
            }
        }
        return patches;
    }

    bool take(std::uint8_t service, const Image& image) {
        if (service == RED_IO_SERVER)
            return RedUpdateIO_S(image);
        // Counts instead of stopping at the first success, so that every segment is treated. The
        // result tells whether at least one of them reported the image as taken.
        return std::ranges::count_if(segmentsOf(image, service), treat1131Segment) != 0;
    }

    /// Takes over, scans, serves the tool and a master, and steps down again.
    static void act() {
        // The images came in as STANDBY, so their contents are put to use only from here on.
        RedGoToStateSyncActive();
        RTOS_Sleep(3 * SCAN);
        for (const std::uint8_t code :
             {COMMAND_PROJECT_IMAGE_READ, COMMAND_READ_LS, COMMAND_READ_FS,
              COMMAND_READ_FUNCTION_BOOLS, COMMAND_MODULE_ERRORS})
            pLadder->GeneralCommand({}, 0, 0, Image{code, DATA, 0, 0, 0});
        for (std::uint16_t address = 0; address < 8; ++address) {
            pLadder->Set_1131(address, WRITE_COIL,
                              pLadder->Get_1131(address, READ_DISCRETE_INPUTS));
            pLadder->Set_1131(address, WRITE_REGISTER,
                              pLadder->Get_1131(address, READ_INPUT_REGISTERS));
        }
        pLadder->DownloadParam({}, LAST_BLOCK, {}, {}); // takes all else from the tables in force
        pLadder->commitDownload({}, 0);
        RTOS_Sleep(3 * SCAN);
        // A download leaves the module synchronizing, so it is made the synchronous ACTIVE once
        // more before it steps down.
        RedGoToStateSyncActive();
        RedGoToStateSyncStandby();
    }
};

TEST_F(SpoiltImagesTest, HarmNothingThatSoundOnesWouldNotMend) {
    runAs(ACTIVE_RED);
    downloadProject();
    // Images and tables are both saved before the first act, which writes to the tables.
    const auto sound = images();
    const auto soundTables = std::make_unique<Nvol1131>(nvol1131);
    act();

    int round = 0;
    for (Fuzzer fuzzer(patchesOf(sound), 800); fuzzer.more();) {
        const Image input = fuzzer.next();
        ByteReader in(input);
        const auto patch = in.take<Patch>();
        if (const auto found = sound.find(patch.service); found != sound.end()) {
            Image image = found->second;
            // A patch that reaches past the end lengthens the image, so wrong lengths are tried as
            // well.
            image.resize(std::max(image.size(), patch.offset + in.left()));
            std::ranges::copy(in.rest(), image.begin() + patch.offset);
            // The answer does not matter here: an image may be refused or taken, as long as the
            // tables stay sound.
            take(patch.service, image);
        }
        // Eight inputs pile up in the tables before they are put to use, so spoilt images can also
        // act together.
        if (++round % 8 != 0)
            continue;
        RTOS_Sleep(SCAN);
        act();
        ASSERT_TRUE(isSound(nvol1131)) << "after round " << round;
        // No pass may see half of the tables replaced. The lock is held until
        // configurationReplaced has been called.
        const RtosLock noPass(pLadder->cycleLock);
        nvol1131 = *soundTables;
        configurationReplaced();
    }

    // The dynamic data are the exception because they wait for the end of a pass, so no segment of
    // theirs reports them as taken.
    for (const auto& [service, image] : sound)
        EXPECT_EQ(take(service, image), service != RED_1131_DYNAMIC) << int{service};
    // Switched off first, so that only a scan after this point can light it.
    nvol1131.B[LAMP] = BOOL_OFF;
    RedGoToStateSyncActive();
    RTOS_Sleep(5000);
    EXPECT_EQ(nvol1131.B[LAMP], BOOL_ON);
}

} // namespace
} // namespace redund
