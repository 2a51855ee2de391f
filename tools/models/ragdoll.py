#!/usr/bin/env python3
"""Writes the physical body in content/patient/patient.json, fitted to the bones of content/models/patient.glb. The rest of that file is edited by hand.

Run it after the figure or the tables below have changed. Needs Python with numpy."""
import json
import os
import struct
import sys

import numpy as np

import fit

CONTENT = os.path.join(os.path.dirname(os.path.abspath(__file__)), "..", "..", "content")

# A joint bends about its bone's z (with a negative angle), twists about its x and tilts sideways about its y. Degrees from
# the model's rest pose: maximum bend, stretch, twist to both sides, tilt to both sides.
LIMBS = [
    # name, parent, kg, limits, how firmly it keeps its position while a hand holds another limb
    ("Pelvis", None, 12, None, 0.15),
    ("Spine1", "Pelvis", 18, (70, 35, 35, 30), 0.06),
    ("Head", "Spine1", 5, (50, 50, 70, 40), 0.06),
    ("L UpperArm", "Spine1", 2.2, (150, 60, 90, 100), 0.04),
    ("L Forearm", "L UpperArm", 1.4, (150, 10, 90, 10), 0.04),
    ("L Hand", "L Forearm", 0.6, (80, 80, 30, 40), 0.04),
    ("R UpperArm", "Spine1", 2.2, (150, 60, 90, 100), 0.04),
    ("R Forearm", "R UpperArm", 1.4, (150, 10, 90, 10), 0.04),
    ("R Hand", "R Forearm", 0.6, (80, 80, 30, 40), 0.04),
    ("L Thigh", "Pelvis", 7, (120, 35, 45, 50), 0.15),
    ("L Calf", "L Thigh", 3.2, (145, 5, 15, 10), 0.3),
    ("L Foot", "L Calf", 1.1, (45, 45, 20, 25), 0.8),
    ("R Thigh", "Pelvis", 7, (120, 35, 45, 50), 0.15),
    ("R Calf", "R Thigh", 3.2, (145, 5, 15, 10), 0.3),
    ("R Foot", "R Calf", 1.1, (45, 45, 20, 25), 0.8),
]


# Initial capsules of each limb, in the bone's local space with -x along the bone: centre, radius, half the length of the
# cylinder, axis.
FLESH = {
    "Pelvis": [(-0.02, 0.00, 0, 0.100, 0.06, 2), (-0.13, 0.0, 0, 0.095, 0.04, 2), (0.04, -0.05, 0.07, 0.07, 0.01, 0), (0.04, -0.05, -0.07, 0.07, 0.01, 0)],
    "Spine1": [(0.00, 0, 0, 0.095, 0.05, 2), (-0.07, 0, 0, 0.100, 0.06, 2), (-0.15, 0, 0, 0.08, 0.08, 2), (-0.19, 0, 0, 0.05, 0.11, 2), (-0.27, 0, 0, 0.05, 0.03, 0)],
    "Head": [(-0.13, 0, 0, 0.085, 0.005, 0), (-0.12, -0.03, 0, 0.08, 0.005, 0), (-0.05, 0.045, 0, 0.045, 0.02, 0), (0.00, 0.01, 0, 0.045, 0.02, 0)],
    "UpperArm": [(-0.04, 0, 0, 0.052, 0.03, 0), (-0.17, 0, 0, 0.042, 0.08, 0)],
    "Forearm": [(-0.06, 0, 0, 0.040, 0.05, 0), (-0.18, 0, 0, 0.028, 0.05, 0)],
    "Hand": [(-0.06, 0, 0.02, 0.018, 0.05, 0), (-0.06, 0, -0.015, 0.018, 0.05, 0), (-0.12, 0.02, 0, 0.016, 0.04, 0)],
    "Thigh": [(-0.08, 0, 0, 0.080, 0.08, 0), (-0.28, 0, 0, 0.062, 0.10, 0)],
    "Calf": [(-0.10, -0.01, 0, 0.052, 0.08, 0), (-0.30, 0, 0, 0.036, 0.08, 0)],
    "Foot": [(0, -0.04, 0, 0.034, 0.01, 2), (-0.06, 0, 0, 0.035, 0.05, 0), (-0.12, 0, 0, 0.020, 0.03, 2), (-0.17, 0.02, 0, 0.014, 0.03, 2)],
}


