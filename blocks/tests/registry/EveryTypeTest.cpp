// What holds for every registered type, checked from its table: a new block is tested here by being
// registered.

#include "LivelyBlock.h"
#include "RackBlocks.h"
#include <blocks/Shell.h>
#include <blocks/names/Device.h>

#include <cfloat>
#include <cmath>
#include <random>

namespace {

using Bytes = LivelyBlock::Bytes;

/// Parameters of the types from 1 on, as configuration tools know them.
constexpr std::uint16_t NUMBER_OF_PARAMETERS[] = {
    46, 31, 37, 66, 37, 35, 84, 23, 69, 27, 25, 16, 62, 37, 29, 42, 25, 21, 43, 29, 40, 44, 17,
    19, 82, 20, 52, 41, 13, 37, 25, 19, 41, 50, 25, 40, 30, 19, 29, 29, 18, 18, 58, 58, 41, 71};

// Turns each registered type number into a run of every TEST_P below. The constructor starts the
// scan and executes once, so a block made in a test body meets a rack that is already running.
class EveryType : public RackBlocks, public testing::WithParamInterface<std::uint8_t> {
protected:
    EveryType() {
        startScan();
        execute({0});
    }
    const std::uint8_t number = GetParam();
};

// The mnemonic becomes the end of the test's name. googletest wants these names unique and made of
// letters, digits and underscores, so two types cannot share a mnemonic.
INSTANTIATE_TEST_SUITE_P(Registry, EveryType, testing::ValuesIn(builtTypes()),
                         [](const auto& one) { return FunctionInfoAccess(one.param)->mnemonic; });

// --- life cycle ---------------------------------------------------------------------------------

std::size_t describe(const LivelyBlock& block, std::uint16_t index, bool longForm) {
    // Left uninitialised on purpose: only the length of the answer is used, never its bytes.
    std::array<std::uint8_t, 255> room;
    return FBGetOd(block.slot, index, longForm, room).size();
}

// Reads each parameter whole and element by element, then each of the four views, and compares the
// views with the parameters they consist of.
TEST_P(EveryType, IsReadViewedAndDescribed) {
    const LivelyBlock block(number);
    const BlockType& type = block.type;
    // Types count from 1 and the table from 0, so type 4 is held against entry 3, which is 66. A
    // type numbered beyond the 46 entries skips this comparison but gets all the others.
    if (number <= std::size(NUMBER_OF_PARAMETERS)) {
        EXPECT_EQ(type.numberOfParameters, NUMBER_OF_PARAMETERS[number - 1]);
    }
    // A FlexFB type answers with a fixed room instead of its own count.
    EXPECT_EQ(GetBlockNrParam(number), type.blockClass == BlockClass::FlexFB
                                           ? FLEXIBLE_PARAMETER_ROOM
                                           : type.numberOfParameters);
    for (std::uint16_t i = 0; i < type.numberOfParameters; ++i) {
        SCOPED_TRACE(type.find(i)->name.text);
        const DataType& data = *type.find(i)->type;
        Bytes elements;
        // Subindexes count from 1. A simple type has no elements, so max() still gives one pass,
        // in which subindex 1 must yield the complete value.
        for (std::uint8_t element = 1; element <= std::max<std::size_t>(data.elements.size(), 1);
             ++element)
            std::ranges::copy(block.read(i, element), std::back_inserter(elements));
        EXPECT_EQ(block.read(i).size(), data.size);
        // Holds only if the elements follow one another in order, without gaps or padding.
        EXPECT_EQ(block.read(i), elements);
        EXPECT_GT(describe(block, i, true), describe(block, i, false));
    }
    if (type.blockClass != BlockClass::FlexFB) {
        EXPECT_EQ(describe(block, type.numberOfParameters, false), 0u) << "it is not counted";
    }
    for (unsigned view = 0; view < 4; ++view) {
        SCOPED_TRACE(view + 1);
        // The views follow directly after the room for parameters: with a room of 46, views 1 to 4
        // have the indexes 46 to 49.
        const auto index = static_cast<std::uint16_t>(type.parameterRoom() + view);
        Bytes values;
        // The expected bytes are joined in the order in which forEachInView names the parameters,
        // so a view with the right members in another order fails too.
        type.forEachInView(view, [&](std::uint16_t i) {
            std::ranges::copy(block.read(i), std::back_inserter(values));
        });
        EXPECT_EQ(block.read(index), values);
        EXPECT_GT(describe(block, index, true), describe(block, index, false));
    }
}

/// The static parameters but those in which the block shows its state.
std::vector<Bytes> configuration(const LivelyBlock& block) {
    std::vector<Bytes> values;
    // find gives null past the last parameter, and that ends the loop.
    for (std::uint16_t i = 0; const Parameter* parameter = block.type.find(i); ++i)
        if (parameter->isStatic && parameter->name != names::MODE_BLK &&
            parameter->name != names::ALARM_SUM)
            values.push_back(block.read(i));
    return values;
}

TEST_P(EveryType, KeepsItsConfigurationOverARestartAndGivesAllBack) {
    // Has to be asked before the block below exists. A type that is already listed was not made by
    // this test, so it is not deleted at the end either.
    const bool madeHere = std::ranges::count(sBlockInfoStatic, number, &BlockInfoStatic::type) == 0;
    // Taken before the block is made, so that the comparison after the deletion covers everything
    // its creation took from the heap.
    const auto freeHeap = get_heap_X_available();
    const LivelyBlock block(number);
    const auto before = configuration(block);
    EXPECT_TRUE(FBPowerUp());
    EXPECT_EQ(configuration(block), before);
    block.execute();
    if (!madeHere)
        return;

    // indexOf gives 0 for a type that lacks the parameter. Such types compare their parameter 0
    // here, which does no harm to the check.
    const Bytes channel = block.read(block.type.indexOf(names::CHANNEL));
    // The block gets two executions to reach OOS before its deletion is requested.
    block.setTarget(OOS);
    block.execute(2);
    EXPECT_EQ(FBDelete(block.slot), Deletion::Done);
    EXPECT_EQ(get_heap_X_available(), freeHeap);
    EXPECT_EQ(LivelyBlock(number).read(block.type.indexOf(names::CHANNEL)), channel)
        << "the next one gets its points";
}

/// A link may end at any parameter.
TEST_P(EveryType, TakesTheValuesOfLinksInItsInputsAlone) {
    // Static, so that the lambda below can set it without a capture.
    static bool asked;
    const LivelyBlock block(number);
    // Reports every input as linked and notes that it was asked. The former function is put back
    // at the end; the checks in the loop are EXPECTs, which do not return early and so cannot skip
    // that.
    const auto isLinked =
        std::exchange(shellSide.FbsCheckInputLinked, [](auto, auto) { return asked = true; });
    for (std::uint16_t i = 0; const Parameter* parameter = block.type.find(i); ++i) {
        SCOPED_TRACE(parameter->name.text);
        const bool isInput = parameter->role == Role::Input;
        const Bytes own = block.read(i);
        const Bytes other(own.size(), 1);
        EXPECT_EQ(writeLinkedValue(block.slot, i, other) == WRITE_DONE, isInput);
        // Where the parameter already consists of bytes of 1, it equals the other value even
        // though the write was refused.
        EXPECT_EQ(block.read(i) == other, isInput || own == other);
        // Cleared directly before the host's write, so that a question asked by the calls above
        // does not count.
        asked = false;
        block.write(i, SUB_WHOLE, own);
        EXPECT_EQ(asked, isInput) << "whether a host may write it depends on its links";
    }
    shellSide.FbsCheckInputLinked = isLinked;
}

// --- nonsense ------------------------------------------------------------------------------------

/// Values of a simple type that a host or a link should not send.
std::vector<Bytes> nonsense(std::uint16_t type, std::size_t size) {
    std::vector<Bytes> values;
    // Covers what is no number, what is infinite, the extremes of the range, and plain numbers
    // that may still be wrong as a divisor, a limit or a time.
    if (type == TYPE_FLOAT) {
        for (const float value :
             {NAN, -NAN, INFINITE, -INFINITE, FLT_MAX, -FLT_MAX, -1.0f, 0.0f, FLT_TRUE_MIN, 1e10f})
            values.push_back(LivelyBlock::bytes(befloat{value}));
        return values;
    }
    // Fills all bytes alike: two bytes with 0x7F become 0x7F7F. The size must be at least 1, as
    // back() below needs a last byte.
    for (const std::uint8_t octet : {0x00, 0x7F, 0x80, 0xFF})
        values.emplace_back(size, octet);
    // Small numbers go into the last byte, the lowest in big-endian order: 11 in four bytes is 00
    // 00 00 0B.
    for (const std::uint8_t small : {1, 2, 3, 11})
        values.emplace_back(size, 0).back() = small;
    return values;
}

/// A simple parameter, or an element of another.
struct Element {
    std::uint16_t index;
    // SUB_WHOLE for a simple parameter, otherwise the number of the element, counted from 1.
    std::uint8_t subindex;
    // The type of the element itself, not of the record around it; it decides which nonsense is
    // made.
    std::uint16_t type;
    std::vector<Bytes> nonsense;
};

/// Gives a block nonsense and takes it back, after which the block must compute numbers again.
class Tormented : public LivelyBlock {
public:
    explicit Tormented(std::uint8_t number) : LivelyBlock(number) {
        for (std::uint16_t i = 0; const Parameter* parameter = type.find(i); ++i) {
            const DataType& data = *parameter->type;
            // These two end the module or the writing.
            if (parameter->write == rules::readOnly || parameter->name == names::RESTART ||
                parameter->name == names::WRITE_LOCK)
                continue;
            if (data.elements.empty())
                elements.push_back({i, SUB_WHOLE, data.index, nonsense(data.index, data.size)});
            for (std::uint8_t e = 0; e < data.elements.size(); ++e)
                elements.push_back({i, static_cast<std::uint8_t>(e + 1), data.elementTypes[e],
                                    nonsense(data.elementTypes[e], data.elements[e])});
        }
    }

