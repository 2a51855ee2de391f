"""The clinic's items, one file each: blender -b -P props.py [-- name ...]

Orientation of the items, in the game's axes:
- items that are held like a pen (syringe, swab, tweezers, pen) have their tip at -y and their handle above;
- items that are aimed (thermometer, otoscope, water gun) point along +z, with their top at +y.
Positions that scripts and scenes use are separate nodes. The z axis of a `..._tip` node points out of the tip.
"""

import math
import os
import random
import sys

sys.path.insert(0, os.path.dirname(os.path.abspath(__file__)))
from shapes import *  # noqa: E402,F403

DOWN = turn(x=90)  # the z axis of a node with this rotation points along the game's -y
UP = turn(x=-90)  # with this rotation, the z axis points along +y
READ = turn(z=180) @ DOWN  # for labels on a panel: x to the reader's right, y up, z into the panel


def ring(outline, z):
    return [(x, y, z) for x, y in outline]


def bowl(solid, width, depth, height, radius, wall, material, flare=0.0, lip=0.0):
    """An open rectangular vessel with round corners, standing on z = 0."""
    def at(grow, z):
        return ring(rounded(width + 2 * grow, depth + 2 * grow, max(radius + grow, 0.0005), 6), z)

    low, high = -flare, 0
    b = min(0.004, height / 4)
    outside = [at(low - b, 0), at(low - b * 0.3, b * 0.3), at(low, b), at(high, height - wall)]
    rim = [at(high + lip, height - wall), at(high + lip + wall * 0.4, height - wall / 2), at(high + lip, height)] if lip else [at(high, height)]
    inside = [at(high - wall, height), at(high - wall * 1.3, height - wall), at(low - wall, b + wall), at(low - wall - b, wall)]
    solid.loft(outside + rim + inside, material)


# ---------------------------------------------------------------- instruments

def oximeter():
    """The finger is along the game's z, with its tip forward and its nail up. The origin is in its last bone."""
    finger, half, top = 0.0088, 0.0175, 0.0175

    def shell(open_end):
        outline = []
        for x, z, start in ((half - 0.008, top - 0.008, 0), (-(half - 0.008), top - 0.008, 90)):
            for i in range(7):
                a = math.radians(start + 15 * i)
                outline.append((x + 0.008 * math.cos(a), z + 0.008 * math.sin(a)))
        outline.append((-half, 0.0007))
        if open_end:
            for i in range(13):
                a = math.radians(176 - 172 * i / 12)
                outline.append((finger * math.cos(a), finger * math.sin(a)))
        outline.append((half, 0.0007))
        return outline

    def half_clip(solid, up):
        stand = turn(x=90) if up else turn(x=90, y=180)  # the outline's y becomes up (or down), its thickness runs to -y
        solid.slab(shell(True), 0.046, white_plastic(), (0, 0.024, 0), stand, bevel=0.0012)
        solid.slab(shell(False), 0.014, mint_plastic(), (0, -0.0215, 0), stand, bevel=0.0022, segments=3)

    upper = Solid("oximeter")
    upper.slot(white_plastic())
    # The display is the second material. Its texture covers it exactly.
    display = material("oximeter_display", "#ffffff", 0.12)
    upper.slot(display)
    half_clip(upper, True)
    upper.panel(0.0235, 0.0315, display, (0, 0.0035, top + 0.00125))
    upper.slab(rounded(0.0265, 0.0345, 0.004), 0.0016, black_plastic(), (0, 0.0035, top - 0.0005), bevel=0.0005)
    upper.cylinder(0.0026, 0.0016, blue_plastic(), (0, -0.0180, top - 0.0006), bevel=0.0006, segments=20)
    for i in range(3):
        upper.box((0.022, 0.0012, 0.0014), white_plastic(), (0, -0.0265 - 0.0022 * i, top - 0.0002), bevel=0.0005)
    pad = [(finger * 1.005 * math.cos(a), finger * 1.005 * math.sin(a)) for a in (math.radians(12 + 156 * i / 12) for i in range(13))]
    pad += [(x * 0.93, z * 0.93) for x, z in reversed(pad)]
    upper.slab(list(reversed(pad)), 0.040, rubber(), (0, 0.021, 0), turn(x=90), bevel=0)
    body = upper.done()

    hinge = (0, -0.031, 0)
    lower = Solid("oximeter_lower")
    half_clip(lower, False)
    lower.slab(list(reversed(pad)), 0.040, rubber(), (0, 0.021, 0), turn(x=90, y=180), bevel=0)
    lower.mesh.transform(Matrix.Translation(Vector(hinge) * -1))
    lower.cylinder(0.0026, 0.0352, grey_plastic(), (-0.0176, 0, 0), turn(y=90), bevel=0.0006, segments=16)
    lower = lower.done(body, hinge)
    node("oximeter_screen", body, (0, 0.0035, top + 0.0015), READ)
    collider(body, (0.035, 0.060, 0.0165), (0, -0.006, 0.0095))
    collider(lower, (0.035, 0.060, 0.0165), (0, 0.025, -0.0095))


def tray():
    s = Solid("tray")
    bowl(s, 0.32, 0.22, 0.022, 0.022, 0.0016, steel(), flare=0.004, lip=0.006)
    body = s.done()
    collider(body, (0.32, 0.22, 0.003), (0, 0, 0.0015))
    for i, (size, at) in enumerate((((0.33, 0.006, 0.022), (0, 0.110, 0.011)), ((0.33, 0.006, 0.022), (0, -0.110, 0.011)),
                                    ((0.006, 0.22, 0.022), (0.160, 0, 0.011)), ((0.006, 0.22, 0.022), (-0.160, 0, 0.011)))):
        collider(body, size, at, number=f"_rim{i + 1}")


