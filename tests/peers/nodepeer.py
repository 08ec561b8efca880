"""Peers that are written for Node.js, with the packages of package.json (./test installs them).

    with NodePeer("opcua.js") as peer:
        peer.ask("read", node="i=2259")     # the result; PeerError when the script throws
        peer.events                         # what it has said unasked

The script reads one JSON object a line, {"do": "read", "node": "i=2259"}, and answers each with
a line {"result": ...} or {"error": "..."}. A line {"event": ...} may come at any time; lines that
are no JSON object are passed over.
"""

import json
import os
import pathlib
import queue
import subprocess
import tempfile
import threading

import sandbox

CACHE = pathlib.Path(os.environ.get("XDG_CACHE_HOME") or pathlib.Path.home() / ".cache")
MODULES = CACHE / "velox/peers/node_modules"


class PeerError(Exception):
    pass


class NodePeer:
    def __init__(self, script, *words):
        assert MODULES.is_dir(), f"{MODULES} is missing: ./test installs it"
        self.events, self.answers = [], queue.Queue()
        self.home = tempfile.TemporaryDirectory(prefix="peer-")  # for what the packages store
        self.process = subprocess.Popen(
            ["node", pathlib.Path(__file__).with_name(script), *map(str, words)],
            stdin=subprocess.PIPE, stdout=subprocess.PIPE, text=True,
            env={**os.environ, "NODE_PATH": str(MODULES), "HOME": self.home.name,
                 "XDG_CONFIG_HOME": self.home.name})
        threading.Thread(target=self._listen, daemon=True).start()

    def _listen(self):
        for line in self.process.stdout:
            try:
                said = json.loads(line)
            except ValueError:
                continue
            if isinstance(said, dict) and "event" in said:
                self.events.append(said["event"])
            elif isinstance(said, dict):
                self.answers.put(said)
        self.answers.put({"error": "the peer has ended"})

    def ask(self, do, **items):
        print(json.dumps({"do": do, **items}), file=self.process.stdin, flush=True)
        said = self.answers.get(timeout=sandbox.PATIENCE)
        if "error" in said:
            raise PeerError(said["error"])
        return said.get("result")

    def stop(self):
        self.process.kill()
        self.process.wait()
        self.home.cleanup()

    def __enter__(self):
        return self

    def __exit__(self, *_):
        self.stop()
