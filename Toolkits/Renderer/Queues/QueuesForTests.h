// What the tests and fuzz targets of the image queues share.
#pragma once

#include <optional>

#include "Toolkits/Renderer/Common/PicturesForTests.h"
#include "Toolkits/Renderer/Queues/ImageQueue.h"

namespace NmTesting {

// Counts each request for the break count and answers 0 to the first breakAfter of them and 1 to
// every later one. With breakAfter at 3, the fourth call is the first to return 1. The counter is
// mutable because the interface declares that method const.
struct SmTestQueueObserver : NmToolkit::ImImageQueueObserver {
    NmToolkit::CmDiagnosticsLogger& GetDiagnostics() override { return logger; }
    void OnDigitalZoomApplied(bool isApplied) override { isZoomApplied = isApplied; }
    std::uint64_t GetBreakCount() const override { return ++askedForBreaks > breakAfter ? 1 : 0; }
    int GetCount(const char* name) const { return std::stoi(logger.GetValues().at(name)); }

    NmToolkit::CmDiagnosticsLogger logger;
    bool isZoomApplied = false;
    mutable std::uint64_t askedForBreaks = 0;
    std::uint64_t breakAfter = UINT64_MAX;
};

inline NmToolkit::SmImageRenderingParameters MakeWindow(std::int32_t width = 88, std::int32_t height = 72) {
    NmToolkit::SmImageRenderingParameters parameters;
    parameters.windowWidth = width;
    parameters.windowHeight = height;
    parameters.keepAspectRatio = true;
    return parameters;
}

// The picture is built before Unmap because it is given the mapped pointer together with the row
// stride. A null surface gives an empty picture.
inline SmTestPicture ReadSurface(const NmMediaProcessing::DxSurfacePtr& surface) {
    if (!surface) return {};
    surface->Map(NmMediaProcessing::SmMapAccess::Read);
    const auto plane = surface->MappingData().front();
    const SmTestPicture picture(plane.data, plane.rowStride, surface->GetTextureSize().width,
                                surface->GetTextureSize().height);
    surface->Unmap(NmMediaProcessing::SmMapOutcome::Unchanged);
    return picture;
}

// Keeps two outcomes apart: nullopt means that the queue has nothing new, while an image with a
// null surface is a blank that was delivered.
inline std::optional<NmToolkit::CmImageDetails> TakeImage(NmToolkit::CmImageQueue& queue) {
    NmToolkit::CmImageDetails image;
    return queue.GetNextImage(image) ? std::optional(image) : std::nullopt;
}

// Paints the top right quarter green. The quarter below it is green too unless removable masks are lifted.
inline NmMediaProcessing::CmPrivacyMaskGridDefinition MakeGreenMask() {
    NmMediaProcessing::CmPrivacyMaskGridDefinition grid(8, 8);
    grid.AddSolidMethod(1, /*removable=*/false, 0, 255, 0);
    grid.AddSolidMethod(2, /*removable=*/true, 0, 255, 0);
    // Rows 0 to 3 take method 1 and rows 4 to 7 the removable method 2. Columns 0 to 3 are not
    // set, so the left half stays unmasked.
    for (int row = 0; row < 8; ++row)
        for (int column = 4; column < 8; ++column) grid.SetCell(row, column, row < 4 ? 1 : 2);
    return grid;
}

// The colours of the two quarters on the right.
inline std::string GetRightSide(const NmMediaProcessing::DxSurfacePtr& surface) {
    const SmTestPicture picture = ReadSurface(surface);
    return surface ? picture.GetColor(0.75, 0.25) + " " + picture.GetColor(0.75, 0.75) : "no picture";
}

}  // namespace NmTesting