    /// Writes in the present mode or, where that is refused, in Man or OOS.
    bool force(const Element& element, const Bytes& value) const {
        // Only a refusal for the mode is tried again, first in MAN and then in OOS. Any other
        // refusal is final. After each further attempt the target is AUTO again, so callers need
        // not put it back.
        int result = write(element.index, element.subindex, value);
        for (const std::uint8_t target : {MAN, OOS}) {
            if (result != WRITE_WRONG_MODE)
                break;
            setTarget(target);
            result = write(element.index, element.subindex, value);
            setTarget(AUTO);
        }
        return result == WRITE_DONE;
    }

    /// The names of the dynamic floats that are no finite numbers, once the block has settled.
    std::string spoiled() const {
        // Twelve executions let the effects of earlier writes fade or spread before the outputs
        // are judged.
        execute(12);
        std::string list;
        for (std::uint16_t i = 0; const Parameter* parameter = type.find(i); ++i) {
            const DataType& data = *parameter->type;
            const bool isFloat = data.index == TypeOf<FloatStatus>::value.index ||
                                 (data.index == TYPE_FLOAT && data.elements.empty());
            befloat value = 0.0f;
            if (isFloat && !parameter->isStatic && readParameter(slot, i, 2, value) &&
                !std::isfinite(value))
                list += std::string(parameter->name.text) + " ";
        }
        return list;
    }

