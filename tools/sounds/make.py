#!/usr/bin/env python3
"""Generates the clinic's sounds. The arguments are the output folder and, for only some sounds, their names: tools/sounds/make.py content/sounds

Needs only python3 and sox (with its Ogg format). The samples are the same each time.
"""
import math
import random
import subprocess
import sys
from array import array
from pathlib import Path

RATE = 32000


def seconds(length):
    return [i / RATE for i in range(round(length * RATE))]


def tone(length, pitch, *, attack=0.004, fall=None, partials=(1,), bend=0.0):
    """A struck or blown note. `partials` are the volumes of the harmonics, `fall` is the half-life in seconds, and `bend` is how
    many octaves the pitch rises."""
    out, phase = [], 0.0
    for t in seconds(length):
        phase += pitch * 2 ** (bend * t / length) / RATE
        shape = min(1, t / attack) * min(1, (length - t) / 0.01) * (0.5 ** (t / fall) if fall else 1)
        out.append(shape * sum(a * math.sin(2 * math.pi * phase * (n + 1)) for n, a in enumerate(partials)))
    return out


def noise(length, seed):
    chance = random.Random(seed)
    return [chance.uniform(-1, 1) for _ in seconds(length)]


def ring(sound, pitch, width):
    """A band-pass filter around a pitch, like the resonance of a bottle, a mouth or a wall."""
    r = math.exp(-math.pi * width / RATE)
    a, b = 2 * r * math.cos(2 * math.pi * pitch / RATE), -r * r
    gain = (1 - r) * math.sqrt(1 - 2 * r * math.cos(4 * math.pi * pitch / RATE) + r * r)
    out, one, two = [], 0.0, 0.0
    for s in sound:
        one, two = gain * s + a * one + b * two, one
        out.append(one)
    return out


def shaped(sound, shape):
    return [s * shape(i / RATE) for i, s in enumerate(sound)]


def fading(half_life, attack=0.001):
    return lambda t: min(1, t / attack) * 0.5 ** (t / half_life)


def swell(length):
    return lambda t: math.sin(math.pi * min(1, t / length)) ** 0.7


def mix(*parts):
    """Each part is (start in seconds, volume, sound)."""
    out = [0.0] * max(round(at * RATE) + len(sound) for at, _, sound in parts)
    for at, volume, sound in parts:
        start = round(at * RATE)
        for i, s in enumerate(sound):
            out[start + i] += volume * s
    return out


def full(sound):
    """Scales a sound to a peak of 1. Filtered noise is otherwise much quieter than a tone."""
    most = max(abs(s) for s in sound)
    return [s / most for s in sound]


def dense(sound, drive):
    """Saturates a sound, which makes it louder at the same peak."""
    return [math.tanh(drive * s) for s in full(sound)]


def endless(sound, overlap=0.25):
    """Blends the end of a sound into its beginning, so that it loops."""
    n = round(overlap * RATE)
    body, tail = sound[:-n], sound[-n:]
    for i in range(n):
        k = i / n
        body[i] = body[i] * math.sqrt(k) + tail[i] * math.sqrt(1 - k)
    return from_zero(body)


def from_zero(loop):
    """Rotates a loop so that it starts where it is close to zero. Otherwise it would start with a click."""
    start = min(range(1, len(loop)), key=lambda i: max(abs(loop[i - 1]), abs(loop[i])))
    return loop[start:] + loop[:start]


def rolling(length):
    return mix((0, 1, ring(noise(length, 28), 520, 220)), (0, 0.5, ring(noise(length, 29), 1400, 300)))


def clapping_hands():
    return [shaped(ring(noise(0.07, n), 900 + 130 * n, 900), fading(0.012)) for n in range(8)]


def applause():
    chance, hands = random.Random(7), clapping_hands()
    claps = [(person % 5 * 0.05 + beat * chance.uniform(0.21, 0.25), chance.uniform(0.3, 1), hands[person % 8])
             for person in range(16) for beat in range(16)]
    return shaped(mix(*claps), lambda t: min(1, t / 0.4, max(0, (4 - t) / 1.5)))


