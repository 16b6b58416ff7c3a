"""Zelto Remote for Python programs, without blocking their event loop:

    engine = zelto_remote.Engine("build/release/libzelto_core.so", "/home/me/.local/share/my-app")
    print(await engine.call("account_status"))
    await engine.shutdown()
"""

import asyncio
import ctypes
import struct
import typing

DONE, FAILED, UNEXPECTED, CANCELLED = range(4)

# What this module was made for.
CONTRACT = {
    "zelto_binding_contract_version": 30,
    "zelto_binding_new_checksum": 0xEF75,
    "zelto_run_command_line_checksum": 0xC8F6,
    "zelto_binding_call_checksum": 0xB116,
    "zelto_binding_info_checksum": 0x5197,
    "zelto_binding_input_checksum": 0x8D55,
    "zelto_binding_next_video_checksum": 0x1833,
    "zelto_binding_shutdown_checksum": 0xEF51,
}

Wake = ctypes.CFUNCTYPE(None, ctypes.c_void_p)


class EngineError(Exception):
    """Holds a sentence for the person at the screen."""


class CoreInfo(typing.NamedTuple):
    version: str
    platform: str
    controller_only: bool


def load(path, contract=CONTRACT):
    library = ctypes.CDLL(path)
    for name, expected in contract.items():
        if getattr(library, name)() != expected:
            raise ImportError(f"{path} is of another version: {name}")
    pointer, text = ctypes.c_void_p, ctypes.c_char_p
    result = [ctypes.POINTER(pointer), ctypes.POINTER(ctypes.c_size_t)]
    for name, returned, arguments in [
        ("zelto_binding_new", ctypes.c_int32, [text, ctypes.POINTER(pointer), *result]),
        ("zelto_binding_clone", pointer, [pointer]),
        ("zelto_binding_free", ctypes.c_int32, [pointer, *result]),
        ("zelto_binding_info", ctypes.c_int32, [pointer, *result]),
        ("zelto_binding_call", pointer, [pointer, text, text]),
        ("zelto_binding_input", pointer, [pointer, text, text]),
        ("zelto_binding_next_video", pointer, [pointer, text, ctypes.c_uint8]),
        ("zelto_binding_shutdown", pointer, [pointer]),
        ("zelto_pending_poll", ctypes.c_bool, [pointer, Wake, pointer]),
        ("zelto_pending_complete", ctypes.c_int32, [pointer, *result]),
        ("zelto_pending_cancel", None, [pointer]),
        ("zelto_pending_free", None, [pointer]),
        ("zelto_bytes_free", None, [pointer, ctypes.c_size_t]),
    ]:
        function = getattr(library, name)
        function.restype, function.argtypes = returned, arguments
    return library


def take_text(record):
    (size,) = struct.unpack_from(">I", record)
    return record[4:4 + size].decode(), record[4 + size:]


class Engine:
    def __init__(self, library, data_dir):
        self._engine = None
        self._library = load(library) if isinstance(library, str) else library
        engine = ctypes.c_void_p()
        self._result(self._library.zelto_binding_new, data_dir.encode(), ctypes.byref(engine))
        self._engine = engine

    def __del__(self):
        self.free()

    def free(self):
        """Ends the engine as soon as no call waits any more."""
        engine, self._engine = self._engine, None
        if engine:
            self._result(self._library.zelto_binding_free, engine)

    def info(self):
        record = self._result(self._library.zelto_binding_info, self._reference())
        version, record = take_text(record)
        platform, record = take_text(record)
        return CoreInfo(version, platform, record == b"\1")

    async def call(self, command, args="{}"):
        return (await self._await("call", command.encode(), args.encode())).decode()

    async def input(self, session, event):
        return await self._await("input", session.encode(), event.encode()) == b"\1"

    async def next_video(self, session, compressed=False):
        return await self._await("next_video", session.encode(), ctypes.c_uint8(compressed))

    async def shutdown(self):
        await self._await("shutdown")

    def _reference(self):
        if not self._engine:
            raise EngineError("The engine is not running")
        return self._library.zelto_binding_clone(self._engine)

    async def _await(self, method, *arguments):
        library, loop, is_ready = self._library, asyncio.get_running_loop(), asyncio.Event()
        wake = Wake(lambda _: loop.call_soon_threadsafe(is_ready.set))
        pending = getattr(library, f"zelto_binding_{method}")(self._reference(), *arguments)
        try:
            while not library.zelto_pending_poll(pending, wake, None):
                await is_ready.wait()
                is_ready.clear()
            return self._result(library.zelto_pending_complete, pending)
        finally:
            library.zelto_pending_free(pending)

    def _result(self, function, *arguments):
        data, size = ctypes.c_void_p(), ctypes.c_size_t()
        status = function(*arguments, ctypes.byref(data), ctypes.byref(size))
        value = ctypes.string_at(data, size.value) if size.value else b""
        self._library.zelto_bytes_free(data, size)
        if status == FAILED:
            raise EngineError(take_text(value[4:])[0])
        if status != DONE:
            raise RuntimeError(value.decode(errors="replace") or "cancelled")
        return value
