// Feeds stored records and signature bytes to the reader behind GetData, and what it delivers to both signature chains.
//
// The input is a list of entries. Each has a byte for its kind, a 16-bit little-endian length, and that many bytes.
#include <Ostrakit/PropertyKeys.h>
#include <Ostrakit/ToolkitError.h>

#include <algorithm>

#include "Toolkits/Storage/Signing/SignatureChain.h"
#include "Toolkits/Storage/Source/RecordReader.h"

using namespace NmDatabase;
using namespace NmToolkit;

namespace {

enum SmEntry { Signature, StoredRecord, PlainPayload, Transcoded, EntryKinds };

// Always stands on the records that the fuzzer has put there.
class CmOneRecordCursor final : public NmInterface::ImTableReadCursor {
public:
    static constexpr CmColumnId Media = 0, Other = 1;

    CmTimeStamp GetCurrentTimeStamp() const override { return media.GetBeginTime(); }
    CmColumnId GetColumnId(const std::string& name) const override { return name == MediaColumnName ? Media : Other; }
    bool MoveFirst(CmColumnId) override { return false; }
    bool MoveLast(CmColumnId) override { return false; }
    bool MovePrevious(CmColumnId) override { return false; }
    bool MoveNext(CmColumnId) override { return false; }
    bool MoveTo(CmColumnId, CmTimeStamp, SmMoveMode) override { return false; }
    CmTimeSlice GetTimeSlice(CmColumnId) override { return media.GetTimeSlice(); }
    std::uint32_t GetNumberOfSubRecords(CmColumnId) override { return 0; }
    void GetRecords(std::span<const CmColumnId> columns, std::span<SmRecordRequest> requests) override {
        for (std::size_t i = 0; i < columns.size(); ++i)
            requests[i].record = std::make_unique<CmRecord>(columns[i] == Media ? media : signature);
    }
    SmColumnKind GetColumnType(CmColumnId) const override { return SmColumnKind::Ordinary; }
    void GetColumnNamesOfType(SmColumnKind, std::list<std::string>&) const override {}

    CmRecord media, signature;
};

CmRecord MakePlainRecord(std::span<const std::uint8_t> bytes) {
    return CmRecord(SmRecordData{{}, {}, 0, bytes.size(), bytes.data()});
}

void Verify(const CmOneRecordCursor& cursor, std::optional<CmSignatureChain>& chain) {
    try {
        CmHashedRecord record(cursor.media);
        if (chain && chain->Verify(record, cursor.signature.GetPayload()))
            if (const CmSignature* const signature = chain->TakeSignature()) signature->SerializeToRecord();
    } catch (const std::exception&) {
        chain.reset();
    }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    auto owned = std::make_unique<CmOneRecordCursor>();
    CmOneRecordCursor& cursor = *owned;
    CmRecordReader reader(std::move(owned), {},
                          {PropertyKeys::HasMotion, PropertyKeys::SequenceNumber, PropertyKeys::ExportedSignatures});
    std::optional<CmSignatureChain> chains[2];
    chains[0].emplace(CmSignatureChain::SmKind::Recorded);
    chains[1].emplace(CmSignatureChain::SmKind::Exported);

    for (std::span<const std::uint8_t> rest(data, size); rest.size() >= 3;) {
        const int kind = rest[0] % EntryKinds;
        const auto bytes = rest.subspan(3, std::min<std::size_t>(rest[1] | rest[2] << 8, rest.size() - 3));
        rest = rest.subspan(3 + bytes.size());
        if (kind == Signature) cursor.signature = MakePlainRecord(bytes);
        for (auto& chain : chains)
            if (chain && kind == Transcoded) chain->PassGap();
        if (kind != StoredRecord && kind != PlainPayload) continue;
        try {
            if (kind == PlainPayload)
                cursor.media = MakePlainRecord(bytes);
            else
                cursor.media.ReadSerialized(bytes.size(), [&](std::span<std::uint8_t> buffer) {
                    std::copy(bytes.begin(), bytes.end(), buffer.begin());
                });
            for (auto& chain : chains) Verify(cursor, chain);
            reader.Read();
        } catch (const NmError::CmError&) {  // GetData reports these as stream errors. Anything else is a finding.
        }
    }
    return 0;
}
