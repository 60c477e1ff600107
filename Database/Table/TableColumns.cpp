// The operations of CmTable that create, open, close and delete columns.
#include "Database/Table/Table.h"

#include "Database/Errors/CodedErrors.h"
#include "Primitives/Error/Attempt.h"

using NmError::CmError;
using NmThread::CmScopedCriticalSectionLock;

namespace NmDatabase {
namespace {

void OpenOrRepair(CmTableColumn& column, SmRepairInfo& repairInfo) {
    try {
        column.Open(repairInfo);
    } catch (const CmError&) {
        // HandleFatalError repairs the column in full and cannot be stopped. The bank of a deactivated column may have
        // been destroyed.
        if (!column.HasFatalError() || !column.IsActive() || repairInfo.IsStopRequested()) throw;
        column.HandleFatalError();
        column.Open(repairInfo);
    }
}

}  // namespace

CmScopedColumn::~CmScopedColumn() {
    if (mColumn != nullptr) NmError::Attempt([this] { mTable.CloseTableColumn(mColumn); });
}

CmTableColumn& CmTable::GetColumn(const std::string& name) const {
    const auto found = mColumns.find(name);
    if (found == mColumns.end())
        NM_THROW(CmTableColumnError, "Table column '" + name + "' does not exist!", CmTableColumnError::MissingOrInUse);
    return *found->second;
}

CmTableColumn& CmTable::AddColumnObject(CmColumnBank& bank) {
    ImColumnOwner& owner = *this;
    auto column = std::make_unique<CmTableColumn>(owner, bank, mSettings, GetBufferKeepTime());
    return *mColumns.try_emplace(bank.GetName(), std::move(column)).first->second;
}

CmTableColumn** CmTable::FindSpecialSlot(SmColumnKind kind) {
    if (kind == SmColumnKind::Master) return &mSpecial.master;
    if (kind == SmColumnKind::CommitSequence) return &mSpecial.commitSequence;
    return kind == SmColumnKind::Signature ? &mSpecial.signature : nullptr;
}

void CmTable::OpenIfSpecial(CmTableColumn& column, SmRepairInfo& repairInfo) {
    CmTableColumn** const slot = FindSpecialSlot(column.GetType());
    if (slot == nullptr || *slot != nullptr) return;
    column.Open(repairInfo);
    *slot = &column;
}

bool CmTable::IsBufferable(const CmTableColumn& column) const {
    return &column != mSpecial.commitSequence && &column != mSpecial.signature;
}

void CmTable::ValidateNoCursorsOpen() const {
    if (HasCursors()) NM_THROW(CmTableColumnError, "There are open cursors.", CmTableColumnError::MissingOrInUse);
}

// --- Opening and closing ---

CmTableColumn* CmTable::OpenTableColumn(const std::string& name) {
    SmRepairInfo repairInfo;
    return OpenTableColumn(name, repairInfo);
}

CmTableColumn* CmTable::OpenTableColumn(const std::string& name, SmRepairInfo& repairInfo) {
    const CmScopedCriticalSectionLock lock(mLock);
    CmTableColumn& column = GetColumn(name);
    try {
        OpenOrRepair(column, repairInfo);
        CmScopedColumn open(*this, &column);
        OpenIfSpecial(column, repairInfo);
        if (mBuffering && IsBufferable(column)) column.BeginBufferingRecords();
        return open.Release();
    } catch (const CmTableColumnError&) {
        throw;
    } catch (const CmError& error) {
        NM_THROW(CmTableColumnError, "Error opening '" + name + "'!", CmTableColumnError::Open, error);
    }
}

CmNameMap<CmTableColumn*> CmTable::OpenAllColumns(std::vector<CmScopedColumn>& opens) {
    CmNameMap<CmTableColumn*> columns;
    opens.reserve(mColumns.size());
    for (const auto& [name, column] : mColumns)
        columns.emplace(name, opens.emplace_back(*this, OpenTableColumn(name)).Get());
    return columns;
}

void CmTable::CloseTableColumn(CmTableColumn* column) {
    const CmScopedCriticalSectionLock lock(mLock);
    column->Close();
    mDeletedColumns.remove_if([](const SmDeletedColumn& each) { return !each.column->IsOpen(); });
}

// --- Creating and deleting ---

CmTableColumn* CmTable::CreateAndOpenTableColumn(const std::string& name) {
    const CmScopedCriticalSectionLock lock(mLock);
    if (mColumns.contains(name)) return OpenTableColumn(name);
    ValidateNoCursorsOpen();
    return AddTableColumn(name);
}

CmTableColumn* CmTable::AddTableColumn(const std::string& name) {
    try {
        ThrowIfNotActive();
        if (!mOpen) NM_THROW(CmError, "Table '" + GetName() + "' is not open.");
        AddColumnObject(*mBank->CreateNewColumnBank(name));
    } catch (const CmError& error) {
        NM_THROW(CmTableColumnError, "Error opening '" + name + "'!", CmTableColumnError::Open, error);
    }
    return OpenTableColumn(name);
}

CmTableColumn* CmTable::CreateTableColumnExclusively(const std::string& name) {
    const CmScopedCriticalSectionLock lock(mLock);
    if (mColumns.contains(name))
        NM_THROW(CmTableColumnError, "Table column '" + name + "' already exist!", CmTableColumnError::AlreadyExists);
    return CreateAndOpenTableColumn(name);
}

void CmTable::CreateTableColumns(const CmNameSet& names) {
    const CmScopedCriticalSectionLock lock(mLock);
    const CmScopedTableOpen open(*this);
    for (const std::string& name : names) CloseTableColumn(CreateAndOpenTableColumn(name));
}

void CmTable::CreateMissingTableColumns(const CmNameSet& names) {
    const CmScopedCriticalSectionLock lock(mLock);
    const CmScopedTableOpen open(*this);
    for (const std::string& name : names)
        if (!mColumns.contains(name)) CloseTableColumn(AddTableColumn(name));
}

void CmTable::DeleteTableColumn(const std::string& name, SmReplacement removal) {
    const CmScopedCriticalSectionLock lock(mLock);
    CmTableColumn& column = GetColumn(name);
    ValidateNoCursorsOpen();

    column.Deactivate();
    if (CmTableColumn** const slot = FindSpecialSlot(column.GetType()); slot != nullptr && *slot != nullptr)
        std::exchange(*slot, nullptr)->Close();
    // `name` may refer to the key in the map, so the node is kept until the function returns.
    const auto node = mColumns.extract(name);
    SmDeletedColumn& deleted = mDeletedColumns.emplace_back();
    deleted.column = std::move(node.mapped());
    try {
        mBank->RemoveColumnBank(name, &deleted.bank, removal);
    } catch (const CmError& error) {
        NM_THROW(CmTableColumnError, "Error deleting column '" + name + "' of table '" + GetName() + "'!",
                 CmTableColumnError::Delete, error);
    }
    if (!column.IsOpen()) mDeletedColumns.pop_back();
}

// --- Queries ---

bool CmTable::HasTableColumns(const CmNameSet& names) const {
    const CmScopedCriticalSectionLock lock(mLock);
    for (const std::string& name : names)
        if (!mColumns.contains(name)) return false;
    return true;
}

std::list<std::string> CmTable::GetColumnNames() const {
    std::list<std::string> names;
    const CmScopedCriticalSectionLock lock(mLock);
    for (const auto& [name, column] : mColumns) names.push_back(name);
    return names;
}

SmColumnKind CmTable::GetColumnType(const std::string& name) const {
    const CmScopedCriticalSectionLock lock(mLock);
    return GetColumn(name).GetType();
}

std::string CmTable::GetSignatureColumnName() const {
    const CmScopedCriticalSectionLock lock(mLock);
    for (const auto& [name, column] : mColumns)
        if (column.get() == mSpecial.signature) return name;
    return {};
}

}  // namespace NmDatabase
