// The EEPROM record for the services that keep something in it.
#pragma once

#include <Platform/Eeprom.h>

/// The RAM mirror. Changes go through changeEepromRecord.
const EepromParams& eepromRecord();
void changeEepromRecord(const EepromParams& changed);
