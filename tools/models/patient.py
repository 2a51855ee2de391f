"""The patient: a friendly adult in clinic clothes, 1.72 m tall, with a face, fingers, and two simplified copies for larger distances."""

import os
import sys

import numpy as np

sys.path.insert(0, os.path.dirname(os.path.abspath(__file__)))
from flesh import *  # noqa: E402,F403
from shapes import *  # noqa: E402,F403
import face  # noqa: E402
import hand  # noqa: E402
from moves import RATE, add_clips  # noqa: E402

FLIP = vec(-1, 1, 1)

# ---------------------------------------------------------------- joints (left side)

SHOULDER = vec(0.1520, 0.0140, 1.3740)
ELBOW = SHOULDER + 0.262 * vec(0.640, 0.020, -0.768)
WRIST = ELBOW + 0.238 * vec(0.618, -0.130, -0.775)
HIP, KNEE, ANKLE, BALL = vec(0.0880, 0.0060, 0.9000), vec(0.0960, -0.0040, 0.4900), vec(0.0990, 0.0200, 0.0880), vec(0.1060, -0.1080, 0.0220)

_ahead = (WRIST - ELBOW) / np.linalg.norm(WRIST - ELBOW)
_back = vec(0.775, -0.03, 0.62)
_back -= _ahead * (_back @ _ahead)
_back /= np.linalg.norm(_back)
HAND = np.stack([np.cross(-_ahead, _back), -_ahead, _back], 1)  # converts from the hand's local space to the figure's
HAND_SIZE = 0.96


def hand_place(p):
    return WRIST + HAND @ (np.asarray(p) * HAND_SIZE)


def bones():
    front, back = vec(0, -1, 0), vec(0, 1, 0)
    spine = [
        Bone("Bip001 Pelvis", None, (0, 0.010, 0.945), (0, 0.010, 1.040), front, 0.120, 0.035),
        Bone("Bip001 Spine", "Bip001 Pelvis", (0, 0.010, 1.050), (0, 0.012, 1.175), front, 0.115, 0.035),
        Bone("Bip001 Spine1", "Bip001 Spine", (0, 0.012, 1.185), (0, 0.018, 1.385), front, 0.115, 0.035),
        Bone("Bip001 Neck", "Bip001 Spine1", (0, 0.020, 1.420), (0, 0.012, 1.500), front, 0.050, 0.015),
        Bone("Bip001 Head", "Bip001 Neck", (0, 0.010, 1.515), (0, 0.005, 1.660), front, 0.070, 0.015),
        Bone("xiaba02", "Bip001 Head", face.JAW, (0, -0.085, 1.500), (0, 0, -1), skin=False),
        Bone("shetou", "xiaba02", face.TONGUE, face.TONGUE - vec(0, 0.015, 0), (0, 0, 1), skin=False),
    ]
    sides = []
    for letter, mirror in (("L", vec(1, 1, 1)), ("R", FLIP)):
        name = f"Bip001 {letter} "
        def bone(part, parent, head, tail, bend, *rest, **more):
            sides.append(Bone(name + part, parent if parent.startswith("Bip001") else name + parent, head * mirror, tail * mirror, bend * mirror, *rest, **more))
        bone("Clavicle", "Bip001 Spine1", vec(0.022, 0.006, 1.385), SHOULDER - vec(0.02, 0, 0), vec(0, -1, 0), 0.045, 0.03)
        bone("UpperArm", "Clavicle", SHOULDER, ELBOW, vec(0, -1, 0), 0.042, 0.020)
        bone("Forearm", "UpperArm", ELBOW, WRIST, vec(0, -1, 0), 0.034, 0.014)
        sides.extend(hand.bones(f"Bip001 {letter}", lambda p: hand_place(p) * mirror, lambda d: (HAND @ d) * mirror, name + "Forearm"))
        bone("Thigh", "Bip001 Pelvis", HIP, KNEE, vec(0, -1, 0), 0.070, 0.035)
        bone("Calf", "Thigh", KNEE, ANKLE, vec(0, 1, 0), 0.046, 0.018)
        bone("Foot", "Calf", ANKLE, BALL, vec(0, 0, 1), 0.034, 0.014)
        bone("Toe0", "Foot", BALL, BALL + vec(0, -0.050, 0), vec(0, 0, 1), 0.022, 0.010)
    eyes = []
    for letter, mirror in (("l", vec(1, 1, 1)), ("r", FLIP)):
        eyes.append(Bone(f"yanqiu_{letter}_root", "Bip001 Head", face.EYE * mirror, (0, 0, 0), front, skin=False))
        eyes.append(Bone(f"yanpi_{letter}_root", "Bip001 Head", face.EYE * mirror, (0, 0, 0), front, skin=False))
        eyes.append(Bone(f"yanpi_{letter}_up", f"yanpi_{letter}_root", face.EYE * mirror, (0, 0, 0), front, skin=False))
        eyes.append(Bone(f"yanpi_{letter}_low", f"yanpi_{letter}_root", face.EYE * mirror, (0, 0, 0), front, skin=False))
    return spine + sides + eyes


def upright(place, tilt=0.0):
    """Returns axes that match the game's: x right, y up, z forward, rotated about x by `tilt` degrees."""
    a = np.radians(tilt)
    m = np.eye(4)
    m[:3, 1], m[:3, 2], m[:3, 3] = vec(0, np.sin(a), np.cos(a)), vec(0, -np.cos(a), np.sin(a)), place
    return m


def eye_frames():
    """Returns the axes of eyeballs, which look along their z, and of eyelids, which rotate about the eye's centre and are closed
    without a rotation."""
    frames = {}
    for letter, mirror in (("l", vec(1, 1, 1)), ("r", FLIP)):
        for part, tilt in (("yanqiu_{}_root", 0), ("yanpi_{}_root", 0), ("yanpi_{}_up", face.UPPER - face.SHUT), ("yanpi_{}_low", face.LOWER - face.SHUT)):
            frames[part.format(letter)] = upright(face.EYE * mirror, tilt)
    return frames


# ---------------------------------------------------------------- body

def trunk(p):
    d = ellipsoid(p, vec(0, 0.012, 0.945), (0.149, 0.106, 0.115))
    d = blend(d, ellipsoid(p, vec(0, 0.002, 1.080), (0.125, 0.097, 0.150)), 0.06)
    d = blend(d, ellipsoid(p, vec(0, 0.014, 1.250), (0.142, 0.107, 0.165)), 0.06)
    d = blend(d, limb(p, vec(0, 0.020, 1.368), SHOULDER + vec(-0.022, 0.002, -0.010), 0.058, 0.038), 0.05)
    d = blend(d, ellipsoid(p, vec(0.066, -0.058, 1.290), (0.070, 0.034, 0.048)), 0.050)
    d = blend(d, ellipsoid(p, vec(0.068, 0.062, 0.905), (0.078, 0.066, 0.080)), 0.05)
    return blend(d, limb(p, vec(0.016, 0.028, 1.466), vec(0.114, 0.020, 1.384), 0.031, 0.025), 0.045)


def neck(p):
    return limb(p, vec(0, 0.024, 1.400), vec(0, 0.014, 1.530), 0.0530, 0.0480)


def arm(p):
    d = limb(p, SHOULDER, ELBOW, 0.0450, 0.0385)
    d = blend(d, sphere(p, SHOULDER + vec(0.000, 0, -0.016), 0.0500), 0.03)
    fore = limb(p, ELBOW, WRIST, 0.0380, 0.0250)
    fore = blend(fore, ellipsoid(p, ELBOW + 0.070 * _ahead, (0.0405, 0.038, 0.062), (np.cross(_ahead, _back), _back, _ahead)), 0.03)
    return blend(d, fore, 0.02)


