#include "Database/Column/Internal/ReadPosition.h"

#include <string>

#include "Database/Errors/CodedErrors.h"

using NmTimeStamp::CmTimeSlice;

namespace NmDatabase {

void TableColumnData::EnterTable(std::size_t primaryIndex) {
    if (IsValid() && primaryIndex == mPrimaryIndex) return;
    Invalidate();
    mSecondary = mFiles.ReadSecondary(primaryIndex);
    mPrimaryIndex = primaryIndex;
}

bool TableColumnData::MoveTo(NmTimeStamp::CmTimeStamp time) {
    if (mFiles.GetPrimary().IsEmpty()) return false;
    EnterTable(mFiles.GetPrimary().Find(time));
    mSecondaryIndex = mSecondary->Find(time);
    return true;
}

bool TableColumnData::MoveNext() {
    if (!IsAtLastEntry()) {
        ++mSecondaryIndex;
        return true;
    }
    if (IsInLastTable()) return false;
    EnterTable(mPrimaryIndex + 1);
    mSecondaryIndex = 0;
    return true;
}

bool TableColumnData::MovePrevious() {
    if (mSecondaryIndex != 0) {
        --mSecondaryIndex;
        return true;
    }
    if (mPrimaryIndex == 0) return false;
    EnterTable(mPrimaryIndex - 1);
    mSecondaryIndex = mSecondary->GetEntries().size() - 1;
    return true;
}

CmTimeSlice TableColumnData::PeekNextTimeSlice() const {
    if (!IsAtLastEntry()) return mSecondary->GetEntries()[mSecondaryIndex + 1].times.GetSlice();
    if (IsInLastTable()) return {};
    return mFiles.ReadSecondary(mPrimaryIndex + 1)->GetEntries().front().times.GetSlice();
}

CmTimeSlice TableColumnData::PeekPreviousTimeSlice() const {
    if (mSecondaryIndex != 0) return mSecondary->GetEntries()[mSecondaryIndex - 1].times.GetSlice();
    if (mPrimaryIndex == 0) return {};
    return mFiles.ReadSecondary(mPrimaryIndex - 1)->GetEntries().back().times.GetSlice();
}

void TableColumnData::GetRecord(CmRecord& record) {
    const SmSecondaryEntry& entry = GetEntry();
    if (!mBlock || mBlock->GetNumber() != entry.blockNumber) {
        const SmCompoundEntry* const block = mFiles.GetCompound().FindBlockOf(entry);
        if (block == nullptr)
            NM_THROW(
                CmReadCursorError,
                "Failed to get append offset (blockid " + std::to_string(entry.blockNumber) + ") from compound table!",
                CmReadCursorError::NoRecord);
        mBlock = mFiles.ReadBlock(*block);
    }
    mBlock->GetRecord(entry, record);
}

}  // namespace NmDatabase
