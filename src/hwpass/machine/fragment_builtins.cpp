// Fits the built-in variables of fragment shaders to how the chip delivers and takes them.
//
// The depth and the layer leave in the z and w of the register in which the fragment's position
// arrives. So they are written last, in a block of their own, out of which no pass moves them.
#include "hwpass/edit.h"
#include "hwpass/passes.h"
#include "hwpass/variables.h"
#include "hwpass/walks.h"
#include "nur/dump/trace.h"
#include "nur/symbol/builtin_names.h"
#include "tzc/nur/api.h"

using namespace tzc;

namespace {

bool isFragmentShader(const TZC_PASS_WORKER* worker) {
    return shaderOf(worker)->kind == NUR_SHADER_FRAGMENT && shaderOf(worker)->mainFunction;
}

// Writes the output at the end of main, behind a label, which begins a block. Every path comes
// there: main has no RET at this level.
TZC_ERR writeLast(NUR_Shader* shader, const Value& output, const Value& value) {
    Emitter code = Emitter::atEnd(shader->mainFunction);
    code.place(code.newLabel());
    code.into(output).mov(value);
    if (code.last() && shader->dual16Mode && isHighp(code.last()->dest)) {
        code.last()->threadMode = NUR_THREAD_T0T1;
    }
    return code.finish();
}

// Gives an output of one component a new register, *outChipReg, from which the chip takes it. The
// code goes on to work in the old one, *outValue, since a debugger looks for the variable there.
// The caller adds what brings the value to the chip:
//
//     MOV  depth, 0.5            MOV  value, 0.5
//     ADD  depth, depth, x       ADD  value, value, x
TZC_ERR separateOutput(NUR_Shader* shader, NUR_Symbol* output, uint32_t typeId,
                       NUR_Symbol** outValue, NUR_Symbol** outChipReg) {
    TZC_TRY(registerOfVariable(shader, output, outValue));
    NUR_Symbol* value = *outValue;
    for (NUR_Inst* inst : AllInsts(shader)) {
        for (NUR_Operand* source : AllSources(inst)) {
            if (variableIn(source) != output) continue;
            readFrom(source, value);
            if (isArrayOfLoad(inst, source))
                turnIntoMove(inst, Value(source).as(inst->dest->typeId));
        }
        if (variableIn(inst->dest) != output) continue;
        readFrom(inst->dest, value);
        if (inst->opcode != NUR_OP_STARR) continue;  // wrote it as an array of one
        inst->typeId = inst->dest->typeId = typeId;
        turnIntoMove(inst, inst->src[1]);
    }
    value->typeId = typeId;
    value->variableId = NUR_NONE;
    output->firstVirReg = NUR_NONE;
    TZC_TRY(registerOfVariable(shader, output, outChipReg));
    (*outChipReg)->storageClass = value->storageClass;
    value->storageClass = NUR_STORAGE_NONE;
    return TZC_OK;
}

// ---- gl_PointCoord, gl_SampleMask, gl_Layer

// The chip counts gl_PointCoord.y as Vulkan does, and other APIs from the other edge.
TZC_ERR flipPointCoord(NUR_Shader* shader, bool* outChanged) {
    NUR_Symbol* input = findLive(shader, shader->attributes, NUR_NAME_GL_POINT_COORD);
    if (!input || !(channelsReadAnywhere(shader, input) & NUR_ENABLE_Y)) return TZC_OK;
    NUR_Symbol* reg;
    TZC_TRY(registerOfVariable(shader, input, &reg));
    const Value y = Value(reg, NUR_TYPE_FLOAT).withSwizzle(NUR_SWIZZLE_YYYY);
    Emitter code = Emitter::atStart(shader->mainFunction);
    code.into(y).sub(1.0f, y);
    *outChanged = true;
    return code.finish();
}

// The mask has the four low bits of its register; the others are the chip's.
constexpr uint32_t kSampleBitCount = 4;
constexpr uint32_t kSampleBits = (1u << kSampleBitCount) - 1;

TZC_ERR mergeSampleBits(NUR_Inst* write, const Value& output, const Value& mask,
                        const TZC_HW_CONFIG* hw) {
    Emitter code = Emitter::after(write);
    if (tzcHW_HasFeature(hw, TZC_HW_INST_STATES_V2)) {
        // Such a chip can insert bits. The last source is offset | width << 8.
        code.into(output).op(NUR_OP_BITINSERT1, {output, mask, kSampleBitCount << 8});
    } else {
        code.into(output).op(NUR_OP_AND_BITWISE, {output, ~kSampleBits});
        const Value bits = code.op(NUR_OP_AND_BITWISE, NUR_TYPE_UINT, {mask, kSampleBits});
        code.into(output).op(NUR_OP_OR_BITWISE, {output, bits});
    }
    return code.finish();
}

// The code works on a mask of its own, and each write of it also goes to the chip's register.
TZC_ERR _tzcSHP_PatchSampleMaskWrites(NUR_Shader* shader, const TZC_HW_CONFIG* hw,
                                      bool* outChanged) {
    NUR_Symbol* output = findLive(shader, shader->outputs, NUR_NAME_GL_SAMPLE_MASK);
    if (!output || !isWritten(shader, output)) return TZC_OK;
    *outChanged = true;
    NUR_Symbol *mask, *chipReg;
    TZC_TRY(separateOutput(shader, output, NUR_TYPE_UINT, &mask, &chipReg));
    const Value whole(chipReg, NUR_TYPE_UINT);
    for (NUR_Inst* inst : AllInsts(shader)) {
        if (symbolIn(inst->dest) == mask) TZC_TRY(mergeSampleBits(inst, whole, mask, hw));
    }
    // A write with a condition may leave the mask as it was, which is what the chip has there.
    Emitter code = Emitter::atStart(shader->mainFunction);
    code.into(mask).op(NUR_OP_AND_BITWISE, {whole, kSampleBits});
    return code.finish();
}

// Copies gl_Layer, which the linker adds where the stage before writes it, to an output from which
// the stages behind the shader take the layer.
TZC_ERR forwardLayer(NUR_Shader* shader, bool* outChanged) {
    NUR_Symbol* input = findLive(shader, shader->attributes, NUR_NAME_GL_LAYER);
    if (!input) return TZC_OK;
    *outChanged = true;
    const int32_t ioIndex = nextIoIndex(shader, shader->outputs);
    NUR_Symbol* output =
        NUR_Shader_AddOutput(shader, NUR_TYPE_UINT, /*perPatch=*/false, NUR_NAME_PS_OUT_LAYER);
    if (!output) return TZC_ERR_OUT_OF_MEMORY;
    output->precision = NUR_PRECISION_HIGH;
    output->ioIndex = ioIndex;
    NUR_Symbol *from, *to;
    TZC_TRY(registerOfVariable(shader, input, &from));
    TZC_TRY(registerOfVariable(shader, output, &to));
    TZC_TRY(NUR_IdList_Add(&shader->outputRegs, to->id));
    return writeLast(shader, to, Value(from, NUR_TYPE_UINT));
}

}  // namespace

