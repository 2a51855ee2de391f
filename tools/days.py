#!/usr/bin/env python3
"""Plays all visits repeatedly in one game for hours, in another order each round. After each round, prints the game's memory, threads,
open files and similar counts, none of which may grow. Run it before a release:

    tools/days.py [--build build/release] [--hours 12] [--rate 72] [--drawn] [--brief 4] [--phone] [VISIT…]

Each round ends in the same small room. "as expected" counts the expectations of the visits that were met. A few may fail after
`touch_setup`, whose touch controls remain. If you name visits, they are played in this order.
"""
import argparse
import json
import os
import pathlib
import random
import shutil
import subprocess
import tempfile
import time

SOURCE = pathlib.Path(__file__).resolve().parent.parent
START = 11.5  # duration of the game's start, seconds
ENTRY = 0.5  # seconds in which the devices reach their positions when a room is entered
REST = 15  # seconds in the last room before counting
LAST = "scenes/letter"

# A script that runs in the game and checks the expectations of the visits.
SCRIPT = """
local days = { visit = {}, frames = {} }
for i = 1, 1000 do days.frames[i] = 0 end -- number of frames by their duration in tenths of a millisecond

local function the(path, class)
    local thing = Visit.Find(path) or error("there is no " .. path, 0)
    return class and (thing:GetComponentInChildren(class) or error(path .. " has no " .. tostring(class), 0)) or thing
end
local function held(path) return the(path, Hestan.Grabbable).BeingHeld end
local visits = {}
%s

local desktop, height, pause = require("gameplay.screen.desktop"), require("gameplay.height"), require("gameplay.pause")
local settings = require("gameplay.settings")
local usual = {}
for _, field in ipairs({ "sound", "music", "silence", "comfort", "picture", "teleport" }) do usual[field] = settings[field] end
local SAVED = { -- settings with the player's progress
    "clinic.turn", "people.turn", "achieved.1", "achieved.2", "bought.props/rubber_ball", "wardrobe.Hair", "wardrobe.colours",
    "wardrobe.skin"
}
-- Resets what a visit may leave behind: an open pause menu, changed settings, earned coins.
function days:tidy()
    pause:dispose()
    local player = engine.FindComponent(Hestan.HestanPlayerController)
    self.tall = self.tall or player.ElevateCameraHeight
    player.ElevateCameraHeight = self.tall -- crouching with mouse and keyboard lowers it
    DataManager.GetMainPlayerInfoAsync(function(player)
        player.Coin, player.Reputation = 0, 0
        DataManager.SaveMainPlayerInfoAsync(player)
    end)
    for _, name in ipairs(SAVED) do engine.Settings.Remove(name) end
    for field, value in pairs(usual) do
        if settings[field] ~= value then
            settings[field] = value
            settings:changed(field, value)
        end
    end
end
function days:play(name, scene)
    self.visit, self.began, self.next = visits[name], engine.Time.realTime, 1
    self.former, self.name = self.name, name
    if engine.PlayerScreen.isWorn then -- calibrates the player's height, as the game's start does
        engine.FindComponent(Hestan.HestanPlayerController):OnSetCameraRigPosRecenter()
        height.away = 0
    end
    app:prepare(scene)
    app.timers:after(0, function()
        engine.FindComponent(Hestan.VREmulator).mouseRotationY = 0 -- the view may still be tilted from the previous room
        app:enter(scene)
        if desktop.is_active then desktop:finish() end -- shows the first card of keys again
        -- Visits expect a new game, in whose first 30 seconds no blow can knock a patient out.
        for _, body in ipairs(engine.FindComponents(PatientRagdoll)) do body.hit_time = self.began - 9.5 end
    end)
    -- Corrects the position of a player who leant over something at the end of the previous visit.
    if engine.PlayerScreen.isWorn then app.timers:after(0.1, function() app:place_player() end) end
end
-- Called at the end of each frame, when the patient's bones have the ragdoll's pose. Earlier, they have the animated one.
function days:watch()
    local now = os.clock()
    if self.last then
        local frame = math.min(math.max(math.ceil((now - self.last) * 10000), 1), #self.frames)
        self.frames[frame] = self.frames[frame] + 1
    end
    self.last = now
    local wanted = self.visit[self.next]
    if not wanted then return true end
    local done, holds = pcall(wanted.holds)
    if done and holds then
        self.met = self.met + 1
    elseif engine.Time.realTime - self.began < wanted.by then
        return true
    else
        self.missed[#self.missed + 1] = self.name .. " after " .. tostring(self.former) .. ": " .. wanted.that .. (done and "" or " (" .. tostring(holds) .. ")")
    end
    self.next = self.next + 1
    return true
end
function days:frame(fraction) -- returns the duration in ms that this fraction of the frames doesn't exceed
    local all, sum = 0, 0
    for _, count in ipairs(self.frames) do all = all + count end
    for i, count in ipairs(self.frames) do
        sum = sum + count
        if sum >= all * fraction then return i / 10 end
    end
end
function days:count(round)
    collectgarbage()
    collectgarbage()
    local found = {}
    local function add(name, count) found[#found + 1] = '"' .. name .. '": ' .. count end
    add("round", round)
    add("as expected", self.met)
    add("median ms", self:frame(0.5))
    add("99 %% ms", self:frame(0.99))
    add("Lua KB", collectgarbage("count"))
    for name, count in pairs(Visit.Counts()) do add(name, count) end
    for _, missed in ipairs(self.missed) do print("DAYS missed " .. missed) end
    print("DAYS {" .. table.concat(found, ", ") .. "}")
    self:begin()
end
function days:begin()
    self.met, self.missed = 0, {}
    for i = 1, #self.frames do self.frames[i] = 0 end
end
days:begin()
return days
"""