def kidney_dish():
    def bean(grow, z):
        """The outline of all points within `width` of an arc."""
        bend, width = 0.078, 0.046 + grow
        corners = []
        for i in range(20):
            a = math.radians(32 + 116 * i / 19)
            corners.append(((bend + width) * math.cos(a), (bend + width) * math.sin(a)))
        for i in range(1, 10):
            a = math.radians(148 + 18 * i)
            corners.append((bend * math.cos(math.radians(148)) + width * math.cos(a), bend * math.sin(math.radians(148)) + width * math.sin(a)))
        for i in range(20):
            a = math.radians(148 - 116 * i / 19)
            corners.append(((bend - width) * math.cos(a), (bend - width) * math.sin(a)))
        for i in range(1, 10):
            a = math.radians(212 + 18 * i)
            corners.append((bend * math.cos(math.radians(32)) + width * math.cos(a), bend * math.sin(math.radians(32)) + width * math.sin(a)))
        return [(x, y - 0.062, z) for x, y in corners]

    s = Solid("kidney_dish")
    s.loft([bean(-0.014, 0), bean(-0.0105, 0.001), bean(-0.008, 0.004), bean(-0.002, 0.034), bean(0.001, 0.0385), bean(0.005, 0.0395),
            bean(0.0055, 0.0405), bean(0.005, 0.0413), bean(0, 0.0410), bean(-0.0035, 0.036), bean(-0.0095, 0.0055), bean(-0.014, 0.002)], steel())
    body = s.done()
    collider(body, (0.21, 0.10, 0.004), (0, 0.002, 0.002))
    for i, (size, at, angle) in enumerate((((0.150, 0.006, 0.040), (0, 0.061, 0.020), 0), ((0.006, 0.070, 0.040), (0.098, 0.012, 0.020), 38),
                                           ((0.006, 0.070, 0.040), (-0.098, 0.012, 0.020), -38), ((0.090, 0.006, 0.040), (0, -0.030, 0.020), 0))):
        collider(body, size, at, turn(z=angle), number=f"_rim{i + 1}")


def thermometer():
    """An infrared thermometer, which is aimed like a torch and has its display on the back."""
    s = Solid("thermometer")
    white, mint = white_plastic(), mint_plastic()

    def section(y, z, width, height):
        return [(x, y, z + h) for x, h in rounded(width, height, min(width, height) * 0.42, 5)]

    s.loft([section(*p) for p in ((0.050, 0.032, 0.030, 0.030), (0.047, 0.032, 0.040, 0.040), (0.030, 0.033, 0.044, 0.046), (0.0, 0.033, 0.043, 0.045),
                                  (-0.035, 0.034, 0.038, 0.040), (-0.062, 0.035, 0.034, 0.034), (-0.066, 0.035, 0.030, 0.030))], white)
    grip = [[(x, y + lean, z) for x, y in rounded(w, d, min(w, d) * 0.45, 5)]
            for z, lean, w, d in ((0.025, 0.012, 0.032, 0.042), (0.0, 0.017, 0.031, 0.038), (-0.035, 0.026, 0.031, 0.038),
                                  (-0.072, 0.036, 0.034, 0.042), (-0.084, 0.039, 0.034, 0.042), (-0.087, 0.040, 0.029, 0.037))]
    s.loft(list(reversed(grip)), mint)
    s.lathe([(0.0105, 0), (0.0150, 0.001), (0.0155, 0.004), (0.0155, 0.010)], black_plastic(), (0, -0.062, 0.035), turn(x=-90) @ turn(x=180), segments=28)
    s.lathe([(0.0155, 0), (0.0158, 0.006), (0.0140, 0.0075), (0.0100, 0.0075), (0.0085, 0.003), (0, 0.003)], black_plastic(), (0, -0.0655, 0.035), turn(x=90), segments=28)
    s.ball(0.008, glass(), (0, -0.068, 0.035), (1, 0.35, 1))
    s.box((0.036, 0.030, 0.012), black_plastic(), (0, 0.0449, 0.0456), turn(x=-62), bevel=0.003)
    back = turn(z=180) @ turn(x=62)  # tilts the display towards the player's eyes
    s.panel(0.030, 0.022, material("thermometer_display", "#8fd0c4", 0.2, glow=0.5), (0, 0.0504, 0.0486), back)
    body = s.done()
    trigger = Solid("thermometer_trigger")
    trigger.box((0.012, 0.009, 0.026), blue_plastic(), (0, -0.002, -0.012), turn(x=-8), bevel=0.003, segments=3)
    trigger.done(body, (0, -0.011, 0.012))
    node("thermometer_tip", body, (0, -0.0735, 0.035))
    node("thermometer_screen", body, (0, 0.0507, 0.0488), back @ READ)
    collider(body, (0.044, 0.118, 0.046), (0, -0.010, 0.034))
    collider(body, (0.034, 0.042, 0.095), (0, 0.026, -0.040), turn(x=-14), number="_grip")


def stethoscope():
    """Lies on the table, with the ear pieces at the far end and the chest piece in front."""
    s = Solid("stethoscope")
    tube = material("stethoscope_tube", "#1f5f8b", 0.45)
    s.tube(curve([(0.0, 0.060, 0.006), (0.004, 0.0, 0.005), (0.035, -0.07, 0.005), (0.045, -0.14, 0.005), (0.005, -0.185, 0.005), (-0.035, -0.15, 0.006), (-0.040, -0.098, 0.010)], 10), 0.0046, tube, 14)
    s.ball(0.0075, tube, (0, 0.064, 0.0065), (1, 1.5, 0.8))
    for side in (-1, 1):
        s.tube(curve([(side * 0.003, 0.066, 0.006), (side * 0.016, 0.095, 0.006), (side * 0.050, 0.135, 0.007), (side * 0.070, 0.19, 0.009), (side * 0.058, 0.245, 0.012), (side * 0.040, 0.262, 0.014)], 8), 0.0028, steel(), 12)
        s.tube(curve([(side * 0.003, 0.064, 0.006), (side * 0.016, 0.093, 0.006), (side * 0.034, 0.118, 0.0065)], 8), 0.0043, tube, 12)
        s.ball(0.0064, rubber(), (side * 0.036, 0.2655, 0.0145), (1.15, 1, 1))
    body = s.done()
    chest = Solid("stethoscope_chestpiece")
    chest.lathe([(0, 0), (0.0190, 0.0), (0.0205, 0.0008)], material("membrane", "#e9ecea", 0.35), segments=40)
    chest.lathe([(0.0205, 0.0006), (0.0222, 0.001), (0.0225, 0.0025), (0.0215, 0.0042)], rubber(), segments=40)
    chest.lathe([(0.0215, 0.0040), (0.0200, 0.0060), (0.0110, 0.0085), (0.0075, 0.0110), (0.0075, 0.0150), (0.0120, 0.0190), (0.0135, 0.0215), (0.0125, 0.0222), (0.0105, 0.0205), (0, 0.0185)], steel(), segments=40)
    chest.tube([(0, 0, 0.0125), (0, -0.016, 0.0115), (0, -0.027, 0.0105)], 0.0030, steel(), 12)
    head = chest.done(body, (-0.040, -0.072, 0))
    node("stethoscope_ears", body, (0, 0.262, 0.014))
    collider(head, (0.044, 0.044, 0.022), (0, 0, 0.011))
    collider(body, (0.10, 0.15, 0.012), (0, -0.120, 0.006))
    collider(body, (0.14, 0.21, 0.014), (0, 0.165, 0.007), number="_ears")


