#include "Database/Events/LastingProblems.h"

#include <algorithm>

using NmThread::CmScopedPlainLock;

namespace NmDatabase {
namespace {

auto IsProblem(SmEventId id, const NmFile::CmDirectory& bank) {
    return [=](const CmDatabaseEvent& each) { return each.GetId() == id && each.GetBankDirectory() == bank; };
}

}  // namespace

bool CmLastingProblems::IsAbout(SmEventId id) {
    switch (id) {
        case SmEventId::LimitsWithoutSplit:
        case SmEventId::BankUnavailable:
        case SmEventId::BankAvailableAgain:
        case SmEventId::FileHandlesRunningOut:
        case SmEventId::DiskNotAnswering:
        case SmEventId::CatalogueNotInUse:
        case SmEventId::BankNotWritable:
        case SmEventId::ArchiveDestinationUnavailable:
        case SmEventId::NothingToDelete:
        case SmEventId::StoringStickersFailed:
        case SmEventId::WaitingForStickers:
            return true;
        default:
            return false;
    }
}

void CmLastingProblems::Note(const CmDatabaseEvent& event) {
    if (!IsAbout(event.GetId())) return;
    const bool isBankBack = event.GetId() == SmEventId::BankAvailableAgain;
    const SmEventId id = isBankBack ? SmEventId::BankUnavailable : event.GetId();
    const bool ends = isBankBack || (id != SmEventId::BankUnavailable && event.GetSeverity() == SmSeverity::Info);
    const CmScopedPlainLock lock(mLock);
    const auto found = std::ranges::find_if(mProblems, IsProblem(id, event.GetBankDirectory()));
    if (found == mProblems.end()) {
        if (!ends) mProblems.push_back(event);
    } else if (ends) {
        mProblems.erase(found);
    } else {
        *found = event;
    }
}

void CmLastingProblems::ForgetBank(const NmFile::CmDirectory& bank) {
    const CmScopedPlainLock lock(mLock);
    std::erase_if(mProblems, [&](const CmDatabaseEvent& each) { return each.GetBankDirectory() == bank; });
}

void CmLastingProblems::Clear() {
    const CmScopedPlainLock lock(mLock);
    mProblems.clear();
}

bool CmLastingProblems::Has(SmEventId id, const NmFile::CmDirectory& bank) const {
    const CmScopedPlainLock lock(mLock);
    return std::ranges::any_of(mProblems, IsProblem(id, bank));
}

std::vector<CmDatabaseEvent> CmLastingProblems::GetAll() const {
    const CmScopedPlainLock lock(mLock);
    return mProblems;
}

}  // namespace NmDatabase
