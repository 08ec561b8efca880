"""node-opcua as a peer (opcua.js has its commands), and certificates for both sides.

    gateway, scada = Identity("urn:gateway"), Identity("urn:scada", bits=3072)
    with peer() as client:
        client.ask("connect", url="opc.tcp://127.0.0.1:4840", mode="Sign", identity=scada.files)
"""

import pathlib
import subprocess
import tempfile

from nodepeer import NodePeer


def peer():
    return NodePeer("opcua.js")


class Identity:
    """A new self-signed certificate and its key: in DER, and as the peer's files."""

    def __init__(self, uri, bits=2048):
        self.folder = tempfile.TemporaryDirectory(prefix="identity-")
        certificate, key = (str(pathlib.Path(self.folder.name, n)) for n in ("cert.pem", "key.pem"))
        openssl("req", "-x509", "-newkey", f"rsa:{bits}", "-nodes", "-subj", "/CN=" + uri,
                "-days", "30", "-keyout", key, "-out", certificate,
                "-addext", f"subjectAltName=URI:{uri},DNS:HOSTA,IP:127.0.0.1",
                "-addext", "keyUsage=digitalSignature,nonRepudiation,keyEncipherment,"
                           "dataEncipherment,keyCertSign",
                "-addext", "extendedKeyUsage=serverAuth,clientAuth")
        self.certificate = openssl("x509", "-in", certificate, "-outform", "DER")
        self.key = openssl("pkey", "-in", key, "-outform", "DER")
        self.files = {"certificateFile": certificate, "privateKeyFile": key, "applicationUri": uri}


def openssl(*words):
    return subprocess.run(["openssl", *words], check=True, capture_output=True).stdout
