// What a module's blocks are to do, as a text file tells it (docs/files.md).
#pragma once

#include "text/Notation.h"

namespace hsehost {

struct Strategy {
    struct Setting {
        int line;
        Item item;
        Buffer value;
        /// Bytes that a line gives: the notes know it by these. 0 where no line says the value.
        std::size_t named = value.size();
    };
    struct Block {
        int line;
        std::string tag;
        const blocks::BlockType* type;
        std::optional<std::uint32_t> offset; ///< ms; a block without one is not in the schedule
        std::vector<Setting> settings;
        std::optional<std::uint16_t> channel; ///< that they give it
    };
    /// An input or an output.
    struct End {
        std::size_t block;
        Item item;
        bool operator==(const End&) const = default;
    };
    struct Link {
        int line;
        End output, input;
    };
    struct Publication {
        int line;
        End output;
    };
    struct Subscription {
        int line;
        End input;
        std::string device, output; ///< as the publisher's file names them
        std::uint8_t staleLimit;    ///< executions
    };

    std::string tag;
    std::uint16_t deviceIndex = 0;
    std::uint32_t macrocycle = 1000; ///< ms
    bool hasEnd = true;              ///< of the last line
    std::vector<Block> blocks;
    std::vector<Link> links;
    std::vector<Publication> publications;
    std::vector<Subscription> subscriptions;
};

/// Reads a file's text and checks all that can be checked without the module.
Strategy parseStrategy(const std::string& text);

/// Fails unless the output's value can be the input's.
void checkFit(const blocks::Parameter& output, const blocks::Parameter& input);

} // namespace hsehost
