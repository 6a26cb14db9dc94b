// The module for eight temperature sensors. It measures by the configuration that the controller
// gives it, four channels at a time, and speaks in commands and answers through its window.
#pragma once

#include <backplane/Rack.h>

#include <array>
#include <cstdint>

namespace backplane {

struct TemperatureModule {
    /// What a pair of terminals carries: a temperature, or a resistance or voltage as such.
    struct Sensor {
        double value;
        Unit unit;
        bool broken;
    };
    std::array<Sensor, 8> sensors;
    bool wrongCheckByte;
    bool alteredReadBack;

    /// As it comes out of its box.
    void powerOn();
    std::uint8_t read(std::uint8_t offset);
    void write(std::uint8_t offset, std::uint8_t value);

private:
    struct Half {
        std::array<std::uint8_t, 52> configuration; ///< of four channels
        bool configured;
        bool lossReported;
    };

    void reportLoss();
    void execute();
    void measure();
    void configure(Half& half);
    void readBack(const Half& half);

    std::array<std::uint8_t, 64> _window;
    std::array<Half, 2> _halves;
};

} // namespace backplane
