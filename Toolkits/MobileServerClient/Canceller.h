// Lets one thread end the network operations of another, whichever channel they happen to use.
//
// An operation registers its socket channel for the length of each exchange. A cancellation stays in force until Reset,
// so one that arrives between two exchanges ends the second. Channels that are not registered, such as a running live
// stream, are not affected.
//
// Thread-safe, with one registration at a time. Failures: CmMobileServerChannelError (InputOutput) when cancelled.
#pragma once

#include "Primitives/Lock/CriticalSection.h"
#include "Toolkits/MobileServerClient/Channels.h"
#include "Toolkits/MobileServerProtocol/Errors.h"

namespace NmMobileServerCommunication {

class CmCanceller {
    using Lock = NmThread::CmScopedCriticalSectionLock;

public:
    class CmRegistration {
    public:
        CmRegistration(CmCanceller& canceller, ImBaseCommunicationChannel& channel) : mCanceller(canceller) {
            channel.ClearCancel();
            const Lock lock(mCanceller.mLock);
            mCanceller.ThrowIfCancelled();
            mCanceller.mChannel = &channel;
        }
        ~CmRegistration() {
            const Lock lock(mCanceller.mLock);
            mCanceller.mChannel = nullptr;
        }
        CmRegistration(const CmRegistration&) = delete;
        CmRegistration& operator=(const CmRegistration&) = delete;

    private:
        CmCanceller& mCanceller;
    };

    void Cancel() {
        const Lock lock(mLock);
        mIsCancelled = true;
        if (mChannel != nullptr) mChannel->Cancel();
    }
    void Reset() {
        const Lock lock(mLock);
        mIsCancelled = false;
    }
    bool IsCancelled() const {
        const Lock lock(mLock);
        return mIsCancelled;
    }
    void ThrowIfCancelled() const {
        if (IsCancelled())
            NM_THROW(CmMobileServerChannelError, "Cancelled while waiting for response!",
                     CmMobileServerChannelError::InputOutput);
    }

private:
    mutable NmThread::CmCriticalSection mLock{"CmCanceller"};
    bool mIsCancelled NM_GUARDED_BY(mLock) = false;
    ImBaseCommunicationChannel* mChannel NM_GUARDED_BY(mLock) = nullptr;
};

}  // namespace NmMobileServerCommunication
