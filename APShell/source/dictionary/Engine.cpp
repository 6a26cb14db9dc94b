// Finds the object that a request names, checks the request against its row and calls the row's
// method. The stack's threads share the management VFD, "FB-TSK" the other one: each is kept away
// while a method runs.

#include "dictionary/Engine.h"

#include "dictionary/BlockObjects.h"
#include "dictionary/ScheduleDomains.h"
#include <APShell/Schedule.h>
#include <CommLib/Lock.h>
#include <Platform/Log.h>

using hse::OdRequest;

namespace shell {
namespace {

constexpr std::uint16_t LOWEST_READABLE = 101;
constexpr std::uint16_t LOWEST_DOMAIN = 256;
/// Stands for the whole object too, where no element has this number.
constexpr std::uint32_t WHOLE = 255;

Refusal SmValideCmd(const OdRequest& request, std::uint16_t lowest) {
    if (request.index > dictionaryOf(request.vfd).highest)
        return NO_SUCH_OBJECT;
    return request.index < lowest ? ACCESS_DENIED : DONE;
}

/// Where the request's element lies and how long it is; a length of 0 when there is none.
std::pair<Access, std::size_t> accessOf(const Object& object, const OdRequest& request) {
    Access access{.index = static_cast<std::uint16_t>(request.index),
                  .place = static_cast<std::uint16_t>(request.index - object.indexes.first),
                  .data = request.data};
    std::size_t length = 0;
    std::uint8_t number = 0;
    object.shape.forEach([&](const Element& element) {
        if (++number == request.subindex && object.shape.code != FmsObject::SimpleVariable) {
            access.subindex = number;
            access.offset = access.size;
            length = element.length;
        }
        access.size += element.length;
    });
    const bool whole = request.subindex == 0 || (request.subindex == WHOLE && length == 0);
    return {access, whole ? access.size : length};
}

template <typename Work>
Refusal undisturbed(hse::Vfd vfd, Work work) {
    if (vfd == hse::MANAGEMENT_VFD) {
        const hse::StackLock lock;
        return work();
    }
    const BlockAccess access;
    return work();
}

Refusal readVariable(const Object& object, const OdRequest& request, ByteWriter& value) {
    if (object.shape.code == FmsObject::Domain)
        return ACCESS_DENIED;
    const auto [access, length] = accessOf(object, request);
    if (length == 0)
        return TYPE_CONFLICT;
    std::array<std::uint8_t, 1024> room;
    ByteWriter whole(room);
    if (const Refusal refusal = object.read(access, whole))
        return refusal;
    if (!SoftAssertion(whole.size() == access.size))
        return ACCESS_DENIED;
    value.bytes(whole.written().subspan(access.offset, length));
    return DONE;
}

Refusal writeVariable(const Object& object, const OdRequest& request) {
    if (object.shape.code == FmsObject::Domain)
        return ACCESS_DENIED;
    const auto [access, length] = accessOf(object, request);
    if (length == 0)
        return TYPE_CONFLICT;
    if (!object.write)
        return READ_ONLY;
    if (request.data.size() != length)
        return TYPE_CONFLICT;
    const Refusal refusal = object.write(access);
    if (!refusal)
        hse::UpdateHseListVersionNumbers(request.vfd, access.index);
    return refusal;
}

} // namespace

const Dictionary& dictionaryOf(hse::Vfd vfd) {
    return vfd == hse::MANAGEMENT_VFD ? kManagementVfd : kFunctionBlockVfd;
}

const Object* SmLocateOd(const Dictionary& dictionary, std::uint32_t index) {
    for (const Object& object : dictionary.objects)
        if (object.indexes.has(index))
            return !object.present || index - object.indexes.first < object.present() ? &object
                                                                                      : nullptr;
    return nullptr;
}

Refusal readObject(const OdRequest& request, ByteWriter& value) {
    if (const Refusal refusal = SmValideCmd(request, LOWEST_READABLE))
        return refusal;
    return undisturbed(request.vfd, [&]() -> Refusal {
        if (belongsToBlocks(request.vfd, request.index))
            return readBlock(request, value);
        const Object* object = SmLocateOd(dictionaryOf(request.vfd), request.index);
        return object ? readVariable(*object, request, value) : INCONSISTENT;
    });
}

Refusal writeObject(const OdRequest& request) {
    if (const Refusal refusal = SmValideCmd(request, dictionaryOf(request.vfd).lowestWritable))
        return refusal;
    return undisturbed(request.vfd, [&]() -> Refusal {
        if (belongsToBlocks(request.vfd, request.index))
            return writeBlock(request);
        const Object* object = SmLocateOd(dictionaryOf(request.vfd), request.index);
        return object ? writeVariable(*object, request) : INCONSISTENT;
    });
}

Refusal download(const OdRequest& request) {
    if (const Refusal refusal = SmValideCmd(request, LOWEST_DOMAIN))
        return refusal;
    const Object* object = SmLocateOd(dictionaryOf(request.vfd), request.index);
    if (!object || object->shape.code != FmsObject::Domain)
        return TYPE_CONFLICT;
    if (!SCHEDULE_DOMAIN_INDEXES.has(request.index))
        return READ_ONLY;
    return undisturbed(request.vfd, [&] { return DomainAccess(request); });
}

} // namespace shell
