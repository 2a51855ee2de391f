"""The mechanisms of the workshop, which hands can turn, pull, push, shoot and steer. Each is a separate node at the origin, so
that scenes can place it. All coordinates are in the game's axes.
"""

import math
import os
import sys

sys.path.insert(0, os.path.dirname(os.path.abspath(__file__)))
from clinic import cushion, lacquer, pale_wood, planks, wood  # noqa: E402
from shapes import *  # noqa: E402,F403


def orange(): return material("orange_paint", "#ef8b3a", 0.4)
def red(): return material("red_paint", "#d6453c", 0.45)
def blue(): return material("blue_paint", "#3f7fb8", 0.4)
def cream(): return material("cream_paint", "#f3ead6", 0.8)
def brass(): return material("brass", "#d9b25a", 0.3, 1.0)


class Thing(Solid):
    """A solid whose boxes and rods are given in the game's axes."""

    def block(self, x, y, z, paint, bevel=0.004):
        self.box((x[1] - x[0], z[1] - z[0], y[1] - y[0]), paint, game((x[0] + x[1]) / 2, (y[0] + y[1]) / 2, (z[0] + z[1]) / 2), bevel=bevel)
        return self

    def rod(self, points, radius, paint, segments=16):
        self.tube([game(*p) for p in points], radius, paint, segments)
        return self

    def disc(self, at, along, radius, thick, paint, bevel=0.003, segments=40):
        """A flat cylinder; `along` is x, y or z."""
        x, y, z = at
        rotation = {"y": None, "z": turn(x=90), "x": turn(y=-90)}[along]
        back = {"y": game(x, y - thick / 2, z), "z": game(x, y, z - thick / 2), "x": game(x - thick / 2, y, z)}[along]
        self.cylinder(radius, thick, paint, back, rotation, bevel=bevel, segments=segments)
        return self


def shape(owner, size, at=(0, 0, 0), number=""):
    x, y, z = size
    return collider(owner, (x, z, y), game(*at), number=number)


def hall():
    """A hall of 12 x 14 m, 5 m high. The origin is at the centre of the floor."""
    w, d, h = 6, 7, 5
    s = Thing("hall")
    s.block((-w, w), (-0.1, 0), (-d, d), material("concrete", "#b9b4aa", 0.85), bevel=0)
    for x, z in (((-w - 0.15, -w), (-d, d)), ((w, w + 0.15), (-d, d)), ((-w - 0.15, w + 0.15), (-d - 0.15, -d)), ((-w - 0.15, w + 0.15), (d, d + 0.15))):
        s.block(x, (0, 1.1), z, blue(), bevel=0)
        s.block(x, (1.1, h), z, cream(), bevel=0)
    s.block((-w, w), (h, h + 0.1), (-d, d), cream(), bevel=0)
    for i in range(-2, 3):
        s.block((-w, w), (h - 0.25, h), (i * 2.6 - 0.08, i * 2.6 + 0.08), steel())
    for x in (-3, 3):
        for z in (-3.9, 0, 3.9):
            s.block((x - 0.7, x + 0.7), (h - 0.31, h - 0.27), (z - 0.12, z + 0.12), material("light_panel", "#fffaf0", 0.6, glow=1.0), bevel=0)
    thing = s.done(uv_size=1)
    shape(thing, (2 * w + 1, 0.4, 2 * d + 1), (0, -0.2, 0), "_floor")
    for name, size, at in (("_left", (0.4, h, 2 * d), (-w - 0.2, h / 2, 0)), ("_right", (0.4, h, 2 * d), (w + 0.2, h / 2, 0)),
                           ("_near", (2 * w + 1, h, 0.4), (0, h / 2, -d - 0.2)), ("_far", (2 * w + 1, h, 0.4), (0, h / 2, d + 0.2))):
        shape(thing, size, at, name)


