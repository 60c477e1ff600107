/*
 * Feeds a CmRecordingBuffer with pictures, sound and events and checks which of them it hands to
 * the writer, in what order and with what times and sequence numbers. The table-driven test plays
 * one short script per case and turns each written entry into text through Show, so that a case is
 * one input string and one output string. The later tests build their input in code, for what a
 * script cannot hold: size limits, long repetitions, memory use, the stamps inside the packets and
 * rejected input. The last one holds random input against a rule instead of a fixed output.
 */
#include "Toolkits/Recorder/RecordingBuffer.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <sstream>

#include "Toolkits/Fork/ItemsForTests.h"

using namespace NmTesting;
using namespace NmToolkit;

namespace {

constexpr auto Always = SmRecordingMode::Always, OnMotion = SmRecordingMode::OnMotion;

// In `steps`, K is a key frame, k one with another picture, d a dependent picture, a audio and e an event, each with
// its time; '!' means motion. "T" is a read timeout, "R" a reconnection, and "F" makes the next write fail. `expected`
// shows each vector as its sequence number and its times.
struct SmBufferCase {
    // Becomes the name of the test, so it has to be unique and made of letters and digits.
    const char* name;
    // An empty `{}` gives the default rules, under which the rows below expect data to be written
    // without any motion.
    SmRecordingRules rules;
    const char* steps;
    const char* expected;
};
// GoogleTest finds this overload through the type of its argument and prints the steps of a
// failing case instead of its raw bytes.
void PrintTo(const SmBufferCase& c, std::ostream* out) { *out << c.steps; }
class CmRecordingRules : public testing::TestWithParam<SmBufferCase> {};

// Gives the form in which `expected` is written: pictures 10 and 20 of sequence 1 with motion
// become "1:10,20!", and an entry that is no vector becomes "e" and its time. The checks in here
// are EXPECT because ASSERT needs a function that returns void.
std::string Show(const ImData& entry) {
    const auto* const vector = dynamic_cast<const ImMediaDataVector*>(&entry);
    if (vector == nullptr) return "e" + std::to_string(entry.GetBeginTimeStamp());
    const auto elements = vector->GetMediaDataVector();
    // A vector has to report the times of its first and last element, even where the buffer has
    // moved them.
    EXPECT_EQ(entry.GetBeginTimeStamp(), elements.front()->GetBeginTimeStamp());
    EXPECT_EQ(entry.GetEndTimeStamp(), elements.back()->GetEndTimeStamp());
    // The number is read from the first element only. A property of another type throws
    // std::bad_cast, which the handler in the test below does not catch, so the case fails.
    const auto& sequence =
        dynamic_cast<const ImInt64Property&>(*elements[0]->GetProperty(PropertyKeys::SequenceNumber));
    std::string text = std::to_string(sequence.GetValue());
    for (const ImMediaData* element : elements)
        text += (element == elements[0] ? ":" : ",") + std::to_string(element->GetBeginTimeStamp());
    // The mark belongs to the whole vector: one moving picture at 30 is enough for "1:30,90,100!".
    return text +
           (dynamic_cast<const ImBooleanProperty&>(*entry.GetProperty(PropertyKeys::HasMotion)).GetValue() ? "!" : "");
}

TEST_P(CmRecordingRules, Write) {
    CmRecordingBuffer buffer(GetParam().rules);
    std::istringstream steps(GetParam().steps);
    std::string written;
    // Kept from step to step, since a `d` has to name the key frame it depends on. Before the
    // first K it is 0, so the d5 of the first row refers to a key frame that never came, and it is
    // not written.
    std::int64_t keyFrameTime = 0;
    bool fails = false;
    for (std::string step; steps >> step;) {
        if (step == "T") buffer.FlushGroup();
        if (step == "R") buffer.Interrupt();
        if (step == "F") fails = true;
        // T, R and F are single characters. Whatever is longer carries a time.
        if (step.size() > 1) {
            // stoll stops at the first character that is no digit, so "50!" gives 50.
            const std::int64_t time = std::stoll(step.substr(1));
            const SmMotion motion = step.ends_with('!') ? SmMotion::Yes : SmMotion::No;
            // This has to precede the call below, because a picture is a key frame if its own time
            // equals its key frame time.
            if (step[0] == 'K' || step[0] == 'k') keyFrameTime = time;
            // The last argument is the payload size. It makes k30 differ from K30, so that two
            // pictures with the same time are not the same picture.
            buffer.HandleData(step[0] == 'a'   ? MakeSound(time, motion)
                              : step[0] == 'e' ? MakeEvent(time, motion)
                                               : MakePicture(time, keyFrameTime, motion, 0, step[0] == 'k' ? 9 : 8));
        }
        // Writing after each step, and not just at the end, also covers what leaves the buffer
        // while data is still coming in.
        try {
            buffer.WriteBufferedData([&](const ImData& entry) {
                // The exchange clears the flag, so one F spoils one entry: the next that is due,
                // possibly some steps later. It throws before the text grows, so the lost entry
                // cannot show up in `written`.
                if (std::exchange(fails, false)) throw std::runtime_error("full");
                written += (written.empty() ? "" : " ") + Show(entry);
            });
        } catch (const std::runtime_error&) {
        }
    }
    EXPECT_EQ(written, GetParam().expected);
}
// Some rows traced. With 10 before and after a motion at 50, the pictures 40 and 60 are just
// inside, the group before 40 is kept too, and 70 is left out. In K10 d130 d50 d90 d250 d170, a
// time that does not exceed its predecessor becomes the predecessor plus one: 50 and 90 turn into
// 131 and 132, and 170 into 251. In K10 d10010 d10011, the second picture is exactly ten seconds
// after the first and stays in its vector, while the third begins another. Where K40 is dropped,
// the gap makes K50 begin sequence 2.
INSTANTIATE_TEST_SUITE_P(
    , CmRecordingRules,
    testing::ValuesIn(std::vector<SmBufferCase>{
        {"AGroupIsWrittenWhenTheNextBegins", {}, "d5 K10 d20 K30 d40", "1:10,20"},
        {"AudioAndEventsCutAGroup", {}, "K10 d20 a25 d30 e35 d40 T d50 T", "1:10,20 1:25 1:30 e35 1:40 1:50"},
        {"ALateEventDropsNothingThatIsDue", {}, "K10 d20 e9000 a9001", "1:10,20 e9000 1:9001"},
        {"NegativeBuffersInAlwaysMode", {Always, -5, -5}, "K10 d20 K30 T", "1:10,20 1:30"},
        {"NothingWithoutMotion", {OnMotion}, "K10 d20 a25 K30 T", ""},
        {"PreBufferAndPostBuffer", {OnMotion, 10, 10}, "K10 K20 K30 K40 K50! K60 K70 T", "1:30 1:40 1:50! 1:60"},
        {"ADropBeginsANewSequence",
         {OnMotion, 10, 0},
         "K10! K20 K30! K40 K50 K60 K70! T",
         "1:10! 1:20 1:30! 2:50 2:60 2:70!"},
        {"PartsStayUntilTheLastIsOld",
         {OnMotion, 25, 0},
         "K10 a11 d20 a21 d30 K40 a41 d50! T",
         "1:10 1:11 1:20 1:21 1:30 1:40 1:41 1:50!"},
        {"PartsAreDroppedWithWhatLiesBetween", {OnMotion, 5, 0}, "K10 e39 d20 K30 d40 K50! T", "1:30,40 1:50!"},
        {"AnOpenGroupStays", {OnMotion, 0, 0}, "K10 a20 a5000 a9000 d9010! T", "1:10 1:20 1:5000 1:9000 1:9010!"},
        {"ButNotForever", {OnMotion, 0, 0}, "K10 a61000 a61001 a61002 d20! K61003! T", "1:61002 1:61003!"},
        {"ANegativePreBufferKeepsTheMotion", {OnMotion, -100, 0}, "K10 K20 a25 d30! K40 T", "1:20 1:25 1:30!"},
        {"LengthsSaturate", {OnMotion, INT64_MAX, INT64_MAX}, "K10 K20 K30! K99999 T", "1:10 1:20 1:30! 1:99999"},
        {"AfterTheClockWasSetBack", {OnMotion, 10, 0}, "K90000 K90010 K10 K20! T", "1:10 1:20!"},
        {"TheClockWasAheadDuringTheMotion", {OnMotion, 0, 10}, "K90000! K90005 K10 K20 K30 T", "1:90000! 1:90005 1:10"},
        {"AndSoundIsSetBackFirst", {OnMotion, 0, 10}, "K90000! a9 K10 K20 K30 T", "1:90000! 1:9 1:10 1:20"},
        {"OneItemFarAheadCostsNoPicture", {OnMotion, 50, 0}, "K10 K20 e90000 d30! T", "1:10 1:20 1:30!"},
        {"ASequenceDoesNotBeginInsideAGroup", {OnMotion, 5, 50}, "K10! e90000 d20 K30 T", "1:10! 1:20 2:30"},
        {"AudioAheadHoldsUpNoPicture", {OnMotion, 50, 10}, "K10! a40 d20 T", "1:10! 1:40 1:20"},
        {"NorOneOfThePreBuffer", {OnMotion, 20, 0}, "K10 a35 d20 K30! d90 d100 T", "1:10 1:35 1:20 1:30,90,100!"},
        {"AVectorEndsAfterTenSeconds", {}, "K10 d10010 d10011 d10012 K10013 T", "1:10,10010 1:10011,10012 1:10013"},
        {"RepeatedTimesRise", {}, "K10 d20 d20 d30 K30 k30 d40 T", "1:10,20,21,30 1:31 1:32,40"},
        {"TimesInDisplayOrderRise", {}, "K10 d130 d50 d90 d250 d170 K300 T", "1:10,130,131,132,250,251 1:300"},
        {"AfterALargeStepBackTheGroupKeepsItsIntervals",
         {},
         "K5000 d5040 d1000 d1040 d1120 d1060 K1160 d1200 T",
         "1:5000,5040,5041,5081,5161,5162 1:1160,1200"},
        {"AStampSomeSecondsAheadMovesNoLaterGroup",
         {},
         "K1000 d6000 d1080 d1120 K1160 T",
         "1:1000,6000,6001,6041 1:1160"},
        {"AClockThatIsSetBackAndForwardMovesNothingFarAhead",
         {},
         "K9000000 d9000040 d1000 d1040 d8999000 d8999040 K9000200 T",
         "1:9000000,9000040,9000041,9000081,9000481,9000521 1:9000522"},
        {"BPicturesOfASlowCameraStayBeforeTheNextGroup",
         {},
         "K1000 d5000 d2000 d3000 d4000 K6000 T",
         "1:1000,5000,5001,5401,5801 1:6000"},
        {"AClockThatIsSetBackByASecondCounts", {}, "K5000 d5040 K4080 d4120 T", "1:5000,5040 1:4080,4120"},
        {"OneWrongStampMovesNoOtherPicture", {}, "K10 d20 d90000 d40 K50 T", "1:10,20,21,40 1:50"},
        {"AConfirmedJumpCounts", {}, "K10 d20 d90000 d90010 K90020 T", "1:10,20,21 1:90010 1:90020"},
        {"ASlowCameraKeepsItsTimes",
         {},
         "K10 d61010 d120010 K190010 d270010 T",
         "1:10 1:61010 1:120010 1:190010 1:270010"},
        {"AudioTimesRise", {}, "a10 a10 a5 a40 T", "1:10 1:11 1:12 1:40"},
        {"AfterAReconnectionAKeyFrameComesFirst", {}, "K10 d20 R d40 a45 K50 d60 T", "1:10,20 1:45 2:50,60"},
        {"ARepeatedGroupGoesOn", {}, "K10 d20 R K10 d20 d30 d40 K50 T", "1:10,20 1:30,40 1:50"},
        {"AfterAllThatIsKnown", {}, "K10 K20 d25 K30 R d25 K20 d25 K30 d35 K40 T", "1:10 1:20,25 1:30 1:35 1:40"},
        {"NothingIsMissingAfterAWholeGroup", {}, "K10 d20 R K10 d20 K30 T", "1:10,20 1:30"},
        {"RepeatedSoundIsSkipped",
         {},
         "K10 a15 d20 a25 R a15 K10 a15 d20 a25 a28 d30 T",
         "1:10 1:15 1:20 1:25 1:28 1:30"},
        {"AFailedGroupIsRecordedWhenItComesAgain", {}, "K10 d20 F T R K10 d20 d30 T", "2:10,20,30"},
        {"AFailedWriteLosesItsGroupOnly", {OnMotion}, "K10 a15 d20 K30 F K40! T", "2:30 2:40!"}}),
    [](const auto& info) { return std::string(info.param.name); });

TEST(RecordingBuffer, LosesNoPictureOfALongOrLargeGroup) {
    const struct {
        std::size_t pictures, size;
        // The number of pictures in each expected vector. A thousand is the most, and large
        // pictures fill a vector sooner: two of 1.2 million bytes share one but a third does not
        // fit, and two of 3 million are already too much.
        std::vector<std::size_t> vectors;
    } cases[] = {{2001, 8, {1000, 1000, 1}}, {4, 1'200'000, {2, 2}}, {2, 3'000'000, {1, 1}}};
    for (const auto& c : cases) {
        CmRecordingBuffer buffer({});
        std::vector<std::size_t> vectors;
        const auto write = [&](const ImData& vector) {
            vectors.push_back(dynamic_cast<const ImMediaDataVector&>(vector).GetMediaDataVector().size());
        };
        // Every picture names key frame 1, so a case is a single group. The times rise by one
        // millisecond, so even 2001 pictures span about two seconds and the ten-second limit of a
        // vector plays no part.
        for (std::size_t i = 0; i < c.pictures; ++i) {
            EXPECT_FALSE(buffer.HandleData(MakePicture(1 + i, 1, SmMotion::No, 0, c.size)).isRejected);
            buffer.WriteBufferedData(write);
        }
        // No further key frame closes the group, so its rest would stay in the buffer without
        // this.
        buffer.FlushGroup();
        buffer.WriteBufferedData(write);
        EXPECT_EQ(vectors, c.vectors);
    }
}

// Sends a run of pictures, reconnects and sends again from an earlier group to 100 pictures beyond
// the first end. Each item must come out once. Both counts leave 20 when divided by 30, so the
// connection breaks inside a group, and the new pictures continue one that is partly known.
TEST(RecordingBuffer, SkipsMinutesThatACameraSendsAgain) {
    constexpr int groupLength = 30;
    for (const int pictures : {500, 5000}) {
        CmRecordingBuffer buffer({});
        std::vector<std::int64_t> written;
        const auto send = [&](int first, int end) {
            for (int i = first; i < end; ++i) {
                // The second argument is the time of the group's first picture: picture 95 names
                // picture 90, which is 3600.
                buffer.HandleData(MakePicture(40 * i, 40 * (i - i % groupLength)));
                // Sound comes one millisecond after its picture, so no two times collide and none
                // has to be moved.
                if (i % 7 == 0) buffer.HandleData(MakeSound(40 * i + 1));
            }
        };
        send(groupLength, pictures);
        buffer.Interrupt();
        // Picture 90 is a key frame, so the repetition begins with a whole group. The groups at 30
        // and 60 are not sent again.
        send(groupLength * 3, pictures + 100);
        buffer.FlushGroup();
        buffer.WriteBufferedData([&](const ImData& vector) {
            for (const ImMediaData* element : dynamic_cast<const ImMediaDataVector&>(vector).GetMediaDataVector())
                written.push_back(element->GetBeginTimeStamp());
        });
        std::vector<std::int64_t> sent;
        for (int i = groupLength; i < pictures + 100; ++i) {
            sent.push_back(40 * i);
            if (i % 7 == 0) sent.push_back(40 * i + 1);
        }
        EXPECT_EQ(written, sent);
    }
}

// The group never ends, and nothing moves. It is dropped once its pictures take 256 MB.
TEST(RecordingBuffer, AnEndlessGroupDoesNotFillTheMemory) {
    // The 110 pictures of the loop below take 264 million bytes, so the limit is passed before the
    // first motion arrives.
    constexpr std::size_t size = 2'400'000;
    CmRecordingBuffer buffer({OnMotion, 1000, 1000});
    std::vector<std::int64_t> written;
    const auto send = [&](std::int64_t time, std::int64_t keyFrameTime, SmMotion motion = SmMotion::No) {
        buffer.HandleData(MakePicture(time, keyFrameTime, motion, 0, size));
        // Makes each picture available to the write that follows, although no key frame comes to
        // end the group.
        buffer.FlushGroup();
        buffer.WriteBufferedData([&](const ImData& vector) { written.push_back(vector.GetBeginTimeStamp()); });
    };
    for (std::int64_t time = 0; time < 110'000; time += 1000) send(time, 0);
    send(110'000, 0, SmMotion::Yes);
    EXPECT_EQ(written, std::vector<std::int64_t>()) << "It has no key frame any more.";
    send(111'000, 111'000, SmMotion::Yes);
    // The picture at 110000 lies within the 1000 ms before this motion, but it stays out because
    // its key frame is gone.
    EXPECT_EQ(written, std::vector<std::int64_t>{111'000});
}

// A packet's begin stamp is the time of its key frame, and its end stamp is its own time. Here 120
// comes after 140 and becomes 141, which pushes the key frame at 130 to 142. The picture at 150
// keeps its time but now has to name 142 as its key frame.
TEST(RecordingBuffer, StampsThePacketsWithTheirNewTimes) {
    CmRecordingBuffer buffer({});
    std::vector<std::string> written;
    for (const auto& [time, keyFrameTime] : {std::pair(100, 100), {140, 100}, {120, 100}, {130, 130}, {150, 130}})
        buffer.HandleData(MakePicture(time, keyFrameTime));
    buffer.FlushGroup();
    buffer.WriteBufferedData([&](const ImData& vector) {
        for (const ImMediaData* element : dynamic_cast<const ImMediaDataVector&>(vector).GetMediaDataVector()) {
            // Parses the bytes themselves, since the stamps in the packet could disagree with the
            // times that the element reports.
            const NmMediaProcessing::CmGenericVideoStreamDataPacket packet(element->GetDataPointer(),
                                                                           element->GetDataSize());
            EXPECT_EQ(packet.GetEndTimeStamp().GetAsMilliseconds(), element->GetBeginTimeStamp());
            EXPECT_EQ(packet.GetPayloadLength(), 8);
            EXPECT_NE(element->GetProperty(PropertyKeys::ExportDisallowed), nullptr);
            written.push_back(std::to_string(packet.GetBeginTimeStamp().GetAsMilliseconds()) + "-" +
                              std::to_string(packet.GetEndTimeStamp().GetAsMilliseconds()));
        }
    });
    EXPECT_EQ(written, (std::vector<std::string>{"100-100", "100-140", "100-141", "142-142", "142-150"}));
}

TEST(RecordingBuffer, RejectsWhatIsNoSinglePacket) {
    CmRecordingBuffer buffer({});
    EXPECT_TRUE(buffer.HandleData(MakeItem(MakeMetadataPacket("text", 3000))).isRejected);
    // `packets` only points into `picture`, which therefore has to outlive the call. Even a list
    // with one valid packet is refused.
    const auto picture = MakePicture(3000, 3000);
    const std::vector<CmMediaDataFactory::ByteRange> packets{{picture->GetDataPointer(), picture->GetDataSize()}};
    EXPECT_TRUE(buffer.HandleData(CmMediaDataFactory().CreateMediaData(packets, {}, {}, nullptr)).isRejected);
}

// Checks two bounds, because whole groups are kept and the exact output depends on where they
// begin. A picture within the buffers around a motion must be written. A written one may lie
// outside them by two groups and eight pictures at most.
TEST(RecordingBuffer, LosesNoPictureAroundMotionAndHoldsLittleMore) {
    constexpr std::int64_t Step = 40, Pictures = 400;
    // With a fixed seed the rounds repeat from run to run, so the round named in a failure can be
    // debugged.
    std::minstd_rand random(1);
    for (int round = 0; round < 200; ++round) {
        SCOPED_TRACE(round);
        const auto any = [&](std::int64_t limit) { return static_cast<std::int64_t>(random() % limit); };
        // The small first factor makes a length of zero common. The longest is 3 * 599 = 1797 ms.
        const std::int64_t preBuffer = any(4) * any(600), postBuffer = any(4) * any(600), groupLength = 1 + any(30);
        CmRecordingBuffer buffer({OnMotion, preBuffer, postBuffer});
        std::vector<std::int64_t> motions, written;
        const auto write = [&](const ImData& entry) {
            // Events are no vectors, and sound is stamped one millisecond past a multiple of Step,
            // so only pictures are collected.
            if (const auto* vector = dynamic_cast<const ImMediaDataVector*>(&entry))
                for (const ImMediaData* element : vector->GetMediaDataVector())
                    if (element->GetBeginTimeStamp() % Step == 0) written.push_back(element->GetBeginTimeStamp());
        };
        for (std::int64_t i = 0; i < Pictures; ++i) {
            const std::int64_t time = (i + 1) * Step;
            const bool moves = any(100) == 0;
            if (moves) motions.push_back(time);
            buffer.HandleData(MakePicture(time, time - i % groupLength * Step, moves ? SmMotion::Yes : SmMotion::No));
            buffer.WriteBufferedData(write);
            if (any(3) != 0) continue;
            // Up to three pictures early or late, so that the items do not arrive in the order of
            // their times.
            const std::int64_t skewed = time + (any(7) - 3) * Step + 1;
            buffer.HandleData(any(2) == 0 ? MakeSound(skewed) : MakeEvent(skewed));
            buffer.WriteBufferedData(write);
        }
        buffer.FlushGroup();
        buffer.WriteBufferedData(write);

        // greater_equal matches a neighbour that is equal or smaller, so the times must rise
        // strictly. This check comes first because binary_search below needs a sorted list.
        ASSERT_EQ(std::adjacent_find(written.begin(), written.end(), std::greater_equal()), written.end());
        for (std::int64_t time = Step; time <= Pictures * Step; time += Step) {
            const auto isWithin = [&](std::int64_t margin) {
                return std::any_of(motions.begin(), motions.end(), [&](std::int64_t motion) {
                    return time >= motion - preBuffer - margin && time <= motion + postBuffer + margin;
                });
            };
            const bool isWritten = std::binary_search(written.begin(), written.end(), time);
            // With groups of 10 pictures the margin is 28 * 40 = 1120 ms. Either result is
            // accepted for a picture between the two bounds.
            ASSERT_TRUE(isWritten ? isWithin((2 * groupLength + 8) * Step) : !isWithin(0)) << time << ' ' << isWritten;
        }
    }
}

}  // namespace
