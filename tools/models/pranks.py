"""Items for the playroom, one file each: blender -b -P pranks.py [-- name ...]"""

import math
import os
import sys

sys.path.insert(0, os.path.dirname(os.path.abspath(__file__)))
from shapes import *  # noqa: E402,F403

AHEAD = turn(x=90)  # shapes that are drawn in x and y stand upright, with their thickness along the game's +z
DOWN = turn(x=90)


def letters(solid, text, height, colour, at):
    """Flat capital letters that face the game's +z, with their centre at `at`."""
    import bpy

    line = bpy.data.curves.new("letters", "FONT")
    line.body, line.size, line.align_x, line.align_y, line.space_character = text, height / 0.73, "CENTER", "CENTER", 1.25
    thing = put(bpy.data.objects.new("letters", line))
    shape = bmesh.new()
    shape.from_mesh(thing.to_mesh())
    bpy.data.objects.remove(thing)
    bmesh.ops.triangulate(shape, faces=shape.faces)
    solid.add(shape, colour, at, AHEAD)


# ---------------------------------------------------------------- food

def strawberry():
    """Held by its leaves, with the tip down. The origin is at its centre."""
    s = Solid("strawberry")
    outline = swell([(0, -0.028), (0.008, -0.024), (0.0175, -0.006), (0.0195, 0.009), (0.012, 0.0185), (0, 0.0190)])
    s.lathe(outline, material("strawberry", "#e0202f", 0.35), segments=28)
    seed, leaf = material("seeds", "#f6d27a", 0.6), material("strawberry_leaf", "#3f9a3d", 0.7, both_sides=True)
    for row, (radius, z) in enumerate(((0.0085, -0.0225), (0.0130, -0.0150), (0.0172, -0.0065), (0.0192, 0.0020), (0.0190, 0.0105))):
        for i in range(5 + 2 * min(row, 3)):
            a = 2 * math.pi * (i + 0.5 * (row % 2)) / (5 + 2 * min(row, 3))
            s.ball(0.0011, seed, (radius * math.cos(a), radius * math.sin(a), z), (1, 1, 1.6), segments=8)
    for i in range(6):
        a = 60 * i
        s.slab([(0, -0.0035), (0.010, -0.0050), (0.0215, 0), (0.010, 0.0050), (0, 0.0035)], 0.0012, leaf, (0, 0, 0.0188), turn(z=a) @ turn(y=14), bevel=0)
    s.tube([(0, 0, 0.018), (0.001, 0, 0.026), (0.004, 0, 0.032)], 0.0016, leaf, 8)
    body = s.done(sharp=60)
    collider(body, (0.034, 0.034, 0.044), (0, 0, -0.003))


def ice_lolly():
    """Held by its stick, with the ice up. The origin is at the centre of the ice."""
    s = Solid("ice_lolly")
    s.slab(rounded(0.048, 0.090, 0.0200, 8), 0.020, material("lolly_blue", "#4fb8f0", 0.15), (0, 0.010, 0), AHEAD, bevel=0.006, segments=4)
    s.slab(rounded(0.0485, 0.030, 0.0145, 8), 0.0206, material("lolly_white", "#eefaff", 0.2), (0, 0.0103, 0.0302), AHEAD, bevel=0.006, segments=4)
    for x in (-0.011, 0.011):
        s.slab(rounded(0.005, 0.046, 0.0024, 4), 0.0212, material("lolly_groove", "#2f95d3", 0.2), (x, 0.0106, -0.010), AHEAD, bevel=0.001)
    s.slab(rounded(0.011, 0.075, 0.0054, 5), 0.0030, material("lolly_stick", "#e2bd84", 0.8), (0, 0.0015, -0.070), AHEAD, bevel=0.0008)
    body = s.done(sharp=50)
    collider(body, (0.048, 0.020, 0.090))
    collider(body, (0.011, 0.004, 0.065), (0, 0, -0.075), number="_stick")


# ---------------------------------------------------------------- stickers and plasters