void TZC_SPECIALHWPATCH_GetPassProp(TZC_PASS_PROPERTY* property, void*) {
    property->levelMask |= TZC_PASS_LEVEL_MACHINE;
}

uint32_t TZC_SPECIALHWPATCH_NeedRun(TZC_PASS_WORKER* worker) {
    return isFragmentShader(worker);
}

TZC_ERR TZC_SPECIALHWPATCH_Perform(TZC_PASS_WORKER* worker) {
    NUR_Shader* shader = shaderOf(worker);
    bool isChanged = false;
    if (shader->clientKind != NUR_CLIENT_VK) TZC_TRY(flipPointCoord(shader, &isChanged));
    TZC_TRY(_tzcSHP_PatchSampleMaskWrites(shader, hwConfigOf(worker), &isChanged));
    TZC_TRY(forwardLayer(shader, &isChanged));
    if (isChanged) {
        report(worker, TZC_PASS_SPOILS_CFG);
        dumpIfVerbose(shader, "After special HW patches");
    }
    return TZC_OK;
}

// ---- gl_FragDepth

void TZC_FRAGDEPTHFIX_GetPassProp(TZC_PASS_PROPERTY* property, void*) {
    property->levelMask |= TZC_PASS_LEVEL_MACHINE;
}

uint32_t TZC_FRAGDEPTHFIX_NeedRun(TZC_PASS_WORKER* worker) {
    return isFragmentShader(worker);
}

