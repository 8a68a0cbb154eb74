"""Calls in which something happens: a mute, changing noise, a ring tone, a covered microphone.

The loudspeaker plays what each program's own downlink gives, and that is its reference, as in a phone.
A figure is the mean over the rooms, each with other voices. Figures without an aim tell where the limits are.

  down    dB less than at the microphone (a tone: than came from the far end). Talkwell's AGC is in it,
          which gives the talker some 5 dB; speexdsp has none.
  STOI    how well the near talker is understood, 0 to 1
  level   the near talker in the output, dBFS
  lost    % of the talker's loud 20 ms frames that leave more than 12 dB too low
"""
import re
import sys
from functools import cached_property, lru_cache

import numpy as np
from scipy import signal

import measures
from programs import DEVICES, PROGRAMS
from room import Phone, coloured, loudspeaker, wind
from shared import db, in_parallel, pcm, write_sounds
from speech import active_rms, resample, talk

VOICES = ("en", "it", "fr", "ru")  # in room n the nth talks here, the next at the far end
# The phone's place, the echo's level in dBFS, the uplink's delay in ms at 16 and 48 kHz.
PHONES = dict(handset=("ear", -34, (21, 27)), headset=("ear", -41, (20, 21)),
              loudspeaker=("table", -20, (60, 61)), car=("car", -21, (84, 86)))


@lru_cache(None)
def speech(voice, rate):
    return resample(talk(np.random.default_rng(1), voice, 30), rate)


