"""The sample's IEC 61850 server with as many switches as a test needs: CSWI1 and up."""

import re

import sandbox

# The control models, in the order of the sample's four switches.
DIRECT, SELECTED, DIRECT_ENHANCED, SELECTED_ENHANCED = range(4)
SAMPLE = sandbox.site("iec61850server")


def attribute(switch):
    """The name of its forwarding point."""
    return f"BAY1$CTRL$CSWI{switch}$ST$Pos$stVal"


def model(control_models, tcp=10102):
    """For the port's .cid file."""
    text = SAMPLE["iec61850server_port41.cid"].replace(b"10102", b"%d" % tcp)
    nodes = re.findall(rb'(?s)<LN lnClass="CSWI".*?</LN>', text)
    switches = b"".join(re.sub(rb'inst="\d"', b'inst="%d"' % n, nodes[kind])
                        for n, kind in enumerate(control_models, 1))
    return text[:text.index(nodes[0])] + switches + text[text.index(nodes[-1]) + len(nodes[-1]):]


def items(clients=16):
    """For the port's protocolbegin."""
    line = re.search(rb"protocolbegin,(,.*),end", SAMPLE["config.ini"])[1].decode()
    return line.replace(",1024,16,", f",1024,{clients},")
