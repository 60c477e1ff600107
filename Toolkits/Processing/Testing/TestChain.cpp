/*
 * Runs a processing chain over a scripted source, so that tests can treat its output as owned
 * items instead of status codes and raw pointers. The constructor puts the source's description
 * into the stage elements and creates the toolkit, Connect or Start opens it, and Get, Pull, Walk
 * and PullAll collect items through the playback or live interface. Connect has to come before Get
 * and Walk, while Start makes up for it if it is missing. The free functions build stage text and
 * input items, and read indices and pixels back.
 */
#include "Toolkits/Processing/Testing/TestChain.h"

#include <Ostrakit/Ostrakit.h>

#include <algorithm>
#include <stdexcept>

#include "Toolkits/Framework/Data/EventData.h"
#include "Toolkits/Framework/Data/ImageData.h"
#include "Toolkits/Processing/Chain/StageFactory.h"

using namespace NmToolkit;

// The scripted source is tried first, and only a description that it answers with null is searched
// for the provider. The search needs ">zkr<" exactly, so white space around the name would make
// the result null.
ImToolkit* CreateInstance(const char* description) {
    if (ImToolkit* source = NmTesting::CreateScriptedSource(description)) return source;
    const bool isChain = std::string(description).find(">zkr<") != std::string::npos;
    return isChain ? CreateProcessingSourceToolkit(description) : nullptr;
}

void DeleteInstance(ImToolkit* toolkit) { delete toolkit; }

namespace NmTesting {
namespace {

using namespace NmMediaProcessing;

// The item takes ownership before the check, so the data is freed even if this throws. Success
// without data is refused, and so is data with any other status.
CmItem Check(std::uint32_t status, ImData* data) {
    CmItem item(data);
    if ((status == StatusSuccess) != (data != nullptr)) throw std::logic_error("The status contradicts the data");
    return item;
}

}  // namespace

// Each "@" is replaced by the whole source description, so an attribute value in the stages cannot
// contain that character.
CmTestChain::CmTestChain(const CmSourceScript& source, const std::string& stages) {
    std::string description = "<toolkit type='source'><provider>zkr</provider><config>";
    for (const char character : stages)
        description += character == '@' ? source.GetDescription() : std::string{character};
    mToolkit.reset(CreateProcessingSourceToolkit(description + "</config></toolkit>"));
    // Both pointers refer to the object that mToolkit owns, and are valid only as long as the
    // chain exists.
    playback = dynamic_cast<ImPlaybackSourceToolkit*>(mToolkit.get());
    live = dynamic_cast<ImLiveSourceToolkit*>(mToolkit.get());
}

CmTestChain& CmTestChain::Connect(const std::set<std::string>& requested) {
    playback->Connect(requested, provided, ~std::uint64_t{0});
    // This is reached only if Connect has not thrown, so Start tries again after a failure.
    mConnected = true;
    return *this;
}

CmTestChain& CmTestChain::Start() {
    if (!mConnected) Connect();
    live->StartLiveStream({});
    return *this;
}

CmItem CmTestChain::Get() {
    ImData* data = nullptr;
    const std::uint32_t status = playback->GetData(data);
    return Check(status, data);
}

CmItem CmTestChain::Pull(std::int64_t timeout) {
    ImData* data = nullptr;
    const std::uint32_t status = live->GetLiveData(data, timeout);
    return Check(status, data);
}

// A position without an item is left out but does not end the walk. Only a move that does not
// succeed ends it.
CmItems CmTestChain::Walk() {
    CmItems items;
    for (std::uint32_t status = playback->MoveFirst(); status == StatusSuccess; status = playback->MoveNext()) {
        if (CmItem item = Get()) items.push_back(std::move(item));
        if (items.size() > 10000) throw std::logic_error("The walk does not end");
    }
    return items;
}

// An empty pull does not stop the loop, because a stage may have no output for one item and some
// for the next.
CmItems CmTestChain::PullAll(std::size_t calls) {
    CmItems items;
    while (calls-- > 0)
        if (CmItem item = Pull()) items.push_back(std::move(item));
    return items;
}

// The closing tags are put in front of each other and lose their attributes. For "a x='1'" and "b"
// the result is "<a x='1'><b>@</b></a>".
std::string Nest(std::initializer_list<std::string> stages) {
    std::string opening, closing;
    for (const std::string& stage : stages) {
        opening.append("<").append(stage).append(">");
        closing = std::string("</").append(stage, 0, stage.find(' ')).append(">").append(closing);
    }
    return opening + "@" + closing;
}

CmTimes IndicesOf(const CmItems& items) {
    CmTimes indices;
    for (const CmItem& item : items) indices.push_back(IndexOf(*item));
    return indices;
}

// Range(3, 6) gives 3, 4 and 5. The result is empty if `first` is not below `end`.
CmTimes Range(std::int64_t first, std::int64_t end) {
    CmTimes numbers;
    while (first < end) numbers.push_back(first++);
    return numbers;
}

CmItem MakeImageItem(const CmImage& image, std::int64_t time) {
    auto item = std::make_unique<CmImageData>(image, CmPropertySet());
    item->GetImage()->GetAttributes().timeStamp = NmTimeStamp::CmTimeStamp(time);
    return item;
}

CmItem MakeWhiteImageItem(std::uint64_t width, std::uint64_t height, std::int64_t time) {
    CmImage image;
    image.Allocate(width, height, SmColorFormat::Gray);
    // JFIF uses the full range of values, so that 255 is white.
    image.GetAttributes().subColorFormat = SmSubColorFormat::JFIF;
    const auto& plane = image.Allocator().GetWriteablePlane(0);
    // Rows are filled one by one, because the row stride may be larger than the width.
    for (std::uint64_t y = 0; y < height; ++y) std::fill_n(plane.GetData() + y * plane.rowStride, width, 255);
    return MakeImageItem(image, time);
}

CmItem MakeEvent(std::int64_t time) {
    return std::make_unique<CmEventData>("event", NmTimeStamp::CmTimeStamp(time), nullptr);
}

bool IsImage(const ImData& item) { return dynamic_cast<const ImImage*>(&item) != nullptr; }

const ImImage& AsImage(const ImData& item) { return dynamic_cast<const ImImage&>(item); }

std::vector<std::uint8_t> PixelsOf(const ImData& item) {
    const ImImage& image = AsImage(item);
    std::vector<std::uint8_t> pixels;
    for (std::uint64_t plane = 0; plane < 3; ++plane) {
        for (std::uint64_t y = 0; y < image.GetPlaneHeight(plane); ++y) {
            const std::uint8_t* const row = image.GetPlaneData(plane) + y * image.GetPlaneRowStride(plane);
            pixels.insert(pixels.end(), row, row + image.GetPlaneWidth(plane));
        }
    }
    return pixels;
}

int SampleAt(const ImData& item, double x, double y) {
    const ImImage& image = AsImage(item);
    // Only the pixel stride of the layout is used, so a nominal size of 2 by 2 will do.
    const SmImageLayout layout = GetImageLayout(static_cast<SmColorFormat>(image.GetColorFormat()), 2, 2);
    // Both fractions must be below 1, or the position is outside the picture. With a width of 640,
    // an x of 0.5 gives column 320, which is byte 960 of the row if the pixel stride is 3.
    const auto column = static_cast<std::uint64_t>(x * static_cast<double>(image.GetWidth()));
    const auto row = static_cast<std::uint64_t>(y * static_cast<double>(image.GetHeight()));
    return image.GetPlaneData(0)[row * image.GetPlaneRowStride(0) + column * layout.planes[0].pixelStride];
}

}  // namespace NmTesting
