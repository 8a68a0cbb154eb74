"""The calls of calls.txt, and the README's table of what Talkwell achieves in them."""
import re
import sys
from itertools import product
from statistics import median
from types import SimpleNamespace

import numpy as np

from measures import LOST, NEVER, measure
from programs import DEVICES, PROGRAMS
from room import Phone, coloured, loudspeaker, wind
from shared import db, in_parallel, pcm, write_sounds
from speech import PACKAGES, RATE, active_rms, resample, talk

# Who talks when, in seconds. The gaps leave room for delay and reverberation.
PLANS = dict(
    far_first=dict(far=[(.5, 9.5), (25, 28)], near=[(10.5, 15)], pause=[(16, 17.4)], double=[(17.5, 24.4)]),
    near_first=dict(near=[(.5, 5)], pause=[(6, 7.4)], far=[(7.5, 16.5), (25, 28)], double=[(17.5, 24.4)]),
    moved=dict(far=[(.5, 15)], moved=9, near=[(16, 20)], pause=[(21, 22.4)], double=[(22.5, 28)]),
    near_only=dict(far=[], near=[(3, 8), (11, 17), (20, 24)], pause=[(1, 2.9), (9, 10.9), (18, 19.9)], double=[]))

NOISES = dict(fan=lambda rng, length: coloured(rng, length, 4, 200),
              road=lambda rng, length: coloured(rng, length, 7, 120, swing_db=1),
              street=lambda rng, length: coloured(rng, length, 6, 400, swing_db=6),
              babble=lambda rng, length: talk(rng, rng.choice(list(PACKAGES)), length / RATE)[:length])

# A figure of measures.py, its heading in the line of each call, and its digits.
COLUMNS = dict(echo_down_db=("echo down", 1), settling_s=("settles", 1), settling_again_s=("again", 1),
               double_stoi=("STOI", 2), double_level_db=("ducking", 1), noise_down_db=("noise down", 1),
               stoi_gain=("STOI gain", 3), level_dbfs=("level", 0), delay_ms=("delay", 0))


def read_calls(path):
    """Each call's entry: its columns by name."""
    heading, *rows = (line.split() for line in path.read_text().splitlines() if line and not line.startswith("#"))
    rows = [[float(cell) if re.fullmatch(r"-?[\d.]+", cell) else cell for cell in row] for row in rows]
    return [SimpleNamespace(**dict(zip(heading, row, strict=True))) for row in rows]


def device_of(entry):
    return entry.call.partition("-")[0]


def talker(rng, voice, turns, length):
    track = np.zeros(length)
    for start, end in turns:
        x = talk(rng, voice, end - start)
        track[int(start * RATE):][:len(x)] = x
    return track


