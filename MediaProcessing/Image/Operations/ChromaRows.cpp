#include "MediaProcessing/Image/Operations/ChromaRows.h"

namespace NmMediaProcessing {

namespace {

bool IsInterleaved(SmInterlacing interlacing) {
    return interlacing == SmInterlacing::InterleavedTopFirst || interlacing == SmInterlacing::InterleavedBottomFirst;
}

std::vector<SmChromaGroup> GroupInterleavedRows(std::uint32_t height) {
    // Three remaining rows are treated like a full group of four, because both of their chroma rows exist.
    const std::uint32_t rest = height % 4 == 3 ? 0 : height % 4, paired = height - rest;
    const std::uint32_t chroma = (paired + 1) / 2;
    std::vector<SmChromaGroup> groups;
    if (paired > 0) {
        groups.push_back({{0, 2, (paired + 1) / 2}, {0, 2, chroma / 2}});
        groups.push_back({{1, 2, paired / 2}, {1, 2, chroma / 2}});
    }
    if (rest > 0) groups.push_back({{paired, 1, rest}, {chroma, 1, 1}});
    return groups;
}

std::vector<SmChromaGroup> GroupSeparateRows(std::uint32_t height, bool isTopFieldBelow) {
    const std::uint32_t chromaHeight = (height + 1) / 2;
    // With an odd number of rows, the top field has one more.
    const std::uint32_t upper = (height + !isTopFieldBelow) / 2, upperChroma = (chromaHeight + !isTopFieldBelow) / 2;
    std::vector<SmChromaGroup> groups;
    const auto addField = [&](std::uint32_t first, std::uint32_t count, std::uint32_t chroma, std::uint32_t rows) {
        if (count > 2 * rows) {
            // With an odd number of chroma rows, this field has one too few, so its last row uses the last one too.
            --count;
            groups.push_back({{first + count, 1, 1}, {chroma + rows - 1, 1, 1}});
        }
        groups.push_back({{first, 1, count}, {chroma, 1, rows}});
    };
    addField(0, upper, 0, upperChroma);
    addField(upper, height - upper, upperChroma, chromaHeight - upperChroma);
    return groups;
}

}  // namespace

std::vector<SmChromaGroup> GetChromaGroups(std::uint32_t height, SmInterlacing interlacing,
                                           SmImageOrientation orientation) {
    if (IsInterleaved(interlacing)) return GroupInterleavedRows(height);
    orientation.Normalize();
    // A picture of two rows has only one chroma row, which both fields share.
    if (HasTwoFields(interlacing) && height > 2) return GroupSeparateRows(height, orientation.verticalFlip);
    return {{{0, 1, height}, {0, 1, (height + 1) / 2}}};
}

std::uint32_t GetChromaPeriod(SmInterlacing interlacing) { return IsInterleaved(interlacing) ? 4 : 2; }

}  // namespace NmMediaProcessing