def syringe():
    """The tip is at the game's -y. At rest, the plunger is drawn out by 45 mm; moving it down by 0.045 empties the barrel."""
    s = Solid("syringe")
    clear = clear_plastic()
    s.lathe([(0.0020, -0.0520), (0.0022, -0.0440), (0.0030, -0.0430), (0.0085, -0.0410), (0.0092, -0.0395), (0.0092, 0.0380),
             (0.0094, 0.0385), (0.0080, 0.0385), (0.0080, -0.0385), (0, -0.0400)], clear, segments=32)
    flange = [(0.019 * math.cos(a), 0.0105 * math.sin(a)) for a in (2 * math.pi * i / 40 for i in range(40))]
    s.slab(flange, 0.0022, white_plastic(), (0, 0, 0.0380), bevel=0.0007)
    s.lathe([(0.0026, -0.0500), (0.0036, -0.0495), (0.0040, -0.0440), (0.0032, -0.0430), (0.0022, -0.0430)], blue_plastic(), segments=24)
    s.lathe([(0.0026, -0.0500), (0.0018, -0.0545), (0.0006, -0.0560), (0.00045, -0.0570), (0.00045, -0.0885), (0, -0.0900)], steel(), segments=14)
    ink = material("ink", "#22324a", 0.7)
    for i in range(11):
        z = -0.0385 + 0.0066 * i
        long = i % 5 == 0
        arc = [(0.00925 * math.sin(a), -0.00925 * math.cos(a), z) for a in (math.radians(t) for t in range(-34 if long else -18, 35 if long else 19, 8))]
        s.tube(arc, 0.00028, ink, 5)
    body = s.done()
    liquid = Solid("syringe_liquid")
    liquid.lathe([(0, -0.0392), (0.0077, -0.0384), (0.0077, 0.0045), (0, 0.0045)], material("medicine", "#66c7e8", 0.1, alpha=0.7), segments=28)
    liquid.mesh.transform(Matrix.Translation((0, 0, 0.0392)))
    liquid.done(body, (0, 0, -0.0392))
    plunger = Solid("syringe_plunger")
    plunger.lathe([(0, -0.0012), (0.0077, 0.0012), (0.0077, 0.0030), (0.0070, 0.0036), (0.0070, 0.0052), (0.0077, 0.0058), (0.0077, 0.0076), (0, 0.0076)], rubber(), segments=32)
    for angle in (0, 90):
        plunger.box((0.0130, 0.0014, 0.0790), white_plastic(), (0, 0, 0.0465), turn(z=angle + 45), bevel=0.0004, segments=1)
    plunger.cylinder(0.0112, 0.0026, white_plastic(), (0, 0, 0.0855), bevel=0.0009)
    plunger.done(body, (0, 0, 0.0058))
    node("syringe_tip", body, (0, 0, -0.0900), DOWN)
    collider(body, (0.019, 0.019, 0.095), (0, 0, -0.005))
    collider(body, (0.036, 0.020, 0.058), (0, 0, 0.068), number="_plunger")


def blood_pressure_monitor():
    """The band is around a forearm along the game's z, and the dial faces up. `pointer` rotates about its own z, clockwise for
    the reader. `Dummy004` is the bulb, which shrinks when a hand squeezes it."""
    s = Solid("blood_pressure_monitor")
    cloth = material("cuff_cloth", "#2c5d87", 0.95)
    def sleeve(radius, y):
        return [(radius * math.cos(a), y, radius * 0.96 * math.sin(a)) for a in (2 * math.pi * i / 40 for i in range(40))]
    s.loft([sleeve(r, y) for r, y in ((0.0445, 0.046), (0.0465, 0.050), (0.0505, 0.050), (0.0525, 0.046), (0.0545, 0.030), (0.0545, -0.030),
                                      (0.0525, -0.046), (0.0505, -0.050), (0.0465, -0.050), (0.0445, -0.046), (0.0445, 0.046))], cloth, caps=(False, False))
    s.slab(rounded(0.060, 0.082, 0.008), 0.0035, material("velcro", "#1e3f5d", 1.0), (0.0540, 0, 0), turn(y=90), bevel=0.001)
    s.cylinder(0.0310, 0.0160, black_plastic(), (0, 0, 0.0500), bevel=0.004, segments=48)
    s.lathe([(0.0280, 0), (0.0310, 0.0005), (0.0318, 0.0030), (0.0300, 0.0050), (0.0275, 0.0045), (0.0270, 0.0010)], steel(), (0, 0, 0.0645), segments=48)
    s.lathe([(0.0275, 0), (0, 0.0001)], paper(), (0, 0, 0.0662), segments=48)
    ink = material("ink", "#22324a", 0.7)
    red = red_plastic()
    for i in range(31):
        angle = 150 - 10 * i
        long = i % 5 == 0
        r = 0.0232 if long else 0.0243
        s.box((0.0010 if long else 0.0005, 0.0052 if long else 0.0030, 0.0003), red if i > 23 else ink,
              (r * math.cos(math.radians(angle + 90)), r * math.sin(math.radians(angle + 90)), 0.0664), turn(z=angle), bevel=0)
    s.tube(curve([(0.022, 0.014, 0.056), (0.042, 0.028, 0.070), (0.074, 0.030, 0.082), (0.102, 0.014, 0.076), (0.114, -0.002, 0.058), (0.115, -0.005, 0.040)], 8), 0.0035, rubber(), 12)
    body = s.done()
    pointer = Solid("pointer")  # in local space, the dial faces Blender's -y, the game's +z
    pointer.slab([(-0.0012, -0.0060), (0.0012, -0.0060), (0.0003, 0.0215), (-0.0003, 0.0215)], 0.0006, red, (0, 0, 0), turn(x=90), bevel=0)
    pointer.cylinder(0.0026, 0.0016, black_plastic(), (0, 0, 0), turn(x=90), bevel=0.0005, segments=20)
    pointer.mesh.transform(turn(y=-150))
    pointer.done(body, (0, 0, 0.0670), UP)
    bulb = Solid("Dummy004")
    bulb.lathe(swell([(0, -0.042), (0.0085, -0.039), (0.0165, -0.028), (0.0225, -0.012), (0.0230, 0.004), (0.0185, 0.020), (0.0100, 0.030), (0.0062, 0.036)], 3), rubber(), segments=28)
    bulb.cylinder(0.0068, 0.010, steel(), (0, 0, 0.034), segments=24)
    bulb.done(body, (0.115, -0.005, 0))
    collider(body, (0.112, 0.100, 0.020), (0, 0, -0.046))
    collider(body, (0.064, 0.064, 0.022), (0, 0, 0.060), number="_dial")
    collider(body, (0.012, 0.100, 0.080), (0.051, 0, 0), number="_left")
    collider(body, (0.012, 0.100, 0.080), (-0.051, 0, 0), number="_right")


