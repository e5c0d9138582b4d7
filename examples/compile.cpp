// Turns a small fragment shader into machine code and prints both:
//
//     float lit = max(dot(normal, light), 0.25);
//     color = tint * lit;
//
// Its instructions are those of the chip already, and their registers are chosen by hand.
#include <cstdio>
#include <cstdlib>

#include "codegen/mcode/gen.h"
#include "nur/views.h"
#include "tzc/tzc.h"

// Zero means success. Failure ends the process here, so callers can use what a call fills in, such
// as an id or an instruction, without testing it again.
static void check(TZC_ERR err, const char* what) {
    if (!err) return;
    std::fprintf(stderr, "%s: error %u\n", what, err);
    std::exit(1);
}

// A value and the register that holds it: a constant register for a uniform.
struct Value {
    const NUR_Symbol* symbol;
    uint32_t reg;
};

// The type is looked up by id in the shader's own table. A uniform keeps its register in the
// symbol itself; a variable gets one virtual register there, and its hardware register travels
// only in the returned Value.
static Value addValue(NUR_Shader* shader, uint32_t kind, const char* name, uint32_t typeId,
                      uint32_t reg) {
    uint32_t id;
    const auto* type = static_cast<NUR_Type*>(NUR_GetSymFromId(&shader->typeTable, typeId));
    const uint32_t role = kind == NUR_SYM_VARIABLE ? NUR_STORAGE_GLOBAL + 0u : 0;
    check(NUR_Shader_AddSymbolWithName(shader, kind, name, type, role, &id), name);
    auto* symbol = static_cast<NUR_Symbol*>(NUR_GetSymFromId(&shader->symbalTable, id));
    if (kind == NUR_SYM_UNIFORM) {
        symbol->uniform->hwReg = static_cast<int32_t>(reg);
        symbol->uniform->swizzle = NUR_SWIZZLE_XYZW;
    } else {
        symbol->firstVirReg = NUR_Shader_AllocVirRegs(shader, 1);
    }
    return {symbol, reg};
}

// A uniform needs no more than its symbol, which already has the register. A variable's register
// must be written on each operand that names it, so operands for variables go through here.
static void setValue(NUR_Function* function, NUR_Operand* operand, const Value& value) {
    NUR_Operand_SetSymbol(operand, function, value.symbol->id);
    if (value.symbol->kind == NUR_SYM_UNIFORM) return;
    operand->hwRegister = value.reg;
    // Register 0 is a real choice, the one for color, so a flag rather than the number says that a
    // register is set.
    operand->flags |= NUR_OPNDFLAG_HAS_HW_REG;
}

static NUR_Inst* add(NUR_Function* function, uint32_t opcode, const Value& result) {
    NUR_Inst* inst;
    check(NUR_Function_AddInstruction(function, opcode, result.symbol->typeId, &inst), "adding");
    setValue(function, inst->dest, result);
    NUR_Operand_SetEnable(inst->dest, NUR_TypeId_Conv2Enable(result.symbol->typeId));
    return inst;
}

// The swizzle follows the type of the value read, not that of the result: the MUL writes four
// components, yet reads lit as a single float.
static void read(NUR_Inst* inst, uint32_t source, const Value& value) {
    setValue(inst->function, inst->src[source], value);
    NUR_Operand_SetSwizzle(inst->src[source], NUR_TypeId_Conv2Swizzle(value.symbol->typeId));
}

// The max becomes a compare and a jump. With a dot product of 0.6, 0.6 > 0.25 jumps over the MOV
// and lit stays 0.6; with 0.1 the MOV runs and lit becomes 0.25.
static void build(NUR_Shader* shader) {
    const Value normal = addValue(shader, NUR_SYM_VARIABLE, "normal", NUR_TYPE_FLOAT_X3, 1);
    const Value lit = addValue(shader, NUR_SYM_VARIABLE, "lit", NUR_TYPE_FLOAT, 2);
    const Value color = addValue(shader, NUR_SYM_VARIABLE, "color", NUR_TYPE_FLOAT_X4, 0);
    // Constant registers are numbered apart from the others, so tint and color can both have 0.
    const Value tint = addValue(shader, NUR_SYM_UNIFORM, "tint", NUR_TYPE_FLOAT_X4, 0);
    const Value light = addValue(shader, NUR_SYM_UNIFORM, "light", NUR_TYPE_FLOAT_X3, 1);

    NUR_Function* main;
    check(NUR_Shader_AddFunction(shader, false, "main", NUR_TYPE_VOID, &main), "main");
    // The label must exist before the jump that names it, though its place in the code comes
    // later.
    uint32_t labelId;
    check(NUR_Function_AddLabel(main, "bright", &labelId), "a label");
    auto* bright = static_cast<NUR_Label*>(NUR_GetSymFromId(&main->labelTable, labelId));

    NUR_Inst* inst = add(main, NUR_OP_DP3, lit);
    read(inst, 0, normal);
    read(inst, 1, light);

    check(NUR_Function_AddInstruction(main, NUR_OP_JMPC, NUR_TYPE_UNKNOWN, &inst), "a jump");
    inst->condition = NUR_COND_GT;
    NUR_Operand_SetLabel(inst->dest, bright);
    read(inst, 0, lit);
    NUR_Operand_SetImmediateFloat(inst->src[1], 0.25f);

    // This writes the same register as the DP3, so the MUL finds lit there on either path.
    NUR_Operand_SetImmediateFloat(add(main, NUR_OP_MOV, lit)->src[0], 0.25f);

    check(NUR_Function_AddInstruction(main, NUR_OP_LABEL, NUR_TYPE_UNKNOWN, &inst), "a label");
    NUR_Operand_SetLabel(inst->dest, bright);
    // Only now is there an instruction for the label to point to.
    bright->definition = inst;

    inst = add(main, NUR_OP_MUL, color);
    read(inst, 0, tint);
    read(inst, 1, lit);
}

int main() {
    NUR_Shader shader;
    check(NUR_Shader_Construct(nullptr, NUR_SHADER_FRAGMENT, &shader), "the shader");
    shader.clientKind = NUR_CLIENT_VK;
    shader.level = 8;
    shader.state->isNewRegAlloc = 1;
    shader.dumper->verbose = 1;  // shows the registers
    build(&shader);
    (void)NUR_Shader_Dump(nullptr, "Shader", &shader, true);

    const TZC_HW_CONFIG chip = {};
    // The result is left on the instructions themselves, where the loop below picks it up.
    check(generateMachineCode(&shader, &chip, 0, nullptr, shader.dumper, &shader.pool.mm),
          "generating machine code");
    TZC_MC_CODEC codec;
    tzcMC_BeginCodec(&codec, &chip.caps, 0, 1);
    for (const NUR_Inst* inst : tzc::instsOf(shader.mainFunction)) {
        // One instruction may have several machine instructions or none; machineCodeIndex is the
        // position of its first, so adding i gives the position of each.
        for (uint32_t i = 0; i < inst->machineCodeCount; ++i) {
            tzcMC_DumpInst(&codec, &inst->machineCode[i], inst->machineCodeIndex + i,
                           shader.dumper);
        }
    }
    tzcMC_EndCodec(&codec);
    (void)NUR_Shader_Destroy(&shader);
}
