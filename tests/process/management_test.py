"""The management link: a platform behind mosquitto reads and commands a Modbus device."""

import signal
import unittest

import broker
import modbusdevice
import sandbox
from sandbox import LOCAL, wait_for

UP, DOWN = "/sys/SN7/up", "/sys/SN7/down/"
STORE = b"SN7" + sandbox.store()[3:]


def code(number):
    return lambda message: message.json["msgType"] == number


class ManagementLink(unittest.TestCase):
    def setUp(self):
        self.meter = modbusdevice.Unit(registers={0: [230, 50, 0, 0]}, coils={16: [0, 1]})
        self.addCleanup(modbusdevice.Device({1: self.meter}, (LOCAL, 7502)).stop)

    def test_documents_and_requests(self):
        with broker.Broker() as cloud, \
                sandbox.start(sandbox.site("management"), parameters=STORE) as gateway:
            cloud.wait_log("as SN7-local (p2, c1, k20)")
            points = cloud.expect(UP + "/alldata/40", lambda m: m.json["ai_list"][0]["CurStatus"])
            self.assertEqual(points.json["ai_list"][0], {
                "Name": "40a1", "Prov_Pnt": "40a1", "CurStatus": 1, "RawVal": 230, "CurVal": 230})
            self.assertEqual(cloud.expect(UP, code(1028)).json["ipaddr"][0],
                             {"IPAddr1": sandbox.GATEWAY})
            cloud.expect(UP + "/PortStat", lambda m: m.json["portstat"][0]["RecvCharNum"])
            cloud.expect(UP, lambda m: m.json.get("portstatus") == [{"commid": 40, "status": 1}])

            cloud.publish(DOWN + "ask", {"msgType": "3000"})
            self.assertEqual(cloud.expect(UP, code(1029)).json["portConfig"][0]["link_param"], "tcp-c")
            cloud.publish(DOWN + "ask", {"msgType": 2004, "port": 40, "pntType": "D",
                                         "startPnt": 2, "endPnt": 2})
            self.assertEqual(cloud.expect(UP, code(2104)).json["pntValues"],
                             [{"DiState": 1, "Status": 1}])
            cloud.publish(DOWN + "ask", {"msgType": 2005,
                                         "list": [{"port": 40, "pntType": "A", "pnt": 2}]})
            self.assertEqual(cloud.expect(UP, code(2105)).json["pntValues"][0]["EuValue"], 50)

            cloud.publish(DOWN + "AoSet", {"port": "40", "point": 1, "value": "77"})
            wait_for(lambda: self.meter.holding[50] == 77, "the set point")
            cloud.publish(DOWN + "YkytSet", {"port": 40, "point": 1, "value": 1, "ykstep": 2})
            self.assertEqual(cloud.expect(UP + "/YkYtAck").text, '{"port":40,"point":1,"ack":1}')
            self.assertEqual(self.meter.coils[16], 1)
            cloud.publish(DOWN + "YkytSet", {"port": 40, "point": 3, "value": 1, "ykstep": 2})
            self.assertEqual(cloud.expect(UP + "/YkYtAck").text, '{"port":40,"point":3,"ack":0}')

            cloud.publish(DOWN + "ask", {"msgType": 50000})
            self.assertEqual(gateway.wait_exit(), 3)

    def test_the_cloud_s_broker_comes_late_and_keeps_old_commands(self):
        gateway = sandbox.start(sandbox.site("management", {"V2.07,1,": "V2.07,4,"}),
                                parameters=STORE)
        (gateway.opt / "data/mqtt_broker.address").write_text(sandbox.PEERS[0] + "\n")
        (gateway.opt / "data/mqtt_broker.key").write_text("sesame\n")
        up = "/amber/mqtt/gateway/SN7"
        with broker.Broker(address=sandbox.PEERS[0], users={"scada": "sesame"},
                           started=False) as cloud, gateway:
            gateway.wait_console("Connect failed")
            gateway.signal(signal.SIGSTOP)  # until the broker holds what it is to hand out
            cloud.start()
            cloud.publish("restart/SN7", {"msgType": 50000}, retain=True)
            cloud.publish("/amber/mqtt/web/SN7", {"msgType": 2009, "port": 40, "point": 2,
                                                  "value": 0, "ykstep": 2}, retain=True)
            gateway.signal(signal.SIGCONT)
            gateway.wait_log("the retained request 50000")
            gateway.wait_log("the retained request 2009")
            cloud.publish("/amber/mqtt/web/state", {"msgType": 3000})
            cloud.expect(up, code(1029))

            cloud.restart()
            cloud.wait_subscribed("restart/SN7")
            cloud.publish("restart/SN7", {"msgType": 3000})
            cloud.expect(up, code(1029))
            self.assertEqual(self.meter.coils[17], 1)
            self.assertNotIn("sesame", gateway.log + gateway.console)


if __name__ == "__main__":
    sandbox.main()
