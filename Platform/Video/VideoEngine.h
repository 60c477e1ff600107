// Decodes one stream of H.263, H.264, H.265, MPEG-4 or MxPEG, one picture per call.
//
// Pictures leave in display order, with tags and times paired as described in PictureTimes.h. After Open, Reset, a
// drain or a failure, the engine skips everything up to the next key picture. It writes nothing to standard error.
//
// Not thread-safe. Failures are returned as SmDecoded; only std::bad_alloc is thrown.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "Platform/Video/PictureCutter.h"
#include "Platform/Video/PictureTimes.h"
#include "Primitives/Pixels/Pixels.h"

namespace NmPlatform {

enum class SmPictureSelection { All, Reference, Key };

struct SmEngineOptions {
    static constexpr int AutomaticThreads = 0;

    int threads = 1;
    // Threads work on the slices of one picture, since working on several holds pictures back. H.265 gets one thread.
    bool lowDelay = false;
    SmPictureSelection selection = SmPictureSelection::All;
    // A picture of which data is missing looks like the one before it. Otherwise it shows what has arrived, unless
    // anything is hidden.
    bool replacesIncomplete = false;
};

// The cells of a grid over the coded picture that a privacy mask hides, row by row. Some of them are.
struct SmHiddenCells {
    int columns = 0;
    std::vector<bool> cells;
};
using CmSharedHiddenCells = std::shared_ptr<const SmHiddenCells>;

// One or more whole coded pictures. Decode removes what it has taken from the front of the bytes.
struct SmUnit {
    std::span<const std::uint8_t> bytes;
    // Applies to the next picture taken. With the key flag, H.264 and H.265 can also begin at a picture that is not an
    // IDR or IRAP picture.
    SmUnitLabel label;
    // Units on which this one may depend are missing. Before a key picture, these are its parameter sets.
    bool followsLoss = false;
    CmSharedHiddenCells hidden = {};  // Null if nothing is.
};

enum class SmFieldOrder { Progressive, TopFirst, BottomFirst };

struct SmPicture {
    // Cropped, and rounded to 8 bits. Valid until the next call of the engine. Gray has only y.
    NmPixels::SmSourcePlanes planes;
    SmChroma chroma = SmChroma::Planar420;
    bool fullRange = false;  // Black is 0 and white 255, not 16 and 235.
    bool usesBT709 = false;  // Use NmPixels::ToBT601, because the rest of the library expects that.
    std::uint32_t aspectWidth = 1, aspectHeight = 1;  // The shape of a pixel.
    SmFieldOrder fieldOrder = SmFieldOrder::Progressive;
    bool intra = false;
    // Data of the last key picture is missing, and nothing could take its place so well that the pictures that follow
    // show no false motion. With threads that work on several pictures: data of this picture is missing.
    bool damaged = false;
    // After a loss, what is hidden has been erased from all pictures to which this one can refer. Threads that work on
    // several pictures at once prevent that.
    bool erasesHidden = true;
    SmUnitLabel label;
};

enum class SmDecoded {
    Picture,
    NeedMore,  // No picture yet. In a drain: no picture is left.
    Damaged,
    Unsupported  // Neither 8 nor 10 bits, RGB, or beyond IsSupportedPictureSize.
};

struct SmLostUnit {
    std::int64_t tag;
    SmLoss loss;
};

class CmVideoEngine {
public:
    // Returns null if libavcodec lacks the decoder or cannot start it.
    static std::unique_ptr<CmVideoEngine> Open(SmCodec codec, const SmEngineOptions& options);
    virtual ~CmVideoEngine() = default;

    // Takes at most one coded picture from the unit; null drains. Every call either takes bytes or returns a picture
    // that was waiting. Pictures decoded before a failure are returned by the following calls.
    virtual SmDecoded Decode(SmUnit* unit, SmPicture& picture) = 0;
    // The units that the last Decode found to give no picture, for callers that pair times themselves.
    virtual const std::vector<SmLostUnit>& GetLostUnits() const = 0;
    // Some cameras send their parameter sets only once, so an engine that takes the place of another one needs those of
    // the other one.
    virtual std::span<const std::uint8_t> GetParameterSets() const = 0;
    virtual void SetParameterSets(std::span<const std::uint8_t> sets) = 0;
    // Drops all held pictures. Parameter sets are kept.
    virtual void Reset() = 0;
};

}  // namespace NmPlatform
