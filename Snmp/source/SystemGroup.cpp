#include "SystemGroup.h"

#include <bsp/Clock.h>

namespace snmp {
namespace {

constexpr std::uint32_t SNMP_ENTERPRISE = 6972;
constexpr std::uint32_t END_TO_END_AND_APPLICATION = 72;

std::string syscontact = "support@zarn.example";
std::string sysname = "Zarn Process Equipment Ltd";
std::string syslocation = "1 Process Way";

/// The text ends at a zero byte.
Node writable(const char* name, std::string& text) {
    return {.name = name,
            .syntax = TEXT,
            .read = [&text] { return text; },
            .write = [&text](const Value& value) { text = std::get<std::string>(value).c_str(); }};
}

Node readOnly(const char* name, Syntax syntax, std::function<Value()> read) {
    return {.name = name, .syntax = syntax, .read = std::move(read)};
}

std::vector<Node> variables() {
    return {
        readOnly("sysDescr", TEXT, [] { return "Zarn QKRM MIB definitions"; }),
        readOnly("sysObjectID", {Type::ObjectId}, SNMPGetSysObjectID),
        readOnly("sysUpTime", {Type::TimeTicks}, sysUpTime),
        writable("sysContact", syscontact),
        writable("sysName", sysname),
        writable("sysLocation", syslocation),
        readOnly("sysServices", upTo(127), [] { return END_TO_END_AND_APPLICATION; }),
    };
}

} // namespace

const Node& systemGroup() {
    static const Node group{.name = "system", .children = variables()};
    return group;
}

Oid SNMPGetSysObjectID() {
    return {1, 3, 6, 1, 4, 1, SNMP_ENTERPRISE, 1, 2};
}

std::uint32_t sysUpTime() {
    return static_cast<std::uint32_t>(bsp::now() / std::chrono::milliseconds(10));
}

} // namespace snmp
