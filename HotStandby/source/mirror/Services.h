// The database services: what travels in transactions from the ACTIVE to the STANDBY.
//
// Sending.cpp chooses what is sent, Receiving.cpp hands what has arrived to its owner. An
// application that differs is sent while both modules are in the states of a transfer. Links,
// containers and version numbers go silently beside the comparison, and so do the blocks' values.
#pragma once

#include "mirror/DataSeg.h"

#include <cstdint>

namespace redund {

/// The ladder's follow from 111 on.
enum RedDbService : std::uint8_t {
    NO_SERVICE = 0,
    RED_FB_PARAMETERS = 4,
    RED_NM_CHARACTERISTICS = 31,
    RED_LIST_HEADER = 32,
    RED_SESSIONS = 33,
    RED_VCRS = 34,
    RED_SM_PARAMETERS = 35,
    RED_SMK_ATTRIBUTES = 36,
    RED_SYNC_AND_SCHEDULING = 37,
    RED_DEVICE_IDENTIFICATION = 41,
    RED_DOMAIN_DESCRIPTION = 43,
    RED_SCHEDULE_DESCRIPTOR = 44,
    RED_VCR_STATIC = 46,
    RED_VCR_NON_VOLATILE = 47,
    RED_LINK_OBJECT = 48,
    RED_LIST_OF_VERSION_NUMBERS = 49,
    RED_MVC_OBJECT = 50,
    RED_VARIABLE_LIST = 51,
    RED_HSE_FBSCHEDULELISTCHARACT = 52,
    RED_FB_DOMAIN = 53,
    RED_IO_SERVER = 91,
};

inline constexpr std::size_t LONGEST_ITEM = 25000;
/// Carries all but the ladder's images.
extern CDataSeg dataSeg;

/// The comparison has found that links or containers, or the version numbers, differ.
extern bool ucMVC_Pending, ucLVN_Pending;
/// They are being sent or received.
extern bool ucMVC_OnProgress, ucLVN_OnProgress;
/// Whether the last silent transfer began so long ago that a difference is a new one.
bool maySendSilently();
/// While one is sent or received, the comparison rests.
bool RedSilentSyncOnProgress();

void startSending();
/// Forgets the service under way.
void stopSending();
/// Forgets what has arrived of a group.
void stopReceiving();
/// In every pass: gives up a silent transfer of which no more arrives.
void superviseReceiving();

/// Logs when a value has stayed the same for longer than ever before.
class LoopWatch {
public:
    explicit constexpr LoopWatch(const char* format) : _format(format) {}
    void see(std::uint8_t value, bool warns);

private:
    const char* _format;
    std::uint8_t _last = 0;
    std::uint32_t _count = 0;
    std::uint32_t _longest = 0;
};

} // namespace redund
