"""OPC XML-DA: the sample site's server with requests written from the standard, its client with a
scripted server, and the two with each other."""

import concurrent.futures
import contextlib
import http.client
import random
import socket
import struct
import time
import unittest

import configtool
import sandbox
import xmlda
from configtool import OFF, ON, SELECT
from modbusdevice import Device, Unit
from sandbox import GATEWAY, LOCAL, PEERS, wait_for
from xmlda import AI, DI, MISSPELT, PI, SOAP12, envelope, parse

CLIENT = "0,0,1,plant,http://127.0.0.1:8080/da"
NO_CLIENT = {CLIENT: "0,0,0,plant,"}
HALF_A_REQUEST = b"POST /da HTTP/1.1\r\nHost: 127.0.0.1:8080\r\nContent-Length: 20000\r\n\r\n" + b" " * 10000  # keeps others out for 10 s


def post(data, path="/da", ends=False):
    """One that `ends` its sending side with the request still takes the answer."""
    line = http.client.HTTPConnection(LOCAL, 8080, timeout=sandbox.PATIENCE)
    line.request("POST", path, data, {"Content-Type": "text/xml; charset=utf-8"})
    if ends:
        line.sock.shutdown(socket.SHUT_WR)
    return line.getresponse().read()


def ask(body, path="/da", ends=False):
    return parse(post(envelope(body), path, ends))


def items(*names):
    return "<ItemList>" + "".join(f'<Items ItemName="{name}"/>' for name in names) + "</ItemList>"


def shown(reply):
    """Of each item its value, or else its ResultID."""
    return [item.findtext("Value", "").strip() or item.get("ResultID") for item in reply.iter("Items")]


def is_fault(reply):
    return reply.tag.endswith("}Fault")


def subscribe(*names, ping=0):
    return ask(f'<Subscribe ReturnValuesOnReply="false" SubscriptionPingRate="{ping}">{items(*names)}'
               "</Subscribe>").get("ServerSubHandle")


def refresh(*handles, more=""):
    named = "".join(f"<ServerSubHandles>{handle}</ServerSubHandles>" for handle in handles)
    return ask(f"<SubscriptionPolledRefresh {more}>{named}</SubscriptionPolledRefresh>")


class Site(unittest.TestCase):
    def start(self, changes=None, ports=()):
        self.unit = Unit(holding={50: [230, 5, 65533, 7]}, coils={16: [1, 0]}, registers={20: [0, 77]})
        self.device = Device({1: self.unit}, (LOCAL, 7502))
        self.addCleanup(self.device.stop)
        self.gateway = self.enterContext(sandbox.start(sandbox.site("opcxmlda", changes, ports=ports)))
        self.tool = self.enterContext(configtool.Tool())
        self.tool.expect(40, analog=[230, 5, -3, 7], digital=[1, 0], counter=[77])

    def silence_device(self):
        calls = self.gateway.log.count("port_40 ")
        self.device.stop()
        # An answer that the gateway holds already would undo a write. It calls again without one.
        self.gateway.wait_log("port_40 ", calls + 1)


