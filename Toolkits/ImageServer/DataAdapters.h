// Carriers that let responses travel through a CmLiveDataQueue, which holds data objects.
//
// They implement only what the queue needs to recognize key frames. Every other method throws ImNotSupportedError.
// Not thread-safe.
#pragma once

#include <Ostrakit/Data.h>

#include <memory>

#include "Toolkits/Framework/Errors/ToolkitErrors.h"
#include "Toolkits/ImageServerProtocol/Responses.h"

namespace NmToolkit {

template <class Interface, class Response>
class CmResponseAdapter : public Interface {
public:
    explicit CmResponseAdapter(std::unique_ptr<Response> response) : mResponse(std::move(response)) {}

    // Only the destructor may be called afterwards.
    std::unique_ptr<Response> ReleaseResponse() { return std::move(mResponse); }

    std::int64_t GetBeginTimeStamp() const override { NotImplemented("GetBeginTimeStamp"); }
    std::int64_t GetEndTimeStamp() const override { NotImplemented("GetEndTimeStamp"); }
    std::uint64_t GetDataSize() const override { NotImplemented("GetDataSize"); }
    const std::uint8_t* GetDataPointer() const override { NotImplemented("GetDataPointer"); }
    const ImProperty* GetProperty(const std::string&) const override { NotImplemented("GetProperty"); }
    ImData* Clone() const override { NotImplemented("Clone"); }

protected:
    [[noreturn]] static void NotImplemented(const char* method) {
        throw CmNotSupportedError<ImNotSupportedError::Method>(method);
    }

    std::unique_ptr<Response> mResponse;
};

// Its bytes are those of the response's first packet.
class CmMediaDataAdapter final : public CmResponseAdapter<ImMediaData, NmImageServer::CmMediaResponse> {
public:
    using CmResponseAdapter::CmResponseAdapter;

    std::uint64_t GetDataSize() const override { return IsEmpty() ? 0 : mResponse->packets.front()->GetSize(); }
    const std::uint8_t* GetDataPointer() const override {
        return IsEmpty() ? nullptr : mResponse->packets.front()->GetData();
    }
    std::uint64_t GetMediaBodySize() const override { NotImplemented("GetMediaBodySize"); }
    const std::uint8_t* GetMediaBodyPointer() const override { NotImplemented("GetMediaBodyPointer"); }

private:
    bool IsEmpty() const { return mResponse->packets.empty(); }
};

using CmOutOfBandDataAdapter = CmResponseAdapter<ImOutOfBandData, NmImageServer::CmLiveStatusInfoResponse>;

}  // namespace NmToolkit
