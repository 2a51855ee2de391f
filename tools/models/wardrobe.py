"""The wardrobe: clothes that are cut out of the patient's skin and moved outwards, so that they fit and deform in the same way.

Needs only numpy, and a finished content/models/patient.glb. All coordinates are in the axes of that file: metres, y up, the
figure faces z, its left arm is at +x. Textures are nearly white, because avatars tint them.
"""

import json
import os
import struct
import zlib

import numpy as np

HERE = os.path.dirname(os.path.abspath(__file__))
CONTENT = os.path.normpath(os.path.join(HERE, "..", "..", "content"))
ROOM = os.path.join(CONTENT, "wardrobe")
EDGE = 0.045  # margin around the visible part of a texture, as a fraction of it; otherwise neighbours in an atlas would shine through


# ---------------------------------------------------------------- the patient

class Figure:
    def __init__(self, path):
        data = open(path, "rb").read()
        size = struct.unpack("<I", data[12:16])[0]
        self.json, self.bytes = json.loads(data[20 : 20 + size]), data[28 + size :]
        self.nodes = self.json["nodes"]
        self.parents = {child: i for i, node in enumerate(self.nodes) for child in node.get("children", [])}
        skin = self.json["skins"][0]
        self.joints = skin["joints"]
        self.inverse = self.read(skin["inverseBindMatrices"])

    def read(self, accessor):
        a = self.json["accessors"][accessor]
        view = self.json["bufferViews"][a["bufferView"]]
        kind = {5126: np.float32, 5123: np.uint16, 5125: np.uint32, 5121: np.uint8}[a["componentType"]]
        width = {"SCALAR": 1, "VEC2": 2, "VEC3": 3, "VEC4": 4, "MAT4": 16}[a["type"]]
        start = view.get("byteOffset", 0) + a.get("byteOffset", 0)
        return np.frombuffer(self.bytes, kind, a["count"] * width, start).reshape(-1, width).copy()

    def node(self, name):
        return next(i for i, node in enumerate(self.nodes) if node.get("name") == name)

    def place(self, name):
        """Returns the position of a node in the rest pose. The attachment points for loose items have no rotation."""
        at, point = self.node(name), np.zeros(3)
        while at is not None:
            node = self.nodes[at]
            point = turned(node.get("rotation", [0, 0, 0, 1]), point * node.get("scale", [1, 1, 1])) + node.get("translation", [0, 0, 0])
            at = self.parents.get(at)
        return point

    def mesh(self, name, parts=None, shapes=()):
        mesh = next(m for m in self.json["meshes"] if m["name"] == name)
        targets = (mesh.get("extras") or {}).get("targetNames", [])
        pieces = []
        for i, primitive in enumerate(mesh["primitives"]):
            if parts is not None and i not in parts:
                continue
            a = primitive["attributes"]
            points = self.read(a["POSITION"])
            for shape in ("without_shirt", "without_shorts"):  # undo that the patient's clothes press the skin in
                if shape in targets:
                    points = points + self.read(primitive["targets"][targets.index(shape)]["POSITION"])
            uv = self.read(a["TEXCOORD_0"])
            pieces.append(Piece(points, uv, self.read(a["TEXCOORD_1"]) if "TEXCOORD_1" in a else uv, self.read(a["JOINTS_0"]), self.read(a["WEIGHTS_0"]),
                                self.read(primitive["indices"]).reshape(-1, 3),
                                {s: self.read(primitive["targets"][targets.index(s)]["POSITION"]) for s in shapes}))
        return joined(pieces)


def turned(q, p):
    u, w = np.array(q[:3]), q[3]
    return p + 2 * np.cross(u, np.cross(u, p) + w * p)


# ---------------------------------------------------------------- pieces

