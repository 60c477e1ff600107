#!/usr/bin/python3
"""Checks the signatures of an exported table, as the page "Exported tables" describes. Needs only Python 3.8 or later.

    check_signatures.py TABLE                checks all records, and prints the fingerprint of the key that signed them
    check_signatures.py CERTIFICATE FOLDER   does the same for records that were played
    check_signatures.py CERTIFICATE          prints the fingerprint of the key in the file

TABLE is the table's folder in the exported folder. It must not be encrypted. All folders that are played as this table
count. If a player could show more than their records, or less, the export is refused.

CERTIFICATE is a table's "Public Key Certificate.xml". FOLDER holds what was played: for the records N = 1, 2, ..., the
property Exported_Signatures as N.signature and the packets as N-1.packet, N-2.packet, ...

The records are evidence only if the fingerprint is one that you have from the signer. The file proves nothing, because
anybody can replace it.
"""
import sys
# Import nothing from this script's folder. It may be a copy in a forged export, which has a hashlib.py of its own.
if not sys.flags.isolated:
    del sys.path[0]
# pylint: disable=wrong-import-position
import base64
import hashlib
import itertools
import mmap
import os
import pathlib
import re
import struct
import unicodedata
from xml.etree import ElementTree


MEDIA = "7ea9b53b-749e-420b-891b-43b238f6144e"
SIGNATURES = "2df16e48-06be-11e1-a0ff-e1314924019b"
COLUMNS = [MEDIA, SIGNATURES, "8b742df9-5ba1-49df-ace1-66e54f5dc295", "908d3e34-3510-4372-9e3f-20c53b92490a",
           "f3f39289-0372-410d-8936-802b1e627567"]
# What may lie in a folder that is played; see doc/database-bank-folder.md. The paths of folders end with a slash.
# Other computers add some when they copy or show a folder. Players pass over them.
FILES = re.compile(
    r"(config|config_copy)\.xml|(.*/)?(\._[^/]+|\.DS_Store|desktop\.ini|Thumbs\.db)"
    rf"|({'|'.join(COLUMNS)})/((pindex|cindex|sindex\d+)\.idx|block\d+\.blk|Public Key Certificate\.xml)?")
# Players find no table with one of these names.
RESERVED = re.compile(
    rb" *|\.\.|.*([\\\0-\x1f\x7f]|\xc2[\x80-\x9f]|\xef\xbf[\xbe\xbf]).*|lost\+found|synckey|desktop\.ini"
    rb"|__testing_writable__|(bank_owner|bankchk|identitycheck|no_stickers|postponed_repairs)\.txt"
    rb"|(archives_cache|cache|config(_copy|\.backup)?|stickers(_copy)?)\.xml(\.tmp|,corrupt)?", re.I | re.S)
ARCHIVE = rb"_local_\d{4}-\d\d-\d\d_\d\d-\d\d-\d\d(_\d+)?"  # What follows a table's name in that of its archives.


def element(name, content="[^<]*", count="?"):
    """Returns the pattern of an element in the settings of a table."""
    return rf"(\s*<{name}>{content}</{name.split()[0]}>){count}"


# How an export writes the settings of a table, and of all tables in cache.xml; see doc/database-files.md.
NUMBER = "[0-9]{1,19}"
TIMES = ["begin_time", "end_time", "meta_data_first_record", "meta_data_last_record", "begin_time_last_record",
         "end_time_first_record"]
COLUMN = element("name") + "".join(element(time, NUMBER) for time in TIMES) + element("size", NUMBER) + r"\s*"
ENCRYPTION = element("algorithm") + element("size_to_encrypt", NUMBER) + element("password_selection", NUMBER) + r"\s*"
SETTINGS = (element("description") + element("group") + element("encryption", ENCRYPTION) + element("archive_source") +
            element("meta_data", element('entry key="[^"<]*"', count="+") + r"\s*") +
            element("signing_algorithm", "SHA2") + element("column", COLUMN, "*") + r"\s*")
