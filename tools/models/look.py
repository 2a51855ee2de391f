"""Pictures of exported models, to check them by eye: blender -b -P look.py -- FOLDER model[:azimuth[:height]] ...

Each model is drawn from the given side in degrees (0: from the front), the camera `height` degrees up.
`model@x,y,z,size` frames that place (in Blender's axes) instead of the whole model.
"""

import math
import os
import sys

import bpy
from mathutils import Vector

sys.path.insert(0, os.path.dirname(os.path.abspath(__file__)))
from shapes import MODELS, empty_scene, material, Solid  # noqa: E402


def bounds(things):
    points = [t.matrix_world @ Vector(c) for t in things for c in t.bound_box]
    low = Vector(min(p[i] for p in points) for i in range(3))
    high = Vector(max(p[i] for p in points) for i in range(3))
    return low, high


def load(name):
    empty_scene()
    bpy.ops.import_scene.gltf(filepath=os.path.join(MODELS, name + ".glb"))
    shown = []
    for thing in list(bpy.data.objects):
        if thing.type != "MESH":
            continue
        hidden = thing.name.endswith("_collider") or "LOD1" in thing.name or "LOD2" in thing.name or "Icosphere" in thing.name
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
            light((high - low).length, (low + high) / 2, low)
            loaded = name
        centre, size = (low + high) / 2, (high - low).length * 0.85
        if place:
            x, y, z, size = map(float, place.split(","))
            centre = Vector((x, y, z))
        shoot(os.path.join(folder, f"{name}_{number}.png"), centre, size, azimuth, height)
