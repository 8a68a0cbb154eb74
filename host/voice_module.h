// One direction of the voice-processing library, opened at run time and driven
// through its module descriptor.
#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "talkwell/module.h"

constexpr int kBufferMs = 20;

// The library, opened for as long as the object lives. Without an audio DSP in
// this machine both directions are processed in the library.
class VoiceLibrary {
public:
    explicit VoiceLibrary(const std::string& path);
    const voip_module_t& module(const char* name) const;

private:
    struct Close {
        void operator()(void* library) const;
    };
    std::unique_ptr<void, Close> library_;
};

// Created, configured and routed on construction, released at the end. Every
// failure throws std::runtime_error with one clear line.
class Direction {
public:
    Direction(const VoiceLibrary& library, const char* name, int rate, uint32_t device, size_t references = 1);
    ~Direction();
    Direction(const Direction&) = delete;
    Direction& operator=(const Direction&) = delete;

    void process(int16_t* first_in, int16_t* second_in, int16_t* out);

private:
    const char* name_;
    const voip_module_ops_t& ops_;
    voip_stream_format_t format_ = {};
    void* handle_ = nullptr;
};
