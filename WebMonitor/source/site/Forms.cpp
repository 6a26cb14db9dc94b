/*
 * Turns a submitted form into settings in two passes: a check of the whole submission, which can
 * refuse it before a field is applied, then the fields one by one in the request's order. Networks
 * and login are only collected in a Change on the way and are stored by its finish(), so that must
 * run after the last field. Objections to single fields add up in the Change's status and do not
 * stop the other fields.
 */
#include "site/Forms.h"

#include <algorithm>

namespace web {
namespace {

// Compares decimal text and parses nothing, so "3" finds the value 3, while "03", "+3" and "259"
// are refused and cannot wrap around to a valid value.
std::optional<std::uint8_t> optionOf(const Selection& selection, std::string_view text) {
    for (const Option& option : selection.options())
        if (std::to_string(option.value) == text)
            return option.value;
    return std::nullopt;
}

std::string objectionTo(const Form& form, const Submission& submission) {
    for (const auto& [name, kind] : form.fields)
        if (const auto* selection = std::get_if<Selection>(&kind))
            if (const auto text = submission[name]; text && !optionOf(*selection, *text))
                return "Please, select one of the listed options.";
    return form.check ? form.check(submission) : "";
}

/// What no single field shows: why no module can have these networks, or null.
const char* objectionTo(const std::array<bsp::Network, 2>& networks,
                        const std::array<bsp::Network, 2>& before) {
    // Only a network that the submission has changed is judged, so an unusable one that is already
    // stored does not block the form.
    for (std::size_t interface = 0; interface < networks.size(); ++interface)
        if (networks[interface] != before[interface] && !networks[interface].isUsable())
            return "Invalid IP address. ";
    return networks != before && networks[0].overlaps(networks[1]) ? "IP or network conflict. "
                                                                   : nullptr;
}

bool storeLogin(const Change& change) {
    const char* const user = change.user ? change.user->c_str() : nullptr;
    if (change.password)
        return HrdwSetLogin(user, change.password->c_str());
    if (user)
        HrdwSetUsername(user);
    return true;
}

/// Of one field.
struct Application {
    Change& change;
    std::string_view value;

    void operator()(const auto& typed) const {
        if (const char* objection = typed.set(change, value))
            change.status += objection;
    }
    void operator()(const CheckBox& box) const { box.set(change, true); }
    void operator()(const Selection& selection) const {
        // The dereference rests on objectionTo(), which has refused any text that is not among the
        // options.
        selection.variable = *optionOf(selection, value);
    }
    void operator()(const ListBox&) const {}
};

} // namespace

void Change::finish() {
    if (const char* objection = objectionTo(setUp.networks, before.networks)) {
        setUp.networks = before.networks;
        // The gateway goes back too, as it may fit only the refused networks. The rest of setUp
        // stays as submitted.
        setUp.gateway = before.gateway;
        status += objection;
    }
    if (setUp != before)
        storeNetworkSetUp(setUp);
    if (!storeLogin(*this))
        status += "Could not set username/password. ";
}

const Field* Form::field(std::string_view name) const {
    const auto found = std::ranges::find(fields, name, &Field::name);
    return found == fields.end() ? nullptr : &*found;
}

const Form* formAt(std::string_view path) {
    const auto found = std::ranges::find(forms(), path, &Form::path);
    return found == forms().end() ? nullptr : &*found;
}

bool applyForm(const Form& form, std::string_view body, Context& context) {
    const Submission submission(body);
    context.status = objectionTo(form, submission);
    if (!context.status.empty())
        return false;
    Change change;
    // This must come before the loop below, which ticks the boxes that the submission names.
    for (const Field& field : form.fields)
        if (const auto* box = std::get_if<CheckBox>(&field.kind))
            box->set(change, false); // a browser sends nothing for one that is not ticked
    for (const auto& [name, value] : submission.entries)
        if (const Field* field = form.field(name))
            std::visit(Application{change, value}, field->kind);
    change.finish();
    context.status = change.status;
    return true;
}

} // namespace web
