#!/usr/bin/env python3
"""Every driver in one gateway, for half an hour of trouble.

    cmake --preset release && cmake --build --preset release --target gateway_watched
    /usr/bin/python3 bench/soak.py [--minutes 30] [--seed N] [STATION...]

The site is that of tests/process/whole. In each round a third of the peers are cut off, hang or are
gone, for up to 45 s; the gateway's clock may be stepped, and its disk may fill. Then every station
has to carry a new value by itself, with the clock and the disk as they are. It ends with 1 when one
doesn't, when memory, descriptors or threads have grown, or when the gateway doesn't stop with 0.
"""

import argparse
import errno
import os
import pathlib
import random
import re
import statistics
import subprocess
import sys
import time

ROOT = pathlib.Path(__file__).resolve().parents[1]
sys.path += [str(ROOT / "tests/process"), str(ROOT / "tests/process/whole")]
sys.dont_write_bytecode = True
import sandbox  # noqa: E402
import wholesite  # noqa: E402
from sandbox import ip  # noqa: E402

LONGEST_TROUBLE, AT_REST = 45, 30  # seconds
LONGEST_RETURN = 180  # seconds; the gateway rests for a minute between its calls to a lost device
CLOCK_STEPS = 2, 90, 3600, 86400, 400 * 86400  # seconds, either way
GROWTH = {"memory": 1024, "descriptors": 2, "threads": 0}  # that counts as level; memory in kB


def small_disk(root):
    """The gateway's /opt, and the folders that it makes in the root."""
    disk = root / "opt"
    disk.mkdir(parents=True)
    subprocess.run(["mount", "-t", "tmpfs", "-o", "size=32m", "disk", disk], check=True)
    for name in "COMTRADE", "log":
        for folder in disk / f"root-{name}", pathlib.Path("/", name):
            folder.mkdir()
        subprocess.run(["mount", "--bind", disk / f"root-{name}", f"/{name}"], check=True)
    return disk


def fill(ballast):
    with open(ballast, "ab", buffering=0) as file:
        try:
            while True:
                file.write(bytes(65536))
        except OSError as error:
            assert error.errno == errno.ENOSPC


def lay_dead_end():
    """Routing table 7 leads nowhere, without a word. Rules for it come before local delivery."""
    ip("link add void type veth peer name void-end")
    for link in "void", "void-end":
        ip(f"link set {link} up arp off")
    pathlib.Path("/proc/sys/net/ipv4/conf/void/route_localnet").write_text("1")
    ip(f"route add default dev void src {sandbox.LOCAL} table 7")
    ip("rule add pref 100 lookup local")
    ip("rule del pref 0")


def cut(peer, seconds):
    """Packets vanish both ways. On a serial line, what the gateway sends is lost."""
    rules = [f"pref 7 {end} {port} lookup 7" for port in peer.net_ports for end in ("sport", "dport")]
    for rule in rules:
        ip("rule add " + rule)
    if peer.serial_ports:
        peer.hang()
    time.sleep(seconds)
    peer.lose_bytes()
    peer.resume()
    for rule in rules:
        ip("rule del " + rule)


def hang(peer, seconds):
    peer.hang()
    time.sleep(seconds)
    peer.resume()


def restart(peer, seconds):
    peer.stop()
    time.sleep(seconds)
    peer.start()


