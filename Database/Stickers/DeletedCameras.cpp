#include "Database/Stickers/DeletedCameras.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "Primitives/Common/Strings.h"

using NmTimeStamp::CmTimeStamp;

namespace NmDatabase {

void CmDeletedCameras::Add(const std::string& camera, const std::string& successor,
                           const std::vector<std::string>& missingBanks, CmTimeStamp time) {
    for (SmDeletedCamera each : CmCameras(mCameras)) {
        if (!NmCommon::EqualsNoCase(each.successor, camera)) continue;
        mCameras.erase(each);
        each.successor = successor;
        mCameras.insert(std::move(each));
    }
    for (const std::string& bank : missingBanks) mCameras.insert({bank, camera, time, successor});
}

bool CmDeletedCameras::CorrectTimes() {
    const CmTimeStamp now(NmTimeStamp::SmStampKind::Now);
    bool isAnyLate = false;
    for (SmDeletedCamera each : CmCameras(mCameras)) {
        if (each.time <= now) continue;
        mCameras.erase(each);
        each.time = now;
        mCameras.insert(std::move(each));
        isAnyLate = true;
    }
    return isAnyLate;
}

void CmDeletedCameras::Remove(const std::vector<SmDeletedCamera>& cameras) {
    for (const SmDeletedCamera& each : cameras) mCameras.erase(each);
}

bool CmDeletedCameras::RemoveAllOf(const CmDirectory& bank) {
    return std::erase_if(mCameras, [&](const SmDeletedCamera& each) { return CmDirectory(each.bank) == bank; }) != 0;
}

std::vector<SmDeletedCamera> CmDeletedCameras::GetAllOf(const CmDirectory& bank) const {
    std::vector<SmDeletedCamera> cameras;
    std::ranges::copy_if(mCameras, std::back_inserter(cameras),
                         [&](const SmDeletedCamera& each) { return CmDirectory(each.bank) == bank; });
    std::ranges::stable_sort(cameras, {}, &SmDeletedCamera::time);
    return cameras;
}

}  // namespace NmDatabase
