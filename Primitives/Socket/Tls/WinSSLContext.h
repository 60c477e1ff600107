// What the TLS library needs to know to serve a CmWinSSLBase: how it reads and writes, and who checks the peer.
#pragma once

#include <openssl/ssl.h>

namespace NmSocket {

class CmWinSSLBase;

// Set up for TLS 1.2 and later, without any authorities. Null when memory is exhausted.
SSL_CTX* NewSessionContext(const SSL_METHOD* method);
// The session belongs to the caller and reads, writes and checks through its owner. Null as above.
SSL* NewSession(SSL_CTX* context, CmWinSSLBase& owner);
// Lets the session check its peer against the authorities that the system trusts now.
void TrustSystemAuthorities(SSL* session);

}  // namespace NmSocket
