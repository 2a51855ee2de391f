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


def width(along, angle):
    """Returns the radius of the coat's sleeve, which is wider towards the elbow and has soft creases at the hand."""
    crease = 0.0013 * np.sin(along * 110 + 2 * np.sin(angle * 2 + 1)) * ramp(along, 0.07, 0.09) * (1 - ramp(along, 0.10, 0.15))
    return 0.0335 + (along - 0.05) * 0.06 + crease


def sleeve(p):
    """The coat's cuff, a ring. The rest of the sleeve is `fading`."""
    along = p[:, 1]
    around = np.hypot(p[:, 0] / 1.08, p[:, 2] / 0.92)
    wide = width(along, np.arctan2(p[:, 2], p[:, 0]))
    outer = np.maximum(np.abs(along - 0.076) - 0.018, around - wide) - 0.004
    seam = np.hypot(around - 0.0385, along - 0.076) - 0.0009
    return np.minimum(carve(outer, around - wide + 0.0005, 0.003), seam)


def lining(p):
    """Closes the cuff behind the glove, because players who reach for the floor see it from behind."""
    along = p[:, 1]
    return np.maximum(np.abs(along - 0.090) - 0.003, np.hypot(p[:, 0] / 1.08, p[:, 2] / 0.92) - 0.0310 - (along - 0.05) * 0.06) - 0.001


FADING = np.linspace(0.070, 0.260, 39)  # a ring every 5 mm


def fading(segments=40):
    """The rest of the sleeve, which fades out towards the elbow, because the player has no arms."""
    along, angle = np.meshgrid(FADING, np.arange(segments) * 2 * np.pi / segments, indexing="ij")

    def place(along, angle):
        radius = width(along, angle) + 0.0055
        return np.stack([radius * 1.08 * np.cos(angle), along, radius * 0.92 * np.sin(angle)], -1).reshape(-1, 3)

    points, small = place(along, angle), 1e-4
    normals = np.cross(place(along + small, angle) - points, place(along, angle + small) - points)
    normals /= np.linalg.norm(normals, axis=1)[:, None]
    ring, k = np.meshgrid(np.arange(len(FADING) - 1), np.arange(segments), indexing="ij")
    a, b = (ring * segments + k).ravel(), (ring * segments + (k + 1) % segments).ravel()
    triangles = np.concatenate([np.stack([a, a + segments, b], 1), np.stack([b, a + segments, b + segments], 1)])
    part = (points[:, 1] - FADING[0]) / (FADING[-1] - FADING[0])
    return points, triangles, normals, np.stack([np.full(len(part), 0.5), 0.01 + 0.98 * part], 1)[triangles]


def fading_cloth():
    made = material("coat_cloth_end", roughness=0.95)
    part = np.linspace(0, 1, 64)
    pixels = np.ones((64, 4, 4))
    pixels[..., :3] = (0.969, 0.973, 0.973)
    pixels[..., 3] = (ramp(part, 0.02, 0.08) * (1 - ramp(part, 0.25, 0.98)))[:, None]
    node = made.node_tree.nodes.new("ShaderNodeTexImage")
    node.image = picture("coat_cloth_end", pixels)
    shader = made.node_tree.nodes["Principled BSDF"]
    made.node_tree.links.new(node.outputs["Color"], shader.inputs["Base Color"])
    made.node_tree.links.new(node.outputs["Alpha"], shader.inputs["Alpha"])
    made.blend_method = "BLEND"
    return made


def flat_uv(points, triangles, normals):
    """Projects the palm onto the left half of the texture, and the back of the hand onto the right half."""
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
        ("sleeve", sleeve, (steps((-0.060, 0.0015), 0.060), steps((0.045, 0.0015), 0.110), steps((-0.060, 0.0015), 0.060)), 2600, material("coat_cloth", "#f7f8f8", 0.95)),
        ("lining", lining, (steps((-0.060, 0.003), 0.060), steps((0.076, 0.002), 0.104), steps((-0.055, 0.003), 0.055)), 200, material("coat_lining", "#d5d9da", 0.95)),
        ("sleeve_end", None, None, None, fading_cloth()),
    ):
        if field:
            points, triangles, normals = flesh(field, lattice, target)
            uvs = flat_uv(points, triangles, normals)
        else:
            points, triangles, normals, uvs = fading()
        if not left:
            points, normals, triangles, uvs = points * mirror, normals * mirror, triangles[:, ::-1], uvs[:, ::-1]
        thing = object_with_normals(f"{side}_{name}", points, triangles, normals, uvs, [paint])
        if name == "glove":
            weights, names = bone_weights(points, triangles, bones, rounds=5)
        else:
            weights, names = np.ones((len(points), 1)), [f"{prefix} Hand"]
        bind_to_bones(thing, armature, weights, names)
        print(side, name, len(points), "vertices")
    export(f"hand_{side}")


if __name__ == "__main__":
    for side in ("left", "right"):
        if wanted(side):
            make(side)
