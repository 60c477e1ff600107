#!/usr/bin/python3
"""Checks the signatures of an exported table with OpenSSL alone, as the page "Exported tables" describes.

    check_signatures.py CERTIFICATE FOLDER   checks all records, and prints the fingerprint of the key that signed them
    check_signatures.py CERTIFICATE          prints the fingerprint of the key in the file

CERTIFICATE is a table's "Public Key Certificate.xml". FOLDER holds what was played: for the records N = 1, 2, ..., the
property Exported_Signatures as N.signature and the packets as N-1.packet, N-2.packet, ...

The records are evidence only if the fingerprint is one that you have from the signer. The file proves nothing, because
anybody can replace it.
"""
import base64
import hashlib
import pathlib
import subprocess
import sys
import tempfile
from xml.etree import ElementTree


class Archive:
    """The start of a signature's text archive, which is described in doc/database-signing.md."""

    def __init__(self, data):
        self.rest = data

    def numbers(self, count):
        *fields, self.rest = self.rest.split(None, count)
        return [int(field) for field in fields]

    def string(self):
        length, _, rest = self.rest.lstrip().partition(b" ")
        self.rest = rest[int(length):]
        return rest[:int(length)]


def read_signature(data):
    """Returns the initial hash, the signature bytes, the mark and the key. The stored digests are not trusted."""
    archive = Archive(data)
    archive.numbers(3)  # Tracking, version and object number.
    initial = archive.string()
    _, _, count, _ = archive.numbers(4)
    archive.numbers(6)  # The class information of the first entry.
    for _ in range(count):
        archive.numbers(2)
        archive.string()
    signature = archive.string()
    mark = b"\xff" if archive.numbers(1) == [1] else b"\x00"
    archive.numbers(4)  # The class information of the certificate.
    archive.string()  # Its identity.
    archive.numbers(2)  # The class information of the key.
    return initial, signature, mark, archive.string()


def digest(data):
    return hashlib.sha256(data).hexdigest().upper().encode()


def to_der(signature):
    def integer(half):
        value = int.from_bytes(half, "big")
        length = value.bit_length() // 8 + 1
        return bytes([0x02, length]) + value.to_bytes(length, "big")

    body = integer(signature[:20]) + integer(signature[20:])
    return bytes([0x30, len(body)]) + body


def verifies(key, signature, text):
    with tempfile.TemporaryDirectory() as scratch:
        pathlib.Path(scratch, "key.der").write_bytes(key)
        pathlib.Path(scratch, "signature.der").write_bytes(to_der(signature))
        command = "openssl dgst -sha1 -keyform DER -verify key.der -signature signature.der".split()
        return subprocess.run(command, cwd=scratch, input=text, capture_output=True, check=False).returncode == 0


def fingerprint(key):
    return ":".join(f"{byte:02X}" for byte in hashlib.sha256(key).digest())


def main(certificate, folder):
    records = len(list(folder.glob("*.signature")))
    if records == 0:
        sys.exit("There are no signatures")
    signed = signer = None
    for record in range(1, records + 1):
        initial, signature, mark, key = read_signature((folder / f"{record}.signature").read_bytes())
        count = len(list(folder.glob(f"{record}-*.packet")))
        digests = [digest((folder / f"{record}-{packet + 1}.packet").read_bytes()) for packet in range(count)]
        signed = digest((signed or initial) + b"".join(digests) + mark)
        signer = signer or key
        if key != signer or not verifies(key, signature, signed):
            sys.exit(f"Record {record} does not verify")
    print(records, "records verified with the key", fingerprint(signer), flush=True)
    if signer != certificate:
        sys.exit("The certificate file has another key: " + fingerprint(certificate))


if __name__ == "__main__":
    if len(sys.argv) not in (2, 3):
        sys.exit(__doc__)
    key_in_file = base64.b64decode(ElementTree.parse(sys.argv[1]).findtext("public_key"))
    if len(sys.argv) == 2:
        print(fingerprint(key_in_file))
    else:
        main(key_in_file, pathlib.Path(sys.argv[2]))