def tweezers():
    """The tips are at the game's -y, and each arm rotates about its z at the upper end. At rest the arms are open at -3.5 and 3.5
    degrees; the tips meet at -1.2 (left) and 0.6 (right)."""
    s = Solid("tweezers")
    s.box((0.0085, 0.0090, 0.0160), steel(), (0, 0, -0.004), bevel=0.0016, segments=3)
    body = s.done()
    for name, side, inward in (("left", 1, 0.0030), ("right", -1, 0.0017)):  # the game's left is +x in Blender
        arm = Solid(f"tweezers_{name}")
        sections = ((0.000, 0.0022, 0.0088, 0.0011), (-0.020, 0.0026, 0.0094, 0.0011), (-0.060, 0.0036, 0.0098, 0.0012),
                    (-0.090, 0.0032, 0.0078, 0.0012), (-0.112, 0.0012 - inward * 0.6, 0.0034, 0.0011), (-0.124, -inward, 0.0018, 0.0008))
        arm.loft([[(side * (bow + x), y, z) for x, y in rounded(2 * thick, wide, thick * 0.9, 3)][:: side] for z, bow, wide, thick in reversed(sections)], steel())
        for i in range(6):
            arm.box((0.0010, 0.0070, 0.0013), dark_steel(), (side * 0.0049, 0, -0.048 - 0.0034 * i), bevel=0.0004, segments=1)
        thing = arm.done(body, (side * 0.0012, 0, -0.002), turn(y=-side * 3.5))
        collider(thing, (0.004, 0.010, 0.122), (side * 0.003, 0, -0.062))
    node("tweezers_tip", body, (0, 0, -0.1255), DOWN)


def swab():
    s = Solid("swab")
    s.lathe([(0, 0.075), (0.0011, 0.0747), (0.00125, 0.074), (0.00125, -0.058), (0.0010, -0.066), (0, -0.066)], white_plastic(), segments=14)
    s.lathe([(0, -0.0750), (0.0012, -0.0746), (0.0022, -0.0732), (0.0027, -0.0705), (0.0026, -0.0660), (0.0021, -0.0615), (0.0012, -0.0590)], cotton(), segments=20)
    body = s.done()
    node("swab_tip", body, (0, 0, -0.075), DOWN)
    collider(body, (0.005, 0.005, 0.150))


def otoscope():
    s = Solid("otoscope")
    s.lathe([(0, -0.088), (0.0120, -0.088), (0.0135, -0.0865), (0.0138, -0.070), (0.0125, -0.066), (0.0125, 0.002), (0.0138, 0.006), (0.0138, 0.016), (0.0120, 0.019), (0.0085, 0.022), (0.0085, 0.030)], black_plastic(), segments=32)
    for i in range(7):
        s.lathe([(0.0124, -0.0012), (0.0132, 0), (0.0124, 0.0012)], rubber(), (0, 0, -0.058 + 0.0085 * i), segments=32)
    s.lathe([(0.0136, 0), (0.0142, 0.0008), (0.0142, 0.0042), (0.0136, 0.005)], steel(), (0, 0, 0.008), segments=32)
    s.lathe([(0.0095, -0.020), (0.0150, -0.0195), (0.0160, -0.018), (0.0160, -0.008), (0.0140, 0.002), (0.0105, 0.010), (0.0095, 0.013), (0, 0.013)], black_plastic(), (0, 0, 0.036), turn(x=90), segments=32)
    s.lathe([(0.0090, 0.010), (0.0078, 0.016), (0.0042, 0.032), (0.0026, 0.040), (0.0021, 0.0405), (0.0017, 0.0395), (0, 0.030)], grey_plastic(), (0, 0, 0.036), turn(x=90), segments=28)
    s.lathe([(0, -0.0185), (0.0130, -0.0185)], glass(), (0, 0, 0.036), turn(x=90), segments=28)
    s.box((0.006, 0.004, 0.010), mint_plastic(), (0, -0.0128, -0.004), bevel=0.0015)
    body = s.done()
    node("otoscope_tip", body, (0, -0.0405, 0.036))
    collider(body, (0.028, 0.028, 0.110), (0, 0, -0.034))
    collider(body, (0.032, 0.058, 0.032), (0, -0.010, 0.036), number="_head")


def reflex_hammer():
    """Held at its handle, with the head at the top. It strikes along the game's +z."""
    s = Solid("reflex_hammer")
    s.lathe([(0, -0.100), (0.0050, -0.0995), (0.0072, -0.096), (0.0076, -0.060), (0.0064, -0.020), (0.0056, 0.002), (0.0040, 0.006), (0.0034, 0.010), (0.0034, 0.098), (0, 0.098)], steel(), segments=24)
    s.lathe([(0.0072, -0.088), (0.0084, -0.085), (0.0084, -0.030), (0.0070, -0.024)], rubber(), segments=24)
    head = [(0.0225, 0.0035), (0.0190, 0.0160), (0.0080, 0.0260), (-0.0080, 0.0260), (-0.0190, 0.0160), (-0.0225, 0.0035), (-0.0190, -0.0060), (0.0190, -0.0060)]
    s.slab(head, 0.016, material("orange_rubber", "#e8732c", 0.75), (-0.008, 0, 0.096), turn(z=90) @ turn(x=90), bevel=0.0035, segments=3)
    s.box((0.0176, 0.0080, 0.0130), steel(), (0, 0, 0.0975), bevel=0.002)
    body = s.done()
    collider(body, (0.016, 0.016, 0.195), (0, 0, -0.004))
    collider(body, (0.017, 0.046, 0.030), (0, 0, 0.107), number="_head")


def pen():
    s = Solid("pen")
    s.lathe([(0, -0.0700), (0.0005, -0.0698), (0.0008, -0.0685), (0.0012, -0.0660), (0.0024, -0.0620)], steel(), segments=20)
    s.lathe([(0.0024, -0.0620), (0.0036, -0.0540), (0.0046, -0.0480)], steel(), segments=20)
    s.lathe([(0.0047, -0.0480), (0.0051, -0.0470), (0.0051, -0.0180), (0.0047, -0.0170)], rubber(), segments=24)
    s.lathe([(0.0047, -0.0170), (0.0049, 0.0600), (0.0046, 0.0620), (0.0030, 0.0625)], blue_plastic(), segments=24)
    s.lathe([(0.0028, 0.0620), (0.0028, 0.0690), (0.0020, 0.0700), (0, 0.0700)], steel(), segments=16)
    s.box((0.0028, 0.0014, 0.038), steel(), (0, -0.0066, 0.040), bevel=0.0005)
    s.box((0.0028, 0.0040, 0.004), steel(), (0, -0.0050, 0.057), bevel=0.0005)
    body = s.done()
    node("pen_tip", body, (0, 0, -0.070), DOWN)
    collider(body, (0.010, 0.010, 0.140))


