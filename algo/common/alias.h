// For a body that is exported under several names.
#pragma once

// Gives a function or a constant of this source file one more exported name.
#ifdef __clang__
#define TALKWELL_ALIAS(name, target) extern "C" decltype(target) name __attribute__((alias(#target)))
#else
#define TALKWELL_ALIAS(name, target) extern "C" decltype(target) name __attribute__((copy(target), alias(#target)))
#endif