class Soak:
    def __init__(self, site, disk, chance):
        self.site, self.ballast, self.chance = site, disk / "ballast", chance
        self.process = pathlib.Path(f"/proc/{site.gateway.process.pid}")
        self.samples, self.returns, self.turns, self.failures = [], [], [], []
        self.counts = dict.fromkeys(["cut", "hang", "restart", "clock step", "full disk"], 0)

    def share_of_a_core(self):
        def used():
            times = (self.process / "stat").read_text().rpartition(")")[2].split()[11:13]
            return sum(map(int, times)) / os.sysconf("SC_CLK_TCK")
        before = used()
        time.sleep(AT_REST)
        return f"{(used() - before) / AT_REST:.1%}"

    def sample(self):
        """The least of two seconds: connections and jobs come and go."""
        def now():
            time.sleep(0.1)
            status = (self.process / "status").read_text()
            memory, threads = (int(re.search(rf"{name}:\s*(\d+)", status)[1]) for name in ("RssAnon", "Threads"))
            return memory, len(os.listdir(self.process / "fd")), threads
        return dict(zip(GROWTH, map(min, zip(*(now() for _ in range(20))))))

    def upset_the_machine(self):
        told = []
        if self.chance.random() < 0.5:
            step = self.chance.choice(CLOCK_STEPS) * self.chance.choice((1, -1))
            self.site.watch.clock_step += step
            self.counts["clock step"] += 1
            told.append(f"clock {step:+} s")
        if self.chance.random() < 0.3:
            fill(self.ballast)
            self.counts["full disk"] += 1
            told.append("disk full")
        return told

    def round(self):
        peers = list(self.site.peers.values())
        troubles = {peer.name: (self.chance.choice((cut, hang, restart)), self.chance.uniform(0, LONGEST_TROUBLE))
                    for peer in self.chance.sample(peers, len(peers) // 3 or 1)}
        told = self.upset_the_machine()

        def suffer(peer):
            peer.feed()
            if peer.name in troubles:
                trouble, seconds = troubles[peer.name]
                self.counts[trouble.__name__] += 1
                trouble(peer, seconds)

        def come_back(peer):
            try:
                return peer.check(LONGEST_RETURN)
            except AssertionError as failure:
                trouble, seconds = troubles.get(peer.name, (None, 0))
                self.failures.append(f"round {len(self.samples) + 1}, {trouble and trouble.__name__} "
                                     f"for {seconds:.0f} s, {told}: {failure}")
                print(self.failures[-1])
                peer.restart()
                return LONGEST_RETURN

        self.site.each(suffer)
        seconds = self.site.each(come_back, [peer for peer in peers if not peer.needs_disk])
        self.ballast.unlink(missing_ok=True)
        seconds |= self.site.each(come_back, [peer for peer in peers if peer.needs_disk])
        assert self.site.gateway.process.poll() is None, "the gateway has ended"
        self.returns += [(seconds[name], name) for name in troubles]
        self.samples.append(self.sample())
        self.turns.append(self.site.watch.take_longest())
        last = max(seconds, key=seconds.get)
        print(f"round {len(self.samples)}: {self.samples[-1]}, longest turn {self.turns[-1]:.0f} ms, "
              f"last back {last} after {seconds[last]:.0f} s", *told, sep="; ")

    def judge(self):
        """The last third against the second: in the first, buffers are still finding their size."""
        third = max(1, len(self.samples) // 3)
        for what, allowed in GROWTH.items():
            values = [sample[what] for sample in self.samples]
            print(f"{what}: {values[0]} at first, {values[-1]} at last, {max(values)} at most")
            grown = min(values[-third:]) - min(values[-2 * third:][:third])
            if grown > allowed:
                self.failures.append(f"{what}: grown by {grown}")
        print(f"{self.counts}; values were back after {statistics.median(s for s, _ in self.returns):.1f} s "
              f"(median), {max(self.returns)[0]:.0f} s at most ({max(self.returns)[1]}); "
              f"longest turn {max(self.turns):.0f} ms")


def main():
    parser = argparse.ArgumentParser(description=__doc__, formatter_class=argparse.RawDescriptionHelpFormatter)
    parser.add_argument("stations", nargs="*")
    parser.add_argument("--minutes", type=float, default=30)
    parser.add_argument("--seed", type=int, default=1)
    parser.add_argument("--gateway", type=pathlib.Path, default=ROOT / "build/release/tests/gateway_watched")
    given = parser.parse_args()
    sys.stdout.reconfigure(line_buffering=True)
    wholesite.enter()
    lay_dead_end()
    root = pathlib.Path("/soak")
    disk = small_disk(root)
    with wholesite.Site(wholesite.all_stations(given.stations), root=root, program=given.gateway.resolve()) as site:
        soak = Soak(site, disk, random.Random(given.seed))
        site.check()
        print(f"{len(site.peers)} stations, {len(site.ports)} ports, {len(site.protocols())} drivers:",
              f"{soak.share_of_a_core()} of a core at rest;", soak.sample())
        end = time.monotonic() + 60 * given.minutes
        while time.monotonic() < end:
            soak.round()
        soak.judge()
        print(soak.share_of_a_core(), "of a core at rest afterwards")
    sys.exit("\n".join(soak.failures) or None)


if __name__ == "__main__":
    main()
