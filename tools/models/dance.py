#!/usr/bin/env python3
"""Generates animation clips from the patient's standing pose: a dance of one minute to sounds/dance, the reactions of the
audience, and a patient who waits. The argument is the output folder: tools/models/dance.py content

Rotations are in degrees about the figure's own axes: x to its left, y up, z forward.
"""
import json
import math
import struct
import sys
from pathlib import Path

MODEL = Path(__file__).parent.parent.parent / "content/models/patient.glb"
BEAT = 0.5
BONES = {"pelvis": "Bip001 Pelvis", "spine": "Bip001 Spine", "chest": "Bip001 Spine1", "head": "Bip001 Head",
         "l_arm": "Bip001 L UpperArm", "l_fore": "Bip001 L Forearm", "r_arm": "Bip001 R UpperArm", "r_fore": "Bip001 R Forearm",
         "l_thigh": "Bip001 L Thigh", "l_calf": "Bip001 L Calf", "l_foot": "Bip001 L Foot",
         "r_thigh": "Bip001 R Thigh", "r_calf": "Bip001 R Calf", "r_foot": "Bip001 R Foot"}


def times(a, b):  # quaternions x y z w
    ax, ay, az, aw = a
    bx, by, bz, bw = b
    return (aw * bx + ax * bw + ay * bz - az * by, aw * by - ax * bz + ay * bw + az * bx,
            aw * bz + ax * by - ay * bx + az * bw, aw * bw - ax * bx - ay * by - az * bz)


def inverse(q):
    return (-q[0], -q[1], -q[2], q[3])


def rotation_about(axis, degrees):
    half = math.radians(degrees) / 2
    return tuple(math.sin(half) * a for a in axis) + (math.cos(half),)


def turned(x=0, y=0, z=0):
    return times(rotation_about((0, 1, 0), y), times(rotation_about((0, 0, 1), z), rotation_about((1, 0, 0), x)))


class Figure:
    """The model's tree of nodes, in the first pose of its clip `idle`."""

    def __init__(self, path):
        data = path.read_bytes()
        length = struct.unpack("<I", data[12:16])[0]
        self.file, blob = json.loads(data[20:20 + length]), data[28 + length:]
        nodes = self.file["nodes"]
        self.names = [n["name"] for n in nodes]
        self.parents = {child: i for i, n in enumerate(nodes) for child in n.get("children", [])}
        self.rotations = [tuple(n.get("rotation", (0, 0, 0, 1))) for n in nodes]
        self.places = [tuple(n.get("translation", (0, 0, 0))) for n in nodes]
        idle = next(a for a in self.file["animations"] if a["name"] == "idle")
        for channel in idle["channels"]:
            accessor = self.file["accessors"][idle["samplers"][channel["sampler"]]["output"]]
            view = self.file["bufferViews"][accessor["bufferView"]]
            start = view.get("byteOffset", 0) + accessor.get("byteOffset", 0)
            target = channel["target"]
            if target["path"] == "rotation":
                self.rotations[target["node"]] = struct.unpack_from("<4f", blob, start)
            if target["path"] == "translation":
                self.places[target["node"]] = struct.unpack_from("<3f", blob, start)
        self.order = sorted(range(len(nodes)), key=lambda i: len(self.chain(i)))

    def chain(self, i):
        return (self.chain(self.parents[i]) if i in self.parents else []) + [i]

    def path(self, name):
        return "/".join(self.names[i] for i in self.chain(self.names.index(name))[1:])

    def pose(self, turns):
        """Returns the local rotations of the bones in `turns`. Each bone rotates about the figure's axes, in addition to its parents."""
        world, local = {}, {}
        for i in self.order:
            above = world.get(self.parents.get(i), (0, 0, 0, 1))
            world[i] = times(above, self.rotations[i])
            if self.names[i] in turns:
                world[i] = times(turns[self.names[i]], world[i])
                local[self.names[i]] = times(inverse(above), world[i])
        return local


def standing(lean=0, knees=0):
    """Both feet stay where they are while the hips go `lean` degrees to the left and the knees bend."""
    pose = {}
    for side in "lr":
        pose[side + "_thigh"] = turned(x=-knees, z=-lean)
        pose[side + "_calf"] = turned(x=2 * knees)
        pose[side + "_foot"] = turned(x=-knees, z=lean)
    hips = (0.9 * math.sin(math.radians(lean)), -0.81 * (1 - math.cos(math.radians(knees))), 0)
    return pose, hips


