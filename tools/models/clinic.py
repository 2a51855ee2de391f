"""The clinic room. Each piece is modelled with its front towards the game's +z and then moved to its position.

The floor is 7 m along x and 6 m along z, with the origin at its centre. Each piece is a separate node, so that scenes can move or
omit it. Its origin is on the floor, or for pieces on a wall at the centre of their back.
"""

import math
import os
import random
import sys

import numpy as np

sys.path.insert(0, os.path.dirname(os.path.abspath(__file__)))
from shapes import *  # noqa: E402,F403

WIDTH, DEPTH, HEIGHT = 7.0, 6.0, 3.0
BAND = 1.0  # height of the coloured lower wall
WALL = 0.14


def stand(thing, x, z, facing=0, y=0):
    """Moves a piece to a position in the game's axes, with its front rotated by `facing` degrees from +z towards +x."""
    thing.matrix_local = Matrix.Translation(game(x, y, z)) @ turn(z=-facing)
    return thing


# ---------------------------------------------------------------- pictures

def canvas(width, height, colour):
    return np.ones((height, width, 3), np.float32) * rgb(colour)


def rgb(colour):
    return np.array([int(colour[i : i + 2], 16) / 255 for i in (1, 3, 5)], np.float32)


def grid(image):
    """Returns x (to the right) and y (up) of each pixel, in units of the picture's width."""
    height, width = image.shape[:2]
    y, x = np.mgrid[0:height, 0:width]
    return (x + 0.5) / width, (y + 0.5) / width


def paint(image, distance, colour, soft=0.004):
    """Fills the pixels whose distance is negative, with a soft edge."""
    cover = np.clip(0.5 - distance / soft, 0, 1)[..., None]
    image[:] = image * (1 - cover) + rgb(colour) * cover


def disc(x, y, cx, cy, rx, ry=None):
    ry = ry or rx
    return (np.hypot((x - cx) / rx, (y - cy) / ry) - 1) * min(rx, ry)


def bar(x, y, cx, cy, w, h, r=0.0):
    dx, dy = np.abs(x - cx) - w / 2 + r, np.abs(y - cy) - h / 2 + r
    return np.hypot(np.maximum(dx, 0), np.maximum(dy, 0)) + np.minimum(np.maximum(dx, dy), 0) - r


def line(x, y, points, thick):
    best = np.full(x.shape, 9.0)
    for (ax, ay), (bx, by) in zip(points, points[1:]):
        t = np.clip(((x - ax) * (bx - ax) + (y - ay) * (by - ay)) / ((bx - ax) ** 2 + (by - ay) ** 2), 0, 1)
        best = np.minimum(best, np.hypot(x - ax - t * (bx - ax), y - ay - t * (by - ay)))
    return best - thick


def heart(x, y, cx, cy, size):
    """A square on its corner with a disc on each upper side."""
    u, v = ((x - cx) + (y - cy)) / math.sqrt(2), ((y - cy) - (x - cx)) / math.sqrt(2)
    half = size / 2
    return np.minimum.reduce([bar(u, v, 0, 0, size, size, size * 0.06), disc(u, v, half, 0, half), disc(u, v, 0, half, half)])


def noise(width, height, cells, chance):
    """Soft, tileable noise."""
    coarse = chance.random((cells[1], cells[0]))
    ys, xs = np.mgrid[0:height, 0:width]
    fx, fy = xs * cells[0] / width, ys * cells[1] / height
    x0, y0 = fx.astype(int), fy.astype(int)
    tx, ty = fx - x0, fy - y0
    tx, ty = tx * tx * (3 - 2 * tx), ty * ty * (3 - 2 * ty)
    at = lambda i, j: coarse[(y0 + j) % cells[1], (x0 + i) % cells[0]]  # noqa: E731
    return (at(0, 0) * (1 - tx) + at(1, 0) * tx) * (1 - ty) + (at(0, 1) * (1 - tx) + at(1, 1) * tx) * ty


