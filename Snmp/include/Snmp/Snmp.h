// The SNMP agent: managers watch the module, reset its statistics and say where it stands.
//
//   Start.cpp        the service, its settings, the start and the one trap
//   Agent.cpp        the protocol, which is net-snmp's, and who is let in
//   PrivateMib.cpp   the module's own variables, each declared once
//   Readings.cpp     those of their values that take more than a line
//   SystemGroup.cpp  the system group of MIB-II
//
// Its thread "SNMPd" serves one request at a time. It keeps nothing over a restart, and only the
// start-up calls it.
#pragma once

/// Once, as the last step of the platform's start.
void startSNMP();
