"""The shape and the joints of a left hand, shared by the patient and the player.

Axes: origin at the wrist, fingers along -y, back of the hand along z, thumb towards -x (in the game: fingers forward, back up,
thumb to the right). A right hand is mirrored in x.
"""

import numpy as np

from flesh import Bone, blend, chain, ellipsoid, limb, sphere, vec

FINGERS = ("thumb", "index", "middle", "ring", "pinky")

# For each finger: position of its root, direction seen from above (degrees from straight ahead, + away from the thumb), lengths
# of its bones, radii at its joints and tip, and bends of its joints at rest (degrees).
SHAPE = {
    "index": ((-0.0275, -0.0850, 0.0035), -4, (0.0430, 0.0260, 0.0170), (0.0104, 0.0094, 0.0085, 0.0075), (10, 14, 4)),
    "middle": ((-0.0040, -0.0890, 0.0055), -1, (0.0470, 0.0295, 0.0175), (0.0106, 0.0096, 0.0086, 0.0076), (12, 16, 10)),
    "ring": ((0.0190, -0.0840, 0.0030), 4, (0.0430, 0.0280, 0.0175), (0.0102, 0.0092, 0.0083, 0.0074), (15, 18, 11)),
    "pinky": ((0.0395, -0.0745, -0.0015), 10, (0.0345, 0.0205, 0.0160), (0.0092, 0.0082, 0.0075, 0.0067), (17, 18, 11)),
}
THUMB = (((-0.0210, -0.0200, -0.0080), (-0.0470, -0.0500, -0.0170), (-0.0610, -0.0790, -0.0225), (-0.0680, -0.1000, -0.0260)),
         (0.0150, 0.0120, 0.0108, 0.0090))


def finger(name):
    """Returns the positions of the joints from root to tip, the radii, and the direction in which each bone bends."""
    if name == "thumb":
        points = [vec(*p) for p in THUMB[0]]
        return points, list(THUMB[1]), [vec(0.62, 0.25, -0.75)] * 3
    start, aim, lengths, radii, bends = SHAPE[name]
    points, palms, down = [vec(*start)], [], 0.0
    a = np.radians(aim)
    for length, bend in zip(lengths, bends):
        down += np.radians(bend)
        ahead = vec(np.sin(a) * np.cos(down), -np.cos(a) * np.cos(down), -np.sin(down))
        palms.append(vec(-np.sin(a) * np.sin(down), np.cos(a) * np.sin(down), -np.cos(down)))
        points.append(points[-1] + ahead * length)
    return points, list(radii), palms


def bones(prefix, place=lambda p: p, turn=lambda d: d, parent=None):
    """Returns the hand's bones. `prefix` is "Bip001 L" or "Bip001 R"; `place` and `turn` convert points and directions to the
    figure's space."""
    root = f"{prefix} Hand"
    result = [Bone(root, parent, place(vec(0, 0, 0)), place(vec(0, -0.080, 0.001)), turn(vec(0, 0, -1)), 0.022, 0.012)]
    for number, name in enumerate(FINGERS):
        points, radii, palms = finger(name)
        above = root
        for i in range(3):
            bone = f"{prefix} Finger{number}{i or ''}"
            end = points[i + 1] if i < 2 else points[3] - (points[3] - points[2]) * 0.1
            result.append(Bone(bone, above, place(points[i]), place(end), turn(palms[i]), radii[i] * 0.9, 0.0045 if name != "thumb" else 0.006))
            above = bone
        tip = points[3] + (points[3] - points[2]) / np.linalg.norm(points[3] - points[2]) * radii[3]
        result.append(Bone(f"{prefix} Finger{number}Nub", above, place(tip), place(tip * 2 - points[3]), turn(palms[2]), skin=False))
    return result


def fingers(p):
    """Returns the distances to each finger separately, so that neighbouring fingers never merge."""
    result = []
    for name in FINGERS:
        points, radii, palms = finger(name)
        d = chain(p, points, radii)
        for i in (1, 2):  # knuckles
            d = blend(d, sphere(p, points[i] - palms[i] * radii[i] * 0.12, radii[i] * 0.94), 0.005)
        pad = (points[2] + 2 * points[3]) / 3 + palms[2] * radii[3] * 0.16
        d = blend(d, sphere(p, pad, radii[3] * 1.0), 0.005)
        result.append(d)
    return result


def nail_spots():
    """Yields the centre, normal, direction to the tip and half width of each nail."""
    for name in FINGERS:
        points, radii, palms = finger(name)
        ahead = (points[3] - points[2]) / np.linalg.norm(points[3] - points[2])
        yield points[3] - palms[2] * radii[3] + ahead * radii[3] * 0.05, -palms[2], ahead, radii[3] * 0.74


def palm(p):
    d = None
    for name, wrist_x in (("index", -0.0165), ("middle", -0.0045), ("ring", 0.0080), ("pinky", 0.0190)):
        start = vec(*SHAPE[name][0])
        bone = limb(p, vec(wrist_x, -0.012, 0.000), start + vec(0, 0.004, -0.0025), 0.0145, 0.0112 if name != "pinky" else 0.0100)
        d = bone if d is None else blend(d, bone, 0.012)
    d = blend(d, ellipsoid(p, vec(-0.0265, -0.0380, -0.0110), vec(0.0165, 0.0290, 0.0140)), 0.014)  # ball of the thumb
    d = blend(d, ellipsoid(p, vec(0.0260, -0.0350, -0.0070), vec(0.0140, 0.0300, 0.0130)), 0.014)
    return d


def hand(p):
    body = palm(p)
    result = None
    for name, d in zip(FINGERS, fingers(p)):
        d = blend(body, d, 0.014 if name == "thumb" else 0.0075)
        result = d if result is None else np.minimum(result, d)
    return result


def wrist(p, back, radius):
    """The flattened end of the forearm, from the wrist to the point `back` behind it."""
    return limb(p, vec(0.001, -0.010, -0.001), back, 0.0205, radius, (vec(0, 0, 1), 0.80))
