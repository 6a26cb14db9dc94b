// A MIB as a tree of declarations. The agent's answers and the file for managers follow from it.
//
// A node's number is its place in its branch, from 1 on, and managers rely on these numbers: new
// nodes go to the end. Every variable is a scalar, whose one instance is 0.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <variant>
#include <vector>

namespace snmp {

using Oid = std::vector<std::uint32_t>;
using Address = std::array<std::uint8_t, 4>;
using Value = std::variant<std::uint32_t, std::string, Address, Oid>;

enum class Type : std::uint8_t { Branch, Integer, Counter, TimeTicks, Text, IpAddress, ObjectId };

/// What a value of an integer stands for.
struct Code {
    std::uint32_t value;
    const char* name;
};

struct Syntax {
    Type type = Type::Branch;
    std::uint32_t maximum = 0; ///< of an integer or of a text's length; the least is 0
    std::span<const Code> codes;
};

constexpr Syntax upTo(std::uint32_t maximum, std::span<const Code> codes = {}) {
    return {Type::Integer, maximum, codes};
}
inline constexpr Syntax COUNTER{Type::Counter};
inline constexpr Syntax TEXT{Type::Text, 255};
inline constexpr Syntax IP_ADDRESS{Type::IpAddress};

/// A variable, or a branch with children. `read` and `write` run in the agent's thread and may
/// wait.
struct Node {
    std::string name;
    Syntax syntax;
    std::string description;
    std::function<Value()> read;
    /// Empty where managers only read. It gets no value that the syntax forbids.
    std::function<void(const Value&)> write;
    std::vector<Node> children;
};

/// Calls `visit` for the node, which has that identifier, and for all below it in their order.
void walk(const Node& node, const Oid& identifier,
          const std::function<void(const Node&, const Oid&)>& visit);

inline const Oid PRIVATE_MIB = {1, 3, 6, 1, 4, 1, 59713, 1, 3};
/// The branch at PRIVATE_MIB. Looking at it asks nothing of a running module.
const Node& privateMib();
/// Takes the values that stay as they are until the next start: identity and network set-up.
void setDefaultValues();

} // namespace snmp
