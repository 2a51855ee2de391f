"""Functions that the model scripts share: axes, materials, solid shapes with rounded edges, and the export.

Axes. Blender is z up; the game is y up, z forward, x right, and left-handed. The exporter and the
game's importer together convert

    Blender (x, y, z)  into  game (-x, z, -y)

so a figure that faces Blender's -y faces forward in the game, and its right hand, at -x in Blender, is at +x in the game.
`game(x, y, z)` returns the Blender point for a point in the game.
"""

import math
import os
import sys

import bmesh
import bpy
from mathutils import Euler, Matrix, Vector

HERE = os.path.dirname(os.path.abspath(__file__))
MODELS = os.path.normpath(os.path.join(HERE, "..", "..", "content", "models"))


def game(x, y, z):
    """The Blender point (or direction) of a point given in the game's axes."""
    return Vector((-x, -z, y))


def empty_scene():
    bpy.ops.wm.read_factory_settings(use_empty=True)
    _materials.clear()


# ---------------------------------------------------------------- materials

_materials = {}


def linear(colour):
    """Converts an sRGB colour '#rrggbb' to the linear values of a material."""
    channels = [int(colour[i : i + 2], 16) / 255 for i in (1, 3, 5)]
    return [c / 12.92 if c <= 0.04045 else ((c + 0.055) / 1.055) ** 2.4 for c in channels]


def material(name, colour="#ffffff", roughness=0.5, metallic=0.0, alpha=1.0, glow=0.0, picture=None, both_sides=False):
    if name in _materials:
        return _materials[name]
    m = bpy.data.materials.new(name)
    m.use_nodes = True
    m.use_backface_culling = not both_sides
    shader = m.node_tree.nodes["Principled BSDF"]
    rgba = (*linear(colour), 1.0)
    shader.inputs["Base Color"].default_value = rgba
    shader.inputs["Roughness"].default_value = roughness
    shader.inputs["Metallic"].default_value = metallic
    if glow:
        shader.inputs["Emission"].default_value = rgba
        shader.inputs["Emission Strength"].default_value = glow
    if alpha < 1:
        shader.inputs["Alpha"].default_value = alpha
        m.blend_method = "BLEND"
    if picture:
        node = m.node_tree.nodes.new("ShaderNodeTexImage")
        node.image = picture
        m.node_tree.links.new(node.outputs["Color"], shader.inputs["Base Color"])
        if glow:
            m.node_tree.links.new(node.outputs["Color"], shader.inputs["Emission"])
    m.diffuse_color = rgba
    _materials[name] = m
    return m


def picture(name, pixels, jpeg=False):
    """Creates an embedded image from an array of height x width x 3 or 4, with sRGB values from 0 to 1 and row 0 at the bottom."""
    import numpy as np

    height, width, channels = pixels.shape
    image = bpy.data.images.new(name, width, height, alpha=channels == 4)
    rgba = np.ones((height, width, 4), np.float32)
    rgba[..., :channels] = np.clip(pixels, 0, 1)
    image.pixels.foreach_set(rgba.ravel())
    image.file_format = "JPEG" if jpeg else "PNG"
    image.pack()
    return image


# Materials that several models share.
def steel(): return material("steel", "#c9cdd2", 0.25, 1.0)
def dark_steel(): return material("dark_steel", "#6d7278", 0.35, 1.0)
def rubber(): return material("rubber", "#2b2d31", 0.85)
def white_plastic(): return material("white_plastic", "#f1f3f4", 0.35)
def grey_plastic(): return material("grey_plastic", "#a9b1b8", 0.45)
def black_plastic(): return material("black_plastic", "#23262a", 0.4)
def blue_plastic(): return material("blue_plastic", "#3d8fd1", 0.35)
def mint_plastic(): return material("mint_plastic", "#7fd1bd", 0.4)
def red_plastic(): return material("red_plastic", "#e2483d", 0.35)
def yellow_plastic(): return material("yellow_plastic", "#f7c33c", 0.35)
def glass(): return material("glass", "#dff1f5", 0.05, 0.0, alpha=0.28)
def clear_plastic(): return material("clear_plastic", "#eaf4f8", 0.12, 0.0, alpha=0.35)
def cotton(): return material("cotton", "#fbfaf5", 0.95)
def paper(): return material("paper", "#fdfdfb", 0.9)


