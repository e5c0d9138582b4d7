// What several hardware passes share: questions about operands, and the steps that they have in
// common.
#include "hwpass/helpers.h"

#include <algorithm>
#include <bitset>

#include "nur/code/data_types.h"
#include "nur/dump/trace.h"
#include "nur/symbol/builtin_names.h"
#include "nur/symbol/reg_symbol.h"
#include "support/map.h"
#include "tzc/hw_states.h"
#include "tzc/nur/api.h"

using namespace tzc;

// Walks back from the operand, and meets each definition once: one that feeds itself in a loop is
// uniform when all else is.
TZC_ERR _tzcHWP_IsWorkGroupUniformOperand(NUR_Inst* inst, NUR_Operand* operand, TZC_DU_INFO* du,
                                          TZC_MM* mm, bool* outIsUniform) {
    // A writer goes on the stack only when `seen` lacks it, so the walk ends even where values
    // feed each other in a circle.
    Set<NUR_Inst*> seen(mm);
    Vector<NUR_Inst*> work(mm);
    bool isUniform = true;
    // Either clears isUniform or queues the instructions that wrote the source. A source that no
    // definition reaches, such as a constant register, leaves the answer as it is.
    const auto examine = [&](const NUR_Inst* reader, const NUR_Operand* source) {
        if (source->kind == NUR_OPND_IMMEDIATE || source->kind == NUR_OPND_CONST) return TZC_OK;
        if (!symbolIn(source) || hasRunTimeIndex(source)) isUniform = false;
        for (uint32_t index : defsReaching(du, reader, source)) {
            NUR_Inst* writer = defAt(du, index)->inst;
            // Here the value comes from outside the code, as an input does. Of these only the work
            // group's own ID counts as uniform.
            if (!isRealInst(writer)) {
                const NUR_Symbol* input = variableIn(source);
                isUniform &= input && input->nameId == NUR_NAME_GL_WORK_GROUP_ID;
            } else if (readsMemory(writer->opcode)) {
                // What memory holds is not tracked, so a loaded value counts as different even if
                // its address is uniform.
                isUniform = false;
            } else if (!seen.contains(writer)) {
                TZC_TRY(seen.set(writer));
                TZC_TRY(work.push(writer));
            }
        }
        return TZC_OK;
    };
    TZC_TRY(examine(inst, operand));
    while (isUniform && !work.empty()) {
        NUR_Inst* writer = work.pop();
        for (const NUR_Operand* source : AllSources(writer)) TZC_TRY(examine(writer, source));
    }
    *outIsUniform = isUniform;
    return TZC_OK;
}

// Whether the instruction word can hold the number. With 16 bits an unsigned number may go up to
// 65535 and a signed one from -32767 to 32767, while a float never fits.
static bool fitsImmediate(const NUR_BuiltinTypeInfo& type, uint32_t value, bool hasOnly16Bits) {
    constexpr uint32_t kBits = kMcImmediateBits, kNarrowBits = 16;
    // A float keeps only its upper kBits bits in the instruction, so those below must be 0 or the
    // number would change.
    constexpr uint32_t kDroppedFloatBits = (1u << (32 - kBits)) - 1;
    if (type.flags & NUR_BUILTIN_PACKED) return value < 1u << kBits;
    if (type.componentTypeId == NUR_TYPE_FLOAT)
        return !hasOnly16Bits && !(value & kDroppedFloatBits);
    const uint32_t limit = 1u << (hasOnly16Bits ? kNarrowBits : kBits);
    if (type.flags & NUR_BUILTIN_UNSIGNED) return value < limit;
    if (!(type.flags & NUR_BUILTIN_INTEGER_OR_BOOL)) return true;
    // Takes the magnitude without a signed overflow: 0xffffffff is -1, and 0 - value gives 1,
    // which fits. For 0xffff8000 both are at least 0x8000, so -32768 is refused at 16 bits.
    return std::min(value, 0 - value) < limit / 2;
}

