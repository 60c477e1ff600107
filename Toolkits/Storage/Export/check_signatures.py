#!/usr/bin/python3
"""Checks the signatures of an exported table with OpenSSL alone, as doc/database-export.md describes.

    check_signatures.py CERTIFICATE FOLDER

CERTIFICATE is the table's "Public Key Certificate.xml". FOLDER holds what was played: for the records N = 1, 2, ...,
the property Exported_Signatures as N.signature and the packets as N-1.packet, N-2.packet, ...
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
    """Returns the initial hash, the signature bytes and the mark. The stored digests are not trusted."""
    archive = Archive(data)
    archive.numbers(3)  # Tracking, version and object number.
    initial = archive.string()
    _, _, count, _ = archive.numbers(4)
    archive.numbers(6)  # The class information of the first entry.
    for _ in range(count):
        archive.numbers(2)
        archive.string()
    signature = archive.string()
    return initial, signature, b"\xff" if archive.numbers(1) == [1] else b"\x00"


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


def main(certificate, folder):
    key = base64.b64decode(ElementTree.parse(certificate).findtext("public_key"))
    records = len(list(folder.glob("*.signature")))
    if records == 0:
        sys.exit("There are no signatures")
    signed = None
    for record in range(1, records + 1):
        initial, signature, mark = read_signature((folder / f"{record}.signature").read_bytes())
        count = len(list(folder.glob(f"{record}-*.packet")))
        digests = [digest((folder / f"{record}-{packet + 1}.packet").read_bytes()) for packet in range(count)]
        signed = digest((signed or initial) + b"".join(digests) + mark)
        if not verifies(key, signature, signed):
            sys.exit(f"Record {record} does not verify")
    print(records, "records verified")


if __name__ == "__main__":
    if len(sys.argv) != 3:
        sys.exit(__doc__)
    main(sys.argv[1], pathlib.Path(sys.argv[2]))
