// What each command does; the table in main.cpp tells its arguments. They answer why something
// cannot be done, or nothing.
#pragma once

#include <backplane/Rack.h>
#include <tools/CommandLine.h>

#include <string>
#include <string_view>

namespace racktool {

using tools::Arguments;

// Showing.cpp
std::string show(backplane::Rack& rack, Arguments arguments);
std::string watch(backplane::Rack& rack, Arguments arguments);
std::string get(backplane::Rack& rack, Arguments arguments);
std::string trace(backplane::Rack& rack, Arguments arguments);

// Changing.cpp
std::string rebuild(backplane::Rack& rack, Arguments arguments);
std::string plug(backplane::Rack& rack, Arguments arguments);
std::string furnish(backplane::Rack& rack, Arguments arguments);
std::string removeModule(backplane::Rack& rack, Arguments arguments);
std::string silence(backplane::Rack& rack, Arguments arguments);
std::string setSupply(backplane::Rack& rack, Arguments arguments);
std::string setReport(backplane::Rack& rack, Arguments arguments);
std::string set(backplane::Rack& rack, Arguments arguments);
std::string changeCard(backplane::Rack& rack, Arguments arguments);
std::string causeFault(backplane::Rack& rack, Arguments arguments);
std::string attach(backplane::Rack& rack, Arguments arguments);
std::string detach(backplane::Rack& rack, Arguments arguments);
std::string setVariable(backplane::Rack& rack, Arguments arguments);
std::string simulate(backplane::Rack& rack, Arguments arguments);

/// What a person may say of a simulated process.
struct ProcessSetting {
    std::string_view name;                        ///< with its sign
    const char* value;                            ///< what it stands for
    double backplane::FirstOrderLag::* parameter; ///< null: the value is a rack file
    const char* help;

    std::string form() const { return std::string(name) + value; }
};
inline constexpr ProcessSetting PROCESS_SETTINGS[] = {
    {"lag=", "SECONDS", &backplane::FirstOrderLag::timeConstant, "its time constant, usually 5"},
    {"gain=", "FACTOR", &backplane::FirstOrderLag::gain, "usually 1"},
    {"bias=", "PERCENT", &backplane::FirstOrderLag::bias, "usually 0"},
    {"output-rack=", "FILE", nullptr, "the rack of the output, if it is another module's"},
};

} // namespace racktool
