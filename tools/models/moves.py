"""The patient's animation clips. Each joint has up to three angles in degrees: bend, and for limbs also sideways (away from the body) and twist.

Joints without a side apply to both sides. The pelvis is raised or lowered so that the feet stay on the ground.
"""

import math
import re

import bpy
from mathutils import Euler, Vector

RATE = 30  # frames per second

HANG = {"Clavicle": (0, -5, 0), "UpperArm": (6, -31, 0), "Forearm": (14, 0, 0), "Finger1": (10,), "Finger2": (12,), "Finger3": (14,), "Finger4": (16,),
        "Finger11": (14,), "Finger21": (16,), "Finger31": (18,), "Finger41": (20,)}


def wave(t, shift=0.0):
    return math.sin(2 * math.pi * (t + shift))


def idle(t):
    """Breathes, and shifts the weight a little. 4 s, loops."""
    breath = wave(2 * t)
    return {**HANG, "Spine": (0.6 * breath,), "Spine1": (-1.4 * breath,), "Neck": (0.8 * breath,), "Head": (1.2 * wave(t, 0.2), 1.5 * wave(t), 2.5 * wave(t, 0.1)),
            "UpperArm": (6 + breath, -30 + 0.8 * breath, 0), "Forearm": (14 + 1.5 * breath,), "Thigh": (2,), "Calf": (4,), "Foot": (2,)}


# The walk, as (forward, up) in metres: the joints of a standing leg, relative to the floor below its ankle, and the movement of
# a foot.
STEP = 1.16  # metres that the figure moves in two steps; at the usual speed they take 1.22 s
HIP, KNEE, ANKLE, HEEL, BALL = (0.014, 0.900), (0.024, 0.490), (0.000, 0.088), (-0.022, 0.036), (0.128, 0.022)
LANDS, STANDS = 0.265, 0.62  # metres in front of the body at which a foot lands, and fraction of the time that it is on the ground
FLAT_FROM, FLAT_TO = 0.10, 0.34  # fractions of the time between which the whole sole is on the ground
TOES_UP, HEEL_UP = 17, 50  # angle of the foot when it lands and when it leaves the ground, degrees


def turned(point, about, degrees):
    a, x, z = math.radians(degrees), point[0] - about[0], point[1] - about[1]
    return x * math.cos(a) - z * math.sin(a), x * math.sin(a) + z * math.cos(a)


def foot_on_ground(p):
    """Returns the position of the ankle relative to the floor below the body, and the pitch of the foot, while the foot is on the
    ground. It rolls from the heel to the ball."""
    ground = LANDS - STEP * p
    if p < FLAT_TO:
        pitch = TOES_UP * max(0, 1 - p / FLAT_FROM) ** 1.5
        x, z = turned(ANKLE, HEEL, pitch)
        return ground + HEEL[0] - HEEL[1] * math.radians(pitch) + x, HEEL[1] + z, pitch
    pitch = -HEEL_UP * ((p - FLAT_TO) / (STANDS - FLAT_TO)) ** 1.7
    x, z = turned(ANKLE, BALL, pitch)
    return ground + BALL[0] + x, BALL[1] + z, pitch


def foot_in_air(s):
    """Returns the same values as `foot_on_ground` while the foot swings forward. Its velocity is continuous at both ends."""
    air, eps = 1 - STANDS, 1e-3
    leaves, lands = foot_on_ground(STANDS), foot_on_ground(0)
    left = [(now - before) / eps * air for now, before in zip(leaves, foot_on_ground(STANDS - eps))]
    next_ = [(after - now) / eps * air for after, now in zip(foot_on_ground(eps), lands)]
    x, z, pitch = ((2 * s**3 - 3 * s**2 + 1) * a + (s**3 - 2 * s**2 + s) * va + (3 * s**2 - 2 * s**3) * b + (s**3 - s**2) * vb
                   for a, va, b, vb in zip(leaves, left, lands, next_))
    return x, z + 1.4 * s * s * (1 - s) ** 3, pitch  # lifts the toes off the floor