def heart(size):
    """Returns the outline of a heart for `slab`, `size` wide."""
    line = [(16 * math.sin(a) ** 3, 13 * math.cos(a) - 5 * math.cos(2 * a) - 2 * math.cos(3 * a) - math.cos(4 * a)) for a in (-2 * math.pi * i / 36 for i in range(36))]
    return [(x * size / 32, (y + 2) * size / 32) for x, y in line]


def sticker_roll():
    """An upright roll of tape with hearts all around."""
    s = Solid("sticker_roll")
    paper_, red = material("sticker_paper", "#fff7ea", 0.6), red_plastic()
    s.lathe([(0.0120, -0.031), (0.0120, 0.031), (0.0235, 0.031), (0.0245, 0.030), (0.0245, -0.030), (0.0235, -0.031), (0.0120, -0.031)], paper_, segments=40)
    for row, z in enumerate((-0.0145, 0.0145)):
        for i in range(6):
            a = math.radians(60 * i + 30 * row)
            s.slab(heart(0.0195), 0.0024, red, (0.0232 * math.cos(a), 0.0232 * math.sin(a), z), turn(z=math.degrees(a) + 90) @ AHEAD, bevel=0)
    body = s.done(sharp=50)
    collider(body, (0.049, 0.049, 0.062))


def plaster():
    """A sticking plaster, much larger than a real one. It lies flat, with the origin at its centre."""
    s = Solid("plaster")
    strip, dot = material("plaster_strip", "#f2b956", 0.8), material("plaster_dot", "#b97f35", 0.9)
    s.slab(rounded(0.110, 0.036, 0.0179, 8), 0.0040, strip, (0, 0, -0.0020), bevel=0.0012)
    for side in (0, 180):
        flip = turn(x=side)
        s.slab(rounded(0.038, 0.0362, 0.001, 2), 0.0010, cotton(), flip @ Vector((0, 0, 0.0014)), flip, bevel=0)
        for w, h in ((0.022, 0.0075), (0.0075, 0.022)):
            s.slab(rounded(w, h, 0.0008, 2), 0.0008 + 0.02 * (h - 0.0075) * 0.5, red_plastic(), flip @ Vector((0, 0, 0.0020)), flip, bevel=0)
        for x in (-0.043, -0.035, -0.027, 0.027, 0.035, 0.043):
            for y in (-0.007, 0.007):
                s.cylinder(0.0017, 0.0004, dot, flip @ Vector((x, y, 0.0020)), flip, bevel=0, segments=12)
    body = s.done()
    collider(body, (0.110, 0.036, 0.006))


# ---------------------------------------------------------------- at a sleeper's nose

def sleepy_bubble():
    """One metre long, because scripts scale it. The nose is at the origin, and the bubble extends along the game's +z."""
    s = Solid("sleepy_bubble")
    s.ball(0.5, material("bubble", "#a9dcff", 0.02, alpha=0.45), (0, -0.47, 0), segments=36)
    gleam = material("bubble_gleam", "#ffffff", 0.3, glow=0.8)
    s.ball(0.10, gleam, (0.20, -0.78, 0.26), (1.0, 0.35, 1.5), turn(x=-28, y=-30), segments=16)
    s.ball(0.045, gleam, (0.31, -0.76, 0.06), (1, 0.5, 1), segments=12)
    s.done(sharp=180)


def snivel():
    """A strand of one metre along the game's +z, because scripts scale it. `snivel_drop` hangs at its end."""
    s = Solid("snivel")
    green = material("snivel", "#a9cf4a", 0.08)
    s.lathe([(0, 0), (0.9, 0.0), (1.0, 0.06), (0.62, 0.35), (0.55, 0.65), (0.8, 0.94), (0, 1.0)], green, rotation=DOWN, segments=14, squash=(0.0045, 0.0045, 1))
    body = s.done(sharp=180)
    drop = Solid("snivel_drop")
    drop.lathe(swell([(0, -0.0110), (0.0070, -0.0085), (0.0090, -0.0020), (0.0055, 0.0070), (0, 0.0130)]), green, segments=18)
    drop.done(body, game(0, 0, 1))


