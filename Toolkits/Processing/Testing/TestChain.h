// A processing chain over the scripted source, for the tests of all stages. Link toolkit::ProcessingTesting, which also
// defines CreateInstance for these two toolkits.
//
//     CmTestChain chain(camera, Nest({"jpeg_encoder quality='90'", "video_decoder"}));
//     for (const auto& item : chain.Connect().Walk()) ...
#pragma once

#include <Ostrakit/PropertyKeys.h>
#include <Ostrakit/Toolkit.h>

#include <cstdint>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "MediaProcessing/Image/Image.h"
#include "Testing/ClipTimes.h"
#include "Testing/DataItems.h"
#include "Testing/RecordedSource.h"

namespace NmTesting {

using CmItem = std::unique_ptr<NmToolkit::ImData>;
using CmItems = std::vector<CmItem>;
using CmTimes = std::vector<std::int64_t>;

class CmTestChain {
public:
    // The stages are the content of <config>, with "@" in place of the source.
    CmTestChain(const CmSourceScript& source, const std::string& stages);

    CmTestChain& Connect(const std::set<std::string>& requested = {});
    // Connects if necessary.
    CmTestChain& Start();

    // These return null if the status is not StatusSuccess.
    CmItem Get();
    CmItem Pull(std::int64_t timeout = 0);
    // Returns everything from MoveFirst on.
    CmItems Walk();
    // Pulls without waiting, often enough to empty a script's live queue.
    CmItems PullAll(std::size_t calls = 200);

    NmToolkit::ImPlaybackSourceToolkit* operator->() { return playback; }

    NmToolkit::ImPlaybackSourceToolkit* playback;
    NmToolkit::ImLiveSourceToolkit* live;
    std::set<std::string> provided;

private:
    std::unique_ptr<NmToolkit::ImToolkit> mToolkit;
    bool mConnected = false;
};

// Nests elements, the outermost first, around "@". Each is a name with its attributes.
std::string Nest(std::initializer_list<std::string> stages);

// The reverse of TimeOf.
inline std::int64_t IndexOf(const NmToolkit::ImData& item) {
    return (item.GetBeginTimeStamp() - ClipBeginTime) / PictureInterval;
}
CmTimes IndicesOf(const CmItems& items);
// Returns first, first + 1 and so on, without `end`.
CmTimes Range(std::int64_t first, std::int64_t end);

CmItem MakeImageItem(const NmMediaProcessing::CmImage& image, std::int64_t time = ClipBeginTime);
CmItem MakeWhiteImageItem(std::uint64_t width, std::uint64_t height, std::int64_t time = ClipBeginTime);
CmItem MakeEvent(std::int64_t time = ClipBeginTime);

bool IsImage(const NmToolkit::ImData& item);
// Throws std::bad_cast for an item of another kind.
const NmToolkit::ImImage& AsImage(const NmToolkit::ImData& item);
// Returns the planes one after another, without padding. Samples must be one byte long.
std::vector<std::uint8_t> PixelsOf(const NmToolkit::ImData& item);
// Returns the first byte of a pixel in the first plane. The position is in fractions of the picture.
int SampleAt(const NmToolkit::ImData& item, double x, double y);

inline const auto NameOfRow = [](const auto& info) { return std::string(info.param.name); };

}  // namespace NmTesting
