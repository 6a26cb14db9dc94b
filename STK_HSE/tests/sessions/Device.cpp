// The device and the hosts of the tests of sessions and VCRs.

#include "Device.h"

namespace hse::test {

// --- hosts ---------------------------------------------------------------------------------------

FmsHost::FmsHost(Socket::Type type) : _type(type) {
    // Port 0 lets the system choose a free port, so `address` can be filled in only after the
    // socket exists. A stream socket also connects to the device's FMS port here.
    EXPECT_TRUE(socket.create(0, type, addressOf({ownAddress(2)}).ip));
    EXPECT_TRUE(type != Socket::Stream || socket.connect(addressOf({ownAddress(0), FMS_PORT})));
    address = {ownAddress(2), socket.local().port};
}

// On a stream the connection fixes the destination, and `port` and `to` have no effect.
void FmsHost::sendRaw(Bytes datagram, std::uint16_t port, Interface to) {
    if (_type == Socket::Stream)
        socket.send(datagram.data(), datagram.size());
    else
        socket.sendto(datagram.data(), datagram.size(), addressOf({ownAddress(to), port}));
}

void FmsHost::send(std::uint16_t service, std::uint32_t fdaAddress, Bytes params,
                   std::uint8_t options) {
    sendRaw(encoded({{.options = options, .service = service, .fdaAddress = fdaAddress},
                     params,
                     {.invokeId = INVOKE_ID}}));
}

// A negative length is taken as the end of the connection and 0 as nothing in time; both leave
// `last` empty, so only `_closed` tells them apart. The buffer is twice the longest message, to
// let an overlong one show its real length.
std::string FmsHost::receive(std::uint32_t ms) {
    last.bytes.resize(2 * MAX_MESSAGE_LENGTH);
    socket.setReceiveTimeout(ms);
    const int length = socket.recv(last.bytes.data(), last.bytes.size());
    _closed = length < 0;
    last.bytes.resize(std::max(length, 0));
    return digits(last.bytes);
}

std::string FmsHost::hear(std::uint32_t ms) {
    if (receive(ms).empty())
        return _closed ? "closed" : "";
    if (last.service() != FMS_ABORT)
        return last.outcome();
    // The detail is padded with blanks, which are cut off. If it is all blanks, `find_last_not_of`
    // gives npos, npos + 1 is 0, and the whole text goes.
    const auto detail = last.params<SAbortReq>().detail;
    std::string text(detail.begin(), detail.end());
    text.erase(text.find_last_not_of(' ') + 1);
    return "abort " + std::to_string(last.pdu().header.fdaAddress) + " " + text;
}

// Takes the next message that arrives, whatever it answers. A message still waiting from before
// would be mistaken for the reply, so a test has to hear it first.
std::string FmsHost::ask(std::uint16_t service, std::uint32_t fdaAddress, Bytes params,
                         std::uint8_t options) {
    send(service, fdaAddress, params, options);
    return hear();
}

std::string FmsHost::open(const OpenSessionParameters& parameters) {
    return ask(FDA_OPEN_SESSION, 0, bytesOf(parameters));
}

std::string FmsHost::openAsConfigurator() {
    OpenSessionParameters parameters = USUAL_SESSION;
    parameters.configurationUse = 1;
    return open(parameters);
}

// `vcr` changes only on success; after a refusal the requests still go to the earlier FDA address.
std::string FmsHost::initiate(ConnectOption option, std::uint32_t fdaAddress) {
    const InitiateParameters params{.connectOption = option, .pdTag = TAG};
    const std::string outcome = ask(FMS_INITIATE, fdaAddress, bytesOf(params));
    if (outcome == "ok")
        vcr = last.pdu().header.fdaAddress;
    return outcome;
}

// A failing ASSERT leaves only this method. The failure is recorded, but the calling test runs on.
void FmsHost::connect() {
    ASSERT_EQ(open(), "ok");
    ASSERT_EQ(initiate(ConnectOption::VfdReference, FUNCTION_BLOCK_VFD), "ok");
}

void FmsHost::connectAsConfigurator() {
    ASSERT_EQ(openAsConfigurator(), "ok");
    ASSERT_EQ(initiate(ConnectOption::NmaVfd, 0), "ok");
}

// --- the device ----------------------------------------------------------------------------------

DeviceTest::DeviceTest(bool fmsOverTcp) {
    // The partner and the shell's functions are in place before `start`. The lambdas capture
    // nothing and write into the global `shell`; returning true accepts a request, but no answer
    // follows, so a host's read or write stays outstanding.
    redund::connect(pair);
    shellSide.OdLocalReq = [](const OdRequest& request) {
        shell.requests.push_back(request);
        return true;
    };
    shellSide.HseFbapInformationReportInd = [](const SInfoReport& report) {
        shell.reports.push_back(std::to_string(report.vcr) + " " + std::to_string(report.index) +
                                " " + digits(report.data));
        return true;
    };
    shellSide.HseH1GetSubscriptionTimeout = [](std::uint32_t) { return shell.subscriptionTimeout; };
    start(fmsOverTcp);
    EXPECT_EQ(assign().outcome(), "ok");
}

// Class 6 and code 10 become "6/10"; no refusal becomes "ok".
std::string DeviceTest::text(NmibRefusal refusal) {
    return refusal ? std::to_string(refusal->errorClass) + "/" + std::to_string(refusal->errorCode)
                   : "ok";
}

// Tests start from this accepted entry and spoil one field at a time, so a refusal can be traced
// to that field. The message number option is what lets a receiver count publications.
SSessionEpEntry sessionEntry(SessionKind kind, Peer remote, std::uint32_t transmitDelay) {
    return {.remoteAddress = Convert_IP4_To_IP6(remote.ip),
            .kind = kind,
            .options = WITH_MESSAGE_NUMBER,
            .remotePort = remote.port,
            .maxBufferSize = 1000,
            .transmitDelay = transmitDelay,
            .inactivityCloseTime = 30,
            .fixedWord = FIXED_SESSION_WORD};
}

// Refers to the session at SESSION; a VCR on another session needs `RelatedSession` changed before
// it is written.
SHseVcrEntry vcrEntry(VcrKind kind, std::uint32_t remoteIp) {
    return {.VcrType = kind,
            .FdaAddress = FDA_ADDRESS,
            .RelatedSession = SESSION,
            .VcrUserId = FUNCTION_BLOCK_VFD,
            .RemoteAddress = Convert_IP4_To_IP6(remoteIp)};
}

} // namespace hse::test