def reach(x, z, pitch):
    """Returns the angles of thigh, calf and foot for an ankle that is x in front of the hip and z below it, with the toes up by
    `pitch` degrees."""
    thigh, calf = math.dist(HIP, KNEE), math.dist(KNEE, ANKLE)
    far = min(math.hypot(x, z), thigh + calf - 1e-4)
    bent = lambda a, b, c: math.degrees(math.acos((a * a + b * b - c * c) / (2 * a * b)))  # noqa: E731
    at_rest = [math.degrees(math.atan2(a[0] - b[0], b[1] - a[1])) for a, b in ((KNEE, HIP), (ANKLE, KNEE))]
    lifted = math.degrees(math.atan2(x, z)) + bent(thigh, far, calf) - at_rest[0]
    folded = 180 - bent(thigh, calf, far) - (at_rest[0] - at_rest[1])
    return lifted, folded, pitch - lifted + folded


def leg(p, hips):
    """Returns the angles of thigh, calf, foot and toes at the phase `p` of the walk, 0 to 1."""
    x, z, pitch = foot_on_ground(p) if p < STANDS else foot_in_air((p - STANDS) / (1 - STANDS))
    return *reach(x - HIP[0], HIP[1] + hips - z, pitch), max(0, -pitch) * (1 if p < STANDS else 1 - smooth((p - STANDS) / 0.15))


def walk(t):
    """Walks in place: two steps in 1.1 s, loops. The game moves the figure by STEP in this time. The left foot lands at time 0."""
    hips, aside = -0.027 + 0.011 * wave(2 * t, -0.25 - 2 * 0.06), 0.016 * wave(t, -0.06)
    l, r = leg(t % 1, hips), leg((t + 0.5) % 1, hips)
    lean = math.degrees(aside / HIP[1])
    return {**HANG, "Hips": (aside, 0, hips), "Spine": (2, 0, 3 * wave(t, 0.25)), "Spine1": (1, 0, 4 * wave(t, 0.25)), "Neck": (-1, 0, -4 * wave(t, 0.25)), "Head": (-1, 0, -3 * wave(t, 0.25)),
            "L Thigh": (l[0], -1.5 - lean), "L Calf": (l[1],), "L Foot": (l[2],), "L Toe0": (l[3],),
            "R Thigh": (r[0], -1.5 + lean), "R Calf": (r[1],), "R Foot": (r[2],), "R Toe0": (r[3],),
            "L UpperArm": (4 - 17 * wave(t, 0.25), -29, 0), "R UpperArm": (4 + 17 * wave(t, 0.25), -29, 0),
            "L Forearm": (22 - 9 * wave(t, 0.25),), "R Forearm": (22 + 9 * wave(t, 0.25),)}


def sit(t):
    """Sits on a seat 0.48 m high, with the hands on the thighs. 4 s, loops."""
    breath = wave(2 * t)
    return {**HANG, "Spine": (4 + 0.6 * breath,), "Spine1": (3 - 1.4 * breath,), "Neck": (-3,), "Head": (1.2 * wave(t, 0.2), 1.5 * wave(t), 3 * wave(t, 0.1)),
            "Thigh": (77, 4, 0), "Calf": (77,), "Foot": (0,), "UpperArm": (13, -30, 6), "Forearm": (42, 0, 53), "Hand": (-14, 3, 14),
            **{f"Finger{finger}{joint}": (-14,) for finger in range(1, 5) for joint in ("", "1")}}


def interpolated(a, b, s, names=()):
    """Interpolates between two poses. A joint that a pose doesn't contain has the angles of both sides, or is straight."""
    turn = lambda pose, name: (*pose.get(name, pose.get(name[2:], ())), 0, 0, 0)[:3]  # noqa: E731
    return {name: tuple(x + (y - x) * s for x, y in zip(turn(a, name), turn(b, name))) for name in (*a, *b, *names)}


def smooth(s):
    s = min(max(s, 0), 1)
    return s * s * (3 - 2 * s)