def planks():
    """Warm wooden floor, tileable; one picture covers 1.6 m."""
    size, rows = 512, 8
    chance = np.random.default_rng(3)
    image = canvas(size, size, "#d9b78c")
    tall = size // rows
    for row in range(rows):
        band = slice(row * tall, (row + 1) * tall)
        start = int(chance.integers(0, size))
        grain = noise(size, tall, (6, 16), chance) * 0.6 + noise(size, tall, (24, 32), chance) * 0.4
        image[band] *= (0.93 + 0.10 * grain)[..., None]
        for k, (a, b) in enumerate(((0, size // 2), (size // 2, size))):
            columns = (np.arange(a, b) + start) % size
            image[band][:, columns] *= 0.94 + 0.10 * chance.random()
            image[band][:, columns[0]] *= 0.80
        image[row * tall] *= 0.80
    return picture("floor_planks", image, jpeg=True)


def outside():
    """A park under a summer sky."""
    image = canvas(512, 384, "#bfe3f7")
    x, y = grid(image)
    image[:] = rgb("#eaf7fd") * (1 - y[..., None] / 0.75) + rgb("#8cc9ee") * (y[..., None] / 0.75)
    for cx, cy, r in ((0.16, 0.62, 0.05), (0.21, 0.635, 0.06), (0.27, 0.615, 0.045), (0.70, 0.54, 0.04), (0.75, 0.555, 0.052), (0.81, 0.54, 0.04)):
        paint(image, disc(x, y, cx, cy, r * 1.5, r * 0.7), "#ffffff", 0.05)
    paint(image, y - 0.25 - 0.04 * np.sin(x * 7 + 1), "#a9d3a0", 0.01)
    paint(image, y - 0.19 - 0.03 * np.sin(x * 9 + 3), "#86c07c", 0.01)
    chance = random.Random(8)
    for i in range(13):
        cx, r = (i + 0.3 + chance.random() * 0.5) / 13, chance.uniform(0.03, 0.055)
        paint(image, bar(x, y, cx, 0.16, 0.008, 0.10), "#7b5b3d")
        paint(image, disc(x, y, cx, 0.21 + r * 0.5, r, r * 1.25), chance.choice(("#5ea25a", "#6db166", "#4f9455")), 0.012)
    paint(image, y - 0.10 - 0.012 * np.sin(x * 5), "#98cf83", 0.01)
    return picture("park", image, jpeg=True)


def poster_heart():
    image = canvas(256, 360, "#fdf4ec")
    x, y = grid(image)
    paint(image, bar(x, y, 0.5, 0.70, 0.92, 1.33, 0.04), "#ffe3dc")
    paint(image, heart(x, y, 0.5, 0.79, 0.36), "#ef6a63")
    for side in (-1, 1):
        paint(image, disc(x, y, 0.5 + side * 0.09, 0.84, 0.026, 0.034), "#3a2730")
        paint(image, disc(x, y, 0.5 + side * 0.165, 0.775, 0.035, 0.022), "#f79a90")
    smile = [(0.5 + 0.07 * math.sin(a), 0.785 - 0.05 * math.cos(a)) for a in np.linspace(-1.1, 1.1, 9)]
    paint(image, line(x, y, smile, 0.009), "#3a2730")
    beat = [(0.08, 0.30), (0.30, 0.30), (0.36, 0.36), (0.42, 0.20), (0.50, 0.46), (0.57, 0.25), (0.62, 0.30), (0.92, 0.30)]
    paint(image, line(x, y, beat, 0.012), "#3f8fc9")
    return picture("poster_heart", image)


def poster_tooth():
    image = canvas(256, 360, "#fdf4ec")
    x, y = grid(image)
    paint(image, bar(x, y, 0.5, 0.70, 0.92, 1.33, 0.04), "#d4efe8")
    for shape in (disc(x, y, 0.41, 0.83, 0.15, 0.16), disc(x, y, 0.59, 0.83, 0.15, 0.16), bar(x, y, 0.5, 0.76, 0.44, 0.22, 0.10),
                  disc(x, y, 0.38, 0.62, 0.085, 0.17), disc(x, y, 0.62, 0.62, 0.085, 0.17)):
        paint(image, shape, "#ffffff", 0.008)
    for side in (-1, 1):
        paint(image, disc(x, y, 0.5 + side * 0.09, 0.80, 0.024, 0.032), "#2d4a52")
        paint(image, disc(x, y, 0.5 + side * 0.16, 0.745, 0.032, 0.020), "#f7b9b0")
    smile = [(0.5 + 0.065 * math.sin(a), 0.755 - 0.045 * math.cos(a)) for a in np.linspace(-1.1, 1.1, 9)]
    paint(image, line(x, y, smile, 0.009), "#2d4a52")
    paint(image, line(x, y, [(0.20, 0.20), (0.66, 0.30)], 0.022), "#3f8fc9")
    paint(image, line(x, y, [(0.66, 0.30), (0.82, 0.335)], 0.030), "#f7c33c")
    for i in range(5):
        px = 0.68 + 0.032 * i
        paint(image, line(x, y, [(px, 0.305 + 0.007 * i), (px - 0.013, 0.365 + 0.007 * i)], 0.009), "#ffffff")
    return picture("poster_tooth", image)


def eye_chart():
    """Rows of the letter E in four orientations, smaller from row to row."""
    image = canvas(320, 460, "#fdfdfa")
    x, y = grid(image)
    chance = random.Random(5)
    top = 1.34
    for row, size in enumerate((0.20, 0.15, 0.115, 0.088, 0.066, 0.050, 0.038)):
        count = (1, 2, 3, 4, 5, 6, 7)[row]
        cy = top - size / 2
        for i in range(count):
            cx = 0.5 + (i - (count - 1) / 2) * size * 1.75
            k = chance.randrange(4)
            u, v = (((x - cx), (y - cy)), ((y - cy), -(x - cx)), (-(x - cx), -(y - cy)), (-(y - cy), (x - cx)))[k]
            e = bar(u, v, -size * 0.4, 0, size * 0.2, size)
            for b in (-0.4, 0, 0.4):
                e = np.minimum(e, bar(u, v, 0, b * size, size, size * 0.2))
            paint(image, e, "#20242b", 0.003)
        top -= size + 0.062
    paint(image, bar(x, y, 0.5, 0.075, 0.80, 0.014), "#4fb58f")
    return picture("eye_chart", image)


def computer_screen():
    """A patient's record: a picture, a few lines of text, and the curves of breath and pulse."""
    image = canvas(512, 292, "#dcebf2")
    x, y = grid(image)
    paint(image, bar(x, y, 0.5, 0.545, 1.0, 0.05), "#2f7ea3")
    paint(image, bar(x, y, 0.12, 0.545, 0.16, 0.014, 0.007), "#dcebf2")
    for cx, cy, width, height in ((0.165, 0.34, 0.27, 0.31), (0.655, 0.40, 0.63, 0.19), (0.655, 0.19, 0.63, 0.19), (0.165, 0.10, 0.27, 0.13)):
        paint(image, bar(x, y, cx, cy, width, height, 0.012), "#fbfdfe")
    paint(image, disc(x, y, 0.165, 0.395, 0.050), "#9cc7d8")
    paint(image, np.maximum(disc(x, y, 0.165, 0.285, 0.085, 0.065), 0.265 - y), "#9cc7d8")
    for i, length in enumerate((0.20, 0.15, 0.17)):
        paint(image, bar(x, y, 0.055 + length / 2, 0.243 - 0.022 * i, length, 0.009, 0.004), "#b9ccd6")
    for i, (length, colour) in enumerate(((0.19, "#4fb58f"), (0.12, "#f0b23c"), (0.07, "#e2645a"))):
        paint(image, bar(x, y, 0.055 + length / 2, 0.135 - 0.034 * i, length, 0.016, 0.007), colour)
    beat = [(0.36, 0.39)]
    for i in range(4):
        beat += [(0.40 + 0.14 * i + dx, 0.39 + dy) for dx, dy in ((0, 0), (0.012, 0.016), (0.026, 0), (0.034, -0.014), (0.046, 0.078), (0.058, -0.030), (0.068, 0), (0.10, 0.012))]
    paint(image, line(x, y, beat + [(0.95, 0.39)], 0.0065), "#e2645a")
    breath = [(0.36 + 0.59 * t / 60, 0.19 + 0.052 * math.sin(t / 60 * 6 * math.pi)) for t in range(61)]
    paint(image, line(x, y, breath, 0.0065), "#2f7ea3")
    return picture("computer_screen", image)


def clock_face():
    image = canvas(256, 256, "#fefefe")
    x, y = grid(image)
    for i in range(60):
        a = math.radians(6 * i)
        inner, thick = (0.36, 0.011) if i % 15 == 0 else (0.385, 0.007) if i % 5 == 0 else (0.425, 0.0028)
        paint(image, line(x, y, [(0.5 + inner * math.sin(a), 0.5 + inner * math.cos(a)), (0.5 + 0.44 * math.sin(a), 0.5 + 0.44 * math.cos(a))], thick), "#2a3340")
    return picture("clock_face", image)


# ---------------------------------------------------------------- the room

def wall_paint(): return material("wall_paint", "#f6f1e7", 0.9)
def wall_band(): return material("wall_band", "#9ed3c3", 0.75)
def wood(): return material("wood", "#d8ac78", 0.5)
def pale_wood(): return material("pale_wood", "#ead0a9", 0.5)
def lacquer(): return material("white_lacquer", "#fbfbf9", 0.3)
def cushion(): return material("mint_leather", "#58b39c", 0.45)
def leaf(): return material("leaf", "#4d9a55", 0.55, both_sides=True)


def wall(name, length, openings=()):
    """A wall from left (-x in Blender) to right, seen from the room. Openings: (centre, width, bottom, top)."""
    s = Solid(name)
    edges = sorted({-length / 2, length / 2, *(m + side * w / 2 for m, w, _, _ in openings for side in (-1, 1))})

    def block(a, b, low, high):
        if high - low < 0.01:
            return
        def piece(bottom, top, paint, proud=0.0):
            if top - bottom > 0.001:
                s.box((b - a, WALL + proud, top - bottom), paint, ((a + b) / 2, (WALL - proud) / 2, (top + bottom) / 2), bevel=0)
        piece(max(low, BAND), high, wall_paint())
        piece(low, min(high, BAND), wall_band())
        if low == 0:
            s.box((b - a, 0.014, 0.08), pale_wood(), ((a + b) / 2, -0.007, 0.04), bevel=0.003)
        if low < BAND <= high:
            s.box((b - a, 0.020, 0.045), pale_wood(), ((a + b) / 2, -0.010, BAND), bevel=0.004)

    for a, b in zip(edges, edges[1:]):
        hole = next((o for o in openings if abs((a + b) / 2 - o[0]) < o[1] / 2), None)
        if hole:
            block(a, b, 0, hole[2])
            block(a, b, hole[3], HEIGHT)
        else:
            block(a, b, 0, HEIGHT)
    thing = s.done(uv_size=1)
    if any(o[2] == 0 for o in openings):  # no collider in a doorway
        m, w, _, top = openings[0]
        left, right = m - w / 2 + length / 2, length / 2 - m - w / 2
        collider(thing, (left, WALL, HEIGHT), (-length / 2 + left / 2, WALL / 2, HEIGHT / 2), number="_left")
        collider(thing, (right, WALL, HEIGHT), (length / 2 - right / 2, WALL / 2, HEIGHT / 2), number="_right")
        collider(thing, (w, WALL, HEIGHT - top), (m, WALL / 2, (HEIGHT + top) / 2), number="_top")
    else:
        collider(thing, (length, WALL, HEIGHT), (0, WALL / 2, HEIGHT / 2))
    return thing


def window(name, width, height, view):
    """A window for an opening in a wall. The origin is at its centre, on the inner face of the wall."""
    s = Solid(name)
    frame = lacquer()
    for side in (-1, 1):
        s.box((0.06, 0.10, height), frame, (side * (width / 2 - 0.03), 0.055, 0), bevel=0.006)
        s.box((width - 0.10, 0.096, 0.06), frame, (0, 0.055, side * (height / 2 - 0.03)), bevel=0.006)
        s.box((0.05, 0.016, height), frame, (side * (width / 2 + 0.022), -0.008, 0), bevel=0.004)
    s.box((0.045, 0.06, height - 0.1), frame, (0, 0.065, 0), bevel=0.006)
    s.box((width + 0.104, 0.022, 0.055), frame, (0, -0.011, height / 2 + 0.026), bevel=0.004)
    s.box((width + 0.16, 0.17, 0.03), pale_wood(), (0, -0.03, -height / 2 - 0.012), bevel=0.006)
    s.box((0.018, 0.03, 0.11), steel(), (0.035, 0.025, -0.05), bevel=0.004)
    s.panel(width - 0.1, height - 0.1, glass(), (0, 0.070, 0), turn(x=90))
    s.panel(width * 1.02, height * 1.02, view, (0, 0.130, 0), turn(x=90))
    return s.done(uv_size=1)


def room():
    root = node("clinic")
    floor = Solid("floor")
    floor.box((WIDTH, DEPTH, 0.1), material("floor_planks", "#ffffff", 0.42, picture=planks()), (0, 0, -0.05), bevel=0)
    collider(floor.done(root, uv_size=1.6), (WIDTH + 1, DEPTH + 1, 0.3), (0, 0, -0.15))

    ceiling = Solid("ceiling")
    ceiling.box((WIDTH + 2 * WALL, DEPTH + 2 * WALL, 0.1), material("ceiling_paint", "#fbfaf6", 0.95), (0, 0, 0.05), bevel=0)
    collider(stand(ceiling.done(root, uv_size=1), 0, 0, y=HEIGHT), (WIDTH, DEPTH, 0.1), (0, 0, 0.05))

    view = material("park_view", "#ffffff", 1.0, glow=0.9, picture=outside())
    left = wall("wall_left", DEPTH, ((-1.25, 1.5, 1.06, 2.36), (1.25, 1.5, 1.06, 2.36)))
    for thing, x, z, facing in ((left, -WIDTH / 2, 0, 90), (wall("wall_right", DEPTH), WIDTH / 2, 0, -90),
                                (wall("wall_far", WIDTH + 2 * WALL), 0, DEPTH / 2, 180), (wall("wall_near", WIDTH + 2 * WALL, ((2.2, 1.0, 0, 2.1),)), 0, -DEPTH / 2, 0)):
        thing.parent = root
        stand(thing, x, z, facing)
    for number, along in ((1, -1.25), (2, 1.25)):
        w = window(f"window_{number}", 1.5, 1.3, view)
        w.parent = root
        stand(w, -WIDTH / 2, along, 90, 1.71)

    for number, (x, z) in enumerate(((-1.7, -1.35), (1.7, -1.35), (-1.7, 1.35), (1.7, 1.35)), 1):
        lamp = Solid(f"ceiling_light_{number}")
        lamp.slab(rounded(1.24, 0.64, 0.02, 3), 0.035, lacquer(), (0, 0, -0.035), bevel=0.005)
        lamp.panel(1.16, 0.56, material("light_panel", "#fffaf0", 0.6, glow=1.0), (0, 0, -0.0355), turn(x=180))
        thing = lamp.done(root)
        stand(thing, x, z, 0, HEIGHT)
    return root


def door(root):
    frame = Solid("door_frame")
    for side in (-1, 1):
        frame.box((0.05, WALL + 0.03, 2.10), lacquer(), (side * 0.475, WALL / 2, 1.05), bevel=0.005)
        frame.box((0.08, 0.018, 2.08), lacquer(), (side * 0.515, -0.009, 1.04), bevel=0.004)
    frame.box((0.91, WALL + 0.024, 0.05), lacquer(), (0, WALL / 2, 2.075), bevel=0.005)
    frame.box((1.12, 0.024, 0.085), lacquer(), (0, -0.012, 2.118), bevel=0.004)
    frame.box((0.90, WALL, 0.008), steel(), (0, WALL / 2, 0.004), bevel=0.002)  # closes the gap below the door
    frame = frame.done(root, uv_size=1)
    # Seen from the room, the doorway is 2.2 m to the right of the near wall's centre, which is the game's -x.
    stand(frame, -2.2, -DEPTH / 2)
    leaf_ = Solid("door")
    w, h = 0.895, 2.04
    leaf_.box((w, 0.042, h), wood(), (w / 2, 0, h / 2 + 0.005), bevel=0.004)
    leaf_.box((0.30, 0.046, 0.62), lacquer(), (w / 2, 0, 1.52), bevel=0.006)
    leaf_.panel(0.24, 0.56, material("frosted_glass", "#d8ecf2", 0.6, glow=0.15), (w / 2, -0.0235, 1.52), turn(x=90))
    leaf_.box((w - 0.10, 0.0435, 0.22), steel(), (w / 2, 0, 0.16), bevel=0.002)
    for side in (-1, 1):
        leaf_.cylinder(0.026, 0.008, steel(), (w - 0.065, side * 0.021, 1.02), turn(x=-90 * side), bevel=0.002, segments=24)
        leaf_.tube(curve([(w - 0.065, side * 0.022, 1.02), (w - 0.065, side * 0.058, 1.02), (w - 0.085, side * 0.066, 1.02), (w - 0.185, side * 0.066, 1.02)], 5), 0.0085, steel(), 12)
    thing = leaf_.done(frame, (-0.4475, 0.030, 0), uv_size=1)
    collider(thing, (w, 0.045, h), (w / 2, 0, h / 2))


# ---------------------------------------------------------------- furniture

def treatment_couch(root):
    """The head end is on the right, seen from the front. The top of the cushion is 0.62 m high."""
    s = Solid("treatment_couch")
    s.box((1.36, 0.66, 0.085), cushion(), (-0.30, 0, 0.5775), bevel=0.028, segments=4)
    s.box((0.58, 0.66, 0.085), cushion(), (0.640, 0, 0.640), turn(y=-14), bevel=0.028, segments=4)
    s.box((1.88, 0.60, 0.035), lacquer(), (-0.02, 0, 0.515), bevel=0.006)
    for x in (-0.78, 0.72):
        for y in (-0.24, 0.24):
            s.tube([(x, y, 0.50), (x, y, 0.06)], 0.020, steel(), 16)
            s.cylinder(0.026, 0.030, rubber(), (x, y, 0), bevel=0.004, segments=18)
            s.cylinder(0.024, 0.035, rubber(), (x, y, 0.028), bevel=0.004, segments=18)
        s.tube([(x, -0.24, 0.16), (x, 0.24, 0.16)], 0.014, steel(), 12)
    s.tube([(-0.78, 0, 0.16), (0.72, 0, 0.16)], 0.014, steel(), 12)
    s.box((1.40, 0.50, 0.018), lacquer(), (-0.03, 0, 0.185), bevel=0.005)
    strip = [[(x, -0.24, z), (x, 0.24, z), (x, 0.24, z + 0.002), (x, -0.24, z + 0.002)]
             for x, z in ((0.915, 0.700), (0.90, 0.7535), (0.64, 0.6870), (0.395, 0.6270), (0.30, 0.6215), (-0.30, 0.6215), (-0.96, 0.6215), (-0.983, 0.600), (-0.984, 0.50))]
    s.loft(strip, paper())
    s.cylinder(0.045, 0.50, paper(), (0.965, 0.25, 0.655), turn(x=90), bevel=0.004, segments=28)
    couch = s.done(root, uv_size=1, sharp=45)
    collider(couch, (1.38, 0.66, 0.12), (-0.30, 0, 0.56))
    collider(couch, (0.60, 0.66, 0.12), (0.640, 0, 0.620), turn(y=-14), number="_head")
    collider(couch, (1.60, 0.56, 0.20), (-0.03, 0, 0.10), number="_shelf")
    return couch


def stool(root):
    s = Solid("stool")
    s.lathe([(0, 0.405), (0.150, 0.405), (0.165, 0.410), (0.172, 0.425), (0.174, 0.445), (0.168, 0.466), (0.150, 0.476), (0.08, 0.479), (0, 0.480)], cushion(), segments=40)
    s.lathe([(0.172, 0.4240), (0.1765, 0.4275), (0.172, 0.431)], cushion(), segments=40)
    s.lathe([(0.022, 0.12), (0.022, 0.26), (0.014, 0.262), (0.014, 0.400), (0.060, 0.402), (0.060, 0.408)], steel(), segments=24)
    s.lathe([(0, 0.075), (0.034, 0.075), (0.036, 0.120), (0.022, 0.130)], steel(), segments=24)
    for i in range(5):
        a = 2 * math.pi * i / 5 + 0.3
        dx, dy = math.cos(a), math.sin(a)
        s.tube([(dx * 0.02, dy * 0.02, 0.098), (dx * 0.24, dy * 0.24, 0.070)], [0.019, 0.012], steel(), 14)
        s.tube([(dx * 0.235, dy * 0.235, 0.075), (dx * 0.235, dy * 0.235, 0.045)], 0.006, steel(), 10)
        s.cylinder(0.024, 0.022, rubber(), (dx * 0.235 - dy * 0.011, dy * 0.235 + dx * 0.011, 0.024), turn(z=math.degrees(a)) @ turn(x=90), bevel=0.006, segments=20)
    thing = s.done(root)
    collider(thing, (0.32, 0.32, 0.075), (0, 0, 0.4425))
    collider(thing, (0.10, 0.10, 0.32), (0, 0, 0.24), number="_post")
    collider(thing, (0.42, 0.42, 0.13), (0, 0, 0.065), number="_foot")  # too high to step onto
    return thing


def desk(root):
    """The front is the side for the chair. The top is 0.74 m high."""
    s = Solid("desk")
    s.box((1.50, 0.70, 0.032), pale_wood(), (0, 0, 0.724), bevel=0.006)
    s.box((0.42, 0.60, 0.66), lacquer(), (0.50, 0.02, 0.38), bevel=0.005)
    for i in range(3):
        z = 0.165 + 0.205 * i
        s.box((0.40, 0.020, 0.195), lacquer(), (0.50, -0.288, z), bevel=0.005)
        s.tube([(0.43, -0.300, z + 0.055), (0.43, -0.318, z + 0.055), (0.57, -0.318, z + 0.055), (0.57, -0.300, z + 0.055)], 0.0055, steel(), 10)
    s.box((0.035, 0.60, 0.708), lacquer(), (-0.70, 0.02, 0.354), bevel=0.005)
    s.box((1.0, 0.018, 0.38), lacquer(), (-0.20, 0.28, 0.50), bevel=0.004)
    thing = s.done(root, uv_size=1)
    collider(thing, (1.50, 0.70, 0.04), (0, 0, 0.72))
    collider(thing, (0.42, 0.62, 0.70), (0.50, 0, 0.35), number="_drawers")
    collider(thing, (0.035, 0.60, 0.70), (-0.70, 0.02, 0.35), number="_side")
    collider(thing, (1.0, 0.02, 0.38), (-0.20, 0.28, 0.50), number="_back")

    computer = Solid("computer")
    computer.box((0.56, 0.022, 0.335), black_plastic(), (0, 0, 0.315), turn(x=-6), bevel=0.007, segments=3)
    computer.panel(0.535, 0.305, material("computer_screen", "#ffffff", 0.2, glow=0.45, picture=computer_screen()), (0, -0.0118, 0.3185), turn(x=84))
    computer.box((0.05, 0.018, 0.22), black_plastic(), (0, 0.022, 0.12), bevel=0.006)
    computer.slab(rounded(0.24, 0.17, 0.03), 0.010, black_plastic(), (0, 0.01, 0), bevel=0.003)
    screen = computer.done(thing, (-0.12, 0.12, 0.740))
    collider(screen, (0.56, 0.04, 0.34), (0, 0, 0.315))

    keys = Solid("keyboard")
    keys.box((0.40, 0.135, 0.013), lacquer(), (0, 0, 0.0085), turn(x=3), bevel=0.004)
    for row in range(4):
        for column in range(12):
            keys.box((0.0265, 0.0245, 0.006), grey_plastic(), (-0.168 + 0.0305 * column, -0.043 + 0.0285 * row, 0.0165 + 0.0015 * row), turn(x=3), bevel=0.002, segments=1)
    collider(keys.done(thing, (-0.14, -0.17, 0.740)), (0.40, 0.135, 0.024), (0, 0, 0.012))

    lamp = Solid("desk_lamp")
    lamp.cylinder(0.075, 0.018, mint_plastic(), bevel=0.006, segments=36)
    lamp.tube(curve([(0, 0, 0.01), (0, 0.02, 0.16), (0, 0.00, 0.32), (0, -0.06, 0.40), (0, -0.11, 0.385)], 6), 0.0075, steel(), 12)
    lamp.lathe([(0.012, 0.036), (0.022, 0.030), (0.040, 0.010), (0.068, -0.030), (0.070, -0.034), (0.066, -0.033), (0.036, 0.006), (0, 0.022)], mint_plastic(), (0, -0.130, 0.366), turn(x=-24), segments=36)
    lamp.ball(0.022, material("light_panel"), (0, -0.134, 0.356), segments=16)
    bulb = lamp.done(thing, (0.56, 0.16, 0.740))
    collider(bulb, (0.15, 0.15, 0.02), (0, 0, 0.01))

    cup = Solid("pen_cup")
    cup.lathe([(0, 0), (0.034, 0), (0.036, 0.002), (0.038, 0.095), (0.036, 0.096), (0.034, 0.006), (0, 0.006)], yellow_plastic(), segments=32)
    for x, y, lean, paint_ in ((0.010, 0.008, 9, blue_plastic), (-0.014, 0.004, -10, blue_plastic), (0.002, -0.014, 3, yellow_plastic)):
        cup.tube([(x * 0.5, y * 0.5, 0.010), (x * 1.6, y * 1.6, 0.150)], 0.0042, paint_(), 10)
    collider(cup.done(thing, (0.35, 0.18, 0.740)), (0.07, 0.07, 0.096), (0, 0, 0.048))
    return thing


def wall_cabinet(root):
    """Hangs on the wall: origin at the middle of its back. Both doors are nodes with their origin at the hinge."""
    s = Solid("wall_cabinet")
    w, d, h, t = 1.20, 0.32, 0.70, 0.018
    for side in (-1, 1):
        s.box((t, d, h), lacquer(), (side * (w - t) / 2, -d / 2, 0), bevel=0.002)
        s.box((w - 2 * t, d - 0.002, t), lacquer(), (0, -d / 2, side * (h - t) / 2), bevel=0.002)
    s.box((w, 0.012, h), lacquer(), (0, -0.006, 0), bevel=0)
    s.box((w - 2 * t, d - 0.03, 0.014), lacquer(), (0, -d / 2 + 0.01, 0.0), bevel=0.002)
    chance = random.Random(2)
    stock = [mint_plastic, blue_plastic, lacquer, yellow_plastic]
    for shelf in (-h / 2 + t, 0.007):
        x = -w / 2 + 0.08
        while x < w / 2 - 0.07:
            paint_ = chance.choice(stock)()
            tall, r = chance.uniform(0.10, 0.20), chance.uniform(0.022, 0.036)
            if chance.random() < 0.6:
                s.lathe([(0, 0), (r, 0), (r, tall * 0.72), (r * 0.55, tall * 0.84), (r * 0.55, tall), (0, tall)], paint_, (x, -0.14, shelf), segments=18)
            else:
                s.box((r * 2.1, 0.09, tall * 0.8), paint_, (x, -0.14, shelf + tall * 0.4), bevel=0.003)
            x += r * 2 + chance.uniform(0.025, 0.06)
    thing = s.done(root, uv_size=1)
    collider(thing, (w, d, h), (0, -d / 2, 0))
    for side, name in ((-1, "left"), (1, "right")):
        leaf_ = Solid(f"wall_cabinet_door_{name}")
        dw, dh = w / 2 - 0.002, h - 0.002
        mid = -side * dw / 2
        for k in (-1, 1):
            leaf_.box((0.05, 0.018, dh), lacquer(), (mid + k * (dw / 2 - 0.025), -0.009, 0), bevel=0.003)
            leaf_.box((dw - 0.096, 0.017, 0.05), lacquer(), (mid, -0.009, k * (dh / 2 - 0.025)), bevel=0.003)
        leaf_.panel(dw - 0.08, dh - 0.08, glass(), (mid, -0.008, 0), turn(x=90))
        leaf_.tube([(-side * (dw - 0.025), -0.016, -0.20), (-side * (dw - 0.025), -0.038, -0.20), (-side * (dw - 0.025), -0.038, -0.08), (-side * (dw - 0.025), -0.016, -0.08)], 0.005, steel(), 10)
        leaf_.done(thing, (side * w / 2, -d, 0), uv_size=1)
    return thing


def sink(root):
    """Back against the wall, the rim 0.88 m high; a mirror and a soap dispenser hang above."""
    s = Solid("sink")
    s.box((0.90, 0.50, 0.72), lacquer(), (0, 0.01, 0.46), bevel=0.004)
    s.box((0.88, 0.44, 0.10), grey_plastic(), (0, 0.03, 0.05), bevel=0.003)
    for side in (-1, 1):
        s.box((0.436, 0.018, 0.66), lacquer(), (side * 0.222, -0.248, 0.47), bevel=0.005)
        s.tube([(side * 0.045, -0.256, 0.60), (side * 0.045, -0.276, 0.60), (side * 0.045, -0.276, 0.74), (side * 0.045, -0.256, 0.74)], 0.0055, steel(), 10)
    top = material("porcelain", "#fdfdfb", 0.12)

    def ring_(w, d, r, z):
        return [(x, y - 0.02, z) for x, y in rounded(w, d, r, 8)]

    s.loft([ring_(0.92, 0.52, 0.02, 0.820), ring_(0.92, 0.52, 0.02, 0.868), ring_(0.915, 0.515, 0.018, 0.877), ring_(0.90, 0.50, 0.015, 0.880), ring_(0.54, 0.34, 0.10, 0.880), ring_(0.525, 0.325, 0.095, 0.876),
            ring_(0.515, 0.315, 0.09, 0.862), ring_(0.47, 0.28, 0.09, 0.770), ring_(0.40, 0.22, 0.08, 0.752), ring_(0.06, 0.06, 0.028, 0.748)], top, caps=(True, False))
    s.lathe([(0.032, 0.002), (0.024, 0.0015), (0.020, -0.004), (0, -0.004)], steel(), (0, -0.02, 0.749), segments=24)
    s.cylinder(0.026, 0.012, steel(), (0, 0.195, 0.879), bevel=0.003, segments=28)
    s.tube(curve([(0, 0.195, 0.885), (0, 0.195, 1.02), (0, 0.170, 1.09), (0, 0.105, 1.105), (0, 0.055, 1.075), (0, 0.048, 1.045)], 7), 0.0125, steel(), 16)
    s.tube([(0.014, 0.195, 0.925), (0.040, 0.195, 0.930), (0.095, 0.185, 0.950)], [0.010, 0.008, 0.006], steel(), 12)
    thing = s.done(root, uv_size=1, sharp=45)
    collider(thing, (0.92, 0.52, 0.74), (0, -0.02, 0.37))
    for i, (size, at) in enumerate((((0.19, 0.52, 0.14), (0.365, -0.02, 0.81)), ((0.19, 0.52, 0.14), (-0.365, -0.02, 0.81)), ((0.54, 0.09, 0.14), (0, -0.235, 0.81)), ((0.54, 0.09, 0.14), (0, 0.195, 0.81)))):
        collider(thing, size, at, number=f"_rim{i + 1}")
    mirror = Solid("mirror")
    mirror.slab(rounded(0.62, 0.82, 0.08, 8), 0.018, pale_wood(), (0, 0, 0), turn(x=90), bevel=0.005)
    mirror.slab(rounded(0.57, 0.77, 0.06, 8), 0.002, material("mirror", "#eef4f6", 0.03, 1.0), (0, -0.0175, 0), turn(x=90), bevel=0)
    mirror.done(thing, (0, 0.255, 1.62))
    soap = Solid("soap_dispenser")
    soap.box((0.085, 0.085, 0.20), lacquer(), (0, -0.0425, 0), bevel=0.014, segments=4)
    soap.box((0.050, 0.020, 0.060), mint_plastic(), (0, -0.083, -0.030), bevel=0.006)
    soap.done(thing, (0.39, 0.255, 1.25))
    return thing


def wall_panel(root):
    """The frame of the clinic's panel; `wall_panel_screen` is a separate mesh of 1.06 x 0.675 m, which one texture covers exactly."""
    s = Solid("wall_panel")
    s.slab(rounded(1.18, 0.795, 0.05, 8), 0.040, lacquer(), (0, 0, 0), turn(x=90), bevel=0.010, segments=4)
    s.slab(rounded(1.095, 0.710, 0.025, 6), 0.003, black_plastic(), (0, -0.0395, 0), turn(x=90), bevel=0.001)
    thing = s.done(root)
    screen = Solid("wall_panel_screen")
    screen.panel(1.06, 0.675, material("wall_panel_screen", "#123244", 0.25, glow=0.6), (0, 0, 0), turn(x=90))
    screen.done(thing, (0, -0.0435, 0))
    collider(thing, (1.18, 0.045, 0.795), (0, -0.022, 0))
    return thing


def curtain(root):
    """A rail under the ceiling around two sides of the couch, and a drawn-back curtain."""
    s = Solid("curtain_rail")
    corner = [(-0.92 - 0.23 * math.cos(math.pi * i / 16), -0.47 - 0.23 * math.sin(math.pi * i / 16), 0) for i in range(9)]
    s.tube([(-1.15, 0.85, 0), *corner, (1.25, -0.70, 0)], 0.012, steel(), 10)
    for x, y in ((-1.15, 0.75), (-1.15, -0.40), (-0.3, -0.70), (0.9, -0.70)):
        s.tube([(x, y, 0), (x, y, 0.45)], 0.007, steel(), 10)
    thing = s.done(root)
    cloth = Solid("curtain")
    rows, folds = [], 9
    for k in range(9):
        z = -0.02 - 1.95 * k / 8
        swing = 0.030 + 0.022 * k / 8
        rows.append([(0.62 * (i / (folds * 10) - 0.5) + 0.012 * math.sin(4 * math.pi * i / (folds * 10)) * k / 8, swing * math.sin(2 * math.pi * i / 10 + 0.15 * math.sin(k)), z) for i in range(folds * 10 + 1)])
    shape = bmesh.new()
    uv = shape.loops.layers.uv.new("UVMap")
    verts = [[shape.verts.new(p) for p in row] for row in rows]
    for k in range(8):
        for i in range(folds * 10):
            face = shape.faces.new((verts[k + 1][i], verts[k + 1][i + 1], verts[k][i + 1], verts[k][i]))
            for loop, (u, v) in zip(face.loops, ((i, k + 1), (i + 1, k + 1), (i + 1, k), (i, k))):
                loop[uv].uv = (u / (folds * 10), 1 - v / 8)
    cloth.add(shape, material("curtain_cloth", "#8fc7dd", 0.95, both_sides=True), fixed_uv=True)
    for i in range(folds):
        cloth.lathe([(0.016, -0.002), (0.0185, 0), (0.016, 0.002), (0.0135, 0), (0.016, -0.002)], steel(), (0.62 * ((i + 0.5) / folds - 0.5), 0, 0), turn(y=90), segments=14)
    cloth.done(thing, (1.15 - 0.22, -0.70, 0), sharp=80)
    return thing


def blade(s, base, aim, length, width, droop):
    """One long leaf that bends over."""
    direction = Vector((math.cos(aim), math.sin(aim), 0))
    across = Vector((-math.sin(aim), math.cos(aim), 0))
    spine = []
    for i in range(8):
        t = i / 7
        spine.append(Vector(base) + direction * length * (0.25 * t + 0.62 * t * t) * droop + Vector((0, 0, length * (t * (1.15 - 0.55 * droop * t)))))
    shape = bmesh.new()
    uv = shape.loops.layers.uv.new("UVMap")
    rows = []
    for i, p in enumerate(spine):
        t = i / 7
        half = width / 2 * (math.sin(math.pi * min(1, 0.12 + 0.88 * t)) ** 0.8 + 0.02)
        rows.append([shape.verts.new(p - across * half + Vector((0, 0, half * 0.35))), shape.verts.new(p), shape.verts.new(p + across * half + Vector((0, 0, half * 0.35)))])
    for i, (a, b) in enumerate(zip(rows, rows[1:])):
        for k in (0, 1):
            face = shape.faces.new((a[k], a[k + 1], b[k + 1], b[k]))
            for loop, (u, v) in zip(face.loops, ((k, i), (k + 1, i), (k + 1, i + 1), (k, i + 1))):
                loop[uv].uv = (u / 2, v / 7)
    s.add(shape, leaf(), fixed_uv=True)


def plant(root, name, size, count, seed):
    s = Solid(name)
    pot, soil = material("terracotta", "#d98e63", 0.8), material("soil", "#4a3628", 1.0)
    r, h = size * 0.17, size * 0.26
    s.lathe([(0, 0), (r * 0.72, 0), (r * 0.76, 0.004), (r * 0.98, h * 0.80), (r * 1.08, h * 0.81), (r * 1.10, h * 0.99), (r * 1.06, h), (r * 0.96, h), (r * 0.93, h * 0.86)], pot, segments=36)
    s.lathe([(r * 0.95, h * 0.88), (0, h * 0.91)], soil, segments=24)
    chance = random.Random(seed)
    for i in range(count):
        aim = 2.4 * i + chance.uniform(-0.3, 0.3)
        inner = i / count
        blade(s, (r * 0.3 * math.cos(aim), r * 0.3 * math.sin(aim), h * 0.86), aim, size * (0.75 - 0.28 * inner + chance.uniform(-0.05, 0.05)), size * 0.115, 0.30 + 0.62 * inner)
    thing = s.done(root, sharp=60)
    collider(thing, (r * 2, r * 2, h), (0, 0, h / 2))
    return thing


def poster(root, name, width, height, image):
    s = Solid(name)
    s.box((width + 0.03, 0.014, height + 0.03), pale_wood(), (0, -0.007, 0), bevel=0.004)
    s.panel(width, height, material(name, "#ffffff", 0.7, picture=image), (0, -0.0148, 0), turn(x=90))
    return s.done(root)


def clock(root):
    s = Solid("clock")
    s.lathe([(0, 0), (0.150, 0), (0.160, 0.006), (0.162, 0.030), (0.156, 0.036), (0.150, 0.034), (0.148, 0.024)], mint_plastic(), (0, 0, 0), turn(x=90), segments=48)
    s.panel(0.300, 0.300, material("clock_face", "#ffffff", 0.5, picture=clock_face()), (0, -0.0225, 0), turn(x=90), is_round=True)
    thing = s.done(root)
    for name, length, wide, angle, y in (("clock_hour", 0.070, 0.010, -54, -0.025), ("clock_minute", 0.105, 0.007, 72, -0.028)):
        hand = Solid(name)
        hand.box((wide, 0.002, length + 0.02), black_plastic(), (0, 0, length / 2 - 0.01), bevel=0.0008, segments=1)
        hand.done(thing, (0, y, 0), turn(y=angle))
    return thing


def trolley(root):
    """An instrument trolley; its upper shelf is 0.84 m high and fits the tray."""
    s = Solid("trolley")
    for z in (0.26, 0.82):
        s.slab(rounded(0.62, 0.42, 0.02), 0.014, lacquer(), (0, 0, z), bevel=0.003)
        s.tube([(x, y, z + 0.045) for x, y in rounded(0.62, 0.42, 0.03, 4)], 0.005, steel(), 8, closed=True)
    for x in (-0.305, 0.305):
        for y in (-0.205, 0.205):
            s.tube([(x, y, 0.07), (x, y, 0.885)], 0.011, steel(), 14)
            s.ball(0.0125, mint_plastic(), (x, y, 0.886), segments=14)
            s.cylinder(0.030, 0.020, rubber(), (x - 0.010, y, 0.030), turn(y=90), bevel=0.006, segments=20)
            s.tube([(x, y, 0.075), (x, y, 0.035)], 0.007, steel(), 8)
    thing = s.done(root)
    collider(thing, (0.62, 0.42, 0.016), (0, 0, 0.826))
    collider(thing, (0.62, 0.42, 0.016), (0, 0, 0.266), number="_lower")
    for i, (x, y) in enumerate(((-0.305, -0.205), (0.305, -0.205), (-0.305, 0.205), (0.305, 0.205))):
        collider(thing, (0.024, 0.024, 0.89), (x, y, 0.445), number=f"_leg{i + 1}")
    return thing


def waste_bin(root):
    s = Solid("waste_bin")
    s.lathe([(0, 0), (0.120, 0), (0.126, 0.006), (0.140, 0.360), (0.140, 0.366)], lacquer(), segments=40)
    s.lathe([(0.144, 0.360), (0.146, 0.366), (0.140, 0.385), (0.090, 0.402), (0, 0.408)], mint_plastic(), segments=40)
    s.box((0.070, 0.050, 0.012), mint_plastic(), (0, -0.140, 0.022), bevel=0.004)
    thing = s.done(root)
    collider(thing, (0.23, 0.23, 0.40), (0, 0, 0.20))
    return thing


if __name__ == "__main__":
    empty_scene()
    clinic = room()
    door(clinic)
    far, right, left, near = DEPTH / 2, WIDTH / 2, -WIDTH / 2, -DEPTH / 2
    stand(treatment_couch(clinic), 2.10, 2.05, 180)
    stand(curtain(clinic), 2.10, 2.05, 180, 2.55)
    stand(stool(clinic), 0.55, 1.75)
    stand(trolley(clinic), 0.95, 0.35, 0)
    stand(desk(clinic), -2.85, -0.55, 90)
    stand(wall_cabinet(clinic), right, -0.30, -90, 1.72)
    stand(sink(clinic), right - 0.27, -1.85, -90)
    stand(wall_panel(clinic), -0.75, far, 180, 1.75)
    stand(plant(clinic, "plant_tall", 1.15, 17, 1), -3.05, 2.55)
    stand(plant(clinic, "plant_small", 0.36, 13, 2), -3.42, 1.55, 0, 1.062)
    stand(poster(clinic, "eye_chart", 0.48, 0.69, eye_chart()), -2.25, far, 180, 1.70)
    stand(poster(clinic, "poster_heart", 0.42, 0.59, poster_heart()), 1.45, far, 180, 1.75)
    stand(poster(clinic, "poster_tooth", 0.42, 0.59, poster_tooth()), 2.10, far, 180, 1.75)
    stand(clock(clinic), 0.55, far, 180, 2.35)
    stand(waste_bin(clinic), right - 0.22, -1.10)
    export("clinic")