# ---------------------------------------------------------------- pen, paper, letters

def sheet_picture():
    """A form with a heading, some lines, and a box for the signature at the bottom."""
    import numpy as np

    wide, high = 420, 594
    image = np.ones((high, wide, 3)) * 0.985

    def bar(x, y, w, h, colour):
        image[int((1 - y - h) * high):int((1 - y) * high), int(x * wide):int((x + w) * wide)] = colour

    bar(0.08, 0.06, 0.50, 0.045, (0.24, 0.62, 0.53))
    for i in range(7):
        bar(0.08, 0.17 + 0.045 * i, (0.84, 0.78, 0.80, 0.45, 0.84, 0.70, 0.30)[i], 0.011, (0.62, 0.66, 0.70))
    bar(0.06, 0.56, 0.88, 0.36, (0.24, 0.62, 0.53))
    bar(0.072, 0.5685, 0.856, 0.343, (1.0, 0.975, 0.86))
    bar(0.14, 0.845, 0.72, 0.006, (0.35, 0.38, 0.42))
    return picture("form", image)


def clipboard():
    """Lies flat, with the upper edge towards the game's +z and the origin at the bottom centre. The sheet is a separate mesh."""
    s = Solid("clipboard")
    s.slab(rounded(0.235, 0.325, 0.012, 5), 0.004, material("clipboard", "#9a6a3c", 0.6), bevel=0.001)
    s.box((0.110, 0.026, 0.007), steel(), (0, -0.146, 0.0085), bevel=0.002)
    s.box((0.070, 0.014, 0.013), steel(), (0, -0.160, 0.0110), bevel=0.003)
    body = s.done()
    sheet = Solid("clipboard_sheet")
    sheet.panel(0.210, 0.297, material("form", "#ffffff", 0.9, picture=sheet_picture()), rotation=turn(z=180))
    sheet.done(body, (0, 0.006, 0.0050))
    collider(body, (0.235, 0.325, 0.004), (0, 0, 0.002))


def letter_board():
    """A board on a foot, which faces the game's +z. `row_1` to `row_5` are the centres of its rows."""
    s = Solid("letter_board")
    s.lathe([(0, 0), (0.150, 0), (0.155, 0.006), (0.150, 0.014), (0.020, 0.026), (0, 0.026)], white_plastic(), segments=44)
    s.cylinder(0.012, 1.02, steel(), (0, 0, 0.020), segments=20)
    s.slab(rounded(0.50, 0.72, 0.02, 5), 0.018, mint_plastic(), (0, 0.009, 1.34), AHEAD, bevel=0.004)
    s.slab(rounded(0.46, 0.68, 0.012, 5), 0.004, paper(), (0, -0.0080, 1.34), AHEAD, bevel=0.001)
    z, black, rows = 1.655, material("letters", "#15181d", 0.9), []
    for text, height in (("E", 0.170), ("F P", 0.110), ("T O Z", 0.072), ("L P E D", 0.042), ("P E C F D", 0.022)):
        z -= height / 2
        letters(s, text, height, black, (0, -0.0126, z))
        rows.append(z)
        z -= height / 2 + 0.038
    body = s.done()
    for i, z in enumerate(rows):
        node(f"row_{i + 1}", body, (0, -0.012, z))
    collider(body, (0.50, 0.024, 0.72), (0, 0, 1.34))
    collider(body, (0.24, 0.24, 0.020), (0, 0, 0.010), number="_foot")


def pointer():
    """Held like a pen, with a red tip far below the hand."""
    s = Solid("pointer")
    s.lathe([(0, 0.0700), (0.0040, 0.0690), (0.0050, 0.0660), (0.0050, -0.0600), (0.0042, -0.0640), (0.0030, -0.3600), (0, -0.3600)], material("handle_wood", "#7a4a2b", 0.45), segments=20)
    s.lathe([(0.0053, -0.0480), (0.0055, -0.0470), (0.0055, -0.0430), (0.0053, -0.0420)], steel(), segments=20)
    s.ball(0.0085, red_plastic(), (0, 0, -0.3640), segments=18)
    body = s.done()
    node("pointer_tip", body, (0, 0, -0.3720), DOWN)
    collider(body, (0.010, 0.010, 0.440), (0, 0, -0.150))


