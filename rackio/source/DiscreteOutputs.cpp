// What every discrete output gets, in local and in remote modules:
//
//     who drives the point | while that client runs, saves or is stopped | while it rests
//     the blocks           | their image                                 | as the module has it
//     the ladder           | its record                                  | as the module has it
//     nobody               | off; of a stopped ladder its record         | as the module has it
//
// A ladder rests while its outputs are frozen, and the blocks after a take-over (HeldOutputs.cpp).
// Nobody's points rest with either of them, and have no save value in the record: it is off there
// until a host sets it.
//
// Nothing is remembered here. Image and record are kept and mirrored, and the module tells what it
// has; so one module goes on as it does after a restart, and as its partner does.

#include "Handlers.h"

namespace {

void applyFaultState(ImageDO& image, std::uint8_t rack, std::uint8_t slot, std::uint8_t offset) {
    const std::uint8_t points = pointsInFaultState(image.faultSelection);
    if (points == 0)
        return;
    image.outputs = (image.outputs & ~points) | (image.faultValues & points);
    logIf(DBG_IOS_SCAN_OUT, "%s --> IOSWrDO [%d,%d,%d] =%d ",
          ucBlkOutScanType == OutScanFault ? "iOutScanFault" : "iOutScanPowerUp", rack, slot,
          offset, image.outputs);
}

void put(std::uint8_t& bits, int points, std::uint8_t from) {
    bits = static_cast<std::uint8_t>((bits & ~points) | (from & points));
}

} // namespace

OutputGroup outputGroup(IOClients clients, const ConfModule& module, std::uint8_t offset) {
    const bool isMixed = module.type == IO_8DI4DO;
    auto* image = imageOfBlocks<ImageDO>(clients, module);
    if (image)
        image = isMixed ? &module.blocks.as<Image8DI4DO>()->outputs : image + offset;
    auto* record = recordOfLadder<SPoint>(clients, module, offset + 1);
    return {.offset = offset,
            .points = static_cast<std::uint8_t>(isMixed ? 4 : 8),
            .owners = module.owners + 8 * offset,
            .blocks = image,
            .ladder = record ? record + offset : nullptr,
            .resting = static_cast<IOClients>(usersOf(module) & (~clients | restingOutputs()))};
}

std::uint8_t OutputGroup::pointsOf(IOClient client) const {
    std::uint8_t mask = 0;
    for (std::uint8_t point = 0; point < points; ++point)
        mask |= owners[point] == client ? 1 << point : 0;
    return mask;
}

std::uint8_t OutputGroup::compose(std::uint8_t inModule, std::uint8_t rack,
                                  std::uint8_t slot) const {
    if (blocks && !(resting & IO_BLOCKS))
        applyFaultState(*blocks, rack, slot, offset);
    const std::uint8_t image = blocks ? blocks->outputs : 0, record = ladder ? ladder->bits : 0;
    const bool isStopped = ladderSide.getLadOutScanType() == LadStop;
    const int ofBlocks = pointsOf(IO_BLOCKS), ofLadder = pointsOf(IO_LADDER);
    const struct {
        int points;
        bool rest;
        std::uint8_t value;
    } table[] = {
        {ofBlocks, (resting & IO_BLOCKS) != 0, image},
        {ofLadder, (resting & IO_LADDER) != 0, record},
        {~(ofBlocks | ofLadder), resting != 0, isStopped ? record : std::uint8_t{0}},
    };
    std::uint8_t outputs = inModule;
    int written = 0;
    for (const auto& row : table)
        if (!row.rest) {
            put(outputs, row.points, row.value);
            written |= row.points;
        }
    logIf(DBG_IOS_SCAN_OUT, "WR_DO [%d,%d,%d] Data=%d point=%d client=%d", rack, slot, offset,
          outputs, points, (blocks ? IO_BLOCKS : 0) + (ladder ? IO_LADDER : 0));
    if (blocks)
        put(blocks->outputs, written, outputs);
    if (ladder)
        put(ladder->bits, written, outputs);
    return outputs;
}

std::uint8_t IOSOutputsOfBlocks(std::size_t group) {
    const auto rack = static_cast<std::uint8_t>(group / 8);
    const auto slot = static_cast<std::uint8_t>(group / 2 % IO_LOCAL_SLOTS);
    const ConfModule& module = *IOSgetMIOAreaRS(MioArea::Active, rack, slot);
    if (ksIoServerInfo[module.type].write != IOSWrDO)
        return 0;
    const OutputGroup points = outputGroup(IO_BLOCKS, module, group % 2);
    return points.blocks ? points.blocks->outputs & points.pointsOf(IO_BLOCKS) : 0;
}

void saveOutputsLeft(const ConfModule& before, const ConfModule& now, std::size_t place) {
    const std::size_t rack = place / IO_SLOTS, slot = place % IO_SLOTS;
    const bool isDiscrete = ksIoServerInfo[now.type].write == IOSWrDO;
    if (!isDiscrete || slot >= IO_LOCAL_SLOTS)
        return;
    const ScanType scan = ladderSide.getLadOutScanType();
    const bool isSaved = scan == LadStop || scan == LadSafeMode;
    for (const std::uint8_t offset : {0, 1}) {
        const std::size_t number = rack * 8 + slot * 2 + offset;
        const OutputGroup group = outputGroup(IO_LADDER, now, offset);
        const int had = outputGroup(IO_LADDER, before, offset).pointsOf(IO_BLOCKS);
        const int left = had & ~group.pointsOf(IO_BLOCKS);
        if (!group.ladder || left == 0)
            continue;
        if (isSaved)
            put(group.ladder->bits, left, saveValues(number));
        else // a point that the program only reads is nobody's
            put(group.ladder->bits, left & ~ladderSide.pointsWithValue(number), 0);
    }
}
