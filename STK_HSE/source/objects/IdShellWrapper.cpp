// VFDs are looked up in the SMIB, blocks and parameters by the shell.

#include <HseOd/IdShellWrapper.h>

#include <HseOd/ShellSide.h>
#include <HseSmk/SmPdus.h>

#include <cstring>

namespace hse {
namespace {

struct Found {
    std::uint32_t vfd; ///< also the version of its dictionary, and its FDA address selector
    std::uint32_t index;
};

/// A NUL ends the comparison.
bool FbsStrCmp(const Tag& one, const Tag& other) {
    return std::strncmp(one.data(), other.data(), one.size()) == 0;
}

std::optional<Found> findVfd(const SFindTagQueryMsgPar& query) {
    if (!FbsStrCmp(query.tag, sDeviceIdentification.pdTag))
        return std::nullopt;
    for (const VfdReference& vfd : aasSmVfdRefHse)
        if (query.queryType == VFD_TAG_QUERY ? FbsStrCmp(query.vfdTag, vfd.tag)
                                             : query.element == vfd.reference)
            return Found{vfd.reference, od::FIRST_VFD_REFERENCE + vfd.reference};
    return std::nullopt;
}

std::optional<Found> findBlock(const SFindTagQueryMsgPar& query) {
    const std::uint32_t member = query.queryType == ELEMENT_ID_QUERY ? query.element.get() : 0;
    if (const auto index = shellSide.findTag(query.tag, member))
        return Found{FUNCTION_BLOCK_VFD, *index};
    return std::nullopt;
}

} // namespace

Message CIDShellWrapper::localFDASMKServiceReq(Message query) {
    const auto asked = query->getParams<SFindTagQueryMsgPar>();
    if (!asked || asked->queryType < VFD_TAG_QUERY || asked->queryType > PD_TAG_OR_VFD_REF_QUERY)
        return nullptr;
    const bool ofBlock = asked->queryType == FB_TAG_QUERY || asked->queryType == ELEMENT_ID_QUERY;
    const std::optional<Found> found = ofBlock ? findBlock(*asked) : findVfd(*asked);

    struct {
        SFindTagReplyMsgPar head;
        be16 selector;
    } reply{{.queryType = asked->queryType, .deviceId = BLANK_TAG, .pdTag = BLANK_TAG}};
    if (found) {
        reply.head.vfdReference = reply.head.odVersion = found->vfd;
        reply.head.odIndex = found->index;
        reply.head.deviceId = sDeviceIdentification.deviceId;
        reply.head.selectors = 1;
        reply.selector = static_cast<std::uint16_t>(found->vfd);
    }
    query->setParams(found ? bytesOf(reply) : bytesOf(reply.head));
    return query;
}

} // namespace hse
