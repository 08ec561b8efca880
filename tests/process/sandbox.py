"""The whole gateway in a private world of its own.

The gateway uses fixed paths, interface names and shared-memory keys. A test script runs
itself again inside new mount, network, IPC and host-name namespaces, where all of these
are free, and starts the gateway there:

    import unittest, sandbox

    class Polling(unittest.TestCase):
        def test_values_arrive(self):
            site = sandbox.site("modbus", {"adp,1,0,3,30": "adp,1,0,3,5"})  # offline after 5 s
            with sandbox.start(site, serial=2) as gateway, configtool.Tool() as tool:
                gateway.serial[1].expect(b"\\x01\\x04")
                ...
                tool.expect(1, analog=[230, 50])

    if __name__ == "__main__":
        sandbox.main()

site() gives a sample of example/sites, whose peers are all at LOCAL. What no sample should show
is built from config() and port(), as {"config.ini": ..., "inf/meter.inf": ...}. tests/peers has
the peers that several tests need.

Inside, the gateway is 192.168.1.10 on eth0 of HOSTA. start(..., twin=True) gives a second
one with a network, a memory and a name of its own, 192.168.1.11 on eth0 of HOSTB; cut() and
mend() pull either one's network plug. 192.168.1.20 to .29 are free for the test's
own peers: bind a socket to one of them. /dev/dscom01 and up are pseudo-terminals whose
other end is gateway.serial[1] and up. gateway.opt is what the gateway sees as /opt.

Wait for a condition, never for a time: wait_for(), gateway.wait_log(), line.expect().
The gateway's program is taken from the environment variable VELOX; VELOX_ECHO names one
whose DEMO1 ports send back what they get, VELOX_EMULATOR what runs the board's. Leaving the `with`
block stops it in order and fails the test when it doesn't end with 0; a test that expects
another end calls gateway.wait_exit() itself. Needs util-linux and iproute2.
"""

import ctypes
import os
import pathlib
import re
import select
import shutil
import signal
import socket
import struct
import subprocess
import sys
import tempfile
import time
import tty
import unittest

PROJECT = pathlib.Path(__file__).resolve().parents[2]
sys.dont_write_bytecode = True
sys.path += [str(PROJECT / "tests/peers"), str(PROJECT / "tools")]
import installsite  # noqa: E402

LOCAL = "127.0.0.1"
GATEWAY, TWIN = "192.168.1.10", "192.168.1.11"
PEERS = [f"192.168.1.{n}" for n in range(20, 30)]
# Seconds; only a failing test waits that long. More than a minute: a gateway that has called a
# TCP device in vain for five seconds calls it again after one.
PATIENCE = float(os.environ.get("VELOX_PATIENCE", 120))

# Kinds of network ports.
UDP, TCP_SERVER, TCP_CLIENT, MULTICAST, TCP_SERVER_SHARED, UDP_PEER_NEXT = 1, 2, 3, 4, 6, 7


def wait_for(condition, what, seconds=PATIENCE):
    """The first true value of condition(); fails with `what` when there is none in time."""
    end = time.monotonic() + seconds
    while True:
        value = condition()
        if value:
            return value
        if time.monotonic() > end:
            raise AssertionError(f"waited in vain for {what() if callable(what) else what}")
        time.sleep(0.005)


# --- what a site is made of -------------------------------------------------------------


def front_end(**items):
    """The front end's line. Items by their place, as i4="192.168.1.20"; i24 is the version."""
    values = [""] * 26
    values[0], values[24] = "128", "V2.07"
    for name, value in items.items():
        values[int(name[1:])] = str(value)
    return "configbegin," + ",".join(values) + ",end"


def port(number, name, *, serial=None, net=None, second=None, ai=0, di=0, pi=0, sam=0, controls=0,
         fix=0, fix_groups=0, master="", slave="", forwarding=False, retry="", retry_time="",
         wait_time="", check_time="", table=None, names=None, protocol=None, **more):
    """A port's lines. serial: "9600,N,8,1"; net and second: (port, address, kind)."""
    if serial is not None:
        link = (serial.split(",") + ["0", "0", "", "1", "0", "0", "0"])[:11]
    else:
        link = [*net, *(second or (0, "0.0.0.0", 0))]
    items = [*link, name, master, slave, "", ai, di, pi, sam, controls, fix, fix_groups, 0, retry,
             retry_time, wait_time, int(forwarding), check_time, "", more.get("clock_every", ""),
             more.get("ai_expressions", 0), more.get("di_expressions", 0), 0, 0, "end"]
    lines = [f"portbegin,{number}," + ",".join(map(str, items))]
    lines.append("measurebegin," + (table + ",end" if table else "end"))
    if names:
        lines.append("pidnamebegin," + ",".join(names) + ",end")
    if protocol is not None:
        lines.append("protocolbegin," + protocol)
    return "\r\n".join(lines)


