"""Organic shapes. A shape is a signed distance function: it returns the distance of points to its surface, negative inside.

Shapes are blended, converted to a closed mesh, and simplified. The normals come from the blended shape, so that few vertices are
enough for smooth shading. Bone weights depend on the distance to the bones, and only connected bones share vertices.
"""

import bmesh
import bpy
import numpy as np
from mathutils import Matrix, Vector
from mathutils.kdtree import KDTree


def vec(*v):
    return np.array(v, float)


# ---------------------------------------------------------------- distances

def sphere(p, centre, radius):
    return np.linalg.norm(p - centre, axis=1) - radius


def ellipsoid(p, centre, radii, axes=None):
    """`axes`: three rows, the directions of the radii."""
    q = p - centre
    if axes is not None:
        q = q @ np.asarray(axes, float).T
    radii = np.asarray(radii, float)
    k0 = np.linalg.norm(q / radii, axis=1)
    k1 = np.linalg.norm(q / radii**2, axis=1)
    return np.where(k1 > 1e-9, k0 * (k0 - 1) / np.maximum(k1, 1e-9), -radii.min())


def limb(p, a, b, ra, rb, flat=None):
    """A tube with round ends from a to b, whose radius changes from ra to rb. `flat` = (direction, factor) scales its thickness
    in this direction."""
    a, b = np.asarray(a, float), np.asarray(b, float)
    along = b - a
    t = np.clip((p - a) @ along / (along @ along), 0, 1)
    away = p - a - t[:, None] * along
    if flat is not None:
        direction, factor = np.asarray(flat[0], float), flat[1]
        away = away + np.outer(away @ direction * (1 / factor - 1), direction)
    return np.linalg.norm(away, axis=1) - (ra + (rb - ra) * t)


def chain(p, points, radii, flat=None):
    d = limb(p, points[0], points[1], radii[0], radii[1], flat)
    for i in range(1, len(points) - 1):
        d = np.minimum(d, limb(p, points[i], points[i + 1], radii[i], radii[i + 1], flat))
    return d


def blend(a, b, k):
    """The union of two shapes, with a smooth transition of about k metres."""
    h = np.maximum(k - np.abs(a - b), 0) / k
    return np.minimum(a, b) - h * h * k / 4


def carve(a, b, k):
    """Shape a without b, with edges that are rounded by about k metres."""
    h = np.maximum(k - np.abs(a + b), 0) / k
    return np.maximum(a, -b) + h * h * k / 4


def ramp(x, low, high):
    t = np.clip((x - low) / (high - low), 0, 1)
    return t * t * (3 - 2 * t)


# ---------------------------------------------------------------- from distance to mesh

def steps(*marks):
    """Returns the coordinates of a grid's lines: (from, distance), (from, distance), ..., end. Use smaller distances where a
    shape has details."""
    *parts, end = marks
    lines = [parts[0][0]]
    for (_, size), after in zip(parts, [p[0] for p in parts[1:]] + [end]):
        count = max(1, int(round((after - lines[-1]) / size)))
        lines += list(np.linspace(lines[-1], after, count + 1)[1:])
    return np.array(lines)


def evaluate(field, points, chunk=60000):
    return np.concatenate([field(points[i : i + chunk]) for i in range(0, len(points), chunk)]) if len(points) else np.zeros(0)


