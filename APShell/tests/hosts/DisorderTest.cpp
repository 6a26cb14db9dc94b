// A plant in disorder: its values, modules, modes, links and hosts change at random moments, and
// the module restarts in between. Whenever that has calmed down, rules must hold that know nothing
// of what happened. A new rule is a line in RULES.
//
// The test is brief and always the same, unless MOMENTS or SEED in the environment say otherwise.

#include "Peer.h"

#include <APShell/Alerts.h>
#include <APShell/Shell.h>
#include <OwnRack.h>
#include <blocks/AlarmReports.h>
#include <blocks/FBAccess.h>
#include <blocks/Resource.h>
#include <blocks/names/Device.h>
#include <blocks/names/Io.h>
#include <rackio/ModuleAreas.h>
#include <rackio/ModuleBus.h>

#include <functional>
#include <map>
#include <random>
#include <set>

using namespace blocks::names;
using namespace shell;
using blocks::Alert;
using blocks::AlertMessage;
using blocks::Block;

namespace {

// As the first base class of Disorder it is constructed before PeerTest, so the rack has its
// module and the I/O areas are set up before the peer and the fixture's own constructor begin.
struct InputRack {
    InputRack() {
        rack->plug(0, 0, backplane::ModuleType::AI8);
        IMBInit();
        IOSInitPointerMioAreas(StartKind::Cold);
    }
    const OwnRack rack;
};

/// What an alert host shows.
struct Screen {
    /// By the alarm's OD index the subcodes that it was told of, until it is told the end.
    std::map<std::uint16_t, std::set<int>> alarms;
    /// By the block's OD index the static revision that it knows.
    std::map<std::uint16_t, int> revisions;
};

/// A measured value feeds a controller. Both have alarms at 70 and 90 %; the values are 10, 50, 80
/// and 95.
class Disorder : public InputRack, public PeerTest {
protected:
    static constexpr std::uint16_t RESOURCE = 1200;
    // In percent. A level of 80 passes the first limit and 95 passes both, while 10 and 50 pass
    // neither unless an event lowers the limit to 30.
    static constexpr float HIGH = 70, VERY_HIGH = 90;

    Disorder() {
        // Two report sources are opened because an event moves the alert link between VCR and VCR
        // + 1.
        connect(SessionKind::ReportSource, VcrKind::LocalReportSource);
        connect(SessionKind::ReportSource, VcrKind::LocalReportSource, 1);
        hc = make(blocks::kHcBlock);
        ai = make(blocks::kAiBlock);
        set(hc, IO_TYPE_R0, "07000000");
        set(ai, XD_SCALE, digitsOf(blocks::Scale{20.0f, 4.0f, 1211, 2}));
        set(ai, L_TYPE, "02");
        set(ai, CHANNEL, "0001");
        setUp(ai);
        setUp(PID);
        set(RESOURCE, CONFIRM_TIME, words({64000}));
        set(RESOURCE, ALARM_SUM, "0000", 4);
        set(RESOURCE, FEATURE_SEL, digitsOf(blocks::bits16{blocks::FEATURE_REPORTS}));
        turn(hc, blocks::AUTO);
        run({hc, ai, PID});
        // The link for alerts is written after the blocks are configured, and the revisions are
        // read with it, so that the host starts from the present state.
        alertLink(VCR);
        EXPECT_EQ(link(1, LinkService::Local, at(ai, OUT), at(PID, IN)), "ok");
    }

