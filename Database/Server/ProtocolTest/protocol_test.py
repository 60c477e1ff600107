"""Holds real servers to doc/database-protocol.md, through the independent client in database_client.py.

Usage: protocol_test.py SERVER_PROGRAM [unittest arguments]
"""
import contextlib
import os
import random
import resource
import socket
import struct
import subprocess
import sys
import tempfile
import time
import unittest
from pathlib import Path
from xml.etree import ElementTree

from database_client import *

PROGRAM = sys.argv.pop(1)
T0 = 1_600_000_000_000
UNKNOWN = 77  # An identifier that no session in these tests hands out.
OPEN_EXISTING, OPEN_OR_CREATE, CREATE = range(3)
READ_TABLE, READ_WITH_ARCHIVES, RECORDING, PLAIN_WRITING = range(2, 6)
DUMP_READER, DUMP_WRITER = range(2)
answered = set()  # The requests that have had an answer other than a failure.


def group(second):
    """Returns a group of five pictures that begins that many seconds after T0."""
    generator = random.Random(second)
    times = [T0 + 1000 * second + 40 * i for i in range(5)]
    sizes = [70000, 1, 300, 5000, 0]
    pictures = [Record(t, t, generator.randbytes(size), flags=t % 7) for t, size in zip(times, sizes)]
    return Record(times[0], times[-1], subs=pictures, flags=0x0102030405060708 + second)


def groups(*seconds):
    return [group(second) for second in seconds]


def span(first, last):
    return group(first).begin, group(last).end


def wait_until(condition):
    deadline = time.monotonic() + 300
    while not condition():
        if time.monotonic() > deadline:
            raise TimeoutError("the condition never came true")
        time.sleep(0.01)


class Session(Connection):
    """A connection on which each request is a method, with the usual sequences of requests."""

    def __getattr__(self, request):
        def send(**arguments):
            response = self.call(request, **arguments)
            answered.add(request)
            return response

        return send

    def create(self, name, bank, **more):
        return self.OpenTable(name=name, bank=bank, create_mode=OPEN_OR_CREATE, **{"column_set": 1, **more})

    def open_writer(self, table, kind=RECORDING):
        """Returns a function that adds media records, and the cursor."""
        cursor = self.OpenCursor(table=table, kind=kind)
        media = self.GetColumnIdOfTableWriteCursor(cursor=cursor, text=MEDIA)
        return lambda records: self.AddRecords(cursor=cursor, columns=[media] * len(records), records=records), cursor

    def record(self, name, bank, records):
        table = self.create(name, bank)
        add, cursor = self.open_writer(table)
        for record in records:
            add([record])
        self.CloseCursor(cursor=cursor)
        self.CloseTable(table=table)

    def read(self, name, column=MEDIA, kind=READ_WITH_ARCHIVES):
        table = self.OpenTable(name=name)
        cursor = self.OpenCursor(table=table, kind=kind)
        column = self.GetColumnIdOfTableReadCursor(cursor=cursor, text=column)
        records = []
        found = self.MoveFirst(cursor=cursor, column=column)
        while found:
            records += self.GetRecords(cursor=cursor, columns=[column])
            found = self.MoveNext(cursor=cursor, column=column)
        self.CloseTable(table=table)
        return records

    def dump(self, name):
        dump = self.OpenTableDump(name=name, access_mode=DUMP_READER)
        chunks = [self.GetNextChunkOfTableDump(dump=dump) for _ in range(self.GetNumberOfChunksInTableDump(dump=dump))]
        assert self.GetNextChunkOfTableDump(dump=dump) == 0
        self.CloseTableDump(dump=dump)
        return chunks

    def begin_import(self, name, bank, chunks):
        self.CloseTable(table=self.create(name, bank))
        dump = self.OpenTableDump(name=name, access_mode=DUMP_WRITER)
        for chunk in chunks:
            self.PutNextChunkOfTableDump(dump=dump, chunk=chunk)
        return dump


