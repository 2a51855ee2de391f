"""Furniture with buttons, such as the cabinet and the card machine: blender -b -P boards.py [-- name ...]

In the game's axes, each piece faces -z, towards the player. Buttons are separate files: the cap points along -y and is pressed
along +y, and the origin is in the panel that the button sticks out of.
"""

import os
import sys

sys.path.insert(0, os.path.dirname(os.path.abspath(__file__)))
from shapes import *  # noqa: E402,F403


def at(x, y, z):
    return tuple(game(x, y, z))


def cabinet():
    """Three cells behind glass. The buttons below them are high enough for a hand that reaches over a table; the buttons of the
    levels are above."""
    width, deep, wall = 0.76, 0.20, 0.016
    wood, inside = material("cabinet_mint", "#8fd0c1", 0.45), material("cabinet_white", "#f4f6f5", 0.6)
    s = Solid("cabinet")
    body_parts = []

    def board(size, where, of=wood):
        w, h, d = size
        s.box((w, d, h), of, at(*where), bevel=0.003)
        body_parts.append(((w, d, h), at(*where)))

    board((width, 0.59, wall), (0, 0.295, deep - wall / 2), inside)  # back
    board((width, 0.22, deep - wall), (0, 0.11, (deep - wall) / 2))  # buttons
    board((width, 0.13, deep - wall), (0, 0.525, (deep - wall) / 2))  # levels
    for i in range(4):
        board((wall, 0.24, deep - wall), ((i - 1.5) * (width - wall) / 3, 0.34, (deep - wall) / 2))
    body = s.done()
    for i, (size, where) in enumerate(body_parts):
        collider(body, size, where, number=f"_{i + 1}")
    for i in range(3):
        node(f"cell_{i + 1}", body, at((i - 1) * (width - wall) / 3, 0.22, 0.08))


def cabinet_glass():
    s = Solid("cabinet_glass")
    s.box((0.230, 0.004, 0.236), glass(), bevel=0.001)
    s.done()


def cabinet_button():
    s = Solid("cabinet_button")
    s.lathe([(0, 0.004), (0.0160, 0.004), (0.0160, -0.0080), (0.0150, -0.0096), (0.0080, -0.0104), (0, -0.0106)][::-1], white_plastic(), segments=40)
    body = s.done()
    collider(body, (0.030, 0.030, 0.0140), (0, 0, -0.0035))


def pos_machine():
    """Lies in front of the player. The display is at the far end, with the slot for the card above it."""
    s = Solid("pos_machine")
    s.slab(rounded(0.10, 0.20, 0.012), 0.030, black_plastic(), bevel=0.004, segments=3)
    s.slab(rounded(0.086, 0.060, 0.005), 0.003, material("pos_display", "#d8efe6", 0.2), at(0, 0.029, 0.055), bevel=0.001)
    s.slab(rounded(0.086, 0.100, 0.006), 0.002, grey_plastic(), at(0, 0.029, -0.035), bevel=0.0008)
    s.box((0.070, 0.011, 0.006), blue_plastic(), at(0, 0.032, 0.0915), bevel=0.001)
    body = s.done()
    collider(body, (0.10, 0.20, 0.030), (0, 0, 0.015))


def bank_card():
    s = Solid("bank_card")
    s.slab(rounded(0.0856, 0.0540, 0.004), 0.0018, material("card_teal", "#1a858c", 0.35), bevel=0.0004)
    s.slab(rounded(0.012, 0.010, 0.002), 0.0004, material("card_chip", "#e3c26a", 0.3, 0.8), (0.022, 0.004, 0.0018), bevel=0)
    s.slab(rounded(0.050, 0.004, 0.001), 0.0003, white_plastic(), (-0.008, -0.014, 0.0018), bevel=0)
    body = s.done()
    collider(body, (0.0856, 0.0540, 0.0040), (0, 0, 0.0012))


def turntable():
    """A stand for an item at a height of 1.25 m. The origin is on the floor."""
    s = Solid("turntable")
    s.lathe([(0, 0), (0.170, 0), (0.176, 0.006), (0.170, 0.018), (0.040, 0.034), (0.022, 0.060), (0.020, 1.190), (0.040, 1.215), (0, 1.216)], steel(), segments=40)
    s.lathe([(0, 1.214), (0.140, 1.214), (0.148, 1.222), (0.148, 1.242), (0.140, 1.250), (0, 1.250)], mint_plastic(), segments=48)
    collider(s.done(), (0.29, 0.29, 1.25), (0, 0, 0.625))


if __name__ == "__main__":
    for make in (cabinet, cabinet_glass, cabinet_button, pos_machine, bank_card, turntable):
        if wanted(make.__name__):
            empty_scene()
            make()
            export(make.__name__)