def surface(field, xs, ys, zs, block=6):
    """Returns vertices and triangles of the surface where `field` is 0. The grid can be irregular."""
    size = [len(xs), len(ys), len(zs)]
    values = np.full(size, 1.0, np.float32)
    lines = (xs, ys, zs)
    starts = [np.arange(0, n - 1, block) for n in size]
    ends = [np.minimum(s + block, n - 1) for s, n in zip(starts, size)]
    middles = [(line[s] + line[e]) / 2 for line, s, e in zip(lines, starts, ends)]
    halves = [(line[e] - line[s]) / 2 for line, s, e in zip(lines, starts, ends)]
    grid = np.stack(np.meshgrid(*middles, indexing="ij"), -1).reshape(-1, 3)
    reach = np.sqrt(sum(h**2 for h in np.meshgrid(*halves, indexing="ij"))).ravel()
    coarse = evaluate(field, grid)
    shape = [len(s) for s in starts]
    near = np.abs(coarse) < reach * 1.25 + 0.004
    for index in np.flatnonzero(~near & (coarse < 0)):
        i, j, k = np.unravel_index(index, shape)
        values[starts[0][i] : ends[0][i] + 1, starts[1][j] : ends[1][j] + 1, starts[2][k] : ends[2][k] + 1] = -1
    wanted = np.zeros(size, bool)
    for index in np.flatnonzero(near):
        i, j, k = np.unravel_index(index, shape)
        wanted[starts[0][i] : ends[0][i] + 1, starts[1][j] : ends[1][j] + 1, starts[2][k] : ends[2][k] + 1] = True
    spots = np.argwhere(wanted)
    values[wanted] = evaluate(field, np.stack([line[spots[:, i]] for i, line in enumerate(lines)], 1))

    # One vertex in each cell that the surface crosses, at the mean of its crossings.
    inside = values < 0
    corners = [(i, j, k) for i in (0, 1) for j in (0, 1) for k in (0, 1)]
    cut = lambda a, i, j, k: a[i : a.shape[0] - 1 + i, j : a.shape[1] - 1 + j, k : a.shape[2] - 1 + k]  # noqa: E731
    count = sum(cut(inside, *c).astype(np.int8) for c in corners)
    cells = np.argwhere((count > 0) & (count < 8))
    number = np.full([n - 1 for n in size], -1, np.int64)
    number[tuple(cells.T)] = np.arange(len(cells))
    total, crossings = np.zeros((len(cells), 3)), np.zeros(len(cells))
    for a in corners:
        for axis in range(3):
            if a[axis]:
                continue
            b = list(a)
            b[axis] = 1
            at, bt = cells + a, cells + b
            va, vb = values[tuple(at.T)].astype(float), values[tuple(bt.T)].astype(float)
            crosses = (va < 0) != (vb < 0)
            t = np.where(crosses, va / np.where(crosses, va - vb, 1), 0)[:, None]
            pa = np.stack([line[at[:, i]] for i, line in enumerate(lines)], 1)
            pb = np.stack([line[bt[:, i]] for i, line in enumerate(lines)], 1)
            total += np.where(crosses[:, None], pa + (pb - pa) * t, 0)
            crossings += crosses
    vertices = total / crossings[:, None]

    # A quad around each edge of the grid that the surface crosses.
    quads = []
    for axis in range(3):
        u, v = (axis + 1) % 3, (axis + 2) % 3
        first = [slice(None)] * 3
        second = [slice(None)] * 3
        first[axis], second[axis] = slice(0, -1), slice(1, None)
        a, b = inside[tuple(first)], inside[tuple(second)]
        for edges, flip in ((np.argwhere(a & ~b), False), (np.argwhere(~a & b), True)):
            edges = edges[(edges[:, u] > 0) & (edges[:, v] > 0) & (edges[:, u] < size[u] - 1) & (edges[:, v] < size[v] - 1)]
            around = []
            for du, dv in ((-1, -1), (0, -1), (0, 0), (-1, 0)):
                cell = edges.copy()
                cell[:, u] += du
                cell[:, v] += dv
                around.append(number[tuple(cell.T)])
            quad = np.stack(around, 1)
            quads.append(quad[:, ::-1] if flip else quad)
    quads = np.concatenate(quads)
    return vertices, np.concatenate([quads[:, [0, 1, 2]], quads[:, [0, 2, 3]]])


def surface_normals(field, points, reach=0.0006):
    """Returns the normal of the shape at each point."""
    g = np.stack([evaluate(field, points + d) - evaluate(field, points - d) for d in np.eye(3) * reach], 1)
    return g / np.maximum(np.linalg.norm(g, axis=1, keepdims=True), 1e-9)


def move_to_surface(field, points, rounds=2, most=0.002):
    """Moves points onto the surface."""
    for _ in range(rounds):
        d = np.clip(evaluate(field, points), -most, most)
        points = points - surface_normals(field, points) * d[:, None]
    return points


CARE = 3.0  # weight of `importance` compared with the curvature, when triangles are removed


