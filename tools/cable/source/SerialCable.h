// The serial cable between two modules on one machine: two pseudo-terminals, and the bytes carried
// from one to the other at the speed of the line.
#pragma once

#include <array>
#include <chrono>
#include <filesystem>

class SerialCable {
public:
    /// The cable is cut while its directory holds this file.
    static constexpr char CUT[] = "cut";
    static constexpr const char* ENDS[] = {"1", "2"};

    /// Makes the two ends in the directory. `factor` is that of the modules' time.
    SerialCable(const std::filesystem::path& directory, double factor);
    ~SerialCable();
    SerialCable(const SerialCable&) = delete;
    SerialCable& operator=(const SerialCable&) = delete;

    /// Carries what waits, or waits a moment for it.
    void carry();

private:
    using Clock = std::chrono::steady_clock;

    struct End {
        int master = -1;
        Clock::time_point freeAt; ///< when the line has carried what this end has sent
    };

    void pass(End& from, const End& to);

    std::filesystem::path _directory;
    Clock::duration _byteTime;
    int _lock;
    std::array<End, 2> _ends;
};
