// The login that the module shows to whoever started it.
#pragma once

/// Brings the module's login in line with the settings and tells the user about it. A password that
/// was made up is shown once, and only at a terminal: what is written elsewhere may be kept.
void showLogin();
