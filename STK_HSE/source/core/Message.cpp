// Messages and transactions, and the pools that they come from.

#include <CommLib/Message.h>

#include <CommLib/Trace.h>

#include <cstring>

namespace hse {

CTransactionManager xactionManager;
CMsgPool msgPool;

Transaction CTransactionManager::Get(std::uint32_t sessionOdIndex) {
    if (Count(sessionOdIndex) == 0)
        return nullptr;
    Transaction transaction = _pools[sessionOdIndex - FIRST_SESSION].Get();
    transaction->sessionOdIndex = sessionOdIndex;
    return transaction;
}

std::size_t CTransactionManager::Count(std::uint32_t sessionOdIndex) const {
    const std::size_t place = sessionOdIndex - FIRST_SESSION;
    return SoftAssertion(place < SESSIONS) ? _pools[place].Count() : 0;
}

bool CMessage::setParams(Bytes params) {
    if (params.size() > MAX_PARAMS)
        return false;
    if (!params.empty())
        std::memmove(_params.data(), params.data(), params.size());
    _paramsLength = params.size();
    return true;
}

void CMessage::assign(const Pdu& pdu, const SCommonError* fault) {
    header = pdu.header;
    trailer = pdu.trailer;
    _fault = setParams(fault ? Bytes{} : pdu.params) ? fault : &errors::WRONG_LENGTH;
}

Message BuildRsp(Message request, Bytes params) {
    if (!request->setParams(params))
        return BuildError(std::move(request), errors::RESPONSE_TOO_LONG);
    request->header.service = withType(request->header.service, MessageType::Response);
    return request;
}

Message BuildError(Message request, const SCommonError& error) {
    request->header.version = HSE_VERSION;
    request->header.service = withType(request->header.service | CONFIRMED, MessageType::Error);
    request->setParams(bytesOf(error));
    return request;
}

Message BuildMessage(std::uint16_t service, Bytes params, std::uint32_t fdaAddress,
                     std::uint8_t options) {
    Message message = msgPool.GetMsg();
    if (!message || !message->setParams(params)) {
        HSE_FAILURE(MODULE_CORE, "BuildMessage: no message for service 0x%04X with %zu bytes.",
                    service, params.size());
        return nullptr;
    }
    message->header = {.options = options, .service = service, .fdaAddress = fdaAddress};
    return message;
}

} // namespace hse
