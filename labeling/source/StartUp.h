// The start-up, from power on to the running application.
#pragma once

#include <cstdint>

/// Brings the platform up in the thread "Root Thread", with the battery-backed RAM erased when the
/// push-button was held.
void platformStart(bool pushButtonHeld);

/// The thread "Father": starts the subsystems and ends.
void FatherTask(std::uintptr_t);
