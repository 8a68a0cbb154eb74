"""Checks the measures on sounds with known answers, then plays one steady call and one hard one."""
import numpy as np

import hard_calls
import steady_calls
from measures import LOST, NEVER, RATE, measure, stoi


def near(value, wanted, tolerance):
    assert abs(value - wanted) <= tolerance, f"{value} instead of {wanted}"


def check_stoi():
    rng = np.random.default_rng(0)
    clean = rng.normal(size=4 * RATE) * (1.1 + np.sin(2 * np.pi * 4 * np.arange(4 * RATE) / RATE))
    near(stoi(clean, .01 * clean), 1, 1e-9)
    near(stoi(clean, clean + rng.normal(size=4 * RATE)), .8467, .0005)  # what an independent implementation says


def check_measure(call):
    plain = measure(call, call.mics[0])
    assert plain["unchanged"] and plain["settling_s"] == NEVER
    for key in ("delay_ms", "echo_down_db", "noise_down_db", "stoi_gain"):
        near(plain[key], 0, .1)

    # A tenth of the echo and of the noise, then the same late and at half the level.
    talker = call.near * 32768
    better = talker + .1 * (call.mics[0] - talker)
    known = measure(call, better)
    late = measure(call, .5 * np.concatenate([np.zeros(500), better]))
    near(late["delay_ms"], 31.25, .01)
    near(late["level_dbfs"], known["level_dbfs"] - 6.02, .02)
    for figures in (known, late):
        near(figures["echo_down_db"], 20, .2)
        near(figures["noise_down_db"], 20, .2)

    # The talker is turned down while both talk, then is not there at all.
    (start, end), = call.plan["double"]
    seconds = np.arange(len(better)) / call.rate
    near(measure(call, np.where((start <= seconds) & (seconds < end), .25, 1) * better)["double_level_db"], -12, .3)
    assert measure(call, call.mics[0] - talker)["double_stoi"] == LOST


def report(options):
    check_stoi()
    entries = [entry for entry in steady_calls.read_calls(options.list) if entry.call == "car-town"]
    check_measure(steady_calls.make(entries[0])[0])

    results = steady_calls.play_all(entries, options.sounds)
    steady_calls.print_calls(entries, results)
    steady_calls.print_table(entries, results)
    for (rate, program), figures in results[0].items():
        works = figures["echo_down_db"] > 20 and figures["noise_down_db"] > 6 and figures["double_stoi"] > .8
        assert works, f"{program} at {rate} Hz does nothing of use"

    options.only, options.rooms = "^handset: interrupts at -26", (0, 1)
    return hard_calls.report(options)
