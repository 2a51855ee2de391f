"""The patient's head: its shape, and how it moves to blink, to talk and for facial expressions.

Points are in the figure's frame: metres, z up, the face towards -y, the figure's left at +x.
"""

import numpy as np

from flesh import blend, carve, ellipsoid, limb, ramp, sphere, vec

EYE = vec(0.0340, -0.0600, 1.6020)  # middle of the left eyeball
EYE_RADIUS = 0.0220
LID = 0.0020
MOUTH = vec(0, -0.0930, 1.5335)
MOUTH_HALF = 0.0235
JAW = vec(0, 0.0080, 1.5680)  # the axis on which the jaw turns, across the head
CANAL = vec(0.0740, 0.0075, 1.5920)  # mouth of the left ear canal
NOSTRIL = vec(0.0066, -0.1010, 1.5545)

TONGUE = vec(0, -0.0640, 1.5245)  # where a hand grips the tongue

# Angles at the eye's centre, in degrees: open upper and lower lid, the line where closed lids meet, and the corners of the eye.
UPPER, LOWER, SHUT, CORNER = 20.0, -25.0, -14.0, 50.0


def mouth_line(x):
    """Height of the line between the lips: a faint smile."""
    return MOUTH[2] + 8.0 * x * x


# ---------------------------------------------------------------- shape

def lids(q):
    """Returns for points relative to the left eye: the angles up and to the side, and a weight from 0 at the corners to 1 in the middle."""
    side = np.degrees(np.arctan2(q[:, 0], -q[:, 1]))
    up = np.degrees(np.arctan2(q[:, 2], -q[:, 1])) - 0.05 * side  # the outer corner is a little higher
    return up, side, np.clip(1 - (side / CORNER) ** 2, 0, 1)


def eye_opening(q):
    up, side, middle = lids(q)
    curve = middle**0.8
    d = np.maximum(up - UPPER * curve, LOWER * curve - up) * np.pi / 180 * EYE_RADIUS
    d = np.maximum(d, (np.abs(side) - CORNER) * np.pi / 180 * EYE_RADIUS)
    return np.maximum(d, q[:, 1] + EYE_RADIUS * 0.35)


def ear(p):
    """Returns the distances to the left ear and to the hollow inside it."""
    middle = vec(0.0810, 0.0205, 1.5955)
    out = vec(0.96, -0.26, 0.02)
    out /= np.linalg.norm(out)
    up = vec(0.03, 0.16, 1.0)
    up -= out * (up @ out)
    up /= np.linalg.norm(up)
    back = np.cross(up, out)
    back *= np.sign(back[1])
    q = (p - middle) @ np.stack([back, up, out], 1)
    egg = 1 + 0.16 * q[:, 1] / 0.03  # wider above than at the lobe
    u, v, w = q[:, 0] / egg, q[:, 1], q[:, 2]
    plate = ellipsoid(np.stack([u, v, w], 1), vec(0, 0, 0), (0.0165, 0.0285, 0.0050))
    ring = np.hypot(u / 0.0150, v / 0.0265)
    rim = np.hypot((ring - 1) * 0.0180, w - 0.0030) - 0.0031
    inner = np.hypot((np.hypot((u + 0.001) / 0.0080, (v - 0.001) / 0.0165) - 1) * 0.0105, w - 0.0030) - 0.0023
    inner = np.maximum(inner, -(u + 0.0005))
    shape = blend(blend(plate, rim, 0.004), inner, 0.003)
    shape = blend(shape, sphere(q, vec(-0.003, -0.0245, 0.0005), 0.0070), 0.006)
    shape = blend(shape, sphere(p, CANAL + vec(0.0035, -0.0062, -0.0010), 0.0040), 0.006)  # the flap in front of the canal
    bowl = ellipsoid(q, vec(-0.0055, -0.0040, 0.0050), (0.0065, 0.0100, 0.0055))
    canal = limb(p, CANAL + vec(0.010, 0.001, 0), CANAL + vec(-0.026, -0.003, 0.001), 0.0044, 0.0036)
    return shape, blend(bowl, canal, 0.004)


