/* Prints the machine code of a small fragment shader: a surface lit from one side. */
#include "tzc/tzc.h"

static const TZC_MC_INST code[] = {
    {{0x00821805, 0x39001804, 0x01c80040, 0x00000002}}, /* the normal against the light */
    {{0x03821003, 0x00002804, 0x01c800c0, 0x00000002}}, /* times the surface's colour */
    {{0x03821001, 0x39002804, 0x00000000, 0x20390028}}, /* and what light there is besides */
    {{0x04021009, 0x00000004, 0x00000000, 0x20390018}}, /* its opacity as it is */
};

int main(void) {
    const ztHW_CAPS chip = {0};
    TZC_MC_CODEC codec;
    tzcMC_BeginCodec(&codec, &chip, 0, 1);

    char text[1024];
    TZC_DUMPER dumper;
    tzcDumper_Initialize(&dumper, NULL, NULL, text, sizeof text);
    for (uint32_t pc = 0; pc < sizeof code / sizeof *code; ++pc) {
        tzcMC_DumpInst(&codec, &code[pc], pc, &dumper);
    }

    tzcMC_EndCodec(&codec);
    return 0;
}