def leg(p):
    d = limb(p, HIP, KNEE, 0.0830, 0.0530)
    d = blend(d, limb(p, KNEE, ANKLE, 0.0490, 0.0310), 0.03)
    return blend(d, ellipsoid(p, KNEE + vec(0.001, 0.024, -0.115), (0.049, 0.045, 0.110)), 0.04)


def foot(p):
    d = sphere(p, ANKLE + vec(0, 0.022, -0.052), 0.0345)
    d = blend(d, limb(p, ANKLE + vec(0, -0.006, -0.022), BALL + vec(0, 0, 0.006), 0.0350, 0.0260), 0.03)
    d = blend(d, ellipsoid(p, BALL + vec(0.002, 0.012, 0.002), (0.0425, 0.040, 0.0210)), 0.025)
    for i, (x, reach, r) in enumerate(((-0.0270, 0.058, 0.0135), (-0.0075, 0.057, 0.0098), (0.0095, 0.050, 0.0092), (0.0245, 0.041, 0.0086), (0.0375, 0.029, 0.0080))):
        root = BALL + vec(x * 0.92, -0.016 + 0.20 * max(x, 0), -0.004)
        d = blend(d, limb(p, root, BALL + vec(x, -reach, r - 0.0215), r, r), 0.0035)
    return np.maximum(d, 0.0015 - p[:, 2])


def palm_frame(p):
    return (p - WRIST) @ HAND / HAND_SIZE


def left_half(p):
    """Evaluates only the body parts near each point, because distant parts have no effect there."""
    d = np.full(len(p), 1.0)

    def part(test, shape, k):
        if test.any():
            d[test] = blend(d[test], shape(p[test]), k)

    x, z = p[:, 0], p[:, 2]
    part((z > 0.70) & (z < 1.56) & (x < 0.32), trunk, 0.001)
    part((z > 1.36) & (x < 0.16), neck, 0.045)
    part((z > 1.44) & (x < 0.16), face.head, 0.030)
    part((x > 0.06) & (z > 0.90), arm, 0.040)
    part((z < 1.06) & (x < 0.26), leg, 0.045)
    part((z < 0.20) & (x < 0.26), foot, 0.025)
    reach = np.linalg.norm(p - hand_place((0, -0.085, 0)), axis=1)
    part(reach < 0.17, lambda q: hand.hand(palm_frame(q)) * HAND_SIZE, 0.018)
    return d


def body(p):
    return left_half(np.abs(p) * vec(1, 0, 0) + p * vec(0, 1, 1))


def lattice():
    """Returns grid lines that are close together at face, fingers and toes, and closest between the lips."""
    xs = steps((0, 0.0014), (0.105, 0.0060), (0.420, 0.0022), 0.660)
    xs = np.concatenate([-xs[:0:-1], xs])
    ys = steps((-0.200, 0.0025), (-0.118, 0.0014), (-0.045, 0.0022), (0.060, 0.005), 0.160)
    zs = steps((-0.004, 0.0025), (0.060, 0.007), (0.800, 0.0024), (1.030, 0.006), (1.460, 0.0020), (1.524, 0.0006), (1.544, 0.0014), (1.635, 0.004), 1.735)
    return xs, ys, zs


def mirrored(p):
    return np.stack([np.abs(p[:, 0]), p[:, 1], p[:, 2]], 1)


def importance(p):
    """Returns how important small triangles are at each point: most at the eyes and the mouth, then in the rest of the face and
    at the hands."""
    q = mirrored(p)
    eyes = 1 - ramp(np.linalg.norm(q - face.EYE - vec(0, -0.012, 0), axis=1), 0.014, 0.030)
    mouth = 1 - ramp(np.linalg.norm((p - face.MOUTH) * vec(0.8, 0.6, 1), axis=1), 0.012, 0.030)
    front = 0.70 * ramp(-p[:, 1], 0.02, 0.06) * ramp(p[:, 2], 1.46, 1.49) * (1 - ramp(p[:, 2], 1.64, 1.67))
    hands = 0.30 * ramp(q[:, 0], 0.44, 0.47)
    bare = np.where(unseen(p) > 0, 0, np.where((q[:, 0] > 0.20) & (p[:, 2] > 0.75), 0.45, 0.25))  # bruises need vertices, mostly on the arms
    return np.maximum.reduce([eyes, mouth, front, hands, bare])


# ---------------------------------------------------------------- clothes and hair

def cloth_body(p):
    """The body below the shirt: trunk, base of the neck and upper arms, with smooth transitions."""
    q = mirrored(p)
    chest = blend(trunk(q), neck(q), 0.045)
    return blend(chest, limb(q, SHOULDER, ELBOW, 0.0460, 0.0430), 0.045)


def down_arm(p):
    q = mirrored(p)
    along = (ELBOW - SHOULDER) / np.linalg.norm(ELBOW - SHOULDER)
    return (q - SHOULDER) @ along


def shirt(p):
    d = cloth_body(p)
    loose = 0.0100 + 0.014 * ramp(1.22 - p[:, 2], 0, 0.28) * (np.abs(p[:, 0]) < 0.25) + 0.009 * ramp(down_arm(p), 0.05, 0.16)
    angle = np.arctan2(p[:, 0], -p[:, 1])
    folds = 0.0026 * np.sin(angle * 7 + 3 * np.sin(p[:, 2] * 9)) * ramp(1.15 - p[:, 2], 0, 0.22)
    folds += 0.0013 * np.sin(p[:, 2] * 70 + 5 * p[:, 0] + 3 * np.sin(angle * 3)) * ramp(1.30 - p[:, 2], 0, 0.1)
    return blend(d - loose - folds, shorts(p) - 0.0140 + 0.05 * ramp(p[:, 2], 0.97, 1.04), 0.020)  # over the shorts


def shirt_ends(p):
    """The openings of the shirt: hem, sleeves, and a round neck with a V at the front."""
    x = np.abs(p[:, 0])
    sleeve = np.minimum(down_arm(p) - 0.150, x - 0.205 - 0.050 * ramp(1.15 - p[:, 2], 0, 0.1))  # not the hips
    return np.maximum.reduce([0.930 - p[:, 2], sleeve, collar(p)])


def collar(p):
    lift = np.outer(0.55 * np.clip(p[:, 1], 0, 0.1), vec(0, 0, 1))  # higher at the nape
    neck = 0.0870 - np.linalg.norm((p - lift - vec(0, 0.002, 1.474)) / vec(1.0, 1.10, 1.0), axis=1)
    notch = np.minimum((p[:, 2] - 1.325) * 0.50 - np.abs(p[:, 0]) * 0.87, -0.02 - p[:, 1])
    return np.maximum(neck, notch)


FORK = 0.815  # height at which the trouser legs separate
WAIST = 0.940  # above it the skin belongs to the shirt, below to the shorts


def shorts(p):
    q = mirrored(p)
    d = blend(np.maximum(trunk(q), p[:, 2] - 1.06), limb(q, HIP + vec(0.004, 0, 0.02), KNEE + vec(0.008, 0, 0), 0.0840, 0.0620), 0.025)
    angle = np.arctan2(q[:, 0] - 0.09, -q[:, 1])
    folds = 0.0022 * np.sin(angle * 5 + 4 * p[:, 2]) * ramp(0.88 - p[:, 2], 0, 0.2)
    loose = 0.011 * ramp(0.90 - p[:, 2], 0, 0.28) * (1 - 0.8 * ramp(p[:, 1], 0, 0.05))  # tight at the back; otherwise a seat would intersect them
    return d - 0.0070 - loose - folds