    /// Each time from the same state, which it leaves behind too.
    void tryEach(const Element& element) const {
        // The order matters: spoiled() executes the block, so the element's own value and the
        // snapshot must be taken after it to describe the settled state.
        const std::string sound = spoiled();
        const Bytes own = read(element.index, element.subindex);
        const Snapshot start(slot);
        // A refused value needs no check, but the state is restored all the same, since force may
        // have changed the target while trying.
        for (const Bytes& value : element.nonsense) {
            if (force(element, value)) {
                execute(4);
                force(element, own);
                // What was beyond all numbers before may come back.
                const std::string left = spoiled();
                ASSERT_TRUE(left.empty() || left == sound)
                    << left << "spoiled by " << testing::PrintToString(value) << " in "
                    << type.find(element.index)->name.text << '.' << int{element.subindex};
            }
            start.restore();
        }
    }

    // Filled once by the constructor, in the order of the parameters. Read-only ones, RESTART and
    // WRITE_LOCK are not among them.
    std::vector<Element> elements;

private:
    // A copy of the block's static and dynamic areas, byte by byte. Restoring goes past the rules
    // for writing, and state kept outside these two areas is not rolled back.
    struct Snapshot {
        explicit Snapshot(std::uint8_t slot)
            : block(blockAt(slot)),
              s(area(block.staticArea), area(block.staticArea) + block.type.staticSize),
              d(area(block.dynamicArea), area(block.dynamicArea) + block.type.dynamicSize) {}
        void restore() const {
            std::ranges::copy(s, area(block.staticArea));
            std::ranges::copy(d, area(block.dynamicArea));
        }
        template <typename Area>
        static std::uint8_t* area(Area& base) {
            return reinterpret_cast<std::uint8_t*>(&base);
        }

