"""Generates the poses of the player's hands, with and without tools: grips.py [tool ...]

The script closes the fingers of hand_left.glb around the tool's mesh until they touch it, and writes
content/player/poses/TOOL.json and the grab points content/player/hands/grips/TOOL_{left,right}.json.
Name the tools that have changed. The grips of some others, such as the pen, are older than this version of the script, which
would let the hand hold them differently. Needs python3-numpy, no Blender. Axes are the game's: x right, y up, z forward.

The hand is in the pose in which it holds a controller: thumb up, fingers forward, the hollow of the palm at the origin.
"""

import json
import os
import struct
import sys

import numpy as np

CONTENT = os.path.join(os.path.dirname(os.path.abspath(__file__)), "../../content")
FINGERS = ("Thumb", "Index", "Middle", "Ring", "Pinky")
# Radii of the fingers at each joint and at the tip, in metres.
RADII = ((0.0145, 0.0118, 0.0106, 0.0090), (0.0102, 0.0094, 0.0085, 0.0075), (0.0104, 0.0096, 0.0086, 0.0076),
         (0.0100, 0.0092, 0.0083, 0.0074), (0.0090, 0.0082, 0.0075, 0.0067))


# --- rotations as quaternions (w, x, y, z)

def times(a, b):
    w, x, y, z = a
    W, X, Y, Z = b
    return np.array([w * W - x * X - y * Y - z * Z, w * X + x * W + y * Z - z * Y, w * Y - x * Z + y * W + z * X, w * Z + x * Y - y * X + z * W])


def inverse(q):
    return q * np.array([1, -1, -1, -1])


def rotated(q, p):
    p = np.asarray(p, float)
    t = 2 * np.cross(q[1:], p)
    return p + q[0] * t + np.cross(q[1:], t)


def rotation_about(axis, degrees):
    half = np.radians(degrees) / 2
    return np.array([np.cos(half), *(np.asarray(axis, float) / np.linalg.norm(axis) * np.sin(half))])


def euler(x, y, z):
    return times(rotation_about((0, 1, 0), y), times(rotation_about((1, 0, 0), x), rotation_about((0, 0, 1), z)))


def between(a, b):
    """Returns the shortest rotation from direction a to direction b."""
    a, b = (np.asarray(v, float) / np.linalg.norm(v) for v in (a, b))
    q = np.array([1 + a @ b, *np.cross(a, b)])
    return q / np.linalg.norm(q) if q[0] > 1e-6 else rotation_about((1, 0, 0) if abs(a[0]) < 0.9 else (0, 1, 0), 180)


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

    def surface(self, step=0.002, top=None):
        """Returns points on the model's surface, about `step` apart; with `top` only on that node and below it, in its own space."""
        found = []

        def visit(index, position, rotation):
            node = self.json["nodes"][index]
            if node["name"] != top:
                p, q = self.place(node)
                position, rotation = position + rotated(rotation, p), times(rotation, q)
            if "mesh" in node and not node["name"].endswith("_collider"):
                for part in self.json["meshes"][node["mesh"]]["primitives"]:
                    points = self.numbers(part["attributes"]["POSITION"]) * np.array([-1, 1, 1])
                    corners = points[self.numbers(part["indices"])[:, 0]].reshape(-1, 3, 3)
                    found.append(rotated(rotation, spread(corners, step)) + position)
            for child in node.get("children", ()):
                visit(child, position, rotation)

        for root in [self.json["nodes"].index(self.nodes[top])] if top else self.json["scenes"][0]["nodes"]:
            visit(root, np.zeros(3), np.array([1.0, 0, 0, 0]))
        found = np.concatenate(found)
        return found[np.unique(np.round(found / step), axis=0, return_index=True)[1]]  # one point in each cell of this size


def spread(corners, step):
    """Returns the corners of triangles, and random points on them in proportion to their area."""
    chance = np.random.default_rng(1)
    area = np.linalg.norm(np.cross(corners[:, 1] - corners[:, 0], corners[:, 2] - corners[:, 0]), axis=1) / 2
    some = corners[chance.choice(len(corners), int(area.sum() / step ** 2) + 1, p=area / area.sum())]
    a, b = np.sort(chance.random((2, len(some), 1)), axis=0)
    return np.concatenate([corners.reshape(-1, 3), some[:, 0] * a + some[:, 1] * (b - a) + some[:, 2] * (1 - b)])


