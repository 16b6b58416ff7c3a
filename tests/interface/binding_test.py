#!/usr/bin/env python3
"""Drives an engine from another language, whose event loop goes on meanwhile."""

import asyncio
import json
import os
import pathlib
import subprocess
import sys
import tempfile
import time
import unittest

sys.path.insert(0, str(pathlib.Path(__file__).parents[2] / "examples"))
import zelto_remote  # noqa: E402
from zelto_remote import EngineError  # noqa: E402

path = sys.argv[1]
session = "0a0b0c0d-0000-4000-8000-00000000000f"


class Silence:
    """A proxy that says nothing until it is told to hang up: whoever asks a service has to wait."""

    async def __aenter__(self):
        self.guests = asyncio.Queue()
        self.server = await asyncio.start_server(lambda _, writer: self.guests.put_nowait(writer), "127.0.0.1")
        os.environ["https_proxy"] = f"http://127.0.0.1:{self.server.sockets[0].getsockname()[1]}"
        return self

    async def __aexit__(self, *_):
        self.server.close()
        while not self.guests.empty():
            self.guests.get_nowait().close()


class Binding(unittest.IsolatedAsyncioTestCase):
    def setUp(self):
        self.home = tempfile.TemporaryDirectory()
        self.addCleanup(self.home.cleanup)
        for name in "XDG_DATA_HOME", "XDG_CONFIG_HOME", "XDG_CACHE_HOME":
            os.environ[name] = self.home.name
        self.engine = zelto_remote.Engine(path, self.home.name + "/application")

    def test_knows_its_own_library_only(self):
        self.assertEqual(self.engine.info(), ("2.2.9", "windows", False))
        for name, number in zelto_remote.CONTRACT.items():
            with self.assertRaises(ImportError):
                zelto_remote.load(path, {**zelto_remote.CONTRACT, name: number + 1})

    async def test_tells_what_was_wrong(self):
        call, input, next_video = self.engine.call, self.engine.input, self.engine.next_video
        for method, arguments, kind, text in [
            (call, ["make_coffee"], EngineError, "Unknown command: make_coffee"),
            (call, ["screen_access", "[]"], EngineError, "The command arguments must be a JSON object"),
            (input, ["x", "x"], EngineError, "Invalid identifier"),
            (input, [session, "x"], EngineError, "Invalid input event"),
            (next_video, ["x"], EngineError, "Invalid identifier"),
            (next_video, [session, 2], RuntimeError, "compressed: unexpected byte for Boolean"),
        ]:
            with self.assertRaises(kind) as raised:
                await method(*arguments)
            self.assertEqual(str(raised.exception), text)
        with self.assertRaisesRegex(EngineError, "The app data folder must be an absolute path"):
            zelto_remote.Engine(path, "application")

    async def test_awaits_several_calls_at_once(self):
        async with Silence() as silence:
            waiting = [asyncio.create_task(self.engine.call("update_check")) for _ in range(20)]
            guests = [await silence.guests.get() for _ in waiting]
            self.assertEqual(await self.engine.call("screen_access", " "), "true")
            self.assertEqual(await self.engine.next_video(session), b"")
            self.assertFalse(await self.engine.input(session, '{"kind":"release_all"}'))
            self.assertFalse(any(task.done() for task in waiting))
            for guest in guests:
                guest.close()
            self.assertEqual(await asyncio.gather(*waiting), ["null"] * 20)
        await self.engine.shutdown()
        self.assertEqual(json.loads(await self.engine.call("remote_status"))["phase"], "offline")

    async def test_forgets_a_call_that_nobody_awaits_any_more(self):
        async with Silence() as silence:
            waiting = asyncio.create_task(self.engine.call("update_check"))
            guest = await silence.guests.get()
            waiting.cancel()
            with self.assertRaises(asyncio.CancelledError):
                await waiting
            self.assertEqual(await self.engine.call("screen_access"), "true")
            guest.close()

    async def test_lives_until_its_last_call_is_over(self):
        with self.assertRaises(TypeError):
            await self.engine.next_video(session, None)
        async with Silence() as silence:
            waiting = asyncio.create_task(self.engine.call("update_install"))
            guest = await silence.guests.get()
            self.engine.free()
            guest.close()
            with self.assertRaisesRegex(EngineError, "Update check unavailable"):
                await waiting
        self.assertNotIn("zelto-engine", [thread.read_text().strip() for thread in pathlib.Path("/proc/self/task").glob("*/comm")])

    def test_starts_with_the_desktop_as_the_person_started_it(self):
        home = pathlib.Path(self.home.name)
        (home / "called").symlink_to(sys.executable)
        (home / "application.py").write_text(f"""
import asyncio, os, pathlib, sys
sys.path.insert(0, {sys.path[0]!r})
import zelto_remote
engine = zelto_remote.Engine({path!r}, {self.home.name!r} + "/application")
os.chdir("/")
settings = asyncio.run(engine.call("startup_settings"))
asyncio.run(engine.call("set_autostart", '{{"enabled":true}}'))
started = pathlib.Path({self.home.name!r}, "started")
started.with_suffix(".part").write_text(repr([sys.executable, sys.argv[1:], '"launched_at_startup":true' in settings]))
started.with_suffix(".part").rename(started)
""")
        environment = {**os.environ, "PATH": f"{home}:{os.environ['PATH']}"}
        for program in ["application.py"], ["-m", "application"]:  # there is a folder of that name, too
            subprocess.run(["called", *program, "a b"], cwd=home, env=environment, check=True)
            for _ in range(2):  # the second start must not add to the command
                (home / "started").unlink()
                subprocess.run(["gio", "launch", home / "autostart/zelto-remote.desktop"], cwd="/", check=True)
                for _ in range(2000):
                    if (home / "started").exists():
                        break
                    time.sleep(0.01)
                self.assertEqual((home / "started").read_text(), repr([str(home / "called"), ["a b", "--autostart"], True]))


unittest.main(argv=sys.argv[:1])
