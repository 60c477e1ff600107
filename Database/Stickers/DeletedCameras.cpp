/*
 * Keeps one entry for each deleted camera and missing bank in an ordered set, so that a bank's
 * entries can be listed and dropped without touching those of other banks.
 */
#include "Database/Stickers/DeletedCameras.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "Primitives/Common/Strings.h"

using NmTimeStamp::CmTimeStamp;

namespace NmDatabase {

void CmDeletedCameras::Add(const std::string& camera, const std::string& successor,
                           const std::vector<std::string>& missingBanks, CmTimeStamp place) {
    for (const std::string& bank : missingBanks) mCameras.insert({bank, camera, place, successor});
}

void CmDeletedCameras::Remove(const std::vector<SmDeletedCamera>& cameras) {
    for (const SmDeletedCamera& each : cameras) mCameras.erase(each);
}

bool CmDeletedCameras::RemoveAllOf(const CmDirectory& bank) {
    // Banks are compared as directories, not in the set's text order, so the whole set is scanned.
    return std::erase_if(mCameras, [&](const SmDeletedCamera& each) { return CmDirectory(each.bank) == bank; }) != 0;
}

std::vector<SmDeletedCamera> CmDeletedCameras::GetAllOf(const CmDirectory& bank) const {
    std::vector<SmDeletedCamera> cameras;
    std::ranges::copy_if(mCameras, std::back_inserter(cameras),
                         [&](const SmDeletedCamera& each) { return CmDirectory(each.bank) == bank; });
    // The set is ordered by bank and camera first, so the copies still need sorting by place.
    std::ranges::stable_sort(cameras, {}, &SmDeletedCamera::place);
    return cameras;
}

}  // namespace NmDatabase