def fall(t):
    """Loses its balance and raises the arms for protection. 0.7 s; then the ragdoll takes over."""
    brace = {"Spine": (14,), "Spine1": (14,), "Neck": (10,), "Head": (8,), "Thigh": (48, 6, 0), "Calf": (62,), "Foot": (14,),
             "UpperArm": (58, -8, 0), "Forearm": (62, 0, 0), "Finger1": (-4,), "Finger2": (-4,), "Finger3": (-4,), "Finger4": (-4,), "Finger11": (4,), "Finger21": (4,), "Finger31": (4,), "Finger41": (4,)}
    return interpolated(idle(0), {**idle(0), **brace}, smooth(t * 1.25))


def resting_pose(lean, hips, *feet, out=9):
    """Returns a pose that leans forward by `lean` degrees, with the hip joints at the height `hips`. Each foot is given by its
    ankle's distance in front of the hips, the ankle's height, and its pitch. A single foot applies to both sides."""
    pose = {"Pelvis": (lean,)}
    for side, (ahead, ankle, pitch) in zip(("L ", "R ") if len(feet) > 1 else ("",), feet):
        thigh, calf, foot = reach(ahead, hips - ankle, pitch)
        pose |= {side + "Thigh": (thigh + lean, out), side + "Calf": (calf,), side + "Foot": (foot,), side + "Toe0": (max(0, -pitch),)}
    return pose


FLAT = {**HANG, "Finger1": (18,), "Finger2": (20,), "Finger3": (22,), "Finger4": (24,)}
SOLE, TOES = ANKLE[1], BALL[1]  # heights of ankle and toes when the foot is flat on the ground
KNEECAP = 0.046  # height of a kneeling knee
TUCKED = (-0.387, 0.164, -72)  # a foot on its toes behind a kneeling knee
PALM = {**HANG, **{f"Finger{finger}{joint}": (-6,) for finger in range(1, 5) for joint in ("", "1", "2")}}  # a hand flat on the floor
# Getting up: for each pose its time, its angles, and the body part that stays in its place until the next pose. "Pelvis" tilts
# the whole figure forward.
FROM_BACK = [
    (0.00, {**FLAT, "Pelvis": (-90,), "Thigh": (4, 10, 0), "Calf": (6,), "Foot": (-22,), "UpperArm": (-6, -18, 0), "Forearm": (8,)}, "Pelvis"),
    (0.14, {**FLAT, **resting_pose(-86, 0.120, (0.56, SOLE, 0)), "Neck": (18,), "Head": (12,), "Spine1": (10,), "UpperArm": (-12, -20, 0), "Forearm": (30,), "Hand": (-20,)}, "Pelvis"),
    (0.24, {**FLAT, **resting_pose(-64, 0.120, (0.53, SOLE, 0)), "Spine": (12,), "Spine1": (14,), "Neck": (14,), "Head": (8,), "UpperArm": (-56, -34, -24), "Forearm": (70,), "Hand": (-30,)}, "Pelvis"),
    (0.34, {**PALM, **resting_pose(-40, 0.120, (0.50, SOLE, 0)), "Spine": (18,), "Spine1": (14,), "Neck": (8,), "UpperArm": (-25, -30, -40), "Forearm": (0, 0, 16), "Hand": (-68, -10)}, "Pelvis"),
    (0.50, {**FLAT, **resting_pose(-4, 0.125, (0.32, SOLE, 0)), "Spine": (20,), "Spine1": (14,), "Neck": (-4,), "UpperArm": (48, -16, 0), "Forearm": (30,)}, "Foot"),
    (0.66, {**FLAT, **resting_pose(38, 0.300, (0.20, SOLE, 0)), "Spine": (20,), "Spine1": (12,), "Neck": (-10,), "Head": (-10,), "UpperArm": (76, -20, 0), "Forearm": (40,)}, "Foot"),
    (1.00, idle(0), "Foot"),
]
FROM_BELLY = [
    (0.00, {**PALM, "Pelvis": (90,), "Thigh": (0, 10, 0), "Calf": (4,), "Foot": (-44,), "Neck": (-14,), "Head": (-18,), "UpperArm": (-22, -21, -8), "Forearm": (140, 0, 67), "Hand": (-43, -3)}, "Pelvis"),
    (0.32, {**PALM, **resting_pose(84, 0.465, TUCKED), "Spine": (6,), "Neck": (-14,), "Head": (-18,), "UpperArm": (67, 1, -7), "Forearm": (43, 0, 81), "Hand": (-54, -24)}, "R Calf"),
    (0.45, {**FLAT, **resting_pose(52, 0.465, (0.04, 0.140, -30), TUCKED), "Spine": (14,), "Spine1": (8,), "Neck": (-10,), "Head": (-14,), "UpperArm": (66, -14, 0), "Forearm": (20, 0, 30)}, "R Calf"),
    (0.57, {**FLAT, **resting_pose(28, 0.465, (0.28, SOLE, 0), TUCKED), "Spine": (14,), "Spine1": (10,), "Neck": (-8,), "Head": (-8,), "UpperArm": (44, -24, 0), "Forearm": (40,)}, "L Foot"),
    (0.69, {**FLAT, **resting_pose(36, 0.570, (0.22, SOLE, 0), (-0.14, 0.175, -50)), "Spine": (14,), "Spine1": (10,), "Neck": (-10,), "Head": (-10,), "UpperArm": (46, -24, 0), "Forearm": (36,)}, "L Foot"),
    (0.82, {**FLAT, **resting_pose(24, 0.740, (0.10, SOLE, 0), (0.06, 0.100, -6)), "Spine": (10,), "Spine1": (6,), "Neck": (-6,), "Head": (-6,), "UpperArm": (30, -28, 0), "Forearm": (26,)}, "L Foot"),
    (1.00, idle(0), "Foot"),
]


