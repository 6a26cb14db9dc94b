// What survives when the module is killed, with real processes over a real state directory.

#include <KilledModule.h>

using KeptMemory = KilledModuleTest;

TEST_F(KeptMemory, HeapSurvivesAKillAtAnyMoment) {
    // At each start the module checks every block that its last life left, so a kill between any
    // two steps of an allocation or a release has to leave a sound heap.
    killAgainAndAgain(KEPT_MODULE, "heap");
}

TEST_F(KeptMemory, PersistencyFileIsWrittenWhollyOrNotAtAll) {
    // The module fills each file with a single number, so a mixture of two files shows at its next
    // start.
    killAgainAndAgain(KEPT_MODULE, "file");
}

TEST_F(KeptMemory, OneDirectoryIsOneModule) {
    // This one must stay alive while the second starts, as it is what keeps the directory taken.
    Module first(KEPT_MODULE, directory, "heap");
    ASSERT_EQ(first.line(), "ready 1 1");
    Module second(KEPT_MODULE, directory, "heap");
    EXPECT_EQ(second.line(), "Another module runs on " + directory +
                                 ". Give this one a directory of its own with the setting "
                                 "\"state\".");
    first.killNow();
    // The second life, not the third: the module that was turned away has counted nothing.
    EXPECT_EQ(Module(KEPT_MODULE, directory, "heap").line(), "ready 2 2");
}

TEST_F(KeptMemory, ACopyDoesNotGoOnWithWhatADeletedOneHasLeft) {
    constexpr const char* FIRST_LIFE[][2] = {{"heap", "ready 1 1"},
                                             {"chips", "serial number 0, RAM 0, today"}};
    EXPECT_EQ(Module(KEPT_MODULE, directory, "chips").line(), "serial number 0, RAM 0, today");
    const std::string trial = directory + "/trial";
    std::filesystem::create_directory(trial);
    // Each task runs twice in the same place on fresh copies of the files. The first run changes
    // the state there, such as the serial number from 0 to 1, yet the second must report a first
    // life again.
    for (const auto& [task, line] : FIRST_LIFE)
        for (const char* copy : {"the first one", "one in its place on the disk"}) {
            for (const char* file : {"/nvram", "/eeprom", "/clock"})
                std::filesystem::copy_file(directory + file, trial + file,
                                           std::filesystem::copy_options::overwrite_existing);
            EXPECT_EQ(Module(KEPT_MODULE, trial, task).line(), line) << copy;
        }
    removeStateDirectory(trial);
}

TEST_F(KeptMemory, AnotherLayoutStartsCold) {
    EXPECT_EQ(Module(KEPT_MODULE, directory, "heap").line(), "ready 1 1");
    // A program with another layout starts from nothing and then counts its own lives. Going back
    // to the first program is a change of layout too, so it also begins at 1.
    EXPECT_EQ(Module(KEPT_MODULE_OTHER, directory, "heap").line(), "ready 1 1");
    EXPECT_EQ(Module(KEPT_MODULE_OTHER, directory, "heap").line(), "ready 2 2");
    EXPECT_EQ(Module(KEPT_MODULE, directory, "heap").line(), "ready 1 1");
}

TEST_F(KeptMemory, ChipsAreKeptWhateverTheLayout) {
    EXPECT_EQ(Module(KEPT_MODULE, directory, "chips").line(), "serial number 0, RAM 0, today");
    // The serial number, the RAM cell and the year 1999 are what the other program has just left
    // in the chips.
    EXPECT_EQ(Module(KEPT_MODULE_OTHER, directory, "chips").line(), "serial number 1, RAM 1, 1999");
}
