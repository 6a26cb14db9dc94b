// A request is checked as a whole before anything is forwarded, read or written. Its items are then
// taken without a kernel call, so that no scan comes between the halves of a value.

#include "Engine.h"

#include <1131/LadderHW.h>
#include <1131/ModbusAccess.h>
#include <Redund/ModbusControls.h>
#include <Redund/Redundancy.h>
#include <bsp/Processor.h>

#include <algorithm>

namespace modbus {
namespace {

using namespace ladder;
using Bytes = std::span<const std::uint8_t>;

enum Exception : std::uint8_t {
    NO_EXCEPTION = 0,
    ILLEGAL_FUNCTION = 1,
    ILLEGAL_ADDRESS = 2, ///< also: no engine or present data, or the partner has not written
    ILLEGAL_VALUE = 3,
};
constexpr std::uint8_t EXCEPTION_MARK = 0x80;

enum class Action { Read, WriteOne, WriteSeveral };
enum class Item { Bit, Register };

struct Function {
    ModbusFunction code;
    Action action;
    Item item;
    std::size_t addresses;
    std::size_t mostItems; ///< of one request

    std::size_t bytesOf(std::size_t items) const {
        return item == Item::Bit ? (items + 7) / 8 : 2 * items;
    }
};
constexpr Function FUNCTIONS[] = {
    {READ_COILS, Action::Read, Item::Bit, COILS, 2000},
    {READ_DISCRETE_INPUTS, Action::Read, Item::Bit, DISCRETE_INPUTS, 2000},
    {READ_HOLDING_REGISTERS, Action::Read, Item::Register, HOLDING_REGISTERS, 125},
    {READ_INPUT_REGISTERS, Action::Read, Item::Register, INPUT_REGISTERS, 125},
    {WRITE_COIL, Action::WriteOne, Item::Bit, COILS, 1},
    {WRITE_REGISTER, Action::WriteOne, Item::Register, HOLDING_REGISTERS, 1},
    {WRITE_COILS, Action::WriteSeveral, Item::Bit, COILS, 1968},
    {WRITE_REGISTERS, Action::WriteSeveral, Item::Register, HOLDING_REGISTERS, 123},
};

const Function* functionOf(std::uint8_t code) {
    const auto found = std::ranges::find(FUNCTIONS, code, &Function::code);
    return found == std::end(FUNCTIONS) ? nullptr : found;
}

struct Request {
    TcpHeader header{};
    std::uint8_t unit = 0; ///< 0 also when not even the function has come
    std::uint8_t code = 0;
    const Function* function = nullptr;
    be16 start = 0;
    be16 operand = 0; ///< the quantity, or the value of a single write
    Bytes data;
    Exception objection = ILLEGAL_FUNCTION;

