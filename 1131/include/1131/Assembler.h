// Programs as text: mnemonics and operand indexes, as in
//
//     LDFF 0; STM 10240; _TONr 10240,10241,0,0; _END
//
// Instructions are separated by semicolons or line ends, operands by commas or blanks; a '#' begins
// a comment that ends with the line.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace ladder {

struct Assembly {
    std::vector<std::uint16_t> words;
    std::vector<int> lines; ///< of the text, from 1 on: where each word stands
    std::string error;      ///< for a person; empty when the text is sound
};

Assembly assemble(std::string_view text);

} // namespace ladder
