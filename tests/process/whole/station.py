"""How a driver joins the site that has them all.

A station is a driver's port, its peer, and a check that the two carry something. Every subclass
of Station in a file <field>_stations.py of this folder is part of the site, unless its name
begins with an underscore; modbus_stations.py and dnp3_stations.py show both directions.

    class Meter(Station):
        def plan(self):                     # its part of the site; keeps only plain data
            self.port = self.take("dlt645", 1, templates=["meter"])

        def start(self):                    # its peer, in threads or as programs
            self.meter = ScriptedMeter(self.line(self.port))
            self.meter.start()

        def carries(self, value):           # puts the value in, returns what comes out
            self.meter.energy = value
            return self.tool.values(self.port, "counter")[0]

From start() on it runs in a process of the station's own. The site kills that process and what it
has started to restart the peer, and freezes them to let it hang: a station needs no code for
either. Its peer must outlive a lost connection, though, as a real one does.

To try some alone: whole_test.py Meter OtherStation
"""

import contextlib
import re
import threading
import time

import sandbox
from sandbox import LOCAL


class Station:
    # Of a collecting driver that takes controls: their numbers on self.port, as the tool gives them.
    controls = ()
    digitals = None  # the digital point of each control, where it has another number
    only_on = ()  # the controls that have no other direction
    needs_disk = False  # its values travel in a file that the gateway writes first

    def plan(self):
        raise NotImplementedError

    def prepare(self, gateway):
        """What the driver needs on its machine, before the sandbox.Gateway starts."""

    def start(self):
        """The gateway may be running already, or not yet. Don't wait for it."""

    def carries(self, value):
        """Sends `value` (1 to 99, another for each check) through the driver, and returns what
        has arrived at the other end. It is called again and again until that is `value`, after
        an exception too, so it needn't wait. Where no number can travel, return `value` for
        something that has happened since the first call with it."""
        raise NotImplementedError

    def started_up(self):
        """False while the driver has yet to ask something during which it refuses controls."""
        return True

    def operated(self):
        """[(number, on)]: what the device has executed since start(), in order. The number is
        the one of `controls` that stands for the address that the device saw."""
        return []

    def refuse(self):
        """True from a device that from now on refuses to execute its first control."""
        return False

    def merged(self, *logs):
        """For operated(), of several devices: what each has added since the last call goes last."""
        known = vars(self).setdefault("_merged", [])
        for device, log in enumerate(logs):
            known += [(device, what) for what in log[sum(device == d for d, _ in known):]]
        return [what for _, what in known]

    # --- for plan() ---

    def number(self):
        """A free port number, each one more than the last. Any of them can be a serial line."""
        return self.site.number()

    def net_port(self, fixed=None):
        """A free TCP or UDP port at LOCAL; or declares one that the driver insists on. These are
        what is cut when the station's link is."""
        self.net_ports.append(fixed or self.site.net_port())
        return self.net_ports[-1]

    def take(self, sample, port, changes=None, *, number=None, templates=(), files=()):
        """Port `port` of example/sites/<sample>, under a new number, which is returned.

        changes: {old text: new text or number} in its lines, all made at once; "{port}" in a new
        text is the new number. templates: items of its protocolbegin that name inf/<item>.inf;
        they get a name that no other station has. files: of the sample, under their own names.
        """
        number, site = number or self.number(), sandbox.site(sample)
        found = re.search(rf"(?ms)^portbegin,{port},(.*?)(?=^portbegin|\Z)",
                          site["config.ini"].decode("gb2312"))
        assert found, f"{sample} has no port {port}"
        text = found[1]
        for old in changes or ():
            assert old in text, f"{old!r} is not in port {port} of {sample}"
        if changes:
            text = re.sub("|".join(map(re.escape, sorted(changes, key=len, reverse=True))),
                          lambda old: str(changes[old[0]]).replace("{port}", str(number)), text)
        for name in templates:
            head, marker, items = text.partition("protocolbegin")
            text = head + marker + re.sub(rf"(?<=,){name}(?=,)", f"{name}{number}", items)
            self.file(f"inf/{name}{number}.inf", site[f"inf/{name}.inf"])
        for name in files:
            self.file(name, site[name])
        return self.add(f"portbegin,{number},{text}")

    def add(self, lines):
        """A port that no sample has, from sandbox.port(self.number(), ...). Returns its number."""
        number, _, second = lines.split(",", 4)[1:4]
        self.site.ports[int(number)] = lines
        if "." not in second:  # a socket has its address there
            self.serial_ports.append(int(number))
        return int(number)

    def source(self, analogs=0, digitals=0, counters=0, *, lines=""):
        """For a forwarding driver: the number of a collecting port with these points, which the
        site feeds. Before carries(value), its analogs and counters become `value`, and its
        digitals value % 2. lines: its pidnamebegin and rtubegin."""
        self.sources.append(self.site.source(analogs, digitals, counters, lines))
        return self.sources[-1]

    def file(self, name, content):
        """A file of the site's archive; with a name such as "/opt/data/x.key", one beside it."""
        known = self.site.files.setdefault(name, content)
        assert known == content, f"another station has another {name}"

    def front_end(self, **items):
        """Items of the site's first line, as sandbox.front_end() takes them."""
        self.site.front_end.update(items)

    def other(self, kind):
        """The station of that class, planned. It joins the site if it isn't part of it."""
        return self.site.station(kind)

    # --- for the rest; also self.tool, a configtool.Tool, and self.opt, the gateway's /opt ---

    def line(self, port):
        """The far end of a serial port, as a sandbox.Line."""
        return sandbox.Line(self.descriptors[port])

    @staticmethod
    def accept(net_port, serve, address=LOCAL):
        """Calls serve(socket) in a new thread for each connection that the gateway makes."""
        def accepting(server):
            while True:
                beside(serve, server.accept()[0])
        server = sandbox.listen(net_port, address)
        server.settimeout(None)
        beside(accepting, server)


def beside(work, *arguments):
    """Runs work(*arguments) in a thread, which a lost connection ends quietly."""
    def run():
        try:
            work(*arguments)
        except OSError:
            pass
    threading.Thread(target=run, daemon=True).start()


def again(work, pause=0.5):
    """Runs work() in a thread again and again, however it ends: a caller that calls anew."""
    def run():
        while True:
            with contextlib.suppress(Exception):
                work()
            time.sleep(pause)
    beside(run)