# --- the hand

HAND = Model("hand_left")
HOLLOW = np.array([0.0, -0.034, 0.082])  # hollow of the palm, relative to the wrist
ROLL = euler(0, 0, 90)
WRIST = -rotated(ROLL, HOLLOW), times(ROLL, HAND.place(HAND.nodes["Bip001 L Hand"])[1])


def joint(finger, i):
    return f"Bip001 L Finger{finger}" + ("Nub" if i == 3 else str(i or ""))


def bent(finger, bends, aim=(0, 0)):
    """Returns the rotations of a finger's joints: bent by `bends` degrees from the rest pose, with its root rotated by `aim`
    about x and y."""
    turns = []
    for i in range(4):
        rest = HAND.place(HAND.nodes[joint(finger, i)])[1]
        way = times(rotation_about((0, 1, 0), aim[1]), rotation_about((1, 0, 0), aim[0])) if i == 0 else np.array([1.0, 0, 0, 0])
        turns.append(times(times(rest, way), rotation_about((0, 0, 1), -(bends[i] if i < 3 else 0))))
    return turns


def points_of(finger, turns):
    position, rotation = WRIST
    result = []
    for i in range(4):
        p, _ = HAND.place(HAND.nodes[joint(finger, i)])
        position, rotation = position + rotated(rotation, p), times(rotation, turns[i])
        result.append(position)
    result[3] = result[3] + (result[2] - result[3]) / np.linalg.norm(result[2] - result[3]) * RADII[finger][3]  # the fingertip ends at the nub bone
    return result


def depth(points, a, b, ra, rb):
    """Returns how deep the deepest point is inside a segment of a finger; negative if all are outside."""
    way = b - a
    t = np.clip((points - a) @ way / (way @ way), 0, 1)
    return (ra + (rb - ra) * t - np.linalg.norm(points - a - t[:, None] * way, axis=1)).max()


def close(finger, points, start, end, aim):
    """Bends a finger from `start` towards `end`. Each joint stops when a segment beyond it touches the points."""
    start, end = np.array(start, float), np.array(end, float)
    bends, free = start.copy(), [True] * 3
    near = points[np.linalg.norm(points - points_of(finger, bent(finger, start, aim))[0], axis=1) < 0.14]
    for _ in range(400):
        if not len(near) or not any(free) or (start == end).all():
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


def flesh(finger, turns):
    """Returns points on the surface of a finger, so that other fingers can avoid it."""
    joints, result = points_of(finger, turns), []
    for i in range(3):
        way = joints[i + 1] - joints[i]
        side = np.cross(way, (0.3, 0.8, 0.5))
        side /= np.linalg.norm(side)
        other = np.cross(way / np.linalg.norm(way), side)
        for t in np.linspace(0, 1, 12):
            radius = RADII[finger][i] * (1 - t) + RADII[finger][i + 1] * t
            for a in np.linspace(0, 2 * np.pi, 14, False):
                result.append(joints[i] + way * t + (side * np.cos(a) + other * np.sin(a)) * radius)
    return np.array(result)


# Limits of each finger in degrees: the bends of its joints, and the rotation of its root about x and y.
LIMITS = (((-15, 30), (-10, 60), (-20, 80), (-75, 25), (-35, 35)),) + (((-15, 85), (0, 105), (0, 75), (-4, 4), (-9, 9)),) * 4


