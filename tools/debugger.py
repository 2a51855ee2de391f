#!/usr/bin/env python3
"""Debugs the scripts of a game that runs in debug mode: tools/debugger.py [DATA FOLDER [PORT]]. "help" lists the commands."""
import contextlib
import os
import pathlib
import socket
import struct
import sys
import threading

data = pathlib.Path(sys.argv[1] if len(sys.argv) > 1 else "~/.local/share/varnholt").expanduser()
port = int(sys.argv[2]) if len(sys.argv) > 2 else 10240
try:
    password = (data / "debugger.txt").read_text().strip()
    game = socket.create_connection(("127.0.0.1", port))
except OSError as failure:
    sys.exit(f"No game in debug mode listens here ({failure}). content/scripts/README.md says how to begin one.")


def send(line):
    command = line.encode()
    game.sendall(struct.pack("<i", len(command)) + command)


def listen():
    with contextlib.suppress(OSError), game.makefile("rb") as stream:
        while header := stream.read(4):
            text = stream.read(struct.unpack("<i", header)[0]).decode(errors="replace")
            if text != "ret ok":
                print(text.removeprefix("print "), flush=True)
    print("The game has closed the connection.", flush=True)  # the game has ended, or it uses another data folder
    os._exit(0)  # at once, because the main thread may wait for input


listener = threading.Thread(target=listen, daemon=True)
listener.start()
send(password)
for line in sys.stdin:
    if line.strip():
        send(line.strip())
send("quit")
listener.join(2)