def skipped_seconds(visit):
    """Seconds to skip at the beginning of the visit: the game's start, until its notice is closed or disappears by itself."""
    return 9.5 if any("primaryButton" in mark.get("rightController", {}) for mark in visit["marks"] if mark["at"] < 9) else 11.1


def script(visits):
    """Returns the script with the expectations of the visits as functions."""
    told = []
    for name, visit in visits.items():
        wants = [e for e in visit["expect"] if "by" in e]
        lines = [f"{{ by = {e['by'] - skipped_seconds(visit) + 0.2:.4g}, that = {json.dumps(e['that'])}, holds = function() return {e['lua']} end }}," for e in wants]
        told.append(f"visits.{name} = {{\n" + "\n".join(lines) + "\n}")
    return SCRIPT % "\n".join(told)


def pack(build, folder, visits):
    content = folder / "source"
    shutil.copytree(SOURCE / "content", content)
    (content / "scripts/gameplay/days.lua").write_text(script(visits))
    subprocess.run([build / "varnholt-pack", content, folder / "content"], check=True, stdout=subprocess.DEVNULL)


def combined(visits, hours, shuffles):
    """Returns one long visit that repeats all given visits for `hours`, and its number of rounds."""
    marks, actions, now, rounds = [], [], START, 0
    first = next(iter(visits.values()))
    whole = {"scene": first["scene"], "about": "days", "marks": marks, "do": actions}
    if "phone" in first:
        whole["phone"] = first["phone"]

    def does(at, lua):
        actions.append({"at": at, "lua": lua})

    marks += [mark for mark in first["marks"] if mark["at"] < START - 1]
    does(now, "require('gameplay.days'):begin()")
    while now < hours * 3600:
        order = list(visits)
        if shuffles:
            random.Random(rounds).shuffle(order)
        for name in order:
            visit = visits[name]
            marks.append({"at": now, "headset": None, "leftController": None, "rightController": None, "gamepad": None, "keys": [], "touches": {}})
            does(now, "require('gameplay.days'):tidy()")
            for buttons in (["Right"], []):  # after the headset was taken off, a click continues the game with mouse and keyboard
                marks.append({"at": now, "mouse": {"buttons": buttons}})
                now += 0.1
            does(now + ENTRY, f"require('gameplay.days'):play('{name}', '{visit['scene']}')")
            start = skipped_seconds(visit)

            def moved(each):
                return each | {"at": now + ENTRY * min(each["at"] / start, 1) + max(each["at"] - start, 0)}

            marks += map(moved, visit["marks"])
            actions += map(moved, visit.get("do", []))
            now += ENTRY + visit["seconds"] - start + 0.3
        does(now, f"app:enter('{LAST}')")
        now += REST
        does(now - 1, "Visit.Counts()")  # takes a moment, in which other threads free what the rooms have used
        rounds += 1
        does(now, f"require('gameplay.days'):count({rounds})")
        now += 0.1
    whole["seconds"] = now + 0.1
    whole["expect"] = [{"from": START, "to": now, "that": "the visits go on", "lua": "require('gameplay.days'):watch()"}]
    return whole, rounds