def reach(finger, target, points, easy=((8, 15, 20), (-25, 0))):
    """Returns the pose of a finger whose pad is on the target, and which avoids the points."""
    chance = np.random.default_rng(1)
    low, high = np.array(LIMITS[finger], float).T
    easy = np.array([*easy[0], *easy[1]], float)
    near = points[np.linalg.norm(points - target, axis=1) < 0.12]

    def cost(v):
        turns = bent(finger, v[:3], v[3:])
        joints = points_of(finger, turns)
        rotation = WRIST[1]
        for q in turns[:3]:
            rotation = times(rotation, q)
        pad = joints[3] * 0.7 + joints[2] * 0.3
        way = target - pad
        off = np.linalg.norm(way)
        radius = RADII[finger][3] * 0.7 + RADII[finger][2] * 0.3
        faces = way @ rotated(rotation, (0, 1, 0)) / off
        into = max(depth(near, joints[i], joints[i + 1], RADII[finger][i], RADII[finger][i + 1]) for i in range(3)) if len(near) else 0
        return ((off - radius) * 1000) ** 2 + 12 * (1 - faces) + (max(into, 0) * 3000) ** 2 + 0.0012 * ((v - easy) ** 2).sum()

    best, least = easy, cost(easy)
    for width in (30, 15, 7, 3, 1.2, 0.5):
        for _ in range(500):
            v = np.clip(best + chance.normal(0, width, 5) * (chance.random(5) < 0.6), low, high)
            c = cost(v)
            if c < least:
                best, least = v, c
    return tuple(best[:3]), tuple(best[3:])


# --- shapes without a tool

NOTHING = np.zeros((0, 3))
OPEN = (((0, 0, 0), (0, 0)), ((-6, -8, -2), (0, 2)), ((-7, -9, -6), (0, 0)), ((-8, -10, -6), (0, -2)), ((-9, -10, -6), (0, -5)))
CURLED = ((70, 88, 58), (0, 2)), ((70, 88, 55), (0, 0)), ((68, 86, 54), (0, -1)), ((68, 84, 54), (0, -4))


def thumb_over(fingers, number, along=0.45):
    """Returns the pose of a thumb that lies across the middle segment of a bent finger."""
    others = np.concatenate([flesh(i + 1, bent(i + 1, *f)) for i, f in enumerate(fingers)])
    joints = points_of(number, bent(number, *fingers[number - 1]))
    middle = joints[1] + (joints[2] - joints[1]) * along
    outward = np.cross(joints[2] - joints[1], (0, 1, 0))
    outward *= np.sign(outward[2]) / np.linalg.norm(outward)
    return reach(0, middle + outward * RADII[number][1], others, ((10, 35, 45), (-50, 0)))


def free_poses():
    yield "open", OPEN
    yield "relaxed", (((4, 6, 6), (-8, 0)), ((6, 10, 6), (0, 0)), ((10, 14, 8), (0, 0)), ((14, 18, 10), (0, 0)), ((18, 20, 10), (0, 0)))
    yield "fist", (thumb_over(CURLED, 1), *CURLED)
    yield "point", (thumb_over(CURLED[:0] + (((-6, -6, -2), (0, 2)),) + CURLED[1:], 2), ((-6, -6, -2), (0, 2)), *CURLED[1:])
    spot = np.array([0.035, 0.028, 0.045])  # where the fingertips meet
    yield "pinch", (reach(0, spot, NOTHING), reach(1, spot, NOTHING, ((35, 45, 20), (0, 0))), ((30, 30, 14), (0, 0)), ((24, 28, 14), (0, 0)), ((22, 26, 14), (0, 0)))


# --- tools

# The palm as tubes, from the wrist to the root of each finger, and the ball of the thumb, in the hand's local space.
PALM = [(rotated(ROLL, np.array(a) - HOLLOW), rotated(ROLL, np.array(b) - HOLLOW), r, R) for a, b, r, R in (
    ((0.0165, 0, 0.012), (0.0275, 0.001, 0.081), 0.0145, 0.0112), ((0.0045, 0, 0.012), (0.004, 0.003, 0.085), 0.0145, 0.0112),
    ((-0.008, 0, 0.012), (-0.019, 0.0005, 0.080), 0.0145, 0.0112), ((-0.019, 0, 0.012), (-0.0395, -0.004, 0.0705), 0.0145, 0.0100),
    ((0.0245, -0.010, 0.022), (0.0275, -0.012, 0.052), 0.0140, 0.0140))]


