// The signature decides between a cold and a warm start. It is written last at a cold start and
// erased first, so a start that was cut short is followed by a factory start.

#include <Platform/NvRam.h>

#include <Platform/Traceback.h>
#include <bsp/KeptMemory.h>

#include <cstring>

namespace {

constexpr char VALID[] = "FIRMWARE_OK     ";
constexpr char FACTORY_START[] = "FACTORY_INIT    ";

NV_SIGNATURE char signature[16];

bool signatureIs(const char* text) {
    return std::memcmp(signature, text, sizeof signature) == 0;
}

} // namespace

NvRamState HrdwVerifyNVRamSignature() {
    if (signatureIs(VALID))
        return NvRamState::Valid;
    return signatureIs(FACTORY_START) ? NvRamState::FactoryStart : NvRamState::Invalid;
}

void HrdwEraseNVRamSignature() {
    std::memcpy(signature, FACTORY_START, sizeof signature);
    bsp::orderStores();
}

void HrdwWriteNVRamSignature() {
    bsp::orderStores();
    std::memcpy(signature, VALID, sizeof signature);
}

void HrdwEraseNVRam() {
    HrdwEraseNVRamSignature();
    const auto memory = bsp::keptMemory().subspan(sizeof signature); // which comes first
    std::memset(memory.data(), 0, memory.size());
    initHeapX();
    EraseTraceback();
}
