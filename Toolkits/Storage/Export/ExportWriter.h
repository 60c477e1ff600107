// Writes the items of one export into a new table, with their sequences, motion and signatures.
//
// A record is stored before it is verified, so a failed export ends with the record that did not verify.
//
// Not thread-safe. Failures: ImAuthorizationError, ImSigningError, NmError::CmError from the database, and those of
// CmSignatureChain.
#pragma once

#include <memory>
#include <optional>

#include "Toolkits/Framework/Properties/PropertySets.h"
#include "Toolkits/Storage/Export/ExportDatabase.h"
#include "Toolkits/Storage/Export/ExportReader.h"
#include "Toolkits/Storage/Signing/SignatureChain.h"
#include "Toolkits/Storage/Signing/SignatureGenerator.h"

namespace NmToolkit {

class CmExportWriter {
public:
    // Creates the table. The settings are borrowed.
    explicit CmExportWriter(const SmStorageExportSettings& settings);

    // The properties that Write needs from the source.
    static std::set<std::string> GetRequiredProperties(const SmSigningSettings& signing);

    void Write(const SmExportItem& item);
    // Verifies an exported item outside the span, in its order among the others.
    void VerifyOnly(const SmExportItem& item);
    // The times of the next items may repeat earlier ones. The span can leave out what was signed between them.
    void BeginRun();
    void Close(SmTableFate fate);
    // Returns what the host should know about the signatures.
    std::unique_ptr<CmExportPropertySet> GetResultProperties() const;

private:
    void VerifyAndSign(const SmExportItem& item);
    // Returns false if the chain does not vouch for the item. Of a masked one, only the signature is left to be seen.
    bool Verify(std::optional<CmSignatureChain>& chain, const SmExportItem& item, const char* property,
                CmHashedRecord& record);

    const std::uint64_t mRecordFlags;
    NmDatabase::CmRecord mRecord;  // The current item.
    bool mHasRecords = false, mBeginsRun = false;
    bool mHasGap = false;  // An item was only verified since the last one was written.
    CmExportDatabase mDatabase;
    CmSequenceTracker mSequences{mDatabase};
    std::optional<CmSignatureChain> mRecordedChain, mExportedChain;
    std::optional<CmSignatureGenerator> mGenerator;
    bool mSignaturesRemoved = false, mSignaturesMissing = false;
};

}  // namespace NmToolkit
