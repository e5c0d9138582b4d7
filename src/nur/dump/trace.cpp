/*
 * Prints a shader under a title, either at once or only when one of two separate option checks
 * lets it through, and drops the dump's result.
 */
#include "nur/dump/trace.h"

#include "config/pass_options.h"
#include "tzc/nur/dump.h"
#include "tzc/nur/query.h"

void tzc::dumpTitled(NUR_Shader* shader, const char* title) {
    (void)NUR_Shader_Dump(nullptr, title, shader, 1);
}

void tzc::dumpIfAsked(NUR_Shader* shader, const char* title) {
    if (tzcOPTN_CheckDumpFlag(shader->dumpOptions, shader->id, TZC_DUMP_SHADER)) {
        dumpTitled(shader, title);
    }
}

void tzc::dumpIfVerbose(NUR_Shader* shader, const char* title) {
    if (NUR_Shader_IsDumpEnabled(shader)) dumpTitled(shader, title);
}
