/*
 * Estimates the size of an export by reading the first 10 seconds of every 30 and scaling the
 * result up to the whole span. The meter adds up records and signatures for one window at a time,
 * and its table of signature sizes lasts across windows and runs.
 */
#include "Toolkits/Storage/Export/SizeEstimate.h"

#include <Ostrakit/PropertyKeys.h>

#include <algorithm>
#include <map>

#include "Toolkits/Storage/Signing/SignatureGenerator.h"

using namespace NmDatabase;

namespace NmToolkit {
namespace {

constexpr std::int64_t SampleMilliseconds = 10'000, StepMilliseconds = 30'000;

// Measures what items would take in the table. Encryption keeps their length.
class CmItemMeter {
public:
    explicit CmItemMeter(const SmSigningSettings& signing) : mSigning(signing) {}

    std::uint64_t MeasureUntil(CmExportReader& reader, std::int64_t lastTime) {
        std::uint64_t size = 0;
        std::vector<std::uint8_t> previousSignature;
        while (const std::optional<SmExportItem> item = reader.Read(lastTime)) {
            item->CopyTo(mRecord);
            size += mRecord.GetDataSize();
            // Exported signatures are counted at the size of new ones even if old ones will be
            // copied, since the old ones are not requested from the reader.
            if (mSigning.exported != SmSignatureMode::None) size += GetGeneratedSignatureSize(mRecord);
            const auto* const signature = item->GetBytes(PropertyKeys::RecordedSignatures);
            // Consecutive items can carry the same signature, so its size is added only when it
            // changes.
            if (mSigning.recorded == SmSignatureMode::None || !signature || *signature == previousSignature) continue;
            size += signature->size();
            previousSignature = *signature;
        }
        return size;
    }

private:
    // The size depends only on the number of hashes.
    std::uint64_t GetGeneratedSignatureSize(const CmRecord& record) {
        // A new entry starts at 0, which stands for not measured yet. The callback fills it
        // through this reference, once a throwaway generator has signed a single record.
        std::uint64_t& size = mSignatureSizes[record.GetNumberOfSubRecords()];
        if (size != 0) return size;
        CmSignatureGenerator generator(mSigning.certificate, [&](const CmSignature& signature) {
            size = signature.SerializeToRecord()->GetDataSize();
        });
        CmHashedRecord hashed(record);
        generator.Add(hashed);
        generator.Finish();
        return size;
    }

    const SmSigningSettings& mSigning;
    CmRecord mRecord;
    std::map<std::uint16_t, std::uint64_t> mSignatureSizes;
};

}  // namespace

std::uint64_t EstimateExportSize(CmExportReader& reader, const SmStorageExportSettings& settings,
                                 const SmRunControl& control) {
    std::set<std::string> properties{PropertyKeys::PrivacyMask};
    if (settings.signing.recorded != SmSignatureMode::None) properties.insert(PropertyKeys::RecordedSignatures);
    const std::int64_t begin = settings.span.GetBegin().GetAsMilliseconds();
    const std::int64_t end = settings.span.GetEnd().GetAsMilliseconds(), duration = end - begin;
    // An empty span ends here, which also keeps the divisor below above zero.
    if (!reader.Connect(properties) || duration <= 0) return 0;

    // Rounds up: 65'000 ms give 3 windows, which begin at 0, 30'000 and 60'000.
    const std::int64_t windows = (duration + StepMilliseconds - 1) / StepMilliseconds;
    CmItemMeter meter(settings.signing);
    std::uint64_t total = 0;
    do {
        // Windows without records are passed over. There may be years of them.
        for (std::int64_t i = 0; i < windows;
             i = std::max(i + 1, (reader.GetLatestTime() - begin) / StepMilliseconds)) {
            const std::int64_t windowBegin = begin + i * StepMilliseconds, windowEnd = windowBegin + SampleMilliseconds;
            if (!reader.MoveTo(windowBegin, windowEnd)) break;
            // The span includes its end, but a window does not.
            total += meter.MeasureUntil(reader, end <= windowEnd ? end : windowEnd - 1);
            control.setProgress((i + 1) * 100 / windows);
        }
    } while (reader.ConnectToNextRun());

    // The end of the span can cut the last window short. Of 65'000 ms it leaves 5'000, so 25'000
    // are sampled and the total is multiplied by 2.6.
    const std::int64_t lastWindow = std::min(SampleMilliseconds, duration - (windows - 1) * StepMilliseconds);
    const std::int64_t sampled = (windows - 1) * SampleMilliseconds + lastWindow;
    // All runs go through the same span, so the total adds them up while the sampled time counts
    // once. The product is formed in floating point because 10^12 bytes times the 3 * 10^10 ms of
    // a year would overflow 64 bits.
    return static_cast<std::uint64_t>(static_cast<double>(total) * static_cast<double>(duration) /
                                      static_cast<double>(sampled));
}

}  // namespace NmToolkit
