"""The pseudo-terminals that ./run gives a site on a machine without serial lines."""

import pathlib
import signal
import subprocess
import sys
import tempfile
import unittest

import sandbox
from sandbox import PROJECT, wait_for


class Lines(unittest.TestCase):
    def test_nothing_leads_to_a_terminal_that_the_system_may_give_to_others(self):
        folder = pathlib.Path(self.enterContext(tempfile.TemporaryDirectory()))

        def links():
            return sorted(str(path.relative_to(folder)) for path in folder.rglob("*")
                          if path.is_symlink())
        for end in signal.SIGTERM, signal.SIGKILL:
            command = subprocess.Popen([sys.executable, PROJECT / "tools/lines.py",
                                        PROJECT / "example/sites/pair", folder, "cat"],
                                       stdin=subprocess.PIPE)
            self.addCleanup(command.wait)
            self.addCleanup(command.kill)
            wait_for(lambda: links() == ["dev/dscom01", "dev/dscom02", "line1", "line2"], links)
            command.send_signal(end)
            wait_for(lambda: not links(), links)

    def test_a_signal_that_wakes_nobody_ends_them_too(self):
        """It comes just before they wait for bytes. Here another thread takes it."""
        lines = subprocess.Popen([sys.executable, "-c", """if True:
            import lines, signal, sys, threading
            signal.signal(signal.SIGTERM, lambda *_: sys.exit())
            threading.Thread(target=signal.pause, daemon=True).start()
            signal.pthread_sigmask(signal.SIG_BLOCK, [signal.SIGTERM])
            lines.carry({0: 1})"""], cwd=PROJECT / "tools", stdin=subprocess.PIPE,
                                 stdout=subprocess.PIPE, bufsize=0)
        self.addCleanup(lines.communicate)
        self.addCleanup(lines.kill)
        lines.stdin.write(b"x")
        self.assertEqual(lines.stdout.read(1), b"x")
        lines.terminate()
        wait_for(lambda: lines.poll() is not None, "the end of the lines")


if __name__ == "__main__":
    sandbox.main()
