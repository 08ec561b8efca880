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


if __name__ == "__main__":
    sandbox.main()