# ---------------------------------------------------------------- supplies

def bandage_roll():
    s = Solid("bandage_roll")
    gauze = material("gauze", "#f6efe0", 0.95)
    def spiral(z):
        line = []
        for i in range(161):
            a = 2 * math.pi * i / 32
            r = 0.0105 + 0.0030 * a / (2 * math.pi)
            line.append((r * math.cos(a), r * math.sin(a), z))
        return line
    # One strip that is wound five times, with a loose end.
    low, high = -0.035, 0.035
    line = [(x, y) for x, y, _ in spiral(0)]
    line += [(line[-1][0] + 0.0006 * i, line[-1][1] + 0.0030 * i) for i in range(1, 7)]
    inner = [(x * (1 - 0.0024 / max(math.hypot(x, y), 0.001)), y * (1 - 0.0024 / max(math.hypot(x, y), 0.001))) for x, y in line]
    rings = []
    for (x0, y0), (x1, y1) in zip(line, inner):
        rings.append([(x0, y0, low + 0.0006), (x0, y0, high - 0.0006), ((x0 + x1) / 2, (y0 + y1) / 2, high), (x1, y1, high - 0.0006), (x1, y1, low + 0.0006), ((x0 + x1) / 2, (y0 + y1) / 2, low)])
    s.loft(rings, gauze)
    body = s.done(sharp=50)
    collider(body, (0.052, 0.052, 0.070))


def bottle():
    """The liquid is a separate mesh. Scaling its y lowers the level."""
    s = Solid("bottle")
    s.lathe([(0, 0.0030), (0.0200, 0.0012), (0.0235, 0.0002), (0.0262, 0.0012), (0.0275, 0.0040), (0.0275, 0.0640), (0.0262, 0.0710), (0.0190, 0.0800), (0.0130, 0.0845), (0.0118, 0.0880), (0.0118, 0.0960), (0.0100, 0.0960),
             (0.0100, 0.0880), (0.0118, 0.0830), (0.0180, 0.0785), (0.0250, 0.0700), (0.0260, 0.0640), (0.0260, 0.0050), (0.0240, 0.0030), (0, 0.0042)], glass(), segments=40)
    s.lathe([(0.0278, 0.018), (0.0279, 0.0185), (0.0279, 0.0545), (0.0278, 0.055)], paper(), segments=40)
    s.lathe([(0.02805, 0.0420), (0.02805, 0.0500)], mint_plastic(), segments=40)
    drop = [(0.0045 * math.cos(a), 0.0045 * math.sin(a)) for a in (math.radians(t) for t in range(-205, 26, 15))] + [(0, 0.0105)]
    s.slab(drop, 0.0010, blue_plastic(), (0, -0.0274, 0.0285), turn(x=90), bevel=0.0002, segments=1)
    body = s.done()
    liquid = Solid("bottle_liquid")
    liquid.lathe([(0, 0), (0.0236, 0), (0.0256, 0.0022), (0.0256, 0.0560), (0, 0.0560)], material("medicine", "#66c7e8", 0.1, alpha=0.7), segments=40)
    liquid.done(body, (0, 0, 0.0042))
    cap = Solid("bottle_cap")
    cap.lathe([(0.0128, 0), (0.0140, 0.0005), (0.0142, 0.0115), (0.0130, 0.0130), (0, 0.0132)], white_plastic(), segments=32)
    for i in range(24):
        a = 2 * math.pi * i / 24
        cap.box((0.0010, 0.0016, 0.0090), white_plastic(), (0.0142 * math.cos(a), 0.0142 * math.sin(a), 0.0062), turn(z=math.degrees(a)), bevel=0.0003, segments=1)
    cap.done(body, (0, 0, 0.0885))
    collider(body, (0.050, 0.050, 0.080), (0, 0, 0.040))
    collider(body, (0.028, 0.028, 0.022), (0, 0, 0.091), number="_cap")


def glove_box():
    s = Solid("glove_box")
    card, stripe = material("card", "#e9f4fb", 0.8), material("card_blue", "#3f8fc9", 0.75)
    s.box((0.230, 0.120, 0.075), card, (0, 0, 0.0375), bevel=0.0015)
    s.box((0.2305, 0.1205, 0.018), stripe, (0, 0, 0.016), bevel=0.0015)
    oval = [(0.058 * math.cos(a), 0.024 * math.sin(a)) for a in (2 * math.pi * i / 36 for i in range(36))]
    s.slab(oval, 0.0006, material("card_inside", "#6f7f8a", 0.9), (0, 0, 0.0748), bevel=0)
    chance = random.Random(4)
    folds = [chance.uniform(-1, 1) for _ in range(5)]

    def crumple(z, width, depth, ruffle, x=0.0, y=0.0):
        ring = []
        for i in range(40):
            a = 2 * math.pi * i / 40
            r = 1 + ruffle * sum(f * math.sin((k + 3) * a + 9 * f + 60 * z) for k, f in enumerate(folds)) / 2
            ring.append((x + width * r * math.cos(a), y + depth * r * math.sin(a), z + 0.006 * ruffle * math.sin(5 * a)))
        return ring

    # The next glove sticks out of the slot.
    s.loft([crumple(0.070, 0.040, 0.012, 0.10), crumple(0.080, 0.034, 0.010, 0.16), crumple(0.090, 0.030, 0.010, 0.26, 0.002, 0.002), crumple(0.100, 0.030, 0.012, 0.40, 0.004, 0.004),
            crumple(0.107, 0.024, 0.010, 0.5, 0.006, 0.006), crumple(0.109, 0.010, 0.004, 0.5, 0.007, 0.007)], material("nitrile", "#6fa8dc", 0.55))
    for i in range(3):
        s.box((0.012, 0.0008, 0.038), material("card_blue"), (-0.070 + 0.02 * i, -0.0603, 0.050), bevel=0)
    body = s.done()
    collider(body, (0.230, 0.120, 0.075), (0, 0, 0.0375))


# ---------------------------------------------------------------- toys

