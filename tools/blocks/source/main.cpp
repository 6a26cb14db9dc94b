// qkrm-blocks: a module's function blocks in a person's hands.

#include "download/Download.h"
#include "download/Plan.h"
#include "module/Application.h"
#include "module/Refusals.h"
#include "show/Alerts.h"
#include "show/Manual.h"
#include <Redund/PairStatus.h>
#include <blocks/names/Common.h>
#include <blocks/names/Device.h>
#include <blocks/names/Transfer.h>
#include <rackio/IoTypes.h>
#include <tools/TextFile.h>
#include <tools/UsualModule.h>
#include <tools/Words.h>

using namespace hsehost;
using tools::ANY;
using tools::Arguments;

namespace {

// --- finding and showing -------------------------------------------------------------------------

void print(const Device& device) {
    const hse::SDevAnnunMsgPar& identity = device.identity;
    // The bit for a followed time server sits in the same code as the state. Left in, it would
    // keep a running module from comparing equal to Operational.
    const auto state = static_cast<hse::SmkState>(identity.stateCode & ~hse::TIME_SYNCHRONISED);
    std::string text = device.tag().empty()
                           ? "no tag"
                           : device.tag() + ", index " + std::to_string(identity.deviceIndex);
    // The conditions are independent, so several remarks can follow each other in this order, as
    // "operational, standby". A state below Operational gets neither of the first two.
    const std::pair<bool, const char*> remarks[] = {
        {state == hse::SmkState::Operational, "operational"},
        {state > hse::SmkState::Operational, "waits for its partner"},
        {isStandby(device), "standby"},
        {identity.stateCode & hse::TIME_SYNCHRONISED, "follows a time server"},
        {identity.duplicateState & hse::DUPLICATE_PD_TAG, "ANOTHER HAS ITS TAG"},
        {identity.duplicateState & hse::DUPLICATE_DEVICE_INDEX, "ANOTHER HAS ITS INDEX"},
    };
    for (const auto& [holds, remark] : remarks)
        if (holds)
            text.append(", ").append(remark);
    std::printf("Module %s: %s\n", bsp::dotted(device.address).c_str(), text.c_str());
    // Any bit counts here, even one for which the table above has no remark.
    if (identity.duplicateState != 0)
        std::printf("  the mark stays when the other one is gone, until the next download\n");
}

// Finding none is a failure, not an empty list. The address serves only to say which network is
// searched.
void find(const Address& module, Arguments) {
    const std::vector<Device> devices = findDevices(module);
    if (devices.empty())
        throw Failure("no module answers in the network of " + bsp::dotted(module));
    std::ranges::for_each(devices, print);
}

// Reads all its values before it prints, so a block that vanishes in between leaves no half line
// behind.
void showBlock(Session& session, const Block& block) {
    const auto read = [&](const char* name) { return block.variable(name).read(session); };
    // These are the texts that a person reads, and the comparisons below depend on their spelling.
    // A target of several modes joined by + is not equal to "OOS" either.
    const std::string target = read("MODE_BLK.TARGET"), actual = read("MODE_BLK.ACTUAL");
    const std::string errors = read("BLOCK_ERR");
    std::printf("block %-12s %-6s target %-9s actual %-5s errors %s\n", block.tag.c_str(),
                block.type->mnemonic, target.c_str(), actual.c_str(), errors.c_str());
    // One that has run and stays out of service names that as an error.
    if (target != "OOS" && actual == "OOS" && errors == "0x0000")
        std::printf("  it has not run yet: a block needs a place in the schedule (\"at MS\")\n");
}

// Prints a link much as a file declares it. In a local link the local index is the source and the
// remote one the input it feeds; for a subscriber the local index is the input. A link of any
// other service prints nothing.
void showLink(const Application& blocks, const LinkObject& link) {
    const std::string local = blocks.nameOf(link.localIndex);
    if (link.service == LinkService::Local) {
        std::printf("link %s %s\n", local.c_str(), blocks.nameOf(link.remoteIndex).c_str());
    } else if (link.service == LinkService::Publisher) {
        std::printf("publish %s\n", local.c_str());
    } else if (link.service == LinkService::Subscriber) {
        // The link itself holds only the index at the other end; the address comes from the
        // connection that carries it. This module has no names for another one's objects, so the
        // source goes out as its address and fb: with the index.
        const auto publisher = std::bit_cast<Address>(blocks.carrierOf(link).RemoteAddress.ipv4);
        std::printf("subscribe %s %s/fb:%u stale %u\n", local.c_str(),
                    bsp::dotted(publisher).c_str(), link.remoteIndex.get(), link.staleCountLimit);
    }
}

void showSchedule(Session& session) {
    const auto list =
        session.read<hse::ScheduleListCharacteristics>(management(hse::od::SCHEDULE_LIST));
    // An active domain of 0 means that none runs. It has to be sorted out before the subtraction
    // below, which would make an index outside the descriptors of it.
    if (list.activeDomain == 0) {
        std::printf("no schedule runs\n");
        return;
    }
    // Descriptors stand in the same order as the domains, each row from its own first index. So
    // the distance carries over: the domain two behind the first has the descriptor two behind the
    // first.
    const auto descriptor = session.read<hse::ScheduleDescriptor>(management(
        list.activeDomain - hse::od::FIRST_SCHEDULE_DOMAIN + hse::od::FIRST_SCHEDULE_DESCRIPTOR));
    std::printf("schedule %u runs", list.activeVersion.get());
    if (descriptor.word != 0)
        std::printf(", macrocycle %u ms", descriptor.word / TICKS_PER_MS);
    std::printf("\n");
}

/// The rack's modules that the HC block finds missing or broken.
void showFailures(Session& session, const Block& block) {
    // The loop begins with the highest racks, and each round moves them up by 16 bits, so that
    // racks 0 to 3 end in the lowest word. Four racks share 16 bits, thus four slots each: bit 6
    // of the word for racks 4 to 7 becomes bit 22, which is rack 22 / 4 = 5, slot 22 % 4 = 2.
    std::uint64_t failing = 0; // a bit for each slot
    for (const char* racks : {"12_14", "8_11", "4_7", "0_3"})
        failing = failing << 16 | session.read<blocks::bits16>(
                                      block.objectOf(std::string("MODULE_STATUS_R") + racks));
    // Each round clears the lowest bit that is set, as 1100 becomes 1000 and then 0. So it runs
    // once for each failing slot, from rack 0 upwards, and not at all when none fails.
    for (; failing != 0; failing &= failing - 1) {
        const int place = std::countr_zero(failing);
        const int rack = place / IO_LOCAL_SLOTS, slot = place % IO_LOCAL_SLOTS;
        std::printf("  slot %d.%d: there is no working %s module\n", rack, slot,
                    block.slot(rack, slot).read(session).c_str());
    }
}

/// What the IDSH block knows of the pair. A module without a partner stands alone.
void showPair(Session& session, const Device& device, const Block& block) {
    const std::uint8_t status = session.read(block.objectOf("RED_SYNC_STATUS")).at(0);
    std::printf("  %s, %s\n", isStandby(device) ? "STANDBY" : "ACTIVE",
                tools::wordFor(blocks::wordsOf<redund::RedSyncStatus>, status).c_str());
    constexpr unsigned PARTNER_UNFIT = 4;
    const auto read = [&](const char* name) -> unsigned {
        return session.read<be16>(block.objectOf(name));
    };
    // The words of both sides are merged before the bit is tested, so a complaint of either module
    // is enough. Without one there is nothing to explain.
    if (!((read("RED_PRIMARY_BAD_CONDITIONS") | read("RED_SECONDARY_BAD_CONDITIONS")) &
          PARTNER_UNFIT))
        return;
    // The bit does not tell the reason. Equal serial numbers are taken for it; whatever else it
    // may be is put down to the partner's program.
    if (const unsigned number = read("RED_PRIMARY_SN"); number == read("RED_SECONDARY_SN"))
        std::printf("  both have serial number %u and cannot synchronise: give one another\n",
                    number);
    else
        std::printf("  it cannot synchronise with the partner's program\n");
}

// Goes from the module's identity, which needs no session, to its blocks, links and schedule,
// which do.
void show(const Address& module, Arguments) {
    const Device device = identify(module);
    print(device);
    // A module without a tag gives no session, so its line from the search is all there is to
    // show.
    if (device.tag().empty())
        return;
    Session session(device);
    const Application blocks(session);
    for (const Block& block : blocks.blocks())
        try {
            showBlock(session, block);
            if (block.type == blocks::FunctionInfoAccess(blocks::HC_TYPE))
                showFailures(session, block);
            // indexOf answers 0 for a parameter that the type does not have, so having the
            // parameter decides here and not the type.
            if (block.type->indexOf(blocks::names::RED_SYNC_STATUS))
                showPair(session, device, block);
        } catch (const Refusal&) { // a download has just deleted it
            // Only a block that is no longer what it was when the list was read may be passed
            // over, and the others are still shown. Any other refusal ends the command.
            if (!blocks.hasChanged(block.tag))
                throw;
        }
    for (const auto& [index, link] : blocks.readLinks())
        showLink(blocks, link);
    showSchedule(session);
}

// Opens no session: the types are those that the tool knows, whatever blocks the module has.
void listBlocks(const Address&, Arguments arguments) {
    if (!arguments.empty())
        return listParameters(parseType(arguments[0]));
    listTypes();
}

// --- values --------------------------------------------------------------------------------------

std::string readValue(Session& session, const Application& blocks, const std::string& name) {
    return tools::about(name, [&] { return blocks.parseVariable(name).read(session); });
}

// Prints each value as soon as it is read. When the third name fails, the first two are already
// out, unlike in writeValues, which looks at all names first.
void readValues(const Address& module, Arguments names) {
    Session session(identify(module));
    const Application blocks(session);
    for (const char* name : names)
        std::printf("%s = %s\n", name, readValue(session, blocks, name).c_str());
}

void watchValues(const Address& module, Arguments names) {
    const auto find = [&] { return identify(module); };
    // Session and block list are made inside the call, so each call begins with new ones for the
    // device that it is given, and nothing of an earlier session is used again.
    followModule(find, [&](const Device& device, bool& follows) {
        Session session(device);
        Application blocks(session);
        do {
            // A download may have changed a block since the list was read, and its name would then
            // lead to the wrong object. This has to come before the reads; one changed name is
            // enough, and one refresh serves them all.
            if (std::ranges::any_of(names,
                                    [&](const char* name) { return blocks.hasChanged(name); }))
                blocks.refresh();
            // The line is gathered first, so that a read that fails prints no part of it.
            std::string line;
            for (const std::string name : names)
                line +=
                    (line.empty() ? "" : "   ") + name + " = " + readValue(session, blocks, name);
            std::printf("%s\n", line.c_str());
            // Reached only when every name has been read and the line is out. A first round that
            // fails leaves it untouched.
            follows = true;
        } while (tools::pause(std::chrono::seconds(1)));
    });
}

/// Where a scale ends below 100, no limit of a new block holds a setpoint beyond it.
void tellIfBeyond(const blocks::Scale& scale, const std::string& tag, float setpoint) {
    // A scale may run downwards, as 80 to 20, so its ends are sorted first: low is 20 and high 80.
    // A setpoint of 90 is told, one of 80 is not, as the ends belong to the scale. One that is no
    // number fails both comparisons and is not told.
    const auto [low, high] = std::minmax<float>({scale.eu0, scale.eu100});
    if (setpoint < low || setpoint > high)
        tell(tag + ": the setpoint is beyond PV_SCALE");
}

/// Says what became of a value of which the block has made another. An order that has been obeyed,
/// and what the process moves, read otherwise by themselves: beside settings, only what stands at a
/// limit counts.
void tellOutcome(Session& session, const Application& all, const Variable& variable,
                 const std::string& name, const Buffer& value) {
    using namespace blocks::names;
    constexpr blocks::ParameterName CHANGING[] = {BLOCK, MODE_BLK, ALARM_SUM, ON_APPLY};
    // A variable named by the bare index of an object may have no parameter behind it, and then
    // nothing says how to judge its value.
    if (!variable.item)
        return;
    const blocks::Parameter& parameter = *variable.item->parameter;
    // A static parameter counts as a setting except for the four above: of those the block changes
    // parts by itself, or they are orders, and a difference would mean nothing.
    const bool isSetting = parameter.isStatic && std::ranges::count(CHANGING, parameter.name) == 0;
    // Only a value with a status can stand at a limit. Writing the STATUS element alone gives less
    // than the size of a float and is left out.
    const bool hasLimits = parameter.type == &blocks::TypeOf<blocks::FloatStatus>::value &&
                           value.size() >= sizeof(befloat);
    if (!isSetting && !hasLimits)
        return;
    const Buffer present = session.read(variable.object);
    // The written value may be shorter than what the object holds. The rest is filled up from what
    // was read, so that only written bytes can differ.
    const Buffer wanted = overlaid(present, value);
    // The status comes before the value, so the last bytes are the value, whether the whole record
    // was written or its VALUE alone.
    const std::size_t size = hasLimits ? sizeof(befloat) : present.size(); // without the status
    const Block& block = *all.owner(variable.object.index);
    // A setting is told at any difference. Any other value needs limit bits in its status as well:
    // 60 written to a setpoint that is held at 50 is told, while one that has merely moved on is
    // not. The status is read from the whole object, as what was written may be the VALUE alone.
    if (!std::ranges::equal(Bytes(present).last(size), Bytes(wanted).last(size)) &&
        (isSetting || session.read(application(variable.object.index))[0] & blocks::LIMITS))
        tell(outcomeOf(name, *variable.item, present, value));
    else if (hasLimits && parameter.name == SP && block.type->indexOf(PV_SCALE) != 0)
        tellIfBeyond(session.read<blocks::Scale>(block.objectOf("PV_SCALE")), block.tag,
                     answered<befloat>(Bytes(wanted).last(size)));
}

/// A block leaves LO only when it next executes, though a person has put it in Man or Auto.
void awaitExecution(Session& session, const Block& block) {
    // Two periods, since the write may come just before or during an execution: at 1000 ms the
    // block has 2 s. A period below one millisecond counts as 0 and gives no wait.
    const std::uint32_t period = session.read<be32>(block.objectOf("BLOCK.PERIOD_OF_EXECUTION"));
    const auto end = Clock::now() + 2 * std::chrono::milliseconds(period / TICKS_PER_MS);
    // Both targets are compared for equality, so one that is joined with a further mode, as Cas
    // with Auto, is not waited for.
    const auto isHeld = [&] {
        const auto [target, actual, permitted, normal] = readModes(session, block);
        return actual == blocks::LO && (target == blocks::MAN || target == blocks::AUTO);
    };
    // The mode is asked first, so a block that is not held costs no delay. The end of the wait
    // does not say whether the block has left LO: the caller's next write finds that out.
    while (isHeld() && Clock::now() < end && !tools::isInterrupted())
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
}

void writeValue(Session& session, const Application& all, const Variable& variable,
                const Buffer& value) {
    try {
        return variable.write(session, value);
    } catch (const Refusal& refusal) {
        // Waiting can only help against the wrong mode. A value out of range would be refused
        // again, and without a parameter there is no block to wait for.
        if (!variable.item || !refusal.is(blocks::WRITE_WRONG_MODE))
            throw;
    }
    awaitExecution(session, *all.owner(variable.object.index));
    // The second try stands outside the handler on purpose of order: whatever it meets goes to the
    // caller, which explains it, and there is no third.
    variable.write(session, value);
}

/// Nothing is written unless all of it is understood.
void writeValues(const Address& module, Arguments arguments) {
    // A name that begins with a digit is an index in the management dictionary. A single one among
    // the arguments makes the whole session that of a configurator; fb:1024 begins with a letter
    // and does not. The cast is needed because isdigit is undefined for negative characters.
    const bool manages = std::ranges::any_of(arguments, [](const char* text) {
        return std::isdigit(static_cast<unsigned char>(*text));
    });
    Session session(identify(module),
                    manages ? Session::Use::Configurator : Session::Use::Operator);
    const Application blocks(session);
    // The first loop only fills this list. Each argument adds one pair or throws, so values[i]
    // belongs to arguments[i] below.
    std::vector<std::pair<Variable, Buffer>> values;
    for (const std::string argument : arguments)
        tools::about(argument, [&] {
            // The first sign separates name and value, so a value may contain others.
            // "LIC.GAIN=1.5" gives LIC.GAIN and 1.5.
            const std::size_t equals = argument.find('=');
            if (equals == argument.npos)
                throw Failure("write it as NAME=VALUE");
            const Variable variable = blocks.parseVariable(argument.substr(0, equals));
            values.emplace_back(variable, variable.parse(argument.substr(equals + 1)));
        });
    // Values go out in the order given, and nothing is taken back: when the third is refused, the
    // first two stay written and those behind it are not tried.
    for (std::size_t i = 0; i < values.size(); ++i)
        tools::about(arguments[i], [&] {
            const auto& [variable, value] = values[i];
            try {
                writeValue(session, blocks, variable, value);
            } catch (Refusal& refusal) {
                // Works on the refusal in flight, which is caught by reference, so that the bare
                // throw passes on the explained one.
                explain(refusal, session, variable, value);
                throw;
            }
            const std::string argument = arguments[i];
            tellOutcome(session, blocks, variable, argument.substr(0, argument.find('=')), value);
        });
    if (manages)
        awaitStorage();
}

// --- changing ------------------------------------------------------------------------------------

void tellOfSetpoints(const Strategy& strategy) {
    // Looks at the file alone, so its remarks come before the module is touched. Blocks without
    // either parameter have nothing to compare.
    for (const Strategy::Block& block : strategy.blocks) {
        const blocks::BlockType& type = *block.type;
        if (type.indexOf(blocks::names::PV_SCALE) == 0 || type.indexOf(blocks::names::SP) == 0)
            continue;
        // The value as a new block would have it, with the file's lines for it laid over. A line
        // for one element, as SP.VALUE = 60, leaves the other elements as they are in first.
        const auto given = [&](const char* name, const auto& first) {
            return overlaidBy(block.settings, parseItem(type, name), joined(first));
        };
        // The scale has to be known before the setpoint, which begins at its lower end. So a block
        // without a line for SP is never told of. With a scale from 0 to 50, SP.VALUE = 60 is.
        const auto scale = answered<blocks::Scale>(given("PV_SCALE", blocks::PERCENT_SCALE));
        const blocks::FloatStatus atBegin{0, scale.eu0};
        tellIfBeyond(scale, block.tag, answered<blocks::FloatStatus>(given("SP", atBegin)).value);
    }
}

void loadStrategy(const Address& module, Arguments arguments) {
    const std::string text = tools::readFile(arguments[0]);
    tools::forFile(arguments[0], [&] {
        // The whole file is parsed before the download begins, so a mistake in its text changes
        // nothing in the module.
        const Strategy strategy = parseStrategy(text);
        tellOfSetpoints(strategy);
        download(module, strategy);
        std::printf("Module %s, device %s: %zu block%s, the schedule runs\n",
                    bsp::dotted(module).c_str(), strategy.tag.c_str(), strategy.blocks.size(),
                    strategy.blocks.size() == 1 ? "" : "s");
        // The output may fail only now, for instance on a full disk, when the module has already
        // changed. The ordinary failure would claim that it goes on as before, so status and text
        // are replaced.
        try {
            tools::flush();
        } catch (Failure& failure) {
            failure.status = UNFINISHED;
            failure.text.insert(0, "the module is as the file says, but ");
            throw;
        }
    });
}

/// Modules without a tag, and busy ones, give no session to ask in: `clear` needs none.
bool runsSchedule(const Device& device) {
    // False also stands for a module that cannot be asked. That costs clear no more than its
    // warning.
    try {
        Session session(device);
        return session.read<hse::ScheduleListCharacteristics>(management(hse::od::SCHEDULE_LIST))
                   .activeDomain != 0;
    } catch (const Failure&) {
        return false;
    }
}

void clear(const Address& module, Arguments) {
    const Device device = identify(module);
    // Has to come before the assignment is cleared: without a tag the module gives no session, and
    // the answer would always be false.
    const bool stopsBlocks = runsSchedule(device);
    clearAssignment(device);
    if (stopsBlocks)
        tell("all blocks stand still until the next file: motors run on, and STOP does nothing");
    awaitStorage();
}

// --- commands ------------------------------------------------------------------------------------

constexpr tools::Command<void(const Address& module, Arguments arguments)> COMMANDS[] = {
    {"find", "", 0, 0, find, "Lists the modules in the module's network."},
    {"show", "", 0, 0, show,
     "Shows the module's blocks with their modes and errors, the pair, I/O\n"
     "modules that are missing, links and schedule."},
    {"download", "FILE", 1, 1, loadStrategy,
     "Makes the module's blocks, links and schedule those of the file, and\n"
     "changes nothing else; \"-\" reads the standard input. After a mistake the\n"
     "module goes on as before, and the exit code is 1. It is 2 when that is\n"
     "not so, and the error says what to do."},
    {"read", "NAME...", 1, ANY, readValues, "Prints values."},
    {"write", "NAME=VALUE...", 1, ANY, writeValues,
     "Changes values, one after the other, and says where a block makes another."},
    {"watch", "NAME...", 1, ANY, watchValues, "Prints values every second, until Ctrl-C."},
    {"alerts", "", 0, 0, [](const Address& module, Arguments) { showAlerts(module); },
     "Prints the alarms that are active, then alarms and events as they come,\n"
     "and confirms them, until Ctrl-C. An alarm that no host has confirmed comes\n"
     "within the RES block's CONFIRM_TIME, 20 s. A module sends them with\n"
     "FEATURE_SEL = 0x8102 in that block (Reports; SAALM and EAALM need none),\n"
     "for priorities from 2 on, and without those in the block's\n"
     "ALARM_SUM.DISABLED, where a new block has its limits."},
    {"blocks", "[TYPE]", 0, 1, listBlocks,
     "Lists the block types, or explains one type's parameters."},
    {"units", "", 0, 0, [](const Address&, Arguments) { listUnits(); },
     "Lists the units and their numbers, which a scale has in UNITS_INDEX."},
    {"clear", "", 0, 0, clear,
     "Takes tag and index from the module; its schedule stops. The blocks stay,\n"
     "but stand still: motors run on, and STOP does nothing. The next file can\n"
     "give it another tag."},
    {"switch-over", "", 0, 0,
     [](const Address& module, Arguments) { switchOver(identify(module)); },
     "Asks the ACTIVE module of a synchronised pair to change roles with its\n"
     "partner."},
};

// Printed through %s, so a percent sign needs no doubling. The raw string ends at the first
// closing bracket that a quotation mark follows, so the text must not contain that pair.
constexpr char NOTES[] = R"(
A file is a text. Example, for the rack that ./run furnishes:

