// What the module keeps, when the machine itself loses power.
#pragma once

namespace bsp {

/// From now on a thread of the machine brings it to the disk, every half second. The firmware never
/// waits for that. Called once the module has chosen its memory.
void startWritingToDisk();

} // namespace bsp
