// The first byte selects a request structure or a response, and the rest is the packet. Reading must not depend on how
// the bytes are cut, and what was read must survive being written and read again.
#include <cstdlib>
#include <optional>

#include "Database/Packets/Requests.h"
#include "Database/Packets/Responses.h"
#include "Database/Packets/StreamsForTests.h"

using namespace NmDatabase;

namespace {

template <class Request>
void CopyRequest(CmStringInput& input, CmStringOutput& output) {
    CmPacketReader reader(input, SmPacketKind::Request);
    const SmRequestId id{reader.ReadHeader()};
    Request request;
    ReadBody(reader, request);
    WriteRequest(id, request, output);
}

void CopyResponse(CmStringInput& input, CmStringOutput& output) { WriteResponse(ReadResponse(input), output); }

// Between them, these use every kind of field.
constexpr void (*Copiers[])(CmStringInput&, CmStringOutput&) = {
    CopyResponse,
    CopyRequest<SmAddRecordsRequest>,
    CopyRequest<SmSetStickersRequest>,
    CopyRequest<SmGetRecordsRequest>,
    CopyRequest<SmTableDumpInfoRequest>,
    CopyRequest<SmAddBankRequest>,
    CopyRequest<SmSetMetaDataOfTableRequest>,
    CopyRequest<SmColumnTimeRangesInTimeRangeRequest>,
};

std::optional<std::string> Copy(std::uint8_t selector, std::string_view bytes, std::size_t pieceSize = SIZE_MAX) {
    CmStringInput input(bytes, pieceSize);
    CmStringOutput output;
    try {
        Copiers[selector % std::size(Copiers)](input, output);
    } catch (const CmRequestError&) {
        return std::nullopt;
    } catch (const CmResponseError&) {
        return std::nullopt;
    }
    return output.bytes;
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    if (size == 0) return 0;
    const std::string_view bytes(reinterpret_cast<const char*>(data) + 1, size - 1);
    const std::optional<std::string> copy = Copy(data[0], bytes);
    if (copy != Copy(data[0], bytes, 1)) std::abort();
    if (!copy) return 0;
    // The first copy may still announce room for sub-records that were out of order.
    const std::optional<std::string> second = Copy(data[0], *copy);
    if (!second || second != Copy(data[0], *second)) std::abort();
    return 0;
}