def door():
    """A frame, a leaf that reaches from its hinges at x = 0 to x = 0.9, and a handle that rotates about z together with the bolt."""
    frame = Thing("door_frame")
    for x in ((-0.1, -0.01), (0.91, 1.0)):
        frame.block(x, (0, 2.1), (-0.07, 0.07), lacquer())
    frame.block((-0.1, 1.0), (2.05, 2.14), (-0.07, 0.07), lacquer())
    for x, y in (((-1.0, -0.1), (0, 2.6)), ((1.0, 1.9), (0, 2.6)), ((-0.1, 1.0), (2.14, 2.6))):
        frame.block(x, y, (-0.05, 0.05), cream(), bevel=0)
    thing = frame.done(uv_size=1)
    shape(thing, (0.96, 2.6, 0.14), (-0.52, 1.3, 0), "_hinge")  # leaves room for the edge of the open leaf
    shape(thing, (0.99, 2.6, 0.14), (1.405, 1.3, 0), "_lock")
    shape(thing, (0.92, 0.5, 0.14), (0.45, 2.35, 0), "_top")
    leaf = Thing("door_leaf")
    leaf.block((0, 0.9), (0.01, 2.04), (-0.022, 0.022), wood())
    leaf.block((0.14, 0.76), (1.15, 1.85), (-0.026, 0.026), pale_wood())
    leaf.block((0.14, 0.76), (0.18, 0.9), (-0.026, 0.026), pale_wood())
    made = leaf.done(uv_size=1)
    shape(made, (0.88, 2.0, 0.044), (0.45, 1.03, 0))
    for side in (-1, 1):
        plate = Thing(f"door_plate_{'front' if side < 0 else 'back'}")
        plate.block((0.80, 0.85), (0.93, 1.13), (side * 0.022, side * 0.03) if side > 0 else (-0.03, -0.022), brass())
        plate.done(made)
    handle = Thing("door_handle")
    for side in (-1, 1):
        handle.rod([(0, 0, side * 0.02), (0, 0, side * 0.07), (-0.02, 0, side * 0.075), (-0.13, 0, side * 0.075)], 0.010, brass())
    handle.done(made, game(0.825, 1.05, 0))
    bolt = Thing("door_bolt")
    bolt.block((-0.04, 0.02), (-0.015, 0.015), (-0.008, 0.008), brass(), bevel=0.002)
    bolt.done(made, game(0.895, 1.05, 0))


def cabinet():
    """A chest with one drawer, which slides along +z."""
    s = Thing("cabinet")
    s.block((-0.35, 0.35), (0, 0.55), (-0.25, 0.25), lacquer())
    s.block((-0.35, 0.35), (0.78, 0.82), (-0.27, 0.27), pale_wood())
    for x in ((-0.35, -0.32), (0.32, 0.35)):
        s.block(x, (0.55, 0.78), (-0.25, 0.25), lacquer())
    s.block((-0.32, 0.32), (0.55, 0.78), (-0.25, -0.235), lacquer())
    thing = s.done(uv_size=1)
    shape(thing, (0.7, 0.55, 0.5), (0, 0.275, 0))
    shape(thing, (0.7, 0.04, 0.54), (0, 0.80, 0), "_top")
    for i, x in enumerate((-0.335, 0.335)):
        shape(thing, (0.03, 0.23, 0.5), (x, 0.665, 0), f"_side{i}")
    d = Thing("drawer")
    d.block((-0.312, 0.312), (0.0, 0.215), (0.22, 0.25), orange())
    for x in ((-0.30, -0.288), (0.288, 0.30)):
        d.block(x, (0.01, 0.16), (-0.22, 0.22), pale_wood(), bevel=0.002)
    d.block((-0.30, 0.30), (0.01, 0.16), (-0.225, -0.213), pale_wood(), bevel=0.002)
    d.block((-0.29, 0.29), (0.01, 0.022), (-0.22, 0.22), pale_wood(), bevel=0.002)
    d.rod([(-0.1, 0.11, 0.25), (-0.1, 0.11, 0.29), (0.1, 0.11, 0.29), (0.1, 0.11, 0.25)], 0.009, steel())
    made = d.done(uv_size=1)
    shape(made, (0.62, 0.21, 0.03), (0, 0.107, 0.235))
    shape(made, (0.6, 0.014, 0.44), (0, 0.016, 0), "_floor")