def make(entry):
    """The call at 16 and at 48 kHz. Its name is its seed: it decides the room, the sentences and the noise."""
    rng, plan = np.random.default_rng(list(entry.call.encode())), PLANS[entry.plan]
    length = int(max(plan["near"] + plan["double"] + plan["far"])[1] * RATE + RATE // 2)
    phone = Phone(rng, entry.phone, entry.rt60_s)
    near = phone.hear(talker(rng, entry.near, plan["near"] + plan["double"], length), phone.geometry["mouth"], RATE)
    near *= db(entry.near_dbfs) / active_rms(near[0], RATE)

    far, echo = np.zeros(length), np.zeros((2, length))
    if plan["far"]:
        far = talker(rng, entry.far, plan["far"] + plan["double"], length)
        played = loudspeaker(far, entry.drive, phone.geometry["bass_hz"], RATE)
        played = np.concatenate([np.zeros(int(entry.echo_ms * RATE / 1000)), played])[:length]
        echo = sum(phone.hear(played, speaker, RATE) for speaker in phone.geometry["speakers"])
        if "moved" in plan:
            share = np.clip((np.arange(length) / RATE - plan["moved"]) / .05, 0, 1)
            elsewhere = sum(phone.hear(played, speaker, RATE) for speaker in phone.geometry["moved"])
            echo = echo * (1 - share) + elsewhere * share
        echo *= db(entry.echo_dbfs) / active_rms(echo[0], RATE)
        far *= db(entry.far_dbfs)

    if entry.noise == "wind":
        noise = wind(rng, length, RATE)
    else:
        noise = phone.hear_around([NOISES[entry.noise](rng, length) for _ in range(6)], RATE)
    noise *= db(entry.noise_dbfs) / noise[0].std()

    def at(rate):
        parts = [resample(x.T, rate).T for x in (near, echo, noise)]
        parts.append(rng.normal(scale=1e-4, size=parts[0].shape))  # the microphones' own noise
        return SimpleNamespace(rate=rate, plan=plan, noisy=entry.noise_dbfs > entry.near_dbfs - 30,
                               echo_stands_out=bool(plan["far"]) and entry.noise_dbfs < entry.echo_dbfs - 15,
                               mics=pcm(sum(parts)), far=pcm(resample(far, rate)), near=parts[0][0], echo=parts[1][0])

    return [at(16000), at(48000)]


def play(entry, sounds):
    """Both rates' figures of both programs. Their sound goes into the folder `sounds`, if there is one."""
    results = {}
    for call in make(entry):
        for name, (_, up) in PROGRAMS.items():
            sent, seconds = up(call.mics, call.far, call.rate, {0: DEVICES[device_of(entry)]})
            results[call.rate, name] = dict(cpu_s=seconds, **measure(call, sent))
            if sounds:
                folder = sounds / f"{entry.call}-{call.rate // 1000}"
                write_sounds(folder, call.rate, microphones=call.mics.T, far=call.far, **{name: sent})
    return results


def text(value, digits):
    if value in (None, LOST, NEVER):
        return {None: "-", LOST: "lost", NEVER: "never"}[value]
    return f"{round(value, digits) + 0:.{digits}f}"  # + 0: no "-0"


def print_calls(entries, results):
    """A line for each call, rate and program."""
    widths = [len(heading) + 3 for heading, _ in COLUMNS.values()]
    name_width = max(len(entry.call) for entry in entries) + 2
    print(" " * (name_width + 13), *(heading.rjust(len(heading) + 3) for heading, _ in COLUMNS.values()), sep="")
    for entry, result in zip(entries, results):
        for (rate, program), figures in result.items():
            cells = (text(figures.get(key), digits) for key, (_, digits) in COLUMNS.items())
            print(f"{entry.call:{name_width}}{rate // 1000} {program:10}", *map(str.rjust, cells, widths), sep="")
    print()


def print_table(entries, results):
    """The README's: medians, speexdsp's in brackets."""
    print("| device | kHz | echo down, dB | in the worst call | STOI in double talk | noise down, dB "
          "| CPU against speexdsp | delay, ms |\n|---|--:|--:|--:|--:|--:|--:|--:|")
    for device, rate in product(DEVICES, (16000, 48000)):
        ours, peer = ([result[rate, program] for entry, result in zip(entries, results) if device_of(entry) == device]
                      for program in PROGRAMS)
        if ours:
            def both(key, digits, summary=median):
                values = ([figures[key] for figures in calls if key in figures] for calls in (ours, peer))
                return "{} ({})".format(*(text(summary(x) if x else None, digits) for x in values))

            cpu = median(a["cpu_s"] / b["cpu_s"] for a, b in zip(ours, peer))
            print(f"| {device} |" if rate == 16000 else "| |", " | ".join([
                str(rate // 1000), both("echo_down_db", 0), both("echo_down_db", 0, min),
                both("double_stoi", 2), both("noise_down_db", 0), f"{cpu:.1f}", both("delay_ms", 0)]), "|")


def play_all(entries, sounds):
    results = []
    for result in in_parallel(play, [(entry, sounds) for entry in entries]):
        results.append(result)
        print(f"\r{len(results)} of {len(entries)} calls", end="", file=sys.stderr, flush=True)
    print(file=sys.stderr)
    return results


def report(options):
    """Prints what the options ask for; true when Talkwell did nothing somewhere."""
    entries = [entry for entry in read_calls(options.list) if re.search(options.only, entry.call)]
    if not entries:
        sys.exit(f"No call's name matches '{options.only}'")
    results = play_all(entries, options.sounds)
    if options.calls:
        print_calls(entries, results)
    print_table(entries, results)
    bypassed = {f"{device_of(entry)} at {rate} Hz" for entry, result in zip(entries, results)
                for (rate, _), figures in result.items() if figures["unchanged"]}
    if bypassed:
        print(f"Talkwell left the sound as it was: {', '.join(sorted(bypassed))}. "
              "With TALKWELL_LOG_LEVEL=error it tells why.", file=sys.stderr)
    return len(bypassed) > 0
