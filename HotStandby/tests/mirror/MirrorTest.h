// A module with blocks, shell and rack, and a partner that speaks the comparison.
#pragma once

#include "PairTest.h"
#include "mirror/BlockTransfer.h"
#include "mirror/Diagnostics.h"
#include "mirror/Tables.h"
#include <blocks/FBAccess.h>
#include <blocks/Types.h>

#include <set>

namespace redund {

using Item = std::vector<std::uint8_t>;

inline Item itemOf(Bytes bytes) {
    return {bytes.begin(), bytes.end()};
}

class MirrorTest : public PairTest {
protected:
    struct Sent {
        std::uint32_t tick; ///< of its first segment
        int service;
        int frames;
        Item item;
    };

    /// What the start-up does for blocks and shell at a cold start.
    MirrorTest();

    static std::uint8_t make(const blocks::BlockType& type) {
        return blocks::FBInstantiate(type.ddItem).value();
    }
    template <typename T>
    static int write(std::uint8_t slot, blocks::ParameterName name, const T& value,
                     std::uint8_t subindex = blocks::SUB_WHOLE) {
        return blocks::writeParameter(slot, blocks::blockAt(slot).type.indexOf(name), subindex,
                                      value);
    }
    /// The messages that the blocks as they are now would travel in.
    static std::vector<Item> fullCopy();

    // --- the partner as the ACTIVE ---------------------------------------------------------------

    /// From now on it confirms every indication: with this module's own CRC, unless told otherwise.
    void confirmIndications();
    std::vector<RedSyncFrame> segments(std::uint8_t service, Bytes item);
    void send(std::uint8_t service, Bytes item);
    /// Lets the application differ until the module waits for it, and calls `transfer` then.
    void update(std::uint8_t application, const std::function<void()>& transfer);

    std::set<int> different, notReady, stale;
    std::uint32_t otherLinks = 0; ///< what its CRC of the links differs by
    std::vector<int> indications; ///< the applications that the module has asked for
    bool givesBlocks = true;      ///< the module's own, when it asks for the first time

    // --- the partner as the STANDBY --------------------------------------------------------------

    /// Answers the module's confirmation, unless it sends none in the next passes.
    ConfigurationAnalysis indicate(std::uint8_t application, Conclusion conclusion = CONF_EQUAL);
    /// Makes the module send the application, and waits until it has.
    void askFor(std::uint8_t application);
    /// The whole items that the module has sent.
    std::vector<Sent> sent() const;

private:
    void confirm(const RedSyncFrame& frame);

    Item _buffer = Item(2 * LONGEST_ITEM);
    CDataSeg _transaction{_buffer};
};

} // namespace redund