def bench():
    """A table of 2.6 m for the mechanisms. Its top is 0.9 m high."""
    s = Thing("bench")
    s.block((-1.3, 1.3), (0.85, 0.9), (-0.35, 0.35), pale_wood())
    for x in (-1.2, 1.2):
        for z in (-0.27, 0.27):
            s.block((x - 0.04, x + 0.04), (0, 0.85), (z - 0.04, z + 0.04), blue())
    s.block((-1.2, 1.2), (0.2, 0.24), (-0.3, 0.3), pale_wood())
    thing = s.done(uv_size=1)
    shape(thing, (2.6, 0.05, 0.7), (0, 0.875, 0))
    shape(thing, (2.4, 0.24, 0.6), (0, 0.12, 0), "_shelf")  # down to the floor, so that nothing rolls below it


def controls():
    """Base plates and their moving parts, each with its origin on its axis of rotation."""
    base = Thing("lever_base")
    base.block((-0.06, 0.06), (0, 0.03), (-0.1, 0.1), black_plastic()).disc((0, 0.03, 0), "x", 0.045, 0.05, dark_steel())
    base.done()
    lever = Thing("lever")
    lever.rod([(0, 0, 0), (0, 0.2, 0)], 0.008, steel())
    lever.ball(0.028, red(), game(0, 0.215, 0))
    shape(lever.done(), (0.05, 0.09, 0.05), (0, 0.2, 0))

    base = Thing("joystick_base")
    base.block((-0.09, 0.09), (0, 0.035), (-0.09, 0.09), black_plastic()).disc((0, 0.035, 0), "y", 0.05, 0.02, rubber())
    base.done()
    stick = Thing("joystick")  # along z
    stick.rod([(0, 0, 0), (0, 0, 0.16)], 0.009, steel()).rod([(0, 0, 0.08), (0, 0, 0.2)], [0.016, 0.021], black_plastic())
    stick.ball(0.011, red(), game(0, 0, 0.202))
    shape(stick.done(), (0.05, 0.05, 0.12), (0, 0, 0.15))

    plate = Thing("dial_base")
    plate.disc((0, 0.008, 0), "y", 0.1, 0.016, lacquer())
    for i in range(12):
        a = math.radians(30 * i)
        plate.rod([(0.078 * math.sin(a), 0.0165, 0.078 * math.cos(a)), (0.092 * math.sin(a), 0.0165, 0.092 * math.cos(a))], 0.0025, black_plastic(), 8)
    plate.done()
    dial = Thing("dial")
    dial.disc((0, 0.03, 0), "y", 0.045, 0.035, dark_steel(), segments=24).block((-0.006, 0.006), (0.046, 0.053), (0, 0.066), red(), bevel=0.002)
    dial.block((-0.009, 0.009), (0.04, 0.065), (-0.05, 0.05), dark_steel())
    shape(dial.done(), (0.09, 0.06, 0.1), (0, 0.035, 0))

    rail = Thing("slider_base")
    rail.block((-0.17, 0.17), (0, 0.015), (-0.05, 0.05), lacquer()).block((-0.13, 0.13), (0.015, 0.018), (-0.005, 0.005), black_plastic(), bevel=0.001)
    rail.done()
    knob = Thing("slider")
    knob.block((-0.018, 0.018), (0.018, 0.055), (-0.03, 0.03), orange())
    shape(knob.done(), (0.036, 0.04, 0.06), (0, 0.037, 0))

    stand_ = Thing("wheel_stand")
    stand_.block((-0.2, 0.2), (0, 0.03), (-0.2, 0.2), blue()).rod([(0, 0.02, 0), (0, 0.95, 0)], 0.035, blue()).rod([(0, 0.93, 0), (0, 1.05, -0.1)], 0.03, dark_steel())
    shape(stand_.done(), (0.1, 0.95, 0.1), (0, 0.475, 0))
    wheel = Thing("steering_wheel")  # turns about z, the driver on the side of -z
    ring = [(0.17 * math.cos(a), 0.17 * math.sin(a), 0) for a in (2 * math.pi * i / 36 for i in range(36))]
    wheel.tube([game(*p) for p in ring], 0.015, black_plastic(), 12, closed=True)
    for a in (0, 120, 240):
        a = math.radians(a + 90)
        wheel.rod([(0, 0, 0.01), (0.165 * math.cos(a), 0.165 * math.sin(a), 0)], 0.010, steel())
    wheel.disc((0, 0, 0.005), "z", 0.04, 0.03, red())
    made = wheel.done()
    for i in range(12):
        a = math.radians(30 * i)
        shape(made, (0.06, 0.06, 0.04), (0.17 * math.cos(a), 0.17 * math.sin(a), 0), f"_{i}")