  device TANK 7            # the module's tag, and its index: 1 to 511, each
                           # once in a network
  macrocycle 1000          # ms
  block RACK HC            # a tag and a type; the rack is scanned at each
    IO_TYPE_R0 = 8AI 4AO   # macrocycle's start
    MODE_BLK.TARGET = Auto
  block LT AI at 0         # runs so many ms into the macrocycle
    XD_SCALE = 20 4 1211 2
    L_TYPE = 2
    CHANNEL = 1
    MODE_BLK.TARGET = Auto
  block LIC PID at 100
    SP.VALUE = 60
  link LT.OUT LIC.IN
  publish LT.OUT           # for other modules

When it has been downloaded:

  $ qkrm-rack set 1 12mA
  $ qkrm-blocks read LT.OUT.STATUS LIC.MODE_BLK.ACTUAL
  LT.OUT.STATUS = Good
  LIC.MODE_BLK.ACTUAL = OOS
  $ qkrm-blocks write LIC.GAIN=1.5 'LIC.OUT_SCALE=80 20 1342 1'
  $ qkrm-blocks read LIC.OUT_SCALE.2 300
  LIC.OUT_SCALE.2 = 20
  300 = 10200000

Another module's file takes the published value with "subscribe LIC.IN
TANK/LT.OUT stale 3": the input turns Bad after 3 executions without a new one.
Download the publisher's file first, and the subscriber's again when the tool
says so.

NAME is BLOCK.PARAMETER, with .ELEMENT by name or number for a part of it; or
the index of an object in the management dictionary (600, 350.5) or in that of
the blocks (fb:1024), whose VALUE is its bytes in hexadecimal. The VALUE of a
record is its elements with blanks between them. Modes are OOS, IMan, LO, Man,
Auto, Cas, RCas and ROut, joined by +. In a bit string, bit n has the value 2^n.
Words in brackets behind a number say what it means; "blocks PID" lists them.

)";

void printHelp() {
    std::printf("Usage: qkrm-blocks [--module=ADDRESS] COMMAND ...\n\n"
                "Handles the function blocks of a QKRM module, as an HSE host.\n\n");
    tools::printCommands(COMMANDS);
    std::printf("%s%sThe group is the setting hse-group.\n", NOTES, tools::WHICH_MODULE);
}

void execute(Arguments arguments) {
    // Options are taken out first, since the command is looked for in what is left, and then gets
    // the rest as its own arguments.
    tools::Option module{"--module", "ADDRESS"};
    tools::takeOptions({&module, 1}, arguments);
    const auto& command = tools::takeCommand(COMMANDS, arguments);
    // Done for every command, also for blocks and units, which do not use the address.
    const Address address = tools::moduleAt(module);
    try {
        command.run(address, arguments);
    } catch (Refusal& refusal) {
        // Asked only after a refusal, so other runs pay nothing for it. The hint is added to the
        // exception itself, which then goes on with its type and status.
        if (isStandby(identify(address)))
            refusal.text += tools::STANDBY_REFUSES;
        throw;
    }
}

} // namespace

int main(int count, char** values) {
    return tools::run(execute, printHelp, count, values);
}
