// The way back from what a download has changed.
#pragma once

#include "Application.h"

#include <memory>

namespace hsehost {

/// All settings of a block, around some that are written: a sensor's type sets its range as well.
struct Surroundings {
    struct Value {
        Object place;
        Buffer before;
        Buffer left;        ///< by the download; empty until it is done with the block
        bool isLeft = true; ///< nobody else has written it since
    };
    std::vector<Value> values;
};

class Journal {
public:
    explicit Journal(Session& session) : _session(session) {}

    /// Notes how to take back the change that comes next. That also has to work when the change
    /// was never made, as an answer can be lost.
    void add(std::function<void()> takeBack) { _steps.push_back(std::move(takeBack)); }
    /// Writes a value that a block holds already. Taking it back leaves what another host has
    /// written since, and lets a block that wants that go out of service for it.
    void write(const Block& block, const Variable& variable, const Buffer& value);
    /// The same for the target mode.
    void writeTarget(const Block& block, std::uint8_t mode);
    /// Comes before the first value that is written to a block, and `settle` behind the last one.
    std::shared_ptr<Surroundings> keep(const Block& block);
    void settle(const std::shared_ptr<Surroundings>& surroundings);

    /// Takes all changes back, the last one first. Answers whether the module let it. When the
    /// module falls silent, the next call goes on.
    bool takeBack();
    /// There is no way back any more.
    void forget() { _steps.clear(); }

private:
    using Steps = std::vector<std::function<void()>>;

    /// For a value that the block may take back only when another one is as before.
    void addPatient(std::function<void()> takeBack);

    Session& _session;
    Steps _steps;
    Steps _waiting; ///< have been refused, and are tried again behind all others
    bool _isComplete = true;
};

/// Writes a value, for which the block goes out of service if it has to.
void writeAnyhow(Session& session, const Block& block, const Object& object, const Buffer& value);

} // namespace hsehost