def smooth_path(keys):
    """Interpolates smoothly between all poses. A joint doesn't stop at a pose if it continues in the same direction."""
    names = {name for _, pose, _ in keys for name in pose}
    times = [key[0] for key in keys]
    poses = [interpolated(pose, pose, 0, names) for _, pose, _ in keys]

    def angle(t, name, axis):
        i = max(1, next(i for i, time in enumerate(times) if time >= t))
        value = lambda i: poses[i][name][axis]  # noqa: E731
        slope = lambda i: (value(i) - value(i - 1)) / (times[i] - times[i - 1])  # noqa: E731

        def pace(i):
            before, after = (slope(i), slope(i + 1)) if 0 < i < len(keys) - 1 else (0, 0)
            return 2 * before * after / (before + after) if before * after > 0 else 0
        length = times[i] - times[i - 1]
        s = (t - times[i - 1]) / length
        return value(i - 1) + (value(i) - value(i - 1)) * smooth(s) + length * s * (1 - s) * ((1 - s) * pace(i - 1) - s * pace(i))
    return lambda t: {name: tuple(angle(t, name, axis) for axis in range(3)) for name in names}


CLIPS = {"idle": (idle, 4.0, 12), "walk": (walk, 1.1, 33), "sit": (sit, 4.0, 12), "fall": (fall, 0.7, 7),
         "rise_back": (smooth_path(FROM_BACK), 2.6, 39), "rise_belly": (smooth_path(FROM_BELLY), 2.6, 39)}
GETTING_UP = {"rise_back": FROM_BACK, "rise_belly": FROM_BELLY}


