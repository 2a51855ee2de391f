"""Pieces that add a loft and a mirror to the clinic: a near wall with an opening for the mirror, a ceiling with a hatch, the room
above, and the ladder that leads there.

They replace `wall_near` and `ceiling` of `clinic`, which the scene has to omit.
"""

import os
import sys

sys.path.insert(0, os.path.dirname(os.path.abspath(__file__)))
import clinic  # noqa: E402
from clinic import *  # noqa: E402,F403

MIRROR_X, MIRROR_WIDTH, MIRROR_LOW, MIRROR_TOP = -0.75, 0.9, 0.1, 2.0
HATCH = (0.7, 1.7, -2.9, -1.95)  # x from, to, z from, to
LADDER_X, LADDER_Z = 1.2, -2.03
FLOOR = HEIGHT + 0.1
LOFT = (-0.8, 3.2, -2.98, 1.2)
LOFT_HEIGHT = 2.3


def block(s, paint, x, y, z, bevel=0):
    """A box. x, y and z are its limits (from, to) along the game's axes."""
    size = (x[1] - x[0], z[1] - z[0], y[1] - y[0])
    s.box(size, paint, game((x[0] + x[1]) / 2, (y[0] + y[1]) / 2, (z[0] + z[1]) / 2), bevel=bevel)


def solid_block(owner, x, y, z, number):
    size = (x[1] - x[0], z[1] - z[0], y[1] - y[0])
    collider(owner, size, game((x[0] + x[1]) / 2, (y[0] + y[1]) / 2, (z[0] + z[1]) / 2), number=number)


def around(hole, outer):
    """Returns the four rectangles between a hole and the rectangle around it: (x from, to), (z from, to)."""
    a, b, c, d = hole
    left, right, near, far = outer
    return [((left, a), (near, far)), ((b, right), (near, far)), ((a, b), (near, c)), ((a, b), (d, far))]


def mirror_wall(root, name="wall_near", z=-DEPTH / 2, facing=0, x=MIRROR_X, width=MIRROR_WIDTH, openings=((2.2, 1.0, 0, 2.1),)):
    """As thin as glass, otherwise the inside of the wall would be visible around the mirror. The colliders have the usual thickness."""
    clinic.WALL = 0.012
    thing = wall(name, WIDTH + 2 * WALL, (*openings, (-x, width, MIRROR_LOW, MIRROR_TOP)))
    clinic.WALL = WALL
    thing.parent = root
    for part in thing.children:
        part.scale.y *= WALL / 0.012
        part.location.y = WALL / 2
    stand(thing, 0, z, facing)
    frame = Solid("mirror_frame")
    middle, high = (MIRROR_LOW + MIRROR_TOP) / 2, MIRROR_TOP - MIRROR_LOW
    for side in (-1, 1):
        frame.box((0.05, 0.035, high + 0.1), wood(), (side * (width / 2 + 0.005), -0.012, middle), bevel=0.006)
        frame.box((width - 0.04, 0.035, 0.05), wood(), (0, -0.012, middle + side * (high / 2 + 0.005)), bevel=0.006)
    stand(frame.done(root, uv_size=1), x, z, facing)


def hatch(root):
    s = Solid("ceiling")
    paint, planks_ = material("ceiling_paint", "#fbfaf6", 0.95), material("floor_planks", "#ffffff", 0.42, picture=planks())
    edge = (-WIDTH / 2 - WALL, WIDTH / 2 + WALL, -DEPTH / 2 - WALL, DEPTH / 2 + WALL)
    for x, z in around(HATCH, edge):
        block(s, paint, x, (HEIGHT, HEIGHT + 0.08), z)
    for x, z in around(HATCH, LOFT):
        block(s, planks_, x, (HEIGHT + 0.08, FLOOR), z)
    a, b, c, d = HATCH
    for x, z in around((a + 0.03, b - 0.03, c + 0.03, d - 0.03), HATCH):
        block(s, wood(), x, (HEIGHT - 0.02, FLOOR + 0.004), z, bevel=0.004)
    thing = s.done(root, uv_size=1.6)
    for i, (x, z) in enumerate(around(HATCH, edge), 1):
        solid_block(thing, x, (HEIGHT, FLOOR), z, f"_{i}")
    return thing