def clapping():
    """Ten people who clap about twice per second, more or less together. It loops, because no clap reaches the end."""
    chance, hands = random.Random(9), clapping_hands()
    claps = [(beat * 0.5 + 0.1 + chance.uniform(-0.06, 0.06), chance.uniform(0.3, 1), hands[person % 8])
             for person in range(10) for beat in range(8)]
    return mix(*claps, (4, 0, [0.0]))


BELL = (1, 0.35, 0.12, 0.05)
BEEP = (1, 0, 0.18)


def beeps(pitch, count):
    return mix(*((i * 0.13, 1, tone(0.085, pitch, partials=BEEP)) for i in range(count)))


def jingle(pitches, step=0.11):
    return mix(*((i * step, 1, tone(0.5, p, fall=0.09, partials=BELL)) for i, p in enumerate(pitches)))


def knock(seed, pitch):
    hit = noise(0.25, seed)
    return mix((0, 1, shaped(ring(hit, pitch, 60), fading(0.02))), (0, 0.35, shaped(ring(hit, pitch * 2.7, 200), fading(0.008))))


def clink(seed, pitch, partials, half_life):
    """A dropped item that rings: a short hit, and partials that fade faster the higher they are."""
    ringing = [(0, volume, tone(0.4, pitch * ratio, fall=half_life / ratio ** 0.6, attack=0.0005)) for ratio, volume in partials]
    return mix((0, 1.2, shaped(ring(noise(0.1, seed), pitch, pitch), fading(0.004))), *ringing)


METAL = ((1, 0.8), (2.76, 1), (5.4, 0.6))  # a free bar
GLASS = ((1, 1), (2.32, 0.5), (4.25, 0.25))  # the rim of a vessel


def thud(seed, pitch):
    """Cloth, plush or a body on a hard floor."""
    hit = noise(0.3, seed)
    return mix((0, 1, shaped(ring(hit, pitch, 130), fading(0.03, 0.004))), (0, 0.25, shaped(ring(hit, pitch * 4, 600), fading(0.015, 0.004))))


def bounce(seed, pitch):
    """A solid rubber ball."""
    return mix((0, 1, tone(0.16, pitch, fall=0.025, attack=0.002, partials=(1, 0.3), bend=-0.4)), (0, 0.8, shaped(ring(noise(0.06, seed), 700, 500), fading(0.006))))


def pop():
    return mix((0, 1, tone(0.09, 260, fall=0.03, bend=1.6)), (0, 0.5, shaped(ring(noise(0.06, 5), 1800, 900), fading(0.006))))


def shards():
    chance, parts = random.Random(8), [(0, 1.2, shaped(noise(0.12, 9), fading(0.015)))]
    for _ in range(22):
        parts.append((chance.uniform(0, 0.35), chance.uniform(0.1, 0.5), tone(0.2, chance.uniform(2200, 7000), fall=0.025, attack=0.0005)))
    return mix(*parts)


def spray(low, seed):
    hiss = noise(2.25, seed)
    return endless(mix((0, 1, ring(hiss, low, low)), (0, 0.4, ring(hiss, low * 2.3, low))))


def breath(seed):
    air = noise(1.9, seed)
    return mix((0, 1, shaped(ring(air[:27000], 900, 700), swell(0.85))), (1.0, 0.7, shaped(ring(air[27000:], 600, 500), swell(0.9))), (2.2, 0, [0.0]))


def heart():
    def thump(pitch):
        low = tone(0.14, pitch, partials=(0.6, 0.8, 1, 0.9, 0.7, 0.5, 0.3), fall=0.035, attack=0.01, bend=-0.6)
        valve = shaped(ring(noise(0.14, 35), 10 * pitch, 300), fading(0.025, 0.01))  # phones can't play the low tones
        return mix((0, 1, full(low)), (0, 0.3, full(valve)))
    return mix((0, 1, thump(62)), (0.28, 0.7, thump(78)), (0.83, 0, [0.0]))


def lung():
    """Breath as heard through the chest: in, a short pause, out. It is duller than a breath at the mouth."""
    air = noise(3.2, 21)
    return mix((0, 1, shaped(ring(air[:44000], 330, 260), swell(1.35))), (1.5, 0.6, shaped(ring(air[44000:], 240, 220), swell(1.3))), (3.3, 0, [0.0]))


