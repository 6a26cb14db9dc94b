// What the factory and the commissioning give a module before its first use: a serial number and a
// login. They come from the settings or are made up at the first start, never from the program.
#pragma once

#include <string>

/// A login that was made up. It is shown once, at the terminal that started the module.
struct NewLogin {
    char user[9];
    char password[9];
};

/// What is wrong with the settings here, or nothing.
std::string provisioningObjection();

/// Whether the settings give the login. Every start applies it then, so nobody may change it.
bool isLoginSet();
/// The environment variable that gives the password.
std::string passwordVariable();

/// Whether neither the settings nor the EEPROM record have a password.
bool needsNewLogin();

/// Brings the EEPROM record in line with the settings "login-user" and "login-password". A module
/// that needs a new login gets a random password; answers true and that login then.
bool provideLogin(NewLogin& login);

/// Brings the EEPROM record in line with the setting "serial-number", or gives a record without a
/// serial number a random one.
void provideSerialNumber();
