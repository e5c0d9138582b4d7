// Converts a legacy shader to NUR: the header, the declarations, the code.
#include "legacy/convert/convert.h"

#include <cstring>

#include "config/chip.h"
#include "config/gates.h"
#include "legacy/convert/conversion.h"
#include "legacy/shader/dump/dump.h"
#include "legacy/shader/members/variables.h"
#include "legacy/shader/memory.h"
#include "legacy/shader/refusal.h"
#include "legacy/shader/shader.h"
#include "legacy/shader/temps.h"
#include "lower/high/cl_intrinsics.h"
#include "nur/code/questions.h"
#include "nur/dump/trace.h"
#include "nur/shader/stage_layout.h"
#include "nur/shader/state.h"
#include "support/chunk_store.h"
#include "support/destroyed.h"
#include "support/dumper.h"
#include "tzc/options.h"

namespace tzc::convert {
namespace {

constexpr uint32_t kScratchChunkSize = 1024;
constexpr uint32_t kLongShader = 2000;  // instructions, for which large pages pay

constexpr FlagPair kShaderFlags[] = {
    {ztSHADER_FLAG_FROM_NUR_1, NUR_SHADERFLAG_LEGACY_BIT0},
    {ztSHADER_FLAG_FROM_NUR_8, NUR_SHADERFLAG_LEGACY_BIT1},
    {ztSHADER_FLAG_TO_NUR_2000, kShaderLegacyBit13},
    {ztSHADER_FLAG_NEEDS_INT64, kShaderNeedsInt64},
    {ztSHADER_FLAG_KEEP_RESULTS, kShaderKeepsResults},
    {ztSHADER_FLAG_QUERIES_IMAGES, kShaderQueriesImages},
    {ztSHADER_FLAG_HAS_MAIN, kShaderHasMain},
};

uint32_t shaderKindOf(const ztSHADER* shader) {
    switch (shader->type) {
        case ztSHADER_TYPE_VERTEX:
            return NUR_SHADER_VERTEX;
        case ztSHADER_TYPE_FRAGMENT:
            return NUR_SHADER_FRAGMENT;
        case ztSHADER_TYPE_COMPUTE:
        case ztSHADER_TYPE_CL:
            return NUR_SHADER_COMPUTE;
        case ztSHADER_TYPE_PRECOMPILED:
            return NUR_SHADER_PRECOMPILED;
        case ztSHADER_TYPE_LIBRARY:
            return NUR_SHADER_LIBRARY;
        case ztSHADER_TYPE_TCS:
            return NUR_SHADER_TC;
        case ztSHADER_TYPE_TES:
            return NUR_SHADER_TE;
        case ztSHADER_TYPE_GEOMETRY:
            return NUR_SHADER_GEOMETRY;
        default:
            return NUR_SHADER_UNKNOWN;
    }
}

void copyLayout(const ztSHADER* shader, NUR_Shader* nur) {
    const ztSTAGE_LAYOUT& from = shader->layout;
    NUR_StageLayout& to = nur->layout;
    switch (nur->kind) {
        case NUR_SHADER_COMPUTE:
            std::ranges::copy(from.compute.localSize, to.compute.groupSize);
            to.compute.isGroupSizeDeclared = from.compute.isSizeDeclared;
            break;
        case NUR_SHADER_TC:
            to.tess.outputVertexCount = to.tess.inputVertexCount = from.tcs.outputVertices;
            if (!shader->tcsInputVerticesPatched) break;
            nur->flags |= NUR_SHADERFLAG_PER_PATCH_LAYOUT;
            to.tess.inputVertexCount = shader->inputPatchVertices;
            break;
        case NUR_SHADER_TE:
            to.tess.code = inTessField(from.tes.primitiveMode, kTessDomain) |
                           inTessField(from.tes.vertexSpacing, kTessSpacing) |
                           inTessField(from.tes.ordering, kTessOrder) |
                           inTessField(from.tes.pointMode, kTessPointMode);
            to.tess.inputVertexCount = shader->inputPatchVertices;
            break;
        case NUR_SHADER_GEOMETRY:
            to.geometry = {from.geometry.invocations, from.geometry.maxVertices,
                           from.geometry.inputPrimitive, from.geometry.outputPrimitive};
            if (to.geometry.invocations == ztLAYOUT_UNDECLARED) to.geometry.invocations = 1;
            break;
    }
}

TZC_ERR copyHeader(Conversion& c) {
    const ztSHADER* shader = c.shader;
    NUR_Shader* nur = c.nur;
    const uint32_t* options = ztGetOptimizerOption();
    nur->kind = shaderKindOf(shader);
    if (nur->kind == NUR_SHADER_UNKNOWN)
        return TZC_REFUSE(TZC_ERR_FAILURE, "the type %u of a shader is no ztSHADER_TYPE",
                          shader->type);
    nur->clientKind = shader->clientApiVersion;
    // As NUR, the control stage of D3D would have to say how patches are cut up. Here it is always
    // the evaluation stage, so both pass for stages of another client.
    if (nur->clientKind == NUR_CLIENT_D3D &&
        (nur->kind == NUR_SHADER_TC || nur->kind == NUR_SHADER_TE))
        nur->clientKind = NUR_CLIENT_ES32;
    static_cast<ShaderState*>(nur->state)->wasLegacy = true;
    nur->clientApi = sl::languageOf(shader);
    nur->clientApiHigh = shader->compilerType >> 16;
    nur->apiVersion = shader->compilerVersion;
    nur->id = shader->id;
    nur->constUniformCount = shader->constVectorUniformCount;
    nur->legacyWord = shader->ltcUniformNameCount;
    nur->debugInfo = shader->debugInfo;
    nur->isEarlyFragTest = shader->earlyFragTest;
    nur->lastFragData = shader->usesLastFragData;
    nur->defaultUboWord = shader->defaultUBO;
    nur->privateMemorySize = shader->privateMemorySize;
    nur->fragOutUsage = shader->fragOutUsage;
    nur->dual16Threshold = shader->dual16Threshold;
    nur->flags |= translateFlags(shader->flags, kShaderFlags);
    // The code is fit for the middle level. But on the driver's NUR path the pipeline is to run its
    // steps to that level too, which it does for a shader that stands below it. It is established
    // that shaders with one of these two flags go without these steps.
    const bool isLowered = !options[ztOPTION_DRIVER_NUR_PATH] ||
                           nur->flags & (kShaderKeepsResults | kShaderQueriesImages);
    nur->level = isLowered ? NUR_LEVEL_MIDDLE : NUR_LEVEL_HIGH_LOWERED;
    copyLayout(shader, nur);

    c.hasFullLinker = usesFullLinker(c.caps);
    // Who wants all results wants them as they are: halves stay halves, and packed vectors packed.
    const bool keepsResults = nur->flags & kShaderKeepsResults;
    c.halfAsFloat = options[ztOPTION_CL_HALF_AS_FLOAT] && isOpenClKernel(nur) && !keepsResults;
    c.countsArePacked = options[ztOPTION_CL_PACKED_BASIC_TYPE] || keepsResults;

    // A copy, since the legacy shader of a library does not live as long.
    if (!shader->constantMemorySize) return TZC_OK;
    nur->constMemory =
        static_cast<uint8_t*>(tzcMM_Alloc(&nur->pool.mm, shader->constantMemorySize));
    if (!nur->constMemory) return TZC_ERR_OUT_OF_MEMORY;
    nur->constMemorySize = shader->constantMemorySize;
    std::memcpy(nur->constMemory, shader->constantMemory, nur->constMemorySize);
    return TZC_OK;
}

// Registers have the numbers of the temps, and behind those come the attributes'.
TZC_ERR makeTables(Conversion& c) {
    const ztSHADER* shader = c.shader;
    uint64_t count = std::max(shader->tempRegCount, ztSHADER_GetTempCount(shader));
    for (const ztOUTPUT* output : outputsOf(shader))
        if (output->tempIndex != ztNO_TEMP && !output->arrayIndex)
            count = std::max(count, uint64_t{output->tempIndex} + sl::registerCountOf(output));
    for (const ztSL_INSTRUCTION& inst : codeOf(shader))
        for (const sl::TempUse& use : sl::tempsOf(inst))
            count = std::max(count, uint64_t{use.temp} + use.offset + use.count);
    c.nextAttributeReg = count;
    for (const ztATTRIBUTE* attribute : attributesOf(shader))
        count += sl::registerCountOf(attribute);
    if (count > ztSL_NUMBER_MASK)
        return TZC_REFUSE(
            TZC_ERR_OUT_OF_RESOURCES,
            "the %s shader needs %llu registers for its temps, inputs and outputs, of "
            "at most %u",
            sl::stageName(shader), static_cast<unsigned long long>(count),
            uint32_t{ztSL_NUMBER_MASK});
    NUR_Shader_UpdateVirRegCount(c.nur, count);
    TZC_TRY(c.registers.resize(count));
    TZC_TRY(c.temps.resize(c.nextAttributeReg));
    TZC_TRY(c.attributes.resize(shader->attributeCount));
    TZC_TRY(c.outputs.resize(shader->outputCount));
    return c.uniforms.resize(shader->uniformCount);
}

// Of the inputs only some built-in ones lie on temps, such as the vertex id (see builtinStorage).
// Their registers cannot be written, so code that writes such a temp gets a copy to work on.
TZC_ERR copyWrittenInputs(Conversion& c) {
    for (const ztSL_INSTRUCTION& inst : codeOf(c.shader)) {
        const sl::Target target = sl::targetOf(inst);
        const NUR_Symbol* input = symbolIn(c.registers, target.number());
        if (sl::roleOf(inst) != sl::Role::Written || !input ||
            input->storageClass != NUR_STORAGE_IN)
            continue;
        Emitter code = Emitter::atStart(c.main);
        const Value copy = code.mov(input->typeId, input);
        TZC_TRY(code.finish());
        c.registers[target.number()] = copy.symbol();
    }
    return TZC_OK;
}

// An output on the temps of another one has registers of its own, which get the values wherever the
// outputs are handed over. With a and b both on t1, and b's own register t9, the code ends
//
//     MOV  t1, ...
//     MOV  t9, t1
//
// So has an array whose elements are not in a row. The rasteriser fills the point coordinate,
// whatever the code has written.
TZC_ERR copySharedOutputs(Conversion& c) {
    for (const ztOUTPUT* output : outputsOf(c.shader)) {
        const NUR_Symbol* symbol = symbolIn(c.outputs, output->index);
        if (!symbol || output->arrayIndex || output->tempIndex == ztNO_TEMP) continue;
        const bool isOnItsTemps = output->tempIndex == symbol->firstVirReg;
        const bool isFilledByRasteriser = sl::isBuiltin(output, ztBUILTIN_POINT_COORD);
        if (isOnItsTemps || isFilledByRasteriser) continue;
        const uint32_t count = symbol->endVirReg - symbol->firstVirReg;
        const uint32_t rows = count / std::max(output->arrayLength, 1u);
        const auto tempOf = [&](uint32_t reg) {
            const ztOUTPUT* element = outputsOf(c.shader).at(int64_t{output->index} + reg / rows);
            const uint32_t temp = element ? sl::firstTempOf(c.shader, element) : ztNO_TEMP;
            return temp < c.temps.size() && c.temps[temp].user ? temp + reg % rows : ztNO_TEMP;
        };
        const auto copyBefore = [&](NUR_Function* function, NUR_Inst* place) {
            Emitter code = Emitter::beforeOrAtEnd(function, place);
            for (uint32_t i = 0; i < count; ++i) {
                const NUR_Symbol* to = c.registers[symbol->firstVirReg + i];
                if (const NUR_Symbol* from = symbolIn(c.registers, tempOf(i)))
                    code.into(to).mov(Value(from, to->typeId));
            }
            return code.finish();
        };
        for (NUR_Inst* inst : AllInsts(c.nur)) {
            NUR_Function* function = functionOf(inst);
            if (inst->opcode == NUR_OP_EMIT0 || (inst->opcode == NUR_OP_RET && function == c.main))
                TZC_TRY(copyBefore(function, inst));
        }
        if (c.nur->kind != NUR_SHADER_GEOMETRY) TZC_TRY(copyBefore(c.main, nullptr));
    }
    return TZC_OK;
}

TZC_ERR convertShader(Conversion& c) {
    TZC_TRY(copyHeader(c));
    TZC_TRY(makeTables(c));
    TZC_TRY(convertFunctions(c));
    TZC_TRY(convertAttributes(c));
    TZC_TRY(convertUniforms(c));
    TZC_TRY(convertBlocks(c));
    TZC_TRY(convertOutputs(c));
    TZC_TRY(convertIoBlocks(c));
    TZC_TRY(convertFeedback(c));
    TZC_TRY(convertVariables(c));
    TZC_TRY(convertParameters(c));
    TZC_TRY(copyWrittenInputs(c));
    TZC_TRY(convertCode(c));
    TZC_TRY(copySharedOutputs(c));
    if (ztSHADER_DumpCodeGenVerbose(c.shader))
        TZC_TRY(NUR_Shader_Dump(nullptr, "Converted NUR shader before patternMatch IR.", c.nur, 1));
    TZC_TRY(applyPatterns(c));
    return tzcLOWER_ConvertCLIntrinsicCalls(c.nur);
}

}  // namespace

bool writesSlicesByNumber(const ztSHADER* kernel) {
    return ztGetOptimizerOption()[ztOPTION_DRIVER_NUR_PATH] ||
           kernel->flags & (ztSHADER_FLAG_KEEP_RESULTS | ztSHADER_FLAG_QUERIES_IMAGES);
}

}  // namespace tzc::convert

