// The words for parameters that have many rows: a name means the same in all of them. Others have
// theirs in the row.

#include <blocks/ModeCalc.h>
#include <blocks/RackPoint.h>
#include <blocks/names/Calculation.h>

#include <algorithm>

namespace blocks {

namespace {

enum TimeUnit : std::uint8_t { SECONDS = 1, MINUTES, HOURS, DAYS };
static_assert(std::string_view(wordsOf<TimeUnit>) == "1 seconds 2 minutes 3 hours 4 days",
              "the compiler spells enumerators in another way than Words.h expects");

struct SharedWords {
    ParameterName name;
    const char* words;
};
constexpr SharedWords SHARED[] = {
    {names::BLOCK_ERR, wordsOf<BlockError>},       {names::ALARM_SUM, wordsOf<AlarmBit>},
    {names::ACK_OPTION, wordsOf<AlarmBit>},        {names::STATUS_OPTS, wordsOf<StatusOption>},
    {names::CONTROL_OPTS, wordsOf<ControlOption>}, {names::IO_OPTS, wordsOf<IoOptions::Option>},
    {names::SHED_OPT, wordsOf<ShedOption>},        {names::TIME_UNITS, wordsOf<TimeUnit>},
    {names::TIME_UNIT1, wordsOf<TimeUnit>},        {names::TIME_UNIT2, wordsOf<TimeUnit>},
};

} // namespace

const char* wordsFor(const Parameter& parameter) {
    const auto* shared = std::ranges::find(SHARED, parameter.name, &SharedWords::name);
    return shared == std::end(SHARED) ? parameter.words : shared->words;
}

} // namespace blocks
