// Link objects: how values travel between blocks, in this device and between devices.
//
// Hosts write them; battery-backed memory keeps them. A local link feeds an input from an output of
// the same device, before the input's block runs.
#pragma once

#include <blocks/LadderBlock.h>
#include <blocks/Parameter.h>

inline constexpr std::size_t LINK_OBJECTS = 768;
inline constexpr std::uint16_t FIRST_LINK_INDEX = 19200; ///< OD index

enum class LinkService : std::uint8_t {
    None = 0,
    Local = 1,
    Publisher = 2,
    Subscriber = 3,
    Output = 4, ///< like a publisher, without a data flow
    Input = 5,  ///< like a subscriber, without a data flow
    Alert = 6,
    Trend = 7,
    ContainerPublisher = 8,
    ContainerSubscriber = 9,
    ContainerReport = 10,
};

struct LinkObject {
    be32 localIndex;  ///< OD index of the parameter, alert object or container; 0: no link
    be16 linkId;      ///< 0 for Ethernet; the device has no other ports
    be16 vcr;         ///< OD index of the VCR that carries the link
    be32 remoteIndex; ///< of a local link, the input; of a subscriber, the index in the publisher
    LinkService service;
    std::uint8_t staleCountLimit; ///< executions that a subscriber's value lasts; 0 for ever
    be16 reserved;                ///< kept for hosts
};
template <>
struct blocks::TypeOf<LinkObject>
    : RecordType<165, LinkObject, be32, be16, be16, be32, std::uint8_t, std::uint8_t, be16> {};

extern LinkObject asLinkObject[LINK_OBJECTS];

/// A host's write of a link object (by its OD index) or one of its elements. False when the object
/// would not be a sound link; it then keeps what it was.
bool FBWriteLinkObject(std::uint16_t index, std::uint8_t subindex,
                       std::span<const std::uint8_t> data);

// The 1131 block's parameters get other indexes, and their links and places in containers go with
// them. In two steps, so that both can be repeated after a kill: between them the ends that move
// have indexes that mean nothing to anybody else.

/// Those of a parameter that is gone end.
void liftLinks(const blocks::LadderPlaces& places);
void putLinksDown();

/// Not 0: links or blocks changed, which is taken over before the next block runs.
extern std::uint8_t ucUpdateFbInfo;
/// Takes the link objects over into the blocks' lists of links and their internal links.
void FbLinkTrendInit();

/// Whether a link or subscription ends at the input, so that no host may write it.
bool FbsCheckInputLinked(std::uint8_t slot, std::uint16_t relativeIndex);
/// Whether the input gets its values from an output: by such a link, or in a container.
bool isInputFed(std::uint8_t slot, std::uint16_t relativeIndex);
