// What lies on a block's scales, and may not hold when a file changes these: limits, the setpoint
// and a valve's position.
#pragma once

#include "download/Plan.h"

namespace hsehost {

/// Has limits go with their scale, also with one that a download may have changed that was broken
/// off: the block is still in the mode for that.
void moveLimits(Plan& plan);
/// Whether the block's output gets other units. A block without a scale for it has those of its
/// inputs.
bool changesUnits(const Plan& plan);
/// Whether the plant cannot get back what it has with the present value, or the block not the value
/// itself, as it takes it from no host: it has begun with it, or has had another scale then.
bool isOneWay(const Plan& plan, const Setting& line, const Buffer& present);
/// With another scale, a valve gets another setpoint: also when a download has written the scale
/// that was broken off.
void keepPosition(const Plan& plan);

/// Refuses a line whose limit lies on the scale of before and beyond the next one. The block has it
/// by now, or may take it before the scale.
void requireLimits(const Plan& plan);
/// Refuses other units for a controller that would go on with the setpoint of `before`.
void requireSetpoint(const Plan& plan, const Block& before);
/// Refuses limits in Auto that would move a valve that is to go on in Auto, if only until its
/// cascade is whole again.
void requireRoom(const Plan& plan);

} // namespace hsehost