// *outValue is set only when the result is true. In a dual-16 shader the 16-bit limits hold even
// if the caller does not ask for them, so there a plain float immediate always needs a uniform.
bool _tzcHWP_ImmNeedsUniform(const NUR_Shader* shader, const NUR_Operand* operand,
                             const TZC_HW_CONFIG* hw, bool hasOnly16Bits, NUR_Const* outValue) {
    if (isOfKind(operand, NUR_OPND_CONST)) {
        *outValue = *constantAt(shader, operand->constId);
        return true;
    }
    if (!isOfKind(operand, NUR_OPND_IMMEDIATE)) return false;
    const NUR_BuiltinTypeInfo& type = typeInfo(operand);
    if (tzcHW_HasFeature(hw, TZC_HW_IMMEDIATES) &&
        fitsImmediate(type, operand->immediate, hasOnly16Bits || shader->dual16Mode)) {
        return false;
    }
    // The word is what counts, also where it holds several components or half of one.
    const uint32_t size = builtinType(type.componentTypeId).byteSize;
    // A float 1.0 stays a float with the word 0x3f800000. A packed value, or one whose component
    // is wider than a word, becomes an unsigned integer with the same bits.
    const bool isOneWord = size && size <= sizeof(uint32_t) && !(type.flags & NUR_BUILTIN_PACKED);
    *outValue = {.typeId = isOneWord ? type.componentTypeId : uint32_t{NUR_TYPE_UINT}};
    outValue->value.u32[0] = operand->immediate;
    return true;
}