def config(*ports, **front_end_items):
    return "\r\n".join([front_end(**front_end_items), *ports]) + "\r\n"


def site(name, changes=None, *, ports=()):
    """The sample site example/sites/<name>, as {file: bytes}. changes: {old text: new text},
    made wherever the old one stands outside comments. ports: more of them, from port()."""
    files = installsite.read_site(PROJECT / "example/sites" / name)
    assert "config.ini" in files, f"there is no sample site {name}"
    files["config.ini"] = re.sub(rb"(?m)^#.*", b"", files["config.ini"])
    for old, new in (changes or {}).items():
        assert any(_bytes(old) in c for c in files.values()), f"{old!r} is not in the site {name}"
        files = {n: c.replace(_bytes(old), _bytes(new)) for n, c in files.items()}
    files["config.ini"] += _bytes("".join(f"\n{lines}\n" for lines in ports))
    return files


def _bytes(content):
    return content.encode("gb2312") if isinstance(content, str) else content


def pack(files):
    """A configuration archive of {name: text or bytes}."""
    return installsite.pack([(name, _bytes(content)) for name, content in files.items()])


def store(starts=0):
    """A parameter store whose start counter is `starts`."""
    image = bytearray(950)
    image[852:854] = struct.pack(">H", starts)
    return bytes(image)


# --- the far ends of the gateway's ports ------------------------------------------------


class Line:
    """The far end of a serial line, or any connected socket, as a stream of bytes."""

    def __init__(self, source):
        self.source = source
        self.fd = source if isinstance(source, int) else source.fileno()
        self.got = b""

    def send(self, data):
        view = memoryview(data)
        while view:
            select.select([], [self.fd], [], PATIENCE)
            view = view[os.write(self.fd, view):]

    def poll(self):
        while select.select([self.fd], [], [], 0)[0]:
            try:
                data = os.read(self.fd, 65536)
            except OSError:  # nobody holds the other end
                return
            if not data:
                return
            self.got += data

    def expect(self, data):
        """Waits for `data`; what came before it, and it, are taken out."""
        def there():
            self.poll()
            return data in self.got
        wait_for(there, lambda: f"{data!r}, got {self.got[-200:]!r}")
        before, self.got = self.got.split(data, 1)
        return before

    def read(self, count):
        def there():
            self.poll()
            return len(self.got) >= count
        wait_for(there, lambda: f"{count} bytes, got {len(self.got)}")
        data, self.got = self.got[:count], self.got[count:]
        return data

    def close(self):
        os.close(self.fd) if isinstance(self.source, int) else self.source.close()


class Stream(Line):
    """A Line for a peer's thread: read() waits without a limit, and fails when the other end goes."""

    def read(self, count):
        while len(self.got) < count:
            more = os.read(self.fd, 65536)
            if not more:
                raise ConnectionError("the gateway has closed the connection")
            self.got += more
        data, self.got = self.got[:count], self.got[count:]
        return data


def connect(address, peer=None):
    """A TCP connection to the gateway from one of the peers' addresses, or within LOCAL."""
    peer = peer or (LOCAL if address[0] == LOCAL else PEERS[0])

    def attempt():
        s = socket.socket()
        s.setsockopt(socket.SOL_SOCKET, socket.SO_REUSEADDR, 1)
        try:
            s.bind((peer, 0))
            s.connect(address)
            return s
        except OSError:
            s.close()
    return Line(wait_for(attempt, f"a listener at {address}"))


def listen(port, peer=PEERS[0]):
    s = socket.socket()
    s.setsockopt(socket.SOL_SOCKET, socket.SO_REUSEADDR, 1)
    s.bind((peer, port))
    s.listen(4)
    s.settimeout(PATIENCE)
    return s


def datagrams(port, peer=PEERS[0]):
    s = socket.socket(socket.AF_INET, socket.SOCK_DGRAM)
    s.setsockopt(socket.SOL_SOCKET, socket.SO_REUSEADDR, 1)
    s.bind((peer, port))
    s.settimeout(PATIENCE)
    return s


