// The units that fieldbus devices name by number, as a person writes them.
#pragma once

namespace hsehost {

/// As blocks/Words.h has the words for values.
inline constexpr char UNITS[] =
    "1000 K 1001 degC 1002 degF 1003 degR "
    "1010 m 1011 km 1012 cm 1013 mm 1018 ft 1019 in "
    "1023 m2 1034 m3 1036 cm3 1038 L 1040 mL 1041 hL 1043 ft3 1048 gal 1051 bbl "
    "1054 s 1056 ms 1058 min 1059 h 1060 d 1061 m/s 1067 ft/s "
    "1077 Hz 1081 kHz 1085 rpm "
    "1088 kg 1089 g 1092 t 1094 lb "
    "1097 kg/m3 1100 g/cm3 1103 kg/L 1105 g/L 1107 lb/ft3 1113 degAPI "
    "1130 Pa 1132 MPa 1133 kPa 1137 bar 1138 mbar 1139 torr 1140 atm 1141 psi 1144 g/cm2 "
    "1145 kg/cm2 1147 inH2O-4degC 1148 inH2O-68degF 1150 mmH2O-4degC 1151 mmH2O-68degF "
    "1154 ftH2O-68degF 1156 inHg-0degC 1158 mmHg-0degC "
    "1209 A 1211 mA 1240 V 1243 mV 1281 ohm 1284 kohm "
    "1318 g/s 1319 g/min 1320 g/h 1322 kg/s 1323 kg/min 1324 kg/h 1325 kg/d 1327 t/min 1328 t/h "
    "1329 t/d 1330 lb/s 1331 lb/min 1332 lb/h "
    "1342 % "
    "1347 m3/s 1348 m3/min 1349 m3/h 1350 m3/d 1351 L/s 1352 L/min 1353 L/h "
    "1356 ft3/s 1357 ft3/min 1358 ft3/h 1362 gal/s 1363 gal/min 1364 gal/h "
    "1422 pH 1423 ppm 1599 SG-60degF";

} // namespace hsehost
