"""The MQTT drivers and the management link, each with a mosquitto of its own."""

import struct

import broker
import sandbox
import uadp
from nodepeer import NodePeer
from sandbox import LOCAL
from station import Station, again

NAMES = "pidnamebegin,Ua,Ia,Breaker,Pump,Energy,end\r\nrtubegin,1,2,2,1,0,0,0,Feeder,,,,end"


class WithBroker:
    """For a station whose self.mqtt is the TCP port of its broker."""

    def start(self):
        self.cloud = broker.Broker(self.mqtt)

    def latest(self, topic):
        """The document that has come last on the topic since the last call."""
        messages = self.cloud.seen(topic)
        self.cloud.forget()
        return messages[-1].json


class MqttCloud(WithBroker, Station):
    def plan(self):
        self.mqtt, source = self.net_port(), self.source(2, 2, 1, lines=NAMES)
        self.port = self.take("mqtt_pubsub", 41, {"1883": self.mqtt, "40,1,": f"{source},1,"})

    def carries(self, value):
        return self.latest("/sys/GW7/up")["Ua"]


class MqttCloudWithStore(WithBroker, Station):
    """MQTT 5, and a broker that has a name. What can't be published goes to the disk."""

    def plan(self):
        self.mqtt, source = self.net_port(), self.source(2, 2, 1, lines=NAMES)
        self.port = self.take("mqtt_pubsub", 42, {
            "127.0.0.1,1883": f"broker.example,{self.mqtt}", "40,1,": f"{source},1,",
            ",0,0,0,,,1,zvq": ",0,1,0,,,1,zvq"})
        self.dns = self.net_port(53)

    def start(self):
        super().start()
        server = sandbox.datagrams(self.dns, LOCAL)

        def answer():  # every name has the address LOCAL, and no other record
            query, caller = server.recvfrom(512)
            question = query[12:query.index(0, 12) + 5]
            found = question.endswith(b"\0\1\0\1")
            record = bytes.fromhex("c00c 0001 0001 00000000 0004 7f000001")
            server.sendto(query[:2] + struct.pack(">5H", 0x8180, 1, found, 0, 0) + question +
                          record * found, caller)
        again(answer, 0)

    def carries(self, value):
        return float(self.latest("Topic/city/zvq/0001/system/MonitorData")["Data"][1]["value"])


class OpcUaPubSub(WithBroker, Station):
    def plan(self):
        self.mqtt = self.net_port()
        source = self.source(4, 4, 2, lines="rtubegin,2,2,2,1,0,0,0,2,2,1,0,0,0,One,,,,Two,,,,end")
        self.port = self.take("mqtt_pubsub_uaopc", 41, {
            "1883": self.mqtt, "40,1,": f"{source},1,", "protocolbegin,40,5": "protocolbegin,0,0"},
            files=["mqttopcpubsub/AssetInfo.json"])

    def start(self):
        super().start()
        self.subscriber = uadp.Subscriber(self.cloud, NodePeer("uadp.js"), "plant/",
                                          "meter_M1_feeder1_1001")

    def carries(self, value):
        self.subscriber.poll()
        return next(iter(self.subscriber.values["t"].values()))[2]


class ManagementLink(WithBroker, Station):
    """No driver, but it shares the MQTT client's threads with them."""

    def plan(self):
        self.mqtt, self.port = self.net_port(1883), self.source(1)
        self.front_end(i25=1)

    def carries(self, value):
        self.cloud.publish("/sys/GW7/down/ask", {
            "msgType": 2005, "list": [{"port": self.port, "pntType": "A", "pnt": 1}]})
        answers = [m.json for m in self.cloud.seen("/sys/GW7/up") if m.json["msgType"] == 2105]
        return answers[-1]["pntValues"][0]["EuValue"]