class Server:
    """A server process with the bank `live` in a folder of its own."""

    def __init__(self, test):
        folder = tempfile.TemporaryDirectory()
        self.folder, self.test = os.path.realpath(folder.name), test
        self.live = self.folder + "/live"
        test.addCleanup(folder.cleanup)
        self.start()
        test.addCleanup(self.stop)

    def document(self):
        return f"""<database_server>
          <logging><path>{self.folder}/log</path><prefix>Database</prefix></logging>
          <socket_communication><port_number>0</port_number></socket_communication>
          <banks><bank><path>{self.live}</path></bank></banks>
          <table_split><live_table_minimum_disk_mb>0</live_table_minimum_disk_mb></table_split>
          <disk_usage_monitor><force_delete_limit_in_mb>0</force_delete_limit_in_mb>
            <force_archive_limit_in_mb>0</force_archive_limit_in_mb></disk_usage_monitor>
          <disk_utilization><precreate_block_files>false</precreate_block_files></disk_utilization>
        </database_server>"""

    def start(self):
        self.process = subprocess.Popen([PROGRAM, self.document()], stdin=subprocess.PIPE, stdout=subprocess.PIPE)
        with self.process.stdout:
            self.port = int(self.process.stdout.readline())

    def stop(self):
        self.process.stdin.close()
        try:
            self.test.assertEqual(self.process.wait(300), 0)
        finally:
            self.process.kill()

    def crash(self):
        self.process.kill()
        self.process.wait()
        self.process.stdin.close()

    def connect(self, authenticate=True):
        session = Session(self.port)
        self.test.addCleanup(session.close)
        if authenticate:
            self.test.assertEqual(session.Authenticate(value=ANONYMOUS), 1)
        return session

    def files(self, below=""):
        return b"".join(path.read_bytes() for path in Path(self.folder, below).rglob("*") if path.is_file())