def shorts_ends(p):
    return np.maximum(0.600 - p[:, 2], p[:, 2] - 0.985)


def hair(p):
    q = mirrored(p)
    skull = ellipsoid(q, vec(0, 0.014, 1.6390), (0.0775, 0.0950, 0.0860))
    skull = blend(skull, ellipsoid(q, vec(0, 0.010, 1.600), (0.070, 0.080, 0.075)), 0.03)
    # Strands run from the parting on the figure's left over the head.
    parting = vec(0.032, -0.050, 1.725)
    r = p - parting
    turn_ = np.arctan2(r[:, 1] + 0.02, r[:, 0])
    sweep = np.sin(turn_ * 17 + 2.2 * np.sin(turn_ * 5) + np.linalg.norm(r, axis=1) * 18)
    back = np.sin(np.arctan2(p[:, 0], p[:, 1]) * 21 + 1.5 * np.sin(p[:, 2] * 60))
    top = ramp(p[:, 2], 1.655, 1.690)
    thick = 0.0065 + 0.0085 * ramp(p[:, 2], 1.61, 1.70) + 0.0075 * ramp(-p[:, 1], 0.02, 0.07) * top
    grooves = 0.0017 * sweep * top + 0.0011 * back * (1 - top)
    shell = skull - thick - grooves
    y = p[:, 1]
    line = np.interp(y, [-0.120, -0.086, -0.066, -0.048, -0.034, -0.022, -0.008, 0.006, 0.020, 0.034, 0.046, 0.062, 0.110],
                     [1.688, 1.684, 1.672, 1.654, 1.628, 1.606, 1.604, 1.626, 1.634, 1.626, 1.598, 1.560, 1.548])
    d = carve(shell, (p[:, 2] - line) * 0.75, 0.014)
    # The fringe: thick strands that are swept to the figure's right.
    for start, mid, end, radius in (((0.030, -0.070, 1.704), (0.000, -0.096, 1.695), (-0.046, -0.086, 1.672), 0.0135),
                                    ((0.034, -0.060, 1.716), (0.000, -0.090, 1.714), (-0.052, -0.076, 1.688), 0.0135),
                                    ((0.034, -0.070, 1.706), (0.046, -0.078, 1.694), (0.060, -0.062, 1.668), 0.0105),
                                    ((0.028, -0.050, 1.722), (-0.020, -0.074, 1.722), (-0.064, -0.048, 1.690), 0.0130)):
        path = [np.array(c) for c in curve([start, mid, end], 4)]
        lock = np.full(len(p), 1.0)
        for i in range(len(path) - 1):
            t0, t1 = i / (len(path) - 1), (i + 1) / (len(path) - 1)
            lock = np.minimum(lock, limb(p, path[i], path[i + 1], radius * (1 - 0.75 * t0**2), radius * (1 - 0.75 * t1**2)))
        d = blend(d, lock, 0.005)
    return d


# ---------------------------------------------------------------- the skin's texture

SIZE = 1024
# Regions of the texture: left, bottom, right, top.
PLACES = {"head": (0.005, 0.505, 0.600, 0.995), "inside": (0.605, 0.505, 0.650, 0.995), "trunk": (0.660, 0.505, 0.990, 0.750),
          "under nose": (0.665, 0.765, 0.765, 0.825), "under lip": (0.785, 0.765, 0.925, 0.825), "mouth": (0.660, 0.835, 0.990, 0.995),
          "arm L": (0.005, 0.005, 0.170, 0.485), "arm R": (0.190, 0.005, 0.355, 0.485), "leg L": (0.375, 0.005, 0.555, 0.485), "leg R": (0.575, 0.005, 0.755, 0.485),
          "hand L": (0.775, 0.255, 0.995, 0.485), "hand R": (0.775, 0.005, 0.995, 0.235)}


def inside_head(p):
    """Returns how deep each point is in the mouth, a nostril, an ear or behind an eyelid, in metres."""
    result = np.zeros(len(p))
    test = (p[:, 2] > 1.50) & (p[:, 2] < 1.64)
    result[test] = -evaluate(lambda q: face.head(q, False), mirrored(p[test]))
    return result


def in_mouth(p):
    return (np.abs(p[:, 2] - 1.532) < 0.0150) & (np.abs(p[:, 0]) < 0.0260) & (p[:, 1] < -0.015)


def in_nose(p):
    return (inside_head(p) > 0.0012) & (np.abs(p[:, 0]) < 0.0150) & (p[:, 1] < -0.075) & (p[:, 2] > 1.548) & (p[:, 2] < 1.580)


def region(p):
    """Returns the region of each triangle, given by its centre: 0 head, 1 trunk, 2 arm, 3 leg, 4 hand, 5 inside the head, 6 in
    the mouth."""
    q = mirrored(p)
    on_arm = (q - SHOULDER) @ vec(0.640, 0.020, -0.768) > 0.022
    hand_ = palm_frame(q)[:, 1] < -0.004
    result = np.where(p[:, 2] > 1.478, 0, 1)
    result = np.where((q[:, 0] > 0.14) & on_arm & (p[:, 2] > 0.75), np.where(hand_, 4, 2), result)
    result = np.where((p[:, 2] < 0.86) & (q[:, 0] < 0.30), 3, result)
    return np.where((result == 0) & (inside_head(p) > 0.0024), np.where(in_mouth(p), 6, 5), result)


def below(triangles, down):
    """Returns which triangles are below or in the nose, and which are below the lower lip. They have regions of their own,
    because they would overlap in a projection from the front."""
    middle = mirrored(triangles.mean(1))
    ahead = (middle[:, 1] < -0.084) & (down > 0.3)
    nose = ahead & (middle[:, 0] < 0.019) & (np.abs(middle[:, 2] - 1.556) < 0.008) | in_nose(middle)
    x = np.abs(triangles[:, :, 0])
    off_lip = face.mouth_line(x) - triangles[:, :, 2] > 0.0095 * np.clip(1 - (x / 0.0262) ** 2, 0, 1) ** 0.6
    return nose, ahead & (middle[:, 0] < 0.028) & (np.abs(middle[:, 2] - 1.518) < 0.008) & off_lip.all(1)


def around(p, axis_x, axis_y, front=-1):
    """Returns the angle around a vertical axis as 0 to 1. The front is at 0.5, and the seam at the back."""
    return 0.5 + np.arctan2(p[:, 0] - axis_x, front * (p[:, 1] - axis_y)) / (2 * np.pi)


