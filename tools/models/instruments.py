"""Instruments that patients or players wear, one file each: blender -b -P instruments.py [-- name ...]

Axes as in props.py. Worn items are oriented as on a figure that faces the game's +z.
"""

import os
import sys

import numpy as np

sys.path.insert(0, os.path.dirname(os.path.abspath(__file__)))
from flesh import Bone, bind_to_bones, skeleton  # noqa: E402
from props import *  # noqa: E402,F403


def upright(at):
    """A bone with the figure's own axes."""
    m = np.eye(4)
    m[:3, 0], m[:3, 1], m[:3, 2], m[:3, 3] = (1, 0, 0), (0, 0, 1), (0, -1, 0), at
    return m


def oxygen_cylinder():
    """A mask for mouth and nose with a small cylinder in front of it. The origin is between the lips, and +z points away from the
    face."""
    s = Solid("oxygen_cylinder")
    soft = material("mask", "#9fe0d2", 0.25, alpha=0.55, both_sides=True)

    def rim(y, width, height, lift, point):
        outline = []
        for i in range(40):
            a = 2 * math.pi * i / 40
            up = math.sin(a)
            narrow = 1 - point * max(up, 0)  # narrower over the nose
            outline.append((width * math.cos(a) * narrow, -y - 0.010 * max(up, 0) ** 2, lift + height * up))
        return outline

    s.loft([rim(*p) for p in ((0.004, 0.0330, 0.0440, 0.012, 0.35), (0.002, 0.0370, 0.0480, 0.012, 0.35), (0.006, 0.0375, 0.0480, 0.012, 0.35),
                              (0.022, 0.0310, 0.0390, 0.009, 0.28), (0.036, 0.0215, 0.0240, 0.003, 0.10), (0.044, 0.0150, 0.0150, 0.000, 0.0))], soft, caps=(False, True))
    s.cylinder(0.0125, 0.018, white_plastic(), (0, -0.042, 0), turn(x=90), segments=28)
    s.box((0.020, 0.018, 0.014), white_plastic(), (0, -0.064, -0.004), bevel=0.003)
    steel_green = material("oxygen_green", "#2f9e77", 0.3)
    s.lathe(swell([(0, -0.118), (0.016, -0.117), (0.0235, -0.108), (0.024, -0.096), (0.024, -0.036), (0.0215, -0.022), (0.012, -0.013), (0.009, -0.008), (0.009, 0.002), (0, 0.002)], 3),
            steel_green, (0, -0.066, 0), segments=36)
    s.lathe([(0.0243, -0.080), (0.0243, -0.050)], paper(), (0, -0.066, 0), segments=36)
    s.box((0.003, 0.0008, 0.016), red_plastic(), (0, -0.0903, -0.065), bevel=0)
    s.box((0.016, 0.0008, 0.003), red_plastic(), (0, -0.0903, -0.065), bevel=0)
    s.cylinder(0.011, 0.006, steel(), (0, -0.066, 0.002), segments=24)
    body = s.done()
    collider(body, (0.070, 0.036, 0.090), (0, -0.020, 0.012))
    collider(body, (0.046, 0.046, 0.118), (0, -0.066, -0.058), number="_bottle")


def eye_mask():
    """A sleep mask. The origin is between the eyes, just in front of them, and +z points away from the face."""
    s = Solid("eye_mask")
    cloth = material("eye_mask_cloth", "#3b4a8f", 0.9)
    strap = material("eye_mask_strap", "#242c52", 0.9)

    def outline(grow, closed=False):
        """The mask's edge from the front. A closed outline is flattened to its centre line, so that the mask has no hole there."""
        points = []
        for i in range(64):
            a = 2 * math.pi * i / 64
            x, z = math.cos(a), math.sin(a)
            width, height = 0.086 + grow, 0.034 + grow
            dent = 0.022 * math.exp(-((x * width) / 0.012) ** 2) if z < 0 else 0  # room for the nose
            points.append((width * x, height * z * (1 - 0.18 * x * x) + dent))
        return [(x, (z + points[-i][1]) / 2) for i, (x, z) in enumerate(points)] if closed else points

    def bent(points, out):
        # Curved around the face: the ends are farther back.
        return [(x, -out + 6.2 * x * x, z) for x, z in points]

    rim = [bent(outline(g), o) for g, o in ((-0.006, -0.001), (-0.001, -0.001), (0.0, 0.002), (-0.0015, 0.0045), (-0.006, 0.006))]
    s.loft([bent(outline(-0.006, True), -0.001), *rim, bent(outline(-0.006, True), 0.0065)], cloth, caps=(False, False))
    for side in (-1, 1):
        lashes = ((side * 0.038 + x, z) for x, z in ((-0.016, -0.004), (0, -0.010), (0.016, -0.004)))
        s.tube(curve(bent(lashes, 0.0072), 6), 0.0013, paper(), 8)
    body = s.done()
    # The strap around a head, and the loose strap of a mask that nobody wears. The game shows one of them.
    worn = Solid("eye_mask_worn")
    slack = Solid("eye_mask_slack")
    for side in (-1, 1):
        worn.tube(curve([(side * 0.080, 0.036, 0), (side * 0.093, 0.070, 0.002), (side * 0.088, 0.115, 0.003), (side * 0.060, 0.158, 0.004), (0, 0.176, 0.004)], 8), 0.0028, strap, 8)
        slack.tube(curve([(side * 0.080, 0.036, 0), (side * 0.072, 0.040, 0.018), (side * 0.040, 0.022, 0.030), (0, 0.016, 0.026)], 8), 0.0028, strap, 8)
    worn.done(body)
    slack.done(body)
    collider(body, (0.090, 0.020, 0.060), (0, 0.004, 0))
    for side, number in ((-1, "_left"), (1, "_right")):
        collider(body, (0.052, 0.012, 0.052), (side * 0.063, 0.0246, 0), turn(z=side * 38), number=number)