def head(p, openings=True):
    """Returns the distances to the head. `p` must be on the figure's left, because the head is symmetric. Without `openings`, the
    eyes, mouth, nostrils and ears are filled."""
    d = ellipsoid(p, vec(0, 0.014, 1.6390), (0.0775, 0.0950, 0.0860))
    d = blend(d, ellipsoid(p, vec(0, -0.0180, 1.5850), (0.0655, 0.0700, 0.0900)), 0.030)
    d = blend(d, ellipsoid(p, vec(0, -0.0260, 1.5340), (0.0465, 0.0560, 0.0480)), 0.030)
    d = blend(d, sphere(p, vec(0.0395, 0.0000, 1.5420), 0.0180), 0.030)
    d = blend(d, ellipsoid(p, vec(0, -0.0755, 1.5045), (0.0190, 0.0175, 0.0160)), 0.024)  # chin
    d = blend(d, sphere(p, vec(0.0385, -0.0560, 1.5680), 0.0250), 0.022)  # cheek
    d = blend(d, limb(p, vec(0.006, -0.0835, 1.6290), vec(0.046, -0.0640, 1.6330), 0.0050, 0.0050), 0.026)  # brow
    d = carve(d, ellipsoid(p, EYE + vec(-0.0005, -0.0300, -0.0010), (0.0215, 0.0130, 0.0150)), 0.020)

    # Eyelids lie on the eyeball. The visible part of the eye is cut out of them.
    q = p - EYE
    d = blend(d, np.linalg.norm(q, axis=1) - EYE_RADIUS - LID, 0.0050)
    if openings:
        d = carve(d, eye_opening(q), 0.0014)

    nose = limb(p, vec(0, -0.0810, 1.6080), vec(0, -0.0990, 1.5720), 0.0058, 0.0072)
    nose = blend(nose, sphere(p, vec(0, -0.1020, 1.5680), 0.0092), 0.008)
    nose = blend(nose, ellipsoid(p, vec(0.0118, -0.0920, 1.5625), (0.0062, 0.0085, 0.0062)), 0.005)
    d = blend(d, nose, 0.012)

    # Lips follow the curve of the teeth.
    x = p[:, 0]
    r = np.clip(1 - (x / 0.0268) ** 2, 0, 1) ** 0.55
    front = -0.0925 + 15.0 * x * x
    line = mouth_line(x)
    bow = 0.0007 * np.exp(-((x / 0.0035) ** 2))
    upper = np.hypot(p[:, 1] - front, (p[:, 2] - line - 0.0038 * r + bow) * 1.1) - 0.0060 * r
    lower = np.hypot(p[:, 1] - front - 0.0008, p[:, 2] - line + 0.0046 * r) - 0.0068 * r
    d = blend(d, np.minimum(upper, lower) + 0.004 * (1 - r) + np.maximum(x - 0.0268, 0), 0.0050)
    slit = np.maximum(np.maximum(np.abs(p[:, 2] - line) - 0.0007, x - MOUTH_HALF + 0.001), np.abs(p[:, 1] + 0.080) - 0.028)
    hollow = blend(slit, ellipsoid(p, vec(0, -0.0560, 1.5320), (0.0235, 0.0290, 0.0125)), 0.002)
    arch = (np.hypot(x / 0.0190, (p[:, 1] + 0.0620) / 0.0225) - 1) * 0.0205  # the arch of the teeth
    hollow = blend(hollow, np.maximum((np.hypot(arch / 0.0042, (p[:, 2] - 1.5320) / 0.0105) - 1) * 0.0042, p[:, 1] + 0.0580), 0.003)
    if openings:
        d = carve(d, hollow, 0.0022)
        d = carve(d, limb(p, NOSTRIL + vec(0.0004, -0.0010, -0.0060), NOSTRIL + vec(-0.0010, 0.0180, 0.0110), 0.0031, 0.0028), 0.0022)
    shape, hole = ear(p)
    d = blend(d, shape, 0.006)
    return carve(d, hole, 0.003) if openings else d


def tongue(p):
    d = blend(ellipsoid(p, vec(0, -0.0600, 1.5240), (0.0150, 0.0215, 0.0046)), ellipsoid(p, vec(0, -0.0420, 1.5225), (0.0130, 0.0110, 0.0060)), 0.010)
    return carve(d, ellipsoid(p, vec(0, -0.0600, 1.5292), (0.0012, 0.0170, 0.0016)), 0.0030)  # the furrow


def tongue_weights(points):
    """Returns how far each point follows a hand that pulls the tongue, 0 to 1. The root stays at the jaw."""
    return ramp(-points[:, 1], 0.040, 0.066)


# ---------------------------------------------------------------- movement

JAW_TURNS = {"jaw_open": 17, "mouth_a": 12, "mouth_e": 6, "mouth_i": 3, "mouth_o": 9, "mouth_u": 3.5, "pain": 5}  # degrees


def with_jaw(points, weight):
    """Returns the offsets of points in the mouth for each expression that opens the jaw."""
    return {name: turned(points, JAW, degrees * weight) - points for name, degrees in JAW_TURNS.items()}


def lid_weights(points, left=True):
    """Returns how far each point follows the upper and the lower lid, 0 to 1."""
    q = points * vec(1 if left else -1, 1, 1) - EYE
    up, side, middle = lids(q)
    far = np.linalg.norm(q, axis=1) / EYE_RADIUS
    near = (1 - ramp(far, 1.22, 1.65)) * (q[:, 1] < 0) * middle
    split = (UPPER * 0.5 + LOWER * 0.5) * middle
    upper = np.where(up > split, 1 - ramp(up, UPPER * middle + 3, UPPER * middle + 44), 0)
    lower = np.where(up <= split, 1 - ramp(-up, -LOWER * middle + 3, -LOWER * middle + 40), 0)
    return upper * near, lower * near


