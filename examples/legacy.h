/* How a front end of OpenGL ES builds a legacy shader. Each function ends the program with a
 * message if the library refuses what it is given. */
#ifndef LEGACY_H
#define LEGACY_H

#include <stdio.h>
#include <stdlib.h>

#include "tzc/tzc.h"

static inline void check(ztSTATUS status, const char* what) {
    if (status >= 0) return;
    fprintf(stderr, "%s: status %d\n", what, status);
    exit(1);
}

static inline ztSHADER* newShader(uint32_t type) {
    const uint32_t version[2] = {ztCOMPILER_TYPE(ztLANGUAGE_ES, type), ztCOMPILER_VERSION(3, 2)};
    ztSHADER* shader;
    check(ztSHADER_Construct(type, &shader), "a shader");
    check(ztSHADER_SetCompilerVersion(shader, version), "its language");
    check(ztSHADER_SetClientApiVersion(shader, ztCLIENT_ES32), "its API");
    return shader;
}

static inline ztATTRIBUTE* addInput(ztSHADER* shader, const char* name, uint32_t type) {
    ztATTRIBUTE* input;
    check(ztSHADER_AddAttribute(shader, name, type, 1, 0, ztINTERPOLATE_SMOOTH, ztPRECISION_HIGH,
                                &input),
          name);
    return input;
}

static inline ztUNIFORM* addUniform(ztSHADER* shader, const char* name, uint32_t type) {
    ztUNIFORM* uniform;
    check(ztSHADER_AddUniform(shader, name, type, 1, ztPRECISION_HIGH, &uniform), name);
    return uniform;
}

/* An output is a temp that has a name. */
static inline uint32_t addOutput(ztSHADER* shader, const char* name, uint32_t type) {
    const uint32_t temp = ztSHADER_NewTempRegs(shader, 1, type);
    check(ztSHADER_AddOutput(shader, name, type, 1, temp, ztPRECISION_HIGH), name);
    return temp;
}

static inline void addOpcode(ztSHADER* shader, uint32_t opcode, uint32_t temp, uint32_t enable) {
    check(ztSHADER_AddOpcode(shader, opcode, temp, enable, ztSL_FLOAT, ztPRECISION_HIGH, 0),
          "an instruction");
}

#endif
