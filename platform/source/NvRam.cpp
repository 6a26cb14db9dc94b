// The signature decides between a cold and a warm start. It is written last at a cold start and
// erased first, so one that was cut short is followed by another.

#include <Platform/NvRam.h>

#include <Platform/Traceback.h>
#include <bsp/KeptMemory.h>

#include <cstring>

namespace {

constexpr char VALID[] = "FIRMWARE_OK     ";
constexpr char FACTORY_START[] = "FACTORY_INIT    ";
constexpr char UNFINISHED[] = "COLD_START BEGUN";

NV_SIGNATURE char signature[16];

bool signatureIs(const char* text) {
    return std::memcmp(signature, text, sizeof signature) == 0;
}
void setSignature(const char* text) {
    bsp::orderStores();
    std::memcpy(signature, text, sizeof signature);
    bsp::orderStores();
}

} // namespace

NvRamState HrdwVerifyNVRamSignature() {
    if (signatureIs(VALID))
        return NvRamState::Valid;
    if (signatureIs(UNFINISHED))
        return NvRamState::Unfinished;
    return signatureIs(FACTORY_START) ? NvRamState::FactoryStart : NvRamState::Invalid;
}

void HrdwEraseNVRamSignature() {
    setSignature(FACTORY_START);
}

void HrdwWriteNVRamSignature() {
    setSignature(VALID);
}

void HrdwEraseNVRam() {
    setSignature(UNFINISHED);
    const auto memory = bsp::keptMemory().subspan(sizeof signature); // which comes first
    std::memset(memory.data(), 0, memory.size());
    initHeapX();
    EraseTraceback();
}