def car():
    """A cart of 1.5 m that faces +z. Its axles are 0.16 m high."""
    s = Thing("car")
    s.block((-0.32, 0.32), (0.14, 0.2), (-0.62, 0.62), red(), bevel=0.02)
    s.block((-0.2, 0.2), (0.2, 0.34), (0.25, 0.7), red(), bevel=0.04)
    s.block((-0.24, 0.24), (0.2, 0.3), (-0.6, -0.2), dark_steel(), bevel=0.02)
    s.block((-0.18, 0.18), (0.2, 0.26), (-0.2, 0.12), black_plastic(), bevel=0.02)
    s.block((-0.18, 0.18), (0.26, 0.56), (-0.22, -0.15), black_plastic(), bevel=0.02)
    s.rod([(-0.36, 0.17, 0.74), (0.36, 0.17, 0.74)], 0.025, steel())
    for x in (-0.12, 0.12):
        s.disc((x, 0.27, 0.70), "z", 0.035, 0.02, material("lamp", "#fff6d8", 0.3, glow=0.7))
    thing = s.done(uv_size=1)
    shape(thing, (0.64, 0.2, 1.4), (0, 0.25, 0))
    for name, x, z in (("front_left", -0.38, 0.45), ("front_right", 0.38, 0.45), ("back_left", -0.38, -0.45), ("back_right", 0.38, -0.45)):
        w = Thing("car_wheel_" + name)
        w.disc((0, 0, 0), "x", 0.16, 0.11, rubber(), bevel=0.02).disc((0, 0, 0), "x", 0.09, 0.116, lacquer())
        for i in range(5):
            a = 2 * math.pi * i / 5
            w.disc((0, 0.055 * math.sin(a), 0.055 * math.cos(a)), "x", 0.012, 0.122, dark_steel(), segments=12)
        w.done(thing, game(x, 0.16, z))


