// What the shared library shows to the outside. Everything without this mark
// stays hidden.
#pragma once

#define TALKWELL_API __attribute__((visibility("default")))