    bool writes() const { return function && function->action != Action::Read; }
    std::size_t items() const { return function->action == Action::WriteOne ? 1 : operand.get(); }
    std::uint16_t address(std::size_t item) const {
        return static_cast<std::uint16_t>(start + item);
    }
};

Exception takeOperands(ByteReader& in, Request& request) {
    const Function& function = *request.function;
    request.start = in.take<be16>();
    request.operand = in.take<be16>();
    const std::size_t items = request.items();
    if (function.action == Action::WriteSeveral) {
        in.skip(1); // the byte count: the quantity decides
        request.data = in.bytes(function.bytesOf(items));
    }
    if (!in.good() || items > function.mostItems)
        return ILLEGAL_VALUE;
    return items > 0 && request.start + items > function.addresses ? ILLEGAL_ADDRESS : NO_EXCEPTION;
}

Request parse(Form form, Bytes bytes) {
    ByteReader in(bytes);
    Request request;
    if (form == Form::Tcp)
        request.header = in.take<TcpHeader>();
    request.unit = in.byte();
    request.code = in.byte();
    if (!in.good())
        return {};
    request.function = functionOf(request.code);
    if (request.function)
        request.objection = takeOperands(in, request);
    return request;
}

void readBits(const Request& request, ByteWriter& out) {
    for (std::size_t first = 0; first < request.items(); first += 8) {
        std::uint8_t bits = 0;
        for (std::size_t i = first; i < std::min(first + 8, request.items()); ++i)
            bits |= pLadder->Get_1131(request.address(i), request.function->code) << i % 8;
        out.put(bits);
    }
}

void readRegisters(const Request& request, ByteWriter& out) {
    for (std::size_t i = 0; i < request.items(); ++i)
        out.put(be16{pLadder->Get_1131(request.address(i), request.function->code)});
}

Exception read(const Request& request, ByteWriter& out) {
    if (!pLadder || !modbusControls().hasPresentData())
        return ILLEGAL_ADDRESS;
    const processor::Undivided undivided("within a Modbus read");
    const Function& function = *request.function;
    out.put(request.code).put(static_cast<std::uint8_t>(function.bytesOf(request.items())));
    function.item == Item::Bit ? readBits(request, out) : readRegisters(request, out);
    return NO_EXCEPTION;
}

std::uint16_t valueOf(const Request& request, std::size_t item) {
    if (request.function->action == Action::WriteOne)
        return request.operand;
    if (request.function->item == Item::Bit)
        return request.data[item / 8] >> item % 8 & 1;
    return ByteReader(request.data.subspan(2 * item)).take<be16>();
}

bool writeHere(const Request& request) {
    if (!pLadder)
        return false;
    const processor::Undivided undivided("within a Modbus write");
    for (std::size_t i = 0; i < request.items(); ++i)
        pLadder->Set_1131(request.address(i), request.function->code, valueOf(request, i));
    return true;
}

bool writeAtPartner(Form form, Bytes bytes) {
    return form == Form::Tcp ? modbusControls().RedundSendModbusForwardWrite(bytes)
                             : modbusControls().RedSerialForwardWrite(bytes);
}

/// A request that begins with a high half needs the low one in both modules. If that was written
/// before the pair was synchronised, the partner gets it now, in a request of its own.
bool shareLowHalf(Form form, const Request& request) {
    const std::optional<std::uint16_t> half = unsharedLowHalf(request.start);
    if (!half || request.function->item != Item::Register ||
        !modbusControls().RedundDeviceIsSynchronized())
        return true;
    constexpr std::uint16_t LENGTH = 6; // from the unit on
    std::array<std::uint8_t, sizeof(TcpHeader) + LENGTH> room;
    ByteWriter single(room);
    if (form == Form::Tcp)
        single.put(TcpHeader{request.header.transaction, 0, LENGTH});
    const be16 address = static_cast<std::uint16_t>(request.start - 1);
    single.put(request.unit).put(WRITE_REGISTER).put(address).put(be16{*half});
    return writeAtPartner(form, single.written());
}

/// The ACTIVE writes first: no image of its data that it builds later lacks what the STANDBY has.
/// So a STANDBY writes only what the ACTIVE has confirmed; and only when it is synchronised, since
/// its maps may be others until then. It gets the values from the ACTIVE instead.
bool writeInPair(Form form, Bytes bytes, const Request& request) {
    const auto isSynchronised = [] { return modbusControls().RedundDeviceIsSynchronized(); };
    if (redundancy().RedDeviceRoleIsSecondary())
        return writeAtPartner(form, bytes) && (!isSynchronised() || writeHere(request));
    return writeHere(request) && (!isSynchronised() || writeAtPartner(form, bytes));
}

Exception write(Form form, Bytes bytes, const Request& request, ByteWriter& out) {
    if (!shareLowHalf(form, request) || !writeInPair(form, bytes, request))
        return ILLEGAL_ADDRESS;
    out.put(request.code).put(request.start).put(request.operand);
    return NO_EXCEPTION;
}

} // namespace

std::size_t requestLength(Bytes bytes, std::size_t told) {
    constexpr std::size_t WITH_OPERANDS = 6, WITH_BYTE_COUNT = 7, MOST_OF_PROTOCOL = 254;
    if (bytes.size() < LEAST_LENGTH)
        return LEAST_LENGTH;
    const Function* function = functionOf(bytes[1]);
    if (!function)
        return told <= MOST_OF_PROTOCOL ? told : 0;
    if (function->action != Action::WriteSeveral)
        return WITH_OPERANDS;
    if (bytes.size() < WITH_BYTE_COUNT)
        return WITH_BYTE_COUNT;
    const std::size_t items = ByteReader(bytes.subspan(4)).take<be16>();
    const bool fits = told == WITH_BYTE_COUNT + bytes[6];
    return fits || items > function->mostItems ? told : WITH_BYTE_COUNT + function->bytesOf(items);
}

std::size_t respond(Form form, std::uint8_t slaveAddress, Bytes bytes, Buffer& answer) {
    const Request request = parse(form, bytes);
    if (request.unit == 0 || request.unit != slaveAddress)
        return 0;
    const std::size_t headerSize = form == Form::Tcp ? sizeof(TcpHeader) : 0;
    ByteWriter out{std::span(answer).subspan(headerSize)};
    out.put(request.unit);
    Exception exception = request.objection;
    if (exception == NO_EXCEPTION)
        exception = request.writes() ? write(form, bytes, request, out) : read(request, out);
    if (exception != NO_EXCEPTION)
        out.put(static_cast<std::uint8_t>(request.code | EXCEPTION_MARK)).put(exception);

    if (form == Form::Tcp) {
        const bool echo = exception == NO_EXCEPTION && request.function->action == Action::WriteOne;
        const auto length =
            static_cast<std::uint8_t>(echo ? request.header.length.get() : out.size());
        ByteWriter(answer).put(TcpHeader{request.header.transaction, 0, length});
    }
    return headerSize + out.size();
}

bool executeWrite(Form form, Bytes bytes) {
    const Request request = parse(form, bytes);
    return !request.writes() || (request.objection == NO_EXCEPTION && writeHere(request));
}

} // namespace modbus
