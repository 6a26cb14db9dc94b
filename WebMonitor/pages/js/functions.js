// What the forms check and ask before a request. The server checks the same again, with the same
// texts (source/site/Checks.cpp).
"use strict";

const msgfwup = "This action will restart the device and make it unavailable for about two " +
    "minutes. Press Cancel to avoid this operation and OK to confirm.";
const msgrst = "This action will restart the device and make it unavailable during this time. " +
    "Press Cancel to avoid this operation and OK to confirm.";

function Redir(page) {
    location.href = page;
}

function RedirCnf(message, page) {
    const confirmed = confirm(message);
    if (confirmed)
        Redir(page);
    return confirmed;
}

// Rules are pairs of whether they are met, and what to say if not. Tells the first broken one.
function meets(...rules) {
    const broken = rules.find(([met]) => !met);
    if (broken)
        alert(broken[1]);
    return !broken;
}

function within(text, first, last) {
    return /^\d+$/.test(text) && Number(text) >= first && Number(text) <= last;
}

function ValidateLogin(user, password, confirmation) {
    const allowed = ". Only digits, alphanumerical characters and underscore are allowed";
    const valid = meets(
        [/^\w+$/.test(user), "Invalid user name" + allowed],
        [/^\w*$/.test(password), "Invalid password" + allowed],
        [/^\w*$/.test(confirmation), "Invalid confirmation password" + allowed],
        [password === confirmation, "Passwords does not match !"]);
    if (valid)
        alert("Warning: only after restarting these new values will be used.");
    return valid;
}

function ValidateRTC(date, time) {
    const [month, day, year] = date.split("/");
    const [hour, minute, second] = time.split(":");
    const validYear = within(year, 1900, 2100);
    const daysInMonth = new Date(validYear ? year : 2000, month, 0).getDate();
    return meets(
        [date.split("/").length === 3, "The date format should be : MM/DD/YYYY"],
        [/^[\d/]*$/.test(date), "Please enter a valid date"],
        [within(month, 1, 12), "Please enter a valid month"],
        [within(day, 1, daysInMonth), "Please enter a valid day"],
        [validYear && year.length === 4, "Please enter a valid 4 digit year between 1900 and 2100"],
        [time.split(":").length === 3, "The time format should be: HH:MM:SS"],
        [/^[\d:]*$/.test(time), "Please enter a valid time"],
        [within(hour, 0, 23), "Please enter a valid hour"],
        [within(minute, 0, 59), "Please enter a valid minute"],
        [within(second, 0, 59), "Please enter a valid second"]);
}

// Takes the rack and the slot of each position.
function ValidatePowerSupply(...places) {
    const RACK_Z = 16, NO_RACK = 17, NO_SLOT = 4;
    const positions = [];
    for (let i = 0; i < places.length; i += 2)
        positions.push({rack: Number(places[i]), slot: Number(places[i + 1])});
    const selected = positions.filter(p => p.rack !== NO_RACK).map(p => `${p.rack}.${p.slot}`);
    return meets(
        [positions.every(p => (p.rack === NO_RACK) === (p.slot === NO_SLOT)),
         "Please, select a valid rack/slot setup"],
        [new Set(selected).size === selected.length,
         "Power supplies are at same rack/slot position. Please, select different positions."],
        [positions.every(p => p.rack !== RACK_Z || p.slot <= 1),
         "Rack Z only supports slot 0 or 1."]);
}