def stethoscope_headset():
    """The ear pieces with their fork. The tube begins at the origin, along the game's -y."""
    tube = material("stethoscope_tube", "#1f5f8b", 0.45)
    s = Solid("stethoscope_headset")
    s.ball(0.0075, tube, (0, 0, 0), (1, 0.8, 1.5))
    for side in (-1, 1):
        s.tube(curve([(side * 0.003, 0, 0.002), (side * 0.016, 0, 0.030), (side * 0.050, 0.001, 0.070), (side * 0.070, 0.003, 0.125), (side * 0.058, 0.006, 0.180), (side * 0.040, 0.008, 0.197)], 8), 0.0028, steel(), 12)
        s.tube(curve([(side * 0.003, 0, 0), (side * 0.016, 0, 0.028), (side * 0.034, 0, 0.053)], 8), 0.0043, tube, 12)
        s.ball(0.0064, rubber(), (side * 0.036, 0.0085, 0.2005), (1.15, 1, 1))
    body = s.done()
    collider(body, (0.145, 0.012, 0.150), (0, 0.003, 0.125))
    collider(body, (0.040, 0.012, 0.050), (0, 0, 0.025), number="_fork")


def stethoscope_head():
    """The chest piece, which faces the game's -y. The tube ends at `stethoscope_head_tube`."""
    chest = Solid("stethoscope_head")
    chest.lathe([(0, 0), (0.0190, 0.0), (0.0205, 0.0008)], material("membrane", "#e9ecea", 0.35), segments=40)
    chest.lathe([(0.0205, 0.0006), (0.0222, 0.001), (0.0225, 0.0025), (0.0215, 0.0042)], rubber(), segments=40)
    chest.lathe([(0.0215, 0.0040), (0.0200, 0.0060), (0.0110, 0.0085), (0.0075, 0.0110), (0.0075, 0.0150), (0.0120, 0.0190), (0.0135, 0.0215), (0.0125, 0.0222), (0.0105, 0.0205), (0, 0.0185)], steel(), segments=40)
    chest.tube([(0, 0, 0.0125), (0, 0.016, 0.0125), (0, 0.030, 0.0125)], 0.0030, steel(), 12)
    body = chest.done()
    node("stethoscope_head_tube", body, (0, 0.030, 0.0125))
    collider(body, (0.044, 0.044, 0.022), (0, 0, 0.011))


SEGMENTS, LENGTH = 10, 0.09


def stethoscope_tube():
    """Ten segments of 9 cm with a bone at the centre of each. They begin at the ear pieces (the origin) and extend along the game's -z."""
    bones = [Bone(f"segment_{i}", None, (0, (i + 0.5) * LENGTH, 0), (0, (i + 0.6) * LENGTH, 0), (0, 0, 1)) for i in range(SEGMENTS)]
    armature = skeleton("stethoscope_rope", bones, {b.name: upright(b.head) for b in bones})
    s = Solid("stethoscope_rope_skin")
    steps = SEGMENTS * 6
    s.tube([(0, SEGMENTS * LENGTH * i / steps, 0) for i in range(steps + 1)], 0.0046, material("stethoscope_tube", "#1f5f8b", 0.45), 10)
    skin = s.done()
    along = np.array([v.co.y for v in skin.data.vertices]) / LENGTH - 0.5
    weights = np.maximum(0, 1 - np.abs(along[:, None] - np.arange(SEGMENTS)[None, :]))
    weights[along <= 0, 0] = 1
    weights[along >= SEGMENTS - 1, -1] = 1
    bind_to_bones(skin, armature, weights, [b.name for b in bones])


if __name__ == "__main__":
    for make in (oxygen_cylinder, eye_mask, stethoscope_headset, stethoscope_head, stethoscope_tube):
        if wanted(make.__name__):
            empty_scene()
            make()
            export(make.__name__)