    void set(std::uint16_t block, blocks::ParameterName name, const std::string& value,
             std::uint32_t subindex = 0) {
        EXPECT_EQ(application.write(at(block, name), value, subindex), "ok") << name.text;
    }
    // Element 1 of the mode is written, while the rules look at the actual mode, which may differ.
    void turn(std::uint16_t block, std::uint8_t mode) {
        set(block, MODE_BLK, digitsOf(blocks::bits8{mode}), 1);
    }
    // Used for the first configuration and again for a replaced PID. Priorities 4 and 5 are above
    // the bound of 2 from which isReported() expects an alarm to be shown, and zero in element 4
    // of ALARM_SUM leaves no alarm disabled.
    void setUp(std::uint16_t block) {
        set(block, HI_LIM, digitsOf(befloat{HIGH}));
        set(block, HI_HI_LIM, digitsOf(befloat{VERY_HIGH}));
        set(block, HI_PRI, "04");
        set(block, HI_HI_PRI, "05");
        set(block, ALARM_SUM, "0000", 4);
        turn(block, blocks::AUTO);
    }
    void alertLink(std::uint16_t vcr) {
        // VCR 0 stands for no link: the service becomes None and the link is deleted.
        const LinkObject link{0, 0, vcr, 0, vcr ? LinkService::Alert : LinkService::None, 0};
        EXPECT_EQ(application.write(FIRST_LINK_INDEX, digitsOf(link)), "ok");
        // Changes made while the link was gone or led elsewhere may never have reached the host,
        // so it reads the revisions afresh.
        readRevisions();
    }
    // The host's screen is kept on purpose: after a warm start it must still come to agree with
    // the module.
    void restart() {
        blocks::FBPowerUp();
        APShellInit(StartKind::Warm);
    }
    void replaceController() {
        // The block is taken out of service first, and the random wait lets some of its alerts go
        // out, or none, before it is deleted.
        turn(PID, blocks::OOS);
        wait(below(3000));
        const std::string item = words({blocks::kPidBlock.ddItem});
        EXPECT_EQ(application.write(ACTION_INDEX, "02" + item + "0001"), "ok");
        // Takes every alert still on its way. One that arrived after the next step would put an
        // alarm of the deleted block back on the screen.
        while (watch(1)) {
        }
        // The host itself drops the alarms within the index range of the deleted block, so that
        // they are not held against its successor.
        std::erase_if(screen.alarms, [](const auto& alarm) {
            return alarm.first >= PID && alarm.first < PID + blocks::PARAMETER_ROOM;
        });
        EXPECT_EQ(application.write(ACTION_INDEX, "01" + item + "0000"), "ok");
        // The new block has a revision of its own, which may be lower than the old one. watch()
        // keeps the larger of two, so the old number has to be overwritten.
        readRevisions();
        setUp(PID);
        // The link from the AI is written again for the new block, after its parameters.
        EXPECT_EQ(link(1, LinkService::Local, at(ai, OUT), at(PID, IN)), "ok");
    }
    void stopReports() {
        set(RESOURCE, FEATURE_SEL, digitsOf(blocks::bits16{0}));
        wait(below(3000));
        set(RESOURCE, FEATURE_SEL, digitsOf(blocks::bits16{blocks::FEATURE_REPORTS}));
        // What changed while reports were off was not announced, so the host catches up by
        // reading.
        readRevisions();
    }
    void disableAlarms(std::uint16_t block) {
        set(block, ALARM_SUM, "FFFF", 4);
        wait(below(3000));
        set(block, ALARM_SUM, "0000", 4);
    }

    // --- the host --------------------------------------------------------------------------------

