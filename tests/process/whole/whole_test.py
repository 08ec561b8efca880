"""Every driver in one process, each talking to its peer, while these hang and restart.

    whole_test.py [--threads] [STATION...]

The gateway is VELOX_WATCHED, the target gateway_watched. CI runs that of three presets: `test`,
`release`, where computing is timed in full, and with --threads `threads`, which isn't timed.
"""

import os
import subprocess
import sys
import tempfile
import time
import unittest

import sandbox
import wholesite
from configtool import ON, SELECT
from wholesite import Peer, Site

LONGEST_TURN = 50  # milliseconds
HANG = 1000  # passes over the ports, 10 ms each: until most drivers have given their peer up
# A turn that waits for a peer is long in every try. The host of a virtual machine may stop one of
# its processors for 100 ms, which the stopwatch can't tell, but not each time in the same stage.
TRIES = 6


def slowest(seconds):
    return ", ".join(f"{name} {seconds[name]:.1f} s"
                     for name in sorted(seconds, key=seconds.get, reverse=True)[:5])


def hang(site, passes):
    """Values go on changing and controls go on coming, for peers that take neither."""
    site.each(Peer.hang)
    end = site.watch.passes + passes
    while site.watch.passes < end:
        for peer in site.peers.values():
            peer.feed()
            for number in peer.controls[:1]:
                site.tool.send_control(peer.port, number, ON, SELECT)
                site.tool.send_control(peer.port, number, ON)
        after = site.watch.passes + 100
        sandbox.wait_for(lambda: site.watch.passes > after or site.gateway.process.poll() is not None,
                         "the main loop to turn")
        assert site.gateway.process.poll() is None, "the gateway has ended"


def restart_and_hang(peer):
    peer.restart()
    peer.hang()


def ordeal(kinds):
    """The longest turn of the main loop in each stage. Fails unless every station carries before
    and afterwards, and the gateway ends with 0."""
    turns = {}
    # Its files are in memory: how long this machine's disk takes is not the question.
    with tempfile.TemporaryDirectory(dir="/") as root, \
            Site(kinds, root=root, program=os.environ["VELOX_WATCHED"]) as site:
        print(f"\n{len(site.peers)} stations on {len(site.ports)} ports:", slowest(site.check()))
        turns["at work"] = site.watch.take_longest()
        site.each(Peer.restart)
        print("after a restart of the peers:", slowest(site.check()))
        turns["peers restart"] = site.watch.take_longest()
        hang(site, HANG)
        turns["peers hang"] = site.watch.take_longest()
        site.each(Peer.resume)
        print("after they have hung:", slowest(site.check()))
        turns["peers wake up"] = site.watch.take_longest()
        site.each(restart_and_hang)
        hang(site, HANG // 3)
        turns["new connections hang"] = site.watch.take_longest()
        began = time.monotonic()
    print(f"stopped in {time.monotonic() - began:.1f} s; longest turns in ms: {turns}")
    return turns


class Whole(unittest.TestCase):
    kinds = wholesite.all_stations()

    def test_every_row_with_a_driver_has_a_station(self):
        rows = set(wholesite.driver_rows())
        self.assertIn("MODBUS", rows)
        self.assertEqual(rows - Site(self.kinds).protocols(), set())

    def test_all_carry_and_no_peer_holds_the_loop_up(self):
        tries = []
        for _ in range(TRIES):
            tries.append(ordeal(self.kinds))
            if all(min(turns[stage] for turns in tries) <= LONGEST_TURN for stage in tries[0]):
                return
        self.fail(f"a turn of the main loop takes over {LONGEST_TURN} ms each time: {tries}")


class Threads(unittest.TestCase):
    def test_no_two_threads_race(self):
        os.environ.setdefault("TSAN_OPTIONS", "halt_on_error=1")  # the report is the console's end
        ordeal(Whole.kinds)


if __name__ == "__main__":
    wholesite.enter()
    tests, names = ["Whole"], [word for word in sys.argv[1:] if word != "--threads"]
    if names:
        Whole.kinds = wholesite.all_stations(names)
        tests = ["Whole.test_all_carry_and_no_peer_holds_the_loop_up"]
    if "--threads" in sys.argv:
        tests = ["Threads"]
    unittest.main(argv=[sys.argv[0], *tests], verbosity=2, warnings="ignore")
