#!/usr/bin/env python3
"""Generates the music of the stage: one minute at 120 beats per minute. The argument is the output file: tools/sounds/dance.py content/sounds/dance.ogg

It begins quietly, builds up from bar 8, has its climax from bar 16 (32 s), and calms down from bar 24.
"""
import functools
import subprocess
import sys
from array import array

from make import RATE, fading, noise, ring, shaped, tone

BEAT = 0.5
BARS = 30


def note(semitones):  # relative to the A of 220 Hz
    return 220 * 2 ** (semitones / 12)


@functools.cache
def drum():
    return tone(0.22, 120, fall=0.05, bend=-1.6)


@functools.cache
def clap():
    return shaped(ring(noise(0.18, 3), 1700, 1400), fading(0.035))


@functools.cache
def hat():
    return shaped(ring(noise(0.06, 5), 8200, 5000), fading(0.012))


@functools.cache
def bass(semitones):
    return tone(0.24, note(semitones) / 4, fall=0.14, partials=(1, 0.5, 0.25, 0.12))


@functools.cache
def chord(semitones, minor):
    parts = [tone(2.0, note(semitones + step), attack=0.25, fall=1.4, partials=(1, 0.3, 0.1)) for step in (0, 3 if minor else 4, 7)]
    return [sum(s) / 3 for s in zip(*parts)]


@functools.cache
def bell(semitones):
    return tone(0.5, note(semitones) * 2, fall=0.16, partials=(1, 0.35, 0.12, 0.05))


CHORDS = [(0, True), (-4, False), (-9, False), (-2, False)]  # A minor, F, C, G
TUNE = [[12, None, 15, 12, 19, None, 15, None], [8, None, 12, 8, 15, None, 12, None],
        [10, None, 15, 10, 19, None, 17, 15], [10, None, 14, 17, 22, None, 19, None]]


def main(path):
    out = array("d", bytes(8 * round(RATE * (BARS * 4 * BEAT + 1))))

    def add(at, volume, sound):
        start = round(at * RATE)
        for i, s in enumerate(sound):
            if start + i < len(out):
                out[start + i] += volume * s

    for bar in range(BARS):
        begin, (root, minor) = bar * 4 * BEAT, CHORDS[bar % 4]
        rises, peaks, breathes = 8 <= bar < 16, 16 <= bar < 24, bar >= 24
        drums = (rises or peaks) and bar != 15  # a bar without drums before the climax
        add(begin, 0.3 if drums else 0.6, chord(root, minor))  # chords alone have to drown the room's hum
        if bar == 15:
            for step in range(8):
                add(begin + step * BEAT / 2, 0.1 + step * 0.05, clap())
            continue
        for step in range(8):
            at = begin + step * BEAT / 2
            if (rises or peaks) and (step % 2 == 0):
                add(at, 0.9 if peaks else 0.6, drum())
            if peaks and step in (2, 6):
                add(at, 0.5, clap())
            if rises or peaks:
                add(at + BEAT / 4 if peaks else at, 0.12, hat())
                add(at, 0.45, bass(root))
            if bar >= 4 and not (breathes and bar % 2):
                pitch = TUNE[bar % 4][step]
                if pitch is not None:
                    add(at, 0.2 if rises else 0.3, bell(pitch))
    most = max(abs(s) for s in out)
    samples = array("h", (round(s / most * 0.7 * 32767) for s in out))
    if sys.byteorder == "big":
        samples.byteswap()
    subprocess.run(["sox", "-R", "-t", "raw", "-r", str(RATE), "-e", "signed", "-b", "16", "-c", "1", "-L", "-",
                    "-C", "3", "--comment", "", path], input=samples.tobytes(), check=True)


if __name__ == "__main__":
    main(sys.argv[1])