def water_gun():
    """The origin is in the grip, and the nozzle points forward. The tank is transparent, and the water in it is a separate mesh."""
    s = Solid("water_gun")
    yellow, red, blue = yellow_plastic(), red_plastic(), blue_plastic()

    def section(y, z, w, h):
        return [(x, y, z + v) for x, v in rounded(w, h, min(w, h) * 0.38, 5)]

    s.loft([section(*p) for p in ((0.045, 0.052, 0.020, 0.024), (0.042, 0.052, 0.032, 0.036), (0.020, 0.050, 0.038, 0.046), (-0.050, 0.050, 0.038, 0.046),
                                  (-0.085, 0.053, 0.032, 0.036), (-0.115, 0.055, 0.026, 0.028), (-0.118, 0.055, 0.022, 0.024))], yellow)
    grip = [[(x, y + lean, z) for x, y in rounded(w, d, min(w, d) * 0.42, 5)]
            for z, lean, w, d in ((0.040, -0.002, 0.028, 0.040), (0.0, 0.006, 0.028, 0.036), (-0.035, 0.015, 0.029, 0.037), (-0.052, 0.020, 0.031, 0.042), (-0.056, 0.021, 0.026, 0.037))]
    s.loft(list(reversed(grip)), red)
    s.lathe([(0.0125, 0), (0.0135, 0.002), (0.0135, 0.012), (0.0095, 0.018), (0.0085, 0.030), (0.0070, 0.032), (0.0035, 0.032), (0.0030, 0.024), (0, 0.024)], red, (0, -0.115, 0.055), turn(x=90), segments=28)
    s.lathe([(0.0150, 0), (0.0170, 0.0015), (0.0170, 0.010), (0.0150, 0.0115)], blue, (0, -0.006, 0.074), segments=28)
    s.tube(curve([(0, -0.026, 0.024), (0, -0.050, 0.016), (0, -0.046, -0.004), (0, -0.020, -0.012), (0, -0.006, -0.010)], 6), 0.0038, yellow, 10)
    for side in (-1, 1):
        for i in range(3):
            s.box((0.002, 0.006, 0.026), red, (side * 0.0188, -0.030 - 0.012 * i, 0.050), turn(x=20), bevel=0.0009)
    body = s.done()
    tank = Solid("water_gun_tank")
    tank.lathe(swell([(0.0130, 0), (0.0150, 0.004), (0.0240, 0.014), (0.0265, 0.026), (0.0240, 0.041), (0.0150, 0.051), (0, 0.054)], 3), clear_plastic(), segments=36, squash=(0.9, 1.45, 1))
    tank.done(body, (0, -0.006, 0.084))
    water = Solid("water_gun_water")
    water.lathe([(0, 0)] + swell([(0.0120, 0.0005), (0.0140, 0.003), (0.0230, 0.0130), (0.0255, 0.0245), (0.0246, 0.0330)], 3) + [(0, 0.0330)], material("water", "#58b7ef", 0.05, alpha=0.6), segments=36, squash=(0.9, 1.45, 1))
    water.done(body, (0, -0.006, 0.0855))
    trigger = Solid("water_gun_trigger")
    trigger.box((0.010, 0.008, 0.026), blue, (0, 0, -0.012), turn(x=-10), bevel=0.003, segments=3)
    trigger.done(body, (0, -0.020, 0.026))
    node("water_gun_nozzle", body, (0, -0.148, 0.055))
    collider(body, (0.038, 0.190, 0.046), (0, -0.050, 0.051))
    collider(body, (0.030, 0.040, 0.085), (0, 0.010, -0.014), turn(x=-13), number="_grip")
    collider(body, (0.046, 0.076, 0.056), (0, -0.006, 0.108), number="_tank")


def spray_can():
    """The origin is at the centre of the can, where the hand holds it. The nozzle is below the trigger and points forward."""
    s = Solid("spray_can")
    steel, green, white = material("can_steel", "#d5d9dc", 0.25, 0.9), material("can_green", "#3fae8c", 0.35), material("can_white", "#f6f4ee", 0.4)
    s.lathe([(0, -0.070), (0.0225, -0.070), (0.0255, -0.067), (0.0255, -0.063), (0.0250, -0.062)], steel, segments=36)
    s.lathe([(0.0250, -0.062), (0.0250, -0.030)], green, segments=36)
    s.lathe([(0.0250, -0.030), (0.0250, 0.012)], white, segments=36)
    s.lathe([(0.0250, 0.012), (0.0250, 0.044)], green, segments=36)
    s.lathe([(0.0250, 0.044), (0.0262, 0.046), (0.0255, 0.050), (0.0190, 0.062), (0.0120, 0.066), (0, 0.066)], steel, segments=36)
    s.box((0.018, 0.030, 0.020), white, (0, -0.006, 0.074), bevel=0.004, segments=3)
    s.lathe([(0.0045, 0), (0.0045, 0.008), (0.0025, 0.009), (0, 0.007)], green, (0, -0.020, 0.076), turn(x=90), segments=20)
    body = s.done()
    trigger = Solid("spray_can_trigger")
    trigger.box((0.010, 0.006, 0.022), green, (0, 0, -0.011), turn(x=-14), bevel=0.002, segments=2)
    trigger.done(body, (0, -0.021, 0.068))
    node("spray_can_nozzle", body, (0, -0.030, 0.076))
    collider(body, (0.051, 0.051, 0.136), (0, 0, -0.002))
    collider(body, (0.018, 0.034, 0.020), (0, -0.008, 0.075), number="_head")


def flamethrower():
    """A burner on a gas bottle, which the hand holds. The flame comes out forward."""
    s = Solid("flamethrower")
    red, steel, brass, black = red_plastic(), material("burner_steel", "#aab0b4", 0.3, 0.9), material("burner_brass", "#c9a24a", 0.3, 0.9), material("burner_black", "#2c2f33", 0.6)
    s.lathe([(0, -0.090), (0.0180, -0.090), (0.0225, -0.085), (0.0225, 0.020), (0.0190, 0.032), (0.0100, 0.038), (0, 0.038)], red, segments=36)
    s.lathe([(0.0100, 0.036), (0.0130, 0.038), (0.0130, 0.050), (0.0100, 0.052), (0, 0.052)], brass, segments=28)
    s.box((0.026, 0.052, 0.028), black, (0, -0.008, 0.064), bevel=0.006, segments=3)
    s.tube(curve([(0, -0.030, 0.066), (0, -0.070, 0.068), (0, -0.100, 0.072)], 6), 0.0055, steel, 14)
    s.lathe([(0.0060, 0), (0.0125, 0.006), (0.0135, 0.010), (0.0135, 0.046), (0.0115, 0.046), (0.0110, 0.012), (0, 0.010)], steel, (0, -0.098, 0.072), turn(x=90), segments=30)
    body = s.done()
    trigger = Solid("flamethrower_trigger")
    trigger.box((0.009, 0.007, 0.022), brass, (0, 0, -0.011), turn(x=-12), bevel=0.002, segments=2)
    trigger.done(body, (0, -0.028, 0.054))
    node("flamethrower_nozzle", body, (0, -0.146, 0.072))
    collider(body, (0.045, 0.045, 0.130), (0, 0, -0.026))
    collider(body, (0.028, 0.150, 0.030), (0, -0.068, 0.070), number="_pipe")