STRETCHED = [(*points_of(f, bent(f, *OPEN[f]))[i:i + 2], *RADII[f][i:i + 2]) for f in (1, 2, 3, 4) for i in (0, 1)]


def to_palm(points, way):
    """Returns the offset along `way` that moves a tool into the palm."""
    for step in np.arange(0, 0.08, 0.0005):
        if max(depth(points + way * step, *bone) for bone in PALM + STRETCHED) > 0:
            return way * step
    raise SystemExit("the tool doesn't reach the palm")


TIPS = np.array([0.036, 0.020, 0.046])  # where thumb and index finger meet
AHEAD = TIPS - np.array([-0.022, 0.052, 0.0])  # direction from the web between thumb and index finger to their tips
AHEAD /= np.linalg.norm(AHEAD)


def between_tips(place, ahead, pressed, off=0.0):
    """Returns the pose of a tool that thumb and index finger hold at `place`. Its axis `ahead` points out of the hand, and the
    fingers press along its axis `pressed`."""
    rotation = between(ahead, AHEAD)
    side = rotated(rotation, pressed)
    wanted = np.array([0, 0, 1.0]) - AHEAD * AHEAD[2]
    angle = np.degrees(np.arctan2(np.cross(side, wanted) @ AHEAD, side @ wanted))
    rotation = times(rotation_about(AHEAD, angle), rotation)
    return TIPS + AHEAD * off - rotated(rotation, place), rotation


UPRIGHT = np.array([1.0, 0, 0, 0])
INWARD = np.array([-1.0, 0, 0])
WRAP = ((-8, -10, -5), (75, 100, 70))  # first and last bends of a finger that closes around a tool
ASLANT = rotation_about((1, 0, 0), 12)  # the angle of the knuckles

# For each tool: its position and rotation in the hand, the direction in which it is pushed into the palm, and the fingers. A
# finger closes around the tool, or puts its pad on the tool's point that is nearest to the given one.


