// The menu. Pages are links and folders are buttons, so the keyboard reaches all of it.
"use strict";

// An item is its text, its page or null, and the items in it.
function showTree(place, items, template) {
    function icon(name) {
        return Object.assign(new Image(14, 22), {src: template.icons[name], alt: ""});
    }

    function link(page) {
        return Object.assign(document.createElement("a"), {href: page, target: template.target});
    }

    // `ending` is "bottom" for the last item of a list, where the line ends.
    function folder(list, joint, picture, ending) {
        const button = document.createElement("button");
        const show = open => {
            list.hidden = !open;
            button.setAttribute("aria-expanded", open);
            joint.src = template.icons[(open ? "minus" : "plus") + ending];
            picture.src = template.icons[open ? "folderopen" : "folder"];
        };
        button.onclick = () => show(list.hidden);
        show(true);
        return button;
    }

    // `lines` are the icons that stand before the list's own; the root has none.
    function listOf(entries, lines) {
        const list = document.createElement("ul");
        entries.forEach(([text, page, ...inner], index) => {
            const ending = index === entries.length - 1 ? "bottom" : "";
            const below = listOf(inner, lines ? [...lines, ending ? "empty" : "line"] : []);
            const joint = icon("join" + ending), picture = icon(lines ? "page" : "base");
            const row = page ? link(page) : folder(below, joint, picture, ending);
            row.append(...(lines ? [...lines.map(icon), joint] : []), picture, text);
            list.appendChild(document.createElement("li")).append(row, below);
        });
        return list;
    }

    place.append(listOf(items, null));
}