def turned(points, axis_point, degrees):
    """Rotates points about the figure's x axis. Positive angles lower the points in front of the axis."""
    a = np.radians(degrees)
    q = points - axis_point
    y, z = q[:, 1] * np.cos(a) - q[:, 2] * np.sin(a), q[:, 1] * np.sin(a) + q[:, 2] * np.cos(a)
    return np.stack([q[:, 0], y, z], 1) + axis_point


def jaw_weights(points):
    """Returns how far each point follows the jaw: 1 on the lower jaw, 0 on the skull. The transition is sharp only between the lips."""
    x = np.abs(points[:, 0])
    height = points[:, 2] - mouth_line(np.minimum(x, 0.024))
    parted = np.sqrt(np.clip(1 - (x / (MOUTH_HALF + 0.0005)) ** 2, 0, 1)) * (1 - ramp(points[:, 1], -0.066, -0.030))
    weight = 1 - parted * ramp(height, -0.0006, 0.0006) - (1 - parted) * ramp(height, -0.030, 0.030)
    weight *= 1 - ramp(points[:, 1], -0.030, 0.022)
    below = 1.4900 - 0.10 * (points[:, 1] + 0.07)
    return weight * (1 - ramp(below - points[:, 2], -0.004, 0.034))


def lips_closed(points):
    """Returns the offset of each point that closes the lips. They are modelled with a gap; otherwise they would merge."""
    x = np.abs(points[:, 0])
    height = points[:, 2] - mouth_line(x)
    weight = (1 - ramp(np.abs(height), 0.0009, 0.0040)) * (1 - ramp(x, MOUTH_HALF - 0.001, MOUTH_HALF + 0.002)) * (1 - ramp(points[:, 1], -0.070, -0.060))
    return np.outer(-np.sign(height) * np.minimum(np.abs(height) + 0.0003, 0.0010) * weight, (0, 0, 1))


def near(points, middle, size):
    """Returns weights that fall smoothly from 1 at `middle` to 0."""
    q = (points - middle) / size
    return np.exp(-(q * q).sum(1))


def expressions(points):
    """Returns the offset of each point of the skin by the name of the expression."""
    x, side = np.abs(points[:, 0]), np.sign(points[:, 0])
    mirrored = np.stack([x, points[:, 1], points[:, 2]], 1)
    front = (points[:, 1] < -0.035) & (points[:, 2] > 1.47)

    def move(dx, dy, dz, weight):
        return np.stack([side * dx * weight, dy * weight, dz * weight], 1) * front[:, None]

    def jaw(name):
        return turned(points, JAW, JAW_TURNS[name] * jaw_weights(points)) - points

    def blink(left, amount=1.0):
        upper, lower = lid_weights(points, left)
        centre = EYE * vec(1 if left else -1, 1, 1)
        return turned(points, centre, ((UPPER - SHUT) * upper + (LOWER - SHUT) * lower) * amount) - points

    corner = near(mirrored, vec(0.0235, -0.0840, 1.5360), vec(0.0150, 0.03, 0.0140))
    lips = near(mirrored, MOUTH, vec(0.0220, 0.020, 0.0150))
    cheek = near(mirrored, vec(0.0400, -0.0700, 1.5680), vec(0.0200, 0.03, 0.0180))
    brow = near(mirrored, vec(0.0300, -0.0800, 1.6320), vec(0.0260, 0.03, 0.0130))
    inner = near(mirrored, vec(0.0100, -0.0880, 1.6280), vec(0.0130, 0.03, 0.0130))
    pout = move(-0.0085, -0.0035, 0, corner) + move(0, -0.0050, 0, lips)
    wide = move(0.0050, 0.0025, 0, corner)
    smile = move(0.0080, 0.0040, 0.0105, corner) + move(0.0015, -0.0025, 0.0060, cheek)
    squint = (blink(True, 0.28) + blink(False, 0.28))
    return {
        "jaw_open": jaw("jaw_open"),
        "mouth_a": jaw("mouth_a") + move(0.001, 0, 0, corner),
        "mouth_e": jaw("mouth_e") + wide,
        "mouth_i": jaw("mouth_i") + wide * 1.3 + smile * 0.2,
        "mouth_o": jaw("mouth_o") + pout * 0.8,
        "mouth_u": jaw("mouth_u") + pout * 1.25,
        "blink_left": blink(True),
        "blink_right": blink(False),
        "brows_up": move(0, -0.0005, 0.0075, brow) + move(0, 0, 0.0020, inner),
        "brows_down": move(-0.0020, -0.0005, -0.0048, brow) + move(-0.0015, -0.0010, -0.0020, inner),
        "smile": smile + squint * 0.5,
        "pain": jaw("pain") + move(0.0045, 0.002, -0.0035, corner) + move(0, -0.002, 0.0040, cheek) + move(-0.0010, 0, -0.0045, brow)
        + move(-0.0020, -0.001, 0.0045, inner) + squint * 2.4,
    }