def belly():
    """Bubbles that rise at random times."""
    chance, parts, at = random.Random(22), [], 0.1
    while at < 3.4:
        for _ in range(chance.choice((1, 1, 2, 4))):
            pitch, length = chance.uniform(90, 240), chance.uniform(0.05, 0.16)
            parts.append((at, chance.uniform(0.3, 1), tone(length, pitch, partials=(1, 0.5, 0.2), attack=0.012, fall=0.06, bend=chance.uniform(0.3, 1.1))))
            at += chance.uniform(0.04, 0.12)
        at += chance.uniform(0.15, 0.7)
    return mix(*parts, (4, 0, [0.0]))


def hum():
    """Ventilation and mains hum of an empty room, with whole periods, so that it loops."""
    air = endless(ring(noise(4.25, 3), 320, 300))
    return mix((0, 1, air), (0, 0.05, [math.sin(2 * math.pi * 50 * t) + 0.5 * math.sin(2 * math.pi * 100 * t) for t in seconds(4)]))


def scratches():
    chance, parts = random.Random(6), []
    for i in range(5):
        length = chance.uniform(0.07, 0.13)
        parts.append((i * 0.15, 1, shaped(ring(noise(length, i), 3200, 1500), swell(length))))
    return mix(*parts)


def voice():
    """A few meaningless syllables: vocal cords, with two resonances of the mouth."""
    vowels = {"a": (750, 1200), "e": (450, 1900), "o": (450, 850), "m": (250, 900)}
    parts, at = [], 0.0
    for vowel, length, pitch in (("m", 0.12, 115), ("a", 0.24, 135), ("e", 0.16, 128), ("o", 0.2, 140), ("a", 0.3, 112)):
        cords = tone(length, pitch, attack=0.03, partials=[1 / (n + 1) for n in range(18)], bend=-0.12)
        cords += [0.0] * round(0.02 * RATE)  # the resonances fade out; cut off, they would click
        first, second = vowels[vowel]
        parts += [(at, 1, ring(cords, first, 90)), (at, 0.6, ring(cords, second, 130))]
        at += length + 0.035
    return mix(*parts)


def bow():
    """The string is drawn (until 1.66 s) and released (until 2.2 s), and the arrow hits (from 2.46 s)."""
    wood = shaped(mix(*((0.05 + 0.045 * i, 0.3 + 0.02 * i, knock(i, 500 + 9 * i)) for i in range(28))), lambda t: min(1, t / 0.2))
    twang = mix((0, 1, tone(0.4, 150, fall=0.05, partials=(1, 0.6, 0.4, 0.2))), (0, 0.7, shaped(ring(noise(0.3, 21), 1500, 1200), fading(0.03))))
    hit = mix((0, 1, knock(22, 260)), (0, 0.6, knock(23, 900)))
    return mix((0, 0.3, dense(wood[: round(1.6 * RATE)], 2)), (1.68, 1, dense(twang, 2.5)), (2.462, 1, dense(hit, 2.5)), (2.9, 0, [0.0]))


def motor(length=2.0, pitch=46):
    """A small engine, with whole periods, so that it loops. The first 0.5 s are cut off, because the filters start from silence."""
    fire = [sum(math.sin(2 * math.pi * pitch * (n + 1) * t) / (n + 1) for n in range(14)) for t in seconds(length + 0.5)]
    return from_zero(mix((0, 1, ring(fire, 180, 160)), (0, 0.5, ring(fire, 420, 300)))[round(0.5 * RATE):])


def crank():
    return mix(*((i * 0.09, 0.6 + 0.08 * i, shaped(ring(noise(0.08, 30 + i), 300 + 40 * i, 250), swell(0.08))) for i in range(5)))


def boom():
    air = noise(1.6, 24)
    return dense(mix((0, 1, shaped(ring(air, 70, 80), fading(0.22))), (0, 0.5, shaped(ring(air, 260, 300), fading(0.09))), (0, 0.2, shaped(air, fading(0.02)))), 3)


def creak():
    chance, parts, at = random.Random(25), [], 0.0
    while at < 0.7:
        parts.append((at, math.sin(math.pi * at / 0.7), shaped(ring(noise(0.05, round(at * 900)), 620 + 260 * at, 70), fading(0.008))))
        at += chance.uniform(0.012, 0.03)
    return mix((0, 1.6, knock(6, 420)), (0.05, 1, mix(*parts)))


