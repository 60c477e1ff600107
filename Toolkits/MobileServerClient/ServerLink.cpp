/*
 * Opens the connection of a link and later sends the last command over it. The command channel
 * works on the socket channel and is declared after it, so it is created second and destroyed
 * first.
 */
#include "Toolkits/MobileServerClient/ServerLink.h"

namespace NmMobileServerCommunication {

CmServerLink::CmServerLink(const SmServerAddress& address, const std::string& communicationUri,
                           const SmTimeouts& timeouts, CmCanceller& canceller, const NmThread::CmDeadline& deadline)
    : mFarewellTimeout(timeouts.farewell),
      mSocket(CmChannelFactory::CreateSocketChannel(address.host, address.port, timeouts.peer)),
      mCommands(CmChannelFactory::CreateCommandChannel(*mSocket, timeouts.idle)) {
    mCommands->SetRequestUri(communicationUri);
    // Lets another thread end a blocked connection attempt. It lasts only for this constructor,
    // and Ask registers anew for each exchange.
    const CmCanceller::CmRegistration registration(canceller, *mSocket);
    if (address.isSecure)
        mSocket->OpenSecure(address.secureSettings, deadline);
    else
        mSocket->Open(deadline);
}

bool CmServerLink::SayFarewell(const CmCommandRequest& request) noexcept {
    // True although nothing is sent, because only a timeout of this very call is reported as
    // false.
    if (mSocket->HasTimedOut()) return true;
    try {
        // The link may have been cancelled before, which would make this send fail too.
        mSocket->ClearCancel();
        mCommands->SendCommandRequest(request, NmThread::CmDeadline::After(mFarewellTimeout));
        return true;
    } catch (const std::exception&) {
        // The server's own timeout will end the stream or the session.
        return !mSocket->HasTimedOut();
    }
}

}  // namespace NmMobileServerCommunication
