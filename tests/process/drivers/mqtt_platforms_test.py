"""The dov, orvel and aqara platforms behind mosquitto, with a Modbus device in the field."""

import signal
import unittest

import broker
import modbusdevice
import sandbox
from sandbox import LOCAL, wait_for

STORE = b"SN7" + sandbox.store()[3:]


def start(*devices, version=2):
    """The meter of the sample site "management", forwarded by a port with these devices."""
    items = {3: "hub-1", 5: version, 6: "No7", 7: LOCAL, 32: len(devices)}
    protocol = "".join(f"{items.get(n, '')}," for n in range(1, 33))
    protocol += "".join(device + "," * (14 - device.count(",")) for device in devices)
    port = sandbox.port(41, "MQTTPUBSUB", net=(1883, LOCAL, sandbox.TCP_CLIENT), ai=1, di=1,
                        forwarding=True, table="40,1,,1,40,1,0,1", names=["电压", "Breaker"])
    port += f"\nrtubegin,1,1,1,0,0,0,0,meter,,,,end\nprotocolbegin,{protocol}end"
    return sandbox.start(sandbox.site("management", {"V2.07,1,": "V2.07,,"}, ports=[port]),
                         parameters=STORE)


def orvel_command(code, **arguments):
    return {"adsid": "SN7", "cmdsn": f"20240301080000{code}", "message": arguments}


class Platforms(unittest.TestCase):
    def setUp(self):
        self.meter = modbusdevice.Unit(registers={0: [230]})
        self.addCleanup(modbusdevice.Device({1: self.meter}, (LOCAL, 7502)).stop)
        self.cloud = self.enterContext(broker.Broker())

    def test_orvel(self):
        cloud, control = self.cloud, "ads/command/control/7"
        cloud.publish(control, orvel_command(20008, executecmd="/bin/false"), retain=True)
        with start("orvel,2,ads,,7,0.1") as gateway:
            self.assertEqual(cloud.expect("ads/configreport/7").json["device"]["tagnames"],
                             [{"电压": "1001"}, {"Breaker": "2001"}])
            cloud.expect("ads/meter/7", lambda m: '"电压","quality":0,"value":230,' in m.text)
            gateway.wait_log("retained message")

            cloud.publish(control, orvel_command(20004, tagname="电压", value=77))
            cloud.publish(control, orvel_command(20004, tagname="Breaker", valuetype="bool", value=1))
            cloud.expect("ads/command/result/7", lambda m: m.json["message"] == "success")
            wait_for(lambda: (self.meter.holding[50], self.meter.coils[16]) == (77, 1), "commands")

            program = gateway.opt / "next"
            program.write_text("#!/bin/sh\nexit $((42 + $#))\n")
            program.chmod(0o700)
            cloud.publish(control, orvel_command(20008, executecmd="/opt/next word"))
            cloud.expect("ads/command/result/7", lambda m: m.json["code"] == 0)
            cloud.publish(control, orvel_command(20008, executecmd="/opt/next"))
            self.assertEqual(gateway.wait_exit(), 42)

    def test_orvel_compatible(self):
        with start("orvel_compatible,1,old,,8,0.1"):
            self.cloud.expect("old/meter/8", lambda m: m.json["message"]["data"] == [
                {"key": "电压", "value": 230}, {"key": "Breaker", "value": 0}])

    def test_aqara(self):
        cloud = self.cloud
        with start("aqara,2,up,,down,0.1", version=3):
            cloud.expect("up", lambda m: m.json["payload"][0]["data"] == {"电压": "230.0",
                                                                          "Breaker": "0"})
            cloud.wait_subscribed("down")
            order = {"gatewayId": "hub-1", "msgType": "receive",
                     "payload": [{"did": "meter", "data": {"电压": "21", "Breaker": 1}}]}
            cloud.publish("down", order)
            cloud.expect("up", lambda m: m.json == {**order, "msgType": "report"})
            wait_for(lambda: (self.meter.holding[50], self.meter.coils[16]) == (21, 1), "commands")

    def test_dov_with_a_gate_and_a_broker_that_restarts(self):
        cloud = self.cloud
        gateway = start("dov_auth,2,,,,0.2", "dov_sub_cpsb,2,,,,0.2")
        (gateway.opt / "reg_cpsb_data").write_text("IN1,80,1,2,1,R7,3\n")
        passages = gateway.opt / "dov/cpsb"
        passages.mkdir(parents=True)
        with gateway:
            for topic, serial, given in (("/SN7", "SN7", "D"), ("/P/D/child/IN1", "IN1", "C")):
                self.assertEqual(cloud.expect(topic + "/register").json["deviceSn"], serial)
                cloud.publish(topic + "/register/reply",
                              {"deviceSn": serial, "productId": "P", "deviceId": given})
            own = cloud.expect("/P/D/properties/report").json["properties"]
            self.assertEqual(len(own), 13)
            self.assertTrue(0 < own["usedMemory"] < own["totalMemory"])
            cloud.expect("/P/D/child/C/properties/report")

            cloud.stop()
            gateway.wait_log("connLost")
            (passages / ".new").write_text('{"GateNo":"IN1","Plate":"A1"}')
            (passages / ".new").rename(passages / "1")
            gateway.wait_console("Connect failed", gateway.console.count("Connect failed") + 2)
            self.assertTrue((passages / "1").exists())
            gateway.signal(signal.SIGSTOP)  # until the platform listens again
            cloud.start()
            gateway.signal(signal.SIGCONT)
            self.assertEqual(cloud.expect("/P/D/child/C/event/realtimeData").json["data"]["Plate"], "A1")
            wait_for(lambda: not (passages / "1").exists(), "the file's removal")

            for topic, name, value in (("/P/D", "softwareVersion", "SV1.0"),
                                       ("/P/D/child/C", "GatePort", "80")):
                cloud.wait_subscribed(topic + "/properties/read")
                cloud.publish(topic + "/properties/read", {"properties": [name]})
                self.assertEqual(cloud.expect(topic + "/properties/read/reply").json["properties"],
                                 {name: value})

    def test_dov_is_heard_under_its_last_names_only(self):
        cloud = self.cloud
        with start("dov_auth,2,,,,0.2") as gateway:
            cloud.expect("/SN7/register")
            for given in "ABC":
                cloud.publish("/SN7/register/reply",
                              {"deviceSn": "SN7", "productId": "P", "deviceId": given})
                cloud.wait_subscribed(f"/P/{given}/function/invoke")
            cloud.publish("/P/A/properties/read", {"properties": ["temp"]})
            cloud.publish("/P/C/properties/read", {"properties": ["temp"]})
            cloud.expect("/P/C/properties/read/reply")
            self.assertEqual(cloud.seen("/P/A/properties/read/reply"), [])

            cloud.restart()
            cloud.wait_subscribed("/P/C/function/invoke")
            self.assertNotIn("/P/A/", cloud.log)


if __name__ == "__main__":
    sandbox.main()
