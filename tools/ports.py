#!/usr/bin/env python3
"""Says where the peers of a site's ports are expected, and how to see its points.

    tools/ports.py SITE

SITE is a folder with config.ini.
"""

import pathlib
import re
import sys

# By the kind of socket; {0} is the port's number, {1} the peer's address.
PEERS = {"1": "{1}, which sends UDP to port {0}", "2": "{1}, which connects to TCP port {0}",
         "3": "a TCP server at {1}:{0}", "4": "the multicast group {1}, UDP port {0}",
         "6": "any that connects to TCP port {0}", "7": "{1}, which sends UDP to port {0}"}
METER = "3", "7502", "127.0.0.1"  # the kind, port and address at which ./run starts tools/meter.py


def ports(config):
    """(number, driver, peer, whether it collects points that tools/points.py shows) of each. Those of
    a pair are its main port's."""
    for line in re.findall(r"(?m)^portbegin,(.*?)(?:,\s*end)?\s*$", config):
        number, *items = (item.strip() for item in line.split(","))
        network = "." in "".join(items[1:2])
        driver, *rest = items[6 if network else 11:] or [""]
        rest += [""] * 30
        forwards = 14
        if rest[10] not in ("", "0"):  # a double channel: three items more, and its voting points
            forwards += 3 + int(rest[13] or 0)
        collects = (rest[forwards] in ("", "0") and rest[0] in ("", "0", number) and
                    any(n not in ("", "0") for n in rest[3:6]))
        if not network:
            peer = f"the pseudo-terminal build/site/line{number}"
        elif items[0] in ("", "0"):
            peer = "as the driver's own items say"
        else:
            peer = PEERS.get(items[2], "nowhere: there is no such kind of socket").format(*items)
            if (items[2], *items[:2]) == METER:
                peer += ", where tools/meter.py answers"
        yield number, driver, peer, collects


def main():
    if len(sys.argv) != 2:
        sys.exit(__doc__.strip())
    found = list(ports((pathlib.Path(sys.argv[1]) / "config.ini").read_text("latin-1")))
    print("    port  driver              its peer")
    for number, driver, peer, _ in found:
        print(f"    {number:<6}{driver:<20}{peer}")
    print()
    for number, *_, collects in found:
        if collects:
            print(f"    {'tools/points.py ' + number:<41}follow the values of port {number}")


if __name__ == "__main__":
    main()