def archery():
    """The bow is upright and shoots along +z. The game draws the string between the nodes `bow_tip_…`."""
    s = Thing("bow")
    s.rod([(0, -0.16, 0.03), (0, -0.08, 0), (0, 0.08, 0), (0, 0.16, 0.03)], [0.014, 0.019, 0.019, 0.014], wood())
    s.rod([(0, -0.05, 0), (0, 0.05, 0)], 0.022, cushion())
    thing = s.done(uv_size=1)
    shape(thing, (0.04, 0.32, 0.05), (0, 0, 0.01))
    for name, side in (("upper", 1), ("lower", -1)):
        arm = Thing("bow_arm_" + name)
        arm.rod([(0, 0, 0), (0, side * 0.18, 0.0), (0, side * 0.36, -0.09), (0, side * 0.5, -0.2)], [0.013, 0.011, 0.009, 0.006], red())
        made = arm.done(thing, game(0, side * 0.15, 0.028), uv_size=1)
        node("bow_tip_" + name, made, game(0, side * 0.49, -0.19))
    a = Thing("arrow")  # its tip at z = 0.72
    a.rod([(0, 0, 0.0), (0, 0, 0.69)], 0.004, pale_wood(), 10).rod([(0, 0, 0.685), (0, 0, 0.72)], [0.007, 0.001], steel(), 10)
    for i in range(3):
        angle = math.radians(120 * i + 90)
        x, y = math.cos(angle), math.sin(angle)
        a.loft([[game(x * r - y * t, y * r + x * t, z) for r, t in ((0.003, 0.0005), (0.024, 0.0005), (0.024, -0.0005), (0.003, -0.0005))] for z in (0.03, 0.12)], red())
    shape(a.done(), (0.01, 0.01, 0.70), (0, 0, 0.37))
    t = Thing("target")  # faces -z, with its centre 1.3 m high
    for i, paint in enumerate((lacquer(), blue(), red(), yellow_plastic())):
        t.disc((0, 1.3, 0.05 - 0.002 * i), "z", 0.4 - 0.1 * i, 0.1, paint, segments=48)
    for x in (-0.3, 0.3):
        t.rod([(x, 0, 0.02), (x * 0.5, 1.75, 0.12)], 0.022, wood())
    t.rod([(0, 0, 0.75), (0, 1.7, 0.14)], 0.022, wood())
    shape(t.done(uv_size=1), (0.7, 0.7, 0.1), (0, 1.3, 0.05))


def travel():
    """A zipline's trolley and posts, and a platform of 1.6 m."""
    s = Thing("trolley")  # moves along z, with the cable at its origin
    for z in (-0.07, 0.07):
        s.disc((0, 0.025, z), "x", 0.03, 0.02, dark_steel())
    s.block((-0.015, 0.015), (-0.05, 0.035), (-0.1, 0.1), orange()).rod([(0, -0.05, 0), (0, -0.2, 0)], 0.012, steel())
    s.rod([(-0.2, -0.2, 0), (0.2, -0.2, 0)], 0.016, rubber())
    shape(s.done(), (0.4, 0.05, 0.05), (0, -0.2, 0))
    post = Thing("zipline_post")
    post.rod([(0, 0, 0), (0, 2.4, 0)], 0.05, blue()).rod([(0, 2.35, 0), (0.35, 2.35, 0)], 0.03, blue()).block((-0.25, 0.25), (0, 0.03), (-0.25, 0.25), blue())
    shape(post.done(), (0.1, 2.4, 0.1), (0, 1.2, 0))
    p = Thing("platform")
    p.block((-0.8, 0.8), (-0.1, 0), (-0.8, 0.8), material("floor_planks", "#ffffff", 0.42, picture=planks()))
    for x in (-0.78, 0.78):
        p.rod([(x, 0, -0.75), (x, 0.9, -0.75), (x, 0.9, 0.75), (x, 0, 0.75)], 0.018, yellow_plastic())
    thing = p.done(uv_size=1.6)
    shape(thing, (1.6, 0.1, 1.6), (0, -0.05, 0))
    for i, x in enumerate((-0.78, 0.78)):
        shape(thing, (0.04, 0.9, 1.5), (x, 0.45, 0), f"_rail{i}")


