#!/usr/bin/env python3
"""Interrupts visits at random frames: quits the game, restarts its scripts, enters other rooms, or quits during an update of the
content. Each time, the program has to end without errors and leave no files behind. Run it before a release, after a build with the
preset "sanitizers":

    tools/endings.py [--build build/sanitizers] [--times 3] [--seed 1] [--jobs 2] [--window] [VISIT…]
"""
import argparse
import concurrent.futures
import http.server
import json
import os
import pathlib
import random
import re
import shutil
import subprocess
import tempfile
import threading
import time

SOURCE = pathlib.Path(__file__).resolve().parent.parent
FRAME = 1 / 72
START = 11.5  # duration of the game's start, seconds
COMPLAINTS = re.compile(r"Sanitizer|runtime error|\berror: (?!The recording names)|\bexception: ")
TIMEOUT = 900  # seconds of real time
WINDOW = ["--size", "320x180", "--rate", "15"]  # small, because drawing is slow
WINDOW_ENVIRONMENT = {"SDL_AUDIODRIVER": "dummy", "ASAN_OPTIONS": "detect_leaks=0"}  # display drivers don't free all their memory

# Scripts can cause these events at any time, so they happen either after the frame or during the update of the app.
EVENTS = {"restart": "Varnholt.LuaManager.Instance:Restart()", "room": "app:enter('{}')"}
AFTER_FRAME, IN_UPDATE = "{}", "app.timers:after(0, function() {} end)"


class Server(http.server.ThreadingHTTPServer):
    """Serves newer content than the players have, over a slow connection."""
    daemon_threads = True

    def __init__(self):
        super().__init__(("127.0.0.1", 0), Answer)
        self.host = f"127.0.0.1:{self.server_port}"
        threading.Thread(target=self.serve_forever, daemon=True).start()

    def handle_error(self, *_):
        pass  # a player has quit during a download


class Answer(http.server.BaseHTTPRequestHandler):
    def log_message(self, *_):
        pass

    def do_GET(self):
        file = self.server.folder / pathlib.Path(self.path).name
        if not file.is_file():
            return self.send_error(404)
        data = file.read_bytes()
        begin = re.match(r"bytes=(\d+)-", self.headers.get("Range", ""))
        begin = int(begin[1]) if begin else 0
        self.send_response(206 if begin else 200)
        if begin:
            self.send_header("Content-Range", f"bytes {begin}-{len(data) - 1}/{len(data)}")
        self.send_header("Content-Length", str(len(data) - begin))
        self.end_headers()
        for at in range(begin, len(data), 1 << 18):
            self.wfile.write(data[at:at + (1 << 18)])
            time.sleep(0.05)


def pack(build, folder, server):
    """Packs the content of the players, and a newer version with other scripts and sounds for the server."""
    content = folder / "content"
    shutil.copytree(SOURCE / "content", content)
    settings = json.loads((content / "deployment.json").read_text())
    settings |= {"contentHost": server.host, "plainHttpHost": server.host}
    (content / "deployment.json").write_text(json.dumps(settings))
    command = [build / "varnholt-pack", content, "", "--remote", f"http://{server.host}/harrowvinely/pc/1", "--version", "1"]
    for name in ("old", "new"):
        command[2] = folder / name
        subprocess.run(command, check=True, stdout=subprocess.DEVNULL)
        (content / "scripts/newer.lua").write_text("return 1")
        (content / "sounds/newer.json").write_text("{}")
    server.folder = folder / "new/ab"


def frame(chance, begin, end):
    return round(chance.uniform(begin, end) / FRAME) * FRAME