def set_pose(armature, angles, flesh):
    """Sets the figure's pose, with its lowest foot, or the lowest part of its body, on the ground."""
    touched = []
    for bone in armature.pose.bones:
        short = bone.name.replace("Bip001 ", "")
        side, _, joint = short.partition(" ")
        turn = angles.get(short) or (angles.get(joint) if side in "LR" else None)
        if turn is None:
            continue
        bend, out, twist = (*turn, 0, 0)[:3]
        mirror = -1 if side == "R" else 1
        bone.rotation_mode = "QUATERNION"
        bone.rotation_quaternion = Euler([math.radians(a) for a in (twist * mirror, out * mirror, bend)]).to_quaternion()
        touched.append(bone)
    pelvis = armature.pose.bones["Bip001 Pelvis"]
    pelvis.location = (0, 0, 0)
    bpy.context.view_layer.update()
    if "Hips" in angles:  # the pose defines the height itself
        shift(pelvis, Vector(angles["Hips"]))
        return touched
    if "Pelvis" in angles:  # lying, sitting or kneeling; arms may be above the floor or not
        thick = lambda bone: TOES if "Foot" in bone.name else KNEECAP if "Thigh" in bone.name else bone.radius  # noqa: E731
        lowest = min(place(armature, bone.name, end).z - thick(bone) for bone in flesh if bone.skin and not re.search("Arm|arm|Hand|Finger", bone.name) for end in (bone.head, bone.tail))
    else:
        lowest = min((bone.head.z - bone.bone.head_local.z) for side in "LR" for bone in (armature.pose.bones[f"Bip001 {side} {part}"] for part in ("Foot", "Toe0")))
    shift(pelvis, Vector((0, 0, -lowest)))
    return touched


def place(armature, name, rest):
    """Returns the current position of a point that moves with a bone."""
    bone = armature.pose.bones[name]
    return bone.matrix @ bone.bone.matrix_local.inverted() @ Vector(rest)


def shift(pelvis, way):
    pelvis.location = pelvis.location + pelvis.bone.matrix_local.to_3x3().inverted() @ way
    bpy.context.view_layer.update()


def root_offsets(armature, keys, pose, steps, flesh):
    """Returns the figure's offset from its root in each step of a clip in which it moves along on hands, knees and feet. At the
    end the offset is 0."""
    def spot(part):
        names = [part] if part == "Pelvis" else [part] if part[1] == " " else [f"{side} {part}" for side in "LR"]
        ends = [armature.pose.bones["Bip001 " + name].head for name in names]
        return sum(ends, Vector()) / len(ends)

    ways = []
    for i in range(steps):
        part = [key[2] for key in keys if key[0] <= i / steps + 1e-6][-1]
        set_pose(armature, pose(i / steps), flesh)
        before = spot(part)
        set_pose(armature, pose((i + 1) / steps), flesh)
        ways.append(before - spot(part))
    places, total = [Vector()], Vector()
    for way in reversed(ways):
        total = total - Vector((way.x, way.y, 0))
        places.append(total)
    return places[::-1]


def add_clips(armature, flesh):
    meshes = [thing for thing in bpy.data.objects if thing.type == "MESH"]
    for thing in meshes:  # otherwise each pose would also deform the meshes
        thing.hide_viewport = True
    armature.animation_data_create()
    actions = []
    for name, (pose, seconds, steps) in CLIPS.items():
        action = bpy.data.actions.new(name)
        places = root_offsets(armature, GETTING_UP[name], pose, steps, flesh) if name in GETTING_UP else [Vector()] * (steps + 1)
        armature.animation_data.action = action
        last = None
        for i in range(steps + 1):
            frame = seconds * RATE * i / steps
            touched = set_pose(armature, pose(i / steps), flesh)
            shift(armature.pose.bones["Bip001 Pelvis"], places[i])
            for bone in touched:
                if last and bone.name in last and bone.rotation_quaternion.dot(last[bone.name]) < 0:
                    bone.rotation_quaternion.negate()
                bone.keyframe_insert("rotation_quaternion", frame=frame, group=bone.name)
            last = {b.name: b.rotation_quaternion.copy() for b in armature.pose.bones}
            armature.pose.bones["Bip001 Pelvis"].keyframe_insert("location", frame=frame, group="Bip001 Pelvis")
        for line in action.fcurves:
            for key in line.keyframe_points:
                key.interpolation = "LINEAR"
        armature.animation_data.action = None
        actions.append(action)
        for bone in armature.pose.bones:
            bone.location, bone.rotation_quaternion = (0, 0, 0), (1, 0, 0, 0)
    for action in actions:  # after all clips, because a track would affect the poses of the next clip
        track = armature.animation_data.nla_tracks.new()
        track.name = action.name
        track.strips.new(action.name, 0, action)
    for thing in meshes:
        thing.hide_viewport = False