namespace tzc {

void dumpIfVerbose(NUR_Shader* shader, const char* title) {
    if (NUR_Shader_IsDumpEnabled(shader)) dumpTitled(shader, title);
}

// ---- inputs and outputs

NUR_Symbol* findLive(const NUR_Shader* shader, const NUR_IdList& variables, uint32_t nameId) {
    for (uint32_t id : idsOf(variables)) {
        NUR_Symbol* variable = symbolAt(shader, id);
        if (isLive(variable) && variable->nameId == nameId) return variable;
    }
    return nullptr;
}

// Behind the others. Where stages are apart the position has the last index, and what comes late
// takes the first that is free.
int32_t nextIoIndex(const NUR_Shader* shader, const NUR_IdList& variables) {
    // With indices 0 and 1 taken and the position at the last one, `next` ends up just past the
    // limit, and the search below returns 2. If no live variable has an index, the result is -1.
    std::bitset<TZC_HW_IO_LINK_COUNT> taken;
    int32_t next = -1;
    for (uint32_t id : idsOf(variables)) {
        const NUR_Symbol* variable = symbolAt(shader, id);
        if (!isLive(variable) || variable->ioIndex < 0) continue;
        const auto count = static_cast<int32_t>(NUR_Symbol_GetVirRegCount(shader, variable));
        const int32_t end = variable->ioIndex + count;
        next = std::max(next, end);
        for (int32_t i = variable->ioIndex; i < std::min(end, TZC_HW_IO_LINK_COUNT); ++i)
            taken[i] = true;
    }
    // When all indices are taken, the result is at or past the limit. The test also keeps the
    // search below from running off the end of the set.
    if (next < TZC_HW_IO_LINK_COUNT || taken.all()) return next;
    for (next = 0; taken[next];) ++next;
    return next;
}

TZC_ERR useBuiltinInput(NUR_Shader* shader, uint32_t nameId, uint32_t typeId,
                        NUR_Symbol** outInput) {
    NUR_Symbol* input = NUR_Shader_FindSymbolByNameId(shader, NUR_SYM_VARIABLE, nameId);
    if (!isLive(input)) {
        // Found before the input is added or enabled, so that only the other live inputs count.
        const int32_t ioIndex = nextIoIndex(shader, shader->attributes);
        if (!input) input = NUR_Shader_AddInput(shader, typeId, false, nameId);
        if (!input) return TZC_ERR_OUT_OF_MEMORY;
        // An input that exists but is not live is revived here, and keeps the type it had rather
        // than typeId.
        input->flags &= ~NUR_SYMFLAG_UNUSED;
        input->flags |= NUR_SYMFLAG_ENABLED | NUR_SYMFLAG_STATICALLY_USED;
        input->ioIndex = ioIndex;
    }
    *outInput = input;
    NUR_Symbol* reg;
    // The register itself is not needed here: the call makes sure that the input has one.
    return registerOfVariable(shader, input, &reg);
}

TZC_ERR registerOfVariable(NUR_Shader* shader, NUR_Symbol* variable, NUR_Symbol** outReg) {
    const uint32_t number = firstRegOf(variable);
    *outReg = number == NUR_NONE ? nullptr : NUR_Shader_FindVirRegSymbol(shader, number);
    // The link must hold both ways. A register that names another variable is not reused, and the
    // variable gets a new one.
    if (*outReg && variableOf(*outReg) == variable) return TZC_OK;
    TZC_TRY(addRegister(shader, innermostType(shader, variable->typeId).typeId, variable->precision,
                        outReg));
    NUR_Symbol* reg = *outReg;
    // Both directions are set, so that the next call finds this register and adds no second one.
    // The end is exclusive: register 12 gives the range 12 to 13.
    reg->variableId = variable->id;
    variable->flags &= ~NUR_SYMFLAG_NEEDS_EXPANSION;
    variable->firstVirReg = reg->regNumber;
    variable->endVirReg = reg->endVirReg = reg->regNumber + 1;
    return TZC_OK;
}

NUR_Symbol* variableIn(const NUR_Operand* operand) {
    NUR_Symbol* symbol = symbolIn(operand);
    if (symbol && symbol->kind == NUR_SYM_VIRREG) symbol = variableOf(symbol);
    // Other symbols, such as uniforms, give null, as does a register that belongs to no variable.
    const bool isVariable =
        symbol && (symbol->kind == NUR_SYM_VARIABLE || symbol->kind == NUR_SYM_FIELD);
    return isVariable ? symbol : nullptr;
}

bool isInputOrOutput(const NUR_Symbol* symbol) {
    // Relies on the order of the enumeration: the storage classes from IN to INOUT must stay
    // together.
    return symbol && symbol->storageClass >= NUR_STORAGE_IN &&
           symbol->storageClass <= NUR_STORAGE_INOUT;
}

uint32_t channelsReadAnywhere(const NUR_Shader* shader, const NUR_Symbol* variable) {
    uint32_t channels = 0;
    for (NUR_Inst* inst : AllInsts(shader)) {
        for (const NUR_Operand* source : AllSources(inst)) {
            // variableIn() leads from a register to its variable, so reads through registers count
            // as well. The result is 0 if nothing reads the variable.
            if (variableIn(source) != variable) continue;
            channels |= channelsRead(inst, source);
        }
    }
    return channels;
}

bool isWritten(const NUR_Shader* shader, const NUR_Symbol* variable) {
    return anyInst(shader, [variable](const NUR_Inst* inst) {
        // A plain store that names the variable as its destination does not count as a write to
        // it.
        return variableIn(inst->dest) == variable && !isPlainStore(inst->opcode);
    });
}

// ---- changing instructions

void turnIntoMove(NUR_Inst* inst, const Value& value) {
    // The value goes into the first source before the others are dropped, so the instruction must
    // have at least one. Its destination stays as it was.
    value.storeIn(inst->src[0]);
    NUR_Inst_SetSrcNum(inst, 1);
    inst->opcode = NUR_OP_MOV;
    inst->condition = NUR_COND_NONE;
}

void readFrom(NUR_Operand* source, const NUR_Symbol* reg) {
    source->kind = NUR_OPND_SYMBOL;
    source->symbol = const_cast<NUR_Symbol*>(reg);
    source->precision = reg->precision;
    // An index left from the old operand would otherwise apply to the new register.
    source->indexWord = 0;
    source->immediate = source->immediateHigh = 0;
}

Value withoutModifiers(const Value& value) {
    // Changes a copy, so the operand of the caller keeps its modifiers.
    NUR_Operand operand = value.operand();
    operand.modifier = 0;
    operand.modifierOrder = NUR_MODORDER_NONE;
    operand.rounding = NUR_ROUND_NONE;
    operand.leftShift = 0;
    return &operand;
}

// The bits are 0 in each case, and only the type of the number follows the destination. Types that
// are neither NUR_TYPE_FLOAT nor unsigned get a signed 0.
Value zeroFor(const NUR_Operand* dest) {
    const NUR_BuiltinTypeInfo& type = typeInfo(dest);
    if (type.componentTypeId == NUR_TYPE_FLOAT) return 0.0f;
    return type.flags & NUR_BUILTIN_UNSIGNED ? Value(0u) : Value(0);
}

}  // namespace tzc