VOWELS = {"a": (750, 1200, 2500), "o": (480, 850, 2400), "u": (340, 750, 2300), "m": (240, 1000, 2200)}


def say(*parts):
    """The patient's voice. Each part is (vowel, seconds, initial pitch, final pitch, volume), and blends into the next one."""
    phase, at = 0.0, 0.0
    chance = random.Random(20)
    sounds = []
    for vowel, length, first, last, volume in parts:
        cords = []
        for t in seconds(length + 0.05):
            pitch = first + (last - first) * min(1, t / length)
            phase += pitch * (1 + 0.008 * math.sin(2 * math.pi * 5.2 * (at + t))) / RATE
            pulse = sum(math.sin(2 * math.pi * phase * (n + 1)) / (n + 1) ** 1.4 for n in range(22))
            cords.append(pulse + chance.uniform(-0.25, 0.25))
        rings = zip(VOWELS[vowel], (80, 110, 170), (1, 0.5, 0.18))
        edge = lambda t, length=length: min(1, t / 0.05, max(0, (length + 0.05 - t) / 0.06))  # noqa: E731
        sounds += [(at, volume * loud, shaped(ring(cords, pitch, width), edge)) for pitch, width, loud in rings]
        at += length
    return mix(*sounds)


def snore():
    """Rattles in through the nose, and whistles out."""
    air = noise(1.6, 33)
    rattle = shaped(ring(air[:36000], 240, 160), lambda t: swell(1.1)(t) * (0.55 + 0.45 * math.sin(2 * math.pi * 27 * t)))
    return mix((0, 1, rattle), (1.5, 0.25, shaped(tone(1.0, 620, attack=0.2, bend=-0.35), swell(1.0))), (1.5, 0.25, shaped(ring(air[:32000], 900, 500), swell(1.0))), (3, 0, [0.0]))


def bite():
    return mix(*((at, loud, shaped(ring(noise(0.09, seed), 1400 - 250 * i, 900), fading(0.014))) for i, (at, loud, seed) in enumerate(((0, 1, 41), (0.05, 0.7, 42), (0.33, 0.6, 43), (0.66, 0.5, 44)))))


def freeze():
    """Crackles with a rising pitch, and a ring like glass."""
    chance, parts = random.Random(34), [(0, 0.5, tone(0.8, 1900, fall=0.16, partials=(1, 0.3, 0.5), bend=0.15))]
    for i in range(26):
        parts.append((0.5 * (i / 26) ** 1.4, chance.uniform(0.3, 1), shaped(ring(noise(0.04, 50 + i), 1500 + 140 * i, 700), fading(0.005))))
    return mix(*parts)


