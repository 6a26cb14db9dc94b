#include "site/Forms.h"

#include "monitor/Keys.h"
#include "monitor/Restart.h"
#include "monitor/SetUp.h"
#include "site/Checks.h"
#include <rackio/MeasuringSupply.h>

#include <algorithm>

namespace web {
namespace {

// --- options -------------------------------------------------------------------------------------

std::vector<Option> restartOptions() {
    return {{"No additional options", RESTART_PLAIN},
            {"Factory init", RESTART_FACTORY_INIT},
            {"Hold", RESTART_HOLD},
            {"Disable web server", RESTART_WITHOUT_WEB_SERVER}};
}

std::vector<Option> numbered(const char* word, std::uint8_t count) {
    std::vector<Option> options;
    for (std::uint8_t number = 0; number < count; ++number)
        options.push_back({word + std::to_string(number), number});
    return options;
}

std::vector<Option> rackOptions() {
    std::vector<Option> options = numbered("Rack ", SupplyPosition::RACK_Z);
    options.push_back({"Rack Z", SupplyPosition::RACK_Z});
    options.push_back({"N.A.", SupplyPosition::NO_RACK});
    return options;
}

std::vector<Option> slotOptions() {
    std::vector<Option> options = numbered("Slot ", SupplyPosition::NO_SLOT);
    options.push_back({"N.A.", SupplyPosition::NO_SLOT});
    return options;
}

// --- the table -----------------------------------------------------------------------------------

constexpr Field selection(const char* name, std::vector<Option> (*options)(),
                          std::uint8_t& variable) {
    return {.kind = Field::Selection, .name = name, .options = options, .variable = &variable};
}
constexpr Field listBox(const char* name, List (*list)()) {
    return {.kind = Field::ListBox, .name = name, .list = list};
}

constexpr Field LOGIN[] = {
    {Field::Text, "HTTPUSER", 15, 8},
    {Field::Password, "HTTPPASS", 15, 8},
    {Field::Password, "HTTPPASSCNF", 15, 8},
};
// clang-format off
constexpr Field NETWORK[] = {
    {Field::CheckBox, "DHCP"},
    {Field::Text, "IP_A", 15, 15},
    {Field::Text, "NETMASK_A", 15, 15},
    {Field::Text, "IP_B", 15, 15},
    {Field::Text, "NETMASK_B", 15, 15},
    {Field::Text, "DEFGATE", 15, 15},
};
constexpr Field CLOCK[] = {
    {Field::Text, "RTCDATE", 10, 10},
    {Field::Text, "RTCTIME", 10, 8},
};
constexpr Field FTP[] = {
    {Field::Text, "FTPSVRIP", 15, 15},
    {Field::Text, "FTPSVRPATH", 30, 100},
    {Field::Text, "FTPSVRFILENAME", 30, 30},
    {Field::Text, "FTPSVRUSER", 15, 15},
    {Field::Password, "FTPSVRPASS", 30, 30},
};
// clang-format on
constexpr Field SUPPLIES[] = {
    selection("pwr0rackoptions", rackOptions, ps_setup[0].rack),
    selection("pwr0slotoptions", slotOptions, ps_setup[0].slot),
    selection("pwr1rackoptions", rackOptions, ps_setup[1].rack),
    selection("pwr1slotoptions", slotOptions, ps_setup[1].slot),
};
constexpr Field RESTART[] = {selection("rstoptions", restartOptions, iRestartOption)};
constexpr Field TASKS[] = {listBox("GETTASKS", WebMonGetTasksText)};
constexpr Field TRACEBACK[] = {listBox("GETTRACEBACK", WebMonGetTracebackText)};
constexpr Field HEAPS[] = {listBox("GETTASKS", WebMonGetHeapText)};
constexpr Field BLOCKS[] = {listBox("BLOCK-LIST", WebMonGetBlockListText)};

constexpr Form FORMS[] = {
    {"/Forms/login", "/login.html", LOGIN, ValidateLogin},
    {"/Forms/setupnetwork", "/setupnetwork.html", NETWORK},
    {"/Forms/rtc", "/rtc.html", CLOCK, ValidateRTC},
    {"/Forms/fwupdate", "/fwupdate.html", FTP},
    {"/Forms/restartcnf", "/restart.html", RESTART, nullptr, "/restartcnf.html"},
    {"/Forms/pwrsetup", "/pwrsetup.html", SUPPLIES, ValidatePowerSupply},
    {"/Forms/tasks", "/tasks.html", TASKS},
    {"/Forms/traceback", "/traceback.html", TRACEBACK},
    {"/Forms/heap", "/heap.html", HEAPS},
    {"/Forms/h1_0", "/blk_list.html", BLOCKS},
};

// --- a submission --------------------------------------------------------------------------------

std::optional<std::uint8_t> optionOf(const Field& selection, std::string_view text) {
    for (const Option& option : selection.options())
        if (std::to_string(option.value) == text)
            return option.value;
    return std::nullopt;
}

std::string objectionTo(const Form& form, const Submission& submission) {
    for (const Field& field : form.fields)
        if (const auto text = submission[field.name];
            text && field.kind == Field::Selection && !optionOf(field, *text))
            return "Please, select one of the listed options.";
    return form.check ? form.check(submission) : "";
}

void applyField(const Field& field, std::string_view value, Change& change) {
    if (field.kind == Field::Text || field.kind == Field::Password)
        WebMonSetText(change, value, field.name);
    else if (field.kind == Field::CheckBox)
        WebMonSetInt(change, true, field.name);
    else if (field.kind == Field::Selection)
        *field.variable = *optionOf(field, value);
}

} // namespace

const Field* Form::field(std::string_view name) const {
    const auto found = std::ranges::find(fields, name, &Field::name);
    return found == fields.end() ? nullptr : &*found;
}

std::span<const Form> forms() {
    return FORMS;
}

const Form* formAt(std::string_view path) {
    const auto found = std::ranges::find(FORMS, path, &Form::path);
    return found == std::end(FORMS) ? nullptr : found;
}

bool applyForm(const Form& form, std::string_view body, Context& context) {
    const Submission submission(body);
    context.status = objectionTo(form, submission);
    if (!context.status.empty())
        return false;
    Change change;
    for (const Field& field : form.fields)
        if (field.kind == Field::CheckBox) // a browser sends nothing for one that is not ticked
            WebMonSetInt(change, false, field.name);
    for (const auto& [name, value] : submission.entries)
        if (const Field* field = form.field(name))
            applyField(*field, value, change);
    context.status = change.finish();
    return true;
}

} // namespace web
