"""The poses of the player's hands, and how they hold each tool: grips.py [tool ...]

It closes the fingers of hand_left.glb around the tool's own triangles until they touch, and writes
content/player/poses/TOOL.json and the grab points content/player/hands/grips/TOOL_{left,right}.json.
Needs python3-numpy, no Blender. Axes are the game's: x right, y up, z ahead.

A hand is held as it holds a controller: thumb up, fingers ahead, the palm's hollow in the origin.
"""

import json
import os
import struct
import sys

import numpy as np

CONTENT = os.path.join(os.path.dirname(os.path.abspath(__file__)), "../../content")
FINGERS = ("Thumb", "Index", "Middle", "Ring", "Pinky")
# Of the flesh at each joint and at the tip, metres.
RADII = ((0.0145, 0.0118, 0.0106, 0.0090), (0.0102, 0.0094, 0.0085, 0.0075), (0.0104, 0.0096, 0.0086, 0.0076),
         (0.0100, 0.0092, 0.0083, 0.0074), (0.0090, 0.0082, 0.0075, 0.0067))


# --- turns as (w, x, y, z)

def times(a, b):
    w, x, y, z = a
    W, X, Y, Z = b
    return np.array([w * W - x * X - y * Y - z * Z, w * X + x * W + y * Z - z * Y, w * Y - x * Z + y * W + z * X, w * Z + x * Y - y * X + z * W])


def back(q):
    return q * np.array([1, -1, -1, -1])


def turn(q, p):
    p = np.asarray(p, float)
    t = 2 * np.cross(q[1:], p)
    return p + q[0] * t + np.cross(q[1:], t)


def about(axis, degrees):
    half = np.radians(degrees) / 2
    return np.array([np.cos(half), *(np.asarray(axis, float) / np.linalg.norm(axis) * np.sin(half))])


def euler(x, y, z):
    return times(about((0, 1, 0), y), times(about((1, 0, 0), x), about((0, 0, 1), z)))


def between(a, b):
    """The shortest turn that brings a to b."""
    a, b = (np.asarray(v, float) / np.linalg.norm(v) for v in (a, b))
    q = np.array([1 + a @ b, *np.cross(a, b)])
    return q / np.linalg.norm(q) if q[0] > 1e-6 else about((1, 0, 0) if abs(a[0]) < 0.9 else (0, 1, 0), 180)


# --- models

class Model:
    def __init__(self, name):
        data = open(f"{CONTENT}/models/{name}.glb", "rb").read()
        length = struct.unpack("<I", data[12:16])[0]
        self.json, self.bytes = json.loads(data[20:20 + length]), data[28 + length:]
        self.nodes = {n["name"]: n for n in self.json["nodes"]}

    @staticmethod
    def place(node):
        x, y, z = node.get("translation", (0, 0, 0))
        a, b, c, w = node.get("rotation", (0, 0, 0, 1))
        return np.array([-x, y, z]), np.array([w, a, -b, -c])

    def numbers(self, index):
        accessor = self.json["accessors"][index]
        view = self.json["bufferViews"][accessor["bufferView"]]
        kind = {5126: "<f4", 5125: "<u4", 5123: "<u2", 5121: "u1"}[accessor["componentType"]]
        width = {"SCALAR": 1, "VEC3": 3}[accessor["type"]]
        start = view.get("byteOffset", 0) + accessor.get("byteOffset", 0)
        return np.frombuffer(self.bytes, kind, accessor["count"] * width, start).reshape(-1, width)

    def surface(self, step=0.0012):
        """Points all over it, `step` apart."""
        found = []

        def visit(index, position, rotation):
            node = self.json["nodes"][index]
            p, q = self.place(node)
            position, rotation = position + turn(rotation, p), times(rotation, q)
            if "mesh" in node and not node["name"].endswith("_collider"):
                for part in self.json["meshes"][node["mesh"]]["primitives"]:
                    points = self.numbers(part["attributes"]["POSITION"]) * np.array([-1, 1, 1])
                    corners = points[self.numbers(part["indices"])[:, 0]].reshape(-1, 3, 3)
                    found.append(turn(rotation, spread(corners, step)) + position)
            for child in node.get("children", ()):
                visit(child, position, rotation)

        for root in self.json["scenes"][0]["nodes"]:
            visit(root, np.zeros(3), np.array([1.0, 0, 0, 0]))
        return np.concatenate(found)


def spread(corners, step):
    sides = np.linalg.norm(corners - np.roll(corners, 1, 1), axis=2).max(1)
    result = []
    for many in range(1, 60):
        some = corners[np.clip(np.ceil(sides / step), 1, 59) == many]
        for i in range(many + 1):
            for j in range(many + 1 - i):
                if len(some):
                    result.append(some[:, 0] + (some[:, 1] - some[:, 0]) * (i / many) + (some[:, 2] - some[:, 0]) * (j / many))
    return np.concatenate(result)


# --- the hand

HAND = Model("hand_left")
HOLLOW = np.array([0.0, -0.034, 0.082])  # of the palm, from the wrist
ROLL = euler(0, 0, 90)
WRIST = -turn(ROLL, HOLLOW), times(ROLL, HAND.place(HAND.nodes["Bip001 L Hand"])[1])


def joint(finger, i):
    return f"Bip001 L Finger{finger}" + ("Nub" if i == 3 else str(i or ""))


