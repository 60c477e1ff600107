// A plain list of what one camera has sent, and what clients may expect of it. The simulation compares it with what the
// database plays.
#pragma once

#include <map>
#include <string>
#include <vector>

#include "Primitives/TimeStamp/TimeSlice.h"

namespace NmSimulation {

using NmTimeStamp::CmTimeSlice;
using NmTimeStamp::CmTimeSpan;
using NmTimeStamp::CmTimeStamp;

// The site's settings.
constexpr CmTimeSpan MaxAge = CmTimeSpan::FromDays(2);               // How long recordings are kept.
constexpr CmTimeSpan SplitLength = CmTimeSpan::FromMinutes(6 * 60);  // Recordings are deleted in pieces of this length.
constexpr CmTimeSpan SplitDelay = CmTimeSpan::FromMinutes(60);       // They can be longer by this much.
constexpr CmTimeSpan ThinningAge = CmTimeSpan::FromDays(1);  // Older pieces move to the archive, if the site has one.
constexpr CmTimeSpan ThinningStep = CmTimeSpan::FromMinutes(90);  // The archive keeps one record of each step.
constexpr CmTimeSpan SafeAge = CmTimeSpan::FromMinutes(6 * 60);   // The limit of a bank's size doesn't reach these.

enum class SmFate {
    Unknown,   // A write or a deletion was interrupted. What the next comparison finds is final.
    Waiting,   // It is in a pre-buffer, and is not played before an event commits it.
    Kept,      // It was acknowledged, so it must be played until it reaches its age.
    Unneeded,  // It was dropped before an event, but can be played anyway.
    Deleted,   // It must never be played again.
};

struct SmExpectedRecord {
    CmTimeSlice time;     // By the camera's clock.
    CmTimeStamp arrival;  // By the server's clock.
    SmFate fate = SmFate::Unknown;
    bool sawMotion = false;
    bool hasMotion = false;  // Also false if the server was killed meanwhile.
    bool isCopied = false;   // A copy of its disk holds it too, so it can be played twice.
};

// While a disk is away or a table waits for its repair, recordings may be missing.
enum class SmVisible { All, Some };

struct CmExpectedRecording {
    // Takes the numbers of the records in the order in which they were played. Returns the first broken promise, or an
    // empty string.
    std::string Compare(const std::vector<int>& played, CmTimeStamp now, SmVisible visible);
    // The same for a part that was exported.
    std::string CompareExport(const std::vector<int>& exported, const CmTimeSlice& span, CmTimeStamp now,
                              SmVisible visible) const;
    // Returns whether the record was acknowledged, and neither a limit nor a client can have deleted it by now.
    bool MustExist(const SmExpectedRecord& record, CmTimeStamp now) const;
    // Limits may have deleted records since the last comparison.
    void DoubtOldRecords(CmTimeStamp now);
    // From now on, nothing that the sticker covers may be deleted, unless that has happened already.
    void AddSticker(const std::string& id, const CmTimeSlice& time, CmTimeStamp now);
    bool IsLocked(const CmTimeSlice& time) const;
    // Returns the age from which the archive may keep only some records. What could not be moved because the archive's
    // disk had failed waits longer than newer recordings.
    CmTimeSpan GetThinningAge() const {
        if (!hasSizeLimit) return ThinningAge - SplitDelay;
        return hasPoorDisks ? CmTimeSpan() : SafeAge;
    }
    // Returns the age from which records may be deleted.
    CmTimeSpan GetDeletionAge() const { return hasSizeLimit && !isThinned ? SafeAge : MaxAge - SplitDelay; }

    std::vector<SmExpectedRecord> records;  // A record's number is its index.
    std::map<std::string, CmTimeSlice> stickers;
    std::vector<CmTimeSlice> possibleStickers;  // A disk that was missing can make them apply.
    bool isThinned = false;
    bool hasSizeLimit = false;
    bool hasPoorDisks = false;
    bool wasServerWrong = false;  // Its clock.
};

}  // namespace NmSimulation