def tools():
    gun = Thing("grapple_gun")  # aims along +z, held at the origin
    gun.rod([(0, -0.08, -0.025), (0, 0.02, 0)], 0.017, rubber()).block((-0.022, 0.022), (0.02, 0.075), (-0.06, 0.14), orange(), bevel=0.01)
    gun.rod([(0, 0.048, 0.13), (0, 0.048, 0.2)], 0.014, dark_steel())
    made = gun.done()
    shape(made, (0.045, 0.055, 0.24), (0, 0.048, 0.06))
    shape(made, (0.035, 0.1, 0.035), (0, -0.03, -0.012), "_grip")
    node("grapple_gun_muzzle", made, game(0, 0.048, 0.21))

    t = Thing("torch")  # shines along +z
    t.rod([(0, 0, -0.07), (0, 0, 0.07)], 0.016, yellow_plastic()).rod([(0, 0, 0.06), (0, 0, 0.1), (0, 0, 0.13)], [0.016, 0.028, 0.028], black_plastic())
    t.disc((0, 0, 0.131), "z", 0.024, 0.003, material("lamp"))
    made = t.done()
    shape(made, (0.05, 0.05, 0.2), (0, 0, 0.03))
    switch = Thing("torch_switch")
    switch.block((-0.006, 0.006), (-0.002, 0.004), (-0.01, 0.01), red(), bevel=0.001)
    switch.done(made, game(0.01, 0.016, 0.03))

    m = Thing("marker")  # held like a pen, with the tip down
    m.rod([(0, -0.05, 0), (0, 0.07, 0)], 0.0095, white_plastic()).rod([(0, -0.062, 0), (0, -0.05, 0)], [0.004, 0.0085], red())
    m.rod([(0, 0.07, 0), (0, 0.075, 0)], 0.0095, red())
    made = m.done()
    shape(made, (0.019, 0.12, 0.019), (0, 0.012, 0))
    node("marker_tip", made, game(0, -0.062, 0), turn(x=180))  # the y axis points out of the tip

    b = Thing("board")  # faces -z, with its centre 1.45 m high
    b.block((-0.9, 0.9), (0.9, 2.0), (0, 0.02), material("whiteboard", "#fdfdfd", 0.25), bevel=0)
    for x in ((-0.93, -0.9), (0.9, 0.93)):
        b.block(x, (0.87, 2.03), (-0.01, 0.03), steel())
    for y in ((0.87, 0.9), (2.0, 2.03)):
        b.block((-0.9, 0.9), y, (-0.01, 0.03), steel())
    b.block((-0.5, 0.5), (0.86, 0.87), (-0.12, 0.0), steel()).block((-0.5, 0.5), (0.86, 0.885), (-0.124, -0.116), steel(), bevel=0.002)
    thing = b.done(uv_size=1)
    shape(thing, (1.8, 1.1, 0.02), (0, 1.45, 0.01))
    shape(thing, (1.0, 0.03, 0.12), (0, 0.855, -0.06), "_tray")
    shape(thing, (1.0, 0.04, 0.02), (0, 0.865, -0.125), "_rim")

    barrel = Thing("barrel")
    barrel.lathe([(0, 0), (0.27, 0), (0.285, 0.02), (0.28, 0.28), (0.292, 0.3), (0.28, 0.32), (0.28, 0.58), (0.292, 0.6), (0.28, 0.62), (0.285, 0.86), (0.27, 0.88), (0.26, 0.865), (0, 0.865)], red(), segments=40)
    barrel.lathe([(0.281, 0.38), (0.2825, 0.39), (0.2825, 0.51), (0.281, 0.52)], yellow_plastic(), segments=40)
    shape(barrel.done(), (0.48, 0.88, 0.48), (0, 0.44, 0))
    crate = Thing("crate")
    crate.block((-0.2, 0.2), (0, 0.4), (-0.2, 0.2), pale_wood())
    for side in (-1, 1):
        for y in (0.03, 0.37):
            crate.block((-0.205, 0.205), (y - 0.03, y + 0.03), (side * 0.2 - 0.008, side * 0.2 + 0.008), wood())
            crate.block((side * 0.2 - 0.008, side * 0.2 + 0.008), (y - 0.03, y + 0.03), (-0.205, 0.205), wood())
    shape(crate.done(uv_size=1), (0.42, 0.4, 0.42), (0, 0.2, 0))


if __name__ == "__main__":
    empty_scene()
    for make in (hall, door, cabinet, bench, controls, car, archery, travel, tools):
        make()
    export("workshop")
