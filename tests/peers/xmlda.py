"""OPC XML-DA, written from the standard: its envelopes, and a server for the sample's client.
The prefixes are not the gateway's."""

import http.server
import io
import re
import threading
import xml.etree.ElementTree as ET

from sandbox import LOCAL

DA = "http://opcfoundation.org/webservices/XMLDA/1.0/"
XSD, XSI = "http://www.w3.org/2001/XMLSchema", "http://www.w3.org/2001/XMLSchema-instance"
SOAP11, SOAP12 = "http://schemas.xmlsoap.org/soap/envelope/", "http://www.w3.org/2003/05/soap-envelope"
AI, DI, PI = "AiData.prov0001_040a0002", "DiData.prov0002_040d0002", "PiData.prov0001_040p0001"
MISSPELT = "AiData.prov0001_040a0003"
QNAMES = ("ResultID", "ValueTypeQualifier", "ID", f"{{{XSI}}}type")


def envelope(body, soap=SOAP11):
    return (f'<?xml version="1.0"?><e:Envelope xmlns:e="{soap}" xmlns:s="{XSD}" xmlns:i="{XSI}" '
            f'xmlns:da="{DA}"><e:Body xmlns="{DA}">{body}</e:Body></e:Envelope>').encode()


def parse(text):
    """The body's element. Tags of the standard lose their namespace; qualified names are resolved
    to "da:" and "s:", which fails for a prefix that isn't declared."""
    scopes, fresh, short = [{}], {}, {DA: "da", XSD: "s"}
    for event, node in (walk := ET.iterparse(io.BytesIO(text), ("start-ns", "start", "end"))):
        if event == "start-ns":
            fresh[node[0]] = node[1]
        elif event == "start":
            scopes.append(scopes[-1] | fresh)
            fresh = {}
        else:
            scope = scopes.pop()
            node.tag = node.tag.removeprefix(f"{{{DA}}}")
            for name in QNAMES + (("Name",) if node.tag == "Properties" else ()):
                if name in node.attrib:
                    prefix, _, local = node.attrib.pop(name).rpartition(":")
                    node.set(name.rpartition("}")[2], f"{short.get(scope[prefix], scope[prefix])}:{local}")
    return walk.root[-1][0]


class Scripted(http.server.BaseHTTPRequestHandler):
    """A server that answers out of order, and doesn't know the second analog. One that `tellsChanges`
    tells nothing more in a refresh, though it is asked for all items; `lost` are gone. What is `unknown`
    when a kind is subscribed never comes into that subscription. The devices of those `off` don't answer."""
    VALUES = {"AiData": '<{0} ItemName="AiData.prov0001_040a0004" ValueTypeQualifier="s:short"><Value i:type="s:short">4</Value><Quality/></{0}>'
                        '<{0} ItemName="stranger"><Value>9</Value><Quality/></{0}>'
                        f'<{{0}} ItemName="{AI}" ValueTypeQualifier="s:float"><Value>2.5</Value><Quality QualityField="good"/></{{0}}>',
              "DiData": '<{0}><Value>1</Value><Quality/></{0}><{0}><Value>true</Value><Quality QualityField="uncertain"/></{0}>',
              "PiData": '<{0}><Value>7</Value></{0}>'}

    def do_POST(self):
        request = parse(self.rfile.read(int(self.headers["Content-Length"])))
        name, server = request.tag, self.server
        if self.headers["SOAPAction"] == f'"{DA}{name}"':
            server.requests.append(request)
        if name == "Write" and not server.confirms:
            return  # it may have been carried out, but nobody is told
        kind = (request.findtext("ServerSubHandles") or
                next((node.get("ItemName", "") for node in request.iter("Items")), ""))[:6]
        if server.status != 200 or (name, kind) in server.faults:
            return self.answer(max(server.status, 500), "<e:Fault xmlns=''><faultcode>da:E_BUSY</faultcode>"
                               "<faultstring>The server is busy.</faultstring></e:Fault>")
        handle = next(filter(None, (node.get("ClientRequestHandle") for node in request.iter())), "")
        more, content = "", ""
        if name == "Subscribe":
            more = f'ServerSubHandle="{kind}-3f2504e0-4f89-11d3-9a0c-0305e82c3301"'
            server.omitted[kind] = set(server.unknown)
            values = self.values(kind, "ItemValue").replace("<ItemValue", "<Items><ItemValue")
            content = f'<RItemList>{values.replace("</ItemValue>", "</ItemValue></Items>")}</RItemList>'
            if server.refuses:
                more, content = "", '<Errors ID="da:E_FAIL"/>'
        if name == "SubscriptionPolledRefresh":
            server.answers.wait()
            asked = request.findtext("ServerSubHandles")
            content = (f"<InvalidServerSubHandles>{asked}</InvalidServerSubHandles>" if server.forgets else
                       f'<RItemList SubscriptionHandle="{asked[:6]}-3f2504e0-4f89-11d3-9a0c-0305e82c3301">'
                       f'{self.values(asked[:6], "Items").replace(">7<", ">8<")}</RItemList>'
                       '<RItemList SubscriptionHandle="other"><Items><Value>9</Value><Quality/></Items></RItemList>')
            if server.tellsChanges:
                content = ""
        if name == "Read":
            names = [item.get("ItemName") for item in request.iter("Items")]
            content = "".join(f'<Items ItemName="{item}" ResultID="da:E_UNKNOWNITEMNAME"/>' if item in {MISSPELT, *server.lost, *server.unknown} else
                              f'<Items ItemName="{item}"><Value>{1 if item[0] == "D" else 6}</Value></Items>' for item in names)
            content = f"<RItemList>{content}</RItemList>"
        content = content.replace(">2.5<", f">{server.analog}<")
        self.answer(200, f'<{name}Response {more}><{name}Result RcvTime="2024-01-01T00:00:00.123+08:00" ReplyTime="2024-01-01T00:00:00Z" '
                        f'ClientRequestHandle="{handle}" ServerState="{server.state}"/>{content}</{name}Response>')

    def values(self, kind, element):
        values = self.VALUES[kind]
        for name in self.server.omitted[kind]:
            values = re.sub(rf'<.0. ItemName="{name}".*?</.0.>', "", values)
        for name in self.server.off:
            values = re.sub(rf'(ItemName="{name}".*?)<Value.*?(?=</.0.>)', r'\1<Quality QualityField="badCommFailure"/>', values)
        return values.format(element)

    def answer(self, status, content):
        body = envelope(content)
        self.wfile.write(b"HTTP/1.1 %d \r\nContent-Type: text/xml\r\nContent-Length: %d\r\n\r\n" % (status, len(body)) + body)


class Server(http.server.ThreadingHTTPServer):
    def __init__(self, port):
        super().__init__((LOCAL, port), Scripted)
        self.requests, self.state, self.analog = [], "running", 2.5
        self.forgets = self.refuses = self.confirms = False  # subscriptions; new ones; writes
        self.tellsChanges, self.lost, self.unknown, self.omitted, self.off = False, (), set(), {}, ()
        self.faults, self.status = set(), 200  # what it is too busy for: requests with their kinds
        self.answers = threading.Event()  # while it is clear, refreshes are held
        self.answers.set()
        threading.Thread(target=self.serve_forever, daemon=True).start()

    def handle_error(self, *_):
        pass  # the gateway has stopped waiting
