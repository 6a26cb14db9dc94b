#include "Module.h"

#include "../StartShell.h"
#include <APShell/ApplicationTime.h>
#include <APShell/SoftTimers.h>

std::string words(std::initializer_list<std::uint32_t> values) {
    std::string text;
    for (const be32 value : values)
        text += digitsOf(value);
    return text;
}

Received VfdOfHost::exchange(std::uint16_t service, const std::string& parameters) {
    return host.ask(request(service, hex(parameters), vcr), FMS_PORT);
}

std::string VfdOfHost::ask(std::uint16_t service, const std::string& parameters) {
    const Received answer = exchange(service, parameters);
    if (answer.outcome() != "ok" || answer.pdu().params.empty())
        return answer.outcome();
    return digits(answer.pdu().params);
}

std::string VfdOfHost::read(std::uint32_t index, std::uint32_t subindex) {
    return subindex == 0 ? ask(FMS_READ, words({index}))
                         : ask(FMS_READ_WITH_SUBINDEX, words({index, subindex}));
}

std::string VfdOfHost::write(std::uint32_t index, const std::string& value,
                             std::uint32_t subindex) {
    return subindex == 0 ? ask(FMS_WRITE, words({index}) + value)
                         : ask(FMS_WRITE_WITH_SUBINDEX, words({index, subindex}) + value);
}

std::string VfdOfHost::describe(std::uint32_t index, bool longForm, bool andFollowing) {
    return ask(FMS_GET_OD, digitsOf(GetOdParameters{longForm, andFollowing, 0, index}));
}

ModuleTest::ModuleTest() {
    SoftTimerInit();
    connectToStack();
    startShell(StartKind::Cold);
    startThread("OdTask", ApInterfaceTask, 8, EVENT_REQUEST_QUEUED);
    RTOS_CreateThread(Cyclic1sTask, 0, "Cyclic1s Task", 8000, 0, 8);
    startOperational();
    openSession();
}

void ModuleTest::openSession() {
    const OpenSessionParameters session{
        .maxBufferSize = 1460, .configurationUse = 1, .inactivityCloseTime = 600, .pdTag = TAG};
    EXPECT_EQ(host.ask(request(FDA_OPEN_SESSION, bytesOf(session)), FMS_PORT).outcome(), "ok");
    const auto initiate = [this](ConnectOption option, Vfd vfd) {
        const InitiateParameters parameters{.connectOption = option, .pdTag = TAG};
        const Received answer = host.ask(request(FMS_INITIATE, bytesOf(parameters), vfd), FMS_PORT);
        return answer.pdu().header.fdaAddress;
    };
    management.vcr = initiate(ConnectOption::NmaVfd, MANAGEMENT_VFD);
    application.vcr = initiate(ConnectOption::VfdReference, FUNCTION_BLOCK_VFD);
}

std::uint16_t ModuleTest::make(const blocks::BlockType& type) {
    EXPECT_EQ(application.write(shell::ACTION_INDEX, "01" + words({type.ddItem}) + "0000"), "ok");
    return std::exchange(_nextBlock, _nextBlock + blocks::PARAMETER_ROOM);
}

std::uint16_t ModuleTest::at(std::uint16_t block, blocks::ParameterName name) {
    return block + blocks::blockAt(blocks::FbsGetBlockPos(block)).type.indexOf(name);
}

std::string ModuleTest::schedule(std::uint16_t version, std::uint32_t macrocycle,
                                 const std::vector<std::uint16_t>& blocks) {
    std::string data =
        digitsOf(ScheduleHead{SCHEDULE_MARK, version}) + "0000" +
        digitsOf(ScheduleCycle{0, macrocycle * TICKS_PER_MS, std::uint16_t(blocks.size())});
    std::uint32_t offset = 0;
    for (const std::uint16_t block : blocks)
        data += digitsOf(ScheduleEntry{offset += 100 * TICKS_PER_MS, block, 1});
    return data;
}

std::string ModuleTest::segment(std::uint16_t domain, const std::string& data, bool moreFollows) {
    return management.ask(FMS_GENERIC_DOWNLOAD_SEGMENT,
                          digitsOf(SegmentParameters{domain, moreFollows}) + data);
}

std::string ModuleTest::download(std::uint16_t domain, std::string data) {
    std::string answer = management.ask(FMS_GENERIC_INITIATE_DOWNLOAD, words({domain}));
    for (; answer == "ok" && !data.empty(); data.erase(0, 2 * LONGEST_SEGMENT))
        answer =
            segment(domain, data.substr(0, 2 * LONGEST_SEGMENT), data.size() > 2 * LONGEST_SEGMENT);
    return answer == "ok" ? management.ask(FMS_GENERIC_TERMINATE_DOWNLOAD, words({domain}))
                          : answer;
}

void ModuleTest::run(const std::vector<std::uint16_t>& blocks) {
    ASSERT_EQ(download(od::FIRST_SCHEDULE_DOMAIN, schedule(1, 1000, blocks)), DOWNLOADED);
    ASSERT_EQ(management.write(od::SCHEDULE_ACTIVATION, words({1})), "ok");
    RTOS_Sleep(1500 - ReadAppTime() / TICKS_PER_MS % 1000);
}
