// The position is the segment and the time in it. Slope and time left follow from it whenever it is
// moved; only the start of the first segment, and what the segment before has overrun, give them
// other values.

#include "control/SetpointProgram.h"

#include <blocks/ModeCalc.h>

#include <cmath>

namespace blocks::spg {

namespace {

/// What is left of a time after rounding errors alone, in seconds.
constexpr double NO_TIME = 1e-6;

} // namespace

float Program::durationOf(int segment) const {
    return segment >= 1 && segment <= SEGMENTS ? _s.duration[segment - 1].get() : 0;
}

double Program::slopeOf(int segment) const {
    const double duration = durationOf(segment);
    return duration > 0 ? (_s.startVal[segment] - _s.startVal[segment - 1]) / duration : 0;
}

float Program::onRamp() const {
    return static_cast<float>(_s.startVal[_d.stepPosn.value] -
                              _d.slope * std::max(0.0, _d.segmentLeft.get()));
}

std::optional<float> Program::value() const {
    const int segment = _d.stepPosn.value;
    const float duration = durationOf(segment);
    if (!(duration > 0))
        return std::nullopt;
    const float from = _s.startVal[segment - 1], to = _s.startVal[segment],
                time = std::min<float>(_d.timePosn.value, duration);
    const float value = hasOwnSlope() ? onRamp() : (to - from) * time / duration + from;
    return isNumber(value) ? std::optional(value) : std::nullopt;
}

Program::Course Program::course() const {
    const int segment = _d.stepPosn.value;
    return {durationOf(segment), slopeOf(segment), continuation()};
}

void Program::goOn(const Course& before) {
    const int segment = _d.stepPosn.value;
    const double duration = durationOf(segment), slope = slopeOf(segment);
    // An operator in Man may have moved the position, and is shown the recipe's value there. Only a
    // start at the process lies before the segment, where the recipe has none.
    const bool isRamp = segment == 1 && ((_s.mode.actual & (AUTO | IMAN)) || _d.inSegment < 0);
    if (duration == before.duration && _d.slope == before.slope) {
        _d.slope = slope;
        // While OUT is held or returns, it takes a value nearer to the process: that puts a mistake
        // right.
        const bool isPutRight =
            (_d.balancing || (_d.pauseCause & DEVIATION)) && _d.inSegment >= 0 &&
            std::abs(continuation() - _d.bkcalIn.value) < std::abs(before.value - _d.bkcalIn.value);
        if (!isRamp || isPutRight || value() == before.value)
            return;
    }
    if (hasEnded() || !(duration > 0 && std::isfinite(duration)))
        return;
    if (!_d.started) {
        _d.slope = slope;
        _d.segmentLeft = std::max(0.0, duration - _d.inSegment);
        return;
    }
    const double way = _s.startVal[segment] - before.value;
    if (duration != before.duration) {
        const double left = duration - _d.inSegment;
        const double shortest = std::abs(way) / std::max(std::abs(slope), std::abs(_d.slope));
        _d.segmentLeft = std::max(left, std::isfinite(shortest) ? shortest : 0.0);
        if (_d.segmentLeft != left)
            setTimeInSegment(duration - _d.segmentLeft);
    }
    _d.slope = _d.segmentLeft > 0 ? way / _d.segmentLeft : 0;
}

double Program::GetElapsedTime() const {
    const bool finished = _d.state == FINISHED;
    const int present = finished ? SEGMENTS + 1 : _d.stepPosn.value;
    double sum = finished ? 0 : _d.inSegment.get();
    for (int segment = 1; segment < present && durationOf(segment) != 0; ++segment)
        sum += durationOf(segment);
    return sum;
}

void Program::setTimes(double inSegment, double inProgram) {
    _d.timePosn.value = static_cast<float>(_d.inSegment = inSegment);
    _d.timePosnT.value = static_cast<float>(_d.inProgram = inProgram);
}

void Program::setTimeInSegment(double seconds) {
    _d.inSegment = seconds;
    setTimes(seconds, GetElapsedTime());
}

/// What is no number leaves the outputs where they are.
void Program::show(double value) {
    if (isNumber(static_cast<float>(value)))
        _d.preOut.value = static_cast<float>(value);
    _d.out.value = _d.preOut.value;
}

void Program::moveTo(std::uint8_t segment, double seconds) {
    _d.atBeginning = false;
    _d.stepPosn.value = segment;
    setTimeInSegment(seconds);
    _d.slope = slopeOf(segment);
    _d.segmentLeft = std::max(0.0, durationOf(segment) - seconds);
}

void Program::CalcStepTime(float secondsInProgram) {
    std::uint8_t segment = 1;
    float rest = secondsInProgram;
    while (durationOf(segment) != 0 && rest > durationOf(segment))
        rest -= durationOf(segment++);
    if (segment > SEGMENTS)
        moveTo(SEGMENTS, durationOf(SEGMENTS));
    else
        moveTo(segment);
    setTimes(_d.inSegment, secondsInProgram);
}

float Program::continuation() const {
    const bool begins = _d.stepPosn.value == 0 && durationOf(1) != 0 && isNumber(_s.startVal[0]);
    return value().value_or(begins ? _s.startVal[0].get() : _d.preOut.value.get());
}

void Program::rejoin() {
    if (!hasEnded() && (value() || _d.started))
        _d.preOut.value = continuation();
    SetBalTime(_d.preOut.value, _d.out.value);
}

/// The first segment from another value than its own.
void Program::beginAt(float from) {
    const double duration = durationOf(1), way = _s.startVal[1] - from;
    if (_s.startType == KEEPING_DURATION) {
        _d.slope = way / duration;
    } else if (_d.slope != 0) {
        _d.slope = std::copysign(_d.slope.get(), way);
        _d.segmentLeft = way / _d.slope;
        setTimes(duration - _d.segmentLeft, duration - _d.segmentLeft);
    } else {
        return; // a level segment leads nowhere
    }
    show(from);
}

bool Program::FindOutStartOption() {
    if (durationOf(1) == 0)
        return false;
    moveTo(1);
    setTimes(0, 0);
    const float first = _s.startVal[0];
    if (_s.startType == AT_START_VAL && _d.balancing) {
        if (isNumber(first))
            _d.preOut.value = first;
        SetBalTime(first, _d.out.value);
        return true;
    }
    _d.balancing = false;
    show(first);
    if (_s.startType != AT_START_VAL && durationOf(1) > 0 &&
        isUsable(trueStatus(_d.bkcalIn), _s.statusOpts))
        beginAt(_d.bkcalIn.value);
    return true;
}

/// What a segment has overrun is taken off the next. One that loses its duration while it runs
/// keeps the time that it had left, and ends itself. Only a position without any lies behind the
/// end of the program.
void Program::UpdateTimer() {
    const std::uint8_t segment = _d.stepPosn.value;
    const bool isBehindEnd = segment != 0 && durationOf(segment) == 0 && _d.segmentLeft == 0;
    _d.segmentLeft -= _dt;
    if (_d.segmentLeft > NO_TIME)
        return setTimes(_d.inSegment + _dt, _d.inProgram + _dt);
    const float next = isBehindEnd ? 0 : durationOf(segment + 1);
    if (next != 0 && isNumber(next)) {
        const double left = _d.segmentLeft + next;
        moveTo(segment + 1);
        _d.segmentLeft = left;
    } else {
        _d.state = FINISHED;
        setTimeInSegment(durationOf(segment));
    }
}

void Program::SetBalTime(float target, float present) {
    _d.balancing = _s.balTime > 0 && target != present && isNumber((target - present) / _s.balTime);
    _d.balanceLeft = _s.balTime.get();
    _d.balanceRate = _d.balancing ? (target - present) / _s.balTime : 0;
}

/// Its last step lands on the program, which goes on from there.
void Program::BalTime() {
    _d.balanceLeft -= _dt;
    if (_d.balanceLeft > NO_TIME) {
        if (const auto out = static_cast<float>(_d.out.value + _d.balanceRate * _dt); isNumber(out))
            _d.out.value = out;
        return;
    }
    _d.balancing = false;
    if (hasEnded())
        return show(_d.preOut.value);
    const std::uint8_t segment = _d.stepPosn.value;
    if (segment == 0) {
        moveTo(1);
    } else if (durationOf(segment) != 0) {
        _d.segmentLeft = std::max(0.0, durationOf(segment) - _d.inSegment);
    }
    show(value().value_or(_d.preOut.value));
}

void Program::holdTime() {
    if (!_d.balancing)
        show(hasEnded() ? _d.preOut.value.get() : continuation());
    else if ((_d.bkcalIn.value - _d.out.value) * _d.balanceRate > 0)
        BalTime();
}

void Program::advance() {
    if (_d.balancing)
        return BalTime();
    if (hasEnded()) {
        _d.state = FINISHED;
        return show(_d.preOut.value);
    }
    UpdateTimer();
    _d.started = true;
    show(hasOwnSlope() ? onRamp() : value().value_or(_d.preOut.value));
    if (_d.state == FINISHED)
        _d.segmentLeft = HAS_ENDED;
}

} // namespace blocks::spg