    /// Takes what an alert says and confirms it; false when none comes in that time.
    bool watch(std::uint32_t ms, bool promptly = false) {
        const std::string alert = heard(ms);
        if (alert.empty())
            return false;
        const Datagram bytes = hex(alert);
        ByteReader in(bytes);
        // The position among the alert objects, 0 to 2, decides which layout the rest has.
        const auto object = in.take<EventParameters>().index - ALERT_OBJECTS.first;
        const auto head = in.take<AlertHead>();
        const int code = in.take<be16>();
        // Between the code and the relative index the first object carries a float, the second one
        // byte and the third nothing.
        in.skip(std::array<std::size_t, 3>{sizeof(befloat), 1, 0}[object]);
        // The index of the block plus the relative index of the parameter is the alarm's OD index,
        // the key that the rules look it up by.
        const auto alarm = static_cast<std::uint16_t>(head.block + in.take<be32>());
        int& revision = screen.revisions[static_cast<std::uint16_t>(head.block)];
        if (head.messageType == static_cast<int>(AlertMessage::UpdateEvent))
            revision = std::max(revision, code); // an old alert may be repeated
        else if (head.messageType == static_cast<int>(AlertMessage::Raised))
            screen.alarms[alarm].insert(code);
        else
            screen.alarms.erase(alarm);
        // A host may confirm late, after others have, and again.
        unconfirmed.push_back(alert.substr(0, 16));
        // Unless asked to be prompt, the host confirms in two of three cases and otherwise leaves
        // the event for later.
        if (promptly || below(3) > 0)
            confirm();
        return true;
    }
    // Confirms everything collected so far, also what was confirmed before: in one of three cases
    // the list is kept, so the same events are sent again. The answers are not looked at, since a
    // repeated confirmation need not be accepted.
    void confirm() {
        for (const std::string& event : unconfirmed)
            application.ask(FMS_ACKNOWLEDGE_EVENT_NOTIFICATION, event);
        if (below(3) > 0)
            unconfirmed.clear();
    }
    /// A host that begins to watch reads for itself what nobody has told it.
    void readRevisions() {
        for (const std::uint16_t block : {RESOURCE, hc, ai, PID})
            screen.revisions[block] = std::stoi(application.read(at(block, ST_REV)), nullptr, 16);
    }
    /// Until the host has heard nothing new for some seconds.
    void calmDown() {
        // Each alert is confirmed at once, and five seconds of silence end the loop. The bound of
        // 1000 turns an endless repetition into a failure. The assertion leaves this function but
        // not the test, which goes on to the rules.
        int alerts = 0;
        while (watch(5000, true))
            ASSERT_LT(++alerts, 1000) << "a host hears no end of them";
    }
    /// Time passes; the host misses some alerts.
    void wait(std::uint32_t ms) {
        // The last step may run past the end, as each lasts from 1 to ms milliseconds counted from
        // its own start. With 0 the loop is not entered.
        for (const std::uint32_t end = RTOS_GetTicks() + ms; RTOS_GetTicks() < end;)
            if (below(3) > 0) {
                watch(1 + below(ms));
            } else {
                RTOS_Sleep(1 + below(ms));
                // Whatever arrived during the sleep is taken from the peer without reaching the
                // screen, and it stays unconfirmed. The module has to repeat it for the rules to
                // hold.
                peer.latest();
            }
    }

    // Gives 0 to limit - 1, so below(3) > 0 is true in two of three cases. A limit of 0 would
    // divide by zero and gives 0 instead.
    std::uint32_t below(std::uint32_t limit) {
        return limit ? static_cast<std::uint32_t>(random()) % limit : 0;
    }

