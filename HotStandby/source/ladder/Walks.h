// The parts of the ladder's images, in their order.
#pragma once

#include <1131/NvData.h>

#include <cstdint>
#include <span>

namespace redund {

/// The save values, and as many of the retentive bools behind them as fill this up.
inline constexpr std::size_t MIRRORED_SAVE_BYTES = 1024;

/// Is shown the pieces of an image, each where it lies in the tables.
class Walker {
public:
    enum class Purpose { Read, Send, Apply, Compare };

    const Purpose purpose;
    be32s scanDelta = 0; ///< the last piece of the images with values

    virtual void bytes(std::span<std::uint8_t> piece) = 0;

    template <typename... Fields>
    void fields(Fields&... field) {
        (bytes(memoryOf(field)), ...);
    }
    template <typename Element>
    void elements(std::span<Element> some) {
        bytes({reinterpret_cast<std::uint8_t*>(some.data()), some.size_bytes()});
    }
    /// Only its low byte travels.
    void flag(be32& word);

protected:
    explicit Walker(Purpose walkPurpose) : purpose(walkPurpose) {}
    ~Walker() = default;
};

/// Shows nothing for a service that is not the ladder's. No count in the tables leads beyond them.
void walkImage(std::uint8_t service, Nvol1131& tables, Walker& walker);

} // namespace redund
