"""Talkwell, and speexdsp to compare it with, driven as a phone drives them: 20 ms at a time.

Each has a downlink, from what came to what the loudspeaker plays, and an uplink, from both microphones
and what the loudspeaker played to what is sent. Both also tell the processor time that it took, in seconds.
Sounds are 16-bit; `devices` has the device code for each second at which one is switched to.
"""
import ctypes as C
import time
from functools import lru_cache
from pathlib import Path

import numpy as np

BUILD = Path(__file__).resolve().parents[2] / "build/release"
DEVICES = dict(handset=0x1, headset=0x4, loudspeaker=0x2, car=0x40)
Pointer, U32 = C.c_void_p, C.c_uint32


def run(process, rate, *sounds):
    """Calls process with where the next 20 ms of each sound are, until their end."""
    buffers = [[Pointer(x.ctypes.data + at * x.strides[0]) for x in sounds]
               for at in range(0, len(sounds[0]), rate // 50)]
    start = time.process_time()
    for each in buffers:
        process(*each)
    return time.process_time() - start


@lru_cache(None)
def library():
    loaded = C.CDLL(str(BUILD / "libtalkwell.so"))
    (C.c_uint8 * 2).in_dll(loaded, "g_algo_place_by_rate")[:] = [0, 0]  # there is no audio DSP here
    return loaded


# The records of include/talkwell/module.h.
def operation(*arguments):
    return C.CFUNCTYPE(C.c_int32, Pointer, *arguments)


class Format(C.Structure):
    _fields_ = [("sample_rate", U32), ("reserved_4", C.c_uint8 * 12), ("ref_sample_rate", U32),
                ("ref_channels", C.c_int16), ("reserved_22", C.c_uint8 * 494), ("out_sample_rate", U32)]


class Operations(C.Structure):
    _fields_ = [("create", operation()), ("release", operation()),
                ("set_config", operation(C.POINTER(Format), U32, U32)), ("slots_3_4", Pointer * 2),
                ("set_device", operation(U32, U32)), ("slot_6", Pointer), ("set_parameter", operation(C.c_char_p)),
                ("get_parameter", Pointer), ("process", operation(C.POINTER(Format), Pointer, Pointer))]


class Module(C.Structure):
    _fields_ = [("version", C.c_float * 2), ("reserved_8", C.c_uint64), ("code", U32), ("reserved_20", U32),
                ("ops", C.POINTER(Operations))]


class Direction:
    def __init__(self, name, rate, device):
        self.ops, self.handle = Module.in_dll(library(), name).ops.contents, Pointer()
        self.format = Format(sample_rate=rate, ref_sample_rate=rate, out_sample_rate=rate, ref_channels=1)
        assert self.ops.create(C.byref(self.handle)) == 0
        self.ops.set_parameter(self.handle, b"VOIP_PKGNAME=com.example.call")  # listed: others get no 48 kHz sets
        assert self.ops.set_config(self.handle, self.format, 0, device) == 0

    def process(self, *ins_and_out):
        *ins, out = ins_and_out
        assert self.ops.process(self.handle, self.format, (Pointer * 2)(*ins), (Pointer * 1)(out)) == 0


def talkwell(name, rate, devices, *sounds):
    """Both directions are opened, as the downlink takes the uplink's rate; one of them is played."""
    directions = {each: Direction(each, rate, devices[0]) for each in ("module_voip_tx", "module_voip_rx")}
    starts, seconds = sorted(devices), 0
    for start, end in zip(starts, starts[1:] + [None]):
        for each in directions.values() if start else ():
            each.ops.set_device(each.handle, 0, devices[start])
        seconds += run(directions[name].process, rate, *(x[start * rate:end and end * rate] for x in sounds))
    for each in directions.values():
        each.ops.release(each.handle)
    return seconds


def talkwell_down(far, rate, devices):
    played = np.zeros_like(far)
    return played, talkwell("module_voip_rx", rate, devices, far, played)


def talkwell_up(mics, reference, rate, devices):
    heard, sent = np.zeros((2, len(reference), 4), "i2")  # a host has four channels
    heard[:, :2] = mics.T
    seconds = talkwell("module_voip_tx", rate, devices, heard, reference, sent)
    return sent[:, 0], seconds


@lru_cache(None)
def speex():
    loaded = C.CDLL("libspeexdsp.so.1")
    loaded.speex_echo_state_init.restype = loaded.speex_preprocess_state_init.restype = Pointer
    return loaded


def speexdsp_down(far, rate, devices):
    """Its noise reduction alone."""
    reducer, played = Pointer(speex().speex_preprocess_state_init(rate // 50, rate)), far.copy()
    seconds = run(lambda sound: speex().speex_preprocess_run(reducer, sound), rate, played)
    speex().speex_preprocess_state_destroy(reducer)
    return played, seconds


def speexdsp_up(mics, reference, rate, devices):
    """With an echo tail of 200 ms, its residual echo suppression and its noise reduction, without its AGC."""
    echo = Pointer(speex().speex_echo_state_init(rate // 50, rate // 5))
    reducer = Pointer(speex().speex_preprocess_state_init(rate // 50, rate))
    speex().speex_echo_ctl(echo, 24, C.byref(C.c_int(rate)))  # SPEEX_ECHO_SET_SAMPLING_RATE
    speex().speex_preprocess_ctl(reducer, 24, echo)  # SPEEX_PREPROCESS_SET_ECHO_STATE

    def process(mic, played, out):
        speex().speex_echo_cancellation(echo, mic, played, out)
        speex().speex_preprocess_run(reducer, out)

    sent = np.zeros_like(reference)
    seconds = run(process, rate, mics[0].copy(), reference, sent)
    speex().speex_preprocess_state_destroy(reducer)
    speex().speex_echo_state_destroy(echo)
    return sent, seconds


PROGRAMS = dict(Talkwell=(talkwell_down, talkwell_up), speexdsp=(speexdsp_down, speexdsp_up))