def skin_uv(points, triangles, normals):
    middle = points[triangles].mean(1)
    kind, left = region(middle), middle[:, 0] > 0
    for k, those in enumerate(below(points[triangles], -normals[triangles].mean(1)[:, 2])):
        kind[those & ((kind == 0) | (kind == 5))] = 7 + k
    uv = np.zeros((len(triangles), 3, 2))
    corners = points[triangles].reshape(-1, 3)
    q = mirrored(corners)
    height = corners[:, 2]

    turn_ = around(corners, 0, 0.0) * 2 - 1
    head = np.stack([turn_, (height - 1.470) / 0.262], 1)
    chest = np.stack([around(corners, 0, 0.01), (height - 0.83) / 0.66], 1)
    along = (WRIST - SHOULDER) / np.linalg.norm(WRIST - SHOULDER)
    r = q - SHOULDER
    side = vec(-along[2], 0, along[0])
    sleeve = np.stack([0.5 + np.arctan2(r @ side, -r[:, 1]) / (2 * np.pi), (r @ along) / 0.53], 1)
    shin = np.stack([around(q, 0.094, 0.005), height / 0.88], 1)
    h = palm_frame(q)
    fingers = np.stack([(h[:, 0] + 0.085) / 0.150 * 0.48, (-h[:, 1] + 0.002) / 0.195], 1)
    fingers[:, 0] += 0.51 * np.repeat((normals[triangles].mean(1) * np.where(left, 1, -1)[:, None] ** vec(1, 0, 0)) @ HAND[:, 2] > 0, 3)

    cave = np.stack([0.5 + corners[:, 0] / 0.19, (height - 1.500) / 0.140], 1)
    r = corners - vec(0, -0.060, 1.532)
    mouth = np.stack([around(r, 0, 0), 0.5 + np.arctan2(r[:, 2], np.hypot(r[:, 0], r[:, 1])) / np.pi], 1)
    nose, lip = (np.stack([0.5 + corners[:, 0] / wide, (corners[:, 1] + 0.117) / deep], 1) for wide, deep in ((0.042, 0.036), (0.062, 0.036)))
    for k, (name, flat) in enumerate((("head", head), ("trunk", chest), ("arm", sleeve), ("leg", shin), ("hand", fingers), ("inside", cave), ("mouth", mouth), ("under nose", nose), ("under lip", lip))):
        flat = flat.reshape(-1, 3, 2).copy()
        if k < 4 or k == 6:  # a triangle across the seam continues beyond the edge
            wide = 2 if k == 0 else 1
            first = flat[:, :1, 0]
            flat[:, :, 0] -= np.round((flat[:, :, 0] - first) / wide) * wide
        if k == 0:  # the face gets more space than the back of the head
            u = np.clip(flat[:, :, 0], -1.15, 1.15)
            flat[:, :, 0] = 0.5 + 0.5 * (1.75 * u - 0.75 * u * np.abs(u)) / 1.03
        elif k < 4 or k == 6:
            flat[:, :, 0] = 0.06 + 0.88 * flat[:, :, 0]
        for letter, here in (("L", left), ("R", ~left)):
            box = PLACES.get(name) or PLACES[f"{name} {letter}"]
            mine = (kind == k) & here
            uv[mine] = np.array(box[:2]) + np.clip(flat[mine], 0, 1) * (np.array(box[2:]) - box[:2])
    return uv


SKIN = vec(0.950, 0.785, 0.690)


def skin_colour(p):
    """Returns the sRGB colour of each point, and an alpha value that falls from 1 to 0.6 where eyebrows grow. The game draws
    eyebrows in the colour of the character's hair."""
    q = mirrored(p)
    colour = np.ones((len(p), 3)) * SKIN

    def tint(fraction, rgb):
        colour[:] = colour * (1 - fraction[:, None]) + vec(*rgb) * fraction[:, None]

    def spot(middle, size):
        return np.exp(-(((q - middle) / size) ** 2).sum(1))

    is_head = p[:, 2] > 1.46
    q2 = p * 90
    patches = np.sin(q2[:, 0] + 2 * np.sin(q2[:, 1] * 0.7)) * np.sin(q2[:, 1] * 0.8 + 1.5 * np.sin(q2[:, 2] * 0.6)) * np.sin(q2[:, 2] * 0.9 + np.sin(q2[:, 0] * 0.5))
    tint(0.10 * np.maximum(patches, 0), (0.88, 0.52, 0.42))  # natural variation of the skin's colour
    tint(0.06 * np.maximum(-patches, 0), (0.98, 0.86, 0.70))
    tint(0.20 * spot(face.EYE + vec(0, -0.024, 0.0125), vec(0.019, 0.02, 0.0065)), (0.74, 0.46, 0.38))  # shadows below the eyebrows
    tint(0.22 * spot(face.EYE + vec(-0.004, -0.020, -0.0150), vec(0.016, 0.02, 0.0045)), (0.74, 0.46, 0.42))
    tint(0.30 * spot(vec(0.043, -0.068, 1.5680), vec(0.018, 0.03, 0.014)), (0.93, 0.50, 0.43))
    tint(0.22 * spot(vec(0, -0.113, 1.5660), vec(0.014, 0.012, 0.011)), (0.92, 0.50, 0.42))
    tint(0.22 * ramp(q[:, 0], 0.080, 0.090) * (is_head & (q[:, 0] < 0.12)), (0.90, 0.48, 0.42))
    for joint, size in ((ELBOW + vec(0, 0.03, 0), 0.03), (KNEE + vec(0, -0.05, 0), 0.035), (ANKLE + vec(0, 0.05, -0.05), 0.03)):
        tint(0.22 * spot(joint, vec(size, size, size)), (0.88, 0.50, 0.42))
    # Lips
    x = q[:, 0]
    r = np.clip(1 - (x / 0.0262) ** 2, 0, 1) ** 0.6
    rise = p[:, 2] - face.mouth_line(x)
    lip = (1 - ramp(rise / np.maximum(r, 0.02), 0.0058, 0.0078)) * (1 - ramp(-rise / np.maximum(r, 0.02), 0.0070, 0.0094)) * (x < 0.0262) * (p[:, 1] < -0.070)
    tint(0.50 * lip, (0.78, 0.40, 0.37))
    tint(0.55 * (1 - ramp(np.abs(rise), 0.0006, 0.0019)) * (x < face.MOUTH_HALF) * (p[:, 1] < -0.070), (0.48, 0.20, 0.18))  # the line between the lips
    tint(0.95 * ramp(inside_head(p), 0.0015, 0.0065) * in_mouth(p), (0.46, 0.15, 0.15))
    nostril = limb(q, face.NOSTRIL + vec(0.0004, -0.0010, -0.0060), face.NOSTRIL + vec(-0.0010, 0.0180, 0.0110), 0.0, 0.0)
    tint(0.60 * (1 - ramp(nostril, 0.0024, 0.0056)), (0.60, 0.34, 0.30))
    tint(0.90 * in_nose(p) * ramp(inside_head(p), 0.0012, 0.0050), (0.28, 0.12, 0.10))
    # Lids: a dark line of lashes along the upper one, a faint one below
    e = q - face.EYE
    up, side, middle = face.lids(e)
    close = (np.linalg.norm(e, axis=1) < face.EYE_RADIUS + 0.0045) & (e[:, 1] < 0) & (np.abs(side) < face.CORNER + 3)
    over = up - face.UPPER * middle**0.8
    tint(0.90 * close * (1 - ramp(over, 3.5, 7.5)) * (over > -12) * (up > 0), (0.20, 0.12, 0.10))
    under = face.LOWER * middle**0.8 - up
    tint(0.40 * close * (1 - ramp(under, 2, 6)) * (under > -10) * (up < 0), (0.55, 0.30, 0.26))
    # Brows
    bx = (x - 0.0135) / 0.0400
    arch = 1.6365 + 0.0090 * np.sin(np.clip(bx, 0, 1) * 2.3) - 0.0040 * bx
    thick = 0.0056 * np.clip(1.10 - bx, 0.15, 1) * (0.45 + 0.55 * ramp(bx, -0.08, 0.25))
    brow = (1 - ramp(np.abs(p[:, 2] - arch), thick * 0.30, thick * 1.30 + 1e-5)) * ramp(bx, -0.10, 0.06) * (1 - ramp(bx, 0.90, 1.04)) * (p[:, 1] < -0.035)
    brow *= 0.80 + 0.20 * np.sin(x * 2600 - (p[:, 2] - arch) * 1900)  # single hairs
    tint(0.85 * brow, (0.29, 0.18, 0.12))
    # Nails
    h = palm_frame(q)
    for spot_, out, ahead, half in hand.nail_spots():
        d = h - spot_
        across = np.cross(out, ahead)
        egg = np.hypot(d @ across / half, d @ ahead / (half * 1.25))
        tint(0.65 * (1 - ramp(egg, 0.85, 1.0)) * (np.abs(d @ out) < 0.0035), (0.97, 0.78, 0.73))
    return np.concatenate([colour, 1 - 0.4 * np.minimum(1.5 * brow, 1)[:, None]], 1)


