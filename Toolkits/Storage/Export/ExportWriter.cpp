/*
 * Copies export items into a new table while checking the signatures they carry. Write stores an
 * item, hands it to the sequence tracker and then runs it through the chains of recorded and
 * exported signatures. Old signatures that are kept and newly generated ones go to the same
 * database. BeginRun marks a break that reaches the table only with the next Write. Close has to
 * follow the last Write, because with Keep it still writes what is open.
 */
#include "Toolkits/Storage/Export/ExportWriter.h"

#include <Ostrakit/PropertyKeys.h>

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
    if (signing.recorded == SmSignatureMode::Include) mRecordedChain.emplace(CmSignatureChain::SmKind::Recorded);
    if (signing.exported != SmSignatureMode::None) mExportedChain.emplace(CmSignatureChain::SmKind::Exported);
    // The callback holds this, so the writer must stay at its address while the generator lives.
    if (signing.exported == SmSignatureMode::Generate)
        mGenerator.emplace(signing.certificate,
                           [this](const CmSignature& signature) { mDatabase.AddExportedSignature(signature); });
}

std::set<std::string> CmExportWriter::GetRequiredProperties(const SmSigningSettings& signing) {
    std::set<std::string> names{SequenceNumber, HasMotion, PrivacyMask, ExportDisallowed, Transcoded};
    if (signing.recorded != SmSignatureMode::None) names.insert(RecordedSignatures);
    // Generate needs the old exported signatures too, since Verify checks them before new ones
    // take their place.
    if (signing.exported != SmSignatureMode::None) names.insert(ExportedSignatures);
    return names;
}

void CmExportWriter::Write(const SmExportItem& item) {
    RequireExportAllowed(*item.data);
    // The next part waits for an item to be written, so a run without any starts no part. The open
    // sequence and pending signatures go out first, while their own part is still current.
    if (std::exchange(mBeginsRun, false)) {
        mSequences.EndSequence();
        if (mGenerator) mGenerator->WritePending();
        mDatabase.BeginNextPart();
    }
    // Nobody could verify a copy of a chain with gaps.
    if (std::exchange(mHasGap, false) && mHasRecords)
        throw CmSigningError<ImSigningError::VerificationFailed>(
            "The span leaves out signed records between its recordings, so it needs new signatures.");
    // Set only after the gap check, so items that were only verified before the first written
    // record are no gap. Write, VerifyOnly, Write does throw.
    mHasRecords = true;
    item.CopyTo(mRecord);
    mRecord.SetFlags(mRecordFlags);
    mDatabase.AddMediaRecord(mRecord, item.recordingPlace);
    mSequences.Track(*item.data);
    VerifyAndSign(item);
}

void CmExportWriter::VerifyOnly(const SmExportItem& item) {
    mHasGap = true;
    item.CopyTo(mRecord);
    CmHashedRecord hashed(mRecord);
    // Verify stands on the left so that it runs even when the flag is already set. The chain has
    // to see the item either way.
    mSignaturesMissing = !Verify(mExportedChain, item, ExportedSignatures, hashed) || mSignaturesMissing;
}

void CmExportWriter::VerifyAndSign(const SmExportItem& item) {
    CmHashedRecord hashed(mRecord);
    const bool isRecorded = Verify(mRecordedChain, item, RecordedSignatures, hashed);
    const bool isExported = Verify(mExportedChain, item, ExportedSignatures, hashed);
    if (isRecorded && !item.isTranscoded)
        mDatabase.AddRecordedSignature(mRecordedChain->TakeSignature(), mRecord.GetTimeSlice());
    if (mGenerator) {
        // The new signature vouches for the picture, so one of the old ones has to do it too.
        const bool isHidden = item.isTranscoded && !mRecordedChain;
        mSignaturesMissing = mSignaturesMissing || !(isRecorded || isExported || isHidden);
        return mGenerator->Add(hashed);
    }
    // Without new signatures each open chain has to vouch by itself. An item with only a valid
    // recorded signature counts as missing here if an exported chain is open, but not in the
    // branch above.
    mSignaturesMissing = mSignaturesMissing || (mRecordedChain && !isRecorded) || (mExportedChain && !isExported);
    if (isExported && !item.isTranscoded)
        if (const CmSignature* const signature = mExportedChain->TakeSignature())
            mDatabase.AddExportedSignature(*signature);
}

bool CmExportWriter::Verify(std::optional<CmSignatureChain>& chain, const SmExportItem& item, const char* property,
                            CmHashedRecord& record) {
    if (!chain) return false;
    const std::vector<std::uint8_t>* const signature = item.GetBytes(property);
    // The cut comes before the item is checked, so that the check already allows for the loss.
    if (item.followsLoss) chain->PassCut();
    if (item.isTranscoded) {
        chain->PassGap();
        mSignaturesRemoved = mSignaturesRemoved || signature != nullptr;
        return signature != nullptr;
    }
    if (signature != nullptr) return chain->Verify(record, *signature);
    chain->PassUnsigned(record.GetBeginTime());
    return false;
}

void CmExportWriter::BeginRun() {
    mBeginsRun = mHasRecords;
    if (mRecordedChain) mRecordedChain->PassCut();
    // Without a generator the old exported signatures are copied, so their chain gets no allowance
    // for a break between runs.
    if (mExportedChain && mGenerator) mExportedChain->PassCut();
}

void CmExportWriter::Close(SmTableFate fate) {
    // Any other fate drops the open sequence and pending signatures. With Keep both need the
    // database, so it closes last.
    if (fate == SmTableFate::Keep) {
        mSequences.EndSequence();
        if (mGenerator) mGenerator->Finish();
    }
    mDatabase.Close(fate);
}

std::unique_ptr<CmExportPropertySet> CmExportWriter::GetResultProperties() const {
    auto properties = std::make_unique<CmExportPropertySet>();
    // A property that does not apply is left out, not added as false.
    const auto tell = [&](const char* name, bool applies) {
        if (applies) properties->AddProperty(name, new CmBooleanProperty(true));
    };
    const auto isTrueOfAny = [&](bool (CmSignatureChain::*test)() const) {
        return (mRecordedChain && ((*mRecordedChain).*test)()) || (mExportedChain && ((*mExportedChain).*test)());
    };
    tell(SignaturesRemoved, mSignaturesRemoved);
    tell(SignaturesFromPrebuffer, mRecordedChain && mRecordedChain->IsAbandoned());
    tell(SignaturesMissing, mSignaturesMissing || isTrueOfAny(&CmSignatureChain::MissesRecords));
    tell(SignatureKeyChanged, isTrueOfAny(&CmSignatureChain::HasKeyChanged));
    return properties;
}

}  // namespace NmToolkit
