"""An independent reader and writer of column folders, following doc/database-column-folder.md.

    column_folder.py read FOLDER              prints "begin end flags payload" for each record
    column_folder.py write FOLDER current|old writes seven records with padding and gaps in the file numbers

Times are printed in milliseconds since 1970.
"""
import struct
import sys

HEADER = struct.Struct("<QQQIHBx")
PRIMARY = struct.Struct("<IQQ")
SECONDARY = struct.Struct("<QQQIIII")
COMPOUND = struct.Struct("<IIQQ")
OLD_COMPOUND = struct.Struct("<IQQ")
MILLISECONDS_TO_1970 = 11644473600000


def load(name):
    with open(f"{folder}/{name}", "rb") as file:
        return file.read()


def save(name, data):
    with open(f"{folder}/{name}", "wb") as file:
        file.write(data)


def load_index(name, header_format, entry):
    data = load(name)
    header = struct.unpack_from(header_format, data)
    entries = list(entry.iter_unpack(data[struct.calcsize(header_format):-4]))
    assert data[-4:] == b"CLOS" and len(entries) == header[-1], name
    return header, entries


def read():
    (record_count, _), tables = load_index("pindex.idx", "<II", PRIMARY)
    (version, _), blocks = load_index("cindex.idx", "<iI", COMPOUND)
    assert version == -1
    seen = {}
    for number, table_begin, table_end in tables:
        _, records = load_index(f"sindex{number}.idx", "<I", SECONDARY)
        assert (table_begin, table_end) == (records[0][0], records[-1][1])
        record_count -= len(records)
        for begin, end, flags, block, offset, end_offset, sub_records in records:
            stored = load(f"block{block}.blk")[offset:end_offset]
            *fields, size, stored_sub_records, padding = HEADER.unpack_from(stored)
            assert fields == [begin, end, flags] and stored_sub_records == sub_records
            assert len(stored) == HEADER.size + size + padding
            seen[block] = (block, end_offset, seen[block][2] if block in seen else begin, end)
            print(begin // 10000 - MILLISECONDS_TO_1970, end // 10000 - MILLISECONDS_TO_1970, flags,
                  stored[HEADER.size:HEADER.size + size].decode())
    assert record_count == 0 and blocks == list(seen.values())


def write(old):
    blocks, records = {}, []
    for n, block in enumerate([4000000000, 4000000000, 7, 7, 7, 2, 2]):
        begin = (1700000000000 + 100 * n + MILLISECONDS_TO_1970) * 10000
        end, payload, padding = begin + 400000, b"%d" % (10000000 + n), n * 40
        before = blocks.get(block, b"")
        blocks[block] = before + HEADER.pack(begin, end, n, len(payload), 0, padding) + payload + bytes(padding)
        records.append((begin, end, n, block, len(before), len(blocks[block]), 0))

    tables = {9: records[:3], 4000000000: records[3:4], 1: records[4:]}
    for number, entries in tables.items():
        save(f"sindex{number}.idx", struct.pack("<I", len(entries)) + b"".join(SECONDARY.pack(*e) for e in entries) + b"CLOS")
    save("pindex.idx", struct.pack("<II", len(records), len(tables)) +
         b"".join(PRIMARY.pack(number, e[0][0], e[-1][1]) for number, e in tables.items()) + b"CLOS")

    compound = struct.pack("<i", len(blocks)) if old else struct.pack("<iI", -1, len(blocks))
    for block, data in blocks.items():
        own = [record for record in records if record[3] == block]
        times = own[0][0], own[-1][1]
        compound += OLD_COMPOUND.pack(block, *times) if old else COMPOUND.pack(block, len(data), *times)
        save(f"block{block}.blk", data + (b"CLOS" if old else b""))
    save("cindex.idx", compound + b"CLOS")


folder = sys.argv[2]
if sys.argv[1] == "read":
    read()
else:
    write(sys.argv[3] == "old")