class Server(Site):
    def test_status_and_faults(self):
        self.start(NO_CLIENT)
        self.assertIn(SOAP12.encode(), post(envelope("<GetStatus/>", SOAP12)))
        reply = ask('<da:GetStatus ClientRequestHandle="风&amp;1"/>')
        self.assertNotIn(SOAP12.encode(), post(envelope("<GetStatus/>")))
        self.assertEqual([reply[0].get(name) for name in ("ClientRequestHandle", "ServerState")],
                         ["风&1", "running"])
        latin = ('<?xml version="1.0" encoding="ISO-8859-1"?>' + envelope(
            '<GetStatus ClientRequestHandle="Zähler"/>').decode().partition("?>")[2]).encode("latin-1")
        self.assertEqual(parse(post(latin))[0].get("ClientRequestHandle"), "Zähler")
        self.assertEqual([node.text for node in reply.find("Status")],
                         ["started", "LRWORKS INC.", "en-us", "zh-cn", "XML_DA_Version_1_0"])
        self.assertTrue(is_fault(ask("<GetStatus/>", "/other")))
        for body in ("<Nothing/>", '<GetStatus xmlns="urn:other"/>', '<Browse ItemName="FixData"/>',
                     '<Browse ItemPath="x"/>', '<Subscribe ReturnValuesOnReply="true"/>',
                     '<GetProperties><ItemIDs ItemPath="x"/></GetProperties>'):
            self.assertTrue(is_fault(ask(body)), body)

    def test_browse_and_properties(self):
        self.start(NO_CLIENT)
        for more, names in [("", ["AiData", "DiData", "PiData"]), ('MaxElementsReturned="1"', ["AiData"]),
                            ('ItemName="AiData"', [f"AiData.prov000{n}_040a000{n + 1}" for n in (1, 2, 3)]),
                            ('ItemName="DiData" ElementNameFilter="prov0002_040d0002"', [DI])]:
            self.assertEqual([e.get("ItemName") for e in ask(f"<Browse {more}/>").iter("Elements")], names)

        def properties(reply):
            return [(p.get("Name"), p.findtext("Value") or p.get("ResultID")) for p in reply.iter("Properties")]
        names = "".join(f'<PropertyNames xmlns:x="urn:x">{name}</PropertyNames>'
                        for name in ("da:dataType", "accessRights", "x:value"))
        self.assertEqual(properties(ask(f'<Browse ItemName="PiData" ReturnPropertyValues="1">{names}</Browse>')),
                         [("da:dataType", "xsd:float"), ("da:accessRights", "readable"), ("urn:x:value", "unRealized")])
        item = f'<ItemIDs ItemName="{AI}"/>'
        self.assertEqual(properties(ask(f'<GetProperties ReturnPropertyValues="true">{item}{names}</GetProperties>')),
                         [("da:dataType", "xsd:double"), ("da:accessRights", "readwriteable"), ("urn:x:value", "da:E_INVALIDPID")])
        unforwarded = '<ItemIDs ItemName="AiData.prov0001_040a0001"/><PropertyNames>accessRights</PropertyNames>'
        self.assertEqual(properties(ask(f'<GetProperties ReturnPropertyValues="true">{unforwarded}</GetProperties>')),
                         [("da:accessRights", "readable")])
        every = properties(ask(f'<GetProperties ReturnAllProperties="true" ReturnPropertyValues="true">{item}</GetProperties>'))
        self.assertEqual((len(every), every[1], every[2]), (6, ("da:value", "    5.000"), ("da:quality", None)))
        self.assertEqual(ask(f'<GetProperties ReturnErrorText="true">{item}</GetProperties>').find("Errors").get("ID"),
                         "da:E_UNKNOWNITEMNAME")

    def test_browse_ends_at_a_point_without_a_source(self):
        self.start(NO_CLIENT | {"40,2,,3,40": "40,3,,3,40"})
        reply = ask('<Browse ItemName="AiData" ReturnErrorText="true"/>')
        self.assertEqual((len(reply.findall("Elements")), reply.find("Errors").get("ID")),
                         (2, "da:E_UNCORRECTPROVCONFIG"))

    def test_every_item_of_a_read_is_answered(self):
        self.start(NO_CLIENT)
        reply = ask(f"<Read>{items(AI, 'AiData.foo', DI, 'x.prov1_40a99', PI, 'x.prov1_40x1')}</Read>")
        self.assertEqual(shown(reply), ["5.000", "da:E_INVALIDITEMNAME", "false", "da:E_UNKNOWNITEMNAME", "77.000", None])
        self.assertEqual([v.get("type") for v in reply.iter("Value")], ["s:double", "s:boolean", "s:double"])
        self.assertEqual({q.get("QualityField") for q in reply.iter("Quality")}, {"good"})

    def test_only_forwarded_points_of_a_permitted_kind_are_written(self):
        self.start(NO_CLIENT | {",adp,1,0,3,30": ",adp,1,0,3,300"})
        self.silence_device()
        cases = [(AI, "s:int", "12.7", "12.000"), (AI, "s:decimal", "3.75", "3.750"), (AI, "s:float", "-1.5", "-1.500"), (DI, "s:boolean", "1", "true"),
                 (AI, "s:dateTime", "1", "da:E_BADTYPE"), (AI, "s:double", "high", "da:E_BADTYPE"),
                 (AI, "s:double", "1e99", "da:E_RANGE"), (AI, "s:double", "<double>3</double>", "da:E_BADTYPE"),
                 (PI, "s:double", "1", "da:E_READONLY"), ("foo", "s:double", "1", "da:E_INVALIDITEMNAME"),
                 ("AiData.prov0001_040a0001", "s:double", "1", "da:E_UNKNOWNITEMNAME")]
        writes = [f'<Items ItemName="{name}" ValueTypeQualifier="{kind}"><Value i:type="{kind}">{text}</Value></Items>'
                  for name, kind, text, _ in cases]

        def write(these, values):
            return shown(ask(f'<Write ReturnValuesOnReply="{values}"><ItemList>{"".join(these)}</ItemList></Write>'))
        self.assertEqual(write(writes, "true"), [case[3] for case in cases])
        self.assertEqual(write(writes[2:4], "false"), [])
        self.assertEqual(write([writes[2], writes[8]], "false"), [None, "da:E_READONLY"])
        self.tool.expect(40, analog=[230, -1.5, -3, 7], digital=[1, 1], counter=[77])

    def test_subscriptions(self):
        self.start(NO_CLIENT)
        first, second = subscribe(AI, "foo", DI), subscribe(AI)
        reply = refresh(first, "nobody", more='ReturnAllItems="true"')
        self.assertEqual(shown(reply), ["5.000", "da:E_INVALIDITEMNAME", "false"])
        self.assertEqual(reply.findtext("InvalidServerSubHandles"), "nobody")
        self.assertEqual(shown(refresh(first, second)), ["5.000"])
        for value, more, wanted in [(6, "", ["6.000"]), (8, 'ReturnAllItems="1"', ["8.000", "da:E_INVALIDITEMNAME", "false"])]:
            self.unit.holding[51] = value
            self.assertEqual(shown(refresh(first, more=f'WaitTime="90000" {more}')), wanted)
            self.assertEqual(shown(refresh(second)), wanted[:1])  # the first hasn't taken it away
        until = int(time.time()) + 2
        refresh(first, more=time.strftime('HoldTime="%Y-%m-%dT%H:%M:%SZ"', time.gmtime(until)))
        self.assertGreaterEqual(time.time(), until)

        self.assertEqual(len({first, second, *(subscribe(AI) for _ in range(8))} - {None}), 10)
        self.assertIsNone(subscribe(AI))
        self.assertEqual(ask(f'<SubscriptionCancel ServerSubHandle="{first}" ClientRequestHandle="c"/>')
                         .get("ClientRequestHandle"), "c")
        late = subscribe(AI, ping=1)
        self.assertEqual([h.text for h in refresh(first, second, late).iter("InvalidServerSubHandles")], [first])

    def test_hostile_clients_cost_only_themselves(self):
        self.start(NO_CLIENT)
        seeds = [envelope(body) for body in (
            f'<Read>{items(AI, DI)}</Read>', f'<Subscribe ReturnValuesOnReply="1" SubscriptionPingRate="1">{items(AI)}</Subscribe>',
            f'<Write ReturnValuesOnReply="1"><Options/><ItemList><Items ItemName="{AI}"><Value i:type="s:int">5</Value></Items></ItemList></Write>',
            f'<GetProperties ReturnPropertyValues="1"><ItemIDs ItemName="{PI}"/><PropertyNames>da:value</PropertyNames></GetProperties>')]
        pieces = [b"", b"<", b"/>", b'"', b"\xff", b"&#0;", b"9" * 30, b"-", b' i:nil="true" ', b' href="#a" ', b' id="a" ', b"<a>" * 3000]
        chance = random.Random(1)
        for _ in range(400):
            data = bytearray(chance.choice(seeds))
            at = chance.randrange(data.index(b"<e:Body"), len(data))
            data[at:at + chance.randrange(3)] = chance.choice(pieces)
            with socket.create_connection((LOCAL, 8080)) as line, contextlib.suppress(ConnectionError):
                line.sendall(b"POST /da HTTP/1.1\r\nHost: 127.0.0.1:8080\r\nContent-Length: %d\r\n\r\n" % len(data) + data)
                line.shutdown(socket.SHUT_WR)
                while line.recv(65536):
                    pass
        self.assertIn(b"GetStatusResponse", post(envelope(" " * 4_000_000 + "<GetStatus/>")))
        with contextlib.suppress(ConnectionError):
            self.assertNotIn(b"GetStatusResponse", post(envelope(" " * 4_200_000 + "<GetStatus/>")))
        silent = socket.create_connection((LOCAL, 8080))
        self.addCleanup(silent.close)
        self.assertFalse(is_fault(ask("<GetStatus/>")))

    def test_slow_requests_keep_the_others_out_for_seconds_only(self):
        self.start(NO_CLIENT)

        def call():
            line = socket.socket()
            line.setblocking(False)
            line.connect_ex((LOCAL, 8080))
            return line
        slow, sent = [call() for _ in range(3)], 0
        with concurrent.futures.ThreadPoolExecutor() as pool:
            answer = pool.submit(ask, "<GetStatus/>")
            while not concurrent.futures.wait([answer], 1).done:
                sent += 1
                for i, line in enumerate(slow):
                    try:
                        line.send(b"P")
                    except BlockingIOError:
                        pass  # it still waits to be let in
                    except ConnectionError:
                        line.close()
                        slow[i] = call()
        for line in slow:
            line.close()
        self.assertFalse(is_fault(answer.result()))
        self.assertLess(sent, 15)

    def test_a_slow_request_that_keeps_nobody_waiting_is_answered(self):
        self.start(NO_CLIENT)
        body = envelope("<GetStatus/>")
        request = b"POST /da HTTP/1.1\r\nHost: 127.0.0.1:8080\r\nContent-Length: %d\r\n\r\n" % len(body) + body
        piece = -(-len(request) // 5)  # one a second
        with socket.create_connection((LOCAL, 8080)) as line, concurrent.futures.ThreadPoolExecutor() as pool:
            answer = pool.submit(line.recv, 65536)
            for at in range(0, len(request), piece):
                line.sendall(request[at:at + piece])
                concurrent.futures.wait([answer], 1)
            self.assertIn(b"200 OK", answer.result())

    def begin_refresh(self, *handles, away=False):
        """One that waits, from when it is served on."""
        named = "".join(f"<ServerSubHandles>{handle}</ServerSubHandles>" for handle in handles or [subscribe("foo")])
        accepted = self.gateway.console.count("slave socket")
        line = http.client.HTTPConnection(GATEWAY if away else LOCAL, 8080, source_address=(PEERS[5] if away else LOCAL, 0))
        line.request("POST", "/da", envelope(f'<SubscriptionPolledRefresh ReturnAllItems="{int(not handles)}" WaitTime="99000">'
                                             f"{named}</SubscriptionPolledRefresh>"), {"Host": f"{LOCAL}:8080"})
        self.gateway.wait_console("slave socket", accepted + 1)
        return line

    def test_who_waits_for_news_leaves_the_others_their_turns(self):
        self.start(NO_CLIENT)
        began = time.monotonic()
        waiting = [self.begin_refresh(), self.begin_refresh()]
        self.assertFalse(is_fault(ask("<GetStatus/>")))
        self.assertLess(time.monotonic() - began, 60)
        for line in waiting:
            self.assertIn(b"SubscriptionPolledRefreshResponse", line.getresponse().read())

    def give_up(self, *bodies):
        """Their callers wait for two seconds, and another one's slow request keeps them out."""
        accepted = self.gateway.console.count("slave socket")
        with socket.create_connection((LOCAL, 8080)) as slow:
            slow.sendall(HALF_A_REQUEST)
            self.gateway.wait_console("slave socket", accepted + 1)
            lines = [http.client.HTTPConnection(LOCAL, 8080, timeout=2) for _ in bodies]
            for line, body in zip(lines, bodies):
                line.request("POST", "/da", envelope(body))
            self.assertRaises(TimeoutError, lines[-1].getresponse)
            for line in lines:
                line.close()

    def test_who_has_hung_up_keeps_nobody_waiting_and_writes_nothing(self):
        self.start(NO_CLIENT | {",adp,1,0,3,30": ",adp,1,0,3,300"})
        self.silence_device()
        self.give_up(f'<Write><ItemList><Items ItemName="{AI}"><Value i:type="s:int">9</Value></Items></ItemList></Write>')
        refresh = self.begin_refresh()
        began = time.monotonic()
        refresh.close()
        self.assertEqual(shown(ask(f"<Read>{items(AI)}</Read>")), ["5.000"])
        self.assertLess(time.monotonic() - began, 60)

    def test_who_ends_his_sending_side_with_the_request_is_served(self):
        self.start(NO_CLIENT)
        for value in range(20):
            order = f'<Items ItemName="{AI}"><Value i:type="s:int">{value}</Value></Items>'
            reply = ask(f'<Write ReturnValuesOnReply="1"><ItemList>{order}</ItemList></Write>', ends=True)
            self.assertEqual(shown(reply), [f"{value}.000"])
        handle = ask(f"<Subscribe>{items(AI)}</Subscribe>", ends=True).get("ServerSubHandle")
        wait_for(lambda: shown(refresh(handle)) == ["5.000"], "the device's value")
        with concurrent.futures.ThreadPoolExecutor() as pool:
            news = pool.submit(ask, '<SubscriptionPolledRefresh WaitTime="90000">'
                               f"<ServerSubHandles>{handle}</ServerSubHandles></SubscriptionPolledRefresh>", ends=True)
            self.assertFalse(concurrent.futures.wait([news], 1).done)
            self.unit.holding[51] = 6
            self.assertEqual(shown(news.result()), ["6.000"])

    def test_who_has_given_up_takes_neither_changes_nor_places(self):
        self.start(NO_CLIENT)
        handle = subscribe(AI)
        self.assertEqual(shown(refresh(handle)), ["5.000"])
        self.unit.holding[51] = 6
        self.tool.expect(40, analog=[230, 6, -3, 7])
        self.give_up(f"<SubscriptionPolledRefresh><ServerSubHandles>{handle}</ServerSubHandles>"
                     "</SubscriptionPolledRefresh>", *9 * [f"<Subscribe>{items(AI)}</Subscribe>"])
        self.assertEqual(shown(refresh(handle)), ["6.000"])
        self.assertIsNotNone(subscribe(AI))

    def test_what_an_outage_has_swallowed_is_told_behind_it(self):
        self.start(NO_CLIENT)
        handle = subscribe(AI)
        self.assertEqual(shown(refresh(handle)), ["5.000"])
        for value, wanted in (6, ""), (7, 'ReturnAllItems="1" '):
            line = self.begin_refresh(handle, away=True)
            sandbox.ip(f"addr del {PEERS[5]}/24 dev plant")
            self.unit.holding[51] = value
            self.tool.expect(40, analog=[230, value, -3, 7])
            ask("<GetStatus/>")  # is served behind the refresh
            line.close()
            sandbox.ip(f"addr add {PEERS[5]}/24 dev plant noprefixroute")
            self.assertEqual(shown(refresh(handle, more=wanted + 'WaitTime="90000"')), [f"{value}.000"])
            self.assertEqual(shown(refresh(handle)), [])

    def test_who_hangs_up_before_the_whole_answer_hears_it_again(self):
        self.start(NO_CLIENT)
        for ends in ("in order", "by reset"):
            handle, silent = subscribe(AI), subscribe("foo")
            refresh(silent)
            line = self.begin_refresh(handle, silent)
            if ends == "by reset":
                line.sock.setsockopt(socket.SOL_SOCKET, socket.SO_LINGER, struct.pack("ii", 1, 0))
            line.close()
            self.assertEqual(shown(refresh(handle, more='WaitTime="90000"')), ["5.000"], ends)

    def test_who_waits_for_his_turn_has_not_paused(self):
        self.start(NO_CLIENT)
        handle = subscribe(AI, ping=5000)
        self.assertEqual(shown(refresh(handle)), ["5.000"])
        with socket.create_connection((LOCAL, 8080)) as slow:
            slow.sendall(HALF_A_REQUEST)
            self.assertEqual(shown(refresh(handle)), [])

    def test_the_stop_waits_for_no_client(self):
        self.start(NO_CLIENT)
        line = self.begin_refresh()
        began = time.monotonic()
        self.assertEqual(self.gateway.stop(), 0)
        self.assertLess(time.monotonic() - began, 60)
        line.close()


class Client(Site):
    def serve(self, port):
        server = xmlda.Server(port)
        self.addCleanup(server.server_close)
        self.addCleanup(server.shutdown)
        self.addCleanup(server.answers.set)
        return server

    def start_with(self, settings, changes=None, ports=(), unknown=()):
        """With a scripted server; answers what has been asked of it by a request's name."""
        self.server = server = self.serve(8090)
        server.unknown = set(unknown)
        self.start({CLIENT + ",0,0,0,0,0": "0,0,1,plant,http://127.0.0.1:8090/," + settings} | (changes or {}), ports)
        self.tool.expect(42, analog=[None if unknown else 2.5, None, 4], digital=[1, None], counter=[8])
        return lambda name: [request for request in server.requests if request.tag == name]

    def test_what_a_refresh_leaves_out_is_asked_for_alone(self):
        requests = self.start_with("0,0,0,0,0")
        self.assertEqual(requests("Read"), [])
        self.server.tellsChanges = True
        self.tool.expect(42, analog=[6, None, 6], digital=[1, 1], counter=[6])
        self.server.lost = AI, PI
        self.tool.expect(42, analog=[None, None, 6], digital=[1, 1], counter=[None])
        reads = len(requests("Read"))
        wait_for(lambda: len(requests("Read")) > reads + 10, "reads of what is left")
        lost = [read for read in requests("Read")[reads:] if {AI, PI} & {item.get("ItemName") for item in read.iter("Items")}]
        self.assertLess(len(lost), 5)  # now and then only
        self.tool.expect(42, analog=[None, None, 6], digital=[1, 1], counter=[None])
        self.server.tellsChanges = False
        self.tool.expect(42, analog=[2.5, None, 4], digital=[1, None], counter=[8])

    def test_items_that_a_starting_server_doesnt_know_yet_come_later(self):
        requests = self.start_with("0,0,0,0,0", unknown=[AI])
        wait_for(lambda: requests("Read"), "a look for what is missing")
        # A name that is misspelt for good costs the others nothing.
        self.assertEqual({item.get("ItemName") for item in requests("Read")[0].iter("Items")}, {AI, MISSPELT})
        self.assertEqual(len(requests("Subscribe")), 3)
        self.server.unknown = set()
        self.tool.expect(42, analog=[2.5, None, 4])
        self.assertEqual(len(requests("Subscribe")), 4)
        # Reading what belongs to a device that is off may take the server long.
        self.server.off = [AI]
        self.tool.expect(42, analog=[None, None, 4])
        reads = len(requests("Read"))
        wait_for(lambda: len(requests("Read")) > reads, "the next look")
        self.assertEqual({item.get("ItemName") for item in requests("Read")[-1].iter("Items")}, {MISSPELT})

    def test_a_fault_costs_only_what_was_asked(self):
        requests, server = self.start_with("0,0,0,0,0"), self.server

        def subscribed_in(passes):
            """The kinds that were subscribed anew."""
            before = len(requests("Subscribe"))
            refreshes = lambda: [r for r in requests("SubscriptionPolledRefresh")
                                 if r.findtext("ServerSubHandles").startswith("PiData")]
            end = len(refreshes()) + passes
            wait_for(lambda: len(refreshes()) >= end, "the next passes")
            return {r.find("ItemList")[0].get("ItemName")[:6] for r in requests("Subscribe")[before:]}

        self.assertEqual(subscribed_in(2), set())
        server.faults = {("SubscriptionPolledRefresh", "AiData")}
        server.analog = 3.5
        self.assertEqual(subscribed_in(4), {"AiData"})
        self.tool.expect(42, analog=[3.5, None, 4], digital=[1, None], counter=[8])
        server.faults.add(("Subscribe", "AiData"))
        self.tool.expect(42, analog=[None] * 3)
        self.assertEqual(subscribed_in(4), {"AiData"})
        self.tool.expect(42, digital=[1, None], counter=[8])
        server.faults = set()
        self.tool.expect(42, analog=[3.5, None, 4])
        server.status = 503  # so a proxy tells that its server is gone
        self.tool.expect(42, analog=[None] * 3, digital=[None] * 2, counter=[None])
        self.assertFalse(self.tool.control(42, 1, ON))

    def test_what_one_line_of_a_pair_reads_stays_valid(self):
        other = self.serve(8091)
        self.start_with("0,0,0,0,0", {"OPCXMLDACLIENT,,,,": "OPCXMLDACLIENT,42,43,,"}, [sandbox.port(
            43, "OPCXMLDACLIENT", master=42, slave=43, net=(8080, LOCAL, 3), ai=3, di=2, pi=1, table="1,,,,,,,,,,,,3,1,0,2",
            protocol="0,0,1,plant,http://127.0.0.1:8091/,0,0,0,0,0,20000,1,0,,end")])
        everything = {(name, kind) for name in ("Subscribe", "SubscriptionPolledRefresh") for kind in ("AiData", "DiData", "PiData")}

        def refuse(server):
            """For some passes, in which the other one's values stay."""
            server.faults, end = everything, len(server.requests) + 20

            def has_refused():
                self.assertEqual([self.tool.values(42, kind) for kind in ("analog", "digital", "counter")],
                                 [[2.5, None, 4], [1, None], [8]])
                return len(server.requests) > end
            wait_for(has_refused, "its refusals")
        refuse(self.server)
        other.faults = everything
        self.tool.expect(42, analog=[None] * 3, digital=[None] * 2, counter=[None])
        self.server.faults = set()
        self.tool.expect(42, analog=[2.5, None, 4], digital=[1, None], counter=[8])
        refuse(other)

    def test_values_go_by_name_and_a_write_leaves_once(self):
        requests = self.start_with("0,5,700,1.5,250")
        server = self.server
        first = requests("Subscribe")[0]
        self.assertEqual((first.get("SubscriptionPingRate"), first.find("ItemList").attrib),
                         ("20000", {"Deadband": "1.5", "RequestedSamplingRate": "250"}))
        self.assertEqual(requests("SubscriptionPolledRefresh")[0].get("WaitTime"), "700")

        # Commands leave while the server holds a refresh.
        server.answers.clear()
        refreshes = len(requests("SubscriptionPolledRefresh"))
        wait_for(lambda: len(requests("SubscriptionPolledRefresh")) > refreshes, "a refresh that is held")
        self.tool.set_point(42, 1, 12.5)
        self.gateway.wait_log("set point 1 failed: the server hasn't confirmed it")
        self.tool.send_control(42, 2, OFF)
        self.gateway.wait_log("control 2 failed")
        server.answers.set()
        server.forgets = True
        wait_for(lambda: len(requests("Subscribe")) >= 6, "new subscriptions")
        self.assertEqual([[(i.get("ItemName"), i.get("ValueTypeQualifier"), i[0].get("type"), i[0].text)
                           for i in write.iter("Items")] for write in requests("Write")],
                         [[(AI, "s:float", "s:double", "   12.500")], [(DI, "s:boolean", "s:boolean", "false")]])
        server.refuses = True
        self.tool.expect(42, analog=[None] * 3, digital=[None] * 2, counter=[None])
        server.forgets = server.refuses = False
        self.tool.expect(42, analog=[2.5, None, 4], digital=[1, None], counter=[8])
        server.state = "suspended"
        self.tool.expect(42, analog=[None] * 3, digital=[None] * 2, counter=[None])
        self.assertFalse(self.tool.control(42, 1, ON))

    def test_our_client_with_our_server_through_a_restart(self):
        # The server is a gateway of its own, with points that only clients write.
        server = sandbox.site("opcxmlda", NO_CLIENT | {"127.0.0.1:8080": f"{sandbox.TWIN}:8080"})
        client = sandbox.site("opcxmlda", {CLIENT: CLIENT.replace(LOCAL, sandbox.TWIN)})
        with sandbox.start(client) as gateway, configtool.Tool() as tool:
            for value in (12.5, -4):
                with sandbox.start(server, twin=True):
                    sandbox.ip("neigh flush dev eth0")  # each twin has a new hardware address
                    gateway.wait_log("front end A sends")
                    wait_for(lambda: tool.control(42, 2, ON, SELECT), "a selection that is taken")
                    self.assertFalse(tool.control(42, 3, ON))
                    tool.send_control(42, 2, ON)
                    tool.set_point(42, 1, value)
                    tool.expect(42, analog=[value, None, None], digital=[None, 1])
                    tool.send_control(42, 2, OFF)
                    tool.expect(42, digital=[None, 0])
                tool.expect(42, analog=[None] * 3, digital=[None] * 2)
                self.assertFalse(tool.control(42, 1, ON))
            gateway.wait_log(f"commid = 42, http://{sandbox.TWIN}:8080/da: the server runs")
            gateway.wait_log(f"commid = 42, http://{sandbox.TWIN}:8080/da: no answer: ")

    def test_the_sample_site(self):
        self.start()
        self.tool.expect(42, analog=[5, -3, 7], digital=[1, 0], counter=[77])
        self.unit.holding[53] = 9
        self.tool.expect(42, analog=[5, -3, 9])


if __name__ == "__main__":
    sandbox.main()
