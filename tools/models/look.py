"""Renders pictures of exported models, to check them by eye: blender -b -P look.py -- FOLDER model[:azimuth[:height]] ...

The camera is at `azimuth` degrees around the model (0: in front of it) and `height` degrees above the horizon.
`model@x,y,z,size` frames that place (in Blender's axes) instead of the whole model; a third number
after the angles is the focal length in mm (60; 16 to 20 inside a room). `model+pose` applies an entry of POSES, `model+shape=1`
sets a blend shape, `model+LOD1` shows a simplified copy, and `model+clip=0.25` a clip after a quarter of its time.
"""

import math
import os
import re
import sys

import bpy
import numpy
from mathutils import Vector

numpy.bool = bool  # Blender 3.4's importer still uses the old name

sys.path.insert(0, os.path.dirname(os.path.abspath(__file__)))
from shapes import MODELS, empty_scene, material, Solid  # noqa: E402


# For each pose: patterns of bone names, and rotations in degrees about x, y and z; z bends a joint.
POSES = {
    "fist": ((r"Finger[1-4]\d?$", (0, 0, 72)), (r"Finger0$", (0, 0, 18)), (r"Finger0\d$", (0, 0, 42))),
    "pinch": ((r"Finger1$", (0, 0, 38)), (r"Finger1\d$", (0, 0, 36)), (r"Finger0$", (0, 0, 22)), (r"Finger0\d$", (0, 0, 18))),
    "spread": ((r"Finger1\d?$", (0, 0, -8)),),
    "sit": ((r"Thigh$", (0, 0, 88)), (r"Calf$", (0, 0, 88)), (r"Spine$", (0, 0, 8)), (r"UpperArm$", (0, 0, 25)), (r"Forearm$", (0, 0, 60))),
    "up": ((r"L UpperArm$", (0, 110, 0)), (r"R UpperArm$", (0, -110, 0)), (r"L Finger[1-4]\d?$", (0, 0, 72)), (r"Head$", (0, 0, -10))),
    "down": ((r"L UpperArm$", (0, -36, 0)), (r"R UpperArm$", (0, 36, 0))),
    "bow": ((r"Spine1?$", (0, 0, 35)), (r"Neck$", (0, 0, 20)), (r"Forearm$", (0, 0, 110)), (r"L Thigh$", (0, 0, 50))),
    "step": ((r"L Thigh$", (0, 0, 95)), (r"L Calf$", (0, 0, 90)), (r"UpperArm$", (0, 0, 20))),
    "jaw": ((r"xiaba02$", (0, 0, 18)),),
}


def rest():
    """Returns the figure to its modelled pose, because the importer starts the first clip."""
    for thing in bpy.data.objects:
        if thing.type == "ARMATURE" and thing.animation_data:
            thing.animation_data_clear()
            for bone in thing.pose.bones:
                bone.matrix_basis.identity()


def clip_of(name):
    return next((a for a in bpy.data.actions if a.name.startswith(name + "_")), None)  # the importer adds the armature's name


def pose(wish):
    name, _, value = wish.partition("=")
    for thing in bpy.data.objects:
        if thing.type == "MESH" and thing.data.shape_keys and name in thing.data.shape_keys.key_blocks:
            thing.data.shape_keys.key_blocks[name].value = float(value or 1)
        if thing.type == "ARMATURE":
            clip = clip_of(name)
            if clip:
                for track in thing.animation_data.nla_tracks:
                    track.mute = True
                thing.animation_data.action = clip
                first, last = clip.frame_range
                frame = int(first + (last - first) * float(value or 0))
                bpy.context.scene.frame_set(frame + 1)  # setting the frame it already has would change nothing
                bpy.context.scene.frame_set(frame)
                continue
            for pattern, turns in POSES.get(name, ()):
                for bone in thing.pose.bones:
                    if re.search(pattern, bone.name):
                        bone.rotation_mode = "XYZ"
                        bone.rotation_euler = [math.radians(a) for a in turns]


def bounds(things):
    points = [t.matrix_world @ Vector(c) for t in things for c in t.bound_box]
    low = Vector(min(p[i] for p in points) for i in range(3))
    high = Vector(max(p[i] for p in points) for i in range(3))
    return low, high


