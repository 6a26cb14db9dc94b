// The table of all instructions, put together from the families.

#include "instructions/Rows.h"

namespace ladder {
namespace {

/// An instruction without a body: a program that uses it is refused.
constexpr Row later(std::uint16_t opcode, std::string_view name, std::uint32_t words,
                    double seconds, Trait trait = Trait::None) {
    Row row{opcode, named(name, seconds, words, OpCodeStatus_Used)};
    row.info.trait = trait;
    return row;
}

constexpr Row ROWS[] = {
    later(100, "_EQ", 19, 85.1e-6),
    later(102, "_GT", 18, 33.4e-6),
    later(103, "_GE", 18, 64.8e-6),
    later(104, "_LT", 18, 23.9e-6),
    later(105, "_LE", 18, 49.5e-6),
    later(120, "_MAO", 11, 21.6e-6, Trait::SafeValues),
    later(121, "_MAI", 11, 20.85e-6),
    later(122, "_FIFO", 22, 3.21e-6),
    later(124, "_ADD", 18, 53.6e-6),
    later(126, "_MUL", 18, 50.8e-6),
    later(130, "_TEMP", 12, 18.9e-6),
    later(131, "_RTA", 9, 18.1e-6, Trait::Clock),
    later(132, "_ACC", 10, 14.7e-6),
    later(133, "_ACC_N", 27, 65.8e-6),
    later(134, "_BTB", 11, 47.35e-6),
    later(136, "_SQR", 7, 27e-6),
    later(137, "_BINT", 11, 35.6e-6),
    later(148, "_BWL1", 19, 57.2e-6),
    later(149, "_BWL2", 19, 57.2e-6),
    later(150, "_MAX", 18, 68.2e-6),
    later(151, "_MIN", 18, 65.7e-6),
    later(152, "_MUX1", 19, 27.5e-6),
    later(153, "_MUX2", 19, 27.9e-6),
    later(154, "_ARAMP", 21, 66e-6),
    later(155, "_LIN", 28, 145e-6),
    later(156, "_MATH", 11, 58.4e-6),
    later(157, "_PID", 25, 76.8e-6),
    later(158, "_SMPL", 14, 16.1e-6),
    later(159, "_STATUS", 26, 85.7e-6),
    later(160, "_STP", 17, 76.8e-6),
    later(161, "_TOT", 9, 55e-6),
    later(162, "_XLIM", 17, 21.8e-6),
    later(173, "_BWL1r", 6, 22.05e-6),
    later(174, "_BWL2r", 6, 31.5e-6),
    later(178, "_APID", 81, 490e-6),
    later(179, "_AI", 12, 177e-6),
    later(180, "_LEADLAG", 10, 116e-6),
    later(181, "_SPG", 46, 159e-6),
    later(182, "_ALM", 14, 55e-6),
    later(183, "_EPID", 58, 356e-6),
    later(185, "_MAOx", 12, 21.6e-6),
    later(186, "_MAIx", 12, 20.85e-6),
    later(187, "_ETOT", 18, 55e-6),
    later(189, "_EPID2", 60, 356e-6),
    later(192, "_AIh", 12, 21.6e-6),
    later(193, "_AOh", 13, 20.85e-6),
    later(194, "_AIx", 12, 177e-6),
    later(195, "_STSh", 18, 177e-6),
    later(235, "_ALM4", 20, 55e-6),
    later(236, "_VALC", 14, 255e-6),
    later(237, "_PTC", 12, 76.42e-6),
    later(238, "_VALO", 14, 255e-6),
    later(239, "_VALO1", 23, 255e-6),
    later(240, "_VALC1", 23, 255e-6),
    // Names that the tool knows and no engine has ever run.
    later(196, "_eMath", 1, 1.42e-6),
    later(197, "_LDFD", 1, 1.42e-6),
    later(198, "_LDFS", 1, 1.42e-6),
    later(199, "_STFD", 1, 1.42e-6),
    later(200, "_STFS", 1, 1.42e-6),
    later(201, "_ADDM", 1, 1.42e-6),
    later(202, "_SUBM", 1, 1.42e-6),
    later(203, "_MULM", 1, 1.42e-6),
    later(204, "_DIVM", 1, 1.42e-6),
    later(205, "_POWM", 1, 1.42e-6),
    later(206, "_FCNBEGIN", 1, 1.42e-6),
    later(207, "_FCNEND", 1, 1.42e-6),
};

/// An opcode without a meaning is called "__RES" and its number, of at least two digits.
constexpr OpCodeInfo reserved(std::uint32_t opcode) {
    OpCodeInfo info = named("__RES", 3.21e-6, 0, OpCodeStatus_Reserved);
    char* next = info.name + 5;
    if (opcode >= 100)
        *next++ = static_cast<char>('0' + opcode / 100);
    *next++ = static_cast<char>('0' + opcode / 10 % 10);
    *next = static_cast<char>('0' + opcode % 10);
    return info;
}

std::array<OpCodeInfo, NUM_OF_OPCODES> joinFamilies() {
    std::array<OpCodeInfo, NUM_OF_OPCODES> table;
    for (std::uint32_t opcode = 0; opcode < NUM_OF_OPCODES; ++opcode)
        table[opcode] = reserved(opcode);
    for (const std::span<const Row> family :
         {programFlow(), bitLogic(), timersAndCounters(), valueLogic(), std::span<const Row>(ROWS)})
        for (const Row& row : family)
            table[row.opcode] = row.info;
    return table;
}

} // namespace
} // namespace ladder

const std::array<OpCodeInfo, NUM_OF_OPCODES> kasOpCodeInfo = ladder::joinFamilies();
