"""People who talk: sentences from the voice prompts that Debian packages of a telephone exchange bring."""
import ctypes as C
import re
import subprocess
from functools import lru_cache
from pathlib import Path

import numpy as np
from scipy import signal
from scipy.io import wavfile

RATE = 48000
PACKAGES = {lang: f"asterisk-core-sounds-{lang}-g722" for lang in ("en", "es", "fr", "it", "ru")}
PACKAGES["narrow"] = "asterisk-prompt-it-menardi-wav"  # 8 kHz; only "it" is a man


def resample(x, rate, was=RATE):
    return x if rate == was else signal.resample_poly(x, rate // np.gcd(rate, was), was // np.gcd(rate, was))


def active(x, rate):
    """Which 20 ms frames are within 30 dB of the loudest, and every frame's power."""
    size = rate // 50
    power = (x[:len(x) // size * size].reshape(-1, size) ** 2).mean(axis=1)
    return power > power.max() / 1000, power


def active_rms(x, rate):
    frames, power = active(x, rate)
    return np.sqrt(power[frames].mean())


@lru_cache(None)
def recordings(voice):
    """The voice's longer files: two seconds and more of G.722, one of PCM."""
    listed = subprocess.run(["dpkg", "-L", PACKAGES[voice]], check=True, capture_output=True, text=True).stdout.split()
    return sorted(f for f in listed if re.search(r"\.(g722|wav)$", f) and not re.search("silence|monkeys", f)
                  and Path(f).stat().st_size > 16000)


def decode_g722(data):
    """64 kbit/s, 16 kHz."""
    codec, x = C.CDLL("libspandsp.so.2"), np.zeros(2 * len(data), "i2")
    codec.g722_decode_init.restype = C.c_void_p
    decoder = C.c_void_p(codec.g722_decode_init(None, 64000, 0))
    codec.g722_decode(decoder, C.c_void_p(x.ctypes.data), data, len(data))
    codec.g722_decode_free(decoder)
    return x


def read(path):
    """At 16 kHz, full scale being 1."""
    if path.endswith(".wav"):
        rate, x = wavfile.read(path)
        return resample(x / 32768, 16000, rate)
    return decode_g722(Path(path).read_bytes()) / 32768


def talk(rng, voice, seconds):
    """The voice talking without long pauses at 48 kHz, at an active level of 1."""
    pieces, left = [], int(seconds * 16000)
    files = iter(rng.permutation(recordings(voice)))
    while left > 0:
        x = read(next(files))
        spoken = np.flatnonzero(active(x, 16000)[0])
        x = x[spoken[0] * 320:spoken[-1] * 320 + 320][:left]
        x = x / active_rms(x, 16000) if len(x) >= 320 else np.zeros(len(x))  # less than a frame has no level
        pieces += [x, np.zeros(min(2400, left - len(x)))]
        left -= len(pieces[-2]) + len(pieces[-1])
    x = np.concatenate(pieces)
    x[-480:] *= np.linspace(1, 0, 480)
    return resample(x, RATE, 16000)