def magnifier():
    """Held by its handle. The player looks through the lens along the game's z. The lens is a separate mesh."""
    s = Solid("magnifier")
    wood, steel = material("handle_wood", "#7a4a2b", 0.45), material("rim_steel", "#c9ced2", 0.2, 0.9)
    s.lathe([(0, -0.060), (0.0080, -0.059), (0.0115, -0.052), (0.0105, -0.010), (0.0085, 0.030), (0.0070, 0.036), (0, 0.036)], wood, segments=28)
    s.lathe([(0.0072, 0.035), (0.0078, 0.037), (0.0050, 0.052), (0.0045, 0.062)], steel, segments=24)
    s.lathe([(0.0500, -0.004), (0.0530, -0.004), (0.0545, 0), (0.0530, 0.004), (0.0500, 0.004), (0.0500, -0.004)], steel, (0, 0, 0.112), turn(x=90), segments=56)
    body = s.done()
    lens = Solid("magnifier_lens")
    lens.lathe([(0, -0.0015), (0.0502, -0.0015), (0.0502, 0.0015), (0, 0.0015)], material("lens", "#ffffff", 0.05, alpha=0.3), rotation=turn(x=90), segments=56)
    lens.done(body, (0, 0, 0.112))
    collider(body, (0.022, 0.022, 0.120), (0, 0, 0))
    collider(body, (0.106, 0.010, 0.106), (0, 0, 0.112), number="_rim")


def rubber_ball():
    s = Solid("rubber_ball")
    radius = 0.035
    colours = [material("ball_red", "#e5503f", 0.55), material("ball_cream", "#fdf1d8", 0.55)]
    shape = bmesh.new()
    uv = shape.loops.layers.uv.new("UVMap")
    bmesh.ops.create_uvsphere(shape, u_segments=36, v_segments=24, radius=radius)
    for face in shape.faces:
        for loop in face.loops:
            x, y, z = loop.vert.co / radius
            u = math.atan2(y, x) / (2 * math.pi) % 1
            loop[uv].uv = (u, math.acos(max(-1, min(1, -z))) / math.pi)
    s.add(shape, colours[0], fixed_uv=True)
    for face in s.mesh.faces:
        if abs(face.calc_center_median().z) < radius * 0.27:
            face.material_index = s.slot(colours[1])
    s.done(sharp=180)
    body = bpy.data.objects["rubber_ball"]
    body.modifiers.clear()


def plush_toy():
    """A sitting bear with a plaster on its brow."""
    s = Solid("plush_toy")
    fur, light = material("plush", "#b98554", 1.0), material("plush_light", "#ecd2a8", 1.0)
    black = material("button_black", "#17181b", 0.2)
    s.ball(0.052, fur, (0, 0.004, 0.052), (1, 0.92, 1.08), segments=32)
    s.ball(0.038, light, (0, -0.016, 0.052), (0.95, 0.90, 1.10), segments=28)
    s.ball(0.047, fur, (0, -0.004, 0.136), (1.10, 0.96, 0.95), segments=32)
    s.ball(0.021, light, (0, -0.043, 0.124), (1.15, 0.85, 0.85), segments=24)
    s.ball(0.0066, black, (0, -0.0600, 0.1310), (1.3, 0.7, 0.85), segments=16)
    s.tube([(0, -0.0605, 0.126), (0, -0.0605, 0.119)], 0.0009, black, 8)
    s.tube(curve([(-0.008, -0.0580, 0.1165), (-0.003, -0.0600, 0.1145), (0, -0.0605, 0.1185), (0.003, -0.0600, 0.1145), (0.008, -0.0580, 0.1165)], 5), 0.0009, black, 8)
    for side in (-1, 1):
        s.ball(0.0054, black, (side * 0.0195, -0.0440, 0.1435), (1, 0.7, 1), segments=16)
        s.ball(0.0190, fur, (side * 0.038, 0.002, 0.172), (1, 0.55, 1), segments=22)
        s.ball(0.0125, light, (side * 0.038, -0.0055, 0.171), (1, 0.45, 1), segments=18)
        s.tube(curve([(side * 0.040, 0, 0.088), (side * 0.064, -0.014, 0.070), (side * 0.070, -0.032, 0.050)], 5), [0.0165, 0.017, 0.0175, 0.018, 0.0185, 0.019, 0.019, 0.0185, 0.017, 0.0145, 0.009], fur, 18)
        s.ball(0.0180, fur, (side * 0.040, 0, 0.088), segments=20)
        s.ball(0.0165, fur, (side * 0.071, -0.036, 0.046), segments=20)
        s.tube(curve([(side * 0.026, -0.010, 0.024), (side * 0.040, -0.050, 0.022), (side * 0.046, -0.080, 0.022)], 5), [0.021] * 11, fur, 18)
        s.ball(0.0235, fur, (side * 0.047, -0.084, 0.0250), (0.95, 0.72, 1.08), segments=22)
        s.ball(0.0155, light, (side * 0.047, -0.0955, 0.0255), (0.95, 0.42, 1.10), segments=18)
    plaster = material("plaster", "#f3c9a5", 0.8)
    s.slab(rounded(0.030, 0.010, 0.0045), 0.0016, plaster, (-0.014, -0.0395, 0.1640), turn(z=-12) @ turn(x=58) @ turn(z=24), bevel=0.0006)
    s.slab(rounded(0.009, 0.0095, 0.001), 0.0021, cotton(), (-0.014, -0.0397, 0.1641), turn(z=-12) @ turn(x=58) @ turn(z=24), bevel=0.0004)
    body = s.done(sharp=60)
    collider(body, (0.100, 0.090, 0.100), (0, 0.002, 0.052))
    collider(body, (0.100, 0.088, 0.090), (0, -0.006, 0.137), number="_head")
    collider(body, (0.130, 0.070, 0.046), (0, -0.070, 0.024), number="_legs")


def push_button():
    """Stands on its base; the cap travels 4 mm down the game's y."""
    s = Solid("push_button")
    s.slab(rounded(0.090, 0.090, 0.014, 6), 0.018, grey_plastic(), bevel=0.003, segments=3)
    s.lathe([(0.0300, 0), (0.0345, 0.0006), (0.0355, 0.0030), (0.0340, 0.0060), (0.0310, 0.0068), (0.0288, 0.0060), (0.0285, 0)], steel(), (0, 0, 0.0175), segments=48)
    for x in (-1, 1):
        for y in (-1, 1):
            s.cylinder(0.0034, 0.0014, dark_steel(), (x * 0.034, y * 0.034, 0.0175), bevel=0.0005, segments=16)
    body = s.done()
    cap = Solid("push_button_cap")
    cap.lathe([(0, -0.004), (0.0280, -0.004), (0.0280, 0.0060), (0.0268, 0.0082), (0.0230, 0.0098), (0.0120, 0.0110), (0, 0.0113)], red_plastic(), segments=48)
    button = cap.done(body, (0, 0, 0.0210))
    collider(body, (0.090, 0.090, 0.018), (0, 0, 0.009))
    collider(button, (0.046, 0.046, 0.014), (0, 0, 0.004))