def process_counts(process):
    """Returns the memory, threads and open files of the process."""
    status = dict(line.split(":", 1) for line in open(f"/proc/{process}/status"))
    if "VmRSS" not in status:  # the process has just ended
        return {}
    return {"resident MB": int(status["VmRSS"].split()[0]) / 1024, "threads": int(status["Threads"]), "handles": len(os.listdir(f"/proc/{process}/fd"))}


def watch(game, data):
    """Prints the counts of each round as it ends."""
    log, rows = None, []
    while True:
        over = game.poll() is not None
        if not log:
            log = next((open(path) for path in data.glob("log_*.txt")), None)
        for line in log or []:
            if line.startswith("DAYS missed"):
                print("   ", line[5:].strip())
            elif line.startswith("DAYS {"):
                row = json.loads(line[5:]) | {"log KB": os.fstat(log.fileno()).st_size / 1024} | ({} if over else process_counts(game.pid))
                if not rows:
                    print("\t".join(row))
                rows.append(row)
                print("\t".join(f"{row.get(name, 0):.6g}" for name in rows[0]), flush=True)
        if over:
            return rows
        time.sleep(0.2)


def main():
    options = argparse.ArgumentParser(description=__doc__, formatter_class=argparse.RawDescriptionHelpFormatter)
    options.add_argument("visits", nargs="*")
    options.add_argument("--build", type=pathlib.Path, default=SOURCE / "build/release")
    options.add_argument("--hours", type=float, default=12, help="of game time")
    options.add_argument("--rate", type=int, default=72)
    options.add_argument("--drawn", action="store_true", help="draw in a small window; needs a display")
    options.add_argument("--brief", type=float, default=1000, help="maximum seconds of each visit, because drawing is slow")
    options.add_argument("--phone", action="store_true", help="play the visits for phones instead of the others")
    options = options.parse_args()
    visits = {path.stem: json.loads(path.read_text()) for path in sorted((SOURCE / "visits").glob("*.json"))}
    names = options.visits or [name for name, visit in visits.items() if ("phone" in visit) == options.phone]
    visits = {name: visits[name] for name in names}
    for name, visit in visits.items():
        if name == "ads":
            continue  # not shortened, because the game is paused until its ad is closed
        visit["seconds"] = min(visit["seconds"], skipped_seconds(visit) + options.brief)
        for kind, moment in ("marks", "at"), ("do", "at"), ("expect", "by"):
            visit[kind] = [each for each in visit.get(kind, []) if each.get(moment, 0) <= visit["seconds"]]
    folder = pathlib.Path(tempfile.mkdtemp(prefix="days-"))
    pack(options.build, folder, visits)
    whole, rounds = combined(visits, options.hours, shuffles=not options.visits)
    (folder / "days.json").write_text(json.dumps(whole))
    print(f"{len(visits)} visits, {rounds} rounds, {whole['seconds'] / 3600:.1f} hours: {folder}", flush=True)
    command = [options.build / "varnholt", "--fast", "--rate", str(options.rate), "--content", folder / "content", "--data", folder / "data",
               "--visit", folder / "days.json", "--seconds", str(whole["seconds"])]
    command += ["--size", "320x180"] if options.drawn else ["--no-window"]
    with open(folder / "said.txt", "w") as said:
        game = subprocess.Popen(command, stdout=said, stderr=said)
        rows = watch(game, folder / "data")
    if game.returncode or len(rows) < rounds:
        raise SystemExit(f"exit code {game.returncode}: see {folder}")
    shutil.rmtree(folder)


main()
