"""Pieces that the loft room adds to those of the clinic: a far wall with an opening for the mirror, a low loft with its ladder,
and walls above the clinic's, so that players can stand on the loft."""

import os
import sys

sys.path.insert(0, os.path.dirname(os.path.abspath(__file__)))
from upstairs import *  # noqa: E402,F403

HIGH = 2.0
TOP = 4.4
PLACE = (1.0, WIDTH / 2, 1.7, DEPTH / 2)  # x from, to, z from, to


def platform(root):
    s = Solid("loft")
    left, right, near, far = PLACE
    block(s, material("floor_planks", "#ffffff", 0.42, picture=planks()), (left, right), (HIGH - 0.03, HIGH), (near, far))
    for z in (near, (near + far) / 2 - 0.04, far - 0.08):
        block(s, wood(), (left, right), (HIGH - 0.15, HIGH - 0.03), (z, z + 0.08), bevel=0.006)
    for x in (left, right - 0.08):
        block(s, wood(), (x, x + 0.08), (HIGH - 0.15, HIGH - 0.03), (near, far), bevel=0.006)
    block(s, wood(), (left, left + 0.08), (0, HIGH - 0.15), (far - 0.08, far), bevel=0.006)
    solid_block(s.done(root, uv_size=1.6), (left, right), (HIGH - 0.1, HIGH), (near, far), "")


def above(root):
    s = Solid("above")
    x, z = WIDTH / 2, DEPTH / 2
    for ax, az in (((-x - WALL, -x), (-z, z)), ((x, x + WALL), (-z, z)), ((-x - WALL, x + WALL), (-z - WALL, -z)), ((-x - WALL, x + WALL), (z, z + WALL))):
        block(s, wall_paint(), ax, (HEIGHT, TOP), az)
    for ax, az in (((-x, -x + 0.02), (-z, z)), ((x - 0.02, x), (-z, z)), ((-x, x), (-z, -z + 0.02)), ((-x, x), (z - 0.02, z))):
        block(s, pale_wood(), ax, (HEIGHT - 0.02, HEIGHT + 0.03), az, bevel=0.004)
    block(s, material("ceiling_paint", "#fbfaf6", 0.95), (-x - WALL, x + WALL), (TOP, TOP + 0.1), (-z - WALL, z + WALL))
    thing = s.done(root, uv_size=1)
    for i, (ax, az) in enumerate((((-x - WALL, -x), (-z, z)), ((x, x + WALL), (-z, z)), ((-x, x), (-z - WALL, -z)), ((-x, x), (z, z + WALL))), 1):
        solid_block(thing, ax, (HEIGHT, TOP), az, f"_{i}")


if __name__ == "__main__":
    empty_scene()
    room = node("loft_room")
    mirror_wall(room, "wall_far", DEPTH / 2, 180, 0, 1.4, ())
    above(room)
    platform(room)
    ladder(room, 2.0, 1.62, HIGH)
    export("loft")
