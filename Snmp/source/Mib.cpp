/*
 * Numbers the tree while descending it: a parent is visited before its children, which count from
 * 1.
 */
#include <Snmp/Mib.h>

namespace snmp {

void walk(const Node& node, const Oid& identifier,
          const std::function<void(const Node&, const Oid&)>& visit) {
    visit(node, identifier);
    Oid below = identifier;
    below.push_back(0);
    for (const Node& child : node.children) {
        ++below.back();
        walk(child, below, visit);
    }
}

} // namespace snmp
