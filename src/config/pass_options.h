// What the option record of every pass begins with, and the switch of the shader dumps.
#pragma once

#include <cstdint>

struct TZC_PASS_OPTIONS {
    uint32_t on;
    uint32_t instance;  // of passes that run twice with options of their own
    uint32_t trace;     // bits that the pass gives their meaning
};

enum TZC_DUMP_KIND : uint32_t {
    TZC_DUMP_SHADER = 0x1,  // before and after every pass
    TZC_DUMP_OPTIONS_USED = 0x2,
    TZC_DUMP_CODEGEN = 0x4,
    TZC_DUMP_FINAL_IR = 0x8,
};

// Every shader that is compiled points at the request's.
struct TZC_DUMP_OPTIONS : TZC_PASS_OPTIONS {
    int32_t bs;  // the window of shader ids; see ztOPT_IsShaderIdInRange
    int32_t as;
    uint32_t mask;  // TZC_DUMP_KIND
};

extern "C" {

// Whether a shader is dumped: 0 or 1. A shader that is not being compiled has no options, null.
uint32_t tzcOPTN_CheckDumpFlag(const TZC_DUMP_OPTIONS* options, uint32_t shaderId,
                               uint32_t kindBits);

}  // extern "C"
