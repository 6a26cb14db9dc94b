/*
 * Plugs the module into a backplane rack and passes its register accesses on to the board there.
 * plugIntoRack() has to come first: without a board, reads give 0, writes are dropped and waiting
 * for the rack returns at once.
 */
#include "BusRegisters.h"

#include <bsp/Guard.h>
#include <bsp/KeptMemory.h>
#include <bsp/Settings.h>
#include <rackio/ModuleBus.h>

#include <memory>
#include <string>

namespace {

settings::Number controller("controller", "1",
                            "the module's controller position in the rack, 1 or 2");

std::unique_ptr<backplane::Board> board;

std::string rackFile() {
    std::string path = settings::rack.value();
    // A path from the settings wins over the state directory; with neither, the path stays empty.
    if (path.empty() && bsp::stateDirectory())
        path = std::string(bsp::stateDirectory()) + "/rack";
    return path;
}

} // namespace

void plugIntoRack() {
    board.reset();
    std::string error;
    // Both steps report in the same error text, and a failure of either leaves the board null.
    if (auto rack = backplane::Rack::open(rackFile(), error))
        board = backplane::Board::plug(std::move(rack), controller.value(), error);
    if (!board)
        bsp::endForMistake(
            "It cannot be plugged into its rack: %s. Choose another place with --rack= "
            "and --controller=",
            error.c_str());
}

std::string IMBRackPlace() {
    const std::string file = rackFile();
    return (file.empty() ? "one of the module's own" : file) + ", controller " + controller.text();
}

void IMBAwaitRack() {
    if (board)
        board->awaitRack();
}

std::uint8_t readRegister(std::uint32_t address) {
    return board ? board->read(address) : 0;
}

void writeRegister(std::uint32_t address, std::uint8_t value) {
    if (board)
        board->write(address, value);
}