class Piece:
    def __init__(self, points, uv, uv1, joints, weights, triangles, shapes=None):
        self.points, self.uv, self.uv1 = points.astype(float), uv.astype(float), uv1.astype(float)
        self.joints, self.weights, self.triangles = joints.astype(int), weights.astype(float), triangles.astype(int)
        self.shapes = shapes or {}

    def taken(self, vertices, triangles):
        return Piece(self.points[vertices], self.uv[vertices], self.uv1[vertices], self.joints[vertices], self.weights[vertices], triangles,
                     {name: d[vertices] for name, d in self.shapes.items()})

    def part(self, keep):
        """Returns some of the triangles, selected by their indices or by a flag for each."""
        chosen = self.triangles[keep]
        vertices, numbers = np.unique(chosen, return_inverse=True)
        return self.taken(vertices, numbers.reshape(-1, 3))

    def cut(self, inside):
        """Returns the part where `inside`, a number for each vertex, is positive. Triangles at the hem are cut."""
        ends, made, triangles = [], {}, []

        def on_hem(i, j):
            key = (min(i, j), max(i, j))
            if key not in made:
                made[key] = len(self.points) + len(ends)
                ends.append((*key, inside[key[0]] / (inside[key[0]] - inside[key[1]])))
            return made[key]

        is_in = inside > 0
        count = is_in[self.triangles].sum(1)
        for corners in self.triangles[(count == 1) | (count == 2)]:
            polygon = []
            for i, j in zip(corners, np.roll(corners, -1)):
                if is_in[i]:
                    polygon.append(i)
                if is_in[i] != is_in[j]:
                    polygon.append(on_hem(i, j))
            triangles += [(polygon[0], polygon[k], polygon[k + 1]) for k in range(1, len(polygon) - 1)]
        a, b = (np.array([e[k] for e in ends], int) for k in (0, 1))
        t = np.array([e[2] for e in ends])[:, None]
        def longer(values): return np.concatenate([values, values[a] * (1 - t) + values[b] * t]) if len(ends) else values
        nearer = np.where(t[:, 0] < 0.5, a, b) if len(ends) else np.zeros(0, int)  # copies the bone weights of the nearer vertex
        whole = Piece(longer(self.points), longer(self.uv), longer(self.uv1), np.concatenate([self.joints, self.joints[nearer]]),
                      np.concatenate([self.weights, self.weights[nearer]]),
                      np.concatenate([self.triangles[count == 3], np.array(triangles, int).reshape(-1, 3)]), {n: longer(d) for n, d in self.shapes.items()})
        return whole.part(np.arange(len(whole.triangles)))

    def middle(self, values):
        return values[self.triangles].mean(1)

    def welded(self):
        """Returns an id for each vertex. Vertices at the same position have the same id, so that the seams of textures don't tear."""
        _, same = np.unique(np.round(self.points, 5), axis=0, return_inverse=True)
        return same.ravel()

    def normals(self):
        same = self.welded()
        a, b, c = (self.points[self.triangles[:, i]] for i in range(3))
        face = np.cross(b - a, c - a)
        total = np.zeros((same.max() + 1, 3))
        for i in range(3):
            np.add.at(total, same[self.triangles[:, i]], face)
        total /= np.maximum(np.linalg.norm(total, axis=1, keepdims=True), 1e-12)
        return total[same]

    def grown(self, by):
        self.points = self.points + self.normals() * (by(self.points)[:, None] if callable(by) else by)
        return self

    def smoothed(self, rounds, share=0.5):
        """Smooths the hollows between toes and muscles, which cloth doesn't follow. The hem stays unchanged."""
        same, edges, is_hem = self.edges()
        rim = np.zeros(same.max() + 1, bool)
        rim[edges[is_hem].ravel()] = True
        return self.relaxed(same, edges, ~rim, rounds, share)

    def with_smooth_hem(self, rounds=5):
        """Smooths the hem."""
        same, edges, is_hem = self.edges()
        rim = np.zeros(same.max() + 1, bool)
        rim[edges[is_hem].ravel()] = True
        return self.relaxed(same, edges[is_hem], rim, rounds, 0.5)

    def edges(self):
        """Returns the position id of each vertex, the edges as pairs of these ids, and which edges are at a hem."""
        same = self.welded()
        edges = np.sort(np.concatenate([same[self.triangles[:, [i, (i + 1) % 3]]] for i in range(3)]), axis=1)
        edges, uses = np.unique(edges, axis=0, return_counts=True)
        return same, edges, uses == 1

    def relaxed(self, same, edges, moves, rounds, share):
        """Moves the positions with a flag in `moves` towards the mean of their neighbours."""
        place = np.zeros((same.max() + 1, 3))
        place[same] = self.points
        for _ in range(rounds):
            total, degree = np.zeros_like(place), np.zeros(len(place))
            for a, b in ((0, 1), (1, 0)):
                np.add.at(total, edges[:, a], place[edges[:, b]])
                np.add.at(degree, edges[:, a], 1)
            mean = total / np.maximum(degree, 1)[:, None]
            place = np.where(moves[:, None], place + share * (mean - place), place)
        self.points = place[same]
        return self

    def with_smooth_weights(self, rounds=4):
        """Smooths the bone weights; otherwise a hem would get jagged when a leg is raised."""
        same, edges, _ = self.edges()
        count = same.max() + 1
        hold = np.zeros((count, self.joints.max() + 1))
        first = np.unique(same, return_index=True)[1]
        for k in range(4):
            np.add.at(hold, (np.arange(count), self.joints[first, k]), self.weights[first, k])
        degree = np.maximum(np.bincount(edges.ravel(), minlength=count), 1)[:, None]
        for _ in range(rounds):
            total = np.zeros_like(hold)
            np.add.at(total, edges[:, 0], hold[edges[:, 1]])
            np.add.at(total, edges[:, 1], hold[edges[:, 0]])
            hold = (hold + total / degree) / 2
        return self.bind(hold[same])

    def bind(self, hold):
        """Sets the bone weights: for each vertex the four largest ones in `hold`."""
        self.joints = np.argsort(-hold, 1, kind="stable")[:, :4]
        self.weights = np.take_along_axis(hold, self.joints, 1)
        self.weights[self.weights < 0.02 * self.weights[:, :1]] = 0
        self.weights /= self.weights.sum(1, keepdims=True)
        return self

    def wrapped(self, turn, down, times=1):
        """Wraps the texture around the piece, repeated `times` times. `turn` is the angle of each vertex (0 to 1), `down` its
        vertical position in the texture."""
        around = turn[self.triangles]
        laps = -np.round(around - around[:, :1]).astype(int)  # for triangles across the seam
        key = self.triangles * 3 + laps + 1
        vertices, numbers = np.unique(key, return_inverse=True)
        made = self.taken(vertices // 3, numbers.reshape(-1, 3))
        made.uv = np.stack([(turn[vertices // 3] + vertices % 3 - 1) * times, down[vertices // 3]], 1)
        return made

    def finer(self):
        """Splits each triangle into four."""
        edges = np.sort(np.concatenate([self.triangles[:, [i, (i + 1) % 3]] for i in range(3)]), axis=1)
        edges, numbers = np.unique(edges, axis=0, return_inverse=True)
        a, b = edges.T
        def longer(values): return np.concatenate([values, (values[a] + values[b]) / 2])
        nearer = np.concatenate([np.arange(len(self.points)), a])  # a new vertex copies the bone weights of one end of its edge
        count = len(self.triangles)
        ab, bc, ca = (numbers.ravel()[i * count : (i + 1) * count] + len(self.points) for i in range(3))
        x, y, z = self.triangles.T
        triangles = np.concatenate([np.stack(t, 1) for t in ((x, ab, ca), (ab, y, bc), (ca, bc, z), (ab, bc, ca))])
        return Piece(longer(self.points), longer(self.uv), longer(self.uv1), self.joints[nearer], self.weights[nearer], triangles,
                     {name: longer(d) for name, d in self.shapes.items()})

    def flat(self, chest=None):
        """Projects the left half of the texture from the front and the right half from behind. If `chest`, half the width of the
        chest, is given, the chest covers two thirds of each half, and the sleeves the rest."""
        behind = self.normals()[self.triangles].mean(1)[:, 2] < 0
        key = self.triangles + np.where(behind, len(self.points), 0)[:, None]
        vertices, numbers = np.unique(key, return_inverse=True)
        low, high = self.points.min(0), self.points.max(0)
        made = self.taken(vertices % len(self.points), numbers.reshape(-1, 3))
        across = (made.points[:, 0] - low[0]) / (high[0] - low[0])
        if chest:
            across = np.interp(made.points[:, 0], (low[0], -chest, chest, high[0]), (0, 1 / 6, 5 / 6, 1))
        down = 1 - (made.points[:, 1] - low[1]) / (high[1] - low[1])
        on_back = vertices >= len(self.points)
        half = 0.5 - 2 * EDGE
        made.uv = np.stack([np.where(on_back, 0.5 + EDGE + across * half, EDGE + across * half), EDGE + down * (1 - 2 * EDGE)], 1)
        return made


def joined(pieces):
    first, parts = 0, []
    for piece in pieces:
        parts.append(piece.triangles + first)
        first += len(piece.points)
    def all_of(name): return np.concatenate([getattr(piece, name) for piece in pieces])
    shapes = {name: np.concatenate([piece.shapes[name] for piece in pieces]) for name in pieces[0].shapes}
    return Piece(all_of("points"), all_of("uv"), all_of("uv1"), all_of("joints"), all_of("weights"), np.concatenate(parts), shapes)


def ramp(x, low, high):
    return np.clip((x - low) / (high - low), 0, 1)


def solid(rings, closed=(True, True)):
    """Returns a surface that connects rings with equal numbers of points. It has no bones yet."""
    rings = np.array(rings)
    count, around = rings.shape[:2]
    points = np.concatenate([rings, rings[:, :1]], 1).reshape(-1, 3)
    v, u = np.mgrid[0:count, 0 : around + 1]
    uv = np.stack([EDGE + u.ravel() / around * (1 - 2 * EDGE), EDGE + v.ravel() / max(count - 1, 1) * (1 - 2 * EDGE)], 1)
    triangles = []
    for i in range(count - 1):
        for k in range(around):
            a, b = i * (around + 1) + k, (i + 1) * (around + 1) + k
            triangles += [(a, b, a + 1), (a + 1, b, b + 1)]
    for end, is_closed in ((0, closed[0]), (count - 1, closed[1])):
        if is_closed:
            start = end * (around + 1)
            triangles += [(start, start + k, start + k + 1)[:: -1 if end else 1] for k in range(1, around - 1)]
    zero = np.zeros((len(points), 4))
    return Piece(points, uv, uv.copy(), zero, zero, np.array(triangles))


def ball(middle, radius, rows=12, around=20):
    radius = np.broadcast_to(radius, 3)
    rings = [[np.array(middle) + radius * (np.sin(t) * np.cos(a), -np.cos(t), np.sin(t) * np.sin(a)) for a in np.arange(around) * 2 * np.pi / around]
             for t in np.linspace(0.02, np.pi - 0.02, rows)]
    return outward(solid(rings))


def tube(path, radius, around=8, closed=False):
    path = np.array(path, float)
    rings = []
    for i, p in enumerate(path):
        before, after = (path[i - 1], path[(i + 1) % len(path)]) if closed else (path[max(i - 1, 0)], path[min(i + 1, len(path) - 1)])
        ahead = (after - before) / np.linalg.norm(after - before)
        side = np.cross(ahead, (0, 0, 1) if abs(ahead[2]) < 0.9 else (1, 0, 0))
        side /= np.linalg.norm(side)
        up = np.cross(ahead, side)
        rings.append([p + radius * (np.cos(a) * side + np.sin(a) * up) for a in np.arange(around) * 2 * np.pi / around])
    return outward(solid(rings + rings[:1] if closed else rings, (not closed, not closed)))


def outward(piece):
    a, b, c = (piece.points[piece.triangles[:, i]] for i in range(3))
    middle = piece.points.mean(0)
    if np.einsum("ij,ij->", np.cross(a - middle, b - middle), c - middle) < 0:
        piece.triangles = piece.triangles[:, ::-1]
    return piece


def standing_hair(piece, grows, count):
    """Returns upright tufts where `grows`, a flag for each vertex, is true, so that the outline of the hair isn't sharp; and
    their normals, which are those of the surface below. A tuft is visible from one side only, so neighbours face different
    directions."""
    chance = np.random.default_rng(5)
    ground = piece.triangles[grows[piece.triangles].all(1)]
    a, b, c = (piece.points[ground[:, i]] for i in range(3))
    size = np.linalg.norm(np.cross(b - a, c - a), axis=1)
    gap = 0.75 * np.sqrt(size.sum() / 2 / count)
    normals, places, sides, points, lit, uv = piece.normals(), np.zeros((0, 3)), np.zeros((0, 3)), [], [], []
    while len(places) < count:
        corners, shares = ground[chance.choice(len(size), p=size / size.sum())], chance.dirichlet((1, 1, 1))
        place, up = shares @ piece.points[corners], shares @ normals[corners]
        far = np.linalg.norm(places - place, axis=1)
        if (far < gap).any():
            continue
        ways = np.cross(up, chance.normal(size=(12, 3)))
        ways /= np.linalg.norm(ways, axis=1, keepdims=True)
        side = ways[(ways @ sides[np.argsort(far)[:3]].T).max(1, initial=-1).argmin()]
        places, sides = np.vstack([places, place]), np.vstack([sides, side])
        foot, tip, start = place - 0.003 * up, 0.011 * (up + 0.2 * chance.normal(size=3)), chance.random()
        points += [foot - 0.010 * side, foot + 0.010 * side, foot + 0.007 * side + tip, foot - 0.007 * side + tip]
        uv += [(start, 0.13), (start + 0.1, 0.13), (start + 0.1, 0.03), (start, 0.03)]
        lit += [up / np.linalg.norm(up)] * 4
    zero, first = np.zeros((len(points), 4)), 4 * np.arange(count)[:, None]
    return Piece(np.array(points), np.array(uv), np.array(uv), zero, zero, np.concatenate([first + (0, 1, 2), first + (0, 2, 3)])), np.array(lit)


# ---------------------------------------------------------------- the file

class Writer:
    """Each item is a separate node that contains its bones, so that scenes can load it alone."""

    def __init__(self, figure):
        self.figure, self.data = figure, bytearray()
        self.json = {"asset": {"version": "2.0", "generator": "wardrobe.py"}, "scene": 0, "scenes": [{"nodes": []}], "nodes": [], "meshes": [],
                     "skins": [], "accessors": [], "bufferViews": [], "buffers": []}

    def put(self, values, kind, form, target=None, bounds=False):
        values = np.ascontiguousarray(values, kind)
        while len(self.data) % 4:
            self.data.append(0)
        self.json["bufferViews"].append({"buffer": 0, "byteOffset": len(self.data), "byteLength": values.nbytes, **({"target": target} if target else {})})
        self.data += values.tobytes()
        component = {"f4": 5126, "u2": 5123, "u1": 5121}[kind]
        count = values.size if form == "SCALAR" else len(values)
        accessor = {"bufferView": len(self.json["bufferViews"]) - 1, "componentType": component, "count": count, "type": form}
        if bounds:
            accessor.update(min=values.min(0).tolist(), max=values.max(0).tolist())
        self.json["accessors"].append(accessor)
        return len(self.json["accessors"]) - 1

    def mesh(self, name, piece, is_skinned, normals=None):
        attributes = {
            "POSITION": self.put(piece.points, "f4", "VEC3", 34962, True),
            "NORMAL": self.put(piece.normals() if normals is None else normals, "f4", "VEC3", 34962),
            "TEXCOORD_0": self.put(piece.uv, "f4", "VEC2", 34962),
            "TEXCOORD_1": self.put(piece.uv1, "f4", "VEC2", 34962),
        }
        if is_skinned:
            attributes["JOINTS_0"] = self.put(piece.joints, "u1", "VEC4", 34962)
            attributes["WEIGHTS_0"] = self.put(piece.weights, "f4", "VEC4", 34962)
        primitive = {"attributes": attributes, "indices": self.put(piece.triangles.ravel(), "u2", "SCALAR", 34963)}
        mesh = {"name": name, "primitives": [primitive]}
        if piece.shapes:
            primitive["targets"] = [{"POSITION": self.put(d, "f4", "VEC3", 34962, True)} for d in piece.shapes.values()]
            mesh["extras"] = {"targetNames": list(piece.shapes)}
        self.json["meshes"].append(mesh)
        return len(self.json["meshes"]) - 1

    def node(self, **fields):
        self.json["nodes"].append(fields)
        return len(self.json["nodes"]) - 1

    def loose(self, name, piece, point, normals=None):
        """Adds an item that is attached to a point of the skeleton, which becomes its origin."""
        piece.points = piece.points - self.figure.place(point)
        self.json["scenes"][0]["nodes"].append(self.node(name=name, mesh=self.mesh(name, piece, False, normals)))

    def worn(self, name, piece):
        figure = self.figure
        used = np.unique(piece.joints[piece.weights > 0])
        bones = {}

        def bone(node):  # also adds the bone's parents
            if node in bones:
                return bones[node]
            from_ = figure.nodes[node]
            bones[node] = self.node(name=from_["name"], **{k: from_[k] for k in ("translation", "rotation", "scale") if k in from_})
            if from_["name"] != "Bip001":
                self.json["nodes"][bone(figure.parents[node])].setdefault("children", []).append(bones[node])
            return bones[node]

        joints = [bone(figure.joints[j]) for j in used]
        piece.joints = np.searchsorted(used, np.where(piece.weights > 0, piece.joints, used[0]))
        self.json["skins"].append({"joints": joints, "inverseBindMatrices": self.put(figure.inverse[used], "f4", "MAT4")})
        shown = self.node(name=name + "_mesh", mesh=self.mesh(name, piece, True), skin=len(self.json["skins"]) - 1)
        root = bone(figure.node("Bip001"))
        self.json["scenes"][0]["nodes"].append(self.node(name=name, children=[root, shown]))

    def save(self, path):
        while len(self.data) % 4:
            self.data.append(0)
        self.json["buffers"] = [{"byteLength": len(self.data)}]
        text = json.dumps(self.json, separators=(",", ":")).encode()
        text += b" " * (-len(text) % 4)
        with open(path, "wb") as file:
            file.write(struct.pack("<4sII", b"glTF", 2, 28 + len(text) + len(self.data)))
            file.write(struct.pack("<I4s", len(text), b"JSON") + text + struct.pack("<I4s", len(self.data), b"BIN\0") + self.data)


# ---------------------------------------------------------------- pictures

def save_picture(name, colours):
    """`colours` is an array of height x width x 3 or 4, with values from 0 to 1 and the upper row first."""
    pixels = np.round(np.clip(colours, 0, 1) * 255).astype(np.uint8)
    height, width, channels = pixels.shape
    rows = b"".join(b"\0" + row.tobytes() for row in pixels)

    def chunk(kind, data):
        return struct.pack(">I", len(data)) + kind + data + struct.pack(">I", zlib.crc32(kind + data))

    head = struct.pack(">IIBBBBB", width, height, 8, 6 if channels == 4 else 2, 0, 0, 0)
    with open(os.path.join(ROOM, name + ".png"), "wb") as file:
        file.write(b"\x89PNG\r\n\x1a\n" + chunk(b"IHDR", head) + chunk(b"IDAT", zlib.compress(rows, 9)) + chunk(b"IEND", b""))


def woven(size):
    y, x = np.mgrid[0:size, 0:size] + 0.5
    threads = np.tile(np.random.default_rng(3).normal(size=(32, 32)), (size // 32, size // 32))  # too fine to be visible one by one
    return y, x, np.repeat((0.94 + 0.009 * np.clip(threads, -2, 2))[..., None], 3, 2)


def cloth_pictures():
    size = 256
    y, x, plain = woven(size)
    save_picture("plain", plain)
    # Tops are visible from close up
    top, (v, u, fine) = 2 * size, woven(2 * size)
    save_picture("stripes", fine * np.where((v // 32) % 2 == 0, 1, 0.55)[..., None])
    save_picture("checks", fine * (1 - 0.22 * ((u // 32) % 2 == 0) - 0.22 * ((v // 32) % 2 == 0))[..., None])
    knit = 0.87 + 0.08 * np.abs(np.sin(v * np.pi / 8)) + 0.02 * np.sin(u * np.pi / 2 + np.pi * np.floor(v / 8)) + 0.015 * np.sin(u * 0.31 + 2 * np.sin(v * 0.05))
    sweater = np.repeat(knit[..., None], 3, 2)
    save_picture("ribs", sweater)
    heart = np.zeros((top, top, 1))  # on the chest, with the coverage of each pixel for smooth edges
    for dx, dy in np.ndindex(4, 4):
        hx, hy = (u + dx / 4 - 0.375 - top * 0.25) / 32, -(v + dy / 4 - 0.375 - top * 0.38) / 72 + 0.25
        heart[..., 0] += ((hx**2 + hy**2 - 0.6) ** 3 - hx**2 * hy**3 * 1.6 < 0) / 16
    save_picture("knit", sweater * (1 - heart * (0.05, 0.75, 0.7)))
    # A coat: from its hem at 0.565 m to its collar at 1.465 m, its chest between a sixth and five sixths of each half
    w = 2 * size
    v, u = np.mgrid[0:w, 0:w] + 0.5
    half = w * (0.5 - 2 * EDGE)
    cx = ((u - w * EDGE) / half - 0.5) * 1.5 * 0.35  # metres from the middle, in front
    cy = 1.465 - (v / w - EDGE) / (1 - 2 * EDGE) * 0.90
    coat = np.repeat((0.955 + 0.012 * np.sin(u * np.pi / 2) * np.sin(v * np.pi / 2))[..., None], 3, 2)
    front = u < w / 2
    def soft(inside, colour): coat[:] = coat * (1 - (k := ramp(inside, -0.0012, 0.0012) * front)[..., None]) + k[..., None] * np.array(colour)
    opening = (cy - 1.235) * 0.42 - abs(cx)
    soft(np.minimum(opening + 0.036, cy - 1.180 - abs(cx) * 0.2), (0.90, 0.905, 0.90))  # lapels
    soft(0.0016 - abs(np.minimum(opening + 0.036, cy - 1.180 - abs(cx) * 0.2)), (0.66, 0.68, 0.70))
    soft(opening, (0.25, 0.52, 0.55))                                                       # the shirt
    soft(np.minimum(opening, (cy - 1.36) * 0.6 - abs(cx)), (0.20, 0.43, 0.46))
    soft(np.minimum(0.0014 - abs(cx + 0.012), 1.190 - cy), (0.66, 0.68, 0.70))            # the line where the coat closes
    for height in (1.165, 1.075, 0.985, 0.895):
        soft(0.0075 - np.hypot(cx, cy - height), (0.62, 0.64, 0.66))
    for px, top, wide, deep in ((0.088, 1.265, 0.032, 0.07), (0.105, 0.930, 0.048, 0.13), (-0.105, 0.930, 0.048, 0.13)):
        edge = np.minimum(wide - abs(cx - px), deep / 2 - abs(cy - top + deep / 2))
        soft(0.0014 - abs(edge), (0.70, 0.72, 0.74))
    soft(np.minimum(0.004 - abs(cx - 0.088), 0.018 - abs(cy - 1.262)), (0.15, 0.3, 0.6))  # a pen
    save_picture("coat", coat)
    denim = 0.82 + 0.025 * np.sin((u + v) * np.pi / 3) + 0.08 * np.cos(u / top * 4 * np.pi)
    save_picture("denim", np.repeat(denim[..., None], 3, 2))
    leather = 0.86 + 0.05 * np.sin(x * 0.9 + 2 * np.sin(y * 0.3)) * np.sin(y * 1.1)
    shoe = np.repeat(leather[..., None], 3, 2)
    laces = (abs(x / size - 0.27) < 0.040) & (y / size % 0.075 < 0.022) & (y < size * 0.62) & (y > size * 0.08)
    shoe[laces] = 0.62
    shoe[y > size * 0.86] = 0.66  # the sole
    save_picture("leather", shoe)


def soft(noise, wide, tall):
    for axis, size in ((1, wide), (0, tall)):
        noise = sum(np.roll(noise, i, axis) for i in range(-size, size + 1)) / (2 * size + 1)
    return (noise - noise.mean()) / noise.std()


def even(t):
    return t * t * (3 - 2 * t)


def hair_tone(light):
    """Returns grey with few different values, which keeps the file small."""
    return np.repeat(np.round(np.clip(0.84 + light, 0.5, 1) * 32)[..., None] / 32, 3, 2)


def hair_pictures():
    chance = np.random.default_rng(7)

    # Vertical strands; each column is a few hairs
    size = 256
    y, x = np.mgrid[0:size, 0:size]
    strands = sum(share * soft(np.repeat(chance.normal(size=(1, size)), size, 0), wide, 0) for share, wide in ((0.5, 0), (0.6, 2), (0.5, 7)))
    strands = strands[y, (x + np.round(3 * np.sin(y * 2 * np.pi / size))).astype(int) % size] + 0.35 * soft(chance.normal(size=(size, size)), 0, 14)
    save_picture("strands", np.repeat(np.clip(0.80 + 0.11 * strands, 0.45, 1)[..., None], 3, 2))
    # Short hair: at its edge, the upper one of the texture, only the tips of single hairs are visible
    fur = 0.7 * soft(chance.normal(size=(size, size)), 1, 1) + 0.5 * soft(chance.normal(size=(size, size)), 0, 3)
    tips = np.clip(soft(chance.normal(size=(size, size)), 0, 6), -2, 2)
    save_picture("fur", np.dstack([hair_tone(0.07 * fur), even(ramp(y / size, 0.048 + 0.006 * tips, 0.120 + 0.014 * tips))]))


def beard_picture(inside):
    """`inside` is the distance of each pixel from the beard's edge, in metres. Hairs grow downwards, and each begins a little
    higher or lower."""
    chance = np.random.default_rng(11)
    hairs, tips = (soft(chance.normal(size=inside.shape), 0, tall) for tall in (7, 5))
    y, x = np.mgrid[0 : len(inside), 0 : len(inside)]
    there = even(ramp(inside[np.clip(y + np.round(1.1 * np.clip(tips, -2, 2)).astype(int), 0, len(inside) - 1), x], 0, 0.0025))
    save_picture("beard", np.dstack([hair_tone(0.07 * hairs * (there > 0)), there]))


def makeup_pictures():
    """Layers for the skin's texture of 1024 pixels. Each covers the rectangle that is set in its file."""
    y, x = np.mgrid[0:368, 0:656] + 0.5  # lips: 246 to 902, 52 to 420; their inner side is separate, at the upper right
    across, down = (x + 246 - 310) / 49, y + 52
    line = 385.5 - 9 * across**2
    full = np.clip(1 - across**2, 0, 1) ** 0.6
    lips = ramp(15 * full - (line - down), -1, 1.5) * ramp(18 * full - (down - line), -1, 1.5) * (np.abs(across) < 1)
    inner = 1 - ramp(np.hypot((x + 246 - 845) / 46, (down - 88) / 24), 0.85, 1)
    save_picture("lipstick", np.dstack([np.ones((368, 656, 3)), np.maximum(lips, inner)]))

    y, x = np.mgrid[0:64, 0:160] + 0.5  # cheeks: 150 to 470, 254 to 382, at half the size
    px, py = 150 + 2 * x, 254 + 2 * y
    cheeks = sum(np.exp(-(((px - m) / 34) ** 2 + ((py - 318) / 27) ** 2)) for m in (232, 388))
    save_picture("blush", np.dstack([np.ones((64, 160, 3)), 0.45 * cheeks * ramp(np.minimum(py - 254, 382 - py), 0, 12)]))

    y, x = np.mgrid[0:64, 0:128] + 0.5  # lids: 182 to 438, 172 to 300, at half the size
    px, py = 182 + 2 * x, 172 + 2 * y
    lids = sum(np.exp(-(((px - m) / 33) ** 2 + ((py - 222) / 17) ** 2)) for m in (248, 372)) * (py < 252)
    save_picture("eyeshadow", np.dstack([np.ones((64, 128, 3)), np.clip(lids * 1.1, 0, 1)]))


def read_picture(data):
    """Decodes a PNG image with 8 bits per channel. Returns height x width x 3 or 4 values from 0 to 1."""
    width, height, _, kind = struct.unpack(">IIBB", data[16:26])
    at, packed = 8, b""
    while at < len(data):
        length, name = struct.unpack(">I4s", data[at : at + 8])
        packed += data[at + 8 : at + 8 + length] if name == b"IDAT" else b""
        at += 12 + length
    channels = 4 if kind == 6 else 3
    lines = np.frombuffer(zlib.decompress(packed), np.uint8).reshape(height, -1).astype(int)
    rows = np.zeros((height + 1, width + 1, channels), int)
    for y, line in enumerate(lines):
        for x, value in enumerate(line[1:].reshape(width, channels)):
            left, up, corner = rows[y + 1, x], rows[y, x + 1], rows[y, x]
            guess = left + up - corner
            away = abs(guess - left), abs(guess - up), abs(guess - corner)
            nearest = np.where((away[0] <= away[1]) & (away[0] <= away[2]), left, np.where(away[1] <= away[2], up, corner))
            rows[y + 1, x + 1] = (value + (0, left, up, (left + up) // 2, nearest)[line[0]]) % 256
    return rows[1:, 1:] / 255


def covered_pixels(triangles, size, margin):
    """Returns which pixels of a texture the triangles cover, including a margin in pixels. Triangles are given in texture coordinates."""
    shown = np.zeros((size, size), bool)
    for a, b, c in triangles * size:
        low, high = np.floor(np.min([a, b, c], 0)).astype(int) - margin, np.ceil(np.max([a, b, c], 0)).astype(int) + margin
        x, y = np.meshgrid(np.arange(max(low[0], 0), min(high[0], size)) + 0.5, np.arange(max(low[1], 0), min(high[1], size)) + 0.5)
        area = np.cross(b - a, c - a)
        if x.size and abs(area) > 1e-9:
            sides = [(p, (q - p) / np.linalg.norm(q - p) * np.sign(area)) for p, q in ((a, b), (b, c), (c, a))]
            inside = np.min([np.cross(along, np.stack([x, y], 2) - p) for p, along in sides], 0) > -margin
            shown[max(low[1], 0) : min(high[1], size), max(low[0], 0) : min(high[0], size)] |= inside
    return shown


def pixel_positions(piece, size):
    """Returns the position on the figure of each pixel in a piece's texture, extrapolated beyond the triangles."""
    places, best = np.zeros((size, size, 3)), np.full((size, size), -np.inf)
    for points, at in zip(piece.points[piece.triangles], piece.uv[piece.triangles] * size):
        (left, top), (right, bottom) = np.clip([np.floor(at.min(0)) - 12, np.ceil(at.max(0)) + 12], 0, size).astype(int)
        x, y = np.meshgrid(np.arange(left, right) + 0.5, np.arange(top, bottom) + 0.5)
        corners = np.vstack([at.T, np.ones(3)])
        if abs(np.linalg.det(corners)) < 1e-6:
            continue
        shares = np.stack([x, y, np.ones_like(x)], 2) @ np.linalg.inv(corners).T
        window = slice(top, bottom), slice(left, right)
        nearer = shares.min(2) > best[window]
        places[window][nearer], best[window][nearer] = (shares @ points)[nearer], shares.min(2)[nearer]
    return places


def covered_skin(figure, body, covered):
    """Writes skin textures that are transparent below clothes, where `covered`, a number for each vertex, is positive. This skin
    would show through clothes in a deep bend, and with coarse levels of detail in any pose. Hips and forearms share pixels;
    pixels that are still visible on one of them are kept."""
    view = figure.json["bufferViews"][next(i for i in figure.json["images"] if i["name"] == "skin")["bufferView"]]
    start = view.get("byteOffset", 0)
    skin = read_picture(figure.bytes[start : start + view["byteLength"]])
    def shown(inside, margin): return covered_pixels((piece := body.cut(inside)).uv[piece.triangles], len(skin), margin)
    for names in (("arms",), ("legs",), ("arms", "legs")):
        inside = np.max([covered[name] for name in names], 0)
        hidden = shown(inside, 2) & ~shown(-inside, 1)
        save_picture("skin_without_" + "_".join(names), np.dstack([skin[..., :3], skin[..., 3] * ~hidden]))


def patient_pictures(figure):
    """Writes the textures of the patient's skin and eyes, and of eyes with other colours."""
    for image in figure.json["images"]:
        if image["name"] in ("skin", "eye"):
            view = figure.json["bufferViews"][image["bufferView"]]
            start = view.get("byteOffset", 0)
            data = figure.bytes[start : start + view["byteLength"]]
            shown = read_picture(data)[..., :3]
            save_picture(image["name"], shown)
            if image["name"] == "eye":
                eye = shown
    bright, blue = eye.mean(2, keepdims=True), ramp(eye[..., 2:] - eye[..., :1], 0.03, 0.2)  # only the iris is blue
    for name, colour in (("brown", (0.85, 0.45, 0.22)), ("grey", (0.86, 1.00, 1.12)), ("hazel", (1.02, 0.84, 0.45))):
        save_picture("eye_" + name, eye * (1 - blue) + bright * colour * blue)


# ---------------------------------------------------------------- the items

def main():
    figure = Figure(os.path.join(CONTENT, "models", "patient.glb"))
    out = Writer(figure)
    body = figure.mesh("body", shapes=("blink_left", "blink_right", "smile"))
    names = [figure.nodes[j]["name"] for j in figure.joints]
    shoulder, wrist = figure.place("Bip001 L UpperArm"), figure.place("Bip001 L Hand")

    def fields(piece):
        p = piece.points
        x = np.abs(p[:, 0])
        along = ((np.stack([x, p[:, 1], p[:, 2]], 1) - shoulder) @ (wrist - shoulder)) / ((wrist - shoulder) @ (wrist - shoulder))
        return x, p[:, 1], p[:, 2], along

    def below_collar(piece):
        """Returns the distance of each point from the collar of a sweater; negative inside of it."""
        x, y, z, _ = fields(piece)
        return np.maximum(1.415 - y, np.hypot(x, z + 0.018) - 0.067)

    def hung(piece):
        """Makes a piece around the hips follow raised thighs."""
        thighs, left = ramp(0.97 - piece.points[:, 1], 0, 0.16), ramp(piece.points[:, 0], -0.09, 0.09)
        for i, (bone, weight) in enumerate((("Pelvis", 1 - thighs), ("L Thigh", thighs * left), ("R Thigh", thighs * (1 - left)))):
            piece.joints[:, i], piece.weights[:, i] = names.index("Bip001 " + bone), weight
        return piece

    def over_hips(piece):
        """For a piece whose lower end is on the hips: a raised thigh pushes it up only in front."""
        behind = ramp(0.070 - piece.points[:, 2], 0, 0.060) * ramp(1.10 - piece.points[:, 1], 0, 0.05) * (np.abs(piece.points[:, 0]) < 0.2)
        hold = np.zeros((len(piece.points), len(names)))
        np.add.at(hold, (np.arange(len(hold))[:, None], piece.joints), piece.weights)
        for side in "LR":
            thigh = names.index(f"Bip001 {side} Thigh")
            hold[:, names.index("Bip001 Pelvis")] += hold[:, thigh] * behind
            hold[:, thigh] *= 1 - behind
        return piece.bind(hold).with_smooth_weights()

    # Skin in parts, so that covered ones can be omitted. `uv1` of the patient is the depth below shirt and shorts.
    x, y, z, along = fields(body)
    below_shorts = np.minimum.reduce([y - 0.665, 0.965 - y, 0.26 - x])
    hips, rest = body.cut(below_shorts), body.cut(-below_shorts)
    # Skin that is also visible above the lower collar of a sweater belongs to the neck.
    covered = np.minimum(rest.uv1[:, 0] - 0.6, below_collar(rest) - 0.025)
    torso, rest = rest.cut(covered), rest.cut(-covered)
    middle = rest.middle(rest.points)
    is_face = (middle[:, 1] > 1.2) & (np.abs(middle[:, 0]) < 0.17)
    is_hand = (middle[:, 1] > 0.7) & ~is_face
    face, hands, legs = rest.part(is_face), rest.part(is_hand), rest.part(~is_hand & ~is_face)
    feet, legs = legs.cut(0.10 - legs.points[:, 1]), legs.cut(legs.points[:, 1] - 0.10)
    for name, piece in (("skin_face", face), ("skin_torso", torso), ("skin_hands", hands), ("skin_hips", hips), ("skin_legs", legs), ("skin_feet", feet)):
        piece.uv1 = piece.uv.copy()  # for tattoos, because an atlas changes the first texture coordinates
        if name != "skin_face":
            piece.shapes = {}
        out.worn(name, piece)
    body.shapes = {}
    out.worn("eyes", joined([figure.mesh("l_eye"), figure.mesh("r_eye")]))

    # The skin that long sleeves and trousers hide
    collar = below_collar(body)
    below_sweater = np.minimum.reduce([y - 0.975, collar - 0.025, 1.440 - y, 0.90 - along])
    covered_skin(figure, body, {"arms": below_sweater, "legs": np.minimum(0.985 - y, 0.26 - x)})

    # Tops
    out.worn("tshirt", figure.mesh("clothes", [0]).flat())
    sweater = body.cut(np.minimum.reduce([y - 0.945, collar, 1.465 - y, 0.93 - along]))
    out.worn("sweater", over_hips(sweater).smoothed(6).grown(lambda p: 0.0125 + 0.016 * ramp(1.05 - p[:, 1], 0, 0.1) * (np.abs(p[:, 0]) < 0.2)).with_smooth_hem().flat(0.175))
    neckline = np.maximum(1.335 + 0.05 * ramp(-z, 0, 0.05) - y, x - 0.066)
    armhole = np.minimum(np.maximum(0.120 - x, 1.255 - y), 0.20 - x)
    tank = body.cut(np.minimum.reduce([y - 0.945, neckline, armhole, 1.465 - y]))
    out.worn("tank", over_hips(tank).smoothed(2).grown(lambda p: 0.0085 + 0.008 * ramp(1.05 - p[:, 1], 0, 0.1)).with_smooth_hem().flat())

    # A doctor's coat, with the shirt below it drawn in its texture; and gloves
    chest = body.cut(np.minimum.reduce([y - 0.900, collar, 1.465 - y, 0.95 - along])).smoothed(6)
    chest.grown(lambda p: 0.0165 + 0.012 * ramp(1.05 - p[:, 1], 0, 0.1) * (np.abs(p[:, 0]) < 0.2)).with_smooth_hem()
    around = np.arange(56) * 2 * np.pi / 56
    tails = []
    for t in np.linspace(0, 1, 12):
        flare = t * 0.050 + 0.006 * t * np.sin(7 * around)
        tails.append(np.stack([(0.183 + flare) * np.cos(around), np.full(56, 0.985 - 0.42 * t), -0.004 + (0.140 + flare) * np.sin(around)], 1))
    tails = hung(outward(solid(tails, (False, False))))
    out.worn("coat", joined([chest, tails]).flat(0.175))
    out.worn("gloves", body.cut(np.minimum(along - 0.90, x - 0.25)).grown(0.0014).flat())

    def spread(piece):
        """Returns points that are distributed over all triangles."""
        shares = np.array([(i, k, 6 - i - k) for i in range(7) for k in range(7 - i)]) / 6
        return np.einsum("sc,tcx->tsx", shares, piece.points[piece.triangles]).reshape(-1, 3)

    def outline(near, height, out_by, count=40):
        """Returns a horizontal ring of `count` points around the points `near`, which are given as (x, z)."""
        angles = np.arange(count) * 2 * np.pi / count
        away = np.stack([np.cos(angles), np.sin(angles)], 1)
        middle = (near.min(0) + near.max(0)) / 2
        reach = ((near - middle) @ away.T).max(0) + out_by
        turned_by = np.cos(angles[:, None] - angles[None, :])
        radius = np.where(turned_by > 0.05, reach[None, :] / np.maximum(turned_by, 0.05), np.inf).min(1)
        ring = middle + away * radius[:, None]
        return np.stack([ring[:, 0], np.full(count, height), ring[:, 1]], 1)

    def held(piece, skin, reach):
        """Makes a piece follow all skin within about `reach` metres."""
        hold = np.zeros((len(skin.points), skin.joints.max() + 1))  # weights (points of the skin x bones)
        np.add.at(hold, (np.arange(len(hold))[:, None], skin.joints), skin.weights)
        far = ((piece.points[:, None] - skin.points[None]) ** 2).sum(2)
        return piece.bind(np.exp(-far / reach**2) @ hold)

    # Trousers
    short = figure.mesh("clothes", [1])
    out.worn("shorts", short.flat())
    trousers = body.cut(np.minimum.reduce([y - 0.075, 1.005 - y, 0.26 - x]))
    out.worn("trousers", trousers.smoothed(5).grown(lambda p: 0.0085 - 0.0015 * ramp(p[:, 1], 0.91, 0.95) + 0.012 * ramp(0.48 - p[:, 1], 0, 0.20)).with_smooth_hem().flat())  # over the boots
    legs = body.cut(np.minimum.reduce([y - 0.50, 1.04 - y, 0.26 - x]))
    places, rings = spread(legs), []
    around = np.arange(56) * 2 * np.pi / 56
    away = np.stack([np.cos(around), 0 * around, np.sin(around)], 1)
    for height in np.linspace(1.010, 0.540, 16):  # close to the hips, so that tops cover the waist; then wider
        near = places[np.abs(places[:, 1] - max(height, 0.90)) < 0.012][:, [0, 2]]
        wide = 0.105 * ramp(0.945 - height, 0, 0.405) + 0.010 * ramp(0.92 - height, 0, 0.35) * np.sin(9 * around)
        rings.append(outline(near, height, 0.005, 56) + away * wide[:, None])
    skirt = hung(outward(solid(rings, (False, False))))
    skirt.uv1[:, 0] = ramp(0.93 - skirt.points[:, 1], 0, 0.35)  # how freely the cloth moves, 0 to 1
    out.worn("skirt", skirt)
    # A narrow skirt lies on the thighs of seated people. The wide one would stand up like a tent without cloth simulation
    rings = []
    for height in np.linspace(0.995, 0.560, 16):
        near = places[np.abs(places[:, 1] - height) < 0.012][:, [0, 2]]
        rings.append(outline(near, height, 0.006 + 0.012 * ramp(0.95 - height, 0, 0.39)))
    out.worn("narrow_skirt", held(outward(solid(rings, (False, False))), legs, 0.03))

    # Shoes: rings around the foot at several heights, on a sole
    def shod(height, thick, rise):
        feet = body.cut(height + 0.02 - y)
        inside = spread(feet)
        pieces = []
        for side in (1, -1):
            foot = inside[inside[:, 0] * side > 0]
            levels = [*np.linspace(height, 0.035, rise), 0.022, 0.0205, 0.0012]
            rings = []
            for level in levels:
                low = level < 0.03
                near = foot[foot[:, 1] < 0.045] if low else foot[np.abs(foot[:, 1] - level) < 0.007]
                near, out_by = near[:, [0, 2]], thick + (0.004 if level < 0.021 else 0)
                rings.append(outline(near, level, out_by))
            shoe = outward(solid(rings, (False, False)))
            last = len(shoe.points) - 41
            across = [(last + k % 40, last + (20 - k) % 40, last + (k + 1) % 40, last + (19 - k) % 40) for k in range(-10, 10)]  # rows across the sole, where it bends
            shoe.triangles = np.concatenate([shoe.triangles, [t for a, b, c, d in across for t in ((a, c, b), (c, d, b))]])
            pieces.append(held(shoe, feet.cut(feet.points[:, 0] * side), 0.02))  # a wide transition, so that the sole bends smoothly
        return joined(pieces)

    out.worn("sneakers", shod(0.105, 0.0075, 8))
    out.worn("boots", shod(0.330, 0.0095, 18))
    socks = body.cut(0.210 - y).smoothed(6).grown(0.0045)
    socks.points[:, 1] = np.where(socks.points[:, 1] < 0.012, 0.0012, socks.points[:, 1])
    out.worn("socks", socks.flat())

    # Hair and other items that are attached to the head
    def combed(piece):
        """Lays the strands of the texture from the parting over the head."""
        px, py, pz = (piece.points - (0.032, 1.725, 0.050)).T
        return piece.wrapped(np.arctan2(px, pz + 0.02) / (2 * np.pi), np.hypot(np.hypot(px, py), pz) / 0.36, 3)

    def hair():
        return combed(figure.mesh("hair"))

    out.loose("hair_short", hair(), "tofa_virtual")
    out.loose("hair_bun", joined([hair(), ball((0, 1.662, -0.118), (0.038, 0.036, 0.036))]), "tofa_virtual")
    long = hair()
    down = ramp(1.640 - long.points[:, 1], 0, 0.08) * ramp(0.035 - long.points[:, 2], 0, 0.05)
    long.points = long.points + np.stack([long.points[:, 0] * 0.18 * down, -0.16 * down, -0.020 * down], 1)
    out.loose("hair_long", long, "tofa_virtual")

    # Hair that is cut out of the scalp, which the model also has below its own hair
    def scalp(piece):
        """Returns the distance of each vertex from the hairline in metres, positive on the scalp. The line runs over the
        forehead, around the ears and down to the neck."""
        px, py, pz = piece.points.T
        line = 1.600 + 0.062 * ramp(pz, 0.008, 0.070) - 0.070 * ramp(-pz, 0.030, 0.085)
        from_ear = np.hypot(py - 1.578, pz + 0.014)
        beside_ear = np.minimum(np.maximum(from_ear - 0.043, 0.0735 - abs(px)), np.maximum(from_ear - 0.048, 5 * (0.0800 - abs(px))))
        return np.minimum.reduce([py - line, 0.2 - abs(px), beside_ear])

    def grown_hair(inside, thick, fade=0.02, steep=0.5):
        piece = body.cut(inside(body)).finer()
        return piece.grown((0.0008 + thick * ramp(inside(piece), 0, fade) ** steep)[:, None])

    def shorn(piece, inside):
        """Applies the texture of short hair, which thins out at the hairline."""
        px, py, pz = piece.points.T
        return piece.wrapped(np.arctan2(px, pz + 0.01) / (2 * np.pi) + py, 0.98 - 0.94 * np.exp(-np.maximum(inside(piece), 0) / 0.07), 6)  # slanted; otherwise a vertical edge would look like a line

    out.loose("hair_cropped", shorn(grown_hair(scalp, 0.004, steep=1.4), scalp), "tofa_virtual")

    def ring(piece):
        px, py, pz = piece.points.T
        return np.minimum.reduce([scalp(piece), 1.668 - 0.02 * ramp(-pz, 0, 0.1) - 0.038 * ramp(pz, -0.035, 0.035) - py, 0.026 - pz])

    # Flat at its edge; otherwise there would be a visible gap to the head
    out.loose("hair_ring", shorn(grown_hair(ring, 0.007, 0.035, 1.4), ring), "tofa_virtual")
    # Curls: their thickness increases slowly over the forehead, and at once elsewhere; otherwise there would be a visible gap
    # to the head
    curls = body.cut(scalp(body)).finer()
    inside, skin = scalp(curls), curls.points
    front = ramp(skin[:, 2], 0.030, 0.070)
    curls.grown((0.0008 + 0.015 * ramp(inside, 0, 0.022 + 0.010 * front) ** (0.9 + 0.5 * front))[:, None])
    middles = []
    for p in curls.points[inside > 0.004]:
        if all(np.linalg.norm(p - m) > 0.021 for m in middles):
            middles.append(p)
    near = np.linalg.norm(curls.points[:, None] - np.array(middles)[None], axis=2).min(1)
    curls.grown((0.016 * ramp(inside, 0.004 * front, 0.014 + 0.004 * front) * np.sqrt(np.clip(1 - (near / 0.0165) ** 2, 0, 1)))[:, None])
    height = np.linalg.norm(curls.points - skin, axis=1)
    tufts, lit = standing_hair(curls, height > 0.004, 750)
    px, py, pz = curls.points.T  # the texture thins out in the lowest 3 mm
    curls = curls.wrapped(np.arctan2(px, pz + 0.01) / (2 * np.pi) + py, 0.95 - 0.90 * np.exp(-(height - 0.0008) / 0.013), 6)
    out.loose("hair_curls", joined([curls, tufts]), "tofa_virtual", np.concatenate([curls.normals(), lit]))

    # A beard moves with the mouth
    talks = figure.mesh("body", shapes=("jaw_open", "mouth_a", "mouth_e", "mouth_i", "mouth_o", "mouth_u", "smile", "pain"))

    # Its upper edge, from below the nose to the hair in front of the ear: angle around the head, height
    cheek_line = np.transpose([(0, 1.5545), (0.12, 1.5540), (0.22, 1.5515), (0.32, 1.5475), (0.44, 1.5425), (0.56, 1.5405), (0.70, 1.5430), (0.82, 1.5510),
                               (0.93, 1.5640), (1.02, 1.5850), (1.12, 1.6400)])

    def chin(places):
        """Returns the distance of positions from the beard's edge in metres, positive inside."""
        px, py, pz = abs(places[..., 0]), places[..., 1], places[..., 2]
        before, after = (np.interp(np.arctan2(px, pz + 0.02) + by, *cheek_line) for by in (-0.06, 0.06))
        cheek = (np.minimum((before + after) / 2, 1.632) - py) / np.hypot(1, (after - before) / 0.12 / 0.08)
        jaw = 1.462 + 0.062 * ramp(0.080 - pz, 0, 0.080)
        rise = py - (1.5335 + 8 * px**2)  # above the line between the lips
        wide, high = 0.0270, np.where(rise > 0, 0.0088, 0.0100)
        out_of_lips = np.hypot(px / wide, rise / high)
        lips = (out_of_lips - 1) * out_of_lips / np.maximum(np.hypot(px / wide**2, rise / high**2), 1e-9)
        return np.minimum.reduce([cheek, py - jaw, lips, pz - 0.004])

    out_of_head = np.einsum("ij,ij->i", talks.normals(), talks.points - (0, 1.530, 0.030))  # not in the mouth
    beard = talks.part((talks.middle(out_of_head) > 0.03) & (talks.middle(abs(talks.points[:, 0])) < 0.09))
    beard = beard.cut(chin(beard.points) + 0.0005)
    beard = joined([beard.cut(beard.points[:, 0]), beard.cut(-beard.points[:, 0])])  # both sides share a texture
    px, py, pz = beard.points.T
    beard.uv = np.stack([EDGE + np.arctan2(abs(px), pz + 0.02) / 1.4, EDGE + (1.660 - py - 0.6 * np.minimum(pz, 0.075)) / 0.16], 1)
    beard_picture(chin(pixel_positions(beard, 256)))
    full = 1 - 0.75 * ramp(abs(px), 0.026, 0.048)  # thin along the jaw; otherwise there would be a visible gap below it
    out.worn("beard", beard.grown((0.0004 + full * 0.0050 * ramp(chin(beard.points), 0, 0.020) ** 0.7)[:, None]))

    def beside(height, ahead):
        """Returns half the width of the head at this height and depth."""
        near = body.points[np.hypot(body.points[:, 1] - height, body.points[:, 2] - ahead) < 0.009]
        return near[:, 0].max()

    turn = np.arange(28) * 2 * np.pi / 28
    parts = []
    for side in (-1, 1):
        middle = np.array([0.034 * side, 1.600, 0.0985])
        parts.append(tube([middle + (0.0245 * np.cos(a), 0.0205 * np.sin(a), -0.002 * abs(np.cos(a))) for a in turn], 0.0019, closed=True))
        along = [(max(beside(1.603, z) + 0.0022, least) * side, 1.603, z) for z, least in ((0.086, 0.062), (0.070, 0.064), (0.050, 0), (0.030, 0), (0.012, 0), (-0.002, 0))]
        parts.append(tube([(0.0585 * side, 1.603, 0.096), *along], 0.0016))
    parts.append(tube([(-0.0105, 1.604, 0.0985), (0, 1.607, 0.1005), (0.0105, 1.604, 0.0985)], 0.0017))
    out.loose("glasses", joined(parts), "glasses_virtual")
    cone = [[(r * np.cos(a), h, r * np.sin(a)) for a in turn] for r, h in ((0.070, 1.699), (0.063, 1.720), (0.040, 1.788), (0.020, 1.848), (0.002, 1.900))]  # down to a bald head; hair covers the rim
    hat = joined([outward(solid(cone, (False, True))), ball((0, 1.905, 0), 0.016)])
    hat.points[:, 2] -= 0.012
    out.loose("party_hat", hat, "hat_virtual")

    os.makedirs(ROOM, exist_ok=True)
    out.save(os.path.join(ROOM, "wardrobe.glb"))
    cloth_pictures()
    makeup_pictures()
    hair_pictures()
    patient_pictures(figure)
    for mesh in out.json["meshes"]:
        a = out.json["accessors"]
        print(mesh["name"], a[mesh["primitives"][0]["attributes"]["POSITION"]]["count"], "points,", a[mesh["primitives"][0]["indices"]]["count"] // 3, "triangles")


if __name__ == "__main__":
    main()
