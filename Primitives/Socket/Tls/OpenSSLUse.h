// Protects the calls of OpenSSL against its cleanup, which may come while connections are still in use.
//
// When a process exits, OpenSSL frees all that it has, although other threads may still be running. This library
// prevents that (see CmLibraryInitializer), unless the host has called OpenSSL before it loaded the library. So every
// function that calls OpenSSL holds a CmOpenSSLUse meanwhile, and calls nothing if that is false. The cleanup waits for
// the functions that have begun. What OpenSSL has allocated must not be freed afterwards.
//
// Thread-safe. Uses may be nested.
#pragma once

namespace NmSocket {

class CmOpenSSLUse {
public:
    CmOpenSSLUse();
    ~CmOpenSSLUse();
    CmOpenSSLUse(const CmOpenSSLUse&) = delete;
    CmOpenSSLUse& operator=(const CmOpenSSLUse&) = delete;
    // Returns false once the cleanup has begun.
    explicit operator bool() const { return mAllowed; }

private:
    const bool mAllowed;
};

}  // namespace NmSocket