THUDS = ("Pelvis", "Spine1", "Head")  # limbs that sound when they land
SOLE = 0  # metres above the floor; soles that touch it would take as much time as the rest of a standing patient
# A limb keeps its previous shape unless the best one is closer to the skin by this many metres. Clothes hide smaller differences.
SAME = 0.004


def existing_capsules(body):
    """Returns the capsules of the existing file by kind of limb."""
    found = {}

    def look(limb):
        found.setdefault(limb["name"].split()[-1], np.array(
            [(*one["center"], one["radius"], one["height"] / 2 - one["radius"], one["direction"]) for one in limb.get("components", []) if one["type"] == "engine.CapsuleCollider"]))
        for child in limb.get("children", []):
            look(child)

    for limb in body.get("children", []):
        look(limb)
    return found


def flesh(places, model, data, before):
    """Returns the capsules for each kind of limb, fitted to the left one. Existing ones that still fit are kept, because falling
    and getting up depend on them."""
    parents = {model["nodes"][child]["name"]: node["name"] for node in model["nodes"] for child in node.get("children", [])}
    limbs = {"Bip001 " + one[0] for one in LIMBS}

    def limb_of(bone):
        while bone not in limbs:
            bone = parents.get(bone, "Bip001 Pelvis")
        return bone

    points, areas, owners = fit.skin(model, data)
    owners = np.array([limb_of(bone) for bone in owners])
    made = {}
    for kind, rough in FLESH.items():
        name = next(one for one in ("Bip001 " + kind, "Bip001 L " + kind) if one in limbs)
        position, (x, y, z, w) = places[name]
        mine = owners == name
        away = np.array([rotated((-x, -y, -z, w), p) for p in points[mine] - position])
        up = np.array(rotated((-x, -y, -z, w), (0, 1, 0)))
        made[kind], gaps = fit.fit(away, areas[mine], rough, up, SOLE - position[1])
        if kind in before and np.abs(kept := fit.distance(away, before[kind])).mean() < np.abs(gaps).mean() + SAME:
            made[kind], gaps = before[kind], kept
        print(f"{kind}: the skin is {np.abs(gaps).mean() * 1000:.1f} mm off, {np.quantile(np.abs(gaps), 0.95) * 1000:.0f} mm at most places", file=sys.stderr)
    return made


def colliders(name, shapes):
    """A right limb is the mirror image of the left one."""
    side = -1 if name.startswith("R ") else 1
    return [{"type": "engine.CapsuleCollider", "radius": round(radius, 4), "height": round(2 * (abs(half) + radius), 4),
             "center": [round(x, 4), round(y, 4), round(z * side, 4)], "direction": int(axis)} for x, y, z, radius, half, axis in shapes]


def rotated(q, v):
    x, y, z, w = q
    t = [2 * (y * v[2] - z * v[1]), 2 * (z * v[0] - x * v[2]), 2 * (x * v[1] - y * v[0])]
    return [v[0] + w * t[0] + y * t[2] - z * t[1], v[1] + w * t[1] + z * t[0] - x * t[2], v[2] + w * t[2] + x * t[1] - y * t[0]]


def times(a, b):
    ax, ay, az, aw = a
    bx, by, bz, bw = b
    return [aw * bx + ax * bw + ay * bz - az * by, aw * by - ax * bz + ay * bw + az * bx,
            aw * bz + ax * by - ay * bx + az * bw, aw * bw - ax * bx - ay * by - az * bz]