SOUNDS = {  # peak volume, 0 to 1, and the sound
    "applause": (0.5, applause),
    "clapping": (0.5, clapping),
    "beep_1": (0.16, lambda: beeps(880, 1)),
    "beep_2": (0.18, lambda: beeps(1175, 2)),
    "beep_3": (0.2, lambda: beeps(1568, 3)),
    "start": (0.38, lambda: jingle((523, 659, 784, 1047))),
    "stop": (0.38, lambda: jingle((784, 587, 392), 0.13)),
    "pop": (0.7, pop),
    "knock_1": (0.6, lambda: knock(1, 210)),
    "knock_2": (0.8, lambda: knock(2, 185)),
    "knock_3": (0.6, lambda: knock(3, 240)),
    "metal_1": (0.3, lambda: clink(61, 1150, METAL, 0.07)),
    "metal_2": (0.3, lambda: clink(62, 1270, METAL, 0.06)),
    "glass_1": (0.3, lambda: clink(63, 1900, GLASS, 0.05)),
    "glass_2": (0.3, lambda: clink(64, 2060, GLASS, 0.04)),
    "thud_1": (0.6, lambda: thud(65, 115)),
    "thud_2": (0.6, lambda: thud(66, 130)),
    "rubber_1": (0.5, lambda: bounce(67, 250)),
    "rubber_2": (0.5, lambda: bounce(68, 270)),
    "click": (0.5, lambda: mix((0, 1, knock(4, 1500)), (0.035, 0.5, knock(5, 2100)))),
    "latch": (0.6, lambda: mix((0, 1, knock(6, 420)), (0.07, 0.8, knock(7, 380)))),
    "toy_shot": (0.8, lambda: mix((0, 1, pop()), (0, 0.8, shaped(ring(noise(0.2, 21), 700, 500), fading(0.02))), (0.03, 0.3, knock(22, 900)))),
    # A slide that is drawn until 0.2 s and then released.
    "toy_slide": (0.6, lambda: mix((0, 0.5, shaped(ring(noise(0.12, 23), 2600, 900), swell(0.12))), (0.11, 1, knock(24, 1100)), (0.2, 0.4, shaped(ring(noise(0.05, 25), 3000, 900), swell(0.05))), (0.24, 1.2, knock(26, 800)))),
    "coin": (0.3, lambda: mix((0, 1, tone(0.12, 1976, fall=0.06, partials=BELL)), (0.07, 1, tone(0.6, 2637, fall=0.12, partials=BELL)))),
    "shards": (0.5, shards),
    "snore": (0.35, snore),
    "bite": (0.5, bite),
    "freeze": (0.45, freeze),
    "spray": (0.35, lambda: spray(2600, 11)),
    "water": (0.35, lambda: spray(900, 12)),
    "flame": (0.45, lambda: spray(240, 13)),
    "squeeze": (0.4, lambda: shaped(ring(noise(0.35, 14), 1300, 900), swell(0.35))),
    "suck": (0.35, lambda: shaped(ring(noise(0.45, 15), 2200, 800), swell(0.45))),
    "breath": (0.32, lambda: breath(16)),
    "heart": (0.8, heart),
    "lung": (0.6, lung),
    "belly": (0.6, belly),
    "pen": (0.25, scratches),
    "hum": (0.08, hum),
    "bow": (0.9, bow),
    "motor": (0.35, motor),
    "crank": (0.45, crank),
    "boom": (0.8, boom),
    "door_open": (0.4, creak),
    "door_shut": (0.6, lambda: mix((0, 1, knock(26, 130)), (0.02, 0.7, knock(27, 420)))),
    "roll": (0.3, lambda: endless(rolling(1.25))),
    "drawer": (0.3, lambda: shaped(rolling(0.6), lambda t: min(1, t / 0.03, (0.6 - t) / 0.2))),
    "shot": (0.5, lambda: mix((0, 1, pop()), (0.02, 0.8, shaped(ring(noise(0.5, 31), 2400, 900), swell(0.5))))),
    "voice": (0.6, voice),
    "patient_touched": (0.35, lambda: say(("o", 0.12, 190, 235, 0.8), ("o", 0.16, 235, 180, 1.0), ("u", 0.10, 180, 165, 0.5))),
    "patient_touched_2": (0.35, lambda: say(("a", 0.14, 205, 245, 0.8), ("o", 0.20, 245, 175, 1.0))),
    "patient_touched_3": (0.35, lambda: say(("u", 0.10, 175, 210, 0.7), ("o", 0.12, 210, 225, 1.0), ("m", 0.12, 220, 180, 0.6))),
    "patient_well": (0.45, lambda: say(("m", 0.16, 165, 180, 0.8), ("a", 0.34, 215, 175, 1.0), ("a", 0.30, 175, 140, 0.7), ("m", 0.16, 140, 130, 0.4))),
}


def main(folder, wanted):
    folder.mkdir(parents=True, exist_ok=True)
    for name, (peak, make) in SOUNDS.items():
        if wanted and name not in wanted:
            continue
        sound = make()
        most = max(abs(s) for s in sound)
        samples = array("h", (round(s / most * peak * 32767) for s in sound))
        if sys.byteorder == "big":
            samples.byteswap()
        subprocess.run(["sox", "-R", "-t", "raw", "-r", str(RATE), "-e", "signed", "-b", "16", "-c", "1", "-L", "-",
                        "-C", "4", "--comment", "", str(folder / f"{name}.ogg")], input=samples.tobytes(), check=True)


if __name__ == "__main__":
    main(Path(sys.argv[1]), sys.argv[2:])
