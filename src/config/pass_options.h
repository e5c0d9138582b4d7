// What the option record of every pass begins with.
#pragma once

#include <cstdint>

struct TZC_PASS_OPTIONS {
    uint32_t on;
    uint32_t instance;  // of passes that run twice with options of their own
    uint32_t trace;     // bits that the pass gives their meaning
};