def load(name):
    empty_scene()
    name, *poses = name.split("+")
    bpy.ops.import_scene.gltf(filepath=os.path.join(MODELS, name + ".glb"), bone_heuristic="BLENDER")
    if not any(clip_of(wish.split("=")[0]) for wish in poses):
        rest()
    for wish in poses:
        pose(wish)
    shown = []
    level = next((w for w in poses if w.startswith("LOD")), None)
    for thing in list(bpy.data.objects):
        if thing.type != "MESH":
            continue
        hidden = thing.name.endswith("_collider") or "Icosphere" in thing.name or (level not in thing.name if level else "_LOD" in thing.name)
        thing.hide_render = hidden
        if not hidden:
            shown.append(thing)
    return shown


def light(size, centre, low):
    world = bpy.data.worlds.new("w")
    bpy.context.scene.world = world
    world.use_nodes = True
    world.node_tree.nodes["Background"].inputs[0].default_value = (0.85, 0.92, 1, 1)
    world.node_tree.nodes["Background"].inputs[1].default_value = 0.45
    for direction, power in (((-1, -1.2, 1.6), 1.0), ((1.5, -0.6, 0.5), 0.35), ((0.3, 1.5, 1.2), 0.5)):
        lamp = bpy.data.lights.new("l", "AREA")
        lamp.size = size * 1.2
        lamp.energy = 42 * power * size * size
        thing = bpy.data.objects.new("l", lamp)
        bpy.context.scene.collection.objects.link(thing)
        thing.location = centre + Vector(direction).normalized() * size * 2
        thing.rotation_euler = (centre - thing.location).to_track_quat("-Z", "Y").to_euler()


def hang(place):
    lamp = bpy.data.lights.new("panel", "AREA")
    lamp.shape, lamp.size, lamp.size_y, lamp.energy = "RECTANGLE", 1.2, 0.6, 22
    thing = bpy.data.objects.new("panel", lamp)
    bpy.context.scene.collection.objects.link(thing)
    thing.location = place - Vector((0, 0, 0.06))


def shoot(path, centre, size, azimuth, height, pixels=(560, 560), samples=20, lens=60):
    scene = bpy.context.scene
    camera = bpy.data.cameras.new("c")
    camera.lens = lens
    camera.clip_start = size * 0.01
    thing = bpy.data.objects.new("c", camera)
    scene.collection.objects.link(thing)
    a, h = math.radians(azimuth), math.radians(height)
    away = Vector((math.sin(a) * math.cos(h), -math.cos(a) * math.cos(h), math.sin(h)))
    thing.location = centre + away * size * lens / 36 * 1.12
    thing.rotation_euler = (-away).to_track_quat("-Z", "Y").to_euler()
    scene.camera = thing
    scene.render.engine = "CYCLES"
    scene.cycles.device = "CPU"
    scene.cycles.samples = samples
    scene.cycles.use_denoising = False
    scene.cycles.max_bounces = 4
    scene.render.threads_mode = "FIXED"
    scene.render.threads = 2
    scene.render.resolution_x, scene.render.resolution_y = pixels
    scene.view_settings.view_transform = "Standard"
    scene.render.filepath = path
    bpy.ops.render.render(write_still=True)


if __name__ == "__main__":
    folder, *wishes = sys.argv[sys.argv.index("--") + 1 :]
    loaded = None
    for number, wish in enumerate(wishes):
        what, *angles = wish.split(":")
        name, _, place = what.partition("@")
        azimuth = float(angles[0]) if angles else 30
        height = float(angles[1]) if len(angles) > 1 else 25
        if loaded != name:
            shown = load(name)
            low, high = bounds(shown)
            lamps = [t for t in shown if t.name.startswith("ceiling_light")]
            light((high - low).length, (low + high) / 2, low)
            for lamp in lamps:
                hang(lamp.matrix_world.translation)
            loaded = name
        centre, size = (low + high) / 2, (high - low).length * 0.95
        if place:
            x, y, z, size = map(float, place.split(","))
            centre = Vector((x, y, z))
        lens = float(angles[2]) if len(angles) > 2 else 60
        shoot(os.path.join(folder, f"{name}_{number}.png"), centre, size, azimuth, height, lens=lens)
