// What a form must meet as a whole before any of it is stored. The pages' scripts
// (pages/js/functions.js) tell most of it without a request, with the same texts.
//
// A check answers its objection, or an empty text.
#pragma once

#include "site/Submission.h"

namespace web {

std::string ValidateLogin(const Submission& form);
std::string ValidateRTC(const Submission& form);
/// The selections are known to hold listed options.
std::string ValidatePowerSupply(const Submission& form);

} // namespace web
