// The errors with which the stack itself refuses a request. The description goes with the class and
// the additional code; an error without one does not build.
//
// Needs no kernel: host tools use it too.
#pragma once

#include <CommLib/Wire.h>

namespace hse {

/// The parameters of every error message.
struct SCommonError {
    std::uint8_t errorClass;
    std::uint8_t errorCode;
    be16 additionalCode;
    // Texts such as "Unknown service." fill all 16 characters and leave no terminating zero, so a
    // reader must go by the size of the array.
    std::array<char, 16> description;

    bool operator==(const SCommonError&) const = default;
};
// 1 + 1 + 2 + 16 bytes: the record has no padding, so its memory can serve directly as message
// parameters. A field added or widened stops the build here.
static_assert(sizeof(SCommonError) == 20);

// One row of the lookup table. It has no error code, because the text does not depend on it.
struct ErrorDescription {
    std::uint8_t errorClass;
    std::uint16_t additionalCode;
    std::string_view text;
};

// clang-format off
inline constexpr ErrorDescription ERROR_DESCRIPTIONS[] = {
    {4, 1,  "No free session."},
    {4, 3,  "Mem Unavailable."},
    {4, 9,  "Max Outstanding."},
    {4, 11, "BldTrans sesTran"},
    {4, 13, "PMQ Attach faild"},
    {4, 14, "Obj not created."},
    {5, 2,  "Wrong length."},
    {5, 3,  "Wrong version."},
    {5, 4,  "Msg too long."},
    {5, 5,  "Unknown service."},
    {5, 6,  "Unexpected proto"},
    {5, 10, "Closing session."},
    {5, 11, "Invalid pdu."},
    {5, 13, "Opts: no match."},
    {5, 14, "Bad connect opt."},
    {5, 15, "Subindex zeroed."},
    {6, 1,  "Update refused."},
    {6, 2,  "Unexpected oper."},
    {6, 3,  "PD Tag: no match"},
    {6, 4,  "Cfg access open."},
    {6, 5,  "Vcr unreachable."},
    {6, 6,  "No such VFD."},
    {6, 8,  "Bad FDA address."},
    {6, 9,  "Node must be 0."},
    {7, 2,  "No free VCR."},
    {7, 5,  "OdOdes Len. Over"},
};
// clang-format on

consteval SCommonError FillCommonError(std::uint8_t errorClass, std::uint8_t errorCode,
                                       std::uint16_t additionalCode) {
    // The error code is not part of the key, so one text serves several codes: (5, 6, 5) and (5,
    // 1, 5) both find "Unknown service.". The first match wins, so a second row with the same pair
    // would have no effect.
    for (const ErrorDescription& row : ERROR_DESCRIPTIONS)
        if (row.errorClass == errorClass && row.additionalCode == additionalCode)
            return {errorClass, errorCode, additionalCode, padded<16>(row.text)};
    // A consteval call must be a constant expression, and evaluating a throw prevents that. For
    // class 7 with additional code 3, which has no row, the loop runs out, this line is reached
    // and the build stops.
    throw "the table has no description for this error";
}

namespace errors {

// Any message.
inline constexpr SCommonError WRONG_LENGTH = FillCommonError(5, 2, 2);
inline constexpr SCommonError WRONG_VERSION = FillCommonError(5, 7, 3);
inline constexpr SCommonError INVALID_PDU = FillCommonError(5, 4, 11);
inline constexpr SCommonError UNSUPPORTED_SERVICE = FillCommonError(5, 6, 5);
inline constexpr SCommonError QUEUE_FULL = FillCommonError(4, 1, 3);

// Sessions.
inline constexpr SCommonError NO_FREE_SESSION = FillCommonError(4, 3, 1);
inline constexpr SCommonError CONFIGURATION_ACCESS_OPEN = FillCommonError(6, 11, 4);
inline constexpr SCommonError SESSION_TAG_MISMATCH = FillCommonError(6, 3, 3);
inline constexpr SCommonError QUEUE_NOT_ATTACHED = FillCommonError(4, 4, 13);
inline constexpr SCommonError ENDPOINT_NOT_CREATED = FillCommonError(4, 4, 14);
inline constexpr SCommonError CLOSING_SESSION = FillCommonError(5, 1, 10);
inline constexpr SCommonError UNEXPECTED_PROTOCOL = FillCommonError(5, 9, 6);
inline constexpr SCommonError OPTIONS_MISMATCH = FillCommonError(5, 8, 13);
inline constexpr SCommonError UNKNOWN_VCR = FillCommonError(6, 7, 2);
inline constexpr SCommonError VCR_UNREACHABLE = FillCommonError(6, 7, 5);
inline constexpr SCommonError MAX_OUTSTANDING = FillCommonError(4, 2, 9);
// Shares class 4 and code 1 with QUEUE_FULL; the additional code, 11 against 3, selects another
// text.
inline constexpr SCommonError NO_TRANSACTION = FillCommonError(4, 1, 11);

// VCRs.
inline constexpr SCommonError WRONG_PARAMETER_LENGTH = FillCommonError(5, 2, 4);
inline constexpr SCommonError INVALID_CONNECT_OPTION = FillCommonError(5, 4, 14);
inline constexpr SCommonError INVALID_FDA_ADDRESS = FillCommonError(6, 13, 8);
inline constexpr SCommonError NODE_NOT_ZERO = FillCommonError(6, 13, 9);
inline constexpr SCommonError UNKNOWN_VFD = FillCommonError(6, 7, 6);
inline constexpr SCommonError NO_FREE_VCR = FillCommonError(7, 2, 2);
// Has the same text as SESSION_TAG_MISMATCH, since both look up class 6 with additional code 3.
// Only the error code differs, 5 here and 3 there.
inline constexpr SCommonError VCR_TAG_MISMATCH = FillCommonError(6, 5, 3);
inline constexpr SCommonError UNSUPPORTED_FDA_SERVICE = FillCommonError(5, 1, 5);
inline constexpr SCommonError UPDATE_REFUSED = FillCommonError(6, 3, 1);

// The object server.
inline constexpr SCommonError SUBINDEX_ZERO = FillCommonError(5, 4, 15);
// Has the same three numbers as WRONG_PARAMETER_LENGTH, so the two compare equal and a receiver
// cannot tell them apart.
inline constexpr SCommonError RESPONSE_TOO_LONG = FillCommonError(5, 2, 4);
inline constexpr SCommonError DESCRIPTION_TOO_LONG = FillCommonError(7, 5, 5);

} // namespace errors
} // namespace hse
