/*
 * Turns the bytes of an HTTP answer into media responses: first the main header, then the optional
 * headers that its flags announce, then the payload. Two nested byte budgets, one for the header
 * area and one for the native block inside it, are charged before a header is read, so that it
 * cannot run into what follows. A mask found on the way is not stored as a header but updates the
 * parser's own mask, which is attached once the payload is in. The reads follow the order on the
 * wire, so a new header must be added at its exact place in the sequence.
 */
#include "Toolkits/MobileServerProtocol/MediaResponseParser.h"

#include <stdexcept>

#include "Toolkits/Framework/Configuration/ConfigurationHelpers.h"
#include "Toolkits/MobileServerProtocol/Errors.h"
#include "Toolkits/MobileServerProtocol/ProtocolFormat.h"

namespace NmMobileServerCommunication {
namespace {

using NmError::CmError;
using NmToolkit::CmSharedByteBuffer;
using Serializer = CmMediaResponseSerializer;

constexpr char BadHeaderLength[] = "Read incorrect amount of main header. Panicking!";
constexpr char BadNativeLength[] = "Read incorrect amount of native header. Panicking!";
// A mask with this identifier never counts as unchanged.
constexpr std::uint64_t AnonymousMaskId = ~std::uint64_t{0};

template <class Header>
Header ReadHeader(CmHTTPAnswer& answer) {
    std::uint8_t bytes[Header::Size];
    answer.Read(bytes, sizeof bytes);
    return Serializer::Deserialize<Header>(bytes);
}

// The buffer is not initialized, so its memory is touched only as bytes arrive. Returns null for length 0.
CmSharedByteBuffer ReadBuffer(CmHTTPAnswer& answer, std::size_t length) {
    // Comes before the allocation, so that a declared length is put to the answer before memory is
    // reserved for it.
    answer.Require(length);
    auto buffer = NmToolkit::CmMediaDataByteBufferFactory::CreateMediaDataByteBuffer(length);
    if (buffer) answer.Read(buffer->GetData(), length);
    return buffer;
}

// The span borrows the buffer's memory and must not outlive it. A null buffer, which stands for
// length 0, gives an empty span.
std::span<const std::uint8_t> BytesOf(const CmSharedByteBuffer& buffer) {
    if (!buffer) return {};
    return {buffer->GetData(), buffer->GetSize()};
}

}  // namespace

// A part of the body with a declared length: the header area, or the native block inside it.
class CmStatefulMediaResponseParser::CmArea {
public:
    // The first `used` bytes of the area have already been read.
    CmArea(CmHTTPAnswer& answer, std::uint64_t length, std::uint64_t used, const char* overrun)
        : mAnswer(answer), mLeft(length), mOverrun(overrun) {
        // Fails if the area is declared shorter than what was already read of it, such as a header
        // length of 35 after the 36 bytes of the main header.
        Take(used);
    }

    template <class Header>
    Header Read() {
        Take(Header::Size);
        return ReadHeader<Header>(mAnswer);
    }
    CmSharedByteBuffer ReadBytes(std::uint32_t length) {
        Take(length);
        return ReadBuffer(mAnswer, length);
    }
    // The caller has already charged the `used` bytes to this area, so just the rest of the inner
    // area is taken here. With 12 bytes left, a native header of 8 leaves 4; a block of length 13
    // then needs 5 more and fails with the message of this area. Both areas read from the same
    // answer, so the inner one must be used up or skipped before this one reads on.
    CmArea Enter(std::uint64_t length, std::uint64_t used, const char* overrun) {
        CmArea inner(mAnswer, length, used, overrun);
        Take(inner.mLeft);
        return inner;
    }
    // Skips headers that we do not know.
    void SkipRest() { mAnswer.Skip(std::exchange(mLeft, 0)); }

private:
    // Compares before it subtracts, because mLeft is unsigned and would otherwise wrap to a huge
    // budget.
    void Take(std::uint64_t count) {
        if (count > mLeft) NM_THROW(CmError, mOverrun);
        mLeft -= count;
    }

