// The variables of a shader as the hardware passes need them: their places among the inputs and
// outputs, their registers, and who reads or writes them.
#pragma once

#include "nur/views.h"

namespace tzc {

// ---- places and registers

// Null when the list has no live variable of that name.
NUR_Symbol* findLive(const NUR_Shader* shader, const NUR_IdList& variables, uint32_t nameId);
// An I/O index for one more variable: behind the list's live ones or, if none is left there, the
// first free one. -1 while these have none: TZC_IOLAYOUT or a linker will number them all together.
int32_t nextIoIndex(const NUR_Shader* shader, const NUR_IdList& variables);
// Finds or makes an input that the chip fills, and makes it live.
TZC_ERR useBuiltinInput(NUR_Shader* shader, uint32_t nameId, uint32_t typeId,
                        NUR_Symbol** outInput);
// The symbol of a variable's first register; a variable of one register that has none gets one.
TZC_ERR registerOfVariable(NUR_Shader* shader, NUR_Symbol* variable, NUR_Symbol** outReg);

// Gives the variable and all its registers high precision. An index may choose any of them, so they
// must be alike.
void raiseVariable(NUR_Shader* shader, NUR_Symbol* variable);

// ---- who reads and writes them

// The variable that the operand names, or one of whose registers; null for null.
NUR_Symbol* variableIn(const NUR_Operand* operand);
// Whether the operand stands for any register from its own to the end of its variable.
bool reachesFurther(const NUR_Inst* inst, const NUR_Operand* operand);
bool isInputOrOutput(const NUR_Symbol* symbol);
// The channels of the variable that any instruction reads.
uint32_t channelsReadAnywhere(const NUR_Shader* shader, const NUR_Symbol* variable);
uint32_t channelsWrittenAnywhere(const NUR_Shader* shader, const NUR_Symbol* variable);
bool isWritten(const NUR_Shader* shader, const NUR_Symbol* variable);

// ---- uniforms that the driver fills, because it finds them in the profile

struct DriverUniform {
    const char* name;
    uint32_t typeId;
    uint32_t kind;  // by which the driver knows it
    uint32_t precision;
};
// Finds or makes it.
TZC_ERR getDriverUniform(NUR_Shader* shader, const DriverUniform& wanted, NUR_Symbol** outSymbol);

}  // namespace tzc
