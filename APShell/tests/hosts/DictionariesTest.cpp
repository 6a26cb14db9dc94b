// What hosts read, write and have described in the two VFDs.

#include "Module.h"

#include <CommLib/Lock.h>
#include <HseOd/ObjectServer.h>
#include <blocks/FBAccess.h>
#include <blocks/names/Control.h>

#include <map>

using namespace blocks::names;
using blocks::kPidBlock;

namespace {

// The tests speak to the module as hosts do, through the members management and application.
// Answers are compared as text: a successful read or description is a string of hex digits, two
// for each byte, a successful write is "ok", and a refusal is three numbers such as "6/7/0".
class Dictionaries : public ModuleTest {};

/// What a host learns of an object from its long description alone.
struct Learnt {
    FmsObject code;
    std::vector<std::uint32_t> elements; ///< their lengths
    bool writable = false;
};

// Decodes the hex digits that describe() returns: first a GetOdAnswer, then the DescriptionHeader,
// then a body whose layout depends on the object code. The lengths collected here are what
// readAsDescribed() later cuts the value by.
Learnt learn(VfdOfHost& vfd, std::uint32_t index, bool longForm = true) {
    const std::string description = vfd.describe(index, longForm);
    // A refusal such as "6/7/0" comes back as short text instead of hex digits. It must be caught
    // before hex() and the reader treat it as a description.
    if (description.size() < 2 * sizeof(DescriptionHeader))
        throw std::runtime_error(std::to_string(index) + " is not described: " + description);
    const Datagram answer = hex(description);
    ByteReader in(answer);
    const auto word = [&in] { return in.take<be32>().get(); };
    in.take<GetOdAnswer>();
    const auto header = in.take<DescriptionHeader>();
    EXPECT_EQ(header.index, index);
    // The length covers everything after the GetOdAnswer. For index 300 the answer has 24 bytes, 4
    // of them in front, and the length is 0x14, which is 20.
    EXPECT_EQ(header.length, answer.size() - sizeof(GetOdAnswer)) << index;
    // The object code is in the low four bits. Index 300 carries 0x17, which leaves 7, a simple
    // variable.
    Learnt object{FmsObject(header.code & 15)};
    if (object.code == FmsObject::Structure) {
        // A structure gives the number of its elements and then a pair of words for each, the
        // second of which is the length.
        for (std::uint32_t left = word(); left > 0; --left)
            object.elements.push_back(in.take<std::array<be32, 2>>()[1]);
    } else if (object.code == FmsObject::SimpleVariable) {
        object.elements = {in.take<std::array<be32, 2>>()[1]};
    } else if (object.code == FmsObject::Array) {
        // An array states one length for all its elements, so it is repeated count times to look
        // like a structure to the callers.
        const auto [count, type, length] = in.take<std::array<be32, 3>>();
        object.elements.assign(count, length);
    } else if (object.code == FmsObject::Record) {
        // A record does not list its elements but names the index of its structure, so that one is
        // described in turn. The record's own writability is still taken from its own answer
        // below.
        object.elements = learn(vfd, word()).elements;
    }
    // In a long description the fourteenth byte from the end tells whether the object can be
    // written; in that of index 505 it is the 03 after FFFF00. The size is checked first because
    // the subtraction is unsigned. A short description leaves writable false, so the two forms may
    // be compared by their elements but not by this flag.
    object.writable = longForm && answer.size() > 14 && answer[answer.size() - 14] == 3;
    return object;
}

/// Reads an object whole and by its elements, which must be as long as described.
std::string readAsDescribed(VfdOfHost& vfd, std::uint32_t index, const Learnt& object) {
    const std::string value = vfd.read(index);
    // Counts hex digits, not bytes, hence the factor of two wherever a length is added or cut out.
    std::size_t offset = 0;
    // The step adds the length of the element just passed and moves on to the next. It also runs
    // after a continue, so elements that are not read singly still count towards the total.
    for (std::size_t i = 0; i < object.elements.size(); offset += 2 * object.elements[i++]) {
        // Long arrays are sampled to keep the walk short: the first 40 elements and the last one.
        const bool sampled = i < 40 || i + 1 == object.elements.size();
        // A simple variable has no elements to ask for; reading 300 with subindex 1 is refused
        // with "6/8/0".
        if (object.code == FmsObject::SimpleVariable || !sampled)
            continue;
        // Subindexes count from 1, as 0 stands for the whole object.
        const std::string element = vfd.read(index, i + 1);
        // Some objects can be read as a whole but not by element and answer "6/10/0", as 700 does.
        // For them the total length below remains as the check.
        if (element != "6/10/0") {
            EXPECT_EQ(element, value.substr(offset, 2 * object.elements[i]))
                << index << "." << i + 1;
        }
    }
    // This also catches a refused read of the whole where the loop has not: "6/3/0" has five
    // characters, while the described length is an even number of digits.
    EXPECT_EQ(value.size(), offset) << index << ": " << value;
    return value;
}

/// Describes, reads and writes back everything; answers how many objects gave each answer to that.
std::map<std::string, int> walk(VfdOfHost& vfd, std::uint32_t first, std::uint32_t last) {
    std::map<std::string, int> answers;
    for (std::uint32_t index = first; index <= last; ++index) {
        const Learnt object = learn(vfd, index);
        // The short form must describe the same elements as the long one.
        EXPECT_EQ(learn(vfd, index, false).elements, object.elements) << index;
        // Codes below SimpleVariable have no value to read, so such objects are described but not
        // counted. That is why the answers for management add up to 307 although 2011 indexes are
        // visited.
        if (object.code < FmsObject::SimpleVariable)
            continue;
        const std::string value = readAsDescribed(vfd, index, object);
        // Writing back the value just read leaves the object as it was if the write is accepted,
        // so the walk may go on through the whole dictionary.
        const std::string answer = vfd.write(index, value);
        // Compares two truths: "7/3/0" must come exactly when the description denies writing.
        // Other refusals, such as "6/3/0", are allowed for objects described as writable.
        EXPECT_EQ(answer == "7/3/0", !object.writable) << index;
        ++answers[answer];
    }
    return answers;
}

TEST_F(Dictionaries, EveryManagementObjectIsAsItsDescriptionSays) {
    const std::map<std::string, int> expected{
        {"ok", 275},
        {"7/3/0", 19},
        {"6/3/0", 11}, // the entries of the automatic lists
        {"6/5/0", 2},  // their headers, which count this host's session and VCRs
    };
    EXPECT_EQ(walk(management, 0, 2010), expected);
}

TEST_F(Dictionaries, EveryApplicationObjectIsAsItsDescriptionSays) {
    using Answers = std::map<std::string, int>;
    EXPECT_EQ(walk(application, 0, 1199), (Answers{{"7/3/0", 2}, {"8/8/0", 1}}));
    // Here every index holds data: 772, 37 and 37 make 846, the number of indexes from 19200 to
    // 20045.
    EXPECT_EQ(walk(application, 19200, 20045),
              (Answers{{"ok", 772}, {"6/3/0", 37}, {"7/3/0", 37}}));
    EXPECT_EQ(walk(application, 20646, 20680), Answers{});
}

TEST_F(Dictionaries, EveryParameterAndViewOfEveryBlockTypeIsAsItsDescriptionSays) {
    // Function numbers start at 1 and end with the first that has no type. Types flagged
    // atFirstStart are left out, and one block of each other type is made.
    for (std::uint8_t number = 1; const auto* type = blocks::FunctionInfoAccess(number); ++number)
        if (!type->atFirstStart)
            blocks::FBInstantiate(type->ddItem);
    for (std::uint8_t slot = 0; slot < blocks::BLOCK_SLOTS; ++slot) {
        if (!blocks::isOccupied(slot))
            continue;
        const blocks::BlockType& type = blocks::blockAt(slot).type;
        SCOPED_TRACE(type.mnemonic);
        for (std::uint16_t i = 0; i < type.numberOfParameters; ++i) {
            // Parameters are addressed from the slot and the position within the block, so the
            // test needs no table of block indexes.
            const std::uint16_t index = blocks::FbsGetIdxFromPosAndRelIdx(slot, i);
            const Learnt object = learn(application, index);
            EXPECT_EQ(learn(application, index, false).elements, object.elements) << i;
            readAsDescribed(application, index, object);
        }
        // Six view indexes belong to each slot: 20047 to 20052 for slot 0, 20053 to 20058 for slot
        // 1. A block need not have all six, but a view that cannot be read must not be described
        // either, in both forms.
        for (std::uint32_t view = 20047 + 6 * slot; view < 20053u + 6 * slot; ++view)
            for (const bool longForm : {false, true})
                EXPECT_EQ(application.describe(view, longForm) == "8/1/0",
                          application.read(view) == "8/1/0");
    }
}

TEST_F(Dictionaries, KnownValuesAndDescriptions) {
    // After four bytes of answer and eight of header follow the words 300, 7 and 4, the index, the
    // type and the length in bytes.
    EXPECT_EQ(management.describe(300), "00010000FFFF1700001400000000012C0000000700000004");
    EXPECT_EQ(management.describe(0),
              "00010000FFFF100000340000" + words({0, 0, 0, 1, 110, 256, 2008, 0, 0, 0, 0}));
    EXPECT_EQ(management.describe(21), "00010000FFFF150000140000" + words({21, 8, 0}));
    EXPECT_EQ(management.describe(92), "00010000FFFF0000000C0000" + words({92}));
    EXPECT_EQ(management.describe(505, true), "00010000FFFF120100310000" +
                                                  words({505, 0x01000000, 2426, 0, ~0u, ~0u}) +
                                                  "FFFF00030000000943" + words({0, 0}));
    // After six words, the fourth of which is the number of pairs, come pairs of a first index and
    // a count. Here five pairs follow, beginning with the six objects from 300.
    EXPECT_EQ(management.read(256),
              words({0, 1, 1, 5, 0, 0, 300, 6, 350, 3, 400, 1, 450, 2, 500, 5}));
    // The same layout with nine pairs. The pair 2000, 11 ends at 2010, which is the last index
    // that the walk visits and the one before the first refused.
    EXPECT_EQ(management.read(257),
              words({0,    1, 1,    9,   0,    0, 600,  1, 700,  64, 900, 6,
                     1100, 1, 1300, 194, 1500, 7, 1700, 1, 2000, 11, 650, 4}));
    EXPECT_EQ(management.read(400, 2), digitsOf(TAG));
    EXPECT_EQ(management.read(451), words({1}) + digitsOf(BLANK_TAG) + words({1, 0}));
    EXPECT_EQ(management.read(504), words({0, 0, 507}));
    EXPECT_EQ(management.read(2000), words({1, 0, 1, 1, 1, 320, 0, 0}));
    EXPECT_EQ(management.read(2007), words({0, 0, 1, 1, 0}));
}

TEST_F(Dictionaries, AListOfDescriptionsEndsWithTheDictionaryOrBeforeTheFirstFailure) {
    // The second byte is the number of descriptions in the answer, five here. The first is FF when
    // the list stops before the end of the dictionary and 00 when it reaches it.
    EXPECT_EQ(management.describe(699, false, true).substr(0, 4), "FF05");
    // Two descriptions are left from here, those of 2009 and 2010.
    EXPECT_EQ(management.describe(2009, true, true).substr(0, 4), "0002");
    EXPECT_EQ(application.describe(170, false, true).substr(0, 4), "FF05");
    // The block at 1200 has 46 entries, so 1245 is its last. The list holds 1244 and 1245 and
    // stops before 1246.
    EXPECT_EQ(application.describe(1244, false, true).substr(0, 4), "FF02");
    const std::string acrossTheBorder = application.describe(1199, false, true);
    // Eight digits of answer and 24 for the description of 1199 come first, so that of 1200 begins
    // at digit 32. It must equal the one asked for singly, without that one's eight digits of
    // answer.
    EXPECT_EQ(acrossTheBorder.substr(32, 40), application.describe(1200).substr(8));
}

TEST_F(Dictionaries, RequestsThatAreRefused) {
    const std::uint16_t pid = make(kPidBlock);
    // The requests are sent in the order written while the array is filled, and compared
    // afterwards. Numbers with higher bits set show that nothing is cut off: 0x1012C would become
    // 300 in 16 bits, and subindex 257 would become 1 in 8 bits.
    const std::pair<std::string, const char*> cases[] = {
        {management.read(100), "6/3/0"},
        {management.read(2011), "6/7/0"},
        {management.read(0x1012C), "6/7/0"},
        {management.read(258), "6/5/0"},
        {management.read(505), "6/3/0"},
        {management.read(300, 1), "6/8/0"},
        {management.read(302, 12), "6/8/0"},
        {management.read(302, 257), "6/8/0"},
        {management.read(700, 1), "6/10/0"},
        {management.describe(2011), "6/7/0"},
        {management.write(255, "00"), "6/3/0"},
        {management.write(500, "000000"), "6/8/0"},
        {management.write(500, ""), "6/8/0"},
        {management.write(500, std::string(2 * 1049, '0')), "6/8/0"},
        {management.write(500, std::string(2 * 1050, '0')), "0/0/0"},
        {management.write(450, words({1}), 1), "6/10/0"},
        {management.write(2000, words({1}), 1), "6/10/0"},
        {management.write(2007, words({0}), 5), "6/10/0"},
        {management.write(2009, words({0, 0, 1, 1, 1})), "6/5/0"},
        {management.ask(FMS_READ, "000001"), "5/4/11"},
        {management.ask(FMS_GET_OD, ""), "5/4/11"},
        {management.ask(FMS_GENERIC_DOWNLOAD_SEGMENT, words({505})), "5/4/11"},
        {management.ask(FMS_WRITE_WITH_SUBINDEX, words({500, 0, 0})), "5/4/15"},
        {application.write(1023, "00"), "6/3/0"},
        {application.read(1026), "6/5/0"},
        {application.read(20646), "6/5/0"},
        {application.read(pid + 180), "8/1/0"},
        {application.write(pid + 180, "00"), "8/1/0"},
        {application.describe(pid + 179), "8/1/0"},
        {application.read(20052), "8/1/0"},
        {application.write(20047, "00"), "8/4/0"},
        {application.write(at(pid, ST_REV), "0001"), "8/5/0"},
        {application.write(at(pid, GAIN), "00"), "8/1/0"},
        {application.write(1100, "02800202B00002"), "8/1/0"},
        {application.write(1100, "01000000010000"), "8/2/0"},
        {application.write(19200, words({1, 0, 0, 0x02000000})), "6/3/0"},
    };
    // The element must be taken by reference, since its address gives the case number.
    for (const auto& one : cases)
        EXPECT_EQ(one.first, one.second) << "case " << &one - cases;
    // The last index would be 1200, an existing block, if it were cut to 16 bits.
    for (const std::uint32_t index : {20046, 20681, 65265, 65535, 65536 + 1200}) {
        EXPECT_EQ(application.read(index), "6/7/0") << index;
        EXPECT_EQ(application.write(index, "00"), "6/7/0") << index;
        EXPECT_EQ(application.describe(index), "6/7/0") << index;
    }
    // Subindex 256 would become 0 in a byte and so address the whole parameter.
    for (const std::uint32_t subindex : {249, 250, 253, 254, 256}) {
        EXPECT_EQ(application.read(at(pid, IN), subindex), "6/8/0");
        EXPECT_EQ(application.write(at(pid, IN), "8000000000", subindex), "6/8/0");
    }
}

TEST_F(Dictionaries, AVfdThatIsNotThereAnswersNothing) {
    const InitiateParameters nodeOne{.connectOption = ConnectOption::NmaVfd, .pdTag = TAG};
    const Received answer = host.ask(request(FMS_INITIATE, bytesOf(nodeOne), 0x100), FMS_PORT);
    // Index 300 is answered through management, so the refusal comes from this connection and not
    // from the index.
    EXPECT_EQ((VfdOfHost{host, answer.pdu().header.fdaAddress}.read(300)), "6/7/6");
}

TEST_F(Dictionaries, TheDirectoryFollowsTheActionObject) {
    // The 768 and 4 objects from 19200 are the 772 that the walk can write. The 74 from 19972 end
    // at 20045, after which 20046 is refused.
    const std::string composites =
        words({21, 3, 1100, 1, 19200, 768, 19968, 4, 19972, 0, 19972, 0, 19972, 74, 20680, 37});
    EXPECT_EQ(application.read(1024), words({0, 0, 2, 13}) + composites + words({27, 1, 29, 2, 0}));
    // The action is a byte, 01 to make and 02 to delete, then the item of the block type and two
    // bytes that for a deletion number the block among those of its type.
    ASSERT_EQ(application.write(1100, "01800202B00000"), "ok");
    EXPECT_EQ(application.read(1740, 3), "800202B0");
    // Words are counted from 1 across 1024 and the objects after it. 1024 holds words 1 to 25, so
    // 27, 1 points at the pair 1200, 46 in 1025, and 29, 2 at the two blocks after it. The new
    // block appears at word 33. The fourth word counts all entries: seven fixed, three of these
    // pointers and now four blocks, which makes 14.
    EXPECT_EQ(application.read(1024),
              words({0, 0, 2, 14}) + composites + words({27, 1, 29, 2, 33}));
    EXPECT_EQ(application.read(1025).substr(0, 80),
              words({1, 1200, 46, 1380, 23, 1560, 25, 1740, 66, 0}));

    // These bring the number of blocks to 100. The pair of the last one takes words 225 and 226,
    // and as each object holds 25 words, 1033 starts with word 226, the count 66.
    for (int more = 0; more < 96; ++more)
        make(kPidBlock);
    EXPECT_EQ(application.read(1033).substr(0, 16), words({66, 0}));
    // Deletes the second PID, the one at 1920, 180 above the first.
    ASSERT_EQ(application.write(1100, "02800202B00002"), "ok");
    EXPECT_EQ(application.read(1920), "8/1/0");
    // Element 10 of 1025 is word 35, where the fifth block stands. With 1920 gone the next block,
    // 2100, moves up.
    EXPECT_EQ(application.read(1025, 10), words({2100}));
    // The 99 blocks left end at word 224, so nothing reaches 1033 any more.
    EXPECT_EQ(application.read(1033), "6/5/0");
}

TEST_F(Dictionaries, WritesAreCountedUnlessTheyGoToBlocksOrAreRefused) {
    // The first word of object 600, eight hex digits, is the revision.
    const auto revision = [this] {
        return std::stoul(management.read(600).substr(0, 8), nullptr, 16);
    };
    const auto before = revision();
    EXPECT_EQ(management.write(451, digitsOf(TAG), 2), "ok");
    EXPECT_EQ(management.write(2004, "01", 2), "ok");
    EXPECT_EQ(management.write(2008, words({1, 2, 3, 4})), "ok");
    EXPECT_EQ(management.write(2007, words({0, 0, 0, 0, 0})), "ok");
    EXPECT_EQ(application.write(at(make(kPidBlock), GAIN), "3F800000"), "ok");
    EXPECT_EQ(management.write(500, words({9})), "6/7/0");
    EXPECT_EQ(management.read(302), words({5, 0, 0, 1, 1, 3, 1, 1, 1, 0, 0}));
    // Five of the six writes above are answered with "ok", yet the revision grows by two.
    EXPECT_EQ(revision(), before + 2);
    EXPECT_EQ(management.read(2004), "00010000");
    // The write of 1 to 4 was accepted, but the object reads as zeros.
    EXPECT_EQ(management.read(2008), words({0, 0, 0, 0}));
}

TEST_F(Dictionaries, TheTimeRecordKeepsItsClockAndItsBound) {
    SyncAndScheduling record{.currentTime = 1, .requestInterval = 64000, .targetClass = 4};
    // One value out of bounds refuses the whole record; with class 3 the same record is taken.
    EXPECT_EQ(management.write(350, digitsOf(record)), "6/3/0");
    record.targetClass = 3;
    EXPECT_EQ(management.write(350, digitsOf(record)), "ok");
    EXPECT_EQ(management.read(350).substr(2 * 48, 24), words({64000, 3, 3}));
    EXPECT_EQ(management.write(350, words({4}), 8), "6/5/0");
    EXPECT_EQ(management.write(350, words({9}), 7), "6/10/0");
    // The clock cannot be written by its element, although a whole record that contains a time is
    // accepted.
    EXPECT_EQ(management.write(350, words({0, 0}), 1), "6/10/0");
    const auto now = [this] { return std::stoull(management.read(350, 1), nullptr, 16); };
    const auto then = now();
    RTOS_Sleep(1000);
    // The clock counts 32 to the millisecond, so a second makes 32000; the tolerance of 64 is two
    // milliseconds.
    EXPECT_NEAR(now() - then, 32000, 64);
}

TEST_F(Dictionaries, TagQueriesFindBlocksParametersAndVfds) {
    const std::uint16_t pid = make(kPidBlock);
    constexpr Tag LIC = padded<32>("LIC"), BLOCKS = padded<32>("BLOCKS");
    ASSERT_EQ(application.write(pid, digitsOf(LIC), 1), "ok");
    ASSERT_EQ(management.write(451, digitsOf(BLOCKS), 2), "ok");
    const auto find = [this](std::uint8_t type, Tag tag, std::uint32_t element, Tag vfdTag = {}) {
        const SFindTagQueryMsgPar query{type, {}, element, tag, vfdTag};
        const Received reply = askSmk(SM_FIND_TAG_QUERY, bytesOf(query));
        const auto head = reply.params<SFindTagReplyMsgPar>();
        // Yields the index found and, in hex, what follows the first 98 bytes of the reply. A
        // search without result gives index 0 and "0000".
        return std::to_string(head.odIndex) + " " + digits(reply.pdu().params.subspan(98));
    };
    EXPECT_EQ(find(FB_TAG_QUERY, LIC, 0), "1740 00010001");
    EXPECT_EQ(find(ELEMENT_ID_QUERY, LIC, 0xC001017A), "1741 00010001");
    // Both tags must fit: the last query names the same VFD with another device tag and finds
    // nothing.
    EXPECT_EQ(find(VFD_TAG_QUERY, TAG, 0, BLOCKS), "451 00010001");
    EXPECT_EQ(find(PD_TAG_OR_VFD_REF_QUERY, TAG, 0), "450 00010000");
    EXPECT_EQ(find(FB_TAG_QUERY, TAG, 0), "0 0000");
    EXPECT_EQ(find(ELEMENT_ID_QUERY, LIC, 1), "0 0000");
    EXPECT_EQ(find(VFD_TAG_QUERY, LIC, 0, BLOCKS), "0 0000");
}

/// Hands the object server requests while "OdTask" cannot answer them.
void flood(std::uint32_t session, std::uint32_t vcr, int count) {
    for (; count > 0; --count) {
        Message read = BuildMessage(FMS_READ, bytesOf(be32{300}));
        // Each request takes a transaction of its session, through which Outstanding() can later
        // tell whether any is left.
        read->transaction = xactionManager.Get(session);
        read->transaction->vcrOdIndex = vcr;
        COd::Request(std::move(read), MANAGEMENT_VFD);
    }
}

TEST_F(Dictionaries, AFullRingRefusesAndAnAbortedVcrGetsNoAnswers) {
    {
        // While the lock is held "OdTask" takes nothing from the ring, so the requests pile up.
        // The block must end before the host receives, or no answers would come.
        const StackLock lock;
        for (const std::uint32_t session : {902, 903, 904})
            flood(session, 1506, 50);
        // These come last on purpose: 150 requests for the other VCR are in the ring already, so
        // the ring fills up among these 30.
        flood(901, management.vcr, 30);
        COd::AbortReq(1506);
        // The abort must give the transactions back at once, not when the task gets to the
        // requests.
        EXPECT_EQ(xactionManager.Outstanding(902), 0u);
    }
    std::map<std::string, int> answers;
    while (const Received answer = host.receive())
        ++answers[answer.outcome()];
    // Of 180 requests 179 found room, 150 and 29, and the thirtieth of this host was refused. The
    // 150 of the aborted VCR take up room but bring no answer.
    EXPECT_EQ(answers, (std::map<std::string, int>{{"ok", 29}, {"4/1/0", 1}}));
}

} // namespace
