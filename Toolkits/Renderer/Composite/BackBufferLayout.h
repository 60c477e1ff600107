// Decides where the picture of each source lies in the back buffers. It deals in rectangles only.
//
// Large pictures have no area. To clear and copy one would take so long that all other sources would stand still.
//
// Each source holds one area, which includes a border of one pixel, and no two areas overlap. Blanks, which have one
// pixel, all share one cell. A picture that outgrows its area takes a free one; if there is none, the caller lays
// everything out again.
//
// Not thread-safe. Methods that take an id require a source that was added.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <vector>

#include "Toolkits/Renderer/Common/RenderingParameters.h"

namespace NmToolkit {

struct SmBackBufferArea {
    std::uint32_t backBuffer = 0;
    std::int32_t left = 0, top = 0;
    SmPixelSize size;
};

// Returns whether a picture has its own surface, because it is too large to share a back buffer.
bool IsLargePicture(SmPixelSize picture);

struct SmPacking {
    std::vector<SmPixelSize> backBuffers;
    std::vector<SmBackBufferArea> areas;  // One for each request. Its back buffer is an index into the list above.
};

// Packs rectangles onto shelves, the tallest first, and tries all widths to find the smallest back buffer. What does
// not fit into one is split over several. Sides must be from 1 to MaximumBackBufferSide.
SmPacking PackAreas(const std::vector<SmPixelSize>& requests);

class CmBackBufferLayout {
public:
    void Add(int id, SmPixelSize window) { mSources[id] = {window, window, std::nullopt}; }
    // Returns the area that has become free.
    std::optional<SmBackBufferArea> Remove(int id);
    // The new size counts from the next Relayout.
    void SetWindowSize(int id, SmPixelSize window) { mSources.at(id).window = window; }
    SmPixelSize GetWindowSize(int id) const { return mSources.at(id).window; }

    // Finds room for the source's new picture. Returns false if that takes a Relayout.
    [[nodiscard]] bool AllocateArea(int id, SmPixelSize picture);
    // Forgets all back buffers and creates new ones through the callback, which returns their ids. If that throws,
    // some sources are left without an area.
    void Relayout(const std::function<std::uint32_t(SmPixelSize)>& createBackBuffer);
    // Returns the place of the source's picture, without the border, or nothing if it has none.
    std::optional<SmBackBufferArea> GetPictureArea(int id) const;

private:
    struct SmSource {
        SmPixelSize window, picture;
        std::optional<SmBackBufferArea> area;
    };

    static std::optional<SmPixelSize> GetReservedSize(const SmSource& source);

    std::map<int, SmSource> mSources;
    std::vector<SmBackBufferArea> mFreeAreas;  // The oldest first.
    std::optional<SmBackBufferArea> mBlankCell;
};

}  // namespace NmToolkit
