/*
 * Keeps a record of each recent picture and judges it by the furthest block that its slices
 * reached. AddPicture must come first, since results for an unknown id are ignored. Errors stay in
 * the damaged flag, while data that ended early shows only as a count that differs from the total.
 */
#include "Platform/Video/SliceResults.h"

#include <algorithm>

namespace NmPlatform {

using NmThread::CmScopedCriticalSectionLock;

void CmSliceResults::AddPicture(Id id, int blocks) {
    constexpr std::size_t mostWaiting = 128;  // No decoder holds this many pictures.
    const CmScopedCriticalSectionLock lock(mSection);
    if (mPictures.size() == mostWaiting) mPictures.pop_front();
    mPictures.push_back({id, blocks, 0, false});
}

void CmSliceResults::NoteSlice(Id id, std::span<const int> results) {
    const CmScopedCriticalSectionLock lock(mSection);
    SmPicture* const picture = Find(id);
    if (picture == nullptr || results.empty()) return;
    const auto [least, most] = std::ranges::minmax(results);
    // After the end of the picture, a further slice means that an earlier one had no end.
    if (least < 0 || picture->decoded == picture->blocks) picture->damaged = true;
    // An error is negative and must not lower the count: results of 40 and then -1 leave 40.
    picture->decoded = std::max(picture->decoded, most);
}

void CmSliceResults::NoteMissingReference(Id id) {
    const CmScopedCriticalSectionLock lock(mSection);
    if (SmPicture* const picture = Find(id)) picture->damaged = true;
}

int CmSliceResults::GetDecodedBlocks(Id id) {
    const CmScopedCriticalSectionLock lock(mSection);
    const SmPicture* const picture = Find(id);
    return picture != nullptr ? picture->decoded : 0;
}

bool CmSliceResults::IsDamaged(Id id) {
    const CmScopedCriticalSectionLock lock(mSection);
    const SmPicture* const picture = Find(id);
    return picture != nullptr && (picture->damaged || picture->decoded != picture->blocks);
}

void CmSliceResults::Clear() {
    const CmScopedCriticalSectionLock lock(mSection);
    mPictures.clear();
}

// The pointer may be used only while the caller holds the lock, because another thread could
// remove the picture afterwards.
CmSliceResults::SmPicture* CmSliceResults::Find(Id id) {
    const auto found = std::ranges::find(mPictures, id, &SmPicture::id);
    return found != mPictures.end() ? &*found : nullptr;
}

}  // namespace NmPlatform
