// Turns the records of a playback source, which are vectors, into a sequence of single packages. Each package shares
// the ownership of its vector, so it stays valid for as long as anybody keeps it.
//
// Not thread-safe. Failures: CmNotSupportedError if a record is not a vector, and the errors of the source, except for
// those that make a move return false.
#pragma once

#include <Ostrakit/Data.h>

#include <cstddef>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "Primitives/TimeStamp/TimeStamp.h"
#include "Toolkits/Audio/SourceToolkitWrapper.h"

namespace NmToolkit {

class CmAudioDataDevectorizer {
public:
    // The source must outlive the devectorizer.
    explicit CmAudioDataDevectorizer(CmSourceToolkitWrapper& source) : mSource(source) {}

    // Moves to the package that covers the time, or else to the first one after it. The source is moved only if the
    // time is neither in the current record nor in the next one. Returns false if the source has lost its connection or
    // cannot read; finding no package is not a failure.
    [[nodiscard]] bool MoveTo(NmTimeStamp::CmTimeStamp time);
    // Asks the source again after FetchNext has returned null, in case the recording has grown. No package is skipped
    // or repeated. Returns false like MoveTo.
    [[nodiscard]] bool Resume();
    // Returns the source's error if the last move has failed with one, or else an empty string.
    const std::string& GetFailure() const { return mFailure; }
    // Returns null if there is no further package.
    std::shared_ptr<ImData> FetchNext();

private:
    bool MoveOnSource(NmTimeStamp::CmTimeStamp time);
    // Makes the source's next record the current one. Returns false if there is none.
    bool FetchVector();
    // Moves the index to the first package of the current record that is still to be played, if there is one.
    bool SeekInCurrent();

    CmSourceToolkitWrapper& mSource;
    std::shared_ptr<ImData> mVector;
    std::vector<ImMediaData*> mElements;  // Those of mVector.
    std::size_t mIndex = 0;
    NmTimeStamp::CmTimeStamp mTarget;                    // The time of the last MoveTo.
    std::optional<NmTimeStamp::CmTimeStamp> mLastBegin;  // The start of the last package returned since then.
    std::string mFailure;
};

}  // namespace NmToolkit
