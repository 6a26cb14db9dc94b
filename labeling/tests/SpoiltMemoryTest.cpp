// A module with one spoilt byte in its battery-backed memory: it runs, or it starts cold. STARTS
// and SEED in the environment say how many bytes, and which (docs/endurance.md).

#include "WholeModule.h"
#include <Platform/NvRam.h>
#include <bsp/Disk.h>
#include <bsp/Reset.h>

#include <csignal>
#include <fstream>
#include <random>
#include <sys/wait.h>
#include <vector>

namespace {

constexpr char PLANT[] = R"(device SPOILT 7
macrocycle 200
block RACK HC
  IO_TYPE_R0 = 8AI 4AO 16DI 16DO
  IO_TYPE_R1 = 8Temp 8HartIn 16Pul none
  MODE_BLK.TARGET = Auto
block LT AI at 0
  XD_SCALE = 20 4 1211 2
  L_TYPE = 2
  CHANNEL = 1
  MODE_BLK.TARGET = Auto
block LIC PID at 20
  MODE_BLK.TARGET = Auto
block LV AO at 40
  XD_SCALE = 20 4 1211 2
  CHANNEL = 100
  MODE_BLK.TARGET = Cas+Auto
block OVEN TEMP
  CHANNEL = 1009
  MODE_BLK.TARGET = Auto
block PT TBH
  RRSGP = 1119
  MODE_BLK.TARGET = Auto
block FT PUL at 50
  CHANNEL = 1200
  MODE_BLK.TARGET = Auto
block LOGIC 1131 at 60
  MODE_BLK.TARGET = Auto
block MODBUS MBCF at 70
link LT.OUT LIC.IN
link LIC.OUT LV.CAS_IN
link LV.BKCAL_OUT LIC.BKCAL_IN
link LOGIC.FFB_AO_1 LIC.CAS_IN
publish LT.OUT
)";
constexpr char PROGRAM[] = R"(inputs 20 21
outputs 30 31
block AO FS0 B0
modbus holding 0 LS0
LS0 = 3600000
LDC 201
STM 0
STC 310
_TONr 0,1,0,0
_END
)";

constexpr std::size_t BEGINNING = 4096; ///< of the memory in its file

constexpr const char* SECTIONS[] = {".nvram_signature", ".traceback", ".ColdZ",     ".nvolred",
                                    ".HeapX",           ".mirrored",  ".nvol_1131", ".NVGStatVars"};

int number(const char* name, int usually) {
    const char* given = std::getenv(name);
    return given ? std::atoi(given) : usually;
}

class SpoiltMemory : public WholeModule {
protected:
    /// Runs this case in a process of its own, on a directory. Answers how it ended.
    static int life(const std::string& directory, const std::string& output) {
        const std::string command = "cd /tmp; LIFE=" + directory + " " + PROGRAM_FILE +
                                    " --gtest_filter=SpoiltMemory.* >" + output + " 2>&1";
        const processor::Away away(processor::Away::On::Io);
        const int status = std::system(command.c_str());
        return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
    }

    /// The module's life, which ends the process.
    [[noreturn]] static void live(const std::string& directory) {
        bsp::softAssertionListener = nullptr;
        std::filesystem::remove_all(settings::state.value());
        settings::set("state", directory);
        setenv("QKRM_STATE", directory.c_str(), 1); // for the tools
        const bool isNew = !std::filesystem::exists(directory + "/nvram");
        const bsp::KeptMemoryResult memory = bsp::attachKeptMemory(directory.c_str());
        if (!memory.ok)
            bsp::endForMistake("%s", memory.error);
        shell("qkrm-rack furnish");
        bsp::setStarting(true);
        platformStart(false);
        applicationStart();
        while (bsp::isStarting())
            RTOS_Sleep(10);
        if (isNew) {
            shell("qkrm-rack plug 1.0 8Temp; qkrm-rack plug 1.1 8HartIn; qkrm-rack plug 1.2 16Pul");
            shell("cat >" + directory + "/program <<'END'\n" + PROGRAM + "END\n");
            shell("qkrm-ladder download " + directory + "/program && qkrm-ladder run");
            shell("cat >" + directory + "/plant <<'END'\n" + PLANT + "END\n");
            shell("qkrm-blocks download " + directory + "/plant");
        }
        RTOS_Sleep(30'000);
        std::fflush(stdout);
        if (HasFailure())
            std::_Exit(EXIT_FAILURE);
        bsp::handleHostSignals(nullptr);
        bsp::startWritingToDisk();
        const processor::Away away(processor::Away::On::Io);
        std::raise(SIGTERM); // its files are then all that it needs
        std::abort();
    }

    static inline const std::string PROGRAM_FILE = std::filesystem::read_symlink("/proc/self/exe");
};

TEST_F(SpoiltMemory, LetsTheModuleRunOrStartCold) {
    if (const char* directory = std::getenv("LIFE"))
        live(directory);

    const std::string state = settings::state.value();
    const std::string healthy = state + "/healthy", spoilt = state + "/spoilt";
    std::filesystem::create_directory(healthy);
    const std::string output = state + "/output";
    const auto said = [&] {
        std::ifstream file(output);
        return std::string(std::istreambuf_iterator<char>(file), {});
    };
    ASSERT_EQ(life(healthy, output), EXIT_SUCCESS) << said();

    const int seed = number("SEED", static_cast<int>(std::random_device{}() % 100'000));
    for (int round = 0; round < number("STARTS", 5); ++round) {
        SCOPED_TRACE("SEED=" + std::to_string(seed + round));
        std::minstd_rand random(seed + round);
        std::filesystem::remove_all(spoilt);
        std::filesystem::copy(healthy, spoilt,
                              std::filesystem::copy_options::recursive |
                                  std::filesystem::copy_options::copy_symlinks);
        std::fstream file(spoilt + "/nvram", std::ios::in | std::ios::out | std::ios::binary);
        std::vector<char> memory(std::istreambuf_iterator<char>(file), {});
        const auto section = bsp::keptSection(SECTIONS[random() % std::size(SECTIONS)]);
        const auto begin = BEGINNING + (section.data() - bsp::keptMemory().data());
        std::size_t place;
        do // most of it is empty or filled with one byte
            place = begin + random() % section.size();
        while (memory[place] == memory[place - 1] && random() % 200 != 0);
        const char byte = static_cast<char>(random());
        file.seekp(static_cast<std::streamoff>(place));
        file.put(byte);
        file.close();
        const int result = life(spoilt, output);
        std::printf("SEED=%d: byte %zu, %d to %d: ended with %d%s\n", seed + round,
                    place - BEGINNING, memory[place], byte, result,
                    said().find("cold start") != std::string::npos ? ", cold" : "");
        std::fflush(stdout);
        EXPECT_EQ(result, EXIT_SUCCESS) << said();
    }
}

} // namespace
