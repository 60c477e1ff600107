#!/usr/bin/python3
"""Checks the signatures of an exported table with OpenSSL alone, as the page "Exported tables" describes.

    check_signatures.py TABLE                checks all records, and prints the fingerprint of the key that signed them
    check_signatures.py CERTIFICATE FOLDER   does the same for records that were played
    check_signatures.py CERTIFICATE          prints the fingerprint of the key in the file

TABLE is the table's folder in the exported folder. It must not be encrypted.

CERTIFICATE is a table's "Public Key Certificate.xml". FOLDER holds what was played: for the records N = 1, 2, ..., the
property Exported_Signatures as N.signature and the packets as N-1.packet, N-2.packet, ...

The records are evidence only if the fingerprint is one that you have from the signer. The file proves nothing, because
anybody can replace it.
"""
import base64
import hashlib
import pathlib
import struct
import subprocess
import sys
import tempfile
from xml.etree import ElementTree


MEDIA = "7ea9b53b-749e-420b-891b-43b238f6144e"
SIGNATURES = "2df16e48-06be-11e1-a0ff-e1314924019b"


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


def read_played(folder):
    """Returns the signature and the packets of each record. The signature is None if the record has none."""
    numbers = {int(file.name.split("-")[0].split(".")[0]) for kind in ("signature", "packet")
               for file in folder.glob("*." + kind)}
    records = []
    for record in range(1, max(numbers, default=0) + 1):
        signature = folder / f"{record}.signature"
        count = len(list(folder.glob(f"{record}-*.packet")))
        packets = [(folder / f"{record}-{packet + 1}.packet").read_bytes() for packet in range(count)]
        records.append((signature.read_bytes() if signature.exists() else None, packets))
    return records


def parse_records(data):
    """Yields the begin, the end, the number of sub-records and the payload, as doc/database-record.md describes them."""
    offset = 0
    while offset + 32 <= len(data):
        begin, end, _, size, count, padding, _ = struct.unpack_from("<QQQIHBB", data, offset)
        if begin == 0:  # The rest of the file is not in use.
            break
        payload = data[offset + 32:offset + 32 + size]
        if len(payload) != size:
            sys.exit("A record is cut off")
        yield begin, end, count, payload
        offset += 32 + size + padding


def read_table(table):
    """Returns as read_played does."""
    if ElementTree.parse(table / "config.xml").find(".//encryption") is not None:
        sys.exit("The table is encrypted. Copy it first, with an export without encryption that includes the signatures")
    columns = [sorted(record for file in (table / column).glob("block*.blk")
                      for record in parse_records(file.read_bytes())) for column in (MEDIA, SIGNATURES)]
    signatures = {begin: payload for begin, _, _, payload in columns[1]}
    return [(signatures.get(begin), [sub[3] for sub in parse_records(payload)] if count else [payload])
            for begin, _, count, payload in columns[0]]


def main(certificate, records):
    if not any(signature for signature, _ in records):
        sys.exit("There are no signatures")
    signed = signer = None
    for number, (archive, packets) in enumerate(records, 1):
        if archive is None:
            sys.exit(f"Record {number} has no signature")
        initial, signature, mark, key = read_signature(archive)
        signed = digest((signed or initial) + b"".join(map(digest, packets)) + mark)
        signer = signer or key
        if key != signer or not verifies(key, signature, signed):
            sys.exit(f"Record {number} does not verify")
    print(len(records), "records verified with the key", fingerprint(signer), flush=True)
    if signer != certificate:
        sys.exit("The certificate file has another key: " + fingerprint(certificate))


if __name__ == "__main__":
    if len(sys.argv) not in (2, 3):
        sys.exit(__doc__)
    path = pathlib.Path(sys.argv[1])
    is_table = path.is_dir()
    if is_table and not (path / SIGNATURES).is_dir():
        sys.exit("There are no signatures")
    file = path / SIGNATURES / "Public Key Certificate.xml" if is_table else path
    key_in_file = base64.b64decode(ElementTree.parse(file).findtext("public_key"))
    if is_table:
        main(key_in_file, read_table(path))
    elif len(sys.argv) == 2:
        print(fingerprint(key_in_file))
    else:
        main(key_in_file, read_played(pathlib.Path(sys.argv[2])))
