// Inputs for a way into the module: sound examples of its protocol, spoilt at random.
//
// A fuzz target is a test that feeds them in and then shows that the module still works; the
// sanitizers and the soft assertions watch meanwhile. It is brief and always the same, unless
// FUZZ_ROUNDS or FUZZ_SEED in the environment say otherwise:
//
//     for (Fuzzer fuzzer({read, write}); fuzzer.more();)
//         send(fuzzer.next());
#pragma once

#include "Environment.h"

#include <algorithm>
#include <cstdint>
#include <cstdio>
#include <random>
#include <vector>

class Fuzzer {
public:
    using Input = std::vector<std::uint8_t>;

    explicit Fuzzer(std::vector<Input> examples, unsigned long rounds = 5000)
        : _examples(std::move(examples)), _rounds(fromEnvironment("FUZZ_ROUNDS", rounds)),
          _random(fromEnvironment("FUZZ_SEED", 1)) {}

    bool more() const { return _made < _rounds; }

    /// An example with up to three faults.
    Input next() {
        if (++_made == _rounds) // tests/fuzz adds these lines up
            std::printf("%lu spoilt inputs\n", _made);
        Input input = example();
        for (std::size_t faults = below(4); faults > 0 && !input.empty(); --faults)
            spoil(input);
        return input;
    }

    /// For the target's own choices.
    std::size_t below(std::size_t limit) { return _random() % limit; }

private:
    static constexpr std::size_t LONGEST = 2000;

    const Input& example() { return _examples[below(_examples.size())]; }

    void spoil(Input& input) {
        constexpr std::uint8_t EDGES[] = {0, 1, 0x7F, 0x80, 0xFE, 0xFF};
        const std::size_t place = below(input.size());
        switch (below(8)) {
        case 0:
        case 1:
            input[place] = static_cast<std::uint8_t>(_random());
            break;
        case 2:
            input[place] ^= static_cast<std::uint8_t>(1 << below(8));
            break;
        case 3:
        case 4: // a field of one, two or four bytes
            std::fill_n(&input[place], std::min(std::size_t{1} << below(3), input.size() - place),
                        EDGES[below(std::size(EDGES))]);
            break;
        case 5:
            input.resize(place);
            break;
        case 6:
            input.resize(input.size() + below(below(2) ? 8 : LONGEST), input[place]);
            break;
        default:
            const Input& other = example();
            input.insert(input.end(), other.begin(), other.end());
        }
    }

    std::vector<Input> _examples;
    unsigned long _rounds;
    unsigned long _made = 0;
    std::mt19937 _random;
};
