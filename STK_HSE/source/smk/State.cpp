// The SMK's state and the module's role, apart from the SMK: every layer reads them.

#include <HseSmk/State.h>

#include <HseOd/Smib.h>
#include <Platform/Log.h>
#include <Redund/Redundancy.h>

namespace hse {

std::uint8_t smkStateCode = 0;

bool smkIsOperational() {
    return smkState() == SmkState::Operational ||
           (smkState() == SmkState::OperationalUnSynch &&
            sDeviceIdentification.pdTag != BLANK_TAG && CoDeviceRedundancyState() == Role::Primary);
}

std::uint8_t RedundGetDeviceRedundancyState() {
    const redund::RedundancyRole role = redundancy().role();
    return role == redund::ACTIVE_RED ? 6 : role == redund::STANDBY_RED ? 10 : 255;
}

Role CoDeviceRedundancyState() {
    const std::uint8_t red_state = RedundGetDeviceRedundancyState();
    SoftAssertion(red_state & 0xFC);
    return static_cast<Role>(red_state & 0xFC);
}

} // namespace hse