def bones(model):
    """Returns the pose of each node in the figure, in the game's axes."""
    places = {}

    def walk(index, position, rotation):
        node = model["nodes"][index]
        x, y, z = node.get("translation", [0, 0, 0])
        qx, qy, qz, qw = node.get("rotation", [0, 0, 0, 1])
        position = [a + b for a, b in zip(position, rotated(rotation, [-x, y, z]))]
        rotation = times(rotation, [qx, -qy, -qz, qw])
        places[node["name"]] = position, rotation
        for child in node.get("children", []):
            walk(child, position, rotation)

    for root in model["scenes"][0]["nodes"]:
        walk(root, [0, 0, 0], [0, 0, 0, 1])
    return places


def place(of, above):
    position, rotation = of
    away = [-above[1][0], -above[1][1], -above[1][2], above[1][3]]
    return {"position": [round(v, 6) for v in rotated(away, [a - b for a, b in zip(position, above[0])])],
            "rotation": [round(v, 7) for v in times(away, rotation)]}


def limb(name, places, shapes, up="../../"):
    """`up` is the path to the patient's object."""
    _, above, mass, limits, _ = next(one for one in LIMBS if one[0] == name)
    made = {"template": "patient/limb.json", "name": "Bip001 " + name}
    made.update(place(places["Bip001 " + name], places["Bip001 " + above] if above else ([0, 0, 0], [0, 0, 0, 1])))
    made["components"] = [{"type": "engine.Body", "mass": mass}]
    if name in THUDS:
        made["components"].append({"type": "CollisionSound", "DropSound": "event:/items/body/drop"})
    made["components"] += [{"type": "Plastrel_ModelBindingHelper", "modelObject": {"ref": up + "b_00001_1/Bip001/body"}}, *colliders(name, shapes[name.split()[-1]])]
    if limits:
        bend, stretch, twist, lean = limits
        made["components"].append({
            "type": "engine.ConfigurableJoint", "axis": [0, 0, 1], "secondaryAxis": [1, 0, 0],
            "angularXMotion": "Limited", "angularYMotion": "Limited", "angularZMotion": "Limited",
            "lowAngularXLimit": {"limit": -bend}, "highAngularXLimit": {"limit": stretch},
            "angularYLimit": {"limit": twist}, "angularZLimit": {"limit": lean}})
    children = [limb(one[0], places, shapes, up + "../") for one in LIMBS if one[1] == name]
    if name == "Head":
        children.append({"name": "xiaba02", "layer": "Ragdoll", **place(places["xiaba02"], places["Bip001 Head"]),
                         "components": [{"type": "Hestan.Grabbable", "bGrabbable": False, "GrabPhysics": "None"}]})
    if children:
        made["children"] = children
    return made


def main():
    with open(os.path.join(CONTENT, "models", "patient.glb"), "rb") as file:
        data = file.read()
    model = json.loads(data[20:20 + struct.unpack("<I", data[12:16])[0]])
    places = bones(model)
    path = os.path.join(CONTENT, "patient", "patient.json")
    with open(path) as file:
        patient = json.load(file)
    figure, body = patient["children"]
    shapes = flesh(places, model, data, existing_capsules(body))
    body["children"] = [limb("Pelvis", places, shapes)]
    muscles = next(one for one in figure["components"] if one["type"] == "RagdollMuscleHelper")
    muscles["muscleProps"] = [{"name": "Bip001 " + name, "deathThreshold": 10, "muscleWeight": hold} for name, _, _, _, hold in LIMBS]
    with open(path, "w") as file:
        file.write(pretty(patient) + "\n")


def pretty(value, indent=0, width=118):
    """Formats JSON. Values that fit into a line are written in one."""
    line = json.dumps(value)
    if indent + len(line) <= width or not isinstance(value, (dict, list)):
        return line
    inner = " " * (indent + 2)
    parts = [json.dumps(k) + ": " + pretty(v, indent + 2) for k, v in value.items()] if isinstance(value, dict) else \
            [pretty(v, indent + 2) for v in value]
    ends = "{}" if isinstance(value, dict) else "[]"
    return ends[0] + "\n" + ",\n".join(inner + part for part in parts) + "\n" + " " * indent + ends[1]


main()
