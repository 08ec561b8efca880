"""Every driver in one process, each talking to its peer.

    whole_test.py [STATION...]      only these; with the seconds that each check took
"""

import sys
import unittest

import wholesite
from wholesite import Peer, Site


class Whole(unittest.TestCase):
    kinds = wholesite.all_stations()

    def test_every_driver_carries(self):
        with Site(self.kinds) as site:
            print("at first:", slowest(site.check()))
            site.each(Peer.stop)
            site.each(Peer.start)
            print("after a restart of the peers:", slowest(site.check()))


def slowest(seconds):
    return ", ".join(f"{name} {seconds[name]:.1f} s"
                     for name in sorted(seconds, key=seconds.get, reverse=True)[:8])


if __name__ == "__main__":
    wholesite.enter()
    if sys.argv[1:]:
        by_name = {kind.__name__: kind for kind in Whole.kinds}
        Whole.kinds = [by_name[name] for name in sys.argv[1:]]
    unittest.main(argv=sys.argv[:1], verbosity=2, warnings="ignore")
