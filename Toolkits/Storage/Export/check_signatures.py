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
LARGEST_CORRECTION = 10_000  # Milliseconds by which a recorder may have moved a camera's time.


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
    """Returns the initial hash, the digests, the signature bytes, the mark and the key."""
    archive = Archive(data)
    archive.numbers(3)  # Tracking, version and object number.
    initial = archive.string()
    _, _, count, _ = archive.numbers(4)
    archive.numbers(6)  # The class information of the first entry.
    digests = []
    for _ in range(count):
        archive.numbers(2)
        digests.append(archive.string())
    signature = archive.string()
    mark = b"\xff" if archive.numbers(1) == [1] else b"\x00"
    archive.numbers(4)  # The class information of the certificate.
    archive.string()  # Its identity.
    archive.numbers(2)  # The class information of the key.
    return initial, digests, signature, mark, archive.string()


def digest(data):
    return hashlib.sha256(data).hexdigest().upper().encode()


def to_der(signature):
    def integer(half):
        value = int.from_bytes(half, "big")
        length = value.bit_length() // 8 + 1
        return bytes([0x02, length]) + value.to_bytes(length, "big")

    middle = len(signature) // 2
    body = integer(signature[:middle]) + integer(signature[middle:])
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
    """Yields the signature and the packets of each record. The signature is None if the record has none."""
    numbers = {int(file.name.split("-")[0].split(".")[0]) for kind in ("signature", "packet")
               for file in folder.glob("*." + kind)}
    for record in range(1, max(numbers, default=0) + 1):
        signature = folder / f"{record}.signature"
        count = len(list(folder.glob(f"{record}-*.packet")))
        packets = [(folder / f"{record}-{packet + 1}.packet").read_bytes() for packet in range(count)]
        yield signature.read_bytes() if signature.exists() else None, packets


HEADER = struct.Struct("<QQQIHBB")  # See doc/database-record.md.


def read_blocks(column):
    """Yields the place and the payload of each record. A place is what the index should say about the record."""
    blocks = []
    for path in column.glob("block*.blk"):
        with path.open("rb") as file:
            blocks.append((file.read(8)[::-1], int(path.stem[5:]), path))
    for _, number, path in sorted(blocks):
        with path.open("rb") as file:
            end = 0
            while len(header := file.read(HEADER.size)) == HEADER.size and any(header[:8]):
                begin, until, flags, size, count, padding, _ = HEADER.unpack(header)
                offset, payload = end, file.read(size)
                end += HEADER.size + size + padding
                if len(payload) != size or file.seek(end) != end:
                    sys.exit(f"A record of {path} is cut off")
                yield (begin, until, flags, number, offset, end, count), payload
            while header:
                if any(header):
                    sys.exit(f"There is something behind the last record of {path}")
                header = file.read(1 << 20)


def read_index(column):
    """Yields the place of each record, as doc/database-index-files.md describes them."""
    def read(path, header, entry):
        data = path.read_bytes()
        if data[-4:] != b"CLOS" or (len(data) - header - 4) % entry.size:
            sys.exit(f"{path} was not closed. Copy the table first, with an export that includes the signatures")
        return entry.iter_unpack(data[header:-4])

    for number, _, _ in read(column / "pindex.idx", 8, struct.Struct("<IQQ")):
        yield from read(column / f"sindex{number}.idx", 4, struct.Struct("<QQQIIII"))


def read_column(column):
    """Yields the place and the payload of each record that is played."""
    has_index = any(column.glob("*.idx"))  # Without one, players look through the block files too.
    index = read_index(column) if has_index else iter(())
    for place, payload in read_blocks(column):
        if has_index and next(index, None) != place:
            sys.exit(f"The index of {column} does not fit the records")
        yield place, payload
    if next(index, None):
        sys.exit(f"The index of {column} has more records than there are")