# ---------------------------------------------------------------- solids

def turn(x=0, y=0, z=0):
    """A rotation by degrees about Blender's x, then y, then z."""
    return Euler((math.radians(x), math.radians(y), math.radians(z))).to_matrix().to_4x4()


class Solid:
    """Collects shapes and joins them into one object. Lengths are in metres, and `at` is in the object's local space."""

    def __init__(self, name):
        self.name = name
        self.mesh = bmesh.new()
        self.mesh.loops.layers.uv.new("UVMap")
        self.fixed_uv = self.mesh.faces.layers.int.new("fixed_uv")
        self.materials = []

    def slot(self, material):
        if material not in self.materials:
            self.materials.append(material)
        return self.materials.index(material)

    def add(self, shape, material, at=(0, 0, 0), rotation=None, fixed_uv=False):
        shape.transform(Matrix.Translation(at) @ (rotation or Matrix.Identity(4)))
        if is_inside_out(shape):
            bmesh.ops.reverse_faces(shape, faces=shape.faces)
        slot = self.slot(material)
        layer = shape.faces.layers.int.get("fixed_uv") or shape.faces.layers.int.new("fixed_uv")
        for face in shape.faces:
            face.material_index = slot
            face.smooth = True
            face[layer] = int(fixed_uv)
        part = bpy.data.meshes.new("part")
        shape.to_mesh(part)
        shape.free()
        self.mesh.from_mesh(part)
        bpy.data.meshes.remove(part)
        return self

    def box(self, size, material, at=(0, 0, 0), rotation=None, bevel=0.004, segments=2):
        """A box around `at`; its edges are rounded, so that they catch the light."""
        shape = bmesh.new()
        bmesh.ops.create_cube(shape, size=1)
        bmesh.ops.scale(shape, vec=size, verts=shape.verts)
        soften(shape, min(bevel, min(size) * 0.45), segments)
        return self.add(shape, material, at, rotation)

    def slab(self, outline, thickness, material, at=(0, 0, 0), rotation=None, bevel=0.001, segments=2):
        """Extrudes an outline in x and y (counter-clockwise) by `thickness` along z. The lower side is at `at`."""
        shape = bmesh.new()
        face = shape.faces.new([shape.verts.new((x, y, 0)) for x, y in outline])
        top = bmesh.ops.extrude_face_region(shape, geom=[face])
        bmesh.ops.translate(shape, vec=(0, 0, thickness), verts=[v for v in top["geom"] if isinstance(v, bmesh.types.BMVert)])
        bmesh.ops.recalc_face_normals(shape, faces=shape.faces)
        if bevel:
            rim = [e for e in shape.edges if len(e.link_faces) == 2 and e.calc_face_angle() > math.radians(50)]
            bmesh.ops.bevel(shape, geom=rim, offset=bevel, segments=segments, profile=0.5, affect="EDGES")
        return self.add(shape, material, at, rotation)

    def lathe(self, profile, material, at=(0, 0, 0), rotation=None, segments=32, squash=(1, 1, 1)):
        """Rotates a profile of (radius, height) around z. A radius of 0 closes the end."""
        shape = bmesh.new()
        uv = shape.loops.layers.uv.new("UVMap")
        rings = []
        for radius, height in profile:
            if radius <= 1e-7:
                rings.append([shape.verts.new((0, 0, height))])
            else:
                turns = [2 * math.pi * i / segments for i in range(segments)]
                rings.append([shape.verts.new((radius * math.cos(a), radius * math.sin(a), height)) for a in turns])
        lengths = [0.0]
        for (r0, z0), (r1, z1) in zip(profile, profile[1:]):
            lengths.append(lengths[-1] + math.hypot(r1 - r0, z1 - z0))
        total = lengths[-1] or 1
        for k, (low, high) in enumerate(zip(rings, rings[1:])):
            for i in range(segments):
                j = (i + 1) % segments
                corners = [(low[i % len(low)], i, k), (low[j % len(low)], i + 1, k),
                           (high[j % len(high)], i + 1, k + 1), (high[i % len(high)], i, k + 1)]
                if len(low) == 1:
                    corners.pop(1)
                elif len(high) == 1:
                    corners.pop(2)
                if len(low) == 1 and len(high) == 1:
                    continue
                face = shape.faces.new([c[0] for c in corners])
                for loop, (_, column, row) in zip(face.loops, corners):
                    loop[uv].uv = (column / segments, lengths[row] / total)
        bmesh.ops.scale(shape, vec=squash, verts=shape.verts)
        return self.add(shape, material, at, rotation, fixed_uv=True)

    def cylinder(self, radius, height, material, at=(0, 0, 0), rotation=None, bevel=0.002, segments=32):
        """An upright cylinder whose lower side is at `at`."""
        b = min(bevel, radius * 0.45, height * 0.45)
        arc = [(radius - b + b * math.sin(a), b * math.cos(a)) for a in (0, math.pi / 4, math.pi / 2)]
        profile = [(0, 0)] + [(r, b - c) for r, c in arc] + [(r, height - b + c) for r, c in reversed(arc)] + [(0, height)]
        return self.lathe(profile, material, at, rotation, segments)

    def ball(self, radius, material, at=(0, 0, 0), squash=(1, 1, 1), rotation=None, segments=24):
        rows = max(6, segments // 2)
        profile = [(radius * math.sin(math.pi * i / rows), -radius * math.cos(math.pi * i / rows)) for i in range(rows + 1)]
        profile[0], profile[-1] = (0, -radius), (0, radius)
        return self.lathe(profile, material, at, rotation, segments, squash)

    def tube(self, path, radius, material, segments=12, closed=False, at=(0, 0, 0), rotation=None):
        """A round tube along points; `radius` is a number, or one number for each point. Open ends are capped."""
        points = [Vector(p) for p in path]
        radii = radius if isinstance(radius, (list, tuple)) else [radius] * len(points)
        shape = bmesh.new()
        uv = shape.loops.layers.uv.new("UVMap")
        count = len(points)
        ahead = []
        for i in range(count):
            a = points[(i - 1) % count] if closed or i else points[i]
            b = points[(i + 1) % count] if closed or i < count - 1 else points[i]
            ahead.append((b - a).normalized())
        side = ahead[0].orthogonal().normalized()
        rings, sides = [], []
        for i, direction in enumerate(ahead):
            side = (side - direction * side.dot(direction)).normalized()
            sides.append(side)
        twist = 0.0
        if closed:  # distribute the rotation that the axes have gained on the way around over all rings
            last = (sides[-1] - ahead[0] * sides[-1].dot(ahead[0])).normalized()
            twist = math.atan2(last.cross(sides[0]).dot(ahead[0]), last.dot(sides[0]))
        for i, direction in enumerate(ahead):
            across = direction.cross(sides[i])
            ring = []
            for k in range(segments):
                angle = 2 * math.pi * k / segments + twist * i / count
                ring.append(shape.verts.new(points[i] + (sides[i] * math.cos(angle) + across * math.sin(angle)) * radii[i]))
            rings.append(ring)
        for i in range(count if closed else count - 1):
            low, high = rings[i], rings[(i + 1) % count]
            for k in range(segments):
                j = (k + 1) % segments
                face = shape.faces.new((low[k], low[j], high[j], high[k]))
                for loop, (u, v) in zip(face.loops, ((k, i), (k + 1, i), (k + 1, i + 1), (k, i + 1))):
                    loop[uv].uv = (u / segments, v / count)
        if not closed:
            shape.faces.new(list(reversed(rings[0])))
            shape.faces.new(rings[-1])
        return self.add(shape, material, at, rotation, fixed_uv=True)

    def loft(self, rings, material, at=(0, 0, 0), rotation=None, caps=(True, True)):
        """A surface that connects closed rings with equal numbers of points, from the first ring to the last."""
        shape = bmesh.new()
        uv = shape.loops.layers.uv.new("UVMap")
        verts = [[shape.verts.new(p) for p in ring] for ring in rings]
        count = len(rings[0])
        for i, (low, high) in enumerate(zip(verts, verts[1:])):
            for k in range(count):
                j = (k + 1) % count
                face = shape.faces.new((low[k], low[j], high[j], high[k]))
                for loop, (u, v) in zip(face.loops, ((k, i), (k + 1, i), (k + 1, i + 1), (k, i + 1))):
                    loop[uv].uv = (u / count, v / (len(rings) - 1))
        if caps[0]:
            shape.faces.new(list(reversed(verts[0])))
        if caps[1]:
            shape.faces.new(verts[-1])
        return self.add(shape, material, at, rotation, fixed_uv=True)

    def panel(self, width, height, material, at=(0, 0, 0), rotation=None, is_round=False):
        """A flat rectangle (or the oval in it) that faces +z. Its texture covers it exactly: u along x, v along y."""
        shape = bmesh.new()
        uv = shape.loops.layers.uv.new("UVMap")
        corners = ((0, 0), (1, 0), (1, 1), (0, 1))
        if is_round:
            corners = [(0.5 + 0.5 * math.cos(a * math.pi / 24), 0.5 + 0.5 * math.sin(a * math.pi / 24)) for a in range(48)]
        face = shape.faces.new([shape.verts.new(((u - 0.5) * width, (v - 0.5) * height, 0)) for u, v in corners])
        for loop, corner in zip(face.loops, corners):
            loop[uv].uv = corner
        return self.add(shape, material, at, rotation, fixed_uv=True)

    def done(self, parent=None, at=(0, 0, 0), rotation=None, sharp=38, uv_size=None):
        """Returns the finished object. Faces without texture coordinates get them by projection from the side that they face.
        `uv_size` is the length in metres that the texture covers (default: the whole object)."""
        self._project(uv_size)
        mesh = bpy.data.meshes.new(self.name)
        self.mesh.faces.layers.int.remove(self.fixed_uv)
        self.mesh.to_mesh(mesh)
        self.mesh.free()
        mesh = in_order(mesh)
        for m in self.materials:
            mesh.materials.append(m)
        mesh.use_auto_smooth = True
        mesh.auto_smooth_angle = math.radians(sharp)
        thing = bpy.data.objects.new(self.name, mesh)
        thing.modifiers.new("flat faces stay flat", "WEIGHTED_NORMAL").keep_sharp = True
        put(thing, parent, at, rotation)
        return thing

    def _project(self, uv_size):
        uv = self.mesh.loops.layers.uv["UVMap"]
        if not uv_size:
            points = [v.co for v in self.mesh.verts]
            uv_size = max(max(p[i] for p in points) - min(p[i] for p in points) for i in range(3)) or 1
        for face in self.mesh.faces:
            if face[self.fixed_uv]:
                continue
            n = [abs(c) for c in face.normal]
            axis = n.index(max(n))
            for loop in face.loops:
                x, y, z = loop.vert.co / uv_size
                loop[uv].uv = ((y, z), (x, z), (x, y))[axis]


def in_order(mesh):
    """Returns the mesh with sorted vertices and faces. Blender's bevels number them differently each time, but an unchanged
    script should generate an unchanged file."""
    points = [tuple(v.co) for v in mesh.vertices]
    order = sorted(range(len(points)), key=lambda i: points[i])
    number = {old: new for new, old in enumerate(order)}
    uv = mesh.uv_layers["UVMap"].data
    faces = []
    for face in mesh.polygons:
        corners = [(number[mesh.loops[i].vertex_index], tuple(uv[i].uv)) for i in face.loop_indices]
        first = corners.index(min(corners))
        faces.append((corners[first:] + corners[:first], face.material_index))
    faces.sort()
    result = bpy.data.meshes.new(mesh.name)
    result.from_pydata([points[i] for i in order], [], [[c[0] for c in corners] for corners, _ in faces])
    result.uv_layers.new(name="UVMap").data.foreach_set("uv", [x for corners, _ in faces for c in corners for x in c[1]])
    result.polygons.foreach_set("material_index", [slot for _, slot in faces])
    result.polygons.foreach_set("use_smooth", [True] * len(faces))
    name = mesh.name
    bpy.data.meshes.remove(mesh)
    result.name = name
    return result


def is_inside_out(shape):
    """Returns whether a closed shape's faces point inwards, for example because the profile of its `lathe` runs downwards."""
    rims = {}  # counts rims by position, because a profile that returns to its start has two rings there
    for edge in shape.edges:
        if edge.is_boundary:
            ends = frozenset(tuple(round(c, 6) for c in v.co) for v in edge.verts)
            rims[ends] = rims.get(ends, 0) + 1
    return all(count == 2 for count in rims.values()) and shape.calc_volume(signed=True) < 0


def soften(shape, radius, segments=2):
    if radius > 0:
        bmesh.ops.bevel(shape, geom=list(shape.edges), offset=radius, segments=segments, profile=0.5, affect="EDGES")


def rounded(width, depth, radius, steps=5):
    """The outline of a rectangle with round corners, for `slab`."""
    outline = []
    for cx, cy, start in ((1, 1, 0), (-1, 1, 90), (-1, -1, 180), (1, -1, 270)):
        for i in range(steps + 1):
            a = math.radians(start + 90 * i / steps)
            outline.append((cx * (width / 2 - radius) + radius * math.cos(a), cy * (depth / 2 - radius) + radius * math.sin(a)))
    return outline


def curve(points, steps=8, closed=False):
    """A smooth line through points."""
    p = [Vector(q) for q in points]
    n = len(p)
    line = []
    for i in range(n if closed else n - 1):
        a, b, c, d = ((p[(i + k) % n] for k in (-1, 0, 1, 2)) if closed
                      else (p[max(i - 1, 0)], p[i], p[i + 1], p[min(i + 2, n - 1)]))
        for s in range(steps):
            t = s / steps
            line.append(0.5 * (2 * b + (c - a) * t + (2 * a - 5 * b + 4 * c - d) * t**2 + (3 * b - a - 3 * c + d) * t**3))
    return line if closed else line + [p[-1]]


def swell(profile, steps=4):
    """Returns a smooth profile for `lathe` through a few points."""
    return [(max(p.x, 0), p.y) for p in curve([(r, z, 0) for r, z in profile], steps)]


# ---------------------------------------------------------------- the scene

def put(thing, parent=None, at=(0, 0, 0), rotation=None):
    bpy.context.scene.collection.objects.link(thing)
    thing.parent = parent
    thing.matrix_local = Matrix.Translation(at) @ (rotation or Matrix.Identity(4))
    return thing


def node(name, parent=None, at=(0, 0, 0), rotation=None):
    """A node without a mesh, which marks a position."""
    thing = bpy.data.objects.new(name, None)
    thing.empty_display_size = 0.02
    return put(thing, parent, at, rotation)


def collider(owner, size, at=(0, 0, 0), rotation=None, number=""):
    """A box for physics, which is never drawn. The game makes a collider of each node whose name ends in `_collider`."""
    box = Solid(f"{owner.name}{number}_collider")
    box.box(size, material("collider", "#40ff80", 1.0, alpha=0.3), bevel=0)
    return box.done(owner, at, rotation)


def export(name, **options):
    path = os.path.join(MODELS, name + ".glb")
    os.makedirs(MODELS, exist_ok=True)
    settings = dict(
        filepath=path, export_format="GLB", export_yup=True, export_apply=True, export_texcoords=True,
        export_normals=True, export_tangents=False, export_colors=False, export_cameras=False, export_lights=False,
        export_extras=False, export_animations=False, export_morph=True, export_morph_normal=False, export_skins=True,
    )
    settings.update(options)
    bpy.ops.export_scene.gltf(**settings)
    print(f"{name}.glb {os.path.getsize(path) / 1024:.0f} KB")


def wanted(name):
    """Returns whether to generate this file. The script's arguments are the names of the files; without arguments, all are generated."""
    names = sys.argv[sys.argv.index("--") + 1 :] if "--" in sys.argv else []
    return not names or name in names