# --- the gateway ------------------------------------------------------------------------


class Gateway:
    def __init__(self, site, serial, archive, parameters, root, program, twin):
        self.program = program or os.environ["VELOX"]
        self.twin = twin
        self.plug = "plug-b" if twin else "plug-a"  # this gateway's end of the plant's switch
        self.root = pathlib.Path(root or tempfile.mkdtemp(prefix="gateway-"))
        self.keep = root is not None
        self.opt, self.run, self.dev = (self.root / n for n in ("opt", "run", "dev"))
        for folder in (self.opt / "app", self.opt / "data", self.run, self.dev, self.root / "tmp"):
            folder.mkdir(parents=True, exist_ok=True)
        if isinstance(site, (str, pathlib.Path)):
            site = installsite.read_site(pathlib.Path(site))
        if archive is None and site is not None:
            archive = pack(site)
        if archive is not None:
            (self.opt / "DSFileSystem.dfs").write_bytes(archive)
        if parameters is not None:
            (self.opt / "data/eeprom.bin").write_bytes(parameters)
        self.serial = {n: self.terminal(n) for n in range(1, serial + 1)}
        self.log_file = self.opt / "app/veloxrunning.log"
        self.console_file = self.root / "console"
        self.process = None

    def terminal(self, number):
        far, near = os.openpty()
        tty.setraw(near)
        name = self.dev / f"dscom{number:02d}"
        name.unlink(missing_ok=True)
        name.symlink_to(os.ttyname(near))
        self.near_ends = getattr(self, "near_ends", []) + [near]  # held: the line stays up
        return Line(far)

    def start(self):
        (self.opt / "velox").touch()
        # The gateway gets its own /opt, /run, /dev and /tmp; the test keeps the real ones.
        setup = f"""set -e; cd {self.root}
            mount --bind {self.program} opt/velox
            for n in null zero full random urandom tty; do
              touch dev/$n; mount --bind /dev/$n dev/$n; done
            mkdir -p dev/pts dev/shm; mount --rbind /dev/pts dev/pts
            mount --rbind opt /opt; mount --rbind run /run; mount --rbind tmp /tmp
            mount --rbind dev /dev
            {TWIN_SETUP if self.twin else ""}
            cd /opt; exec {os.environ.get("VELOX_EMULATOR", "")} /opt/velox"""
        with open(self.console_file, "ab") as console:
            self.process = subprocess.Popen(
                ["unshare", "-mniu" if self.twin else "-m", "sh", "-c", setup], stdin=subprocess.DEVNULL, stdout=console,
                stderr=subprocess.STDOUT, preexec_fn=_die_with_parent)
        if self.twin:
            own, theirs = "/proc/self/ns/net", f"/proc/{self.process.pid}/ns/net"
            wait_for(lambda: os.readlink(own) != os.readlink(theirs), "the twin's network")
            # The kernel may still be clearing away the plug of an earlier twin.
            subprocess.run(["ip", "link", "del", self.plug], stderr=subprocess.DEVNULL)
            ip(f"link add {self.plug} type veth peer name eth0 netns {self.process.pid}")
            ip(f"link set {self.plug} master plant up")
        return self

    def cut(self):
        ip(f"link set {self.plug} down")

    def mend(self):
        ip(f"link set {self.plug} up")

    def datagrams(self):
        """How many it has sent, into a network that is cut too."""
        with open(f"/proc/{self.process.pid}/net/snmp") as counters:
            names, counts = (line.split() for line in counters if line.startswith("Udp:"))
        return int(counts[names.index("OutDatagrams")])

    @property
    def log(self):
        return self.log_file.read_text("utf-8", "replace") if self.log_file.exists() else ""

    @property
    def console(self):
        return self.console_file.read_text("utf-8", "replace")

    def _wait_text(self, read, text, count):
        def there():
            return read().count(text) >= count or self.process.poll() is not None
        wait_for(there, lambda: f"{text!r} in\n{read()[-3000:]}")
        if read().count(text) < count:
            raise AssertionError(f"the gateway ended with {self.process.returncode} before "
                                 f"{text!r}:\n{self.console[-6000:]}")

    def wait_log(self, text, count=1):
        self._wait_text(lambda: self.log, text, count)

    def wait_console(self, text, count=1):
        self._wait_text(lambda: self.console, text, count)

    def wait_running(self):
        """Until the main loop is about to turn."""
        self.wait_log("before entry loop")

    def signal(self, number):
        self.process.send_signal(number)

    def wait_exit(self):
        """The exit code; minus the signal's number for a process that a signal ended."""
        wait_for(lambda: self.process.poll() is not None,
                 lambda: f"the gateway's end:\n{self.console[-3000:]}")
        return self.process.returncode

    def stop(self):
        if self.process.poll() is None:
            self.signal(signal.SIGTERM)
        return self.wait_exit()

    def __enter__(self):
        return self.start()

    def __exit__(self, kind, value, trace):
        ended = self.process.poll() is not None
        try:
            code = self.stop()
            if kind is None and not ended and code != 0:
                raise AssertionError(f"the gateway ended with {code}:\n{self.console[-6000:]}")
            if kind is not None:
                print(f"--- console\n{self.console[-4000:]}\n--- log\n{self.log[-4000:]}",
                      file=sys.stderr)
        finally:
            if self.process.poll() is None:
                self.process.kill()
                self.process.wait()
            for line in self.serial.values():
                line.close()
            for near in getattr(self, "near_ends", []):
                os.close(near)
            if not self.keep:
                shutil.rmtree(self.root, ignore_errors=True)