def split_record(begin, end, count, payload):
    """Returns the packets of a record. Players leave out a sub-record that breaks a rule, and all behind it."""
    if not count:
        return [payload]
    packets, offset, last_begin, last_end = [], 0, begin, begin
    while offset + HEADER.size <= len(payload):
        sub_begin, sub_end, _, size, inner, padding, _ = HEADER.unpack_from(payload, offset)
        if inner or not last_begin <= sub_begin <= sub_end or not last_end <= sub_end <= end:
            break
        packets.append(payload[offset + HEADER.size:offset + HEADER.size + size])
        offset, last_begin, last_end = offset + HEADER.size + size + padding, sub_begin, sub_end
    if offset != len(payload) or len(packets) != count:
        sys.exit("A record does not hold the packets that it should")
    return packets


def check_time(begin, packet):
    """Requires that the record has the time of its first packet. See doc/packets.md for the packets."""
    offset = {b"\x00\x10": 20, b"\x00\x20": 12, b"\x00\x30": 12}.get(packet[:2])
    if offset is None or len(packet) < offset + 8:
        return
    milliseconds = begin // 10_000 - 11_644_473_600_000
    if abs(milliseconds - int.from_bytes(packet[offset:offset + 8], "big", signed=True)) > LARGEST_CORRECTION:
        sys.exit("A record has another time than its packets")


def read_settings(bank):
    """Yields the name and the settings of each table, which can be stored in three places."""
    def parse(path):
        try:
            return ElementTree.parse(path)
        except ElementTree.ParseError as error:
            sys.exit(f"{path} is damaged: {error}")

    for path in bank.glob("*/config*.xml"):
        yield path.parent.name, parse(path)
    if (bank / "cache.xml").exists():
        for table in parse(bank / "cache.xml").iter("table"):
            yield table.findtext("name"), table


def find_folder(parent, name):
    """Returns the folder with the name. Players ignore case, so there must not be another one."""
    folders = [path for path in parent.iterdir() if path.name.lower() == name.lower()]
    if folders != [parent / name]:
        sys.exit(f"{parent} must have one folder {name}, and none that differs in case")
    return folders[0]


def find_parts(table):
    """Returns the folders that are played as this table, in the order in which they were recorded."""
    parts = {}
    for name, settings in read_settings(table.parent):
        sources = ("".join(each.itertext()) for each in settings.iter() if each.tag.endswith("archive_source"))
        if table.name.lower() in map(str.lower, sources):
            recorded = settings.findtext(".//entry[@key='table:recorded']")
            parts[name] = int(recorded or 0)
        if settings.find(".//encryption") is not None and (name in parts or name == table.name):
            sys.exit("The table is encrypted. Copy it first, with an export without encryption that includes the "
                     "signatures")
    return [find_folder(table.parent, name) for name in [*sorted(parts, key=parts.get), table.name]]


def read_table(table):
    """Yields as read_played does."""
    for part in find_parts(table):
        signatures = read_column(find_folder(part, SIGNATURES))
        for (begin, end, *_, count), payload in read_column(find_folder(part, MEDIA)):
            packets = split_record(begin, end, count, payload)
            check_time(begin, packets[0])
            place, signature = next(signatures, ((None,), None))
            yield signature if place[0] == begin else None, packets
        if next(signatures, None):
            sys.exit(f"{part} has a signature without a record")


def main(certificate, records):
    signed = signer = None
    number = 0
    mark, cuts = b"", []
    for number, (archive, packets) in enumerate(records, 1):
        if archive is None:
            sys.exit(f"Record {number} has no signature")
        initial, digests, signature, mark, key = read_signature(archive)
        if number == 1 and initial != b"InitialHash":
            cuts.append("before the first")
        signed = digest((signed or initial) + b"".join(digests) + mark)
        signer = signer or key
        if digests != list(map(digest, packets)) or key != signer or not verifies(key, signature, signed):
            sys.exit(f"Record {number} does not verify")
    if not number:
        sys.exit("There are no records")
    if mark != b"\xff":
        cuts.append("after the last")
    print(number, "records verified with the key", fingerprint(signer), flush=True)
    if cuts:
        print("The signed export had more records", " and ".join(cuts), flush=True)
    if signer != certificate:
        sys.exit("The certificate file has another key: " + fingerprint(certificate))


if __name__ == "__main__":
    if len(sys.argv) not in (2, 3):
        sys.exit(__doc__)
    path = pathlib.Path(sys.argv[1]).resolve()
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
