"""The two ends of the gate relay: a terminal, and the HTTP server of a platform or a turnstile.

    with Server(8090) as platform, Terminal(8080) as terminal:
        terminal.send("/endu", {...})
        platform.next().answer(success())
        terminal.answer()
"""

import http.client
import http.server
import json
import pathlib
import queue
import socket
import threading
import urllib.parse

import sandbox
from sandbox import LOCAL, PATIENCE, wait_for

API = "/api/ElectronicCouplet"


def success(content=""):
    return {"Code": "00000", "Message": "ok", "Content": content}


class Request(http.server.BaseHTTPRequestHandler):
    """Waits in its server's queue until the test answers it."""
    protocol_version = "HTTP/1.1"
    disable_nagle_algorithm = True  # else a body waits 40 ms for the acknowledgement of its head

    def do_GET(self):
        body = self.rfile.read(int(self.headers.get("Content-Length", 0)))
        self.json = json.loads(body) if body else None
        url = urllib.parse.urlsplit(self.path)
        self.suffix, self.query = url.path.removeprefix(API), dict(urllib.parse.parse_qsl(url.query))
        self.done = threading.Event()
        self.server.requests.put(self)
        self.done.wait()

    do_POST = do_GET

    def answer(self, body, code=200, chunked=False):
        data = b"" if body is None else json.dumps(body).encode()
        self.send_response(code)
        if chunked:
            self.send_header("Transfer-Encoding", "chunked")
            data = b"".join(b"%x\r\n%s\r\n" % (len(c), c) for c in (data[:9], data[9:], b""))
        else:
            self.send_header("Content-Length", len(data))
        try:
            self.end_headers()
            self.wfile.write(data)
        except OSError:
            self.close_connection = True
        self.done.set()

    def log_message(self, *_):
        pass


class Server(http.server.ThreadingHTTPServer):
    def __init__(self, port, address=LOCAL):
        super().__init__((address, port), Request)
        self.requests = queue.Queue()
        threading.Thread(target=self.serve_forever, args=(0.01,), daemon=True).start()

    def next(self):
        return self.requests.get(timeout=PATIENCE)

    def handle_error(self, *_):
        pass  # the gateway closes connections when it likes

    def __exit__(self, *_):
        self.shutdown()
        self.server_close()


class Terminal:
    def __init__(self, port=8080, address=LOCAL):
        self.port = port
        self.socket = sandbox.connect((LOCAL, port), address).source
        self.socket.settimeout(PATIENCE)
        self.socket.setsockopt(socket.IPPROTO_TCP, socket.TCP_NODELAY, 1)

    def _all_read(self):
        ends = [f":{self.port:04X}", f":{self.socket.getsockname()[1]:04X}"]
        rows = [line.split() for line in pathlib.Path("/proc/net/tcp").read_text().splitlines()[1:]]
        return all(row[4].endswith(":00000000") for row in rows if [row[1][-5:], row[2][-5:]] == ends)

    def send(self, target, body=None, bytewise=False):
        text = f"GET {API}{target} HTTP/1.1\r\nHost: gateway\r\n\r\n"
        if body is not None:
            body = json.dumps(body, indent=0).replace("\n", "\r\n")
            text = f"POST {API}{target} HTTP/1.1\r\nContent-Length: {len(body)}\r\n\r\n{body}"
        for piece in text if bytewise else [text]:
            self.socket.sendall(piece.encode())
            wait_for(self._all_read, "the gateway to read")

    def answer(self):
        response = http.client.HTTPResponse(self.socket)
        response.begin()
        assert response.status == 200 and not response.chunked
        return response.read().decode()

    def ask(self, *request, **how):
        self.send(*request, **how)
        return json.loads(self.answer())

    def __enter__(self):
        return self

    def __exit__(self, *_):
        self.socket.close()