class ProtocolTest(unittest.TestCase):
    def setUp(self):
        self.server = Server(self)
        self.live, self.other = self.server.live, self.server.folder + "/other"
        self.db = self.server.connect()

    def assertFails(self, code, request, /, **arguments):
        with self.assertRaises(Failure) as caught:
            request(**arguments)
        self.assertEqual(caught.exception.code, code, caught.exception.description)
        return caught.exception.description

    def test_only_three_requests_pass_the_gate(self):
        self.db.StartListeningForEvents(value=100, text="1007, 1010")
        peer = self.server.connect(authenticate=False)
        self.assertEqual((peer.Version(), peer.GetAuthenticationMethods()), ((114, 126), ANONYMOUS))
        peer.Authenticate(value=ANONYMOUS)
        self.assertIn("Unsupported authentication method.", self.assertFails(85, peer.Authenticate, value=TOKEN))
        self.assertEqual(self.db.GetEvent(text="300000").id, 1007)
        for request_id in {row[0] for row in REQUESTS.values()} - {0, 103, 117}:
            with self.subTest(request_id), peer:
                peer.socket.sendall(header(request_id))
                self.assertRaises(ConnectionError, peer.receive)
            peer = self.server.connect(authenticate=False)
        # A series of refusals is reported when it begins and when it has ended.
        self.assertEqual([self.db.GetEvent(text="0").id for _ in range(2)], [1010, 102])

    def test_events(self):
        db, listener = self.db, self.server.connect()
        self.assertEqual(listener.StartListeningForEvents(value=2, text="5000"), 0)
        self.assertFails(88, listener.StartListeningForEvents, value=2)
        self.assertEqual([listener.GetEvent(text=text).id for text in ("0", "soon", "1")], [102, 102, 101])
        # A timeout that exceeds 32 bits is a long one.
        listener.socket.sendall(encode_request("GetEvent", text=str(2**32)))
        self.assertFails(17, db.OpenTable, name="Awaited")
        self.assertEqual(listener.receive(13).id, 5009)
        before = time.time()
        for name in "Dropped", "Second", "Third":
            self.assertFails(17, db.OpenTable, name=name)
        for name in "Second", "Third":
            event = listener.GetEvent()
            self.assertEqual((event.id, event.severity), (5009, 2))
            self.assertIn(name, event.message)
            self.assertAlmostEqual(event.time / 1000, before, delta=900)

        db.StartListeningForEvents(value=9, text="7001")
        db.record("Gate", self.live, groups(2, 1))
        event = db.GetEvent()
        self.assertEqual((event.id, event.bank, event.table), (7001, self.live, "Gate"))
        self.assertEqual(db.read("Gate"), groups(2))

        db.StopListeningForEvents()
        db.StartListeningForEvents(value=9)
        self.assertEqual(db.GetEvent().id, 100)
        db.ServerStopping()
        self.assertEqual(listener.GetEvent(text="300000").id, 100)

    def test_directories_and_banks(self):
        db, other = self.db, self.other
        self.assertEqual(db.VerifyDirectoryExistence(directory=other), 0)
        self.assertEqual(db.VerifyDirectoryAsBank(directory=other, probe=True), 1)
        self.assertFalse(os.path.exists(other))
        db.MakeDirectory(text=other)
        self.assertEqual(db.VerifyDirectoryExistence(directory=other), 1)
        self.assertEqual([db.VerifyDirectoryAsNewBank(directory=path) for path in (other, self.live)], [1, 0])
        self.assertCountEqual(db.ListDirectories(text=self.server.folder),
                              [self.live, other, self.server.folder + "/log"])
        self.assertIn("/", db.ListDirectories())

        db.AddBank(path=other, alternate_id="second-1")
        self.assertCountEqual(db.ListBanks(), [self.live, other])
        self.assertEqual((db.HasTables(text=other), db.BankHasData(text=other)), (0, 0))
        db.record("Gate", other, [])
        self.assertEqual((db.HasTables(text=other), db.BankHasData(text=other)), (1, 0))
        db.record("Gate", other, groups(1))
        self.assertEqual((db.BankHasData(text=other), db.HasTables(text="/no/bank")), (1, 0))

        disk = os.statvfs(other)
        total = disk.f_blocks * disk.f_frsize
        usage = db.GetDiskUsageOfBank(data=other)
        self.assertTrue(group(1).size() <= usage.used < 10**7 and 0 < usage.available <= total and not usage.locked,
                        usage)
        system, = (each for each in db.ListFilesystemDiskUsage() if each.database)  # The machine may have more disks.
        self.assertTrue(usage.used <= system.database < system.used <= total and 0 < system.available <= total, system)
        self.assertEqual((system.locked, system.total, other.startswith(system.root)), (0, total, True))
        for request, root in (db.GetArchiveInfo, "archive_info"), (db.GetRepairInfo, "repair_info"):
            self.assertEqual(ElementTree.fromstring(request().decode("utf-16-le")).tag, root)

        db.SetMasterPasswordOfBank(bank=other, password="open sesame")
        self.assertEqual([db.IsBankMasterPasswordValid(text=f"{other}\n{p}") for p in ("open sesame", "not sesame")],
                         [1, 0])
        db.RemoveBank(bank=other)
        self.assertEqual(db.ListBanks(), [self.live])
        refusal = self.assertFails(4, db.AddBank, path=other, password="not sesame")
        db.AddBank(path=other, password="open sesame", alternate_id="again", options=4, bank_value=1, read_only=True)
        wait_until(lambda: BankStatus(4 + 16, other, "again") in db.ListBankStatus())
        self.assertEqual(db.read("Gate"), groups(1))
        self.assertFails(17, db.create, name="New", bank=other)
        db.RemoveBank(bank=other)

        db.SetStickers()
        db.AddBank(path=other, password="open sesame")
        db.RemoveBank(bank=other, delete_files=True)
        self.assertEqual(self.server.files("other"), b"")
        self.assertNotIn(b"sesame", self.server.files("log") + refusal.encode())

    def test_tables_and_columns(self):
        db = self.db
        table = db.create("Gate", self.live, description="Tür", group="North", device_type="Camera")
        self.assertEqual((table, db.GetDescriptionOfTable(table=table)), (0, ["Tür"]))
        self.assertFails(17, db.OpenTable, name="GATE", bank=self.live, create_mode=CREATE)
        self.assertEqual((db.TableExists(text="gate"), db.TableExists(text="Yard"), db.TableHasData(text="Gate")),
                         (1, 0, 0))
        self.assertEqual(db.GetArchiveSourceOfTable(table=table), [""])
        db.ApplyConfiguration(data="""<database><table><name>Gate</name>
            <description>New</description></table></database>""")
        db.CloseTable(table=db.create("Gate", self.live))
        self.assertEqual(db.GetDescriptionOfTable(table=table), ["New"])

        for key, value, expected in [("a", "1", ["1", ""]), ("bb", "22", ["1", "22"]), ("a", "", ["", "22"]),
                                     ("", "", ["", ""])]:
            db.SetMetaDataOfTable(table=table, key=key, value=value)
            self.assertEqual([db.GetMetaDataOfTable(table=table, key=k)[0] for k in ("a", "bb")], expected)

        types = {MEDIA: 1, SEQUENCES: 3, MOTION: 2, MOTION_LEVELS: 0, SIGNATURES: 4}
        for column_set, count in (0, 0), (1, 4), (2, 5):
            table = db.create(f"Set{column_set}", self.live, column_set=column_set)
            self.assertCountEqual(db.ListColumnNames(table=table), list(types)[:count])
        self.assertEqual({column: db.GetTypeOfColumn(table=table, column=column) for column in types}, types)
        cursor = db.OpenCursor(table=table, kind=READ_TABLE)
        for column, kind in types.items():
            column_id = db.GetColumnIdOfTableReadCursor(cursor=cursor, text=column)
            self.assertEqual(db.GetColumnTypeByIdOfTableReadCursor(cursor=cursor, value=column_id), kind)
            self.assertEqual(db.GetColumnNamesByTypeOfTheTableReadCursor(cursor=cursor, value=kind), [column])

        db.CloseTable(table=1)
        self.assertEqual(db.OpenTable(name="Set0"), 1)
        db.CreateTableColumn(table=1, column=MOTION, exclusive=True)
        db.CreateTableColumn(table=1, column=MOTION)
        self.assertFails(90, db.CreateTableColumn, table=1, column=MOTION, exclusive=True)
        self.assertEqual(db.ListColumnNames(table=1), [MOTION])

    def test_a_recording_is_read_back_after_a_stop_and_after_a_crash(self):
        recorded = []
        for seconds, end in ((1, 2, 3), self.server.stop), ((4, 5), self.server.crash):
            self.db.SetStickers()
            self.db.record("Gate", self.live, groups(*seconds))
            recorded += groups(*seconds)
            end()
            self.server.start()
            self.db = self.server.connect()
            # After a crash, tables may be repaired in the background.
            wait_until(lambda: self.db.TableExists(text="Gate") and self.db.read("Gate") == recorded)
        self.assertEqual([(r.begin, r.end) for r in self.db.read("Gate", SEQUENCES)], [span(1, 3), span(4, 5)])

    def test_moves(self):
        db = self.db
        db.record("Gate", self.live, groups(1, 2, 3))
        db.OpenTable(name="Gate")
        table = db.OpenTable(name="Gate")
        db.OpenCursor(table=table, kind=READ_TABLE)
        cursor = db.OpenCursor(table=table, kind=READ_TABLE)
        motion, media = (db.GetColumnIdOfTableReadCursor(cursor=cursor, text=name) for name in (MOTION, MEDIA))

        def second_after(move, **arguments):
            found = move(cursor=cursor, column=media, **arguments)
            (now,) = db.GetCurrentTimeStampOfTableReadCursor(cursor=cursor)
            return (now - T0) / 1000 if found else None

        walk = [db.MoveLast, db.MoveNext, db.MovePrevious, db.MoveFirst, db.MovePrevious, db.MoveNext]
        self.assertEqual([second_after(move) for move in walk], [3, None, 2, 1, None, 2])
        self.assertEqual(db.GetTimeSliceOfCursor(cursor=cursor, value=media), span(2, 2))
        self.assertEqual(db.GetNumberOfSubRecordsOfCursor(cursor=cursor, value=media), 5)
        self.assertFails(42, db.GetTimeSliceOfCursor, cursor=cursor, value=motion)
        records = db.GetRecords(cursor=cursor, columns=[media, motion, media])
        self.assertEqual(records, [group(2), None, group(2)])
        self.assertEqual((records[0].previous, records[0].next), (span(1, 1), span(3, 3)))

        for offset, by_mode in [(0, [1, None, None, 1, 1]), (2000, [2, 1, 2, 3, 2]), (2100, [2, 1, 2, 3, 2]),
                                (2160, [2, 2, 2, 3, 3]), (2900, [3, 2, 2, 3, 3]), (9000, [3, 3, 3, None, None])]:
            self.assertEqual([second_after(db.MoveTo, time=T0 + offset, mode=mode) for mode in range(5)], by_mode,
                             offset)

    def test_buffering_and_states(self):
        db = self.db
        table = db.create("Gate", self.live)
        db.ApplyConfiguration(data="""<database><table><name>Gate</name><prebuffer_mode>memory</prebuffer_mode>
            <buffered_millisecs_to_keep>3600000</buffered_millisecs_to_keep></table></database>""")
        add, cursor = db.open_writer(table)
        add(groups(1))
        db.BeginBufferingRecordsOfTable(table=table)
        add(groups(2))
        db.ClearBufferOfTable(table=table)
        add(groups(3, 4))
        self.assertEqual(db.read("Gate"), groups(1))
        db.CommitRecordsOfTable(table=table, value=group(2).begin)
        add(groups(5))
        db.BreakSequenceOfTable(table=table, value=group(6).begin)
        add(groups(6))
        motion = db.GetColumnIdOfTableWriteCursor(cursor=cursor, text=MOTION)
        begin, end = span(6, 6)
        db.AddRecords(cursor=cursor, columns=[motion] * 2, records=[Record(begin, begin, state=True), Record(end, end)])
        db.CloseTable(table=table)
        self.assertEqual(db.read("Gate"), groups(1, 3, 4, 5, 6))
        self.assertEqual([(r.begin, r.end) for r in db.read("Gate", SEQUENCES)], [span(1, 1), span(3, 5), span(6, 6)])
        self.assertEqual([(r.begin, r.end) for r in db.read("Gate", MOTION)], [(begin, end)])

    def test_archives_and_stickers(self):
        db = self.db
        self.assertFails(76, db.OpenSticker, table_name="Gate", sticker="early", create_mode=1)
        for second in 10, 20, 30, 40:
            db.record("Gate", self.live, groups(second, second + 1))
            self.assertEqual(db.CreateLocalArchiveOfTable(first="Gate", second=f"At{second}"), [f"At{second}"])
        self.assertEqual(db.CreateLocalArchiveOfTable(first="Gate"), [""])
        self.assertEqual(db.ListTableNames(), ["Gate"])
        self.assertCountEqual(db.ListTableNames(bank=self.live, with_archives=True),
                              ["Gate", "At10", "At20", "At30", "At40"])
        self.assertEqual([db.TableExists(text="At10", value=value) for value in (0, 1)], [0, 1])
        self.assertEqual((db.TableHasData(text="Gate"), db.GetEarliestMediaTime(text="Gate")), (1, (group(10).begin,)))
        self.assertEqual(db.read("Gate", kind=READ_TABLE), [])

        db.record("Gate", self.live, groups(50, 51))
        archive, table = db.OpenTable(name="At10"), db.OpenTable(name="Gate")
        self.assertEqual(db.GetArchiveSourceOfTable(table=archive), ["Gate"])
        db.CloseTable(table=archive)
        slices = [span(second, second + 1) for second in (10, 20, 30, 40, 50)]
        inner = [(group(second).end, group(second + 1).begin) for second in (10, 20, 30, 40, 50)]
        self.assertEqual(db.GetTimeRangesOfColumn(table=table, column=MEDIA), (slices, 1))
        self.assertEqual(db.GetTimeRangesOfColumn(table=table, stored=1), (slices, 1))
        self.assertEqual(db.GetTimeRangesOfColumnExt(table=table, column=MEDIA), (slices, inner, 1))
        begin, end = slices[1]
        for margin, expected in (0, slices[1:2]), (1, slices[:3]):
            ranges = db.GetTimeRangesOfColumnInTimeRange(table=table, column=MEDIA, begin=begin - margin,
                                                         end=end + margin)
            self.assertEqual(ranges, (expected, 0))
        folders = db.GetDataFilesOfTable(table=table, value=begin, second_value=end)
        stored = b"".join(Path(folder, name).read_bytes() for folder, *names in folders for name in names)
        self.assertEqual([all(sub.payload in stored for sub in record.subs) for record in groups(10, 20, 30)],
                         [0, 1, 0])
        db.CloseTable(table=table)

        self.assertFails(18, db.DeleteTable, name="Gate", options=2)
        db.SetStickers(groups=[("Yard", []), ("Gate", [("theft", *slices[0]), ("fire", *slices[1])])])
        self.assertFails(79, db.SetStickers)
        db.OpenSticker(table_name="Gate", sticker="flood", create_mode=1, begin=slices[3][0], end=slices[3][1])
        db.OpenSticker(table_name="Gate", sticker="flood", create_mode=0, begin=slices[2][0], end=slices[2][1])
        db.DeleteSticker(table_name="Gate", sticker="fire")
        locked = sum(db.GetStickerSize(table_name="Gate", sticker=sticker) for sticker in ("theft", "flood"))
        self.assertGreaterEqual(locked, sum(record.size() for record in groups(10, 11, 30, 31)))
        ((usage, bank),) = db.GetDiskUsageOfTable(text="Gate")
        self.assertEqual((bank, usage.locked, usage.used > locked), (self.live, locked, True))
        self.assertEqual(db.GetDiskUsageOfBank(data=self.live).locked, locked)

        self.assertFails(18, db.DeleteTable, name="Gate", options=1)
        db.DeleteTable(name="Gate", options=2)
        self.assertEqual(db.read("Gate"), groups(10, 11, 30, 31, 50, 51))
        db.DeleteTable(name="Gate", options=1 + 2 + 4 + 16)
        self.assertEqual(db.ListTableNames(with_archives=True), [])

    def test_tables_move_between_banks(self):
        db, live, other = self.db, self.live, self.other
        db.SetStickers()
        db.AddBank(path=other)
        db.record("Old", live, groups(1))
        db.record("Gate", live, groups(2))
        db.MakeTableArchiveOfOtherTable(first="Old", second="Gate")
        self.assertEqual((db.ListTableNames(), db.read("Gate")), (["Gate"], groups(1, 2)))

        db.MoveTableToOtherBank(name="Gate", target_bank=other, password="sesame", algorithm="AES",
                                size_to_encrypt=1000,
                                signing=True)
        self.assertEqual(db.ListTableNames(bank=other), ["Gate"])
        picture = Record(T0 + 3000, T0 + 3000, b"head" * 250 + b"tail" * 250)
        db.record("Gate", other, [picture])
        stored = self.server.files("other")
        self.assertEqual((b"headhead" in stored, b"tail" * 250 in stored), (False, True))
        self.assertTrue(db.read("Gate", SIGNATURES))

        db.MoveAllTablesToOtherBank(first=other, second=live)
        self.assertIn("Gate", db.ListTableNames(bank=live))
        wait_until(lambda: not db.HasTables(text=other))
        self.assertEqual(db.read("Gate"), groups(1, 2) + [picture])

        db.ApplyConfiguration(data=f"""<database><bank><path>{live}</path>
            <archive><link><destination_bank>{other}</destination_bank></link></archive></bank></database>""")
        db.TriggerArchivingOfBank(data=other)
        wait_until(lambda: db.HasTables(text=other))

    def test_a_signed_and_encrypted_table_is_copied_to_a_second_server(self):
        db, second = self.db, Server(self)
        db.record("Gate", self.live, [])
        db.SignTable(name="Gate", signing=True)
        self.assertFails(61, db.EncryptTable, name="Gate", password="sesame", algorithm="aes")
        db.EncryptTable(name="Gate", password="sesame", algorithm="AES")
        db.record("Gate", self.live, groups(1, 2, 3))
        signatures, chunks = db.read("Gate", SIGNATURES), db.dump("Gate")
        self.assertTrue(signatures)

        copy = second.connect()
        copy.SetStickers()
        copy.CloseTableDump(dump=copy.begin_import("Gate", second.live, chunks))
        second.stop()
        second.start()
        copy = second.connect()
        self.assertEqual((copy.read("Gate"), copy.read("Gate", SIGNATURES)), (groups(1, 2, 3), signatures))
        for data in b"".join(chunks), self.server.files(), second.files():
            self.assertNotIn(b"sesame", data)
            self.assertNotIn(group(1).subs[0].payload[:100], data)

        copy.SetStickers()
        copy.CloseTableDump(dump=copy.begin_import("Dropped", second.live, chunks), option=":delete")
        copy.record("Yard", second.live, groups(9))
        copy.CloseTableDump(dump=copy.begin_import("Earlier", second.live, chunks), option="Yard")
        self.assertCountEqual(copy.ListTableNames(), ["Gate", "Yard"])
        self.assertEqual(copy.read("Yard"), groups(1, 2, 3, 9))

    def test_failure_codes(self):
        db = self.db
        table, cursor, dump = {"table": UNKNOWN}, {"cursor": UNKNOWN}, {"dump": UNKNOWN}
        sticker, nowhere = {"table_name": "None", "sticker": "none"}, "/dev/null/none"
        db.SetStickers()
        for code, request, arguments in [
            (4, "AddBank", {"path": nowhere}),
            (5, "RemoveBank", {"bank": nowhere}),
            (7, "GetDiskUsageOfBank", {"data": nowhere}),
            (10, "ApplyConfiguration", {"data": "<database>"}),
            (13, "OpenTableDump", {"name": "None"}),
            (14, "GetNumberOfChunksInTableDump", dump),
            (15, "GetNextChunkOfTableDump", dump),
            (16, "PutNextChunkOfTableDump", dump),
            (17, "OpenTable", {"name": "None"}),
            (18, "DeleteTable", {"name": "None", "options": 1}),
            (19, "GetDescriptionOfTable", table),
            (20, "GetDiskUsageOfTable", {"text": "None"}),
            (21, "GetArchiveSourceOfTable", table),
            (22, "GetMetaDataOfTable", table),
            (23, "SetMetaDataOfTable", table),
            (24, "ListColumnNames", table),
            (27, "GetTypeOfColumn", table),
            (33, "OpenCursor", {**table, "kind": READ_TABLE}),
            (34, "GetCurrentTimeStampOfTableReadCursor", cursor),
            (35, "GetColumnIdOfTableReadCursor", cursor),
            (35, "GetColumnTypeByIdOfTableReadCursor", cursor),
            (35, "GetColumnNamesByTypeOfTheTableReadCursor", cursor),
            (36, "GetColumnIdOfTableWriteCursor", cursor),
            (37, "MoveFirst", cursor),
            (38, "MoveLast", cursor),
            (39, "MovePrevious", cursor),
            (40, "MoveNext", cursor),
            (41, "MoveTo", cursor),
            (42, "GetTimeSliceOfCursor", cursor),
            (44, "GetNumberOfSubRecordsOfCursor", cursor),
            (46, "GetRecords", cursor),
            (47, "BeginBufferingRecordsOfTable", table),
            (48, "CommitRecordsOfTable", table),
            (53, "AddRecords", cursor),
            (56, "ListDirectories", {"text": nowhere}),
            (58, "SetMasterPasswordOfBank", {"bank": nowhere}),
            (59, "MoveTableToOtherBank", {"name": "None"}),
            (60, "MoveAllTablesToOtherBank", {"first": nowhere}),
            (61, "EncryptTable", {"name": "None"}),
            (63, "TriggerArchivingOfBank", {"data": nowhere}),
            (64, "MakeDirectory", {"text": nowhere}),
            (66, "MakeTableArchiveOfOtherTable", {"first": "None"}),
            (67, "SignTable", {"name": "None"}),
            (69, "GetTimeRangesOfColumn", table),
            (69, "GetTimeRangesOfColumnInTimeRange", table),
            (69, "GetTimeRangesOfColumnExt", table),
            (72, "CreateLocalArchiveOfTable", {"first": "None"}),
            (73, "ClearBufferOfTable", table),
            (74, "GetDataFilesOfTable", table),
            (76, "OpenSticker", sticker),
            (77, "DeleteSticker", sticker),
            (78, "GetStickerSize", sticker),
            (81, "GetEarliestMediaTime", {"text": "None"}),
            (82, "TableHasData", {"text": "None"}),
            (87, "BreakSequenceOfTable", table),
            (90, "CreateTableColumn", table),
        ]:
            with self.subTest(request):
                self.assertFails(code, getattr(db, request), **arguments)
        self.assertEqual((db.CloseTable(**table), db.CloseCursor(**cursor), db.CloseTableDump(**dump)), (0, 0, 0))
        self.assertEqual((db.ListTableNames(bank=nowhere), db.IsBankMasterPasswordValid(text=nowhere + "\nword")),
                         ([], 0))

    def test_strangers_cannot_use_up_the_descriptors(self):
        resource.prlimit(self.server.process.pid, resource.RLIMIT_NOFILE, (256, 256))
        with contextlib.ExitStack() as strangers:
            for _ in range(700):
                strangers.enter_context(socket.create_connection(("127.0.0.1", self.server.port)))
            self.server.connect().record("Gate", self.live, groups(0))
            self.assertEqual(self.db.read("Gate"), groups(0))
            open_descriptors = len(os.listdir(f"/proc/{self.server.process.pid}/fd"))
        self.assertLess(open_descriptors, 256 * 7 // 8)
        self.assertNotIn(b"Too many open files", self.server.files("log"))

    def test_dead_peers_leave_nothing_behind(self):
        db, process = self.db, Path("/proc", str(self.server.process.pid))

        def resources():
            return len(os.listdir(process / "task")), len(os.listdir(process / "fd"))

        db.SetStickers()
        db.record("Source", self.live, groups(1))
        chunks = db.dump("Source")
        before = resources()
        peers = [self.server.connect() for _ in range(4)]
        add, _ = peers[0].open_writer(peers[0].create("Gate", self.live))
        add(groups(1))
        peers[0].socket.sendall(encode_request("AddRecords", columns=[0], records=groups(2))[:-1])
        peers[1].begin_import("Half", self.live, chunks[:-1])
        peers[2].OpenTableDump(name="Source")
        peers[2].OpenCursor(table=peers[2].OpenTable(name="Source"), kind=READ_TABLE)
        peers[3].socket.sendall(encode_request("GetEvent", text="4000000000"))
        for peer in peers:
            peer.socket.setsockopt(socket.SOL_SOCKET, socket.SO_LINGER, struct.pack("ii", 1, 0))
            peer.close()
        wait_until(lambda: all(now <= then for now, then in zip(resources(), before)))
        self.assertEqual(db.read("Gate"), groups(1))
        self.assertCountEqual(db.ListTableNames(), ["Gate", "Source"])
        for name in "Gate", "Half", "Source":  # An import needs a table that nobody has open or reserved.
            db.begin_import(name, self.live, [])


if __name__ == "__main__":
    result = unittest.main(exit=False).result
    unanswered = sorted(REQUESTS.keys() - answered) if len(sys.argv) == 1 else []
    if unanswered:
        print("Never answered:", unanswered)
    sys.exit(not result.wasSuccessful() or bool(unanswered))