def robot():
    """The player's small companion, which hovers and has two glowing eyes."""
    s = Solid("robot")
    shell, trim, dark = white_plastic(), mint_plastic(), material("visor", "#10202a", 0.12)
    s.ball(0.095, shell, (0, 0, 0), (1.08, 0.96, 0.94), segments=56)
    s.ball(0.085, dark, (0, -0.0265, 0.008), (0.98, 0.86, 0.72), segments=72)
    s.lathe([(0.0985, -0.004), (0.1035, -0.0035), (0.1050, 0), (0.1035, 0.0035), (0.0985, 0.004)], trim, (0, 0, -0.030), segments=48, squash=(1, 0.9, 1))
    light = material("robot_light", "#8ff3ff", 0.3, glow=2.5)
    for side in (-1, 1):
        s.ball(0.0135, light, (side * 0.030, -0.0925, 0.018), (1, 0.45, 1.35), segments=20)
        s.cylinder(0.024, 0.014, trim, (side * 0.098, 0, 0.006), turn(y=side * 90), bevel=0.004, segments=28)
    s.tube(curve([(-0.013, -0.0965, -0.011), (0, -0.0970, -0.0155), (0.013, -0.0965, -0.011)], 6), 0.0018, light, 8)
    s.tube([(0, 0, 0.085), (0, 0.004, 0.122)], 0.0024, steel(), 10)
    s.ball(0.0080, light, (0, 0.0045, 0.127), segments=18)
    s.lathe([(0, -0.112), (0.030, -0.110), (0.040, -0.101), (0.046, -0.084)], dark, segments=32)
    s.done(sharp=50)


def pupil_green():
    """A coloured contact lens, much larger than a real one, so that a glove can hold it. The hollow side faces the game's -z."""
    s = Solid("pupil_green")
    tint = material("lens_green", "#4fb04a", 0.1, both_sides=True)
    s.lathe([(0.0035, 0.0052), (0.0085, 0.0034), (0.0125, 0.0004), (0.0130, 0), (0.0122, 0.0002), (0.0080, 0.0028), (0.0035, 0.0045), (0.0035, 0.0052)], tint, rotation=turn(x=90), segments=32)
    body = s.done(sharp=60)
    collider(body, (0.026, 0.006, 0.026), (0, -0.002, 0))


def ice_shell():
    """The ice around a frozen patient."""
    s = Solid("ice_shell")
    ice = material("ice", "#bfe8ff", 0.08, alpha=0.35)
    rings = []
    for height, wide, deep, lean in ((0, 0.40, 0.30, 0), (0.25, 0.43, 0.31, 0.01), (0.80, 0.47, 0.27, -0.01), (1.25, 0.42, 0.26, 0.01), (1.62, 0.25, 0.22, 0), (1.84, 0.13, 0.13, 0.02), (1.88, 0.05, 0.06, 0.02)):
        corners = [math.radians(20 + 360 * k / 9 + 9 * math.sin(height * 9 + k * 2)) for k in range(9)]
        rings.append([(wide * math.cos(a) + lean, deep * math.sin(a), height) for a in corners])
    s.loft(rings, ice)
    s.done(sharp=8)


# ---------------------------------------------------------------- what tweezers pull out of the patient
# Larger than in reality, so that players recognise them from a distance.

def splinter():
    """Sticks out of the skin below it, and leans backwards."""
    s = Solid("splinter")
    outline = [(1.0, 0.1), (0.45, 0.8), (-0.5, 0.65), (-1.0, -0.2), (0.1, -0.75)]
    dark, light = material("dark_wood", "#6b3f1f", 0.8), material("light_wood", "#c8924f", 0.8)
    for wood, x, low, high, wide in ((dark, 0, -0.020, 0.038, 0.0052), (light, 0.0028, -0.012, 0.048, 0.0032)):
        profile = ((low, 0.0004), (low * 0.4, wide * 0.8), (high * 0.7, wide), (high, wide * 0.25))
        s.loft([[(x + r * u, r * v, z) for u, v in outline] for z, r in profile], wood, rotation=turn(x=-35))
    s.done(sharp=20)


def tick():
    s = Solid("tick")
    shell, leg = material("tick_shell", "#4a2a1c", 0.35), material("tick_legs", "#1d120d", 0.5)
    s.ball(0.0105, shell, (0, 0.0015, 0.0040), (0.85, 1.15, 0.6))
    s.ball(0.0040, leg, (0, -0.0125, 0.0015))
    for side in (-1, 1):
        for root, foot in ((-0.0090, -0.0165), (-0.0060, -0.0080), (-0.0025, 0.0020), (0.0005, 0.0105)):
            s.tube([(side * 0.0050, root, 0.0030), (side * 0.0125, (root + foot) / 2, 0.0070), (side * 0.0180, foot, -0.0010)], [0.0014, 0.0012, 0.0007], leg, 6)
    s.done()


def bad_tooth():
    """An upper tooth, with its roots at the top."""
    s = Solid("bad_tooth")
    enamel, decay = material("bad_enamel", "#d8b04e", 0.4), material("decay", "#2e1a10", 0.8)
    s.box((0.0110, 0.0080, 0.0140), enamel, (0, 0, -0.0050), bevel=0.0026, segments=3)
    for side in (-1, 1):
        s.tube([(side * 0.0025, 0, 0.0010), (side * 0.0032, 0.0005, 0.0070), (side * 0.0025, 0.0010, 0.0130)], [0.0028, 0.0020, 0.0006], enamel, 10)
    s.ball(0.0030, decay, (-0.0018, -0.0033, -0.0070), (1, 0.4, 1.1))
    s.done()


if __name__ == "__main__":
    for make in (oximeter, tray, kidney_dish, thermometer, stethoscope, syringe, blood_pressure_monitor, tweezers, swab, otoscope, reflex_hammer,
                 pen, bandage_roll, bottle, glove_box, water_gun, rubber_ball, plush_toy, push_button, robot, ice_shell, pupil_green,
                 spray_can, flamethrower, magnifier, splinter, tick, bad_tooth):
        if wanted(make.__name__):
            empty_scene()
            make()
            export(make.__name__)