def ending(visit, kind, chance):
    """Adds random events to the visit. Returns the time at which to quit, and the events as texts."""
    end = visit["seconds"]
    visit |= {"pictures": [], "do": [], "expect": []}
    if kind in ("quit", "update"):
        return frame(chance, 0, end), []
    events, at = [], frame(chance, START, end)
    rooms = sorted(f"scenes/{path.stem}" for path in (SOURCE / "content/scripts/rooms").glob("*.lua"))
    for _ in range(3):  # the input of the visit continues in the new room
        does = EVENTS[kind].format(chance.choice(rooms))
        events.append(f"{at:.3f} {does}")
        visit["do"].append({"at": at - FRAME / 2, "lua": chance.choice([AFTER_FRAME, IN_UPDATE]).format(does)})
        at = frame(chance, at + 2 * FRAME, at + 3)
    visit["seconds"] = at + 1
    return at, events


def play(build, folder, name, kind, seed, in_window):
    """Plays a visit to its interruption. Returns a description and the faults."""
    chance = random.Random(f"{name} {kind} {seed}")
    visit = json.loads((SOURCE / f"visits/{name}.json").read_text())
    end, events = ending(visit, kind, chance)
    own = folder / f"{name}-{kind}-{seed}"
    temporary = own / "tmp"
    temporary.mkdir(parents=True)
    (own / "visit.json").write_text(json.dumps(visit))
    command = [build / "varnholt", *(WINDOW if in_window else ["--no-window"]), "--fast", "--content", folder / "old", "--data", own / "data"]
    runs = [["--visit", own / "visit.json", "--seconds", f"{end:.4f}"]]
    if kind == "update":
        runs.append(["--seconds", "12"])  # starts with the part of the update that has arrived
    environment = os.environ | {"TMPDIR": str(temporary)} | (WINDOW_ENVIRONMENT if in_window else {})
    wrong = []
    with open(own / "said.txt", "w+") as said:
        for run in runs:
            try:
                code = subprocess.run(command + run, stdout=said, stderr=said, timeout=TIMEOUT, env=environment).returncode
                if code:
                    wrong.append(f"exit code {code}")
            except subprocess.TimeoutExpired:
                wrong.append("hangs")
        said.seek(0)
        wrong += [line.strip() for line in said if COMPLAINTS.search(line)][:3]
    left = [path for path in own.rglob("*") if path.parent == temporary or ".new" in path.name]
    wrong += [f"leaves {path.relative_to(own)}" for path in left]
    if not wrong:
        shutil.rmtree(own)
    return f"{name}, {kind} {seed}: " + "; ".join([f"quit at {end:.3f}", *events]), wrong


def main():
    options = argparse.ArgumentParser(description=__doc__, formatter_class=argparse.RawDescriptionHelpFormatter)
    options.add_argument("visits", nargs="*", default=sorted(path.stem for path in (SOURCE / "visits").glob("*.json")))
    options.add_argument("--build", type=pathlib.Path, default=SOURCE / "build/sanitizers")
    options.add_argument("--times", type=int, default=3, help="number of endings of each kind per visit; but only one during an update")
    options.add_argument("--seed", type=int, default=1)
    options.add_argument("--jobs", type=int, default=2)
    options.add_argument("--window", action="store_true", help="draw in a window; needs a display")
    options = options.parse_args()
    folder = pathlib.Path(tempfile.mkdtemp(prefix="endings-"))
    pack(options.build.resolve(), folder, Server())
    runs = [(name, kind, seed) for seed in range(options.seed, options.seed + options.times)
            for kind in ("quit", "restart", "room", "update") if kind != "update" or seed == options.seed for name in options.visits]
    faults = 0
    with concurrent.futures.ThreadPoolExecutor(options.jobs) as pool:
        for description, wrong in pool.map(lambda run: play(options.build.resolve(), folder, *run, options.window), runs):
            faults += bool(wrong)
            print("\n    ".join([("WRONG " if wrong else "well  ") + description, *wrong]), flush=True)
    print(f"{len(runs)} endings, {faults} of them wrong" + (f": see {folder}" if faults else ""))
    if not faults:
        shutil.rmtree(folder)
    raise SystemExit(bool(faults))


main()
