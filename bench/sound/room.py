"""Simulated rooms and cars, with a phone in them: what its two microphones hear."""
from functools import lru_cache

import numpy as np
from scipy import signal

from speech import RATE, resample

SOUND = 343.0  # metres a second

# Metres from the main microphone, which is at the phone's bottom, or in a car's roof. The dock has its own
# loudspeaker, the car one in each front door; bass_hz is where they give up. `moved`: the phone slides on the
# ear, the dock's loudspeaker is put elsewhere, the car's balance is turned to the driver's door.
GEOMETRIES = {
    "ear":   dict(mic1=(-.01, .03, .15), mouth=(.05, 0, -.02), speakers=[(.02, 0, .12)], moved=[(.04, .02, .10)],
                  bass_hz=300),
    "table": dict(mic1=(0, .14, 0), mouth=(.40, .07, .35), speakers=[(.01, .05, 0)], bass_hz=300),
    "dock":  dict(mic1=(0, .14, 0), mouth=(.40, .07, .35), speakers=[(.30, -.60, .20)], moved=[(-.40, .50, .10)],
                  bass_hz=300),
    "car":   dict(mic1=(.08, 0, 0), mouth=(-.35, .35, -.20), speakers=[(-.63, -.20, -.75), (.66, -.20, -.75)],
                  moved=[(-.63, -.20, -.75)], bass_hz=80),
}
# From and to: the size in metres, and where the main microphone is in parts of that size.
ROOM = dict(size=((3.2, 4, 2.5), (4.5, 6, 3)), mic0=((.42, .42, .42), (.58, .58, .58)))
CABIN = dict(size=((1.45, 2.4, 1.15), (1.6, 2.9, 1.25)), mic0=((.48, .27, .90), (.52, .33, .95)))
NOISE_PLACES = np.array([(.1, .1, .5), (.9, .9, .6), (.1, .9, .4), (.9, .1, .7), (.5, .05, .5), (.05, .5, .6)])


def low_cut(hz, rate):
    return signal.butter(2, hz, "high", fs=rate, output="sos")


def room_response(room, rt60, source, mic):
    """Allen and Berkley's image method for a box with six equal walls, absorption from Eyring's formula
    (for a tenth less than is wanted, as such a box rings on longer than the formula says)."""
    volume, surface = np.prod(room), 2 * (room[0] * room[1] + room[1] * room[2] + room[2] * room[0])
    reflection = np.exp(-.161 * volume / surface / (.9 * rt60) / 2)
    distance2, bounces = 0, 0
    for axis in range(3):
        reach = 1 + int(SOUND * rt60 / (2 * room[axis]))
        n = np.arange(-reach, reach + 1)
        images = np.concatenate([2 * n * room[axis] + source[axis], 2 * n * room[axis] - source[axis]])
        shape = np.roll([-1, 1, 1], axis)
        distance2 = distance2 + ((images - mic[axis]) ** 2).reshape(shape)
        bounces = bounces + np.abs(np.concatenate([2 * n, 2 * n - 1])).reshape(shape)
    distance = np.sqrt(distance2)
    heard = distance < SOUND * rt60
    samples = np.rint(distance[heard] / SOUND * RATE).astype(int)
    return np.bincount(samples, reflection ** bounces[heard] / distance[heard])


@lru_cache(100)
def microphone_response(room, rt60, source, mic, rate):
    """The room's, through a microphone without deep bass."""
    response = signal.sosfilt(low_cut(70, RATE), room_response(np.array(room), rt60, np.array(source), np.array(mic)))
    return (resample(response, rate) * RATE / rate).astype("f4")


class Phone:
    """A phone somewhere in a room, both drawn from rng."""

    def __init__(self, rng, geometry, rt60):
        box = CABIN if geometry == "car" else ROOM
        self.size, self.rt60 = rng.uniform(*box["size"]), rt60
        self.place = self.size * rng.uniform(*box["mic0"])
        self.geometry = GEOMETRIES[geometry]

    def hear(self, x, source, rate):
        """What both microphones hear of x, which sounds at `source` metres from the main one."""
        source = self.place + source
        assert np.all((0 < source) & (source < self.size)), "a source lies outside the room"
        responses = (microphone_response(tuple(self.size), self.rt60, tuple(source), tuple(mic), rate)
                     for mic in (self.place, self.place + self.geometry["mic1"]))
        return np.array([signal.oaconvolve(x.astype("f4"), response)[:len(x)] for response in responses])

    def hear_around(self, sounds, rate):
        """Each sound from another wall."""
        return sum(self.hear(x, place * self.size - self.place, rate) for x, place in zip(sounds, NOISE_PLACES))


def loudspeaker(x, drive, bass_hz, rate):
    """A small loudspeaker: soft, slightly lopsided limiting, no bass. drive: how hard it is pushed."""
    x = np.tanh(drive * x + .1) - np.tanh(.1) if drive else x
    return signal.sosfilt(low_cut(bass_hz, rate), x)


def coloured(rng, length, slope, corner, swing_db=0):
    """Noise at 48 kHz, falling by slope dB an octave above corner Hz; its level swings by swing_db (one sigma)."""
    f = np.fft.rfftfreq(length, 1 / RATE)
    x = np.fft.irfft(np.fft.rfft(rng.normal(size=length)) * np.maximum(f / corner, 1) ** (-slope / 6.02), length)
    swing = np.fft.irfft(np.fft.rfft(rng.normal(size=length)) * (f < .7), length)
    return x * 10 ** (swing_db * swing / swing.std() / 20)


def wind(rng, length, rate):
    """Gusts at both microphones, different at each and 6 dB weaker at the second."""
    gusts = (signal.sosfilt(low_cut(70, rate), resample(coloured(rng, length * RATE // rate, 6, 50, 3), rate))
             for _ in range(2))
    return np.array([x / x.std() * share for x, share in zip(gusts, (1, .5))])
