"""A computer of the tests' own: the files of this one with changes that nobody else sees, processes of its own, and a
service manager that does what systemd would do with the units that the tests install.

    unshare --mount --pid --ipc --fork --kill-child python3 own_computer.py FOLDER CERTIFICATE

FOLDER is where the changes go. The file "ready" appears in it when the computer has started.
"""
import os
import pathlib
import shlex
import signal
import socket
import subprocess
import sys
import time

SYSTEMCTL = f"""#!{os.path.realpath(sys.executable)}
import socket, sys
with socket.socket(socket.AF_UNIX) as manager:
    manager.connect("/run/manager")
    manager.sendall(" ".join(word for word in sys.argv[1:] if not word.startswith("--")).encode())
    manager.shutdown(socket.SHUT_WR)
    sys.exit(int(manager.recv(9) or 1))
"""


def run(*words):
    subprocess.run(words, check=True)


def start_computer(folder, certificate):
    root = folder / "root"
    certificate = certificate.read_bytes()
    run("mount", "--make-rprivate", "/")
    run("mount", "-t", "tmpfs", "tmpfs", folder)
    for name in ("root", "upper", "work"):
        (folder / name).mkdir()
    run("mount", "-t", "overlay", "overlay", "-o", f"lowerdir=/,upperdir={folder}/upper,workdir={folder}/work", root)
    run("mount", "--rbind", "/dev", root / "dev")
    run("mount", "-t", "proc", "proc", root / "proc")
    for name in ("run", "tmp"):
        run("mount", "-t", "tmpfs", "-o", "mode=1777" if name == "tmp" else "mode=755", "tmpfs", root / name)
    os.chroot(root)
    os.chdir("/")
    with open("/etc/ssl/certs/ca-certificates.crt", "ab") as roots:
        roots.write(b"\n" + certificate)
    systemctl = pathlib.Path("/usr/bin/systemctl")
    systemctl.unlink(missing_ok=True)
    systemctl.write_text(SYSTEMCTL)
    systemctl.chmod(0o755)


class Service:
    """A unit of type "notify" with KillMode=mixed that is started again whenever it ends."""

    def __init__(self, name):
        self.name = name
        self.process = None
        self.starts_at = None
        self.lines = {}
        for line in pathlib.Path(f"/etc/systemd/system/{name}.service").read_text().splitlines():
            key, separator, value = line.partition("=")
            if separator:
                self.lines[key] = value

    def start(self):
        self.starts_at = None
        runtime = pathlib.Path("/run", self.lines["RuntimeDirectory"])
        runtime.mkdir(exist_ok=True)
        notify = pathlib.Path("/run/notify")
        notify.unlink(missing_ok=True)
        environment = {"PATH": "/usr/local/sbin:/usr/local/bin:/usr/sbin:/usr/bin", "NOTIFY_SOCKET": str(notify),
                       "INVOCATION_ID": self.name, "ASAN_OPTIONS": "detect_leaks=0"}
        common = pathlib.Path(self.lines["EnvironmentFile"].removeprefix("-"))
        if common.exists():
            environment |= dict(line.split("=", 1) for line in common.read_text().splitlines() if "=" in line)
        command = [word.replace("%%", "%") for word in shlex.split(self.lines["ExecStart"])]
        with socket.socket(socket.AF_UNIX, socket.SOCK_DGRAM) as states:
            states.bind(str(notify))
            states.settimeout(20)
            self.process = subprocess.Popen(command, env=environment, start_new_session=True)
            try:
                return b"READY=1" in states.recv(4096)
            except TimeoutError:
                return False

    def stop(self):
        self.starts_at = None
        if self.process:
            self.process.terminate()
            try:
                self.process.wait(20)
            except subprocess.TimeoutExpired:
                pass
            self.end_rest()

    def end_rest(self):
        """What the service started and left behind."""
        self.process = None
        for process in pathlib.Path("/proc").glob("[0-9]*"):
            try:
                if f"INVOCATION_ID={self.name}".encode() in (process / "environ").read_bytes().split(b"\0"):
                    os.kill(int(process.name), signal.SIGKILL)
            except (FileNotFoundError, ProcessLookupError):
                pass

    def look_after(self):
        if self.process and self.process.poll() is not None:
            self.end_rest()
            self.starts_at = time.monotonic() + float(self.lines["RestartSec"])
        if self.starts_at and time.monotonic() >= self.starts_at:
            self.start()


class Manager:
    def __init__(self):
        self.services = {}
        self.starts = []

    def may_start(self, service):
        """Without a word about it, a service gets no more than five starts in ten seconds."""
        now = time.monotonic()
        self.starts = [start for start in self.starts if now - start < 10] + [now]
        return len(self.starts) <= 5 or service.lines.get("StartLimitIntervalSec") == "0"

    def obey(self, words):
        verb, *names = words or [""]
        done = True
        for name in names:
            old = self.services.pop(name, None)
            if verb in ("restart", "stop", "disable") and old:
                old.stop()
            if verb in ("restart", "start"):
                self.services[name] = Service(name)
                done = self.may_start(self.services[name]) and self.services[name].start()
            elif verb == "enable" and old:
                self.services[name] = old
        return done

    def run(self):
        with socket.socket(socket.AF_UNIX) as door:
            door.bind("/run/manager")
            door.listen()
            door.settimeout(0.1)
            while True:
                for service in list(self.services.values()):
                    service.look_after()
                self.collect_orphans()
                try:
                    caller, _ = door.accept()
                except TimeoutError:
                    continue
                with caller:
                    caller.settimeout(5)
                    try:
                        result = self.obey(caller.makefile().read().split())
                    except (OSError, KeyError, ValueError):
                        result = False
                    try:
                        caller.sendall(b"0" if result else b"1")
                    except OSError:
                        pass  # it may have been a part of the service

    def collect_orphans(self):
        """The first process of a computer inherits those that lost their parents."""
        own = {service.process.pid for service in self.services.values() if service.process}
        for process in pathlib.Path("/proc/self/task").glob("*/children"):
            for child in process.read_text().split():
                if int(child) not in own:
                    os.waitpid(int(child), os.WNOHANG)


if __name__ == "__main__":
    folder = pathlib.Path(sys.argv[1]).resolve()
    signal.signal(signal.SIGTERM, signal.SIG_DFL)
    start_computer(folder, pathlib.Path(sys.argv[2]))
    # Seen from outside through this process's root.
    pathlib.Path("/run/ready").touch()
    Manager().run()