def grips():
    round_it = (WRAP,) * 4
    yield "thermometer", (0, 0.038, 0.030), UPRIGHT, INWARD, ((0.02, 0.04, 0.0), *round_it)
    yield "water_gun", (0, 0.021, 0.018), UPRIGHT, INWARD, ((0.02, 0.03, 0.0), (-0.015, 0.034, 0.047), WRAP, WRAP, WRAP)
    yield "spray_can", (0, 0.0, 0.0), UPRIGHT, INWARD, ((0.03, 0.03, 0.0), (0, 0.058, 0.024), WRAP, WRAP, WRAP)
    yield "flamethrower", (0, 0.0, 0.0), UPRIGHT, INWARD, ((0.03, 0.02, 0.0), (0, 0.043, 0.032), WRAP, WRAP, WRAP)
    yield "magnifier", (0, -0.015, 0.0), UPRIGHT, INWARD, ((0.02, 0.02, 0.0), *round_it)
    yield "otoscope", (0, 0.045, 0.012), ASLANT, INWARD, ((0.02, 0.04, 0.0), *round_it)
    yield "reflex_hammer", (0, 0.045, 0.010), ASLANT, INWARD, ((0.02, 0.03, 0.005), *round_it)
    for name, at in (("handle", 0.010), ("rail", 0.014), ("rung", 0.017)):
        yield name, (0, 0.0, at), ASLANT, INWARD, ((0.02, 0.03, 0.005), *round_it)
    yield "bow", (0, 0.045, 0.022), ASLANT, INWARD, ((0.03, 0.03, 0.005), *round_it)
    yield "torch", (0, 0.025, 0.020), rotation_about((1, 0, 0), 55), INWARD, ((0.03, 0.03, 0.005), *round_it)  # shines ahead
    yield "grapple_gun", (0, 0.038, 0.024), UPRIGHT, INWARD, ((0.03, 0.02, 0.0), *round_it)
    yield "syringe", (0, 0.004, 0.016), rotation_about((1, 0, 0), -28), INWARD, ((-0.01, 0.10, -0.03), *round_it)
    yield "bottle", (0.01, -0.045, 0.022), UPRIGHT, INWARD, ((0.03, 0.03, 0.0), *round_it)
    yield "bandage_roll", (0.01, 0, 0.020), UPRIGHT, INWARD, ((0.03, 0.03, 0.0), *round_it)
    yield "rubber_ball", (0.02, 0.005, 0.022), UPRIGHT, INWARD, ((0.04, 0.04, 0.0), *round_it)
    yield "plush_toy", (0.05, -0.145, 0.020), UPRIGHT, INWARD, ((0.05, 0.04, -0.01), *round_it)
    yield "robot", (0.09, 0.05, 0.025), rotation_about((0, 1, 0), 180), INWARD, ((0.05, 0.04, 0.0), *round_it)  # looks at the player
    yield "cream", (0, -0.018, 0.014), ASLANT, INWARD, ((0.02, 0.03, 0.005), *round_it)
    curled = ((60, 75, 45),) * 2
    yield "tray", (0.150, 0.038, 0.030), UPRIGHT, None, ((0.0, 0.09, 0.012), *(curled,) * 4)  # the rim lies on the index finger
    pads = (0.03, 0.028, 0.020), (0.030, 0.030, 0.075)
    pen = *pads, (0.040, 0.000, 0.065), WRAP, WRAP
    for name, at in (("pen", -0.038), ("swab", -0.03), ("tweezers", -0.055)):
        yield name, *between_tips((0, at, 0), (0, -1, 0), (1, 0, 0)), None, pen
    yield "marker", *between_tips((0, -0.030, 0), (0, -1, 0), (-0.36, 0, 0.93)), None, pen  # rolled like the pen's committed grip
    yield "oximeter", *between_tips((0, 0, 0.020), (0, 0, -1), (0, 1, 0), -0.012), None, (*pads, (0.03, 0.0, 0.075), curled, curled)
    yield "pupil_green", *between_tips((0, 0, 0), (0, 0, 1), (0, 1, 0), 0.004), None, (*pads, (0.03, 0.0, 0.075), curled, curled)
    yield "strawberry", *between_tips((0, 0.010, 0), (0, -1, 0), (1, 0, 0), 0.004), None, (*pads, (0.03, 0.0, 0.075), curled, curled)
    yield "sweet", (0.030, 0.022, 0.038), UPRIGHT, None, (*pads, (0.03, 0.0, 0.075), curled, curled)
    yield "toy_magazine", (0.025, 0.050, 0.036), UPRIGHT, None, (*pads, (0.030, 0.008, 0.075), curled, curled)  # the upper end stays free
    yield "plaster", *between_tips((0.044, 0, 0), (-1, 0, 0), (0, 1, 0), -0.006), None, (*pads, (0.03, 0.0, 0.075), curled, curled)
    yield "ice_lolly", *between_tips((0, -0.080, 0), (0, 1, 0), (1, 0, 0), 0.004), None, (*pads, (0.03, 0.0, 0.075), curled, curled)
    # The palm is above the dial, so that a coming hand doesn't turn it. The bar on the dial runs along the fingers or across them.
    for name, angle in (("dial_along", 0), ("dial_across", 90)):
        yield name, (0.0615, 0.0, 0.02), times(rotation_about((0, 0, 1), 90), rotation_about((0, 1, 0), angle)), None, ((0.02, 0.05, 0.0), *round_it)
    yield "oxygen_cylinder", (0.01, 0.058, 0.088), rotation_about((0, 1, 0), 180), INWARD, ((0.03, 0.03, 0.0), *round_it)  # the mask points forward
    yield "eye_mask", *between_tips((0.068, 0, -0.028), (-1, 0, 0), (0, 0, 1), -0.012), None, (*pads, (0.03, 0.0, 0.075), curled, curled)
    yield "stethoscope_head", *between_tips((0, 0.016, 0), (0, -1, 0), (1, 0, 0), 0.002), None, (*pads, (0.03, 0.0, 0.075), curled, curled)
    yield "stethoscope_headset", *between_tips((0, 0.010, 0), (0, 1, 0), (0, 0, 1), 0), None, (*pads, (0.03, 0.0, 0.075), curled, curled)
    yield "stethoscope", *between_tips((0.04, 0.011, 0.072), (0, -1, 0), (-1, 0, 0), -0.014), None, (*pads, (0.03, 0.0, 0.075), curled, curled)