def loft(root):
    s = Solid("loft")
    boards = pale_wood()
    left, right, near, far = LOFT
    top = FLOOR + LOFT_HEIGHT
    window_x, window_z = (0.8, 1.8), far
    sides = [((left - 0.1, left), (near, far)), ((right, right + 0.1), (near, far)), ((left - 0.1, right + 0.1), (near - 0.1, near))]
    for x, z in sides:
        block(s, boards, x, (FLOOR - 0.06, top), z)  # ends above the ceiling of the room below, where it would be visible
    for x, y in (((left - 0.1, window_x[0]), (FLOOR, top)), ((window_x[1], right + 0.1), (FLOOR, top)),
                 (window_x, (FLOOR, FLOOR + 0.9)), (window_x, (FLOOR + 1.8, top))):
        block(s, boards, x, y, (far, far + 0.1))
    for i in range(1, 12):  # the seams between the boards
        y = FLOOR + 0.2 * i
        block(s, wood(), (left, left + 0.004), (y, y + 0.008), (near, far))
        block(s, wood(), (right - 0.004, right), (y, y + 0.008), (near, far))
        for x in ((left, right),) if not 0.9 <= 0.2 * i < 1.8 else ((left, window_x[0]), (window_x[1], right)):
            block(s, wood(), x, (y, y + 0.008), (far - 0.004, far))
    block(s, material("ceiling_paint"), (left - 0.1, right + 0.1), (top, top + 0.1), (near - 0.1, far + 0.1))
    for i in range(4):
        z = near + 0.5 + 1.05 * i
        block(s, wood(), (left, right), (top - 0.14, top), (z, z + 0.1), bevel=0.006)
    thing = s.done(root, uv_size=1)
    for i, (x, z) in enumerate([*sides, ((left - 0.1, right + 0.1), (far, far + 0.1))], 1):
        solid_block(thing, x, (FLOOR - 0.1, top), z, f"_{i}")
    view = material("park_view", "#ffffff", 1.0, glow=0.9, picture=outside())
    w = window("loft_window", 1.0, 0.9, view)
    w.parent = root
    stand(w, sum(window_x) / 2, window_z, 180, FLOOR + 1.35)
    rug = Solid("rug")
    rug.slab(rounded(1.5, 1.1, 0.2, 8), 0.012, material("rug", "#e8a08c", 0.95), bevel=0.004)
    stand(rug.done(root), 1.2, -0.4, 0, FLOOR)


def ladder(root, x=LADDER_X, z=LADDER_Z, top=FLOOR):
    s, handrails = Solid("ladder"), Solid("handrails")
    for side in (-1, 1):
        s.box((0.04, 0.05, top), wood(), (side * 0.27, 0, top / 2), bevel=0.006)
        handrails.tube([(side * 0.36, -0.16, top), (side * 0.36, -0.16, top + 0.45), (side * 0.36, -0.20, top + 0.5),
                        (side * 0.36, -0.72, top + 0.5), (side * 0.36, -0.76, top + 0.45), (side * 0.36, -0.76, top)], 0.014, steel(), 12)
    thing = s.done(root, uv_size=1)
    stand(thing, x, z)
    handrails.done(thing)
    for i in range(1, int(top / 0.3) + 1):
        rung = Solid(f"rung_{i}")
        rung.tube([(-0.27, 0, 0), (0.27, 0, 0)], 0.017, pale_wood(), 16)
        made = rung.done(thing, (0, 0, 0.3 * i))
        collider(made, (0.5, 0.035, 0.035))
    for name, side in (("rail_left", 1), ("rail_right", -1)):
        rail = node(name, thing, (side * 0.36, -0.46, top + 0.5))
        collider(rail, (0.035, 0.6, 0.035))


if __name__ == "__main__":
    empty_scene()
    upstairs = node("upstairs")
    mirror_wall(upstairs)
    hatch(upstairs)
    loft(upstairs)
    ladder(upstairs)
    export("upstairs")