TABLES = element("table", element("name") + element("size", NUMBER) + SETTINGS, "*") + r"\s*"
DECLARATION = '<?xml version="1.0" encoding="UTF-8" standalone="no" ?>'
BANK = '<bank version="1.2">'
SETTINGS_FILE = rf"{re.escape(DECLARATION)}\s*{re.escape(BANK)}%s</bank>\s*(<!-- crc32 \w+ -->)?"
# The text archive of a signature up to its bytes, and what is between them and the signer; see doc/database-signing.md.
SIGNED = re.compile(rb"1 2\n0 (?:11|64) (\w+) 0 0 \d+(?: 0){7}((?: \d+ \d+ 64 \w{64})+) ")
SIGNER = re.compile(rb" ([01]) 5 1 2\n1 ")
HEADER = struct.Struct("<QQQIHBB")  # See doc/database-record.md.
DSA = bytes.fromhex("2a8648ce380401")  # The object identifier 1.2.840.10040.4.1.
JUNCTION = 0xA0000003  # What Windows calls a link to a folder that is not a symbolic one.
LARGEST_CORRECTION = 10_000  # Milliseconds by which a recorder may have moved a camera's time.
LARGEST_DELAY = 60_000  # Milliseconds by which a record may end after its packets. Players ignore that much.


def read_signature(archive):
    """Returns the initial hash, the digests, the signature bytes, the mark and the key."""
    def split_string(text):
        length, _, rest = text.partition(b" ")
        return rest[:int(length)], rest[int(length):]

    signed = SIGNED.match(archive)
    signature, rest = split_string(archive[signed.end():])
    signer = SIGNER.match(rest)
    _, rest = split_string(rest[signer.end():])  # The signer's identity.
    key, _ = split_string(rest[len(" 0 0 "):])
    return signed[1], re.findall(rb" 64 (\w+)", signed[2]), signature, b"\xff" if signer[1] == b"1" else b"\x00", key


def digest(data):
    return hashlib.sha256(data).hexdigest().upper().encode()


def read_der(data, *tags):
    """Returns the contents of the elements that the data consist of. Refuses other tags, and sizes in a longer form."""
    contents = []
    for tag in tags:
        has_long_size = data[1] > 0x80  # The other bits count the bytes of the size then.
        start = 2 + has_long_size * (data[1] - 0x80)
        size = int.from_bytes(data[2:start], "big") if has_long_size else data[1]
        is_shortest = size >= 0x80 and data[2] != 0 if has_long_size else size < 0x80
        if data[0] != tag or not is_shortest or start + size > len(data):
            sys.exit("The signatures have no valid DSA key")
        contents.append(data[start:start + size])
        data = data[start + size:]
    if data:
        sys.exit("There is something behind the key of the signatures")
    return contents


