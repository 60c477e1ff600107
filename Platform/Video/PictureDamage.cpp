/*
 * Keeps a queue of recent pictures under one lock, each with its expected parts, its decoded parts
 * and a damage flag. The functions that note progress find their picture by id and do nothing once
 * it has left the queue. ShowsDamage looks at a range of ids instead, so that one damaged picture
 * also marks those after it.
 */
#include "Platform/Video/PictureDamage.h"

#include <algorithm>

namespace NmPlatform {

using NmThread::CmScopedCriticalSectionLock;

void CmPictureDamage::AddPicture(Id id) {
    // Some streams have no further intra pictures. They refresh the picture part by part, within seconds.
    constexpr std::size_t longestRefresh = 250;
    const CmScopedCriticalSectionLock lock(mSection);
    // This check comes before the new entry, so the queue holds at most 251.
    if (mPictures.size() > longestRefresh) mPictures.pop_front();
    mPictures.push_back({id});
}

void CmPictureDamage::NoteDamage(Id id) {
    const CmScopedCriticalSectionLock lock(mSection);
    if (SmPicture* const picture = Find(id)) picture->isDamaged = true;
}

void CmPictureDamage::ExpectParts(Id id, int parts) {
    const CmScopedCriticalSectionLock lock(mSection);
    if (SmPicture* const picture = Find(id)) picture->parts = parts;
}

void CmPictureDamage::AddParts(Id id, int parts) {
    const CmScopedCriticalSectionLock lock(mSection);
    if (SmPicture* const picture = Find(id)) picture->decoded += parts;
}

void CmPictureDamage::NoteSlice(Id id, std::span<const int> results) {
    const CmScopedCriticalSectionLock lock(mSection);
    SmPicture* const picture = Find(id);
    if (picture == nullptr || picture->parts == 0 || results.empty()) return;
    const auto [least, most] = std::ranges::minmax(results);
    // After the end of the picture, a further slice means that an earlier one had no end.
    if (least < 0 || picture->decoded == picture->parts) picture->isDamaged = true;
    // Results count from the start of the picture, so they are not added up as in AddParts. Of {0,
    // 0, 40}, 40 remains.
    picture->decoded = std::max(picture->decoded, most);
}

int CmPictureDamage::GetDecodedParts(Id id) {
    const CmScopedCriticalSectionLock lock(mSection);
    const SmPicture* const picture = Find(id);
    return picture != nullptr ? picture->decoded : 0;
}

bool CmPictureDamage::ShowsDamage(Id id, bool isIntra) {
    const CmScopedCriticalSectionLock lock(mSection);
    if (const SmPicture* const picture = Find(id); isIntra && picture != nullptr && !picture->IsDamaged())
        mSoundIntra = id;
    // If 5 is a sound intra picture and 7 is damaged, 8 shows damage. A sound intra picture 9
    // moves the start past 7.
    return std::ranges::any_of(mPictures, [first = mSoundIntra, id](const SmPicture& picture) {
        return first <= picture.id && picture.id <= id && picture.IsDamaged();
    });
}

void CmPictureDamage::Clear() {
    const CmScopedCriticalSectionLock lock(mSection);
    mPictures.clear();
    mSoundIntra = 0;
}

CmPictureDamage::SmPicture* CmPictureDamage::Find(Id id) {
    // Searches from the back, where the latest pictures are.
    const auto found =
        std::find_if(mPictures.rbegin(), mPictures.rend(), [&](const SmPicture& p) { return p.id == id; });
    return found != mPictures.rend() ? &*found : nullptr;
}

}  // namespace NmPlatform
