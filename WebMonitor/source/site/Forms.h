// The forms and their fields. A field is declared once; its HTML, and what the server takes for it,
// follow from that.
#pragma once

#include "monitor/Context.h"
#include "monitor/Lists.h"
#include "site/Submission.h"

#include <cstdint>
#include <span>

namespace web {

struct Option {
    std::string text;
    std::uint8_t value;
};

struct Field {
    enum Kind { Text, Password, CheckBox, Selection, ListBox };

    Kind kind;
    const char* name;                           ///< for texts and check boxes, the monitor's key
    unsigned size = 0, longest = 0;             ///< characters of a text: shown, and typed at most
    std::vector<Option> (*options)() = nullptr; ///< of a selection
    std::uint8_t* variable = nullptr;           ///< which holds the selected option's value
    List (*list)() = nullptr;                   ///< of a list box, which sets nothing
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
