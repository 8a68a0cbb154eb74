"""What the steady calls and the hard ones share: levels, 16-bit sounds, and one call for each core at a time."""
import os
from concurrent.futures import ProcessPoolExecutor

import numpy as np
from scipy.io import wavfile


def db(x):
    return 10 ** (x / 20)


def pcm(x):
    return np.clip(np.rint(x * 32768), -32768, 32767).astype("i2")


def in_parallel(function, jobs):
    """Gives the results in the order of the jobs, each as soon as it is there; fails when a process dies."""
    with ProcessPoolExecutor(len(os.sched_getaffinity(0))) as pool:
        yield from pool.map(function, *zip(*jobs))


def write_sounds(folder, rate, **sounds):
    folder.mkdir(parents=True, exist_ok=True)
    for name, x in sounds.items():
        wavfile.write(folder / f"{name}.wav", rate, x)
