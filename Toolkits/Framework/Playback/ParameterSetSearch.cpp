/*
 * Puts parameter sets in front of a key frame that came without them, since a decoder cannot start
 * there otherwise. Complete asks Find for the sets, and Find searches the earlier records only if
 * mLast does not cover the time. The searches move the source and do not restore its position, so
 * a caller must position it again.
 */
#include "Toolkits/Framework/Playback/ParameterSetSearch.h"

#include <algorithm>
#include <memory>

#include "MediaProcessing/GenericByteData/GenericByteDataSinglePacket.h"
#include "MediaProcessing/StreamAnalyzer/ParameterSets.h"
#include "Toolkits/Framework/Data/VideoBlocks.h"
#include "Toolkits/Framework/Playback/RecordSearch.h"

namespace NmToolkit {
namespace {

using namespace NmMediaProcessing;

// A camera that repeats its parameter sets at all does so within that many records.
constexpr int MostRecords = 100;

SmParameterSets ReadSetsOf(const ImMediaData& picture) {
    const CmGenericVideoStreamDataPacket packet(picture.GetDataPointer(), picture.GetDataSize(), SmAttach::OneThread);
    return ReadParameterSets(packet.GetCodec(), {picture.GetMediaBodyPointer(), picture.GetMediaBodySize()});
}

// Returns the last parameter sets in the record. Some cameras send them in a packet of their own.
std::vector<std::uint8_t> FindSetsInRecord(const ImData& record) {
    const auto* const vector = dynamic_cast<const ImMediaDataVector*>(&record);
    if (vector == nullptr || !IsVideoRecord(record)) return {};
    std::vector<std::uint8_t> found;
    // A later complete group of sets replaces an earlier one, and incomplete ones are ignored. The
    // result is empty if there is none.
    for (const ImMediaData* picture : vector->GetMediaDataVector())
        if (SmParameterSets sets = ReadSetsOf(*picture); sets.areComplete) found = std::move(sets.content);
    return found;
}

}  // namespace

// The packet is assigned only at the very end, so it is unchanged whenever this returns false.
bool CmParameterSetSearch::Complete(const ImMediaData& picture, ImPlaybackSourceToolkit& source,
                                    CmGenericByteData& packet) {
    if (!IsKeyFrame(picture) || !ReadSetsOf(picture).AreMissing()) return false;
    CmBytes payload = Find(picture.GetBeginTimeStamp(), source);
    if (payload.empty()) return false;
    const std::uint8_t* const body = picture.GetMediaBodyPointer();
    // The sets must precede the picture that refers to them. The payload is a copy, so the
    // remembered sets do not grow.
    payload.insert(payload.end(), body, body + picture.GetMediaBodySize());

    CmGenericByteData original;
    CopyPacket(picture, original);
    const CmGenericVideoStreamDataPacket header(original.GetData(), original.GetLength(), SmAttach::OneThread);
    CmGenericVideoStreamDataPacket completed(/*releaseOnDestruction=*/true);
    std::uint32_t orientation = 0, fieldMode = 0;
    bool isInterlaced = false, isTopFieldFirst = false;
    // The chain stops at the first failure, and its order matters: memory comes first, and each
    // value is read from the header before it is set.
    if (!completed.Allocate(payload.size()) || !completed.SetPayload(payload.data(), payload.size()) ||
        !completed.SetCodec(header.GetCodec()) || !completed.SetSequenceNumber(header.GetSequenceNumber()) ||
        !completed.SetKeyFrame(true) || !completed.SetBeginTimeStamp(header.GetBeginTimeStamp()) ||
        !completed.SetEndTimeStamp(header.GetEndTimeStamp()) || !header.GetOrientation(orientation) ||
        !completed.SetOrientation(orientation) || !header.GetInterlacing(isInterlaced, isTopFieldFirst, fieldMode) ||
        !completed.SetInterlacing(isInterlaced, isTopFieldFirst, fieldMode))
        return false;
    packet = completed;
    return true;
}

const CmParameterSetSearch::CmBytes& CmParameterSetSearch::Find(std::int64_t keyTime, ImPlaybackSourceToolkit& source) {
    // The remembered sets hold from their own time to the last key frame served. If sets from 1000
    // were found for a key frame at 5000, one at 3000 is answered without moving the source.
    if (!mLast || keyTime < mLast->begin || keyTime > mLast->end) {
        std::optional<SmResult> found = FindBackward(keyTime, source);
        if (!found) found = FindAtBeginOfSequence(keyTime, source);
        // A failed search is remembered too, but only for this one time.
        mLast = found ? std::move(*found) : SmResult{keyTime, keyTime, {}};
    }
    return mLast->sets;
}

std::optional<CmParameterSetSearch::SmResult> CmParameterSetSearch::FindBackward(
    std::int64_t keyTime, ImPlaybackSourceToolkit& source) const {
    // Starting 1 earlier, at 4999 for a key frame at 5000, passes over a record that begins at the
    // key time.
    std::uint32_t status = source.MoveTo(keyTime - 1, MoveToMode::TimeOrBefore);
    for (int records = 0; status == StatusSuccess && records < MostRecords; ++records) {
        std::unique_ptr<ImData> record;
        if (!ReadDeliverableRecord(source, SmSearch::Backward, record)) break;
        if (record) {
            const std::int64_t time = record->GetBeginTimeStamp();
            if (CmBytes sets = FindSetsInRecord(*record); !sets.empty()) return SmResult{time, keyTime, sets};
            // No newer sets were met on the way here, so the last result still applies and its
            // range grows. With a range of 1000 to 5000, a search from 6000 that reaches 4800
            // gives 1000 to 6000. An empty result is extended in the same way.
            if (mLast && mLast->begin <= time && time <= mLast->end)
                return SmResult{mLast->begin, keyTime, mLast->sets};
        }
        status = source.MovePrevious();
    }
    return std::nullopt;
}

// Serves streams that have their sets only at the beginning, too far back for the other search.
std::optional<CmParameterSetSearch::SmResult> CmParameterSetSearch::FindAtBeginOfSequence(
    std::int64_t keyTime, ImPlaybackSourceToolkit& source) {
    if (source.MoveTo(keyTime, MoveToMode::TimeOrBefore) != StatusSuccess) return std::nullopt;
    // One sequence back and one forward leads to the beginning of the current sequence. If there
    // is no previous one, the current sequence is the first, and MoveFirst leads there.
    std::uint32_t status =
        source.MovePreviousSequence() == StatusSuccess ? source.MoveNextSequence() : source.MoveFirst();
    for (int records = 0; status == StatusSuccess && records < MostRecords; ++records) {
        std::unique_ptr<ImData> record;
        if (!ReadDeliverableRecord(source, SmSearch::Forward, record)) break;
        if (record) {
            // Only sets from before the key frame count, so the walk ends on reaching it.
            if (record->GetBeginTimeStamp() >= keyTime) break;
            if (CmBytes sets = FindSetsInRecord(*record); !sets.empty())
                return SmResult{record->GetBeginTimeStamp(), keyTime, sets};
        }
        status = source.MoveNext();
    }
    return std::nullopt;
}

}  // namespace NmToolkit
