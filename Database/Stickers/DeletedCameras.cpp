#include "Database/Stickers/DeletedCameras.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "Primitives/Common/Strings.h"

using NmTimeStamp::CmTimeStamp;

namespace NmDatabase {
namespace {

const auto Tick = NmTimeStamp::CmTimeSpan::FromTicks(1);

}  // namespace

void CmDeletedCameras::Add(const std::string& camera, const std::string& successor,
                           const std::vector<std::string>& missingBanks, CmTimeStamp time) {
    for (const SmDeletedCamera& each : mCameras) time = std::max(time, each.time + Tick);
    for (const std::string& bank : missingBanks) {
        mCameras.insert({bank, camera, time, successor});
        time = time + Tick;
    }
}

bool CmDeletedCameras::CorrectTimes() {
    std::vector<SmDeletedCamera> cameras(mCameras.begin(), mCameras.end());
    std::ranges::stable_sort(cameras, {}, &SmDeletedCamera::time);
    const CmTimeStamp now(NmTimeStamp::SmStampKind::Now);
    CmTimeStamp next;
    for (SmDeletedCamera& each : cameras) {
        each.time = std::max(std::min(each.time, now), next);
        next = each.time + Tick;
    }
    const CmCameras previous = std::exchange(mCameras, CmCameras(cameras.begin(), cameras.end()));
    return mCameras != previous;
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
