"""The toy pistol and the items of its shooting range, one file each: blender -b -P toys.py [-- name ...]

Like the water gun, the pistol points along the game's +z and has its origin at the top of the grip, so that hands hold both in the same way.
"""

import math
import os
import sys

sys.path.insert(0, os.path.dirname(os.path.abspath(__file__)))
from shapes import *  # noqa: E402,F403

AHEAD = turn(x=90)  # shapes that are drawn in x and y stand upright, with their thickness along the game's +z


def toy_pistol():
    """`toy_pistol_slide` runs 3 cm back along z; `toy_pistol_trigger` turns about x. Nodes: `toy_pistol_muzzle` (points out of
    the barrel), `toy_pistol_eject` (casings leave along its x), `toy_pistol_well` (pose of the magazine in the grip)."""
    s = Solid("toy_pistol")
    frame, grip_colour = mint_plastic(), blue_plastic()

    def section(y, z, w, h):
        return [(x, y, z + v) for x, v in rounded(w, h, min(w, h) * 0.35, 5)]

    s.loft([section(*p) for p in ((0.036, 0.046, 0.022, 0.010), (0.034, 0.046, 0.028, 0.018), (-0.020, 0.045, 0.028, 0.020),
                                  (-0.105, 0.048, 0.028, 0.015), (-0.108, 0.048, 0.024, 0.010))], frame)
    grip = [[(x, y + lean, z) for x, y in rounded(w, d, min(w, d) * 0.42, 5)]
            for z, lean, w, d in ((0.040, -0.002, 0.028, 0.040), (0.0, 0.006, 0.028, 0.036), (-0.035, 0.015, 0.029, 0.037), (-0.052, 0.020, 0.031, 0.042), (-0.056, 0.021, 0.026, 0.037))]
    s.loft(list(reversed(grip)), grip_colour)
    s.tube(curve([(0, -0.024, 0.036), (0, -0.052, 0.028), (0, -0.050, 0.004), (0, -0.026, -0.004), (0, -0.008, 0.002)], 6), 0.0034, frame, 10)
    s.lathe([(0.0060, 0), (0.0095, 0.0), (0.0100, 0.002), (0.0100, 0.014), (0.0085, 0.016), (0.0055, 0.016), (0.0050, 0.004), (0, 0.004)], red_plastic(), (0, -0.112, 0.068), AHEAD, segments=28)
    s.cylinder(0.0075, 0.140, white_plastic(), (0, 0.026, 0.068), AHEAD, segments=20)
    body = s.done()

    slide = Solid("toy_pistol_slide")
    white, dark = white_plastic(), black_plastic()
    slide.loft([section(*p) for p in ((0.037, 0.0685, 0.024, 0.018), (0.035, 0.0685, 0.030, 0.026), (-0.108, 0.0685, 0.030, 0.026), (-0.111, 0.0685, 0.025, 0.020))], white)
    for i in range(5):
        for side in (-1, 1):
            slide.box((0.0018, 0.0025, 0.020), grip_colour, (side * 0.0150, 0.026 - 0.0055 * i, 0.0685), bevel=0.0008)
    slide.box((0.0016, 0.032, 0.011), dark, (-0.0147, -0.030, 0.0735), bevel=0.0005)
    slide.box((0.005, 0.004, 0.006), red_plastic(), (0, -0.100, 0.0835), bevel=0.001)
    for side in (-1, 1):
        slide.box((0.004, 0.006, 0.006), dark, (side * 0.0055, 0.026, 0.0830), bevel=0.001)
    slide = slide.done(body)
    round_ = Solid("toy_pistol_round")
    round_.cylinder(0.0040, 0.022, material("brass", "#d9a441", 0.3, 1.0), (-0.0118, -0.020, 0.0735), AHEAD, segments=18)
    round_.done(body)
    trigger = Solid("toy_pistol_trigger")
    trigger.box((0.009, 0.007, 0.026), red_plastic(), (0, 0, -0.012), turn(x=-10), bevel=0.003, segments=3)
    trigger.done(body, (0, -0.022, 0.034))
    flash = Solid("toy_pistol_flash")
    star = [((0.045 if i % 2 == 0 else 0.016) * math.cos(math.pi * i / 8), (0.045 if i % 2 == 0 else 0.016) * math.sin(math.pi * i / 8)) for i in range(16)]
    flash.slab(star, 0.0006, material("muzzle_flash", "#ffd35c", 1.0, glow=3.0, both_sides=True), rotation=AHEAD, bevel=0)
    flash.done(body, (0, -0.134, 0.068))
    node("toy_pistol_muzzle", body, (0, -0.136, 0.068))
    node("toy_pistol_eject", body, (-0.018, -0.030, 0.076), turn(y=30))  # a little upwards, past the eyes
    node("toy_pistol_well", body, (0, 0.0098, -0.0140), turn(x=15))
    collider(body, (0.028, 0.140, 0.022), (0, -0.036, 0.046))
    collider(body, (0.030, 0.040, 0.085), (0, 0.010, -0.014), turn(x=-13), number="_grip")
    collider(slide, (0.030, 0.146, 0.026), (0, -0.037, 0.0685))


