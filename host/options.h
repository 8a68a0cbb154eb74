// The host program's command line.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "host/room.h"

struct Device {
    std::string name;
    uint32_t code;
    Placement placement;  // in the simulated room
};

struct Options {
    std::string far_end, near_end;       // a call in the simulated room,
    std::string microphones, reference;  // or one that a phone recorded
    std::vector<Device> devices;
    std::string library = "libtalkwell.so", out = ".", root;
};

// Throws std::runtime_error with one clear line.
Options parse_options(int argc, char** argv);
