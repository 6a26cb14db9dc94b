// The forms and their fields. A row has all that is known of a field: its HTML, what it shows, and
// what the server takes for it. Its references must be given, so that no part can be forgotten.
#pragma once

#include "monitor/Context.h"
#include "monitor/Lists.h"
#include "site/Submission.h"
#include <Platform/Eeprom.h>

#include <cstdint>
#include <span>
#include <variant>

namespace web {

/// What the fields of one submission change. Login and networks are stored at its end, so that no
/// power loss leaves a part of the form.
struct Change {
    const NetworkSetUp before = storedNetworkSetUp();
    NetworkSetUp setUp = before; ///< as the fields so far have left it
    std::optional<std::string> user, password;
    std::string status; ///< why fields were refused

    /// Stores it. Networks that no module can have stay as they were.
    void finish();
};

// --- the kinds of fields -------------------------------------------------------------------------

/// Takes what was typed, or answers why not; else null.
using Setter = const char*(Change& change, std::string_view text);

struct TextField {
    unsigned size, longest; ///< characters: shown, and typed at most
    std::string (&value)(); ///< as HTML
    Setter& set;
};
struct PasswordField { ///< No password is ever sent to a page.
    unsigned size, longest;
    Setter& set;
};
struct CheckBox {
    bool (&isTicked)();
    void (&set)(Change& change, bool ticked);
};
struct Option {
    std::string text;
    std::uint8_t value;
};
struct Selection {
    std::vector<Option> (&options)();
    std::uint8_t& variable; ///< holds the selected option's value
};
struct ListBox { ///< sets nothing
    List (&list)();
};

// --- the table -----------------------------------------------------------------------------------

struct Field {
    const char* name;
    std::variant<TextField, PasswordField, CheckBox, Selection, ListBox> kind;
};

struct Form {
    std::string_view path;
    std::string_view page; ///< that holds it
    std::span<const Field> fields;
    std::string (*check)(const Submission&) = nullptr;
    std::string_view next = {}; ///< shown after an accepted submission, if not `page`

    const Field* field(std::string_view name) const; ///< null when it has none so named
};

std::span<const Form> forms();
const Form* formAt(std::string_view path); ///< or null

/// Checks the URL-encoded submission as a whole; false when it is refused and nothing was stored.
/// Then applies its fields in their order, where each may still be refused alone. All objections
/// are in the context's status text.
bool applyForm(const Form& form, std::string_view body, Context& context);

} // namespace web
