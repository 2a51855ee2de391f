"""Fits capsules to the patient's skin, so that objects that touch the physical body also touch the visible skin.

The shape of a limb is a list of capsules. Rough initial ones are moved, lengthened and thickened until the skin lies on them. All
values are in metres in the limb's local space.
"""

import struct

import numpy as np

WIDTHS = {"SCALAR": 1, "VEC2": 2, "VEC3": 3, "VEC4": 4, "MAT4": 16}
KINDS = {5121: np.uint8, 5123: np.uint16, 5125: np.uint32, 5126: np.float32}


def numbers(model, binary, index):
    accessor = model["accessors"][index]
    width, count = WIDTHS[accessor["type"]], accessor["count"]
    if "bufferView" not in accessor:
        result = np.zeros((count, width), np.float32)
    else:
        view = model["bufferViews"][accessor["bufferView"]]
        kind = np.dtype(KINDS[accessor["componentType"]])
        start = view.get("byteOffset", 0) + accessor.get("byteOffset", 0)
        result = np.frombuffer(binary, kind, count * width, start).reshape(count, width).copy()
    return result


def skin(model, data):
    """Returns the uncovered skin of `body`: the centres of its triangles in the game's axes, their areas, and the main bone of each."""
    binary = data[20 + struct.unpack("<I", data[12:16])[0] + 8:]
    node = next(n for n in model["nodes"] if n["name"] == "body")
    mesh = model["meshes"][node["mesh"]]
    joints = [model["nodes"][j]["name"] for j in model["skins"][node["skin"]]["joints"]]
    names = mesh["extras"]["targetNames"]
    middles, areas, owners = [], [], []
    for part in mesh["primitives"]:
        points = numbers(model, binary, part["attributes"]["POSITION"])
        for name in ("without_shirt", "without_shorts"):
            points = points + numbers(model, binary, part["targets"][names.index(name)]["POSITION"])
        points = points * (-1, 1, 1)
        weights = np.zeros((len(points), len(joints)))
        which, shares = (numbers(model, binary, part["attributes"][a]) for a in ("JOINTS_0", "WEIGHTS_0"))
        for k in range(4):
            np.add.at(weights, (np.arange(len(points)), which[:, k]), shares[:, k])
        corners = numbers(model, binary, part["indices"]).reshape(-1, 3)
        a, b, c = (points[corners[:, i]] for i in range(3))
        middles.append((a + b + c) / 3)
        areas.append(np.linalg.norm(np.cross(b - a, c - a), axis=1) / 2)
        owners.append(weights[corners].sum(1).argmax(1))
    return np.concatenate(middles), np.concatenate(areas), [joints[i] for i in np.concatenate(owners)]


def distance(points, capsules):
    """Returns the distance of each point to the union of the capsules, negative inside. A capsule consists of centre, radius,
    half the length of its cylinder, and axis."""
    nearest = np.full(len(points), np.inf)
    for x, y, z, radius, half, axis in capsules:
        away = points - (x, y, z)
        axis = int(axis)
        away[:, axis] -= np.clip(away[:, axis], -abs(half), abs(half))
        nearest = np.minimum(nearest, np.linalg.norm(away, axis=1) - radius)
    return nearest


def fit(points, areas, capsules, up, ground):
    """Tries small changes and keeps those that reduce the distance to the skin. Folds, ears and the inside of the mouth count little.
    The capsules stay above the ground, whose height along the direction `up` is given."""
    if len(points) > 1500:
        chosen = np.random.default_rng(1).choice(len(points), 1500, replace=False, p=areas / areas.sum())
        points, areas = points[chosen], np.ones(1500)

    low, high, joint = points.min(0), points.max(0), 0.012

    def cost(shapes):
        d = distance(points, shapes)
        reach = shapes[:, 3:4] + np.abs(shapes[:, 4:5]) * np.eye(3)[shapes[:, 5].astype(int)]
        # Capsules may extend only a little beyond the limb's own skin, into the joint, because the next limb begins there.
        beyond = np.maximum(low - joint - shapes[:, :3] + reach, 0) + np.maximum(shapes[:, :3] + reach - high - joint, 0)
        lowest = shapes[:, :3] @ up - np.abs(shapes[:, 4] * up[shapes[:, 5].astype(int)]) - shapes[:, 3]
        return (areas * np.minimum(np.abs(d), 0.02) ** 2).sum() / areas.sum() + 0.2 * (beyond**2).sum() + 1e-9 * (shapes[:, 3] < 0.005).sum() \
            + 5 * (np.maximum(ground - lowest, 0) ** 2).sum()

    best = np.array(capsules, float)
    least, step = cost(best), 0.02
    while step > 0.0004:
        better = False
        for i in range(len(best)):
            for k in range(5):
                for way in (step, -step):
                    tried = best.copy()
                    tried[i, k] += way
                    if (now := cost(tried)) < least - 1e-12:
                        best, least, better = tried, now, True
        if not better:
            step /= 2
    return best, distance(points, best)
