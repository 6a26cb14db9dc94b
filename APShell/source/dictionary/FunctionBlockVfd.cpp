// The dictionary of the function block VFD, apart from the blocks' parameters and views.

#include "dictionary/BlockObjects.h"
#include "links/AlertObjects.h"
#include "links/Containers.h"
#include <APShell/Links.h>
#include <blocks/Write.h>

namespace shell {
namespace {

constexpr Structure STRUCTURES[] = {
    {65, {U8, FLOAT}},
    {66, {U8, U8}},
    {67, {U8, bits(2)}},
    {68, {FLOAT, FLOAT, U16, I8}},
    {69, {bits(1) * 4}},
    {70, {bits(1), bits(1)}},
    {71, {U8, U8, TIME, U16, FLOAT}},
    {72, {U8, U8, TIME, U16, U8}},
    {73, {U8, U8, TIME, U16, U16}},
    {74, {bits(2) * 4}},
    {82, {U8, FLOAT, U8, FLOAT, U8}},
    {83, {U8 * 5}},
    {84, {U8, bits(1), U8, bits(1), U8}},
    {85,
     {BOOLEAN, I8, I16, I32, U8, U16, U32, FLOAT, text(32), octets(32), DATE, TIME_OF_DAY,
      TIME_DIFFERENCE, bits(2), TIME}},
    {86, {U8, U32, U16}},
    {87, {U8, U8, TIME, U32, U8}},
    {89, {bits(4), bits(4), U8}},
    {145, {U8, U16}},
    {158, {octets(3), U8, bits(8)}},
    {165, {U32, U16, U16, U32, U8, U8, U16}},
    {166, {text(32), U32, U32, U16 * 3, U32, U32, U16, U32, U32, U8, U8}},
    {167, {U32, U8 * 5, TIME, U16, FLOAT, U32, U16}},
    {168, {U32, U8 * 5, TIME, U16, U8, U32, U16}},
    {169, {U32, U8 * 5, TIME, U16, U32}},
    {170, {U32, U16, U8, U32, TIME, U8 * 16, FLOAT * 16}},
    {171, {U32, U16, U8, U32, TIME, U8 * 32}},
    {172, {U32, U16, U8, U32, TIME, U8 * 16, bits(2) * 16}},
    {174, {octets(3), U8 * 17, FLOAT * 16}},
    {175, {U8 * 4, U16 * 3, U8, U8}},
    {176, {text(32), U32, U8 * 3}},
    {177, {text(32), U32, U32, U8}},
    {178, {U8 * 4}},
    {179, {FLOAT * 6}},
    {183, {U8 * 12, U16, U16, FLOAT, FLOAT, U8 * 4, FLOAT}},
    {184, {U8, U8, TIME, U16, octets(256)}},
    {185, {U32, U8 * 5, TIME, U16, octets(256), U32}},
    {256, {FLOAT * 4, U8}},
    {257, {FLOAT * 4, U8, U8}},
    {258, {FLOAT * 4, U8, U8, U16}},
    {259, {FLOAT * 4, U8, U8, U16, U16}},
    {260, {U8, U16}},
    {261, {U8, U16, U16}},
    {262, {text(32), U16, U8}},
    {263, {text(16) * 6, U8 * 6}},
    {264, {U16, U8}},
    {265, {FLOAT * 4, U8, U16}},
    {266, {FLOAT * 4, U8 * 3, U16, U16}},
    {267, {U8, U8, U16, U16}},
    {268, {U8, U8, FLOAT, U16, text(16) * 4}},
    {269, {U8, FLOAT * 5, U8, FLOAT, text(16), text(16)}},
    {270, {text(16), FLOAT, U8, U8, FLOAT, U8, FLOAT, FLOAT}},
    {271,
     {FLOAT, DATE, FLOAT, DATE, FLOAT, DATE, FLOAT, DATE, FLOAT, DATE, FLOAT, DATE, FLOAT, DATE,
      FLOAT, DATE}},
    {272, {U8, FLOAT * 6, U8, FLOAT * 6}},
    {273, {U8, text(32), U16 * 3, U8, DATE, octets(16), octets(16), U8, U16, text(8)}},
    {274, {U8, text(32), U8, U16, DATE, FLOAT, U8, U8, U16}},
    {280, {U8, U8, U16, FLOAT * 4, U8, U8, U16, text(32)}},
    {281, {U8, U8, U16, FLOAT * 4, U8, U16, text(32), U8, U8, FLOAT, FLOAT}},
    {282, {U8, U16, U8 * 3, U16, text(32)}},
    {283, {U8, U16, U8, U8, U16, text(32), U8 * 3, FLOAT}},
    {284, {U8, U16, text(32)}},
    {285, {U8, U16, U16, text(32)}},
    {293, {U8 * 12}},
    {297, {octets(1) * 4}},
};

consteval Shape record(std::uint16_t structure) {
    return recordIn(STRUCTURES, structure);
}

Refusal writeLink(const Access& access) {
    const std::uint8_t subindex =
        access.subindex == 0 ? std::uint8_t{blocks::SUB_WHOLE} : access.subindex;
    return FBWriteLinkObject(access.index, subindex, access.data) ? DONE : ACCESS_DENIED;
}

constexpr Object OBJECTS[] = {
    {.indexes = {FIRST_DIRECTORY_INDEX, MOST_DIRECTORY_OBJECTS},
     .shape = array(U32 * WORDS_PER_DIRECTORY_OBJECT),
     .read = FBReadDirectoryObj,
     .present = directoryObjects},
    variable<asActionObject>(ACTION_INDEX, record(86), FBWriteActionObj),
    variable<asLinkObject>(FIRST_LINK_INDEX, record(165), writeLink),
    variable<analogAlert>(ALERT_OBJECTS.first, record(167), store<analogAlert>),
    variable<discreteAlert>(ALERT_OBJECTS.first + 1, record(168), store<discreteAlert>),
    variable<updateAlert>(ALERT_OBJECTS.first + 2, record(169), store<updateAlert>),
    variable<deviceStatusAlert>(ALERT_OBJECTS.first + 3, record(185), store<deviceStatusAlert>),
    {CONTAINER_OBJECTS, array(U32 * 255), readContainer, FBWriteMVCObject},
    {CONTAINER_REVISIONS, simple(U16), readContainerRevision},
};
static_assert(ascend(STRUCTURES, OBJECTS));

} // namespace

constinit const Dictionary kFunctionBlockVfd{.lowestWritable = FIRST_DIRECTORY_INDEX,
                                             .highest = 65535,
                                             .types = 255,
                                             .staticObjects = {FIRST_DIRECTORY_INDEX, 19112},
                                             .variableLists = {20047, 637},
                                             .structures = STRUCTURES,
                                             .objects = OBJECTS};

} // namespace shell
