// The dumps that drivers call. They have no optimiser to hand in.
#include "legacy/shader/dump/dump.h"
#include "tzc/legacy/dump.h"

using namespace tzc;

void ztDump_Shader(void* file, const char* title, const ztOPTIMIZER*, const ztSHADER* shader,
                   uint32_t withHeader) {
    if (withHeader)
        sl::dumpShader(file, title, shader);
    else
        sl::dumpBody(file, shader);
}

void ztOpt_Dump(void* file, const char* title, const ztOPTIMIZER*, const ztSHADER* shader) {
    sl::dumpTitled(file, title, shader);
}
