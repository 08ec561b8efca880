"""IEC 61850, OPC UA, S7 and OPC XML-DA."""

import http.client
import socket

import mms
import opcua
import sandbox
import xmlda
from nodepeer import NodePeer
from sandbox import LOCAL, Stream
from station import Station, again

SCL = sandbox.site("iec61850server")["iec61850server_port41.cid"]


def bay(name, tcp):
    """The sample's IED under another name, at another port."""
    return SCL.replace(b"BAY1", name.encode()).replace(b"10102", b"%d" % tcp)


class Iec61850Server(Station):
    def plan(self):
        self.tcp, source = self.net_port(), self.source(2, 4, 1)
        self.port = self.take("iec61850server", 41, {"40,1,": f"{source},1,"})
        self.file(f"iec61850server_port{self.port}.cid", bay("BAY1", self.tcp))

    def start(self):
        self.seen = None
        again(self.take_reports)

    def take_reports(self):
        client = mms.Client((LOCAL, self.tcp))
        with client.line.source as connection:
            client.line = Stream(connection)
            # It only listens, and wouldn't learn that the gateway has given it up during a cut.
            connection.setsockopt(socket.SOL_SOCKET, socket.SO_KEEPALIVE, 1)
            for option in socket.TCP_KEEPIDLE, socket.TCP_KEEPINTVL:
                connection.setsockopt(socket.IPPROTO_TCP, option, 5)
            for field in "RptEna", "GI":
                assert client.write("BAY1CTRL/LLN0$RP$urcbMeas01$" + field, True) is None
            while True:
                _, _, _, included, first, *_ = client.unasked()[1]
                if included[0] == "1":
                    self.seen = first[0][0]

    def carries(self, value):
        return self.seen


class _WithIed(Station):
    def start(self):
        self.ied = mms.Bay((LOCAL, self.tcp))


class Iec61850Client(_WithIed):
    controls = (1, 2, 3, 4)

    def plan(self):
        self.tcp = self.net_port()
        self.port = self.take("iec61850client", 40, {"B,127.0.0.2": ","})
        self.file("bay.cid", bay("BAY1", self.tcp))

    def carries(self, value):
        self.ied.power = value
        return self.tool.values(self.port, "analog")[0]

    def operated(self):
        return self.ied.operated


class Iec61850PassThrough(_WithIed):
    def plan(self):
        self.tcp, self.server = self.net_port(), self.other(Iec61850Server).tcp
        self.port = self.take("iec61850commclient", 40, {"bay.cid,BAY1": "bay2.cid,BAY2"})
        self.file("bay2.cid", bay("BAY2", self.tcp))

    def carries(self, value):
        self.ied.power = value
        client = mms.Client((LOCAL, self.server))
        with client.line.source as connection:
            client.line = Stream(connection)
            return client.read("BAY2CTRL/MMXU1$MX$TotW")[0][0]


class OpcUaServer(Station):
    def plan(self):
        source, self.tcp = self.source(4, 2, 1), self.net_port(4840)
        self.port = self.take("uaopcserver", 41, {"40,1,": f"{source},1,", "4841": self.net_port()})
        self.node = f"ns=1;s={self.port:03}_{source:03}a0001"

    def start(self):
        self.client, self.subscribed = opcua.peer(), False

    def carries(self, value):
        if not self.subscribed or "lost" in self.client.events:
            self.subscribed = False
            self.client.stop()
            self.client = opcua.peer()
            self.client.ask("connect", url=f"opc.tcp://{LOCAL}:{self.tcp}")
            self.client.ask("subscribe", nodes=[self.node], interval=250)
            self.subscribed = True
        return [event for event in self.client.events if isinstance(event, list)][-1][1]


class OpcUaClient(Station):
    controls = (1, 2, 3, 4)
    SWITCHES = ["ns=1;s=Feeder.Breaker", "ns=1;i=2001", "ns=1;s=风机", "ns=1;s=Valve"]
    VOLTAGE = "ns=1;s=Feeder.Voltage"

    def plan(self):
        self.tcp = self.net_port()
        # The valve is a second device's, which has a session of its own.
        self.port = self.take("uaopcclient", 40, {
            "4850": self.tcp, "2,3,0,0,3,": "2,4,0,0,4,", "1,0,3,AOCTRL": "1,0,4,AOCTRL",
            "0,0,1,plant,": f"0,0,2,uavalve,{LOCAL},{self.tcp},0,0,urn:velox:site,,,,,,,0,0,,plant,"},
            templates=["plant"])
        self.file("inf/uavalve.inf", "1,YK\n1,valve,1,String,Valve,4\n")

    def start(self):
        self.server, self.identity = opcua.peer(), opcua.Identity("urn:plant")
        self.server.ask("serve", port=self.tcp, identity=self.identity.files, logins={},
                        variables=dict.fromkeys(self.SWITCHES, "Boolean") | {self.VOLTAGE: "Float"})

    def carries(self, value):
        self.tool.set_point(self.port, 1, value)
        return [written for node, _, written in self.server.events if node == self.VOLTAGE][-1]

    def operated(self):
        return [(self.SWITCHES.index(node) + 1, on) for node, _, on in self.server.events
                if node in self.SWITCHES]