def start(site=None, *, serial=0, archive=None, parameters=store(), root=None, program=None,
          twin=False):
    """A gateway for `with`. site: a folder or {name: text}. Give `root` to start again on
    what an earlier gateway left, or `archive` and `parameters` as raw bytes (None: no file)."""
    return Gateway(site, serial, archive, parameters, root, program, twin)


def shared_memory(key, size):
    """The bytes of a System V block that the gateway has made."""
    libc = ctypes.CDLL(None, use_errno=True)
    libc.shmat.restype = ctypes.c_void_p
    block = libc.shmget(key, size, 0)
    if block < 0:
        raise OSError(ctypes.get_errno(), "no such shared memory")
    address = libc.shmat(block, None, 0)
    return memoryview((ctypes.c_char * size).from_address(address)).cast("B")


def _die_with_parent():
    ctypes.CDLL(None).prctl(1, signal.SIGKILL)


# --- the private world ------------------------------------------------------------------


# A restart doesn't change a device's hardware address, and the others go on using the one they know.
TWIN_SETUP = f"""hostname HOSTB; ip link set lo up
    until ip link show eth0 >/dev/null 2>&1; do sleep 0.01; done
    ip link set eth0 address 02:00:c0:a8:01:0b
    ip addr add {TWIN}/24 dev eth0; ip link set eth0 up; ip route add 224.0.0.0/4 dev eth0"""


def ip(words):
    subprocess.run(["ip", *words.split()], check=True)


def enter():
    """Runs this script again inside its own namespaces."""
    if "VELOX_SANDBOX" not in os.environ:
        os.environ["VELOX_SANDBOX"] = "1"
        os.execvp("unshare", ["unshare", "-rnmiu", sys.executable, *sys.argv])
    socket.sethostname("HOSTA")
    ip("link set lo up")
    # The plant's network is a switch; the peers' addresses are its own.
    ip("link add plant type bridge")
    for peer in PEERS:
        ip(f"addr add {peer}/24 dev plant noprefixroute")
    ip("link add eth0 type veth peer name plug-a")
    ip(f"addr add {GATEWAY}/24 dev eth0")
    for link in ("plant", "eth0", "plug-a"):
        ip(f"link set {link} up")
    ip("link set plug-a master plant")
    ip("route add 224.0.0.0/4 dev eth0")


def own_root():
    """After enter(): a root folder in which the gateway can make /COMTRADE and /log."""
    entries = [e for e in pathlib.Path("/").iterdir() if e.name not in ("COMTRADE", "log")]
    root, here = pathlib.Path("/mnt"), os.getcwd()
    subprocess.run(["mount", "-t", "tmpfs", "root", root], check=True)
    for entry in entries:
        if entry.is_symlink():
            (root / entry.name).symlink_to(os.readlink(entry))
        elif entry.is_dir() and entry != root:
            (root / entry.name).mkdir()
            subprocess.run(["mount", "--rbind", entry, root / entry.name], check=True)
    os.chroot(root)
    os.chdir(here)


def main():
    enter()
    unittest.main(verbosity=2, warnings="ignore")
