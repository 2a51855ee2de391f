"""The stage: boards with lamps along their edge, curtains around them, and the hall in front of it."""

import os
import sys

sys.path.insert(0, os.path.dirname(os.path.abspath(__file__)))
from upstairs import *  # noqa: E402,F403

HALL = 7.0  # from the middle to each wall
BOARDS = (-2.5, 2.5, 2.3, 4.9)  # x from, to, z from, to
RISE = 0.4


def velvet(): return material("velvet", "#b3263c", 0.9, both_sides=True)
def brass(): return material("brass", "#e0b25a", 0.3, 1.0)


def drape(s, width, height, at, folds, deep=0.07):
    """A curtain that hangs down from `at`, with folds along the game's x."""
    columns, rows = folds * 10, 6
    shape = bmesh.new()
    uv = shape.loops.layers.uv.new("UVMap")
    points = [[shape.verts.new((width * (i / columns - 0.5), deep * (0.6 + 0.4 * k / rows) * math.sin(2 * math.pi * i / 10 + 0.2 * math.sin(k)), -height * k / rows))
               for i in range(columns + 1)] for k in range(rows + 1)]
    for k in range(rows):
        for i in range(columns):
            face = shape.faces.new((points[k + 1][i], points[k + 1][i + 1], points[k][i + 1], points[k][i]))
            for loop, (u, v) in zip(face.loops, ((i, k + 1), (i + 1, k + 1), (i + 1, k), (i, k))):
                loop[uv].uv = (u / columns, 1 - v / rows)
    s.add(shape, velvet(), game(*at), fixed_uv=True)


def hall(root):
    s = Solid("hall")
    block(s, material("carpet", "#5b5470", 0.95), (-HALL, HALL), (-0.1, 0), (-HALL, HALL))
    for x, z in (((-HALL, -HALL + 0.1), (-HALL, HALL)), ((HALL - 0.1, HALL), (-HALL, HALL)), ((-HALL, HALL), (HALL - 0.1, HALL)), ((-HALL, HALL), (-HALL, -HALL + 0.1))):
        block(s, material("hall_wall", "#8579a8", 0.9), x, (0, 5.2), z)
    block(s, material("hall_ceiling", "#4a4468", 0.95), (-HALL, HALL), (5.2, 5.3), (-HALL, HALL))
    for x in range(-6, 7, 2):
        for z in (HALL - 0.13, -HALL + 0.1):
            block(s, wood(), (x - 0.06, x + 0.06), (0, 5.2), (z, z + 0.03))
    s.done(root, uv_size=1)


def boards(root):
    s = Solid("boards")
    left, right, near, far = BOARDS
    block(s, material("floor_planks", "#ffffff", 0.42, picture=planks()), (left, right), (RISE - 0.04, RISE), (near, far))
    block(s, material("stage_front", "#7d4b34", 0.6), (left + 0.03, right - 0.03), (0, RISE - 0.04), (near + 0.03, far))
    block(s, brass(), (left, right), (RISE - 0.05, RISE - 0.01), (near - 0.02, near), bevel=0.006)
    lamp = material("footlight", "#ffe2a0", 0.5, glow=1.0)
    for i in range(17):
        s.ball(0.035, lamp, game(left + 0.1 + 0.3 * i, RISE - 0.14, near + 0.02), segments=14)
    s.done(root, uv_size=1.6)


def curtains(root):
    s = Solid("curtains")
    drape(s, 9.6, 5.2, (0, 5.2, 5.2), 32)
    for side in (-1, 1):
        drape(s, 1.3, 4.7, (side * 3.15, 4.7, 2.6), 5)
    drape(s, 7.6, 0.8, (0, 4.75, 2.45), 19)
    s.tube([game(-3.9, 4.75, 2.5), game(3.9, 4.75, 2.5)], 0.04, brass(), 12)
    s.box((2.76, 0.03, 1.62), black_plastic(), game(0, 3.1, 5.05), bevel=0.006)  # the frame of the screen
    s.done(root, sharp=80)


if __name__ == "__main__":
    empty_scene()
    stage = node("stage")
    hall(stage)
    boards(stage)
    curtains(stage)
    export("stage")
