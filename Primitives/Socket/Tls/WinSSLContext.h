// Connects the TLS library to a CmWinSSLBase, which does the reading, the writing and the peer verification.
#pragma once

#include <openssl/ssl.h>

namespace NmSocket {

class CmWinSSLBase;

// Creates a context for TLS 1.2 and later, with no trusted authorities. Returns null if memory is exhausted.
SSL_CTX* NewSessionContext(const SSL_METHOD* method);
// Creates a session that calls back into `owner`. The caller owns it. Returns null if memory is exhausted.
SSL* NewSession(SSL_CTX* context, CmWinSSLBase& owner);
// Makes the session verify its peer against the authorities that the system currently trusts.
void TrustSystemAuthorities(SSL* session);

}  // namespace NmSocket