def read_key(key):
    """Returns the numbers p, q, g and y of a DSA key in the form X.509 SubjectPublicKeyInfo."""
    integer, bits, identifier, sequence = 0x02, 0x03, 0x06, 0x30
    algorithm, public = read_der(*read_der(key, sequence), sequence, bits)
    name, parameters = read_der(algorithm, identifier, sequence)
    contents = read_der(parameters, integer, integer, integer) + read_der(public[1:], integer)
    p, q, g, y = numbers = [int.from_bytes(content, "big") for content in contents]
    if (name != DSA or public[0] != 0 or p.bit_length() > 10_000 or q.bit_length() not in (160, 224, 256)
            or [number.to_bytes(number.bit_length() // 8 + 1, "big") for number in numbers] != contents
            or not all(1 < number < p and pow(number, q, p) == 1 for number in (g, y))):
        sys.exit("The signatures have no valid DSA key")
    return numbers


def verifies(key, signature, text):
    """Checks a DSA signature with SHA-1; see FIPS 186-4, section 4.7. On some systems, OpenSSL refuses to do it."""
    p, q, g, y = read_key(key)
    middle = len(signature) // 2
    r, s = int.from_bytes(signature[:middle], "big"), int.from_bytes(signature[middle:], "big")
    if not (0 < r < q and 0 < s < q):
        return False
    inverse, number = pow(s, -1, q), int.from_bytes(hashlib.sha1(text).digest(), "big")
    return pow(g, number * inverse % q, p) * pow(y, r * inverse % q, p) % p % q == r


def fingerprint(key):
    return ":".join(f"{byte:02X}" for byte in hashlib.sha256(key).digest())


def to_path(argument):
    """Returns the absolute path. Without a prefix, Windows opens none that has more than 259 characters."""
    if os.name != "nt":
        return pathlib.Path(argument).absolute()
    path = os.path.abspath(argument)
    if path.startswith("\\\\?\\"):
        return pathlib.Path(path)
    return pathlib.Path("\\\\?\\UNC" + path[1:] if path.startswith("\\\\") else "\\\\?\\" + path)


def compose(name):
    """Returns the name of a folder as the export wrote it. A Mac lists each accent as a character of its own."""
    return unicodedata.normalize("NFC", name) if sys.platform == "darwin" else name


def read_played(folder):
    """Yields the signature and the packets of each record. The signature is None if the record has none."""
    for record in range(1, len({file.stem.split("-")[0] for file in folder.glob("[0-9]*")}) + 1):
        signature = folder / f"{record}.signature"
        count = len(list(folder.glob(f"{record}-*.packet")))
        packets = [(folder / f"{record}-{packet + 1}.packet").read_bytes() for packet in range(count)]
        yield signature.read_bytes() if signature.exists() else None, packets


def read_index(column):
    """Yields the begin, end, flags, block, begin and end offset, and number of packets of each record."""
    def read(name, header, entry):
        data = (column / name).read_bytes()
        if data[-4:] != b"CLOS":
            sys.exit(f"{column} was not closed. Copy the table first, with an export that includes the signatures")
        return struct.iter_unpack(entry, data[header:-4])  # See doc/database-index-files.md.

    for number, _, _ in read("pindex.idx", 8, "<IQQ"):
        yield from read(f"sindex{number}.idx", 4, "<QQQIIII")


def read_column(column):
    """Yields the begin, end and packets of each record. The records must follow each other in time and on the disk."""
    earliest = 0
    for number, entries in itertools.groupby(read_index(column), lambda entry: entry[3]):
        block, expected = column / f"block{number}.blk", 0
        with block.open("rb") as file:
            data = memoryview(mmap.mmap(file.fileno(), 0, access=mmap.ACCESS_READ))
        for begin, end, flags, _, offset, next_offset, count in entries:
            payload = data[offset + HEADER.size:next_offset]
            header = HEADER.pack(begin, end, flags, len(payload), count, 0, 0)
            if offset != expected or data[offset:offset + HEADER.size] != header or not earliest <= begin <= end:
                sys.exit(f"The index of {column} does not fit the records")
            yield begin, end, split_record(begin, end, count, payload)
            expected, earliest = next_offset, max(begin + 1, end)
        if expected != len(data):
            sys.exit(f"There is something behind the last record of {block}")
    if {f"block{entry[3]}.blk" for entry in read_index(column)} != {block.name for block in column.glob("block*.blk")}:
        sys.exit(f"The index of {column} lacks records")


def split_record(begin, end, count, payload):
    """Returns the packets of a record. Players leave out a sub-record that breaks a rule, and all behind it."""
    packets, offset, last_begin, last_end = [], 0, begin, begin
    for _ in range(count):
        sub_begin, sub_end, _, size, *rest = HEADER.unpack_from(payload, offset)
        packets.append(payload[offset + HEADER.size:offset + HEADER.size + size])
        if any(rest) or not last_begin <= sub_begin <= sub_end or not last_end <= sub_end <= end:
            break
        offset, last_begin, last_end = offset + HEADER.size + size, sub_begin, sub_end
    if count and offset != len(payload):
        sys.exit("A record does not hold the packets that it should")
    return packets or [payload]


def to_milliseconds(time):
    return time // 10_000 - 11_644_473_600_000


def read_times(packet, record_begin):
    """Returns the begin and end of a packet in milliseconds. See doc/packets.md."""
    kind, *times = struct.unpack_from(">H10x2q", packet)
    # A bare JPEG image has no time. A video packet has that of its key frame first, and only a block has an end.
    return (record_begin,) * 2 if kind == 0xFFD8 else (times[kind == 0x10], times[kind <= 0x10])


def check_times(begin, end, packets):
    """Requires that the record has the times of its packets."""
    times = [read_times(packet, begin) for packet in packets]
    if abs(begin - times[0][0]) > LARGEST_CORRECTION or end > max(last for _, last in times) + LARGEST_DELAY:
        sys.exit("A record has another time than its packets")


def read_settings(path, form):
    """Returns the settings of a table, or of each table in cache.xml. Players could read another form otherwise."""
    def has_repetition(parent):
        names = {(child.tag, child.get("key"), compose(child.findtext("name", ""))) for child in parent}
        return len(names) != len(parent)

    try:
        text = path.read_text("utf-8")
    except FileNotFoundError:
        return []
    start, _, rest = text.partition(BANK)
    if start.strip("\0\t\n ") in ("", DECLARATION) and "</bank" not in rest:
        return []  # Players also pass over a file that an interrupted export has left incomplete.
    root = ElementTree.fromstring(text)
    if not re.fullmatch(SETTINGS_FILE % form, text, re.ASCII) or any(map(has_repetition, root.iter())):
        sys.exit(f"{path} is not as an export writes it")
    return root.findall("table") or [root]


def has_times(settings, table, is_live):
    """Returns whether the settings have the right times, on which players rely. Some may be 0 in the live table."""
    said = {column.findtext("name"): [column.findtext(time) for time in TIMES] for column in settings.iter("column")}
    for column in filter(pathlib.Path.is_dir, table.iterdir()):
        times = [None] * len(TIMES)
        if records := list(read_index(column)):
            (begin, first_end, first_flags, *_), (last_begin, end, last_flags, *_) = records[0], records[-1]
            times = list(map(str, [to_milliseconds(begin), to_milliseconds(end), first_flags, last_flags,
                                   to_milliseconds(last_begin), to_milliseconds(first_end)]))
        if said.pop(column.name, None) not in [times, times[:2] + ["0"] * 4][:1 + is_live]:
            return False
    return not said


def check_part(part, sources, settings):
    """Returns whether the part is live, and its place in the order of recording. Refuses what players may leave out."""
    is_live = sources == {b""}
    places = {each.findtext("meta_data/entry[@key='table:recorded']", "") for each in settings}
    if is_live and places == {""}:  # Earlier exports had no places. Players use the time of the last record instead.
        ends = [end for column in filter(pathlib.Path.is_dir, part.iterdir()) for _, end, *_ in read_index(column)]
        places = {str(to_milliseconds(max(ends)))}
    if len(sources) != 1 or len(places) != 1 or not re.fullmatch("[0-9]{1,14}", *places):
        sys.exit(f"The settings of {part} contradict each other")
    if not is_live and not re.fullmatch(re.escape(*sources) + ARCHIVE, os.fsencode(compose(part.name)).lower()):
        sys.exit(f"{part} has another name than an export gives it")
    if any(each.find("encryption") is not None for each in settings):
        sys.exit("The table is encrypted. Copy it first, with an export that includes the signatures")
    for path in part.rglob("*"):
        if not FILES.fullmatch(path.relative_to(part).as_posix() + "/" * path.is_dir()):
            sys.exit(f"{path} does not belong to an export")
    for each in settings:
        if (each.tag == "table" or each.find("column") is not None) and not has_times(each, part, is_live):
            sys.exit(f"The settings of {part} do not fit its records")
    return is_live, int(*places)


def find_parts(table):
    """Returns the folders that are played as this table, in the order in which they were recorded."""
    bank, parts = table.parent, {}
    if table.samefile("."):
        sys.exit("The working directory could be behind a link. Go to the exported folder, and name the table")
    for path in bank.rglob("*"):
        is_junction = getattr(path.lstat(), "st_reparse_tag", 0) == JUNCTION
        if path.is_symlink() or is_junction or not (path.is_dir() or path.is_file()):
            sys.exit(f"{path} is a link or a special file")
    listed = [path for path in bank.iterdir() if path.is_dir() and path.name != "lost+found"]
    folders = {os.fsencode(compose(path.name)): path for path in listed}
    # Names are compared as bytes, of which only the letters A to Z have no case. Some disks find a folder by others.
    table_name = os.fsencode(compose(table.name))
    if table_name not in folders:
        table_name = next((name for name, path in folders.items() if path.samefile(table)), b"")
    table_name = table_name.lower()
    if RESERVED.fullmatch(table_name):
        sys.exit(f"{table} does not end with the name of a table")
    cached = {compose(each.findtext("name")).encode(): [each] for each in read_settings(bank / "cache.xml", TABLES)}
    if len(set(map(bytes.lower, folders))) != len(listed) or not cached.keys() <= folders.keys():
        sys.exit(f"{bank} must have one folder for each table, and none that differs in case")
    for name, path in folders.items():
        own = read_settings(path / "config.xml", SETTINGS)
        settings = own + read_settings(path / "config_copy.xml", SETTINGS) + cached.get(name, [])
        names = {each.findtext("archive_source", "") for each in settings}
        sources = {source.encode().lower() for source in {*names, *map(compose, names)}}
        if (path / "repair.txt").exists():
            sources.add((path / "repair.txt").read_bytes().lower())  # A repair makes the folder an archive of this.
        if table_name in {name.lower(), *sources}:
            if not own:  # Players could take the others for damaged, and leave out the folder.
                sys.exit(f"{path} has no readable config.xml")
            parts[path] = check_part(path, sources, settings)
    if len({place for _, place in parts.values()}) != len(parts):
        sys.exit("Two parts of the table have the same place in the order of recording")
    return sorted(parts, key=parts.get)


def read_table(table):
    """Yields as read_played does."""
    for part in find_parts(table):
        signatures = read_column(part / SIGNATURES)
        for begin, end, packets in read_column(part / MEDIA):
            check_times(to_milliseconds(begin), to_milliseconds(end), packets)
            signed_begin, _, signature = next(signatures, (None, None, [None]))
            yield bytes(signature[0]) if signed_begin == begin else None, packets
        if next(signatures, None):
            sys.exit(f"{part} has a signature without a record")


def main(certificate, records):
    signed, signer, number, cuts = b"InitialHash", None, 0, []
    for number, (archive, packets) in enumerate(records, 1):
        if archive is None:
            sys.exit(f"Record {number} has no signature")
        initial, digests, signature, mark, key = read_signature(archive)
        if number == 1:
            cuts += ["before the first"] * (initial != signed)
            signed, signer = initial, key
        if (initial, key) != (signed, signer) or digests != list(map(digest, packets)):
            sys.exit(f"Record {number} does not verify")
        signed = digest(initial + b"".join(digests) + mark)
    # Each signature continues from the one before, so the last one covers all records.
    if not number or not verifies(signer, signature, signed):
        sys.exit("The last signature does not verify" if number else "There are no records")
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
    path, *played = map(to_path, sys.argv[1:])
    file = path / SIGNATURES / "Public Key Certificate.xml" if path.is_dir() else path
    if not file.is_file():  # Reading a named pipe could take forever.
        sys.exit(f"{path} is neither a signed table nor a certificate file")
    try:
        key_in_file = base64.b64decode(ElementTree.parse(file).findtext("public_key"))
        if path.is_dir() or played:
            main(key_in_file, read_table(path) if path.is_dir() else read_played(*played))
        else:
            print(fingerprint(key_in_file))
    except PermissionError as error:  # Such as a folder that Windows has made on the disk.
        sys.exit(f"{error.filename} cannot be read. Copy the exported tables into a folder of their own")
    except Exception as error:  # pylint: disable=broad-except
        sys.exit(f"Something is missing or damaged: {error!r}")
