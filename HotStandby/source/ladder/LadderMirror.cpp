#include "ladder/LadderMirror.h"

namespace redund {

void RedTransfer1131Config() {}
void Red1131CmdsServicesTreatment(const RedSyncFrame&) {}

} // namespace redund
