"""The seven drivers of building equipment in one gateway, on their sample site."""

import subprocess
import unittest

import configtool
import hall
import sandbox
from configtool import OFF, ON, SELECT
from sandbox import LOCAL, wait_for

KINDS = {1: hall.Curtains, 2: hall.Amplifier, 3: hall.Lights, 4: hall.Module, 5: hall.Scenes,
         6: hall.Matrix, 40: hall.AudioVisual}
SERIAL_SERVER, MASTERS = 7510, 1502


def curtain(frame):
    return f"{frame} {hall.crc(bytes.fromhex(frame)).hex(' ')}"


# Port, control, operation; the frame, and what the device's replies then make of the port's points.
CONTROLS = [
    (1, 3, ON, curtain("55 12 02 03 01"), {"analog": [0, 100], "digital": [0, 0, 1, 0, 1, 1]}),
    (1, 3, OFF, curtain("55 12 02 03 02"), {"analog": [0, 0], "digital": [0, 0, 0, 0, 1, 1]}),
    (1, 2, ON, curtain("55 12 01 03 03"), {}),
    (2, 2, ON, "5a 5a 5a 00 00 5a 00 00 00 00 04 00 31 02 10 10 37 aa", {}),
    (3, 1, OFF, "23 31 00 01 05 2c 00 21", {}),
    (4, 1, ON, "ae 20 07 05 02 01 01 ac", {}),
    (4, 2, ON, "ae 20 07 29 03 02 01 02 ac", {"digital": [1, 0, 1, 0, 0, 1, 0, 1, 1]}),
    (5, 2, ON, "5a aa 04 00 00 02 00 fb", {}),
    (6, 1, ON, b"12,3,Y".hex(" "), {"analog": [12], "digital": [None, 1]}),
    (40, 9, ON, "4c 1c 07 02 02 00 23", {"analog": [215, -5]}),
    (40, 3, OFF, "4c 1c 07 01 02 02 23", {"digital": [1, 1, 0, 1, 1, 1, 1, 1, None, None, 1, 1, None]}),
    (40, 10, ON, "81 01 04 3f 02 05 ff", {}),
]


class Hall(unittest.TestCase):
    def start(self, changes=None):
        self.peers = {40: self.enterContext(hall.AudioVisual(SERIAL_SERVER))}
        gateway = self.enterContext(sandbox.start(sandbox.site("building", changes), serial=6))
        for port, line in gateway.serial.items():
            self.peers[port] = self.enterContext(KINDS[port](line))
        self.tool = self.enterContext(configtool.Tool())
        self.tool.expect(1, digital=[0, 0, 0, 0, 1, 1])

    def test_each_control_is_one_frame_and_replies_become_points(self):
        self.start()
        self.peers[4].inputs, self.peers[40].readings = 0xA5, [215, -5]
        self.assertFalse(self.tool.control(1, 2, OFF))  # a stop has one direction
        expected = {port: [] for port in KINDS}
        for port, number, operation, frame, points in CONTROLS:
            wait_for(lambda: self.tool.control(port, number, operation, SELECT), f"port {port}")
            self.assertTrue(self.tool.control(port, number, operation))
            expected[port].append(frame)
            wait_for(lambda: len(self.peers[port].orders) >= len(expected[port]), frame)
            self.tool.expect(port, **points)
        self.assertEqual({port: peer.orders for port, peer in self.peers.items()}, expected)

    def test_a_coil_draws_a_curtain(self):
        def mbpoll(*words):
            done = subprocess.run(["mbpoll", "-o", "10", "-0", "-1", "-q", "-p", str(MASTERS), *words],
                                  capture_output=True, text=True, check=True)
            return [int(row.split()[1]) for row in done.stdout.splitlines() if row.startswith("[")]
        self.start()
        mbpoll("-t", "0", "-r", "2", LOCAL, "1")
        wait_for(lambda: mbpoll("-t", "4", "-r", "0", "-c", "2", LOCAL) == [0, 100], "the position")
        self.assertEqual(self.peers[1].orders, [curtain("55 12 02 03 01")])

    def test_a_motor_goes_and_comes_back(self):
        self.start({"1,5,ad,3,30": "1,5,ad,1,5"})
        motors = self.peers[1].registers
        gone = motors.pop((0x12, 1))
        motors[0x12, 2][2] = 40
        self.tool.expect(1, analog=[None, 40], digital=[None, None, 0, 0, 0, 1])
        motors[0x12, 1] = gone
        self.tool.expect(1, analog=[0, 40], digital=[0, 0, 0, 0, 1, 1])


if __name__ == "__main__":
    sandbox.main()
