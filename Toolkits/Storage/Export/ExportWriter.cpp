#include "Toolkits/Storage/Export/ExportWriter.h"

#include <Ostrakit/PropertyKeys.h>

#include <algorithm>
#include <iterator>
#include <utility>

#include "Toolkits/Framework/Errors/ToolkitErrors.h"
#include "Toolkits/Framework/Properties/Properties.h"
#include "Toolkits/Storage/Server/RecordFlags.h"

using namespace NmDatabase;

namespace NmToolkit {

using namespace PropertyKeys;

CmExportWriter::CmExportWriter(const SmStorageExportSettings& settings)
    : mRecordFlags(settings.reexportEnabled ? std::uint64_t{SmMediaRecordFlags::Exported}
                                            : SmMediaRecordFlags::Exported | SmMediaRecordFlags::ExportDisallowed),
      mDatabase(settings) {
    const SmSigningSettings& signing = settings.signing;
    if (signing.recorded == SmSignatureMode::Include)
        mRecordedChain.emplace(CmSignatureChain::SmKind::Recorded, WriteTo(SignatureColumnName));
    if (signing.exported == SmSignatureMode::Include)
        mExportedChain.emplace(CmSignatureChain::SmKind::Exported, WriteTo(ExportedSignatureColumnName));
    if (signing.exported == SmSignatureMode::Generate) {
        mExportedChain.emplace(CmSignatureChain::SmKind::Exported, nullptr);
        mGenerator.emplace(signing.certificate, WriteTo(ExportedSignatureColumnName));
    }
}

CmSignatureWriter CmExportWriter::WriteTo(const char* column) {
    return [this, column](const CmSignature& signature) {
        mDatabase.AddSignature(column, signature, mRecord.GetBeginTime());
    };
}

std::set<std::string> CmExportWriter::GetRequiredProperties(const SmSigningSettings& signing) {
    std::set<std::string> names{SequenceNumber, HasMotion, PrivacyMask, ExportDisallowed, Transcoded};
    if (signing.recorded != SmSignatureMode::None) names.insert(RecordedSignatures);
    if (signing.exported != SmSignatureMode::None) names.insert(ExportedSignatures);
    return names;
}

void CmExportWriter::Write(const SmExportItem& item) {
    RequireExportAllowed(*item.data);
    if (std::exchange(mBeginsRun, false)) {
        mSequences.EndSequence();
        if (mGenerator) mGenerator->WritePending();
        mDatabase.BeginNextPart();
    }
    mHasRecords = true;
    item.CopyTo(mRecord);
    mRecord.SetFlags(mRecordFlags);
    mDatabase.AddMediaRecord(mRecord);
    mSequences.Track(*item.data);

    CmHashedRecord hashed(mRecord);
    if (mRecordedChain) Verify(*mRecordedChain, item, RecordedSignatures, hashed);
    if (mExportedChain) Verify(*mExportedChain, item, ExportedSignatures, hashed);
    if (mGenerator) mGenerator->Add(hashed);
}

void CmExportWriter::Verify(CmSignatureChain& chain, const SmExportItem& item, const char* property,
                            CmHashedRecord& record) {
    const std::vector<std::uint8_t>* const signature = item.GetBytes(property);
    if (item.isTranscoded) {
        chain.PassGap();
        mSignaturesRemoved = mSignaturesRemoved || signature != nullptr;
    } else if (signature != nullptr) {
        chain.Verify(record, *signature);
    } else {
        chain.PassUnsigned(record.GetBeginTime());
    }
}

void CmExportWriter::BeginRun() {
    mBeginsRun = mHasRecords;
    if (mRecordedChain) mRecordedChain->PassCut();
    // Nobody could verify a copy of a chain with gaps.
    if (mExportedChain && mGenerator) mExportedChain->PassCut();
}

void CmExportWriter::Close(SmTableFate fate) {
    if (fate == SmTableFate::Keep) {
        mSequences.EndSequence();
        if (mGenerator) mGenerator->Finish();
    }
    mDatabase.Close(fate);
}

std::unique_ptr<CmExportPropertySet> CmExportWriter::GetResultProperties() const {
    auto properties = std::make_unique<CmExportPropertySet>();
    const auto tell = [&](const char* name, bool applies) {
        if (applies) properties->AddProperty(name, new CmBooleanProperty(true));
    };
    // Signatures that are only generated are not expected in the source.
    const CmSignatureChain* const included[] = {mRecordedChain ? &*mRecordedChain : nullptr,
                                                mExportedChain && !mGenerator ? &*mExportedChain : nullptr};
    const auto isTrueOfAny = [&](bool (CmSignatureChain::*test)() const) {
        return std::any_of(std::begin(included), std::end(included),
                           [&](const CmSignatureChain* chain) { return chain != nullptr && (chain->*test)(); });
    };
    tell(SignaturesRemoved, mSignaturesRemoved);
    tell(SignaturesFromPrebuffer, mRecordedChain && mRecordedChain->IsAbandoned());
    tell(SignaturesMissing, isTrueOfAny(&CmSignatureChain::HasUnverifiedRecords));
    tell(SignatureKeyChanged, isTrueOfAny(&CmSignatureChain::HasKeyChanged));
    return properties;
}

}  // namespace NmToolkit