def dance(t):
    beat = t / BEAT
    force = 0.35 if t < 16 else 0.35 + 0.65 * (t - 16) / 16 if t < 32 else 1 if t < 48 else max(0.25, 1 - (t - 48) / 4)
    swing, step = math.sin(math.pi * beat / 2), abs(math.sin(math.pi * beat / 2))
    bow = max(0, min(1, (t - 57.5) / 0.75)) * max(0, min(1, (60 - t) / 0.75))
    pose, hips = standing(lean=7 * force * swing * (1 - bow), knees=(8 + 16 * force * step) * (1 - bow))
    pose["spine"] = turned(z=6 * force * swing, x=25 * bow)
    pose["chest"] = turned(y=14 * force * swing, z=5 * force * swing, x=25 * bow)
    pose["head"] = turned(z=-8 * force * swing, x=15 * bow + 5 * step * force)
    up = max(0, min(1, (t - 30.5) / 1.5)) * max(0, min(1, (48.5 - t) / 1))  # at the peak both arms go up
    for side, sign in (("l", 1), ("r", -1)):
        lift = (0.5 + 0.5 * sign * swing) * 80 * force * (1 - up) + (130 + 25 * swing * sign) * up
        pose[side + "_arm"] = turned(z=sign * (12 + lift * 0.9) * (1 - bow), x=-25 * force * (1 - up))
        pose[side + "_fore"] = turned(x=-(30 + 55 * force * step) * (1 - up), z=sign * 25 * up * step)
    return pose, hips


def clap(t):
    pose, hips = standing(knees=6 + 4 * math.sin(2 * math.pi * t))
    near = abs(math.sin(math.pi * t / BEAT))
    for side, sign in (("l", 1), ("r", -1)):
        pose[side + "_arm"] = turned(x=-45, z=sign * 14 * near)
        pose[side + "_fore"] = turned(x=-50, y=-sign * (38 - 22 * near))
    return pose, hips


def cheer(t):
    leap = abs(math.sin(math.pi * t / BEAT))
    pose, hips = standing(knees=22 * (1 - leap))
    for side, sign in (("l", 1), ("r", -1)):
        pose[side + "_arm"] = turned(z=sign * (135 + 15 * leap))
        pose[side + "_fore"] = turned(z=sign * 12 * leap)
    return pose, (hips[0], hips[1] + 0.12 * leap, 0)


def sway(t):
    swing = math.sin(math.pi * t)
    pose, hips = standing(lean=5 * swing, knees=5)
    pose["chest"] = turned(z=5 * swing)
    pose["l_arm"] = pose["r_arm"] = turned(x=-8)
    return pose, hips


def shift(t):
    """Shifts the weight to the other leg for a while, stretches the back and returns."""
    def pulse(start, end):  # returns a weight that rises from 0 to 1 and falls back, each within a second
        s = min(1, max(0, t - start), max(0, end - t))
        return s * s * (3 - 2 * s)

    lean, stretch = 4.5 * pulse(0, 8), pulse(3, 6)
    breath = math.sin(0.6 * math.pi * t)
    pose, hips = standing(lean=lean, knees=2.5 * pulse(0, 8))
    pose["spine"] = turned(z=0.5 * lean, x=-3 * stretch)
    pose["chest"] = turned(z=0.4 * lean, x=-5 * stretch - 1.4 * breath, y=4 * pulse(1, 7))
    for side, sign in (("l", 1), ("r", -1)):
        pose[side + "_arm"] = turned(x=9 * stretch, z=sign * (2 * stretch + breath))
        pose[side + "_fore"] = turned(x=-6 * stretch)
    return pose, hips


def clip(figure, move, length, every, loops):
    count = round(length / every) + 1
    moments = [round(i * every, 3) for i in range(count)]
    keys, places = {}, []
    for t in moments:
        pose, hips = move(0 if loops and t == length else t)
        for name, q in figure.pose({BONES[bone]: turn for bone, turn in pose.items()}).items():
            keys.setdefault(name, []).extend(round(v, 4) + 0 for v in (q[0], -q[1], -q[2], q[3]))  # the game mirrors x
        at = figure.places[figure.names.index("Bip001 Pelvis")]
        places.extend(round(v, 4) + 0 for v in (-(at[0] + hips[0]), at[1] + hips[1], at[2] + hips[2]))
    channels = [{"path": figure.path("Bip001 Pelvis"), "kind": "Position", "times": moments, "values": places}]
    channels += [{"path": figure.path(name), "kind": "Rotation", "times": moments, "values": q} for name, q in keys.items()]
    return {"length": length, "loops": loops, "channels": channels, "events": EVENTS.get(move.__name__, [])}


EVENTS = {"dance": [{"time": 37, "call": "ShowActionEvent"}]}  # shows the score on the screen


def main(folder):
    figure = Figure(MODEL)
    for name, move, length, every, loops in (("stage/dance", dance, 60, 0.125, False), ("stage/clap", clap, 1, 0.0625, True),
                                             ("stage/cheer", cheer, 1, 0.0625, True), ("stage/sway", sway, 2, 0.125, True),
                                             ("patient/shift", shift, 8, 0.125, False)):
        lines = json.dumps(clip(figure, move, length, every, loops)).replace('{"path"', '\n{"path"')
        (folder / f"{name}.json").write_text(lines + "\n")


if __name__ == "__main__":
    main(Path(sys.argv[1]))