def simplified(vertices, triangles, target, importance=None):
    """Simplifies a mesh to about `target` triangles. More of them are kept where the shape is curved, and where `importance`, 0
    to 1 for each vertex, is high."""
    scale = 100.0  # the modifier's tolerances are meant for larger objects
    mesh = bpy.data.meshes.new("thin")
    mesh.from_pydata((vertices * scale).tolist(), [], triangles.tolist())
    thing = bpy.data.objects.new("thin", mesh)
    bpy.context.scene.collection.objects.link(thing)
    fewer = thing.modifiers.new("fewer", "DECIMATE")
    fewer.ratio = target / len(triangles)
    if importance is not None:
        group = thing.vertex_groups.new(name="may go")
        levels = np.round(np.clip(importance, 0, 1) * 10).astype(int)
        for level in range(11):
            group.add(np.flatnonzero(levels == level).tolist(), 1 - level * 0.095, "REPLACE")
        fewer.vertex_group = "may go"
        fewer.vertex_group_factor = CARE
    result = thing.evaluated_get(bpy.context.evaluated_depsgraph_get()).to_mesh()
    points = np.empty(len(result.vertices) * 3)
    result.vertices.foreach_get("co", points)
    faces = np.array([tuple(p.vertices) for p in result.polygons if len(p.vertices) == 3])
    bpy.data.objects.remove(thing)
    bpy.data.meshes.remove(mesh)
    return points.reshape(-1, 3) / scale, faces


def flesh(field, lattice, target, importance=None):
    """Returns vertices, triangles and normals of a shape with about `target` triangles."""
    vertices, triangles = surface(field, *lattice)
    vertices = move_to_surface(field, vertices, 1)
    vertices, triangles = simplified(vertices, triangles, target, importance(vertices) if importance else None)
    vertices = move_to_surface(field, vertices)
    return vertices, triangles, surface_normals(field, vertices)


def garment(outer, ends, fine, target, lining=0.035, thick=0.0035):
    """Returns cloth with the shape of `outer`. It is open where `ends` is positive, and folded inwards at its openings."""
    solid = lambda p: np.maximum(outer(p), ends(p))  # noqa: E731
    points, triangles = simplified(*fine, target)
    points = move_to_surface(solid, points)
    middle = points[triangles].mean(1)
    triangles = triangles[np.abs(evaluate(outer, middle)) <= np.abs(evaluate(ends, middle))]
    used = np.unique(triangles)
    number = np.full(len(points), -1)
    number[used] = np.arange(len(used))
    points, triangles = points[used], number[triangles]

    # Edges at an opening belong to one triangle. Their points must lie on both surfaces.
    edges = np.concatenate([triangles[:, [0, 1]], triangles[:, [1, 2]], triangles[:, [2, 0]]])
    keys = np.sort(edges, 1) @ (len(points), 1)
    _, first, count = np.unique(keys, return_index=True, return_counts=True)
    border = edges[first[count == 1]]
    rim = np.unique(border)
    for _ in range(6):
        points[rim] = move_to_surface(ends, move_to_surface(outer, points[rim], 1, 0.004), 1, 0.004)
    normals = surface_normals(outer, points, 0.0015)

    near = evaluate(ends, points) > -lining
    inner = triangles[near[triangles].any(1)]
    used = np.unique(np.concatenate([inner.ravel(), rim]))
    number = np.full(len(points), -1)
    number[used] = np.arange(len(used)) + len(points)
    a, b = border[:, 0], border[:, 1]
    band = np.concatenate([np.stack([b, a, number[a]], 1), np.stack([b, number[a], number[b]], 1)])
    return (np.concatenate([points, points[used] - normals[used] * thick]), np.concatenate([triangles, number[inner][:, ::-1], band]),
            np.concatenate([normals, -normals[used]]))


def object_with_normals(name, vertices, triangles, normals, uvs, materials, slots=None):
    """Creates an object with the given normals (one per vertex) and texture coordinates (one per triangle corner)."""
    mesh = bpy.data.meshes.new(name)
    mesh.from_pydata(vertices.tolist(), [], triangles.tolist())
    for m in materials:
        mesh.materials.append(m)
    if slots is not None:
        mesh.polygons.foreach_set("material_index", slots.astype(np.int32))
    mesh.uv_layers.new(name="UVMap").data.foreach_set("uv", np.asarray(uvs, np.float32).ravel())
    mesh.polygons.foreach_set("use_smooth", np.ones(len(triangles), bool))
    mesh.use_auto_smooth = True
    mesh.normals_split_custom_set_from_vertices(normals.tolist())
    thing = bpy.data.objects.new(name, mesh)
    bpy.context.scene.collection.objects.link(thing)
    return thing


# ---------------------------------------------------------------- bones

