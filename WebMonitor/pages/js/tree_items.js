// The entries of the menu.
const TREE_ITEMS = [
    ["Home", "/contents.html",
        ["Information", "/devinfo.html"],
        ["Setup", null,
            ["Network", "/setupnetwork.html"],
            ["RTC", "/rtc.html"],
            ["Firmware Update", "/fwupdate.html"],
            ["Login", "/login.html"],
            ["Power Supply", "/pwrsetup.html"],
            ["Restart", "/restart.html"]],
        ["Device Info", null,
            ["Block List", "/blk_list.html"],
            ["Redundancy", "/redun.html"],
            ["Power Supply", "/pwr.html"]]],
];
