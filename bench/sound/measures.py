"""How much echo and noise are left, and how well the talker is understood. Sounds are at 16 kHz, full scale being 1."""
import math

import numpy as np
from numpy.lib.stride_tricks import sliding_window_view
from scipy import fft, signal

from speech import resample

RATE = 16000
FRAME = RATE // 50
BELOW_7K = signal.firwin(255, 7000, fs=RATE)
LOST, NEVER = -math.inf, math.inf


def ratio_db(a, b):
    return float(10 * np.log10((np.sum(a) + 1e-9) / (np.sum(b) + 1e-9)))


def power(x):
    """The energy of each 20 ms frame."""
    return (x[:len(x) // FRAME * FRAME].reshape(-1, FRAME) ** 2).sum(axis=1)


def align(x, ref):
    """x moved to where it fits ref best, and by how many samples it was late."""
    n = fft.next_fast_len(len(x) + len(ref), real=True)
    match = fft.irfft(fft.rfft(x, n) * fft.rfft(ref, n).conj(), n)
    lags = np.arange(-RATE // 20, RATE // 2)
    late = lags[np.argmax(np.abs(match[lags]))]
    x = np.concatenate([np.zeros(max(-late, 0)), x[max(late, 0):], np.zeros(len(ref))])
    return x[:len(ref)], late


def in_phase(x, ref):
    """x without the constant phase shifts it has against ref. A high-pass, or half a sample of delay,
    leaves such shifts: nobody hears them, but they would hide a part of the talker."""
    cross = signal.csd(ref, x, nperseg=1024)[1].conj()
    return signal.fftconvolve(x, fft.fftshift(fft.irfft(cross / (np.abs(cross) + 1e-30)))[1:], "same")


def gain_of(clean, x, chance):
    """How much of clean is in x; 0 if it is 40 dB down, or if their correlation is no more than chance."""
    gain = (x @ clean) / (clean @ clean)
    return gain if gain > .01 and x @ clean > chance * np.linalg.norm(x) * np.linalg.norm(clean) else 0


def stoi(clean, x):
    """Short-time objective intelligibility (Taal et al., 2011)."""
    window = np.hanning(258)[1:-1]
    frames = [sliding_window_view(signal.resample_poly(s, 5, 8), 256)[::128] * window for s in (clean, x)]
    loudness = np.linalg.norm(frames[0], axis=1)
    heard = loudness > loudness.max() / 100  # within 40 dB of the loudest

    def bands(kept):
        """Third-octave band amplitudes (15, time) of the kept frames, put together again without the silence."""
        joined = np.zeros(128 * (len(kept) + 1))
        for i, frame in enumerate(kept):
            joined[128 * i:][:256] += frame
        spectrum = np.abs(np.fft.rfft(sliding_window_view(joined, 256)[::128] * window, 512)) ** 2
        edges = np.rint(150 * 2 ** ((2 * np.arange(16) - 1) / 6) * 512 / 10000).astype(int)
        return np.sqrt([spectrum[:, low:high].sum(axis=1) for low, high in zip(edges, edges[1:])])

    a, b = (sliding_window_view(bands(f[heard]), 30, axis=1) for f in frames)  # 384 ms stretches
    scale = np.linalg.norm(a, axis=2, keepdims=True) / (np.linalg.norm(b, axis=2, keepdims=True) + 1e-12)
    b = np.minimum(b * scale, a * (1 + 10 ** (15 / 20)))
    a, b = (s - s.mean(axis=2, keepdims=True) for s in (a, b))
    return float(((a * b).sum(axis=2) / (np.linalg.norm(a, axis=2) * np.linalg.norm(b, axis=2) + 1e-12)).mean())


def measure(call, sent):
    """The figures of one steady call, as README.md beside this file explains them.

    The output is first moved to where it fits the near talker best and scaled so that this talker,
    when alone, is as loud as at the microphone: a constant delay or gain costs and earns nothing.
    Only what is below 7 kHz counts.
    """
    mic, near, echo, sent = (signal.fftconvolve(resample(x, RATE, call.rate), BELOW_7K, "same")
                             for x in (call.mics[0] / 32768, call.near, call.echo, sent / 32768))

    def cut(x, part):
        return np.concatenate([x[int(a * RATE):int(b * RATE)] for a, b in call.plan[part]])

    undisturbed = np.zeros(len(near))
    for a, b in call.plan["near"]:
        undisturbed[int(a * RATE):int(b * RATE)] = near[int(a * RATE):int(b * RATE)]
    raw, late = align(sent, undisturbed)
    exact = in_phase(raw, undisturbed)
    alone = cut(near, "near")
    gain = gain_of(alone, cut(exact, "near"), chance=.3)  # high, as delay and phases were fitted to this part
    if not gain:
        return dict.fromkeys(measure(call, call.near * 32768), LOST) | dict(unchanged=False)
    out, exact = raw / gain, exact / gain
    speech = power(alone) > power(alone).max() / 1000
    result = dict(unchanged=ratio_db(mic ** 2, (raw - mic) ** 2) > 50, delay_ms=late / RATE * 1000,
                  level_dbfs=10 * math.log10(power(cut(raw, "near"))[speech].mean() / FRAME + 1e-12),
                  stoi_gain=stoi(alone, cut(out, "near")) - stoi(alone, cut(mic, "near")))
    if call.noisy:
        result["noise_down_db"] = ratio_db(cut(mic, "pause") ** 2, cut(out, "pause") ** 2)
    if call.plan["double"]:
        both = cut(near, "double")
        kept = gain_of(both, cut(exact, "double"), chance=.05)
        result |= dict(double_stoi=stoi(both, cut(out, "double")) if kept else LOST,
                       double_level_db=20 * math.log10(kept) if kept else LOST)
    if not call.echo_stands_out:
        return result

    before, after, heard = power(mic), power(out), power(echo) > power(echo).max() / 1000
    frames = [i for a, b in call.plan["far"] for i in range(int(a * 50), int(b * 50)) if heard[i]]
    settled = [i for i in frames if i >= frames[0] + 150]

    def settling(start, end):
        """Seconds from frame `start` to the first half second with 20 dB less echo."""
        span = np.array([i for i in frames if start <= i < end])
        sums = [np.convolve(p[span], np.ones(25), "valid") for p in (before, after)]
        good = np.flatnonzero(sums[0] >= 100 * sums[1])
        return (span[good[0]] - start) / 50 if len(good) else NEVER

    moved = int(call.plan.get("moved", 0) * 50)
    result |= dict(echo_down_db=ratio_db(before[settled], after[settled]),
                   settling_s=settling(frames[0], moved or len(before)))
    return result | (dict(settling_again_s=settling(moved, len(before))) if moved else {})