def paint(name, points, triangles, uvs, colour, plain):
    """Draws a texture, triangle by triangle. Each pixel gets the colour of its point on the surface. Where triangles overlap, the
    outermost one is visible."""
    middle = points[triangles].mean(1)
    order = np.argsort(-middle[:, 1] - 20 * np.maximum(inside_head(middle), 0), kind="stable")
    place = np.zeros((SIZE, SIZE, 3))
    known = np.zeros((SIZE, SIZE), bool)
    for (a, b, c), corners in zip(points[triangles[order]], uvs[order] * SIZE - 0.5):
        low, high = np.floor(corners.min(0)).astype(int) - 1, np.ceil(corners.max(0)).astype(int) + 2
        low, high = np.maximum(low, 0), np.minimum(high, SIZE)
        if (high <= low).any():
            continue
        (x0, y0), (x1, y1), (x2, y2) = corners
        area = (x1 - x0) * (y2 - y0) - (x2 - x0) * (y1 - y0)
        if abs(area) < 1e-9:
            continue
        ys, xs = np.mgrid[low[1] : high[1], low[0] : high[0]]
        v = ((xs - x0) * (y2 - y0) - (x2 - x0) * (ys - y0)) / area
        w = ((x1 - x0) * (ys - y0) - (xs - x0) * (y1 - y0)) / area
        rim = 1.2 / max(np.sqrt(abs(area)), 1e-3)
        hit = (v >= -rim) & (w >= -rim) & (v + w <= 1 + rim)
        firm = (v >= 0) & (w >= 0) & (v + w <= 1)
        take = firm | (hit & ~known[ys, xs])
        spot = a + v[..., None] * (b - a) + w[..., None] * (c - a)
        place[ys[take], xs[take]] = spot[take]
        known[ys[firm], xs[firm]] = True
    seen = np.abs(place).sum(2) > 0
    image = np.ones((SIZE, SIZE, len(plain))) * plain
    image[seen] = colour(place[seen])
    return picture(name, image, jpeg=True)


def eye_picture():
    size = 256
    y, x = (np.mgrid[0:size, 0:size] + 0.5) / size * 2 - 1
    r, a = np.hypot(x, y), np.arctan2(y, x)
    image = np.ones((size, size, 3)) * vec(0.975, 0.965, 0.955)
    iris = 0.350

    def tint(fraction, rgb):
        image[:] = image * (1 - fraction[..., None]) + np.asarray(rgb) * fraction[..., None]

    tint(0.5 * ramp(r, 0.60, 1.0), (0.93, 0.72, 0.68))
    rays = 0.5 + 0.25 * np.sin(a * 23 + 2 * np.sin(a * 7)) + 0.25 * np.sin(a * 41)
    tint(1 - ramp(r, iris - 0.025, iris + 0.02), (0.13, 0.22, 0.26))
    tint(1 - ramp(r, iris - 0.08, iris - 0.03), (0.24, 0.46, 0.54))
    tint((1 - ramp(r, iris - 0.17, iris - 0.04)) * rays * 0.7, (0.48, 0.72, 0.74))
    tint(1 - ramp(r, 0.145, 0.165), (0.02, 0.02, 0.03))
    tint(0.55 * ramp(y, 0.05, 0.45), (0.30, 0.24, 0.25))  # the upper lid's shadow
    tint(0.95 * (1 - ramp(np.hypot(x + 0.11, y - 0.12), 0.050, 0.075)), (1, 1, 1))
    return picture("eye", image)


GOWN = vec(0.62, 0.82, 0.84)
GOWN_PLACES = {"trunk": (0.005, 0.005, 0.995, 0.565), "collar": (0.005, 0.575, 0.995, 0.612), "arm L": (0.005, 0.630, 0.345, 0.995), "arm R": (0.355, 0.630, 0.695, 0.995),
               "top L": (0.705, 0.630, 0.845, 0.995), "top R": (0.855, 0.630, 0.995, 0.995)}

GOWN_PLAIN = (0.35, 0.62)  # texture coordinates of an area without a pattern


def lining(garment_, field):
    """Returns which triangles are on the inner side of the cloth."""
    points, triangles, normals = garment_
    return (normals * surface_normals(field, points, 0.0015)).sum(1)[triangles].max(1) < 0


def on_sleeve(p):
    q = mirrored(p)
    return (limb(q, SHOULDER, ELBOW, 0.050, 0.044) < trunk(q)) & (down_arm(p) > 0.010)


def around_arm(p):
    """Returns the angle around the upper arm as 0 to 1. The seam is below the arm."""
    along = (ELBOW - SHOULDER) / np.linalg.norm(ELBOW - SHOULDER)
    ahead_ = vec(0, -1, 0) + along * along[1]
    ahead_ /= np.linalg.norm(ahead_)
    r = mirrored(p) - SHOULDER
    return 0.5 + np.arctan2(r @ ahead_, r @ np.cross(ahead_, along)) / (2 * np.pi)


def gown_uv(points, triangles):
    """Returns the texture coordinates of the unrolled shirt: the trunk, the collar as a band above it, both sleeves, and the
    shoulders as seen from above."""
    middle, corners = points[triangles].mean(1), points[triangles].reshape(-1, 3)
    a, b, c = (points[triangles[:, i]] for i in range(3))
    facing = np.cross(b - a, c - a)
    facing /= np.maximum(np.linalg.norm(facing, axis=1, keepdims=True), 1e-12)
    left = middle[:, 0] > 0
    top = (np.abs(facing[:, 2]) > 0.62) & (middle[:, 2] > 1.340) & (down_arm(middle) < 0.090)
    sleeve = on_sleeve(middle) & ~top
    rim = collar(corners)
    band = rim.reshape(-1, 3).max(1) > -0.012
    top, sleeve = top & ~band, sleeve & ~band
    uv = np.zeros((len(triangles), 3, 2))
    body_ = np.stack([around(corners, 0, 0.01), (corners[:, 2] - 0.90) / 0.56], 1)
    arm_ = np.stack([around_arm(corners), (down_arm(corners) + 0.050) / 0.22], 1)
    top_ = np.stack([(np.abs(corners[:, 0]) - 0.030) / 0.230, (corners[:, 1] + 0.130) / 0.270], 1)
    band_ = np.stack([around(corners, 0, 0.01), (rim + 0.028) / 0.032], 1)
    for mine, flat, box in ((~sleeve & ~top & ~band, body_, "trunk"), (band, band_, "collar"), (sleeve & left, arm_, "arm L"), (sleeve & ~left, arm_, "arm R"), (top & left, top_, "top L"), (top & ~left, top_, "top R")):
        uv[mine] = in_box(flat, GOWN_PLACES[box], not box.startswith("top"))[mine]
    return uv


def in_box(flat, box, is_closed=True):
    """Moves texture coordinates from 0 to 1 into a part of the texture. `is_closed`: x is an angle around the cloth."""
    flat = flat.reshape(-1, 3, 2).copy()
    if is_closed:
        flat[:, :, 0] -= np.round(flat[:, :, 0] - flat[:, :1, 0])  # a triangle across the seam continues beyond the edge
        flat[:, :, 0] = 0.04 + 0.92 * flat[:, :, 0]
    low, high = np.array(box[:2]), np.array(box[2:])
    return low + np.clip(flat, 0, 1) * (high - low)