        // Must stay ahead of s and d: members are initialised in the order of declaration, and
        // both are built from block.
        Block block;
        Bytes s, d;
    };
};

TEST_P(EveryType, RecoversFromNonsenseInAnyParameter) {
    const Tormented block(number);
    for (const Element& element : block.elements)
        block.tryEach(element);
}

TEST_P(EveryType, RecoversFromNonsenseNumbersWhateverIsSelected) {
    const Tormented block(number);
    for (const Element& selector : block.elements) {
        const Parameter& parameter = *block.type.find(selector.index);
        const Bytes own = block.read(selector.index);
        // What is left are static single bytes that may choose between ways of computing.
        if (!parameter.isStatic || parameter.type->index != TYPE_UNSIGNED8 || own.size() != 1 ||
            parameter.write == rules::range<0, 15>)
            continue;
        // 200 serves as a probe. A byte that accepts it is hardly a list of choices, so only 0 to
        // 2 are tried instead of 0 to 9.
        const bool takesAll = block.force(selector, {200});
        const std::uint8_t choices = takesAll ? 3 : 10;
        for (std::uint8_t choice = 0; choice < choices && !HasFailure(); ++choice) {
            SCOPED_TRACE(parameter.name.text + (" " + std::to_string(choice)));
            if (!block.force(selector, {choice}))
                continue;
            for (const Element& one : block.elements) {
                const Parameter& other = *block.type.find(one.index);
                // Inputs are tormented under every accepted choice, static parameters only where
                // the selector refused 200. This keeps the number of combinations bearable.
                const bool counts = other.role == Role::Input || (other.isStatic && !takesAll);
                if (counts && one.type == TYPE_FLOAT &&
                    (one.subindex <= 2 || one.subindex == SUB_WHOLE))
                    block.tryEach(one);
            }
        }
        // Puts the selector back, so that the next one is tried with the block's own
        // configuration.
        block.force(selector, own);
    }
}

/// The sanitizers and the test's time limit judge.
TEST_P(EveryType, SurvivesNonsenseOnTopOfNonsense) {
    const Tormented block(number);
    // Seeded with the type's number, so a failure comes back in the same way on the next run.
    std::minstd_rand random(number);
    for (int i = 0; i < 4000; ++i) {
        const Element& element = block.elements[random() % block.elements.size()];
        const Bytes& value = element.nonsense[random() % element.nonsense.size()];
        block.force(element, value);
        // Any subindex from 0 to 255 with 0 to 5 bytes: mostly a wrong address or a wrong length.
        // The answer does not matter here.
        block.write(element.index, static_cast<std::uint8_t>(random()), Bytes(random() % 6, 0xFF));
        // The right length this time, but with the last byte of the nonsense in every place,
        // across the borders of elements.
        block.write(element.index, SUB_WHOLE,
                    Bytes(block.type.find(element.index)->type->size, value.back()));
        constexpr std::uint8_t TARGETS[] = {AUTO,        AUTO, AUTO | CAS, AUTO | RCAS,
                                            AUTO | ROUT, MAN,  OOS};
        // Every sixteenth round, so 250 times in 4000. AUTO stands twice in the list and is drawn
        // twice as often as the others.
        if (i % 16 == 0)
            block.setTarget(TARGETS[random() % std::size(TARGETS)]);
        block.execute();
    }
    EXPECT_EQ(block.read(0).size(), sizeof(BlockHeader));
    EXPECT_TRUE(checkHeapX());
}

} // namespace
