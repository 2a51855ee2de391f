"""The player's hands in thin gloves, with the cuff of a white coat."""

import os
import sys

sys.path.insert(0, os.path.dirname(os.path.abspath(__file__)))
from flesh import *  # noqa: E402,F403
from shapes import *  # noqa: E402,F403
import hand  # noqa: E402


def glove(p):
    d = blend(hand.hand(p), hand.wrist(p, vec(0.002, 0.078, -0.001), 0.0285), 0.016)
    # The cuff: a little wider than the wrist, with a rolled rim.
    around = np.hypot((p[:, 0] - 0.001) / 1.12, (p[:, 2] + 0.001) / 0.90)
    rim = np.hypot(around - 0.0265, p[:, 1] - 0.054) - 0.0019
    folds = 0.0007 * np.sin(p[:, 1] * 420 + 2.5 * np.sin(np.arctan2(p[:, 2], p[:, 0]) * 3)) * ramp(p[:, 1], 0.004, 0.022) * (1 - ramp(p[:, 1], 0.040, 0.052))
    return blend(d - folds, rim, 0.002)


def sleeve(p):
    """A coat's cuff, open at the hand and rounded off where the arm would go on: one often looks down at that end."""
    along = p[:, 1]
    around = np.hypot(p[:, 0] / 1.08, p[:, 2] / 0.92)
    crease = 0.0013 * np.sin(along * 110 + 2 * np.sin(np.arctan2(p[:, 2], p[:, 0]) * 2 + 1)) * ramp(along, 0.07, 0.09)
    wide = 0.0335 + (along - 0.05) * 0.06 + crease
    outer = np.maximum(np.abs(along - 0.120) - 0.062, around - wide) - 0.004
    outer = blend(outer, ellipsoid(p, vec(0, 0.165, 0), (0.0435, 0.034, 0.0370)), 0.012)
    seam = np.hypot(around - 0.0385, along - 0.076) - 0.0009
    return np.minimum(carve(outer, np.maximum(around - wide + 0.0005, along - 0.130), 0.003), seam)


def lining(p):
    """Closes the cuff, well inside it, where it is dark."""
    along = p[:, 1]
    return np.maximum(np.abs(along - 0.120) - 0.012, np.hypot(p[:, 0] / 1.08, p[:, 2] / 0.92) - 0.0310 - (along - 0.05) * 0.06) - 0.001


def flat_uv(points, triangles, normals):
    """Back and palm side by side, as if the hand lay on a table."""
    back = normals[triangles].mean(1)[:, 2] > 0
    low, high = points.min(0), points.max(0)
    uv = (points[:, :2] - low[:2]) / (high - low)[:2].max()
    corners = uv[triangles] * 0.48
    corners[back, :, 0] += 0.51
    return corners


def make(side):
    empty_scene()
    left = side == "left"
    mirror = np.array([1.0 if left else -1.0, 1, 1])
    prefix = "Bip001 L" if left else "Bip001 R"
    bones = hand.bones(prefix, lambda p: p * mirror, lambda d: d * mirror)
    armature = skeleton(f"player01_{side}hand_1", bones)
    for name, field, lattice, target, paint in (
        ("glove", glove, (steps((-0.085, 0.0011), 0.065), steps((-0.205, 0.0011), 0.092), steps((-0.075, 0.0011), 0.036)), 9000, material("nitrile", "#6fa8dc", 0.42)),
        ("sleeve", sleeve, (steps((-0.060, 0.0015), 0.060), steps((0.045, 0.0015), 0.210), steps((-0.060, 0.0015), 0.060)), 2600, material("coat_cloth", "#f7f8f8", 0.95)),
        ("lining", lining, (steps((-0.060, 0.003), 0.060), steps((0.095, 0.003), 0.145), steps((-0.055, 0.003), 0.055)), 200, material("coat_lining", "#2f6f78", 0.95)),
    ):
        points, triangles, normals = flesh(field, lattice, target)
        uvs = flat_uv(points, triangles, normals)
        if not left:
            points, normals, triangles, uvs = points * mirror, normals * mirror, triangles[:, ::-1], uvs[:, ::-1]
        thing = thing_of(f"{side}_{name}", points, triangles, normals, uvs, [paint])
        if name == "glove":
            weights, names = weigh(points, triangles, bones, rounds=5)
        else:
            weights, names = np.ones((len(points), 1)), [f"{prefix} Hand"]
        dress(thing, armature, weights, names)
        print(side, name, len(points), "vertices")
    export(f"hand_{side}")


if __name__ == "__main__":
    for side in ("left", "right"):
        if wanted(side):
            make(side)