def toy_magazine():
    """Upright, with the origin at its centre. It is inserted into the grip from below."""
    s = Solid("toy_magazine")
    yellow = yellow_plastic()
    s.box((0.0170, 0.0250, 0.0760), yellow, bevel=0.003, segments=3)
    s.box((0.0250, 0.0350, 0.0090), yellow, (0, 0, -0.0405), bevel=0.003, segments=3)
    for i in range(5):
        s.box((0.0176, 0.0100, 0.0030), black_plastic(), (0, 0, 0.018 - 0.010 * i), bevel=0.0005)
    s.cylinder(0.0045, 0.020, material("brass", "#d9a441", 0.3, 1.0), (0, 0.010, 0.0385), AHEAD, segments=18)
    body = s.done()
    collider(body, (0.0250, 0.0350, 0.0860), (0, 0, -0.002))


def toy_casing():
    s = Solid("toy_casing")
    brass = material("brass", "#d9a441", 0.3, 1.0)
    s.lathe([(0, 0), (0.0048, 0.0), (0.0048, 0.0014), (0.0040, 0.0020), (0.0040, 0.0180), (0.0034, 0.0180), (0.0034, 0.0030), (0, 0.0030)], brass, (0, 0.009, 0), AHEAD, segments=20)
    collider(s.done(), (0.0080, 0.0180, 0.0080))


def toy_dart():
    """Flies along the game's +z."""
    s = Solid("toy_dart")
    s.cylinder(0.0055, 0.045, material("foam", "#3f7fe0", 0.95), (0, 0.0225, 0), AHEAD, segments=18)
    s.ball(0.0062, red_plastic(), (0, -0.024, 0), (1, 1.1, 1), segments=16)
    collider(s.done(), (0.0100, 0.0520, 0.0100), (0, -0.003, 0))


def toy_mark():
    """The mark that a hit leaves on an object: flat, facing the game's z."""
    s = Solid("toy_mark")
    s.lathe([(0.0056, 0.0), (0.0052, 0.0004), (0, 0.0004)], material("mark_dark", "#2a2524", 1.0), rotation=AHEAD, segments=20)
    s.lathe([(0.0100, 0.0), (0.0095, 0.0003), (0.0056, 0.0002)], material("mark_rim", "#8d7f74", 1.0), rotation=AHEAD, segments=20)
    s.done()


def tin():
    s = Solid("tin")
    label = material("tin_label", "#e2483d", 0.45)
    s.lathe([(0, 0.002), (0.0340, 0.002), (0.0350, 0.0), (0.0372, 0.0), (0.0376, 0.002), (0.0362, 0.005)], steel(), segments=40)
    s.lathe([(0.0362, 0.005), (0.0362, 0.013)], steel(), segments=40)
    s.lathe([(0.0362, 0.013), (0.0366, 0.0132), (0.0366, 0.0968), (0.0362, 0.097)], label, segments=40)
    s.lathe([(0.0362, 0.097), (0.0362, 0.105), (0.0376, 0.108), (0.0372, 0.110), (0.0350, 0.110), (0.0340, 0.108), (0, 0.108)], steel(), segments=40)
    for z in (0.030, 0.078):
        s.lathe([(0.0366, z), (0.0368, z + 0.0002), (0.0368, z + 0.0048), (0.0366, z + 0.005)], paper(), segments=40)
    collider(s.done(), (0.0660, 0.0660, 0.1100), (0, 0, 0.055))


def target_board():
    """Hangs on a wall and faces the game's z. The origin is at the centre of its back."""
    s = Solid("target_board")
    s.box((0.66, 0.022, 0.66), material("cork", "#b98a5a", 0.95), (0, -0.011, 0), bevel=0.006, segments=3)
    colours = ("#fdfdfb", "#2f6fb5", "#fdfdfb", "#e2483d", "#f7c33c")
    for i, colour in enumerate(colours):
        s.cylinder(0.30 - 0.06 * i, 0.0012, material(f"ring_{colour[1:]}", colour, 0.8), (0, -0.0218 - 0.0010 * i, 0), AHEAD, bevel=0.0004, segments=64)
    collider(s.done(), (0.66, 0.0275, 0.66), (0, -0.01375, 0))


def ammo_box():
    """A box of magazines, with the origin at its bottom centre."""
    s = Solid("ammo_box")
    wood = material("box_wood", "#c99a63", 0.8)
    s.box((0.19, 0.13, 0.010), wood, (0, 0, 0.005), bevel=0.002)
    for size, at in (((0.19, 0.010, 0.070), (0, 0.060, 0.035)), ((0.19, 0.010, 0.070), (0, -0.060, 0.035)),
                     ((0.010, 0.13, 0.070), (0.090, 0, 0.035)), ((0.010, 0.13, 0.070), (-0.090, 0, 0.035))):
        s.box(size, wood, at, bevel=0.002)
    for i in range(5):
        for row in (-0.026, 0.026):
            s.box((0.0170, 0.0250, 0.0760), yellow_plastic(), (-0.060 + 0.030 * i, row, 0.050), bevel=0.003)
            s.cylinder(0.0045, 0.020, material("brass", "#d9a441", 0.3, 1.0), (-0.060 + 0.030 * i, row + 0.010, 0.0885), AHEAD, segments=14)
    collider(s.done(), (0.19, 0.13, 0.090), (0, 0, 0.045))


if __name__ == "__main__":
    for make in (toy_pistol, toy_magazine, toy_casing, toy_dart, toy_mark, tin, target_board, ammo_box):
        if wanted(make.__name__):
            empty_scene()
            make()
            export(make.__name__)
