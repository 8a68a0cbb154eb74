// Owns memory that comes from malloc, often from a library outside.
#pragma once

#include <cstdlib>
#include <memory>

struct FreeMemory {
    void operator()(void* memory) const { std::free(memory); }
};

template <typename T>
using malloc_ptr = std::unique_ptr<T, FreeMemory>;