class S7Client(Station):
    controls = (1, 2)

    def plan(self):
        self.net_port(102)
        self.port = self.take("snap7client", 40, {"begin,40,": "begin,{port},"}, templates=["plc"])

    def start(self):
        self.plc, self.bits, self.switched = NodePeer("s7plc.js"), 0, []
        self.plc.ask("serve", areas={area: "00" * 256 for area in "DB300 DB5 PE PA MK CT TM".split()})

    def carries(self, value):
        self.plc.ask("set", area="DB300", at=0, bytes=f"{value:04x}")
        return self.tool.values(self.port, "analog")[0]

    def operated(self):
        """The PLC tells only that it was written to: the bits that have changed show the rest."""
        writes = sum("Write request" in event for event in self.plc.events)
        if writes > len(self.switched):
            before, self.bits = self.bits, bytes.fromhex(self.plc.ask("get", area="DB5"))[10]
            self.switched += [(bit + 1, bool(self.bits >> bit & 1)) for bit in range(8)
                              if (before ^ self.bits) >> bit & 1]
            self.switched += ["another write"] * (writes - len(self.switched))
        return self.switched


class XmlDaServer(Station):
    def plan(self):
        self.tcp, source = self.net_port(), self.source(4, 2, 1)
        self.port = self.take("opcxmlda", 41, {
            "8080": self.tcp, "40,1,": f"{source},1,", "40,2,": f"{source},2,"})
        self.item = f"AiData.prov0001_{source:03}a0002"

    def start(self):
        self.seen = None
        again(self.refresh)

    def ask(self, body):
        line = http.client.HTTPConnection(LOCAL, self.tcp, timeout=10)
        line.request("POST", "/da", xmlda.envelope(body), {"Content-Type": "text/xml"})
        return xmlda.parse(line.getresponse().read())

    def refresh(self):
        handle = self.ask('<Subscribe ReturnValuesOnReply="false" SubscriptionPingRate="5000"><ItemList>'
                          f'<Items ItemName="{self.item}"/></ItemList></Subscribe>').attrib["ServerSubHandle"]
        while True:
            reply = self.ask('<SubscriptionPolledRefresh WaitTime="1000"><ServerSubHandles>'
                             f"{handle}</ServerSubHandles></SubscriptionPolledRefresh>")
            assert reply.tag == "SubscriptionPolledRefreshResponse"
            assert reply.find("InvalidServerSubHandles") is None
            for value in reply.iter("Value"):
                self.seen = float(value.text)

    def carries(self, value):
        return self.seen


class XmlDaClient(Station):
    controls = (1, 2, 3)

    def plan(self):
        self.tcp, self.second_tcp = self.net_port(), self.net_port()
        # A second server has control 3, under the name that the first one's control 1 has.
        self.port = self.take("opcxmlda", 42, {
            "8080": self.tcp, "3,2,1,0,2,": "3,3,1,0,3,", "3,1,0,2,": "3,1,0,3,", "0,0,1,plant,": "0,0,2,plant,",
            "1,0,,end": f"1,0,,davalve,http://{LOCAL}:{self.second_tcp}/da,0,0,0,0,0,20000,1,0,,end"},
            templates=["plant"])
        self.file("inf/davalve.inf", "1,YK,0,,DiData.prov0001_040d0001,3\n")

    def start(self):
        self.server, self.second = xmlda.Server(self.tcp), xmlda.Server(self.second_tcp)
        self.server.confirms = self.second.confirms = True

    def carries(self, value):
        self.server.analog = value
        return self.tool.values(self.port, "analog")[0]

    def operated(self):
        return self.merged(*([(before + int(item.get("ItemName")[-4:]), item[0].text == "true")
                              for request in server.requests if request.tag == "Write"
                              for item in request.iter("Items")]
                             for server, before in ((self.server, 0), (self.second, 2))))
