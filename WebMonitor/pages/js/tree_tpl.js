// Where the menu opens its pages, and its icons.
const TREE_TPL = {
    target: "contents",
    icons: Object.fromEntries(
        ["base", "page", "folder", "folderopen", "empty", "line", "join", "joinbottom", "plus",
         "plusbottom", "minus", "minusbottom"].map(name => [name, `/icons/${name}.gif`])),
};
