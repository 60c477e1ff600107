// Records that have only times, for the tests of the playback cache. Their source has no lock and checks
// nothing, so a test can give it duplicate times or override a single call. All other tests use
// Testing/RecordedSource.h.
#pragma once

#include <Ostrakit/PropertyKeys.h>
#include <Ostrakit/Toolkit.h>

#include <atomic>
#include <functional>
#include <memory>
#include <set>
#include <stdexcept>
#include <string>
#include <utility>
#include <vector>

#include "MediaProcessing/GenericByteData/GenericByteDataSinglePacket.h"
#include "Toolkits/Framework/Data/ToolkitMediaDataFactory.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"
#include "Toolkits/Framework/Properties/Properties.h"

namespace NmTesting {

// The begin times of a record's frames. A group of pictures has several.
using CmFrames = std::vector<std::int64_t>;

// The previous record counts as one with a single frame.
inline std::unique_ptr<NmToolkit::ImPropertySet> Neighbours(std::int64_t previous, std::int64_t next) {
    // A time of 0 means that there is no neighbour, and the properties are then left out instead
    // of being set to 0.
    auto properties = std::make_unique<NmToolkit::CmPropertySet>();
    for (const char* name : {NmToolkit::PropertyKeys::PreviousBeginTime, NmToolkit::PropertyKeys::PreviousEndTime})
        if (previous != 0) properties->SetProperty(name, new NmToolkit::CmUTCTimeProperty(previous));
    if (next != 0)
        properties->SetProperty(NmToolkit::PropertyKeys::NextBeginTime, new NmToolkit::CmUTCTimeProperty(next));
    return properties;
}

// Makes a packet of one byte for each frame. Its begin time is that of the first frame and its end
// time is the frame's own, so {100, 140, 180} gives 100 to 100, 100 to 140 and 100 to 180, with
// the first as the key frame.
inline std::unique_ptr<NmToolkit::ImData> MakeRecord(const CmFrames& frames, std::int64_t previous, std::int64_t next) {
    using namespace NmMediaProcessing;
    std::vector<NmToolkit::CmSharedPacket> packets;
    for (const std::int64_t time : frames) {
        auto packet = std::make_unique<CmGenericVideoStreamDataPacket>(true);
        if (!packet->Allocate(1)) throw std::logic_error("no packet");
        packet->SetCodec(SmVideoCodec::H264);
        packet->SetKeyFrame(time == frames.front());
        packet->SetBeginTimeStamp(NmTimeStamp::CmTimeStamp(frames.front()));
        packet->SetEndTimeStamp(NmTimeStamp::CmTimeStamp(time));
        packets.push_back(NmToolkit::CmSharedPacket(packet.release()));
    }
    NmToolkit::CmMediaDataFactory factory;
    if (packets.size() == 1)
        return factory.CreateSingleMediaDataFromByteData(packets.front(), {}, Neighbours(previous, next));
    return factory.CreateMediaData(packets, {}, {}, Neighbours(previous, next));
}

// Plays a list of records by means of a cursor. A successful move sets the cursor, and GetData
// builds the record there anew on each call and leaves its ownership to the caller. Records need
// at least one frame, because Find and GetData take the first time of each that they look at.
class CmRecordedSource : public NmToolkit::ImPlaybackSourceToolkit {
public:
    explicit CmRecordedSource(std::vector<CmFrames> recording) : records(std::move(recording)) {}

    std::vector<CmFrames> records;  // In the order of playing, without overlaps.
    std::set<std::string> provides{NmToolkit::PropertyKeys::NextBeginTime, NmToolkit::PropertyKeys::PreviousBeginTime};
    std::function<void()> duringMove;  // Called within each move.
    bool failsToRead = false;          // Affects GetData, but not the moves.
    std::atomic<bool> breaks{false};   // A Break is pending.
    // Moves and reads that fail are counted too.
    std::atomic<int> moves{0}, reads{0};
    std::atomic<int> disconnects{0};

