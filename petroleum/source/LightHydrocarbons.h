// Tables 23E and 24E for natural gas liquids and liquefied petroleum gases (API MPMS 11.2.4), in
// relative density and °F. They leave their inputs as they are and are never extrapolated.
#pragma once

#include <petroleum/Tables.h>

namespace petroleum {

IntermediateForm tab23e;
/// The factor is not rounded; 1 after a failure.
FinalForm tab24e;

} // namespace petroleum
