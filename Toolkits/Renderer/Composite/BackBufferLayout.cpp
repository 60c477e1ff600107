/*
 * Gives the pictures of the sources separate rectangles and packs these onto shelves. AllocateArea
 * is the quick path: it records a new picture size and looks for room in the areas that exist.
 * When it returns false, the caller runs Relayout, which turns the recorded sizes, the blank cell
 * and the free areas into requests, packs them and hands the results back to their owners.
 * GetPictureArea reads the resulting place, so it comes after these steps.
 */
#include "Toolkits/Renderer/Composite/BackBufferLayout.h"

#include <algorithm>
#include <numeric>

namespace NmToolkit {
namespace {

using Indices = std::vector<std::size_t>;

constexpr SmPixelSize BlankSize{1, 1};

SmPixelSize WithBorder(SmPixelSize size) { return {size.width + 2, size.height + 2}; }
std::int64_t GetArea(SmPixelSize size) { return std::int64_t{size.width} * size.height; }
bool Fits(SmPixelSize size, SmPixelSize room) { return size.width <= room.width && size.height <= room.height; }

// Positions the chosen areas, which are ordered by falling height. Returns the size that they take, or nothing if they
// do not fit into a back buffer of that width.
std::optional<SmPixelSize> PackShelves(std::vector<SmBackBufferArea>& areas, const Indices& chosen,
                                       std::int32_t maximumWidth) {
    SmPixelSize used;
    std::int32_t x = 0, shelfTop = 0;
    for (const std::size_t index : chosen) {
        SmBackBufferArea& area = areas[index];
        if (x + area.size.width > maximumWidth) {
            x = 0;
            // The first area of a shelf is its tallest, so the height used so far is where the
            // next shelf starts.
            shelfTop = used.height;
        }
        area.left = x;
        area.top = shelfTop;
        x += area.size.width;
        used = {std::max(used.width, x), std::max(used.height, shelfTop + area.size.height)};
        // This also catches an area that is wider than the limit even on a shelf of its own, which
        // is what ends the search in Pack.
        if (!Fits(used, {maximumWidth, MaximumBackBufferSide})) return std::nullopt;
    }
    return used;
}

void Pack(SmPacking& packing, const Indices& chosen) {
    std::optional<SmPixelSize> size = PackShelves(packing.areas, chosen, MaximumBackBufferSide);
    if (!size) {
        Indices halves[2];
        // Dealing out in turn keeps both halves ordered by falling height. A single area fits by
        // itself, so the recursion ends.
        for (std::size_t i = 0; i < chosen.size(); ++i) halves[i % 2].push_back(chosen[i]);
        for (const Indices& half : halves) Pack(packing, half);
        return;
    }
    SmPixelSize best = *size;
    // Limits between the used width and the last limit give the same shelves, so the next one
    // worth trying is one pixel below the used width. For 20x20 and two of 10x5 the tries give
    // 40x20, 30x25 and 20x25; then 19 is too narrow, and 20x25 wins.
    while ((size = PackShelves(packing.areas, chosen, size->width - 1)))
        if (GetArea(*size) < GetArea(best)) best = *size;
    // The last try failed and left its positions behind, so the best one is repeated.
    PackShelves(packing.areas, chosen, best.width);
    for (const std::size_t index : chosen)
        packing.areas[index].backBuffer = static_cast<std::uint32_t>(packing.backBuffers.size());
    packing.backBuffers.push_back(best);
}

}  // namespace

bool IsLargePicture(SmPixelSize picture) {
    // A picture of exactly 3840x2160 still shares a back buffer.
    constexpr std::int64_t mostPixels = 3840 * 2160;
    return GetArea(picture) > mostPixels || !Fits(picture, {MaximumPictureSide, MaximumPictureSide});
}

SmPacking PackAreas(const std::vector<SmPixelSize>& requests) {
    SmPacking packing;
    for (const SmPixelSize size : requests) packing.areas.push_back({.size = size});
    Indices order(requests.size());
    std::iota(order.begin(), order.end(), 0);
    std::stable_sort(order.begin(), order.end(),
                     [&](std::size_t a, std::size_t b) { return requests[a].height > requests[b].height; });
    // An empty list would fit at every width, and the search in Pack would not end.
    if (!order.empty()) Pack(packing, order);
    return packing;
}

std::optional<SmBackBufferArea> CmBackBufferLayout::Remove(int id) {
    const std::optional<SmBackBufferArea> area = mSources.at(id).area;
    mSources.erase(id);
    if (area) mFreeAreas.push_back(*area);
    // Free areas survive a new layout. Without a limit, those that suit nobody would pile up.
    while (mFreeAreas.size() > mSources.size()) mFreeAreas.erase(mFreeAreas.begin());
    return area;
}

bool CmBackBufferLayout::AllocateArea(int id, SmPixelSize picture) {
    SmSource& source = mSources.at(id);
    // Stored even if no room is found, because Relayout reserves by this size.
    source.picture = picture;
    if (picture == BlankSize) return mBlankCell.has_value();
    if (IsLargePicture(picture)) return true;  // A new layout would not help.

    const SmPixelSize needed = WithBorder(picture);
    if (source.area && Fits(needed, source.area->size)) return true;
    auto best = mFreeAreas.end();
    for (auto area = mFreeAreas.begin(); area != mFreeAreas.end(); ++area)
        if (Fits(needed, area->size) && (best == mFreeAreas.end() || GetArea(area->size) < GetArea(best->size)))
            best = area;
    if (best == mFreeAreas.end()) return false;
    source.area = *best;
    mFreeAreas.erase(best);
    return true;
}

// A picture that is smaller than its window is likely to grow to it, so the window's size is reserved.
std::optional<SmPixelSize> CmBackBufferLayout::GetReservedSize(const SmSource& source) {
    const SmPixelSize window = source.window, picture = source.picture;
    // Both sides must be smaller. A 320x240 picture in a 640x480 window reserves 642x482, but a
    // 320x480 one reserves just 322x482.
    const bool mayGrow = window.width > picture.width && window.height > picture.height && !IsLargePicture(window);
    const SmPixelSize size = mayGrow ? window : picture;
    if (size.width <= 0 || size.height <= 0 || size == BlankSize || IsLargePicture(size)) return std::nullopt;
    return WithBorder(size);
}

void CmBackBufferLayout::Relayout(const std::function<std::uint32_t(SmPixelSize)>& createBackBuffer) {
    std::vector<SmPixelSize> requests;
    std::vector<std::optional<SmBackBufferArea>*> owners;
    for (auto& [id, source] : mSources) {
        source.area.reset();
        if (const auto size = GetReservedSize(source)) {
            requests.push_back(*size);
            owners.push_back(&source.area);
        }
    }
    mBlankCell.reset();
    requests.push_back(WithBorder(BlankSize));
    owners.push_back(&mBlankCell);
    for (const SmBackBufferArea& area : mFreeAreas) requests.push_back(area.size);
    mFreeAreas.clear();

    const SmPacking packing = PackAreas(requests);
    std::vector<std::uint32_t> ids;
    // The back buffers exist before an area is handed out, so a failure here leaves no area that
    // points to a missing one.
    for (const SmPixelSize size : packing.backBuffers) ids.push_back(createBackBuffer(size));
    for (std::size_t i = 0; i < requests.size(); ++i) {
        SmBackBufferArea area = packing.areas[i];
        area.backBuffer = ids[area.backBuffer];
        // The owners' requests come first, and the rest are the free areas in their old order.
        if (i < owners.size())
            *owners[i] = area;
        else
            mFreeAreas.push_back(area);
    }
}

std::optional<SmBackBufferArea> CmBackBufferLayout::GetPictureArea(int id) const {
    const SmSource& source = mSources.at(id);
    const std::optional<SmBackBufferArea>& area = source.picture == BlankSize ? mBlankCell : source.area;
    // The area can be too small while a Relayout is still due.
    if (!area || IsLargePicture(source.picture) || !Fits(WithBorder(source.picture), area->size)) return std::nullopt;
    return SmBackBufferArea{area->backBuffer, area->left + 1, area->top + 1, source.picture};
}

}  // namespace NmToolkit