# ---------------------------------------------------------------- cream, toy car

def cream():
    """A tube with the nozzle at the top, which heals the skin that it rubs."""
    s = Solid("cream")
    white, green = white_plastic(), material("pharmacy_green", "#2fae66", 0.5)
    flat = lambda w, d, z: [(w * math.cos(a), d * math.sin(a), z) for a in (2 * math.pi * i / 28 for i in range(28))]  # noqa: E731
    s.loft([flat(0.0230, 0.0016, -0.070), flat(0.0230, 0.0020, -0.060), flat(0.0205, 0.0090, -0.030), flat(0.0180, 0.0160, 0.020), flat(0.0178, 0.0178, 0.034), flat(0.0080, 0.0080, 0.041)], white)
    s.cylinder(0.0075, 0.012, green, (0, 0, 0.040), segments=24)
    s.ball(0.0070, material("cream", "#fff6e6", 0.4), (0, 0, 0.0545), (1, 1, 0.9), segments=18)
    cross = [(0.0034, 0.0034), (0.0034, 0.0100), (-0.0034, 0.0100), (-0.0034, 0.0034), (-0.0100, 0.0034), (-0.0100, -0.0034), (-0.0034, -0.0034), (-0.0034, -0.0100), (0.0034, -0.0100), (0.0034, -0.0034), (0.0100, -0.0034), (0.0100, 0.0034)]
    for side in (0, 180):
        s.slab(cross, 0.004, green, turn(z=side) @ Vector((0, -0.0118, -0.002)), turn(z=side) @ turn(x=82), bevel=0)
    body = s.done()
    node("cream_tip", body, (0, 0, 0.060), turn(x=-90))
    collider(body, (0.036, 0.030, 0.120), (0, 0, -0.008))


def toy_car():
    """Faces -z, as the game's toy cars do. The origin is on the floor."""
    s = Solid("toy_car")
    red, dark = red_plastic(), material("car_window", "#2b4a5e", 0.1)
    side = turn(x=90, y=0, z=90)  # for outlines of length and height; their thickness is the car's width
    hull = [(-0.080, 0.014), (0.080, 0.014), (0.084, 0.030), (0.078, 0.040), (0.040, 0.046), (-0.076, 0.048), (-0.083, 0.036)]
    roof = [(-0.060, 0.044), (0.036, 0.044), (0.014, 0.070), (-0.044, 0.071)]
    s.slab(hull, 0.078, red, (-0.039, 0, 0), side, bevel=0.006, segments=3)
    s.slab(roof, 0.066, dark, (-0.033, 0, 0), side, bevel=0.005, segments=3)
    s.box((0.060, 0.052, 0.006), red, (0, -0.015, 0.0705), bevel=0.0025)
    for x in (-1, 1):
        s.ball(0.0085, yellow_plastic(), (x * 0.026, 0.0800, 0.0330), (1, 0.5, 1), segments=16)
        for y in (-0.048, 0.048):
            s.cylinder(0.0180, 0.014, rubber(), (x * 0.044 - 0.007, y, 0.0180), turn(y=90), segments=26)
            s.cylinder(0.0095, 0.0155, white_plastic(), (x * 0.044 - 0.00775, y, 0.0180), turn(y=90), segments=20)
    body = s.done()
    collider(body, (0.100, 0.170, 0.070), (0, 0, 0.036))


if __name__ == "__main__":
    for make in (strawberry, ice_lolly, sticker_roll, plaster, sleepy_bubble, snivel, clipboard, letter_board, pointer, cream, toy_car):
        if wanted(make.__name__):
            empty_scene()
            make()
            export(make.__name__)