SHORTS_PLACES = {"L": (0.005, 0.005, 0.490, 0.325), "R": (0.510, 0.005, 0.995, 0.325)}
SHORTS_LINING = (0.5, 0.9)


def shorts_uv(garment_):
    """Returns the texture coordinates of the shorts: each half is unrolled around its leg. They have no pattern, but players can
    draw on them."""
    points, triangles, _ = garment_
    corners, is_left = points[triangles].reshape(-1, 3), points[triangles].mean(1)[:, 0] > 0
    flat = np.stack([around(mirrored(corners), HIP[0], 0.005), (corners[:, 2] - 0.590) / 0.410], 1)
    uv = np.where(is_left[:, None, None], *(in_box(flat, SHORTS_PLACES[side]) for side in "LR"))
    uv[lining(garment_, shorts)] = SHORTS_LINING
    return uv


def dots():
    """Rows of dots around trunk and sleeves, none of them cut by a hem or a seam."""
    spots = []
    for row, z in enumerate(np.arange(0.962, 1.46, 0.052)):
        for i in range(12):
            a = 2 * np.pi * (i + 0.5 * (row % 2)) / 12
            spots.append(vec(0.17 * np.sin(a), 0.01 - 0.12 * np.cos(a), z))
    along = (ELBOW - SHOULDER) / np.linalg.norm(ELBOW - SHOULDER)
    for mirror in (vec(1, 1, 1), FLIP):
        for row, far in enumerate((0.018, 0.066, 0.114)):
            for i in range(6):
                a = 2 * np.pi * (i + 0.5 * (row % 2)) / 6
                side = np.cross(along, vec(0, 1, 0))
                spots.append((SHOULDER + along * far + 0.06 * (np.cos(a) * vec(0, -1, 0) + np.sin(a) * side / np.linalg.norm(side))) * mirror)
    spots = move_to_surface(shirt, np.array(spots), 30, 0.01)
    kept = []
    for spot in spots[(shirt_ends(spots) < -0.022) & (np.abs(shirt(spots)) < 0.002)]:
        if all(np.linalg.norm(spot - other) > 0.040 for other in kept):
            kept.append(spot)
    return np.array(kept)


def gown_colour(p):
    """Dots, and a darker band along the hems."""
    centres = dots()
    far = np.min([np.linalg.norm(p - centre, axis=1) for centre in centres], axis=0)
    fraction = (1 - ramp(far, 0.0068, 0.0082))[:, None]
    colour = GOWN * (1 - fraction) + vec(0.94, 0.98, 0.98) * fraction
    band = ramp(shirt_ends(p), -0.0115, -0.0100)[:, None]
    return colour * (1 - band) + vec(0.36, 0.62, 0.68) * band


# ---------------------------------------------------------------- places for tools

def on_skin(name, bone, near):
    """An attachment point on the bare skin, with y out of the body and z up along the skin."""
    place = move_to_surface(body, near[None], 12, 0.02)
    return name, bone, place[0], surface_normals(body, place, 0.004)[0], vec(0, 0, 1)


def places():
    """Yields the name, bone and position of each attachment point, and the directions of its y and z axes in the game."""
    out, ahead_ = vec(0, 0, 1), vec(0, -1, 0)
    yield "kouqiang_virtual", "Bip001 Head", vec(0, -0.0900, 1.5330), out, ahead_  # z out of the mouth
    yield "tofa_virtual", "Bip001 Head", vec(0, 0.014, 1.6390), out, ahead_
    yield "hat_virtual", "Bip001 Head", vec(0, 0.010, 1.7250), out, ahead_
    yield "glasses_virtual", "Bip001 Head", vec(0, -0.0950, 1.6020), out, ahead_
    yield "tooth_node", "Bip001 Head", vec(0.0075, -0.0830, 1.5368), out, ahead_  # an upper tooth next to the centre
    yield on_skin("zhongjizhu_virtual", "Bip001 Spine1", vec(0, 0.13, 1.25))
    yield on_skin("heart_node", "Bip001 Spine1", vec(0.045, -0.12, 1.275))
    yield on_skin("belly_node", "Bip001 Spine", vec(0, -0.12, 1.085))
    points, _, palms = hand.finger("index")
    for letter, mirror in (("l", vec(1, 1, 1)), ("r", FLIP)):
        bone = f"Bip001 {letter.upper()} "
        tip = (points[3] - points[1]) / np.linalg.norm(points[3] - points[1])
        yield f"pinch_{letter}_virtual", bone + "Finger12", hand_place(points[3] - tip * 0.0125) * mirror, HAND @ -palms[2] * mirror, HAND @ tip * mirror
        yield f"bpmonitor_node_{letter}", bone + "Forearm", (ELBOW + 0.095 * _ahead) * mirror, _back * mirror, _ahead * mirror
        # Tools are inserted into the head along y.
        into = vec(-0.0014, 0.0190, 0.0170)
        yield on_skin(f"lung_node_{letter}", "Bip001 Spine1", vec(0.07, 0.13, 1.29) * mirror)
        yield on_skin(f"buttock_node_{letter}", "Bip001 Pelvis", vec(0.068, 0.14, 0.905) * mirror)
        yield f"ear_{letter}_virtual", "Bip001 Head", vec(0.0830, 0.0165, 1.5700) * mirror, out, ahead_  # the lobe
        yield f"nostril_{letter}", "Bip001 Head", (face.NOSTRIL + vec(0.0004, -0.0010, -0.0060)) * mirror, into / np.linalg.norm(into) * mirror, ahead_
        yield f"ear_canal_{letter}", "Bip001 Head", (face.CANAL + vec(0.004, 0, 0)) * mirror, vec(-1, 0, 0) * mirror, ahead_


def mark_places(armature):
    for name, bone, place, up, ahead_ in places():
        up = up / np.linalg.norm(up)
        ahead_ = ahead_ - up * (up @ ahead_)
        ahead_ = ahead_ / np.linalg.norm(ahead_)
        spot = node(name)
        spot.parent, spot.parent_type, spot.parent_bone = armature, "BONE", bone
        m = Matrix.Identity(4)  # without rotation, the game's y axis of a node is along z, and its z axis along -y
        for row in range(3):
            m[row][0], m[row][1], m[row][2], m[row][3] = np.cross(-ahead_, up)[row], -ahead_[row], up[row], place[row]
        bpy.context.view_layer.update()
        spot.matrix_world = m


# ---------------------------------------------------------------- putting it together

def heel_weights(points, weights, names):
    """Transfers weight from the calves to the feet below the ankles, because the heels are as near to the one as to the other."""
    below = np.clip((0.095 - points[:, 2]) / 0.040, 0, 1)
    for side in "LR":
        calf, foot = (names.index(f"Bip001 {side} {part}") for part in ("Calf", "Foot"))
        moved = weights[:, calf] * below**2 * (3 - 2 * below)
        weights[:, calf] -= moved
        weights[:, foot] += moved
    return weights


def face_weights(points, weights, names):
    """Transfers weight from the head to the jaw and the eyelids where they move the skin."""
    names = names + ["xiaba02", "yanpi_l_up", "yanpi_l_low", "yanpi_r_up", "yanpi_r_low"]
    head = weights[:, names.index("Bip001 Head")].copy()
    neck = weights[:, names.index("Bip001 Neck")].copy()
    jaw = face.jaw_weights(points) * (points[:, 2] > 1.44) * (np.abs(points[:, 0]) < 0.09)
    shares = [jaw, *face.lid_weights(points, True), *face.lid_weights(points, False)]
    moved = np.clip(np.stack(shares, 1), 0, 1)
    moved /= np.maximum(moved.sum(1, keepdims=True), 1)
    weights = np.concatenate([weights, moved * head[:, None]], 1)
    weights[:, names.index("Bip001 Head")] = head * (1 - moved.sum(1))
    weights[:, names.index("Bip001 Neck")] = neck
    return weights, names