def bent(finger, bends, aim=(0, 0)):
    """Turns of a finger's joints: bent by so many degrees more than at rest, its root aimed about x and y."""
    turns = []
    for i in range(4):
        rest = HAND.place(HAND.nodes[joint(finger, i)])[1]
        way = times(about((0, 1, 0), aim[1]), about((1, 0, 0), aim[0])) if i == 0 else np.array([1.0, 0, 0, 0])
        turns.append(times(times(rest, way), about((0, 0, 1), -(bends[i] if i < 3 else 0))))
    return turns


def points_of(finger, turns):
    position, rotation = WRIST
    result = []
    for i in range(4):
        p, _ = HAND.place(HAND.nodes[joint(finger, i)])
        position, rotation = position + turn(rotation, p), times(rotation, turns[i])
        result.append(position)
    result[3] = result[3] + (result[2] - result[3]) / np.linalg.norm(result[2] - result[3]) * RADII[finger][3]  # the flesh ends at the nub
    return result


def depth(points, a, b, ra, rb):
    """How deep the nearest point lies in a bone's flesh."""
    way = b - a
    t = np.clip((points - a) @ way / (way @ way), 0, 1)
    return (ra + (rb - ra) * t - np.linalg.norm(points - a - t[:, None] * way, axis=1)).max()


def close(finger, points, start, end, aim):
    """Bends it from start to end, each joint until the bones beyond it touch."""
    start, end = np.array(start, float), np.array(end, float)
    bends, free = start.copy(), [True] * 3
    near = points[np.linalg.norm(points - points_of(finger, bent(finger, start, aim))[0], axis=1) < 0.14]
    for _ in range(400):
        if not len(near) or not any(free):
            break
        joints = points_of(finger, bent(finger, bends, aim))
        for i in range(3):
            if depth(near, joints[i], joints[i + 1], RADII[finger][i], RADII[finger][i + 1]) > -0.0002:
                free[:i + 1] = [False] * (i + 1)
        step = (end - start) / np.abs(end - start).max() * 0.5
        done = np.abs(end - bends) <= np.abs(step) + 1e-9
        bends = np.where(free, np.where(done, end, bends + step), bends)
        free = [f and not d for f, d in zip(free, done)]
    if not len(near):
        bends = end
    return bends


# --- what it takes

OPEN = (((0, 0, 0), (0, 0)), ((-6, -8, -2), (0, 2)), ((-7, -9, -6), (0, 0)), ((-8, -10, -6), (0, -2)), ((-9, -10, -6), (0, -5)))
FIST = (((12, 30, 48), (-38, 2)), ((70, 88, 58), (0, 2)), ((70, 88, 55), (0, 0)), ((68, 86, 54), (0, -1)), ((68, 84, 54), (0, -4)))
POSES = {
    "open": OPEN,
    "relaxed": (((4, 6, 6), (-8, 0)), ((6, 10, 6), (0, 0)), ((10, 14, 8), (0, 0)), ((14, 18, 10), (0, 0)), ((18, 20, 10), (0, 0))),
    "fist": FIST,
    "point": (FIST[0], ((-6, -6, -2), (0, 2)), *FIST[2:]),
    "pinch": (((8, 12, 22), (-26, 4)), ((38, 36, 22), (0, 0)), ((22, 28, 14), (0, 0)), ((20, 26, 14), (0, 0)), ((20, 26, 14), (0, 0))),
}


def write(path, data):
    def text(value, indent=0):
        line = json.dumps(value)
        if len(line) + indent <= 160:
            return line
        pad = " " * (indent + 2)
        if isinstance(value, dict):
            inside = [f"{pad}{json.dumps(k)}: {text(v, indent + 2)}" for k, v in value.items()]
        else:
            inside = [pad + text(v, indent + 2) for v in value]
        ends = "{}" if isinstance(value, dict) else "[]"
        return ends[0] + "\n" + ",\n".join(inside) + "\n" + " " * indent + ends[1]

    os.makedirs(os.path.dirname(path), exist_ok=True)
    with open(path, "w") as file:
        file.write(text(data) + "\n")


def rounded(values, decimals=4):
    return [round(float(v), decimals) + 0.0 for v in values]


def save_pose(name, fingers, path=None):
    """Recorded from the left hand; the right one mirrors it."""
    joints = {"WristJoint": record("Bip001 L Hand", HAND.place(HAND.nodes["Bip001 L Hand"])[1])}
    for number, (bends, aim) in enumerate(fingers):
        joints[f"{FINGERS[number]}Joints"] = [record(joint(number, i), q) for i, q in enumerate(bent(number, bends, aim))]
    write(path or f"{CONTENT}/player/poses/{name}.json", {"type": "Hestan.HandPose", "PoseName": name.replace("_", " ").capitalize(), "Joints": joints})


def record(name, q):
    return {"TransformName": name, "LocalPosition": rounded(HAND.place(HAND.nodes[name])[0]), "LocalRotation": rounded((*q[1:], q[0]), 5)}


if __name__ == "__main__":
    for name, fingers in POSES.items():
        save_pose(name, fingers)
    for resource, name in {"Default": "relaxed", "Open": "open", "Closed": "fist", "Fist": "fist"}.items():
        save_pose(resource, POSES[name], f"{CONTENT}/resources/{resource}.json")