    std::uint16_t hc, ai;
    Screen screen;
    std::vector<std::string> unconfirmed;
    // This generator yields the same numbers for the same seed everywhere, so a failing course can
    // be tried again with its SEED.
    std::mt19937 random{fromEnvironment("SEED", 1)};
};

// --- rules ---------------------------------------------------------------------------------------

/// Answers what is wrong, or nothing.
using Rule = std::string (*)(const Screen& screen);

/// Visits every alarm with its block and relative index.
template <typename Visit>
void forEachAlarm(Visit visit) {
    // The relative index runs up from 0 until the type knows no such parameter, which ends the
    // block. A vacant slot is passed over by the loop's condition.
    for (std::uint8_t slot = 0; slot < blocks::BLOCK_SLOTS; ++slot)
        for (std::uint16_t i = 0; blocks::isOccupied(slot); ++i) {
            const Block block = blocks::blockAt(slot);
            const blocks::Parameter* parameter = block.type.find(i);
            if (!parameter)
                break;
            if (parameter->alert != Alert::None)
                visit(block, i, parameter->alert);
        }
}

template <typename T>
T valueOf(const Block& block, blocks::ParameterName name) {
    // The value starts out as zero, because the result of the read is not checked.
    T value{};
    blocks::readParameter(block.slot, block.type.indexOf(name), blocks::SUB_WHOLE, value);
    return value;
}

/// Whether the block has reason for the alarm now; none when it does not look.
std::optional<bool> hasReason(const Block& block, Alert kind) {
    // There are three answers: yes means the alarm must be shown, no that it must not, and none
    // that the rule says nothing.
    const bool runs = block.staticArea.mode.actual != blocks::OOS;
    const bool controls = block.type.ddItem == blocks::kPidBlock.ddItem;
    const auto exceeds = [&](blocks::ParameterName limit) -> std::optional<bool> {
        // A PID whose input is not good does not judge its limits, so an alarm may stand or be
        // absent until the input recovers.
        if (runs && controls && valueOf<blocks::FloatStatus>(block, IN).status < blocks::GOOD)
            return {};
        // The PID compares its PV with the limits, the AI its OUT.
        const float value = valueOf<blocks::FloatStatus>(block, controls ? PV : OUT).value;
        // A block out of service has no reason for a limit alarm, whatever its value. Otherwise
        // reaching the limit is enough: at 80 with limits of 70 and 90 the answer is yes for Hi
        // and no for HiHi.
        return runs && value >= valueOf<befloat>(block, limit);
    };
    switch (kind) {
    case Alert::Hi:
        return exceeds(HI_LIM);
    case Alert::HiHi:
        return exceeds(HI_HI_LIM);
    case Alert::Block:
        // Out of service the errors are left open instead of denied, unlike the limit alarms.
        return runs ? std::optional(block.dynamicArea.blockErr != 0) : std::nullopt;
    default:
        return false;
    }
}

// An alarm with a priority of 0 or 1 need not reach the host. Kinds other than Hi and HiHi have no
// priority here and count as reported.
bool isReported(const Block& block, Alert kind) {
    const auto priority = [&](blocks::ParameterName name) {
        return valueOf<std::uint8_t>(block, name);
    };
    return kind == Alert::Hi ? priority(HI_PRI) >= 2
                             : kind != Alert::HiHi || priority(HI_HI_PRI) >= 2;
}

std::string hostsSeeEveryAlarmThatLastsAndNoOther(const Screen& screen) {
    std::string wrong;
    forEachAlarm([&](const Block& block, std::uint16_t parameter, Alert kind) {
        const std::uint16_t index = blocks::FbsGetIdxFromPosAndRelIdx(block.slot, parameter);
        const auto shown = screen.alarms.find(index);
        const std::optional<bool> reason = hasReason(block, kind);
        // A low priority excuses an alarm that is missing, but not one that is still shown without
        // reason. That case goes on to the comparison.
        if (!reason || (*reason && !isReported(block, kind)))
            return;
        if (*reason != (shown != screen.alarms.end()))
            wrong += std::string(block.type.mnemonic) + "." +
                     block.type.find(parameter)->name.text +
                     (shown == screen.alarms.end() ? " is not shown; " : " is still shown; ");
        // The subcodes matter for block errors alone, and a missing alarm has been noted already.
        if (kind != Alert::Block || shown == screen.alarms.end())
            return;
        // Each error bit that is set must have been told by its number: 0x0008 asks for subcode 3.
        // Subcodes whose error has gone are not held against the host, as they stay until the
        // whole alarm ends.
        for (int number = 0; number < 16; ++number)
            if ((block.dynamicArea.blockErr >> number & 1) && !shown->second.contains(number))
                wrong += std::string(block.type.mnemonic) + "'s error " + std::to_string(number) +
                         " is not shown; ";
    });
    return wrong;
}

std::string hostsKnowOfEveryChange(const Screen& screen) {
    std::string wrong;
    // Goes through the blocks whose revision the host has read or heard of, and compares with the
    // block itself. One that is out of service is passed over.
    for (const auto& [index, revision] : screen.revisions) {
        const Block block = blocks::blockAt(blocks::FbsGetBlockPos(index));
        if (block.staticArea.mode.actual != blocks::OOS && block.staticArea.stRev != revision)
            wrong += std::string(block.type.mnemonic) + " was changed unheard; ";
    }
    return wrong;
}

constexpr Rule RULES[] = {hostsSeeEveryAlarmThatLastsAndNoOther, hostsKnowOfEveryChange};

// --- the test ------------------------------------------------------------------------------------

TEST_F(Disorder, LeavesNoTraceOnceItIsOver) {
    const auto anyMode = [&] {
        return std::array{blocks::OOS, blocks::MAN, blocks::AUTO}[below(3)];
    };
    // The text goes into the course that a failure prints, so it should tell the events apart.
    const struct {
        const char* what;
        std::function<void()> happens;
    } events[] = {
        {"the level changes",
         [&] { rack->set(1, std::array{10, 50, 80, 95}[below(4)], backplane::Unit::Percent); }},
        {"the module falls silent or answers again", [&] { rack->silence(0, 0, below(2)); }},
        {"the AI changes its mode", [&] { turn(ai, anyMode()); }},
        {"the PID changes its mode", [&] { turn(PID, anyMode()); }},
        {"a priority changes",
         [&] {
             set(below(2) ? ai : PID, below(2) ? HI_PRI : HI_HI_PRI,
                 digitsOf(std::uint8_t(below(4))));
         }},
        {"a limit moves",
         [&] {
             set(below(2) ? ai : PID, HI_LIM,
                 digitsOf(befloat{std::array{HIGH, 30.0f, INFINITY}[below(3)]}));
         }},
        {"a host confirms late", [&] { confirm(); }},
        {"an operator acknowledges",
         [&] { set(below(2) ? ai : PID, below(2) ? HI_ALM : HI_HI_ALM, "01", 1); }},
        {"the resource rests or runs",
         [&] { turn(RESOURCE, below(2) ? blocks::OOS : blocks::AUTO); }},
        {"the alert link changes", [&] { alertLink(VCR + below(2)); }},
        {"the alert link is deleted", [&] { alertLink(0); }},
        {"the module restarts", [&] { restart(); }},
        {"the PID is replaced", [&] { replaceController(); }},
        {"the PID is tuned", [&] { set(PID, GAIN, digitsOf(befloat(1.0f + float(below(9))))); }},
        {"no reports are wanted for a while", [&] { stopReports(); }},
        {"the AI's alarms are disabled for a while", [&] { disableAlarms(ai); }},
    };
    std::string course;
    for (unsigned long moment = 0, moments = fromEnvironment("MOMENTS", 60); moment < moments;
         ++moment) {
        // The course names the events of this moment alone. Levels, limits, priorities and links
        // carry over from earlier ones, so a failure may need the same seed and all moments before
        // it to occur again.
        course.clear();
        management.read(od::SCHEDULE_ACTIVATION); // or else its VCR expires
        // In two of three moments the blocks are sent back to AUTO, so that they do not spend most
        // of the test in modes the rules say little about. In the third they keep the mode they
        // were left in.
        if (below(3) > 0)
            for (const std::uint16_t block : {RESOURCE, ai, PID})
                turn(block, blocks::AUTO);
        for (std::uint32_t i = 1 + below(5); i > 0; --i) {
            const auto& event = events[below(std::size(events))];
            course += std::string(event.what) + "; ";
            event.happens();
            // Half of the pauses are under 200 ms, so that events overlap, and the others last up
            // to three seconds, so that alerts can go out in between.
            wait(below(below(2) ? 200 : 3000));
        }
        // Without a link the host would hear nothing and could not catch up, so a deleted one is
        // restored before calm is awaited.
        if (asLinkObject[0].service == LinkService::None)
            alertLink(VCR);
        // The rules hold for a plant at rest, so they are checked after the alerts have ceased.
        calmDown();
        for (const Rule rule : RULES)
            ASSERT_EQ(rule(screen), "") << "at moment " << moment << " after: " << course;
    }
}

} // namespace