def cloth_weights(points, givers, weights):
    """Returns the bone weights of the skin below the cloth. Where the trouser legs separate, the cloth follows both legs;
    below that, each trouser leg follows only its own leg."""
    x = np.maximum(np.abs(points[:, 0]), 0.012)
    width = 0.0005 + 0.030 * ramp(points[:, 2], FORK - 0.010, FORK + 0.060)
    left = ramp(points[:, 0], -width, width)[:, None]
    sides = [nearest_weights(np.stack([s * x, points[:, 1], points[:, 2]], 1), givers, weights) for s in (1, -1)]
    return sides[0] * left + sides[1] * (1 - left)


def shirt_weights(shirt_, givers, shorts_, names, rounds):
    """The lower end of the shirt follows the shorts below it, the rest follows the skin. A raised thigh pushes the shirt up only
    in front."""
    points, triangles = shirt_[:2]
    fraction = ramp(points[:, 2], 0.985, 1.060)[:, None]
    weights = cloth_weights(points, *givers) * fraction + nearest_weights(points, *shorts_) * (1 - fraction)
    behind = ramp(points[:, 1], -0.070, -0.010)
    for side in "LR":
        thigh = names.index(f"Bip001 {side} Thigh")
        weights[:, names.index("Bip001 Pelvis")] += weights[:, thigh] * behind
        weights[:, thigh] *= 1 - behind
    return smooth(weights, triangles, rounds)


def on_trunk(points):
    return (np.abs(points[:, 0]) < 0.30) & (points[:, 2] < 1.46)


def covered(points, first=0.0, last=0.045):
    """Returns how deep the skin is below the shirt and below the shorts: 0 up to `first` metres behind the hem, 1 from `last` metres on."""
    return np.stack([ramp(-ends(points), first, last) * on_trunk(points) for ends in (shirt_ends, shorts_ends)], 1)


def unseen(points):
    """Returns which skin is always hidden, even from a view into sleeves and trouser legs: 0 visible, 1 hidden by the shirt, 2 by
    the shorts."""
    collar = (points[:, 2] > 1.30) & (np.abs(points[:, 0]) < 0.19)  # tight, and moves up with a raised arm
    deep = np.where(points[:, 2] < 1.0, points[:, 2] > 0.690, shirt_ends(points) < np.where(collar, -0.035, -0.06)) & on_trunk(points)
    return np.where(deep, np.where(points[:, 2] > WAIST, 1, 2), 0)


def tucked(points):
    """Returns how far the skin is pressed in below the shirt and below the shorts, so that it never shows through them."""
    depth = covered(points, 0.012).max(1) * 0.013
    upper = ramp(points[:, 2], WAIST - 0.02, WAIST + 0.02)
    return depth * upper, depth * (1 - upper)


def ball(middle, radius, rows, columns):
    """Returns an eyeball: vertices, triangles, normals, and texture coordinates that are projected from the front."""
    points, triangles = [vec(0, -1, 0)], []
    for i in range(1, rows):
        a = np.pi * i / rows
        for k in range(columns):
            b = 2 * np.pi * k / columns
            points.append(vec(np.sin(a) * np.cos(b), -np.cos(a), np.sin(a) * np.sin(b)))
    points.append(vec(0, 1, 0))
    for k in range(columns):
        j = (k + 1) % columns
        triangles.append((0, 1 + k, 1 + j))
        for i in range(rows - 2):
            a, b, c, d = (1 + i * columns + k, 1 + i * columns + j, 1 + (i + 1) * columns + j, 1 + (i + 1) * columns + k)
            triangles += [(a, d, c), (a, c, b)]
        triangles.append((len(points) - 1, 1 + (rows - 2) * columns + j, 1 + (rows - 2) * columns + k))
    normals, triangles = np.array(points), np.array(triangles)
    outward = np.cross(normals[triangles[:, 1]] - normals[triangles[:, 0]], normals[triangles[:, 2]] - normals[triangles[:, 0]])
    inward = (outward * normals[triangles].mean(1)).sum(1) < 0
    triangles[inward] = triangles[inward][:, ::-1]
    reach = np.arccos(np.clip(-normals[:, 1], -1, 1)) / (np.pi / 2)
    aim = np.arctan2(normals[:, 2], normals[:, 0])
    uv = 0.5 + 0.5 * np.stack([np.cos(aim), np.sin(aim)], 1) * np.minimum(reach, 1)[:, None]
    bulge = 1 + 0.035 * (1 - ramp(reach, 0.30, 0.55))[:, None]
    return middle + normals * radius * bulge, triangles, normals, uv[triangles]


def teeth():
    """Yields the upper and the lower row: its shape, the box around it, and whether it moves with the jaw. The upper row is as wide
    as a smile and rises to its corners. At rest, its ends and its upper edge are inside the flesh."""
    for (wide, deep, back), z, r, rise, lower in (((0.0275, 0.0345, -0.0500), 1.5372, 0.0063, 5, 0), ((0.0190, 0.0225, -0.0620), 1.5272, 0.0030, 0, 1)):
        spots = [(wide * np.sin(a), back - deep * np.cos(a)) for a in np.linspace(-1.45, 1.45, 15)]
        arc = [vec(x, y, z + rise * x * x) for x, y in spots]
        yield (lambda p, arc=arc, r=r: np.minimum.reduce([limb(p, arc[i], arc[i + 1], 0.0017, 0.0017, (vec(0, 0, 1), r / 0.0017)) for i in range(14)])), (wide + 0.005, z - 0.008, z + 0.013), lower


def add_shapes(thing, points, shapes):
    thing.shape_key_add(name="Basis")
    for name, moves in shapes.items():
        moves[np.abs(moves).max(1) < 1e-5] = 0
        thing.shape_key_add(name=name).data.foreach_set("co", (points + moves).ravel())


def joined(parts):
    """Joins parts of (vertices, triangles, normals, uvs, slot, weights) into one."""
    points, triangles, normals, uvs, slots, weights, start = [], [], [], [], [], [], 0
    for v, t, n, u, slot, w in parts:
        points.append(v)
        triangles.append(t + start)
        normals.append(n)
        uvs.append(u)
        slots.append(np.full(len(t), slot))
        weights.append(w)
        start += len(v)
    return [np.concatenate(x) for x in (points, triangles, normals, uvs, slots, weights)]


