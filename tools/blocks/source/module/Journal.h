// The journal remembers what a download changes in a module, and takes it back when that fails.
#pragma once

#include "module/Application.h"

#include <deque>

namespace hsehost {

class Journal {
public:
    /// `stopBlocks` is called before a block goes out of service for a value that comes back.
    Journal(Session& session, std::function<void()> stopBlocks)
        : _session(session), _stopBlocks(std::move(stopBlocks)) {}

    /// Notes how to take back the change that comes next. That also has to work when the change
    /// was never made, as an answer can be lost. What is changed while taking back is not noted.
    void add(std::function<void()> takeBack) {
        if (!_isTakingBack)
            _steps.push_back(std::move(takeBack));
    }
    /// Remembers all that a host can set in a block. Comes before the first write to the block, or
    /// to another one that changes it.
    void keep(const Block& block);
    /// Remembers one value, which also comes back when what it has set elsewhere has changed.
    void keep(const Block& block, const Object& place, const Object& effect) {
        remember(block, place, effect, true);
    }
    /// Writes a value, and remembers the one before it. Taking it back leaves what another host has
    /// written since, and lets a block that wants that go out of service for it.
    void write(const Block& block, const Variable& variable, const Buffer& value);
    void writeTarget(const Block& block, std::uint8_t mode);

    struct Change {
        Object place;
        Buffer before, after;
    };
    /// Comes behind the last value that is written to a block that was kept: what differs later is
    /// another host's. Answers what has changed there.
    std::vector<Change> close(const Block& block);

    /// Takes all changes back, the last one first. Answers whether the module let it. When the
    /// module falls silent, the next call goes on.
    bool takeBack();
    /// Forgets all changes, as there is no way back any more.
    void forget() { _steps.clear(); }

private:
    using Steps = std::vector<std::function<void()>>;

    /// A value that a block has had.
    struct Value {
        Block block;
        Object place;
        Buffer before;
        Object effect; ///< tells whether it is in force: mostly the value itself
        Buffer effectBefore;
        bool isKept;           ///< with the whole block, and not by itself
        Buffer left = {};      ///< of the effect, when the download was done with it
        bool isOthers = false; ///< somebody has changed it since
        bool isDue = false;    ///< it has been given back, and reads otherwise
    };

    Value& remember(const Block& block, const Object& place, const Object& effect, bool isKept);
    void giveBack(Value& value);
    void giveAgain();
    void returnToService();

    Session& _session;
    const std::function<void()> _stopBlocks;
    Steps _steps;
    Steps _refused;                     ///< are tried again behind all others
    std::deque<Value> _values;          ///< to which the steps refer
    std::optional<Block> _outOfService; ///< for a value that comes back
    std::uint8_t _target = 0;           ///< to which that block returns
    bool _isTakingBack = false, _isComplete = true;
};

} // namespace hsehost
