#include "Toolkits/MobileServerClient/ClientStream.h"

namespace NmMobileServerCommunication {
namespace {

[[noreturn]] void Refuse(const std::string& location) { throw NmError::CmError(location, "Not implemented yet"); }

class CmClientTranscodedStream final : public ImClientTranscodedStream {
public:
    void Open(const std::string&, const std::string&) override { Refuse(NM_LOCATION); }
    void Close() override { Refuse(NM_LOCATION); }
    void StartLivePush(SmStreamRequestResult&, ImResponseHandler&) override { Refuse(NM_LOCATION); }
    void StopLive() override { Refuse(NM_LOCATION); }
    void StartPlayback(SmStreamRequestResult&) override { Refuse(NM_LOCATION); }
    void StopPlayback() override { Refuse(NM_LOCATION); }
    void MoveFirst(SmBlocking) override { Refuse(NM_LOCATION); }
    void MoveLast(SmBlocking) override { Refuse(NM_LOCATION); }
    void MoveNext(SmBlocking) override { Refuse(NM_LOCATION); }
    void MovePrevious(SmBlocking) override { Refuse(NM_LOCATION); }
    void MoveNextSequence(SmBlocking) override { Refuse(NM_LOCATION); }
    void MovePrevSequence(SmBlocking) override { Refuse(NM_LOCATION); }
    void MoveTo(const NmTimeStamp::CmTimeStamp&, SmSeekKind, SmBlocking) override { Refuse(NM_LOCATION); }
    std::unique_ptr<CmMediaResponse> GetData() override { Refuse(NM_LOCATION); }
    void SetCommunicationRequestUri(const std::string&) override { Refuse(NM_LOCATION); }
    void SetMediaRequestUri(const std::string&) override { Refuse(NM_LOCATION); }
};

}  // namespace

std::unique_ptr<ImClientTranscodedStream> CmStreamFactory::CreateTranscodedStream() {
    return std::make_unique<CmClientTranscodedStream>();
}

}  // namespace NmMobileServerCommunication