    void Break() override { breaks = true; }
    // A second Connect without a Disconnect in between is told that nothing is provided.
    void Connect(const std::set<std::string>&, std::set<std::string>& provided, std::uint64_t) override {
        provided = mConnected ? std::set<std::string>() : provides;
        mConnected = true;
    }
    void ConnectSimple(std::uint64_t) override {}
    void Disconnect() override {
        ++disconnects;
        mConnected = false;
    }
    void UpdateConfigurationList(const NmToolkit::ConfigurationList&) override {}
    void UpdateConfiguration(const std::string&, const std::string&) override {}

    std::uint32_t MoveFirst() override { return Go(records.empty() ? -1 : 0); }
    std::uint32_t MoveLast() override { return Go(static_cast<int>(records.size()) - 1); }
    // Before the first successful move the cursor is -1, so MoveNext then reaches the first record
    // and MovePrevious reaches nothing.
    std::uint32_t MoveNext() override { return Go(mCursor + 1); }
    std::uint32_t MovePrevious() override { return Go(mCursor - 1); }
    std::uint32_t MoveNextSequence() override { return MoveNext(); }
    std::uint32_t MovePreviousSequence() override { return MovePrevious(); }
    std::uint32_t MoveTo(std::int64_t time, NmToolkit::MoveToMode mode) override { return Go(Find(time, mode)); }
    std::uint32_t GetData(NmToolkit::ImData*& data) override {
        data = nullptr;
        ++reads;
        if (failsToRead) throw NmToolkit::CmStreamError<NmToolkit::ImStreamError::Read>();
        if (mCursor < 0) return NmToolkit::StatusNone;
        // Outside the list this gives 0, which Neighbours takes for no neighbour.
        const auto begin = [&](int i) {
            return i < 0 || i >= Count() ? 0 : records[static_cast<std::size_t>(i)].front();
        };
        data = MakeRecord(records[static_cast<std::size_t>(mCursor)], begin(mCursor - 1), begin(mCursor + 1)).release();
        return NmToolkit::StatusSuccess;
    }

    // Returns the index of the record that MoveTo must find, or -1 if there is none. It compares all records.
    int Find(std::int64_t time, NmToolkit::MoveToMode mode) const {
        using NmToolkit::MoveToMode;
        // The suitable record with the lowest rank wins. With {100, 140} and {200}, a search at
        // 150 finds the first record for Time, as it is 10 away and the other 50. TimeOrAfter
        // finds the second, because the first has ended. At 120, TimeOrAfter finds the first, and
        // TimeBefore finds none.
        const bool isForward = mode == MoveToMode::TimeAfter || mode == MoveToMode::TimeOrAfter;
        int found = -1;
        std::int64_t best = 0;
        for (int i = 0; i < Count(); ++i) {
            const std::int64_t begin = records[static_cast<std::size_t>(i)].front();
            const std::int64_t end = records[static_cast<std::size_t>(i)].back();
            const std::int64_t distance = time < begin ? begin - time : time > end ? time - end : 0;
            const bool suits = mode == MoveToMode::Time || (mode == MoveToMode::TimeBefore && end < time) ||
                               (mode == MoveToMode::TimeOrBefore && begin <= time) ||
                               (mode == MoveToMode::TimeAfter && begin > time) ||
                               (mode == MoveToMode::TimeOrAfter && end >= time);
            // The begin is negated for a search backwards, so that the latest record gets the
            // lowest rank.
            const std::int64_t rank = mode == MoveToMode::Time ? distance : isForward ? begin : -begin;
            // Of equal ranks the first stays, so among records with the same begin time the one
            // with the lowest index is found.
            if (!suits || (found >= 0 && rank >= best)) continue;
            found = i;
            best = rank;
        }
        return found;
    }

private:
    int Count() const { return static_cast<int>(records.size()); }
    std::uint32_t Go(int index) {
        // The count and duringMove come before the range check, so they also happen for a move
        // that finds nothing. MoveTo has chosen its index by then, and if duringMove changes the
        // records, that index applies to the new list. A failed move keeps the cursor, and GetData
        // still delivers the previous record.
        ++moves;
        if (duringMove) duringMove();
        if (index < 0 || index >= Count()) return NmToolkit::StatusNone;
        mCursor = index;
        return NmToolkit::StatusSuccess;
    }

    int mCursor = -1;
    bool mConnected = false;
};

}  // namespace NmTesting
