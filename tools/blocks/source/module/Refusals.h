// Why a block refuses a value. Its answer stands for several reasons; the module's present state
// tells which.
#pragma once

#include "module/Application.h"

namespace hsehost {

/// Has the refusal of a value say why, as far as the module shows it.
void explain(Refusal& refusal, Session& session, const Variable& variable, const Buffer& value);

} // namespace hsehost
