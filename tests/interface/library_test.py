#!/usr/bin/env python3
"""Checks the names that the library exports, and the command lines that it answers without a window."""

import json
import os
import pathlib
import re
import subprocess
import sys
import unittest

library, host, deployment = sys.argv[1:]


def run(arguments, standard_input=b""):
    ended = subprocess.run([host, *arguments], input=standard_input, capture_output=True, timeout=30)
    return ended.returncode, ended.stdout.decode(), ended.stderr.decode()


def declarations(header):
    return set(re.findall(r"^ZELTO_EXPORT .*?\b(zelto_\w+)\(", header.read_text(), re.MULTILINE))


class Library(unittest.TestCase):
    def test_exports_its_interface_and_nothing_else(self):
        symbols = subprocess.run(["nm", "-D", "--defined-only", library], capture_output=True, text=True, check=True)
        names = {line.split()[-1] for line in symbols.stdout.splitlines()}
        declared = [declarations(pathlib.Path(__file__).parents[2] / "include" / header)
                    for header in ("zelto_core.h", "zelto_binding.h")]
        self.assertEqual([len(each) for each in declared], [10, 21])
        self.assertEqual(names, set().union(*declared))

    def test_stays_in_memory_when_an_application_unloads_it(self):
        dynamic = subprocess.run(["readelf", "-d", library], capture_output=True, text=True, check=True)
        self.assertIn("NODELETE", dynamic.stdout)


class CommandLine(unittest.TestCase):
    def test_opens_a_window_unless_the_first_argument_is_a_known_word(self):
        for arguments in [], ["--VERSION"], ["--version2"], ["x", "--version"], ["x", "--validate-public-config"]:
            self.assertEqual(run(arguments), (0, "a window opens\n", ""), arguments)

    def test_prints_the_version(self):
        for arguments in ["--version"], ["--version", "more"]:
            self.assertEqual(run(arguments), (0, "Zelto Remote 2.2.9\n", ""), arguments)

    def test_validates_a_configuration(self):
        with open(deployment) as file:
            config = json.dumps(json.load(file)["service_config"]).encode()
        passed = "PASS: public service configuration and authority keys validated\n"
        for standard_input, expected in [
            (config, (0, passed, "")),
            (config.ljust(32768), (0, passed, "")),
            (config.ljust(32769), (2, "", "Service configuration exceeds its size limit\n")),
            (config.ljust(1000000), (2, "", "Service configuration exceeds its size limit\n")),
            (config.replace(b'"schema": 2', b'"schema": 3'), (2, "", "Unsupported service configuration\n")),
            (b"", (2, "", "Invalid public service configuration\n")),
        ]:
            self.assertEqual(run(["--validate-public-config"], standard_input), expected, len(standard_input))

    def test_says_when_it_cannot_read(self):
        folder = os.open("/", os.O_RDONLY)
        ended = subprocess.run([host, "--validate-public-config"], stdin=folder, capture_output=True, timeout=30)
        os.close(folder)
        self.assertEqual((ended.returncode, ended.stderr), (2, b"Cannot read public service configuration\n"))

    def test_keeps_its_exit_code_when_nobody_takes_the_message(self):
        for target in "2>&-", "2>/dev/full", "2>&1 | true":
            command = f"set -o pipefail; sleep 0.1 | '{host}' --validate-public-config {target}"
            self.assertEqual(subprocess.run(["bash", "-c", command], timeout=30).returncode, 2, target)


unittest.main(argv=sys.argv[:1])