class Call:
    """Times are in seconds, levels in dBFS at the main microphone."""

    def __init__(self, device, rate, seed, seconds, downlink):
        self.downlink = downlink  # of the program under test: the loudspeaker plays what it gives
        self.rate, self.seed, self.length, self.devices = rate, seed, seconds * rate, {0: DEVICES[device]}
        self.rng = np.random.default_rng(seed)
        place, self.echo_dbfs, self.delays_ms = PHONES[device]
        self.phone = Phone(self.rng, place, .08 if device == "car" else .3)
        self.near, self.sound = np.zeros((2, 2, self.length))  # sound: all that reaches the microphones
        self.far, self.played = np.zeros((2, self.length))

    def span(self, start, end=None):
        return slice(int(start * self.rate), end and int(end * self.rate))

    def track(self, voice, turns):
        x, said, ramp = np.zeros(self.length), speech(voice, self.rate), np.linspace(0, 1, self.rate // 100)
        for turn in turns:
            part = x[self.span(*turn)]
            part[:], said = said[:len(part)], said[len(part):]
            part[:len(ramp)] *= ramp
            part[-len(ramp):] *= ramp[::-1]
        return x

    def talk(self, turns, dbfs=-26, mouth=None):
        voice = VOICES[self.seed % len(VOICES)]
        heard = self.phone.hear(self.track(voice, turns), mouth or self.phone.geometry["mouth"], self.rate)
        heard *= db(dbfs) / active_rms(heard[0], self.rate)
        self.near += heard
        self.sound += heard
        return self

    def play(self, turns, echo=None, delay_ms=6, drive=0, ppm=0, background=None, step=None):
        """The far end talks at -22 dBFS. background: its own noise. step: when the volume rises, and by how many dB."""
        x = self.track(VOICES[(self.seed + 1) % len(VOICES)], turns)
        if background:
            noise = signal.lfilter([1], [1, -.9], self.rng.normal(size=self.length))
            x += noise / noise.std() * db(background + 22)
        self.far += x * db(-22)
        self.played = self.downlink(pcm(self.far), self.rate, self.devices)[0] / 32768
        x = self.played / active_rms(self.played, self.rate)
        x = loudspeaker(x, drive, self.phone.geometry["bass_hz"], self.rate)
        if ppm:
            fine = signal.resample_poly(x, 16, 1)
            x = np.interp(np.arange(self.length) * 16 * (1 - ppm / 1e6), np.arange(len(fine)), fine)
        x = np.concatenate([np.zeros(delay_ms * self.rate // 1000), x])[:self.length]
        heard = sum(self.phone.hear(x, speaker, self.rate) for speaker in self.phone.geometry["speakers"])
        heard *= db(echo or self.echo_dbfs) / active_rms(heard[0], self.rate)
        if step:
            heard[:, :step[0] * self.rate] /= db(step[1])
        self.sound += heard
        return self

    def fan(self, dbfs, start=0, end=None):
        sources = [resample(coloured(self.rng, 6 * 48000, 4, 200), self.rate) for _ in range(3)]
        noise = self.phone.hear_around(sources, self.rate)[:, self.rate // 2:]
        part = self.sound[:, self.span(start, end)]
        part += np.tile(noise * db(dbfs) / noise[0].std(), part.shape[1] // noise.shape[1] + 1)[:, :part.shape[1]]
        return self

    def wind(self, dbfs, start):
        part = self.sound[:, self.span(start)]
        part += wind(self.rng, part.shape[1], self.rate) * db(dbfs)
        return self

    def scale(self, start, end, gains):
        """Changes what has been added so far."""
        self.sound[:, self.span(start, end)] *= np.array(gains)[:, None]
        return self

    def swap(self):
        self.sound, self.near = self.sound[::-1], self.near[::-1]
        return self

    def switch(self, when, before):
        """The call begins on another device."""
        self.devices = {0: DEVICES[before], when: self.devices[0]}
        return self

    def ring(self):
        t = np.arange(self.length) / self.rate
        self.far += np.sin(2 * np.pi * 425 * t) * (t % 5 < 1) * db(-15) + self.rng.normal(scale=2e-4, size=self.length)
        self.played = self.downlink(pcm(self.far), self.rate, self.devices)[0] / 32768
        return self

    @cached_property
    def mics(self):
        return pcm(self.sound + self.rng.normal(scale=1e-4, size=self.sound.shape) * (self.sound != 0))


class Heard:
    """A call at 16 kHz, with what the program made of it moved to where it belongs."""

    def __init__(self, call, sent, delay_ms):
        def to_16k(x, late_ms=0):
            return np.pad(resample(x, 16000, call.rate)[16 * late_ms:], (0, 16 * late_ms))

        self.mic, self.near, self.far = to_16k(call.mics[0] / 32768), to_16k(call.near[0]), to_16k(call.far)
        self.sent, self.played = to_16k(sent / 32768, delay_ms), to_16k(call.played, delay_ms)

    def figure(self, what, start, end):
        part = slice(int(start * 16000), int(end * 16000))
        near, sent = self.near[part], self.sent[part]
        if what.endswith("down"):
            before, after = (self.far[part], self.played[part]) if what == "tone down" else (self.mic[part], sent)
            return measures.ratio_db(before ** 2, after ** 2)
        if what == "STOI":
            return measures.stoi(near, sent)
        said, left = measures.power(near) / measures.FRAME, measures.power(sent) / measures.FRAME
        speaks = said > said.max() / 1000
        if what == "level":
            return 10 * np.log10(left[speaks].mean() + 1e-12)
        loud = said > said[speaks].mean() / 10
        fair = min(1, db(-26) ** 2 / said[speaks].mean())  # a loud talker may be lowered to -26 dBFS
        return 100 * np.mean(left[loud] < said[loud] * fair * db(-12) ** 2)


# ---- The cases: name, devices, seconds, the call, then what is measured, from when to when, and its aim ----

LOWER_IS_BETTER = ("lost", "tone down")
ALL = ["handset", "headset", "loudspeaker", "car"]
FLOAT = ALL[1:]


def talker(start, end, stoi=None, level=None, lost=None):
    return [("STOI", start, end, stoi), ("level", start, end, level), ("lost", start, end, lost)]


def down(what, *spans):
    return [(what + " down", *span, None)[:4] for span in spans]


def turns(first):
    return [(first, 5), (10, 15), (20, 25), (30, 35)]


def far_turns(call, background):
    return call.play([(15.5, 18.5), (25.5, 28.5)], background=background).fan(-60)


def soft_interrupter(call, dbfs, echo):
    return call.play([(.5, 5), (11, 17)], echo=echo).talk([(6, 10), (11, 17)], dbfs).fan(-70)


def short_turns(call):
    return call.talk([(2, 6), (11, 14), (17, 20)])


CASES = [
    # The noise changes.
    ("noise rises 10 dB at 8 s", ALL, 23, lambda c: short_turns(c.fan(-42).scale(0, 8, (db(-10),) * 2)),
     down("noise", (15, 17, 6), (21, 23, 10))),
    ("muted from 6.5 to 9.5 s, in noise", ALL, 23, lambda c: short_turns(c).fan(-45).scale(6.5, 9.5, (0, 0)),
     down("noise", (15, 17, 6), (21, 23, 10))),
    ("wind begins at 2 s in a quiet place", ["handset"], 17, lambda c: c.talk([(3, 7), (11, 14)]).fan(-70).wind(-30, 2),
     down("noise", (7.5, 10.5, 12)) + talker(11, 14)[:1]),
    # While the reference is above about -55 dBFS, the Wiener reducer holds its estimate.
    *[(f"fan starts at 6 s, far end's noise {dbfs}", ALL, 39,
       lambda c, dbfs=dbfs: far_turns(c, dbfs).talk(turns(1)).fan(-40, 6), down("noise", (36, 39, aim)))
      for dbfs, aim in ((-45, 12), (-35, None))],
    ("din until 4 s, far end's noise -45", FLOAT, 36,
     lambda c: far_turns(c, -45).talk(turns(1)).fan(-22, 0, 4), talker(30, 35, .95, None, 3)),
    ("far end talks from 8 to 16 s, in noise", ["loudspeaker", "loudspeaker 48", "headset 48"], 19,
     lambda c: c.talk([(2, 6)]).play([(8, 16)]).fan(-45), down("noise", (7, 8), (16.5, 18.5))),
    # A reducer can learn the talker, or a tone, as noise.
    ("shouts, then talks", ALL, 11,
     lambda c: c.talk([(1, 6)], -8).talk([(7, 11)]).fan(-60), talker(7, 11, .84)),
    ("switched to in mid-sentence", FLOAT, 10,
     lambda c: c.talk([(2, 10)]).fan(-55).switch(5, "handset"), talker(5, 9, .9)),
    ("ring tone from 0 s, downlink", ALL, 17,
     lambda c: c.ring().fan(-60), down("tone", (.1, .9, 10), (5.1, 5.9, 10), (15.1, 15.9, 10))),
    # The talker is hard to hear.
    ("interrupts at -26, echo -40", ["handset", "headset", "headset 48"], 17,
     lambda c: soft_interrupter(c, -26, -40), talker(11, 17, .96, None, 3)),
    ("interrupts at -45, echo -55", ["handset"], 17,
     lambda c: soft_interrupter(c, -45, -55), talker(11, 17, .92, None, 5)),
    ("interrupts at -40, echo -34", ["handset"], 17, lambda c: soft_interrupter(c, -40, -34), talker(11, 17)),
    ("talks at -45", ALL, 10, lambda c: c.talk([(1, 10)], -45).fan(-70), talker(5, 10, .95, None, 5)),
    ("main microphone 18 dB down from 5 s", ["handset"], 16,
     lambda c: c.talk([(1, 16)]).fan(-60).scale(5, 16, (db(-18), 1)), talker(9, 16, .9, -28)[:2]),
    ("main microphone out from 7 to 9.5 s", ["handset"], 26,
     lambda c: c.play([(.5, 4), (16, 20), (21, 26)]).talk([(5, 15), (21, 26)]).fan(-60).scale(7, 9.5, (0, 1)),
     down("echo", (17, 20, 40)) + talker(21, 26, .93)[:1]),
    ("microphones swapped", ["handset"], 12, lambda c: c.talk([(1, 12)]).fan(-60).swap(), talker(6, 12)),
    ("mouth above the phone from 6 s", ["handset"], 11,
     lambda c: c.talk([(1, 5)]).talk([(6, 11)], -34, (.15, 0, .2)).fan(-55), talker(6, 11)),
    # The echo changes, or is late.
    ("volume up 6 dB at 10 s", ["loudspeaker", "car"], 16, lambda c: c.play([(.5, 16)], step=(10, 6)).fan(-55),
     down("echo", (10, 12, 10), (12, 14, 28))),
    ("muted from 6 to 20 s, far end talks", ["loudspeaker", "car"], 26,
     lambda c: c.play([(.5, 26)]).fan(-55).scale(6, 20, (0, 0)), down("echo", (20, 22), (22, 24, 18))),
    ("clocks 50 ppm apart", ["loudspeaker", "car"], 20,
     lambda c: c.play([(.5, 20)], ppm=50).fan(-60), down("echo", (14, 20, 16))),
    ("distortion -15 dB", ["loudspeaker", "car"], 12,
     lambda c: c.play([(.5, 12)], drive=.5).fan(-60), down("echo", (6, 12))),
    *[(f"echo {ms} ms late", ALL, 12, lambda c, ms=ms: c.play([(.5, 12)], delay_ms=ms).fan(-60), down("echo", (6, 12)))
      for ms in (40, 60, 120)],
]


def figures(index, where, seed, sounds):
    """Each program's figures in one case, in one room."""
    name, _, seconds, build, wanted = CASES[index]
    device, _, khz = where.partition(" ")
    results = []
    for program, (down, up) in PROGRAMS.items():
        call = build(Call(device, int(khz or 16) * 1000, seed, seconds, down))
        sent, _ = up(call.mics, pcm(call.played), call.rate, call.devices)
        heard = Heard(call, sent, call.delays_ms[call.rate == 48000] if program == "Talkwell" else 20)
        results.append([heard.figure(*one[:3]) for one in wanted])
        if sounds:
            folder = sounds / f"{where}, {name}, room {seed}" / program
            write_sounds(folder, call.rate, microphones=call.mics.T, sent=sent)
    return results


def cell(wanted, values):
    return "".join("      -" if x is None else f"{x:7.{2 if what == 'STOI' else 0}f}"
                   for (what, *_), x in zip(wanted, values))


def falls_short(wanted, values):
    """Judged as printed."""
    short_by = ((round(x, 2 if what == "STOI" else 0) - aim) * (1 if what in LOWER_IS_BETTER else -1)
                for (what, _, _, aim), x in zip(wanted, values) if aim is not None)
    return any(x > 0 for x in short_by)


def report(options):
    """Prints a line for each case; true while one misses its aim."""
    rooms = range(options.rooms[0], sum(options.rooms))
    rows = [(i, where) for i, (name, devices, *_) in enumerate(CASES) for where in devices
            if re.search(options.only, f"{where}: {name}")]
    if not rows:
        sys.exit(f"No case's name matches '{options.only}'")
    line = "{:42}{:16}{:40}{:>21}{:>21}{:>21}  {}".format
    print(line("case", "device", "measure, seconds", "aim", *PROGRAMS, ""))
    results = in_parallel(figures, [(*row, room, options.sounds) for row in rows for room in rooms])
    aimed = short = 0
    for index, where in rows:
        name, wanted = CASES[index][0], CASES[index][4]
        ours, peer = np.mean([next(results) for _ in rooms], axis=0)
        names = dict.fromkeys(what for what, *_ in wanted)
        times = dict.fromkeys(f"{start:g}-{end:g}" for _, start, end, _ in wanted)
        aims, missed = [aim for *_, aim in wanted], falls_short(wanted, ours)
        aimed, short = aimed + any(aim is not None for aim in aims), short + missed
        print(line(name, where, f"{', '.join(names)}  {', '.join(times)}",
                   *(cell(wanted, values) for values in (aims, ours, peer)), "short" * missed), flush=True)
    print(f"{aimed - short} of {aimed} rows meet their aims")
    return short > 0
