"""Holds a running server to what an administrator has set: stickers, limits, thinning and schedules.

Usage: administration_test.py SERVER_PROGRAM [unittest arguments]
"""
import contextlib
import io
import os
import re
import subprocess
import tempfile
import textwrap
import time
import unittest
import unittest.mock
from pathlib import Path

from protocol_test import (ANONYMOUS, READ_TABLE, T0, TOKEN, Connection, Failure, Record, Server, groups, span,
                           wait_until)

PAGES = Path(__file__).parents[3] / "doc"
DAY = 86_400_000
EVERYTHING = 1 + 2 + 4


def seconds(db, name):
    """The groups of a table and its archives, as the numbers that they were made from."""
    # A record is None if it has been deleted since the cursor moved to it.
    return [(record.begin - T0) // 1000 for record in db.read(name) if record]


def archive_everything(db, source, destination):
    """Waits until the monitored tables have been split too, and until all archives have left the source."""
    def is_done():
        db.TriggerArchivingOfBank(data=destination)
        live = db.ListTableNames(bank=source)
        # While a table is being split, its records are neither in the live table nor in a listed archive.
        archived = db.ListTableNames(bank=destination, with_archives=True)
        return db.ListTableNames(bank=source, with_archives=True) == live and all(
            any(each.startswith(name) for each in archived) and not db.read(name, kind=READ_TABLE) for name in live)

    wait_until(is_done)


def picture(time_stamp, size=1000):
    return Record(time_stamp, time_stamp, bytes(size))


class Site(Server):
    """A server whose disk-usage monitor runs each second. `changes` are replacements in its document."""

    def __init__(self, test, *changes):
        self.changes = [("<disk_usage_monitor>",
                         "<disk_usage_monitor><check_interval_in_seconds>1</check_interval_in_seconds>"), *changes]
        super().__init__(test)

    def document(self):
        document = super().document()
        for old, new in self.changes:
            self.test.assertIn(old, document)
            document = document.replace(old, new)
        return document

    def restart(self):
        self.stop()
        self.start()
        return self.connect()

    def configure(self, bank, settings):
        self.connect().ApplyConfiguration(
            data=f"<database><bank><path>{bank}</path>{settings}</bank></database>")


class AdministrationTest(unittest.TestCase):
    def start(self, *changes):
        self.site = Site(self, *changes)
        self.live, self.other = self.site.live, self.site.folder + "/other"
        return self.site.connect()

    def assertFails(self, code, request, /, **arguments):
        with self.assertRaises(Failure) as caught:
            request(**arguments)
        self.assertEqual(caught.exception.code, code, caught.exception.description)
        return caught.exception.description

    def test_stickers_protect_records_in_every_table(self):
        db = self.start()
        db.SetStickers(groups=[("Gate", [("evidence", *span(1, 9))])])
        db.record("Gate", self.live, groups(1, 2))
        self.assertIn("Gate", self.assertFails(18, db.DeleteTable, name="Gate", options=EVERYTHING))
        self.assertIn("Gate", self.assertFails(5, db.RemoveBank, bank=self.live, delete_files=True))
        self.assertEqual(seconds(db, "Gate"), [1, 2])

    def test_a_recorder_without_stickers_unlocks_nothing_after_a_restart(self):
        db = self.start()
        db.SetStickers(groups=[("Gate", [("evidence", *span(1, 2))])])
        for second in 1, 5:
            db.record("Gate", self.live, groups(second))
            db.CreateLocalArchiveOfTable(first="Gate")
        db = self.site.restart()
        db.SetStickers()
        self.site.configure(self.live, "<max_minutes>1</max_minutes>")  # All records are years old.
        wait_until(lambda: seconds(db, "Gate") == [1])
        evidence = self.site.connect()
        evidence.SetStickers(groups=[("Gate", [("evidence", *span(1, 2))])])
        self.assertGreater(evidence.GetStickerSize(table_name="Gate", sticker="evidence"), 0)

    def test_a_camera_with_a_wrong_clock_costs_the_others_nothing(self):
        db = self.start()
        db.SetStickers()
        now = int(time.time() * 1000)
        clocks = {"Slow": -DAY, "Right": 0, "Fast": DAY}
        rounds = 10
        for i in range(rounds):
            for name, error in clocks.items():
                db.record(name, self.live, [picture(now + error + 1000 * i, 500_000)])
        for name in clocks:
            db.CreateLocalArchiveOfTable(first=name)
        self.site.configure(self.live, "<max_size_in_mb>8</max_size_in_mb>")
        wait_until(lambda: db.GetDiskUsageOfBank(data=self.live).used <= 8 << 20)
        kept = {name: [(r.begin - now - error) // 1000 for r in db.read(name)] for name, error in clocks.items()}
        for name, numbers in kept.items():
            self.assertEqual(numbers, list(range(rounds - len(numbers), rounds)), kept)
            self.assertAlmostEqual(len(numbers), 5, delta=1, msg=kept)

    def test_thinning_and_monitoring_outlast_a_restart(self):
        db = self.start(("<table_split>", """<table_split><max_minutes>1</max_minutes>
            <live_split_table_check_interval_seconds>1</live_split_table_check_interval_seconds>"""))
        db.AddBank(path=self.other)
        self.site.configure(self.live, f"""<archive><link><destination_bank>{self.other}</destination_bank>
            <minimum_millisecs_between_records>5000</minimum_millisecs_between_records></link></archive>""")
        db.CloseTable(table=db.create("Gate", self.live))
        db.ApplyConfiguration(data="""<database><table><name>Gate</name>
            <prune_data_during_archiving>false</prune_data_during_archiving>
            <monitor_live_table_for_old_data>true</monitor_live_table_for_old_data></table></database>""")
        db = self.site.restart()
        db.SetStickers()
        db.AddBank(path=self.other)
        db.record("Gate", self.live, groups(*range(10)))
        archive_everything(db, self.live, self.other)
        self.assertTrue(db.HasTables(text=self.other))
        self.assertEqual(seconds(db, "Gate"), list(range(10)))

    def test_every_bank_that_links_to_a_destination_is_archived(self):
        db = self.start()
        db.SetStickers()
        second, destination = self.site.folder + "/second", self.site.folder + "/destination"
        for bank in second, destination:
            db.AddBank(path=bank)
        for name, bank in ("Gate", self.live), ("Door", second):
            self.site.configure(bank, f"""<archive><link><destination_bank>{destination}</destination_bank></link>
                </archive>""")
            db.record(name, bank, groups(1))
            db.CreateLocalArchiveOfTable(first=name)
        db.TriggerArchivingOfBank(data=destination)
        wait_until(lambda: len(db.ListTableNames(bank=destination, with_archives=True)) == 2)

    def test_cameras_that_have_just_begun_push_nothing_out_of_a_small_bank(self):
        db = self.start(("<precreate_block_files>false", "<precreate_block_files>true"))
        db.SetStickers()
        db.record("Gate", self.live, groups(1))
        db.CreateLocalArchiveOfTable(first="Gate")
        for number in range(8):
            add, _ = db.open_writer(db.create(f"Camera {number}", self.live))
            add([picture(T0)])
        self.assertGreater(db.GetDiskUsageOfBank(data=self.live).used, 100 << 20)
        self.site.configure(self.live, "<max_size_in_mb>100</max_size_in_mb>")
        # Each deletion in the other bank shows that the limits of all banks have been applied.
        db.AddBank(path=self.other)
        self.site.configure(self.other, "<max_minutes>1</max_minutes>")
        for second in 1, 2:
            db.record("Other", self.other, groups(second))
            db.CreateLocalArchiveOfTable(first="Other")
            wait_until(lambda: not seconds(db, "Other"))
        self.assertEqual(seconds(db, "Gate"), [1])

    def test_settings_without_effect_are_reported(self):
        db = self.start(("</path></bank>", "</path><max_minutes>60</max_minutes></bank>"))
        db.ApplyConfiguration(data="<database><bank><path>/srv/liev</path><max_minutes>9</max_minutes></bank></database>")
        self.site.configure(self.live, "<max_minutes>60</max_minutes>")
        log = self.site.files("log").decode()
        for text in "'banks/bank/max_minutes', which is ignored", "There is no bank '/srv/liev'", "no 'table_split'":
            self.assertIn(text, log)

    def test_the_commands_of_the_page_make_a_token(self):
        page = (PAGES / "database-server.md").read_text()
        commands, _ = re.findall(r"(?s)```sh\n(.*?)```", page)
        authentication, = re.findall("(?s)<authentication>.*</authentication>", page)
        folder = Path(self.enterContext(tempfile.TemporaryDirectory()))
        subprocess.run(["bash", "-e"], input=commands, text=True, cwd=folder, check=True)
        variables = {"OSTRAKIT_DATABASE_TOKENS": str(folder / "database.tokens")}
        with unittest.mock.patch.dict(os.environ, variables):
            site = Site(self, ("</port_number>", "</port_number>" + authentication))
        client = site.connect(authenticate=False)
        self.assertFails(85, client.Authenticate, value=ANONYMOUS)
        client.Authenticate(value=TOKEN, text=(folder / "recorder.token").read_text())
        self.assertEqual(client.ListBanks(), [site.live])

    def test_the_steps_of_the_page_lead_to_a_server_with_tls(self):
        page = (PAGES / "database-server.md").read_text().replace("recorder.example", "localhost")
        _, commands = re.findall(r"(?s)```sh\n(.*?)```", page)
        client, = re.findall(r"(?s)```python\n(.*?)```", page)
        folder = self.enterContext(tempfile.TemporaryDirectory())
        fingerprint = subprocess.run(["bash", "-e"], input=commands, text=True, cwd=folder, check=True,
                                     stdout=subprocess.PIPE, stderr=subprocess.DEVNULL).stdout.strip().split("=")[1]
        with unittest.mock.patch.dict(os.environ, {"OSTRAKIT_CERTIFICATES": folder}):
            site = Site(self, ("</port_number>",
                               f"</port_number><serverCertificateHash>{fingerprint}</serverCertificateHash>"))
        client = client.replace("7474", str(site.port)).replace("server.crt", folder + "/server.crt")
        names = {"Connection": Connection}
        exec(textwrap.dedent(client), names)
        with names["server"] as server:
            server.call("Authenticate", value=ANONYMOUS)
            self.assertEqual(server.call("ListBanks"), [site.live])

    def test_the_examples_of_the_page_work(self):
        """Runs them in their order, below the folder of the site and at the port of its server."""
        page = (PAGES / "database-administration.md").read_text()
        documents, scripts = (re.findall(rf"(?s)```{kind}\n(.*?)```", page) for kind in ("xml", "python"))

        class PageSite(Server):
            def document(self):
                document, = documents
                return self.localize(document.replace(">7474<", ">0<"))

            def localize(self, text):
                return re.sub("/(srv|var)/", self.folder + r"/\1/", text)

        site = PageSite(self)
        db = site.connect()
        live, archive = (f"{site.folder}/srv/{name}/bank" for name in ("live", "archive"))
        os.mkdir(site.folder + "/srv/backup")
        db.CloseTable(table=db.create("Cash desk", live))
        output, names = io.StringIO(), {}
        with contextlib.redirect_stdout(output):
            for script in scripts:
                exec(site.localize(script.replace("(7474)", f"({site.port})")), names)
        names["server"].close()
        self.assertIn("bytes are locked", output.getvalue())
        self.assertEqual(names["event"].id, 102, names["event"])

        db.record("Cash desk", live, groups(*range(20)))
        db.record("Gate", live, groups(*range(20)))
        for name in db.ListTableNames(bank=live):
            db.CreateLocalArchiveOfTable(first=name)
        archive_everything(db, live, archive)
        self.assertEqual(seconds(db, "Cash desk"), list(range(20)))
        self.assertEqual(seconds(db, "Gate"), [0, 10])
        self.assertNotIn(groups(0)[0].subs[0].payload[:100], site.files("srv/archive/bank/" + next(
            name for name in db.ListTableNames(bank=archive, with_archives=True) if name.startswith("Cash"))))


if __name__ == "__main__":
    unittest.main()
