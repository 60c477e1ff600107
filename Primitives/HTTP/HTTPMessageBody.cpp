/*
 * Receives and sends a body of known length through the shared buffer code, and wraps failures in
 * an error that names the operation.
 */
#include "Primitives/HTTP/HTTPMessageBody.h"

#include "Primitives/HTTP/Sending.h"

namespace NmHTTP {

void CmHTTPMessageBody::Receive(CmHTTPParser& parser, std::size_t length) {
    try {
        ReceiveData(parser, length);
    } catch (const NmError::CmError& error) {
        NM_THROW(CmHTTPError, "Error receiving message body!", CmHTTPError::ReceiveBody, error);
    }
}

void CmHTTPMessageBody::Send(NmCommon::ImOutputStream& stream) const {
    // Outside the try block, so that a failed flush is not reported as SendBody.
    stream.Flush();
    try {
        SendAll(stream, GetData(), GetLength());
    } catch (const NmError::CmError& error) {
        NM_THROW(CmHTTPError, "Error sending message body!", CmHTTPError::SendBody, error);
    }
}

bool CmHTTPMessageBody::SetData(std::size_t length, std::size_t capacity, std::uint8_t* data, bool takeOwnership) {
    Adopt(length, capacity, data, takeOwnership);
    // Can be false even without takeOwnership, when the body already owned this very buffer.
    return !IsOwner();
}

}  // namespace NmHTTP
