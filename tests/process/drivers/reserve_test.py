"""The unit in reserve serves nobody, whoever holds its sockets: masters find out that they must ask
the twin."""

import errno
import http.client
import socket
import struct
import unittest

import sandbox
from opcxmlda_test import ask, envelope, subscribe
from sandbox import GATEWAY, LOCAL, PEERS, port, wait_for

TWIN_SENDS = 0x30024
SITE = sandbox.site(
    "uaopcserver",
    {sandbox.front_end(): sandbox.front_end(i8=GATEWAY, i10=PEERS[1], i15=1)},
    ports=[port(43, "OPCXMLDASERVER", net=(8080, LOCAL, sandbox.TCP_SERVER), forwarding=True, ai=1,
                table="40,1,,1,1", protocol=f"0,0,1,gateway,http://{LOCAL}:8080/da,8080,end")])


def refuses(number):
    with socket.socket() as line:
        return line.connect_ex((LOCAL, number)) == errno.ECONNREFUSED


class Reserve(unittest.TestCase):
    def test_servers_leave_their_clients_to_the_twin(self):
        gateway = self.enterContext(sandbox.start(SITE))
        gateway.wait_log("front end A sends")
        clients = [sandbox.connect((LOCAL, number)) for number in (4840, 4841)]
        for client in clients:
            client.send(b"HELF" + struct.pack("<7Ii", 32, 0, 65535, 65535, 0, 0, 0, -1)[:28])
            self.assertEqual(client.read(4), b"ACKF")
            client.read(24)
        handle = subscribe("foo")
        calls = gateway.console.count("slave socket")
        held = http.client.HTTPConnection(LOCAL, 8080, timeout=sandbox.PATIENCE)
        held.request("POST", "/da", envelope(
            '<SubscriptionPolledRefresh ReturnAllItems="1" WaitTime="99000">'
            f"<ServerSubHandles>{handle}</ServerSubHandles></SubscriptionPolledRefresh>"))
        gateway.wait_console("slave socket", calls + 1)

        twin = sandbox.datagrams(9000, PEERS[1])
        ping = struct.pack("<32s64sBHIIIQ", b"", b"FENDB", 1, 1, 0, 0, TWIN_SENDS, 0)

        def left():
            twin.sendto(ping, (GATEWAY, 8124))
            return all(refuses(number) for number in (4840, 4841, 8080))
        wait_for(left, "closed ports")
        for client in clients:
            client.source.settimeout(sandbox.PATIENCE)
            self.assertEqual(client.source.recv(1), b"")
        self.assertRaises(ConnectionError, held.getresponse)

        # The twin falls silent.
        for number in (4840, 4841):
            client = sandbox.connect((LOCAL, number))
            client.send(b"GET / HTTP/1.1\r\n")
            self.assertEqual(client.read(4), b"ERRF")
        wait_for(lambda: not refuses(8080), "the XML-DA server")
        self.assertEqual(ask("<GetStatus/>")[0].get("ServerState"), "running")


if __name__ == "__main__":
    sandbox.main()