    CmHTTPAnswer& mAnswer;
    std::uint64_t mLeft;
    const char* mOverrun;
};

std::unique_ptr<CmMediaResponse> CmStatefulMediaResponseParser::ParseMediaResponse(CmHTTPAnswer& answer) {
    try {
        auto response = std::make_unique<CmMediaResponse>();
        ParseHeaders(answer, *response);
        // ParseHeaders has set the main header, so the pointer is not null here.
        response->SetMediaData(ReadBuffer(answer, response->GetMainHeader()->DataLength));
        // Attached after the headers are parsed, so a mask that arrives with this response already
        // applies to it.
        response->SetPrivacyMask(mMask);
        return response;
    } catch (const CmError& cause) {
        NM_THROW(CmMobileServerChannelError, "Unable to receive media data response!",
                 CmMobileServerChannelError::Receive, cause);
    }
}

std::unique_ptr<CmMediaResponse> CmStatefulMediaResponseParser::ParsePulledBody(CmHTTPAnswer& answer) {
    if (answer.GetAvailable() == 0) NM_THROW(CmError, "Empty media data body in pull response. Panicking!");
    auto first = ParseMediaResponse(answer);
    if (answer.GetAvailable() == 0) return first;
    auto composite = std::make_unique<CmCompositeMediaResponse>();
    composite->AddResponse(std::move(first));
    while (answer.GetAvailable() != 0) {
        // Checked before the next response is parsed: 65535 responses are accepted, and bytes left
        // after them are an error.
        if (composite->GetResponses().size() == MostPulledResponses)
            NM_THROW(CmError, "Too many media responses in pull response!");
        composite->AddResponse(ParseMediaResponse(answer));
    }
    return composite;
}

void CmStatefulMediaResponseParser::ParseHeaders(CmHTTPAnswer& answer, CmMediaResponse& response) {
    // The reference points into the response. It stays valid while other headers are set, because
    // each type has a slot of its own.
    const SmMainHeader& main = response.SetHeader(ReadHeader<SmMainHeader>(answer));
    std::uint64_t length = main.HeaderLength, used = SmMainHeader::Size;
    if (length == 0) {
        length = response.SetHeader(ReadHeader<SmMainHeaderEx>(answer)).HeaderLength;
        used += SmMainHeaderEx::Size;
    }
    if (length > LargestHeaderArea) NM_THROW(CmError, BadHeaderLength);
    if (main.DataLength > LargestPayload) NM_THROW(CmError, "Read incorrect amount of media data. Panicking!");
    // Must be built before the subtraction below: the constructor refuses a length smaller than
    // `used`, with which `length - used` would wrap. For a header length of 68, 36 bytes used and
    // 256 bytes of data, 32 + 256 = 288 bytes are still required.
    CmArea headers(answer, length, used, BadHeaderLength);
    answer.Require(length - used + main.DataLength);

    if (main.Flags & SmMainHeader::HasSizes) response.SetHeader(headers.Read<SmSizesHeader>());
    if (main.Flags & SmMainHeader::HasLiveEvents) response.SetHeader(headers.Read<SmLiveEventsHeader>());
    if (main.Flags & SmMainHeader::HasPlayback) response.SetHeader(headers.Read<SmPlaybackHeader>());
    if (main.Flags & SmMainHeader::HasNativeBlock) ParseNativeBlock(headers, response);
    // Leaves the answer at the first byte of the payload.
    headers.SkipRest();
}

void CmStatefulMediaResponseParser::ParseNativeBlock(CmArea& headers, CmMediaResponse& response) {
    const SmNativeMainHeader& native = response.SetHeader(headers.Read<SmNativeMainHeader>());
    CmArea block = headers.Enter(native.Length, SmNativeMainHeader::Size, BadNativeLength);
    if (native.Flags & SmNativeMainHeader::HasSyncPointTimes) response.SetHeader(block.Read<SmNativeSyncPointTimes>());
    if (native.Flags & SmNativeMainHeader::HasPlayback) response.SetHeader(block.Read<SmNativePlayback>());
    if (native.Flags & SmNativeMainHeader::HasPrivacyMask) {
        auto mask = block.Read<SmNativePrivacyMask>();
        // The buffer is a temporary that dies at the end of this statement, so the text has to be
        // taken over within the call.
        Serializer::DeserializeNativeActualPrivacyMask(BytesOf(block.ReadBytes(mask.Length)), mask);
        ApplyMask(std::move(mask));
    }
    if (native.Flags & SmNativeMainHeader::HasSignature) {
        auto signature = block.Read<SmNativeSignature>();
        Serializer::DeserializeNativeActualSignature(BytesOf(block.ReadBytes(signature.Length)), signature);
        response.SetHeader(std::move(signature));
    }
    block.SkipRest();
}

void CmStatefulMediaResponseParser::ApplyMask(SmNativePrivacyMask mask) {
    if (mask.Flags & SmNativePrivacyMask::Removed) return mMask.reset();
    // The fallback that hides everything is stored with an empty text. It does not count as
    // readable, so the next valid mask replaces it even without the Changed flag.
    const bool hasReadableMask = mMask && !mMask->Mask.empty();
    if (hasReadableMask && (!(mask.Flags & SmNativePrivacyMask::Changed) || mask.Mask == mMask->Mask)) return;
    // Parses before it moves from `mask`. If the text is invalid, `mask` and mMask are both
    // untouched, and the handler below can still use them. A new object is made because earlier
    // responses may share the old one.
    const auto install = [&](const std::string& text) {
        NmToolkit::CmPrivacyMaskProperty property(AnonymousMaskId, NmToolkit::PrivacyMaskFromString(text));
        mMask = std::make_shared<SmMaskInForce>(SmMaskInForce{std::move(mask), std::move(property)});
    };
    try {
        install(mask.Mask);
    } catch (const std::invalid_argument&) {
        // Without a mask, the pictures would get out unmasked. An earlier one stays, and otherwise everything is
        // hidden.
        if (hasReadableMask && !mMask->Property.IsEmpty(/*removableLifted=*/false)) return;
        // The empty text marks this mask as the fallback, while its property is parsed from the
        // text given below.
        mask.Mask.clear();
        mask.Length = 0;
        install("1x1;1");
    }
}

}  // namespace NmMobileServerCommunication