# Changes the shape of a tool for its second pose, which the hand takes while the trigger is pressed.
def pressed_syringe(points):
    plunger = (points[:, 1] > 0.0425) | ((np.abs(points[:, 0]) < 0.006) & (points[:, 1] > 0.006) & (np.abs(points[:, 2]) < 0.006))
    return points - plunger[:, None] * np.array([0, 0.040, 0])


SECOND = {"syringe": ("syringe_pressed", pressed_syringe), "tweezers": ("tweezers_closed", lambda points: points * np.array([0.55, 1, 1]))}


MODEL = {"sweet": ("rubber_ball", 0.5)}  # items with another item's model, and its scale
WORKSHOP = {  # parts of workshop.glb, and their rotations in the items
    "bow": ("bow", UPRIGHT), "torch": ("torch", rotation_about((1, 0, 0), -90)), "grapple_gun": ("grapple_gun", UPRIGHT),
    "marker": ("marker", UPRIGHT), "dial_along": ("dial", UPRIGHT), "dial_across": ("dial", UPRIGHT),
}
RODS = {"handle": 0.010, "rail": 0.014, "rung": 0.017}  # shapes without a model: rods along the y axis, and their radii
MIDDLE = {"stethoscope": 0.04}  # x at which the other hand's grip is mirrored


def fitted(shape, fingers):
    result = [None] * 5
    obstacles = shape
    for finger in (1, 2, 3, 4, 0):  # the thumb comes last
        wish = fingers[finger]
        if isinstance(wish[0], tuple):
            result[finger] = (tuple(close(finger, shape, *wish, OPEN[finger][1])), OPEN[finger][1])
        else:
            target = shape[np.linalg.norm(shape - wish, axis=1).argmin()]
            result[finger] = reach(finger, target, obstacles, ((8, 15, 20), (-25, 0)) if finger == 0 else ((35, 40, 20), OPEN[finger][1]))
        obstacles = np.concatenate([obstacles, flesh(finger, bent(finger, *result[finger]))])
    return result


def grip(name, at, rotation, push, fingers):
    model, scale = MODEL.get(name, (name, 1))
    if name in RODS:
        around, along = np.meshgrid(np.linspace(0, 2 * np.pi, 40, False), np.arange(-0.08, 0.08, 0.002))
        points = np.stack([RODS[name] * np.cos(around), along, RODS[name] * np.sin(around)], -1).reshape(-1, 3)
    elif name in WORKSHOP:
        part, turned = WORKSHOP[name]
        points = rotated(turned, Model("workshop").surface(top=part))
    else:
        points = Model(model).surface() * scale
    shape = rotated(rotation, points) + at
    shape = shape[np.linalg.norm(shape, axis=1) < 0.15]
    if push is not None:
        way = to_palm(shape, push)
        shape, at = shape + way, at + way
    result = fitted(shape, fingers)
    save_pose(name, result)
    if name in SECOND:
        second, change = SECOND[name]
        save_pose(second, fitted(rotated(rotation, change(rotated(inverse(rotation), shape - at))) + at, fingers))
    joints = [points_of(f, bent(f, *result[f])) for f in range(5)]
    deepest = [max(depth(shape, j[i], j[i + 1], RADII[f][i], RADII[f][i + 1]) for i in range(3)) * 1000 for f, j in enumerate(joints)]
    print(f"{name}: the tool is", ", ".join(f"{d:.1f}" for d in deepest), "mm inside thumb to little finger")
    point_at, point_turn = -rotated(inverse(rotation), at) / scale, inverse(rotation)
    middle = np.array([MIDDLE.get(name, 0), 0, 0])
    for side in ("left", "right"):
        x, (w, *v) = (1, point_turn) if side == "left" else (-1, point_turn * np.array([1, 1, -1, -1]))
        write(f"{CONTENT}/player/hands/grips/{name}_{side}.json", {
            "name": f"{side.capitalize()}Grip", "position": rounded((point_at - middle) * np.array([x, 1, 1]) + middle), "rotation": rounded((*v, w), 5),
            "components": [{"type": "Hestan.GrabPoint", "SelectedHandPose": {"asset": f"player/poses/{name}"}, f"{'Right' if x > 0 else 'Left'}HandIsValid": False}]})


