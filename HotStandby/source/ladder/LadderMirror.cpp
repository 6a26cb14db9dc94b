#include "ladder/LadderMirror.h"

namespace redund {

std::uint32_t RedCalculateCrcOver1131Config(std::uint8_t) {
    return 0;
}
bool is1131TransferInProgress() {
    return false;
}
void RedRestart1131ConfigService(std::uint8_t) {}
void RedTransfer1131Config() {}
void reinit1131Transactions() {}
bool treat1131Segment(const RedSyncFrame&) {
    return false;
}
void Red1131CmdsServicesTreatment(const RedSyncFrame&) {}

} // namespace redund
