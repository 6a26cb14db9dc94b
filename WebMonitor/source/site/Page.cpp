/*
 * Cuts a page's HTML at its items and puts text in their places: an item that names a field of the
 * page's form becomes an input element with its present value, and any other goes to the monitor
 * as a key. The same cutting lets requireKnownKeys() look through the built-in pages for unknown
 * items, which buildPage() itself does not report.
 */
#include "site/Page.h"

#include "monitor/Html.h"
#include "monitor/Keys.h"
#include "site/Forms.h"
#include <bsp/Guard.h>
#include <bsp/Processor.h>

#include <algorithm>

namespace web {
namespace {

// FIELD ends with its blank, so what follows it in an item is exactly the field's name.
constexpr std::string_view ITEM_START = "{{", ITEM_END = "}}", FIELD = "field ";

/// Some fixed text of a page, and the item that follows it; the last piece has none.
struct Piece {
    // Both are views into the page's content and must not outlive it.
    std::string_view text;
    std::string_view item;
};

// "a {{K}} b" gives the pieces {"a ", "K"} and {" b", ""}. The result has at least one piece, even
// for an empty page.
std::vector<Piece> piecesOf(const Object& page) {
    std::vector<Piece> pieces;
    std::string_view rest = page.content;
    for (std::size_t start; (start = rest.find(ITEM_START)) != rest.npos;) {
        const std::string_view text = rest.substr(0, start);
        rest.remove_prefix(start + ITEM_START.size());
        const std::string_view item = rest.substr(0, rest.find(ITEM_END));
        // For an item without its "}}" the item is all that is left, and two more characters would
        // go past the end. The minimum stops there.
        rest.remove_prefix(std::min(rest.size(), item.size() + ITEM_END.size()));
        pieces.push_back({text, item});
    }
    pieces.push_back({rest, {}});
    return pieces;
}

/// The field that the item names, or null.
const Field* fieldOf(const Object& page, std::string_view item) {
    // A field is known only on the page that holds its form. On other pages the same item is
    // unknown.
    const auto form = std::ranges::find(forms(), page.path, &Form::page);
    return item.starts_with(FIELD) && form != forms().end() ? form->field(item.substr(FIELD.size()))
                                                            : nullptr;
}

// --- fields --------------------------------------------------------------------------------------

/// Makes the HTML of a field with these attributes.
struct Markup {
    std::string names;

    std::string operator()(const TextField& field) const {
        // The value comes as HTML already, so it is put between the quotes without escaping.
        return typed("text", field, field.value());
    }
    std::string operator()(const PasswordField& field) const {
        return typed("password", field, "");
    }
    std::string operator()(const CheckBox& box) const {
        return "<input type=\"checkbox\" " + names + (box.isTicked() ? " checked>" : ">");
    }
    std::string operator()(const Selection& selection) const {
        std::string html = "<select " + names + ">\n";
        // When the variable matches no option, none is marked, and a browser then shows the first.
        for (const auto& [text, value] : selection.options())
            html += formatted("<option value=\"%u\"%s>%s</option>\n", value,
                              value == selection.variable ? " selected" : "", text.c_str());
        return html + "</select>";
    }
    std::string operator()(const ListBox& box) const {
        const List list = box.list();
        // This is empty only before the first row, so no later row can be marked as selected.
        std::string rows;
        for (const std::string& row : list.rows)
            rows += (rows.empty() && list.firstSelected ? "<option selected>" : "<option>") + row +
                    "</option>\n";
        return "<select " + names + " size=\"10\" class=\"fixedfont12\">\n" + rows + "</select>";
    }

private:
    // The maxlength binds only a browser. A setter must still cope with longer text.
    std::string typed(const char* type, const auto& field, const std::string& value) const {
        return formatted("<input type=\"%s\" %s size=\"%u\" maxlength=\"%u\" value=\"%s\">", type,
                         names.c_str(), field.size, field.longest, value.c_str());
    }
};

std::string markup(const Field& field) {
    return std::visit(Markup{formatted("id=\"%s\" name=\"%s\"", field.name, field.name)},
                      field.kind);
}

} // namespace

std::string buildPage(const Object& page, const Context& context) {
    std::string html;
    for (const auto& [text, item] : piecesOf(page)) {
        const Field* field = fieldOf(page, item);
        html.append(text).append(field ? markup(*field) : WebMonGetText(context, item));
        processor::poll();
    }
    return html;
}

// Looks only at the names of the items and does not build the page, so asking does not act. Other
// objects are sent as they are, so items in them mean nothing.
bool actsWhenShown(const Object& object) {
    return object.isPage() && std::ranges::any_of(piecesOf(object), keyActs, &Piece::item);
}

std::string questionBefore(const Object& object) {
    constexpr std::string_view CONFIRMED = "cnf.html";
    // "/restartcnf.html" is cut to "/restart" and becomes "/restart.html". A path without the
    // ending is kept whole and gets a second ".html".
    const std::string_view path = object.path;
    return std::string(path.substr(0, path.rfind(CONFIRMED))) + ".html";
}

std::optional<std::string> unknownItem(const Object& page) {
    std::vector<Piece> pieces = piecesOf(page);
    pieces.pop_back(); // it has none
    for (const auto& [text, item] : pieces)
        if (!isKey(item) && !fieldOf(page, item))
            return std::string(item);
    return std::nullopt;
}

void requireKnownKeys() {
    const auto exists = [](std::string_view path) {
        return std::ranges::find(objects(), path, &Object::path) != objects().end();
    };
    // answer() sends a browser without the cookie to this question instead of acting, so the page
    // has to exist.
    for (const Object& page : objects())
        if (actsWhenShown(page) && !exists(questionBefore(page)))
            bsp::endForMistake("The page %s acts, and no %s asks before", page.path.data(),
                               questionBefore(page).c_str());
    for (const Object& page : objects())
        if (const auto item = page.isPage() ? unknownItem(page) : std::nullopt)
            bsp::endForMistake("The page %s has the unknown item \"%s\"", page.path.data(),
                               item->c_str());
    // submit() dereferences the object at either path without a test. An empty next is fine, as
    // the form's own page is shown then.
    for (const Form& form : forms())
        for (const std::string_view path : {form.page, form.next})
            if (!path.empty() && !exists(path))
                bsp::endForMistake("The form %s has no page %s", form.path.data(), path.data());
}

} // namespace web
