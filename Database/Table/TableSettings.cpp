// The operations of CmTable that change several settings at once.
#include "Database/Table/Table.h"

using NmThread::CmScopedCriticalSectionLock;

namespace NmDatabase {

void CmTable::Initialize(const SmTableBankCacheInformation& information, password_selection_t selector,
                         const std::string& encryptedPassword, SmSigning signing, const SmTableEncryption& encryption) {
    const SmTableConfiguration& configuration = information.configuration;
    // The lock spans the setters, the save and the creation of the columns below, so another
    // thread that takes it sees the table before or after the whole initialization.
    const CmScopedCriticalSectionLock lock(mLock);
    mBank->SetDescription(configuration.description);
    mBank->SetGroup(configuration.group);
    mBank->SetMetaData(configuration.metaData);
    mBank->SetPrebufferMode(configuration.preBufferMode);
    mBank->SetBufferedTimeToKeep(configuration.bufferedTimeToKeep);
    // The bank holds the stored mode and keep time, the table those that it works with.
    // ApplyConfiguration starts from the table's values, so both must be set.
    SetPrebufferConfiguration(configuration.preBufferMode, configuration.bufferedTimeToKeep);
    SetEncryption(selector, encryptedPassword, encryption);
    mBank->SetSigningAlgorithm(signing == SmSigning::Enabled ? signing_algorithm_t::Sha2 : signing_algorithm_t::None);
    SaveConfiguration();

    const CmScopedTableOpen open(*this);
    // Creating a column also opens it, so it is closed at once.
    for (const SmColumnInformation& column : information.columns)
        CloseTableColumn(CreateAndOpenTableColumn(column.name));
}

// SetArchiveSource comes last because it also saves the configuration: one save then covers all
// the setters above it. Description and group stay as they are.
void CmTable::CopyConfigurationFrom(const CmTable& source, const std::string& archiveSource) {
    const SmTableConfiguration configuration = source.GetConfiguration();
    mBank->SetMetaData(configuration.metaData);
    mBank->SetPrebufferMode(configuration.preBufferMode);
    mBank->SetBufferedTimeToKeep(configuration.bufferedTimeToKeep);
    SetPrebufferConfiguration(source.GetPrebufferMode(), source.GetBufferKeepTime());
    SetEncryption(configuration.passwordSelection, configuration.encryptedPassword, source.GetEncryption());
    mBank->SetSigningAlgorithm(configuration.signingAlgorithm);
    SetArchiveSource(archiveSource);
}

bool CmTable::ApplyConfiguration(const SmTableConfigurationUpdate& update) {
    const CmScopedCriticalSectionLock lock(mLock);
    const bool changed = mBank->ApplyConfigurationUpdate(update);

    // These start as the values in force. An update that sets just the mode thus keeps the present
    // keep time.
    pre_buffer_mode_t mode = mPrebufferMode;
    CmTimeSpan keepTime = GetBufferKeepTime();
    update.preBufferMode.CopyTo(mode);
    update.bufferedTimeToKeep.CopyTo(keepTime);
    // The call stands on the left so that it runs even if the bank has already changed. The other
    // way round, || would skip it and the table would go on with its old buffer.
    return SetPrebufferConfiguration(mode, keepTime) || changed;
}

void CmTable::SetArchiveSource(const std::string& name) {
    mBank->SetArchiveSource(name);
    SaveConfiguration();
}

SmTableEncryption CmTable::GetEncryption() const {
    return {mBank->GetEncryptionAlgorithm(), mBank->GetSizeToEncrypt(), mBank->GetPassword()};
}

bool CmTable::EncryptionDiffers(const SmTableEncryption& encryption) const {
    return encryption.password != mBank->GetPassword() || encryption.algorithm != mBank->GetEncryptionAlgorithm() ||
           encryption.sizeToEncrypt != mBank->GetSizeToEncrypt();
}

}  // namespace NmDatabase
