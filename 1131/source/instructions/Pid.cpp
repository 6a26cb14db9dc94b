// The basic PID controller. It works in hundredths of a percent.

#include "instructions/Floats.h"
#include "instructions/PidLaw.h"
#include "instructions/Rows.h"

namespace ladder {
namespace {

struct Controller {
    Bool manual{"manual"};
    FloatD out{"output"};
    FloatS setpoint{"setpoint"}, measurement{"measurement"}, manualValue{"output in manual"};
    FloatS gain{"gain"}, bias{"bias in percent"};
    FloatS low{"low limit of the integration"}, high{"high limit of the integration"};
    FloatS integralTime{"integral time in min"}, derivativeTime{"derivative time in min"};
    Bool inManual{OWN_MEMORY};
    PidForm form;
    LongS bumpless{"bumpless type. By hand the output is: 0 the bias, 1 and 3 \"output in "
                   "manual\", 2 P + bias. Automatic goes on: 0 and 1 from there, 2 with \"output "
                   "in manual\" added, 3 with P added"};
    Bool hundredths{"values in hundredths of a percent"};
    PidMemory memory;

    /// What one execution works with.
    struct Values {
        float manual, bias, error, p;
        PidChanges changes;
    };

    // Integral and offset outlast a pause. With inManual off, coming back in automatic makes no
    // bumpless handover, and coming back in manual starts with its first scan again.
    void disable() const {
        inManual = BOOL_OFF;
        memory.pause();
    }
    void run(const CLadder& ladder) const {
        if (nvol1131.sVar1131.ulFirstScan) {
            memory.clear();
            out = 0;
        }
        // A bool kept through a stop would otherwise send leaveManual to work with a manual value
        // that has been cleared.
        if (memory.isCleared())
            inManual = BOOL_OFF;
        // Once in a scan, and before the pause below: reading exchanges the remembered error and
        // measurement for the new ones.
        Values v = read();
        // Without a finite P the handover waits: inManual stays on, the branch below passes NAN to
        // put, and the output holds.
        if (inManual == BOOL_ON && manual == BOOL_OFF && std::isfinite(v.p))
            leaveManual(v);
        if (!std::isfinite(v.error))
            memory.pause();
        if (inManual == BOOL_ON) {
            put(clamped(manual ? manualOutput(v) : NAN));
        } else if (manual == BOOL_ON) {
            // The first scan in manual puts the manual value whatever the bumpless type;
            // manualOutput chooses from the next scan on.
            inManual = BOOL_ON;
            put(v.manual);
        } else {
            put(clamped(control(v, static_cast<float>(ladder.lScanDelta))));
        }
        // Comes last, since leaveManual needs the value of the scan before. It is done in
        // automatic too, or isCleared would take a running controller for a stopped one.
        memory.manual.remember(v.manual);
    }

    Values read() const {
        const float scale = hundredths ? 1 : 100;
        const float pv = measurement * scale, error = form.error(setpoint * scale, pv);
        return {manualValue * scale,
                bias * 100,
                error,
                form.proportional(gain, error, pv),
                {memory.error.changeTo(error), memory.measurement.changeTo(pv)}};
    }
    float outputScale() const { return hundredths == BOOL_ON ? 1 : 100; }
    // In hundredths, so the output may go from -2 to 102 percent. NAN passes through, and put then
    // drops it.
    static float clamped(float value) { return raisedThenLowered(value, -200, 10200); }
    void put(float value) const { storeFinite(out, value / outputScale()); }

    /// An unknown bumpless type leaves the offset as it is.
    void leaveManual(Values& v) const {
        const float last = memory.manual.stored;
        // Indexed by the bumpless type; control adds P and bias to the offset. For type 1, with a
        // last manual value of 5000, a bias of 500 and P 1200, the offset is 3300, and the three
        // add up to 5000 again.
        const float offsets[] = {-v.p, last - v.bias - v.p, last, last - v.bias};
        memory.integral = memory.derivative = v.changes.measurement = 0;
        inManual = BOOL_OFF;
        if (bumpless < std::size(offsets))
            storeFinite(memory.offset, offsets[bumpless]);
    }
    /// An unknown bumpless type holds the output.
    float manualOutput(const Values& v) const {
        const float outputs[] = {v.bias, v.manual, v.bias + v.p, v.manual};
        return bumpless < std::size(outputs) ? outputs[bumpless] : out * outputScale();
    }
    float control(const Values& v, float ms) const {
        const float others = form.gainOfOthers(gain);
        const float change = form.change(v.changes) * others;
        const float sum =
            v.p + memory.offset + v.bias + derivativeTerm(memory, change, derivativeTime, ms);
        // The limits are in percent whatever the hundredths input says. An error of 600 with an
        // integral time of 1 min and 100 ms since the last scan gives a step of 1, before the
        // gain.
        return withIntegral(memory, sum, integralStep(v.error, integralTime, ms) * others,
                            low * 100, high * 100);
    }
};

constexpr Row ROWS[] = {
    row<enabled<Controller>>(157, "_PID", 25, 76.8e-6, "PID controller"),
};

} // namespace

Family pid() {
    return ROWS;
}

} // namespace ladder
