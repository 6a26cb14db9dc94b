// The profile of the setpoint generator, and its position in it.
//
// Segment n, from 1, leads from START_VAL[n - 1] to START_VAL[n] in DURATION[n - 1] seconds. The
// program ends before the first segment without a duration. The first segment may begin at BKCAL_IN
// instead, and then has a slope or a length of its own. So has a segment whose duration is changed
// while it runs, and a first one whose values are: OUT goes on from where it is.
#pragma once

#include <blocks/LimitAlarms.h>

#include <limits>
#include <optional>

namespace blocks::spg {

inline constexpr std::uint8_t SEGMENTS = 10;

/// START_TYPE
enum StartType : std::uint8_t { AT_START_VAL = 1, KEEPING_DURATION, KEEPING_SLOPE };
/// PAUSE_CAUSE
enum PauseCause : std::uint8_t { NOT_IN_AUTO = 1, PAUSE_INPUT = 2, DEVIATION = 4 };
/// SPG_STATE
enum State : std::uint8_t { NEW = 0, READY, RUNNING, PAUSED, FINISHED };

struct SpgStatic : DeviationStatic {
    Scale outRange = PERCENT_SCALE;
    bits16 statusOpts = 0;
    Points<SEGMENTS + 1> startVal{};
    Points<SEGMENTS> duration{};
    std::uint8_t timeUnits = 0; ///< for hosts: all times are seconds
    std::uint8_t startType = 0;
    std::uint8_t autoCycle = 0;
    befloat balTime = 0.0f;
    befloat outageLim = 0.0f;
};

struct SpgDynamic : DeviationDynamic {
    FloatStatus out = NO_VALUE;
    FloatStatus preOut = NO_VALUE;
    FloatStatus bkcalIn = NO_VALUE;
    DiscreteStatus start = NO_DISCRETE_VALUE;
    DiscreteStatus pause = NO_DISCRETE_VALUE;
    DiscreteStatus resetIn = NO_DISCRETE_VALUE;
    DiscreteStatus stepPosn = NO_DISCRETE_VALUE; ///< the segment, 0 before a start
    FloatStatus timePosn = NO_VALUE;
    FloatStatus timePosnT = NO_VALUE;
    FloatStatus stepAsFloat = NO_VALUE;
    std::uint8_t pauseCause = 0;
    std::uint8_t command = 0;
    std::uint8_t state = NEW;
    std::uint8_t previousStart = 0;
    std::uint8_t started = 0;
    std::uint8_t atBeginning = 0; ///< nobody has moved the position since a reset

    // Seconds. In single precision they would stand still after some weeks.
    bedouble inSegment = 0.0;   ///< TIME_POSN in full
    bedouble inProgram = 0.0;   ///< TIME_POSN_T in full
    bedouble segmentLeft = 0.0; ///< HAS_ENDED behind the last segment
    bedouble slope = 0.0;       ///< to the segment's end; its own where the profile has another

    // While OUT returns to the profile, the position stands still.
    std::uint8_t balancing = 0;
    bedouble balanceLeft = 0.0;
    befloat balanceRate = 0.0f;
};

/// Of an instance, for the length of one call.
class Program {
public:
    explicit Program(const BlockOf<SpgStatic, SpgDynamic>& block)
        : _s(block.s), _d(block.d), _dt(periodOf(block) / 32000.0) {}

    /// Where the program is at the position, if that lies in a segment.
    std::optional<float> value() const;

    /// The present segment by the recipe, and where the program is.
    struct Course {
        float duration;
        double slope;
        float value;
    };
    Course course() const;
    /// After a change of the recipe. The profile's new values hold at once; but with a new
    /// duration, and in a first segment that has begun, OUT goes on from where it is, and arrives
    /// at the segment's end when the time is over. A new duration makes it no faster than the new
    /// segment.
    void goOn(const Course& before);

    /// Goes to the beginning, as START_TYPE has it. False, with nothing changed, without a segment.
    bool FindOutStartOption();
    /// One execution of the running program; at its end the state becomes FINISHED.
    void advance();
    /// One in which the process deviates: the position stands still, and OUT is the program's value
    /// there. A return to it goes on only towards the process.
    void holdTime();
    /// It has run to its end, and nobody has moved its position since. Whatever its recipe becomes,
    /// it stays there.
    bool hasEnded() const { return _d.segmentLeft == HAS_ENDED; }
    /// Lets OUT go from `present` to `target` within BAL_TIME before the program goes on.
    void SetBalTime(float target, float present);
    /// Brings PRE_OUT to where the program goes on, and lets OUT return there.
    void rejoin();
    /// The profile at the position; before it, its beginning; and PRE_OUT behind its last segment,
    /// where the program is at its end.
    float continuation() const;

    void moveTo(std::uint8_t segment, double seconds = 0);
    /// To the beginning of the segment in which the time lies. Behind the program that is the first
    /// one without a duration, or the end of the tenth.
    void CalcStepTime(float secondsInProgram);

private:
    static constexpr double HAS_ENDED = -std::numeric_limits<double>::infinity();

    /// 0 for a segment that does not exist.
    float durationOf(int segment) const;
    double slopeOf(int segment) const;
    /// Where the slope leads to the segment's end in the time that is left.
    float onRamp() const;
    bool hasOwnSlope() const { return _d.slope != slopeOf(_d.stepPosn.value); }
    double GetElapsedTime() const;
    void setTimes(double inSegment, double inProgram);
    void setTimeInSegment(double seconds);
    void show(double value);
    void beginAt(float from);
    void UpdateTimer();
    void BalTime();

    const SpgStatic& _s;
    SpgDynamic& _d;
    double _dt;
};

} // namespace blocks::spg