class Bone:
    """`bend` is the direction in which the bone's end moves when the joint bends, for a finger towards the palm."""

    def __init__(self, name, parent, head, tail, bend, radius=0.02, soft=0.01, skin=True):
        self.name, self.parent = name, parent
        self.head, self.tail = np.asarray(head, float), np.asarray(tail, float)
        self.bend, self.radius, self.soft, self.skin = np.asarray(bend, float), radius, soft, skin

    def frame(self):
        """Returns the bone's axes: x along the bone, y in the direction of `bend`. In the game these are -x and y, and a negative
        rotation about z bends the joint."""
        x = (self.tail - self.head) / np.linalg.norm(self.tail - self.head)
        y = self.bend - x * (self.bend @ x)
        y /= np.linalg.norm(y)
        m = np.eye(4)
        m[:3, 0], m[:3, 1], m[:3, 2], m[:3, 3] = x, y, np.cross(x, y), self.head
        return m


def skeleton(name, bones, frames=None):
    """`frames` replaces the axes of some bones, by name."""
    armature = bpy.data.armatures.new(name)
    thing = bpy.data.objects.new(name, armature)
    bpy.context.scene.collection.objects.link(thing)
    bpy.context.view_layer.objects.active = thing
    bpy.ops.object.mode_set(mode="EDIT")
    for bone in bones:
        edit = armature.edit_bones.new(bone.name)
        edit.head, edit.tail = (0, 0, 0), (0, 0.02, 0)
        edit.matrix = Matrix((frames or {}).get(bone.name, bone.frame()).tolist())
        edit.length = 0.02
        if bone.parent:
            edit.parent = armature.edit_bones[bone.parent]
    bpy.ops.object.mode_set(mode="OBJECT")
    return thing


def bone_weights(points, triangles, bones, friends=(), rounds=6):
    """Returns bone weights (points x bones). A point follows its nearest bone, with a smooth transition to connected bones;
    `friends` lists additional pairs."""
    skin = [b for b in bones if b.skin]
    place = {b.name: i for i, b in enumerate(skin)}
    kin = np.eye(len(skin), dtype=bool)
    pairs = [(b.name, b.parent) for b in skin if b.parent in place] + list(friends)
    for a, b in pairs:
        kin[place[a], place[b]] = kin[place[b], place[a]] = True
    far = np.stack([limb(points, b.head, b.tail, b.radius, b.radius) for b in skin], 1)
    owner = far.argmin(1)
    soft = np.array([b.soft for b in skin])
    over = far - far.min(1, keepdims=True)
    weights = np.where(kin[owner], np.maximum(1 - over / np.minimum(soft[owner][:, None], soft[None, :]), 0) ** 2, 0)
    weights /= weights.sum(1, keepdims=True)
    return smooth(weights, triangles, rounds), [b.name for b in skin]


def smooth(values, triangles, rounds):
    edges = np.concatenate([triangles[:, [0, 1]], triangles[:, [1, 2]], triangles[:, [2, 0]]])
    edges = np.unique(np.sort(edges, 1), axis=0)
    degree = np.bincount(edges.ravel(), minlength=len(values))[:, None]
    order = [np.concatenate([edges[:, 0], edges[:, 1]]), np.concatenate([edges[:, 1], edges[:, 0]])]
    sort = np.argsort(order[0], kind="stable")
    source, bounds = order[1][sort], np.searchsorted(order[0][sort], np.arange(len(values)))
    for _ in range(rounds):
        around = np.add.reduceat(values[source], np.minimum(bounds, len(source) - 1), axis=0)
        around[degree[:, 0] == 0] = 0
        values = np.where(degree > 0, 0.5 * values + 0.5 * around / np.maximum(degree, 1), values)
    return values


def nearest_weights(points, givers, weights, count=4):
    """Returns bone weights for clothes, interpolated from the nearest points of the skin."""
    tree = KDTree(len(givers))
    for i, p in enumerate(givers):
        tree.insert(p, i)
    tree.balance()
    result = np.zeros((len(points), weights.shape[1]))
    for i, p in enumerate(points):
        for _, j, d in tree.find_n(p, count):
            result[i] += weights[j] / (d + 1e-4)
    return result / result.sum(1, keepdims=True)


def bind_to_bones(thing, armature, weights, names):
    """Binds an object to bones, with at most four bones per vertex."""
    weights = weights.copy()
    if weights.shape[1] > 4:
        weights[weights < np.sort(weights, 1)[:, -4][:, None]] = 0
    weights[weights < 0.01] = 0
    weights /= weights.sum(1, keepdims=True)
    for k, name in enumerate(names):
        group = thing.vertex_groups.new(name=name)
        for i in np.flatnonzero(weights[:, k]):
            group.add([int(i)], float(weights[i, k]), "REPLACE")
    thing.parent = armature
    thing.modifiers.new("bones", "ARMATURE").object = armature
    return thing