using namespace tzc;

ztSTATUS tzcDoConvertZtShader2NurShader(ztSHADER* shader, const ztHW_CAPS* caps, NUR_Shader* nur) {
    if (!shader || !nur) return ztSTATUS_FAILED;
    TZC_PMP pool;
    TZC_ERR err = tzcPMP_Intialize(&pool, nullptr, convert::kScratchChunkSize, 8, TZC_PMP_POOLED);
    if (err) return tzcERR_ErrToStatus(err);
    {
        convert::Conversion conversion{shader, nur, caps, &pool.mm};
        err = convert::convertShader(conversion);
    }
    (void)tzcPMP_Finalize(&pool);
    if (err == TZC_ERR_NO_TYPE)
        return TZC_REFUSE(ztSTATUS_UNBOUND_REFERENCE, "something in the %s shader has no ztTYPE",
                          sl::stageName(shader));
    if (err) return tzcERR_ErrToStatus(err);
    return ztSTATUS_OK;
}

ztSTATUS tzcConvertZtShader2NurShader(ztSHADER* shader, NUR_Shader** out) {
    if (!shader || !out) return ztSTATUS_FAILED;
    TZC_TRY(checkNotDestroyed(shader));
    const bool dumps = ztSHADER_DumpCodeGenVerbose(shader);
    const ChunkStore chunks;
    if (shader->codeCount >= convert::kLongShader) ChunkStore::expectMuch();
    void* record;
    TZC_TRY(ztoOS_Allocate(nullptr, sizeof(NUR_Shader), &record));
    auto* nur = static_cast<NUR_Shader*>(record);
    if (const TZC_ERR err =
            NUR_Shader_Construct(/*unused=*/nullptr, convert::shaderKindOf(shader), nur)) {
        (void)ztoOS_Free(nullptr, record);
        return tzcERR_ErrToStatus(err);
    }
    if (dumps) sl::dumpShader("Incoming ztSL shader IR.", shader);
    if (const ztSTATUS status = tzcDoConvertZtShader2NurShader(shader, ztGetHWCaps(), nur);
        failed(status)) {
        (void)NUR_Shader_Destroy(nur);
        (void)ztoOS_Free(nullptr, record);
        return status;
    }
    if (dumps) dumpTitled(nur, "Converted NUR shader IR.");
    *out = nur;
    return ztSTATUS_OK;
}
