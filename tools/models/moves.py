"""The patient's clips. Degrees a joint: bend, and for limbs also sideways (out from the body) and twist.

Left and right are given once; the feet are kept on the ground by raising or lowering the pelvis.
"""

import math

import bpy
from mathutils import Euler, Vector

RATE = 30  # frames a second

HANG = {"Clavicle": (0, -5, 0), "UpperArm": (6, -33, 0), "Forearm": (14, 0, 0), "Finger1": (10,), "Finger2": (12,), "Finger3": (14,), "Finger4": (16,),
        "Finger11": (14,), "Finger21": (16,), "Finger31": (18,), "Finger41": (20,)}


def wave(t, shift=0.0):
    return math.sin(2 * math.pi * (t + shift))


def idle(t):
    """Breathes, and shifts the weight a little. 4 s, loops."""
    breath = wave(2 * t)
    return {**HANG, "Spine": (0.6 * breath,), "Spine1": (-1.4 * breath,), "Neck": (0.8 * breath,), "Head": (1.2 * wave(t, 0.2), 1.5 * wave(t), 2.5 * wave(t, 0.1)),
            "UpperArm": (6 + breath, -32 + 0.8 * breath, 0), "Forearm": (14 + 1.5 * breath,), "Thigh": (2,), "Calf": (4,), "Foot": (2,)}


def walk(t):
    """In place, one double step in 1.1 s, loops. The game moves the figure by 1.15 m each time."""
    def leg(p):
        thigh = 7 + 23 * wave(p)
        calf = 10 + 44 * max(0, wave(p, 0.28)) ** 1.5
        return thigh, calf, (calf - thigh) * 0.75 - 2 * wave(p)

    l, r = leg(t), leg(t + 0.5)
    return {**HANG, "Spine": (3, 0, 3 * wave(t)), "Spine1": (1, 0, 4 * wave(t)), "Neck": (-2, 0, -4 * wave(t)), "Head": (-1, 0, -3 * wave(t)),
            "L Thigh": (l[0],), "L Calf": (l[1],), "L Foot": (l[2],), "R Thigh": (r[0],), "R Calf": (r[1],), "R Foot": (r[2],),
            "L UpperArm": (4 - 20 * wave(t), -31, 0), "R UpperArm": (4 + 20 * wave(t), -31, 0), "L Forearm": (20 - 9 * wave(t),), "R Forearm": (20 + 9 * wave(t),)}


def sit(t):
    """On a seat 0.48 m high, hands on the thighs. 4 s, loops."""
    breath = wave(2 * t)
    return {**HANG, "Spine": (4 + 0.6 * breath,), "Spine1": (3 - 1.4 * breath,), "Neck": (-3,), "Head": (1.2 * wave(t, 0.2), 1.5 * wave(t), 3 * wave(t, 0.1)),
            "Thigh": (80, 4, 0), "Calf": (80,), "Foot": (0,), "UpperArm": (22, -24, 0), "Forearm": (62, 0, 45), "Hand": (-8, 0, 35),
            "Finger1": (8,), "Finger11": (8,), "Finger2": (10,), "Finger21": (10,), "Finger3": (10,), "Finger31": (10,), "Finger4": (10,), "Finger41": (10,)}


def fall(t):
    """Loses its footing and braces itself, then stays so. 0.7 s; the ragdoll does the rest."""
    s = min(1, t * 1.25)
    s = s * s * (3 - 2 * s)
    brace = {"Spine": (14,), "Spine1": (14,), "Neck": (10,), "Head": (8,), "Thigh": (48, 6, 0), "Calf": (62,), "Foot": (14,),
             "UpperArm": (58, -8, 0), "Forearm": (62, 0, 0), "Finger1": (-4,), "Finger2": (-4,), "Finger3": (-4,), "Finger4": (-4,), "Finger11": (4,), "Finger21": (4,), "Finger31": (4,), "Finger41": (4,)}
    start = idle(0)
    zero = (0, 0, 0)
    mix = lambda a, b: tuple(x + (y - x) * s for x, y in zip((*a, *zero)[:3], (*b, *zero)[:3]))  # noqa: E731
    return {name: mix(start.get(name, zero), brace.get(name, start.get(name, zero))) for name in {**start, **brace}}


CLIPS = {"idle": (idle, 4.0, 12), "walk": (walk, 1.1, 16), "sit": (sit, 4.0, 12), "fall": (fall, 0.7, 7)}


def strike(armature, angles):
    """Puts the figure into a pose and its lowest foot on the ground."""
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
    soles = [(bone.head.z - bone.bone.head_local.z) for side in "LR" for bone in (armature.pose.bones[f"Bip001 {side} {part}"] for part in ("Foot", "Toe0"))]
    pelvis.location = pelvis.bone.matrix_local.to_3x3().inverted() @ Vector((0, 0, -min(soles)))
    return touched


def add_clips(armature):
    armature.animation_data_create()
    actions = []
    for name, (pose, seconds, steps) in CLIPS.items():
        action = bpy.data.actions.new(name)
        armature.animation_data.action = action
        last = None
        for i in range(steps + 1):
            frame = seconds * RATE * i / steps
            for bone in strike(armature, pose(i / steps)):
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
    for action in actions:  # only now: a track would play into the poses of the next clip
        track = armature.animation_data.nla_tracks.new()
        track.name = action.name
        track.strips.new(action.name, 0, action)
    for bone in armature.pose.bones:
        bone.location, bone.rotation_quaternion = (0, 0, 0), (1, 0, 0, 0)
