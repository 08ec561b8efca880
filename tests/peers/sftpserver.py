"""An SFTP server, played by OpenSSH, that knows one user and that user's password.

    with sftpserver.Server("logger", "secret") as server:
        ...have a file sent to server.url...
        (server.inbox / "day.log").read_bytes()
        server.restart("ecdsa")                  # with another host key, of this type

It runs as an ordinary user with a password file of its own: as root it would have to become a
user that the sandbox doesn't have.
"""

import pathlib
import shutil
import subprocess
import tempfile

import sandbox


class Server:
    def __init__(self, user, password, port=2222):
        self.folder = pathlib.Path(tempfile.mkdtemp(prefix="sftp-"))
        self.inbox = self.folder / "inbox"
        self.inbox.mkdir()
        self.url = f"sftp://{sandbox.LOCAL}:{port}{self.inbox}"
        hashed = subprocess.run(["openssl", "passwd", "-6", password], check=True, text=True,
                                capture_output=True).stdout.strip()
        (self.folder / "passwd").write_text(f"root:*:0:0::/:/bin/sh\n"
                                            f"{user}:{hashed}:1000:1000::{self.folder}:/bin/sh\n")
        (self.folder / "config").write_text(
            f"ListenAddress {sandbox.LOCAL}:{port}\nHostKey {self.folder}/key\nPidFile none\n"
            "UsePAM no\nPasswordAuthentication yes\nSubsystem sftp internal-sftp\n")
        self.start("ed25519")

    def start(self, key_type):
        for name in ("key", "key.pub"):
            (self.folder / name).unlink(missing_ok=True)
        subprocess.run(["ssh-keygen", "-q", "-t", key_type, "-N", "", "-f", self.folder / "key"],
                       check=True)
        with open(self.folder / "log", "wb") as log:
            self.process = subprocess.Popen(
                ["unshare", "-m", "sh", "-c", f"mount --bind {self.folder}/passwd /etc/passwd && "
                 "exec unshare --map-user=1000 --map-group=1000 "
                 f"/usr/sbin/sshd -D -e -f {self.folder}/config"],
                stdout=log, stderr=log, preexec_fn=sandbox._die_with_parent)
        sandbox.wait_for(lambda: "Server listening" in self.log, lambda: f"sshd:\n{self.log}")

    def stop(self):
        self.process.kill()
        self.process.wait()

    def restart(self, key_type):
        self.stop()
        self.start(key_type)

    @property
    def log(self):
        """sshd's own, since its last start."""
        return (self.folder / "log").read_text("utf-8", "replace")

    def __enter__(self):
        return self

    def __exit__(self, *_):
        self.stop()
        shutil.rmtree(self.folder, ignore_errors=True)