def main():
    empty_scene()
    skeleton_bones = bones()
    root = node("b_00001_1")
    node("Foot", root, (0, 0, 0.487))  # height above the ground, which the game uses when the patient gets up
    armature = skeleton("Bip001", skeleton_bones, eye_frames())
    armature.parent = root
    mark_places(armature)

    skin_paint, cloth, hair_paint = None, None, material("hair", "#4a2f20", 0.55)
    trim = material("shorts_cloth", "#4f8fa3", 0.9, both_sides=True)
    eye_paint = material("eye", "#ffffff", 0.08, picture=eye_picture())
    enamel, tongue = material("teeth", "#f6f1e6", 0.3), material("tongue", "#c8605c", 0.45)
    names = [b.name for b in skeleton_bones if b.skin]

    # Skin
    vertices, triangles = surface(body, *lattice())
    print("fine skin", len(vertices))
    vertices = move_to_surface(body, vertices, 1)
    cloth_steps = steps((-0.36, 0.0045), 0.36), steps((-0.19, 0.0045), 0.19)
    fine = {"skin": (vertices, triangles, body, importance),
            "shirt": (*surface(lambda p: np.maximum(shirt(p), shirt_ends(p)), *cloth_steps, steps((0.885, 0.0045), 1.47)), shirt, shirt_ends),
            "shorts": (*surface(lambda p: np.maximum(shorts(p), shorts_ends(p)), *cloth_steps, steps((0.585, 0.0045), 1.015)), shorts, shorts_ends),
            "hair": (*surface(hair, steps((-0.11, 0.0022), 0.11), steps((-0.135, 0.0022), 0.135), steps((1.53, 0.0022), 1.76)), hair, None)}
    friends = [(f"Bip001 {s} UpperArm", "Bip001 Spine1") for s in "LR"] + [(f"Bip001 {s} Thigh", "Bip001 Spine") for s in "LR"]

    levels = ({"skin": 18000, "shirt": 3600, "shorts": 2000, "hair": 4600}, {"skin": 4200, "shirt": 900, "shorts": 500, "hair": 700}, {"skin": 1100, "shirt": 300, "shorts": 180, "hair": 180})
    givers = None
    for level, counts in enumerate(levels):
        made = {}
        for name, (v, t, field, care) in fine.items():
            if name in ("shirt", "shorts"):
                made[name] = garment(field, care, (v, t), counts[name], (0.03, 0.015, 0.0)[level])
                continue
            v2, t2 = simplified(v, t, counts[name], care(v) if care else None)
            v2 = move_to_surface(field, v2, 2, 0.002 if level == 0 else 0.001)
            n2 = surface_normals(field, v2, 0.0006 if level == 0 else 0.002)
            made[name] = (v2, t2, n2)
        v, t, n = made["skin"]
        hidden = unseen(v)[t].min(1) * (unseen(v)[t] > 0).all(1)
        if level:
            t, hidden = t[hidden == 0], None
        tucks = [n * depth[:, None] for depth in tucked(v)]
        bare, v = v, v - sum(tucks)
        uv = skin_uv(v, t, n)
        weights = heel_weights(v, bone_weights(v, t, skeleton_bones, friends, (8, 3, 1)[level])[0], names)
        if level == 0:
            givers = v, weights
            skin_paint = material("skin", "#ffffff", 0.62, picture=paint("skin", v, t, uv, skin_colour, vec(*SKIN, 1)))
            flat = made["shirt"][0], made["shirt"][1][~lining(made["shirt"], shirt)]
            cloth = material("gown_cloth", "#ffffff", 0.9, picture=paint("gown_dots", *flat, gown_uv(*flat), gown_colour, GOWN), both_sides=True)
        else:
            weights = nearest_weights(v, *givers, 1)
        skin_weights, all_names = face_weights(v, weights, names)
        spread = lambda w: np.concatenate([w, np.zeros((len(w), len(all_names) - w.shape[1]))], 1)  # noqa: E731
        plain = lambda mesh: np.zeros((len(mesh[1]), 3, 2)) + 0.5  # noqa: E731
        hang = smooth(cloth_weights(made["shorts"][0], *givers), made["shorts"][1], (2, 1, 1)[level])
        softer = smooth(hang, made["shorts"][1], (4, 2, 1)[level])  # otherwise the hem would tear at the thighs
        drape = shirt_weights(made["shirt"], givers, (made["shorts"][0], softer), names, (8, 2, 1)[level])
        head_only = np.zeros((1, len(all_names)))
        head_only[0, all_names.index("Bip001 Head")] = 1
        sewn = gown_uv(*made["shirt"][:2])
        sewn[lining(made["shirt"], shirt)] = GOWN_PLAIN
        parts = {"shirt": (*made["shirt"], sewn, 1, spread(drape)),
                 "shorts": (*made["shorts"], shorts_uv(made["shorts"]), 2, spread(hang)),
                 "hair": (*made["hair"], plain(made["hair"]), 3, np.repeat(head_only, len(made["hair"][0]), 0))}
        if level == 0:
            closed = v + face.lips_closed(v)
            thing = object_with_normals("body", closed, t, n, uv, [skin_paint] * 3, hidden)
            marks = thing.data.uv_layers.new(name="under_clothes")
            marks.data.foreach_set("uv", covered(bare)[t].astype(np.float32).ravel())
            bind_to_bones(thing, armature, skin_weights, all_names)
            add_shapes(thing, closed, {**face.expressions(v), "without_shirt": tucks[0], "without_shorts": tucks[1]})
            v2, t2, n2, u2, slots, w2 = joined([parts["shirt"], parts["shorts"]])
            bind_to_bones(object_with_normals("clothes", v2, t2, n2, u2, [cloth, trim], slots - 1), armature, w2, all_names)
            v2, t2, n2, u2, _, w2 = parts["hair"]
            bind_to_bones(object_with_normals("hair", v2, t2, n2, u2, [hair_paint]), armature, w2, all_names)
            for letter, mirror in (("l", vec(1, 1, 1)), ("r", FLIP)):
                v2, t2, n2, u2 = ball(face.EYE * mirror, face.EYE_RADIUS, 14, 24)
                bind_to_bones(object_with_normals(f"{letter}_eye", v2, t2, n2, u2, [eye_paint]), armature, np.ones((len(v2), 1)), [f"yanqiu_{letter}_root"])
            rows = []
            for field, (reach, low, high), lower in teeth():
                v2, t2, n2 = flesh(field, (steps((-reach, 0.0012), reach), steps((-0.092, 0.0012), -0.036), steps((low, 0.0012), high)), 420)
                rows.append((v2, t2, n2, np.zeros((len(t2), 3, 2)) + 0.5, 0, np.eye(2)[[lower] * len(v2)]))
            v2, t2, n2, u2, _, w2 = joined(rows)
            thing = bind_to_bones(object_with_normals("mouth", v2, t2, n2, u2, [enamel]), armature, w2, ["Bip001 Head", "xiaba02"])
            add_shapes(thing, v2, face.with_jaw(v2, w2[:, 1]))
            v2, t2, n2 = flesh(face.tongue, (steps((-0.018, 0.0012), 0.018), steps((-0.086, 0.0012), -0.030), steps((1.514, 0.0012), 1.534)), 700)
            fraction = face.tongue_weights(v2)
            thing = bind_to_bones(object_with_normals("tongue", v2, t2, n2, np.zeros((len(t2), 3, 2)) + 0.5, [tongue]), armature, np.stack([1 - fraction, fraction], 1), ["xiaba02", "shetou"])
            add_shapes(thing, v2, face.with_jaw(v2, np.ones(len(v2))))
        else:
            eyes = []
            for letter, mirror in (("l", vec(1, 1, 1)), ("r", FLIP)):
                v2, t2, n2, u2 = ball(face.EYE * mirror, face.EYE_RADIUS, 8 - 2 * level, 14 - 4 * level)
                eyes.append((v2, t2, n2, u2, 4, np.repeat(head_only, len(v2), 0)))
            v2, t2, n2, u2, slots, w2 = joined([(v, t, n, uv, 0, skin_weights), *parts.values(), *eyes])
            bind_to_bones(object_with_normals(f"body_LOD{level}", v2, t2, n2, u2, [skin_paint, cloth, trim, hair_paint, eye_paint], slots), armature, w2, all_names)
        print("level", level, {k: len(m[0]) for k, m in made.items()})
    add_clips(armature, skeleton_bones)
    bpy.context.scene.render.fps = RATE
    export("patient", export_animations=True, export_nla_strips=True, export_force_sampling=False, export_frame_range=False, export_def_bones=False)


if __name__ == "__main__":
    main()