def monitor_grips():
    """The blood-pressure monitor isn't symmetric, so the poses of both hands are computed: at the dial, and at the bulb, which
    hangs on one side. The player's hand comes from the side of the patient's hand."""
    whole = Model("blood_pressure_monitor").surface()
    facing = rotation_about((0, 1, 0), 180)
    points = []
    for side, mirror in (("left", 1), ("right", -1)):
        shape = rotated(facing, whole * np.array([mirror, 1, 1]))
        bulb = rotated(facing, np.array([-0.115 * mirror, 0.0, 0.005]))
        held = (np.linalg.norm((shape - bulb)[:, [0, 2]], axis=1) < 0.03) & (np.abs(shape[:, 1]) < 0.045)
        at = np.array([0.01, 0, 0.022]) - bulb
        at = at + to_palm(shape[held] + at, INWARD)
        save_pose(f"bp_bulb_{side}", fitted(shape[held] + at, ((0.03, 0.03, 0.0), *(WRAP,) * 4)))
        for arm in "lr":
            points.append((f"{side[0]}h_{arm}a_cuff_grab_point", side, at, facing, f"bp_bulb_{side}"))
        at, rotation = between_tips((0, 0.060, 0), (0, -1, 0), (1, 0, 0), 0.012)
        shape = rotated(rotation, whole * np.array([mirror, 1, 1])) + at
        save_pose(f"bp_dial_{side}", fitted(shape[np.linalg.norm(shape, axis=1) < 0.15], ((0.03, 0.03, 0.01), (0.03, 0.03, 0.09), (0.0, 0.0, 0.09), ((50, 60, 40),) * 2, ((50, 60, 40),) * 2)))
        points.append((f"{side[0]}_monitor_grab_point", side, at, rotation, f"bp_dial_{side}"))
    for name, side, at, rotation, pose in points:
        place, way = -rotated(inverse(rotation), at), inverse(rotation)
        x, (w, *v) = (1, way) if side == "left" else (-1, way * np.array([1, 1, -1, -1]))
        write(f"{CONTENT}/player/hands/grips/{name}.json", {
            "name": name, "position": rounded(place * np.array([x, 1, 1])), "rotation": rounded((*v, w), 5),
            "components": [{"type": "Hestan.GrabPoint", "SelectedHandPose": {"asset": f"player/poses/{pose}"}, f"{'Right' if x > 0 else 'Left'}HandIsValid": False}]})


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
    """Saves a pose of the left hand. The right hand mirrors it."""
    joints = {"WristJoint": record("Bip001 L Hand", HAND.place(HAND.nodes["Bip001 L Hand"])[1])}
    for number, (bends, aim) in enumerate(fingers):
        joints[f"{FINGERS[number]}Joints"] = [record(joint(number, i), q) for i, q in enumerate(bent(number, bends, aim))]
    write(path or f"{CONTENT}/player/poses/{name}.json", {"type": "Hestan.HandPose", "PoseName": name.replace("_", " ").capitalize(), "Joints": joints})


def record(name, q):
    return {"TransformName": name, "LocalPosition": rounded(HAND.place(HAND.nodes[name])[0]), "LocalRotation": rounded((*q[1:], q[0]), 5)}


if __name__ == "__main__":
    wanted = sys.argv[1:]
    if not wanted:
        free = dict(free_poses())
        for name, fingers in free.items():
            save_pose(name, fingers)
        for resource, name in {"Default": "relaxed", "Open": "open", "Closed": "fist", "Fist": "fist"}.items():
            save_pose(resource, free[name], f"{CONTENT}/resources/{resource}.json")
    for name, *how in grips():
        if not wanted or name in wanted:
            grip(name, *how)
    if not wanted or "blood_pressure_monitor" in wanted:
        monitor_grips()