TZC_ERR TZC_FRAGDEPTHFIX_Perform(TZC_PASS_WORKER* worker) {
    NUR_Shader* shader = shaderOf(worker);
    // As an input of this stage that is gl_FragCoord.
    NUR_Symbol* position = findLive(shader, shader->attributes, NUR_NAME_GL_POSITION);
    NUR_Symbol* depth = findLive(shader, shader->outputs, NUR_NAME_GL_FRAG_DEPTH);
    // Where nobody reads the z of the position, the depth can overwrite it at any time.
    if (!position || !depth || !(channelsReadAnywhere(shader, position) & NUR_ENABLE_Z) ||
        !isWritten(shader, depth)) {
        return TZC_OK;
    }
    report(worker, TZC_PASS_SPOILS_CFG);
    NUR_Symbol *positionReg, *value, *chipReg;
    TZC_TRY(registerOfVariable(shader, position, &positionReg));
    TZC_TRY(separateOutput(shader, depth, NUR_TYPE_FLOAT, &value, &chipReg));
    // A path that writes no depth keeps the one with which the fragment arrived.
    Emitter code = Emitter::atStart(shader->mainFunction);
    code.into(value).mov(Value(positionReg, NUR_TYPE_FLOAT).withSwizzle(NUR_SWIZZLE_ZZZZ));
    TZC_TRY(code.finish());
    return writeLast(shader, Value(chipReg, NUR_TYPE_FLOAT), value);
}

// ---- gl_FrontFacing, which arrives as a float

// The register that holds it as a boolean, which main computes at its start; made once.
static TZC_ERR booleanFace(NUR_Shader* shader, NUR_Symbol* input, NUR_Symbol** outReg) {
    uint32_t id;
    const TZC_ERR err =
        NUR_Shader_AddSymbolWithName(shader, NUR_SYM_VARIABLE, kBooleanFrontFacing,
                                     typeAt(shader, NUR_TYPE_BOOL), NUR_STORAGE_NONE, &id);
    if (err == TZC_ERR_ALREADY_PRESENT)
        return registerOfVariable(shader, symbolAt(shader, id), outReg);
    TZC_TRY(err);
    symbolAt(shader, id)->precision = input->precision;
    NUR_Symbol* face;
    TZC_TRY(registerOfVariable(shader, input, &face));
    TZC_TRY(registerOfVariable(shader, symbolAt(shader, id), outReg));
    Emitter code = Emitter::atStart(shader->mainFunction);
    code.into(*outReg).op(NUR_OP_F2I, {Value(face, NUR_TYPE_FLOAT)});
    return code.finish();
}

void TZC_INTFRONTFACING_GetPassProp(TZC_PASS_PROPERTY* property, void*) {
    property->levelMask |= TZC_PASS_LEVEL_MACHINE;
}

uint32_t TZC_INTFRONTFACING_NeedRun(TZC_PASS_WORKER* worker) {
    const NUR_Shader* shader = shaderOf(worker);
    // A shader of ES 1.1 keeps the float.
    return isFragmentShader(worker) && !NUR_Shader_IsES11(shader) &&
           findLive(shader, shader->attributes, NUR_NAME_GL_FRONT_FACING);
}

TZC_ERR TZC_INTFRONTFACING_Perform(TZC_PASS_WORKER* worker) {
    NUR_Shader* shader = shaderOf(worker);
    NUR_Symbol* input = findLive(shader, shader->attributes, NUR_NAME_GL_FRONT_FACING);
    NUR_Symbol* face = nullptr;
    for (NUR_Inst* inst : AllInsts(shader)) {
        for (NUR_Operand* source : AllSources(inst)) {
            if (variableIn(source) != input ||
                !(typeInfo(source).flags & NUR_BUILTIN_INTEGER_OR_BOOL)) {
                continue;
            }
            report(worker, TZC_PASS_SPOILS_CFG);
            if (!face) TZC_TRY(booleanFace(shader, input, &face));
            readFrom(source, face);
        }
    }
    return TZC_OK;
}
