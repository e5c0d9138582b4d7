// What a vertex shader does itself where the chip lacks a feature:
//
//     VERTEX_ID_INPUTS        The ids of the vertex and the instance come as floats. They are
//                             converted, or without INTEGER the code counts in floats.
//     VERTEX_ID_FROM_START    The vertex id counts from 0, and in the language from the start of
//                             the draw. So the start is added, but on the oldest chips, which lack
//                             TORVE0 too, it is not.
//     STREAM_OUT              Transform feedback captures no outputs. So the shader stores them,
//                             each vertex at its place in the buffer.
#include "builtins/link/stages.h"
#include "builtins/patch/name.h"
#include "config/chip.h"
#include "legacy/shader/shader.h"
#include "legacy/shader/temps.h"

using namespace tzc;

namespace {

uint32_t countFormat() {
    return chipHas(TZC_HW_INTEGER) ? ztSL_INT : ztSL_FLOAT;
}

// `format` makes a name of the shader's id and the index.
ztSTATUS _ztGetOrAddPrelinkUniform(ztSHADER* shader, const char* format, uint32_t kind,
                                   ztUNIFORM** out, uint32_t index = 0) {
    patch::Name name;
    TZC_TRY(name.add(format, shader->id, index));
    TZC_TRY(patch::getUniform(shader, name.text(), {ztTYPE_INT}, out));
    sl::setKind(*out, kind);
    return ztSTATUS_OK;
}

sl::Source readDrawValue(sl::Emitter& code, ztSHADER* shader, const char* name) {
    ztUNIFORM* uniform;
    const ztSTATUS status =
        _ztGetOrAddPrelinkUniform(shader, name, ztUNIFORM_KIND_GENERAL_PATCH, &uniform);
    code.check(status);
    return failed(status) ? sl::Source{} : patch::valueOf(uniform).as(countFormat());
}

sl::Source compute(sl::Emitter& code, uint32_t opcode, const sl::Source& a,
                   const sl::Source& b = {}) {
    return code.emit(opcode, code.newTemp(countFormat(), ztSL_ENABLE_X), a, b);
}

// ---- the ids

ztVARIABLE* findId(const ztSHADER* shader, ztBUILTIN_ID id) {
    return variablesOf(shader).find([&](const ztVARIABLE* variable) {
        return sl::isBuiltin(variable, id) && sl::hasTemps(variable);
    });
}

// This is for an id that the code does not read. The temp that its variable had may have gone to
// others.
ztSTATUS _ztGetOrAddVertexIdVariable(ztSHADER* shader, ztBUILTIN_ID id, ztVARIABLE** out) {
    if ((*out = findId(shader, id))) {
        (*out)->flags &= ~uint32_t{ztVARIABLE_FLAG_UNUSED};
        return sl::give(&(*out)->tempIndex, ztSHADER_NewTempRegs(shader, 1, (*out)->type));
    }
    TZC_TRY(patch::addVariable(shader, id == ztBUILTIN_VERTEX_ID ? "#VertexID" : "#InstanceID",
                               chipHas(TZC_HW_F2I) ? ztTYPE_INT : ztTYPE_FLOAT, 1, ztPRECISION_HIGH,
                               out));
    (*out)->flags |= ztVARIABLE_FLAG_COMPILER_MADE;
    return ztSTATUS_OK;
}

// Null for an id that the code does not name.
ztVARIABLE* findUsedId(const ztSHADER* shader, ztBUILTIN_ID id) {
    ztVARIABLE* variable = findId(shader, id);
    if (!variable || variable->flags & ztVARIABLE_FLAG_UNUSED) return nullptr;
    for (const ztSL_INSTRUCTION& inst : codeOf(shader))
        for (const sl::TempUse& use : sl::tempsOf(inst))
            if (use.temp == variable->tempIndex && use.role != sl::Role::Named) return variable;
    return nullptr;
}

// An id that the front end has declared as an input is read from the temp of a variable instead,
// which is where all that follows looks for it.
ztSTATUS moveIdToTemp(ztSHADER* shader, const ztATTRIBUTE* input, ztBUILTIN_ID id) {
    ztVARIABLE* variable = findUsedId(shader, id);
    for (ztSL_INSTRUCTION& inst : codeOf(shader)) {
        for (const uint32_t which : {0, 1}) {
            sl::Source source = sl::sourceOf(inst, which);
            if (source.kind != ztSL_KIND_ATTRIBUTE || source.number() != input->index) continue;
            if (!variable) TZC_TRY(_ztGetOrAddVertexIdVariable(shader, id, &variable));
            source.kind = ztSL_KIND_TEMP;
            source.index = variable->tempIndex;
            sl::setSource(inst, which, source);
        }
    }
    return ztSTATUS_OK;
}

ztSTATUS moveIdsToTemps(ztSHADER* shader) {
    for (const ztATTRIBUTE* input : attributesOf(shader))
        for (const ztBUILTIN_ID id : {ztBUILTIN_VERTEX_ID, ztBUILTIN_INSTANCE_ID})
            if (sl::isBuiltin(input, id)) TZC_TRY(moveIdToTemp(shader, input, id));
    return ztSTATUS_OK;
}

sl::Target idTarget(const ztVARIABLE* id) {
    return sl::target(id->tempIndex, ztSL_ENABLE_X, countFormat());
}

// Puts into the id's temp what the code expects there. The chip fills a new temp instead: the code
// generator takes a temp for the chip's only if no instruction writes it.
void adaptId(sl::Emitter& code, ztSHADER* shader, ztVARIABLE* id, bool isConverted,
             bool addsStart) {
    const sl::Target expected = idTarget(id);
    id->tempIndex = ztSHADER_NewTempRegs(shader, 1, id->type);
    sl::Source value = idTarget(id).read();
    if (isConverted) value = compute(code, ztSL_F2I, value.as(ztSL_FLOAT));
    if (addsStart)
        value = compute(code, ztSL_ADD, value, readDrawValue(code, shader, "#sh_startVertex"));
    code.mov(expected, value);
}

// ---- transform feedback

constexpr uint32_t kComponentBytes = 4;

// The elements of an array lie in a row, unless the front end has given each its own temp.
uint32_t firstTempOf(const ztSHADER* shader, const ztOUTPUT* output) {
    const ztOUTPUT* first = shader->outputs[output->index - output->arrayIndex];
    const bool isInRow = output->tempIndex == first->tempIndex;
    return output->tempIndex + (isInRow ? output->arrayIndex * sl::typeInfoOf(output).rows : 0);
}

// A gap that the application asked for keeps what the buffer holds.
void _ztEmitTFVaryingStores(sl::Emitter& code, const ztSHADER* shader, const ztFEEDBACK_INFO& info,
                            const sl::Source& base, uint32_t offset) {
    const ztOUTPUT* output = info.output;
    if (output->tempIndex == ztNO_TEMP || sl::nameOf(output).starts_with("#SkipComponents")) return;
    const uint32_t temp = firstTempOf(shader, output);
    const uint32_t rowBytes = kComponentBytes * sl::typeInfoOf(output).components;
    for (uint32_t row = 0; row * rowBytes < info.byteSize; ++row)
        code.emit(ztSL_STORE, patch::targetLike(output, temp + row), base,
                  sl::constant(offset + row * rowBytes, ztSL_INT));
}

sl::Source addressOf(sl::Emitter& code, const sl::Source& vertex, uint32_t stride,
                     const ztUNIFORM* buffer) {
    const sl::Source offset = compute(code, ztSL_MUL, vertex, sl::constant(stride, ztSL_INT));
    return compute(code, ztSL_ADD, offset, patch::valueOf(buffer));
}

// The varyings from `first` to `end` lie beside each other in one buffer.
void storeVaryings(sl::Emitter& code, const ztSHADER* shader, uint32_t first, uint32_t end,
                   const sl::Source& vertex, const ztUNIFORM* buffer) {
    const std::span infos(shader->feedbackInfos + first, end - first);
    uint32_t stride = 0;
    for (const ztFEEDBACK_INFO& info : infos) stride += info.byteSize;
    const sl::Source base = addressOf(code, vertex, stride, buffer);
    uint32_t offset = 0;
    for (const ztFEEDBACK_INFO& info : infos) {
        _ztEmitTFVaryingStores(code, shader, info, base, offset);
        offset += info.byteSize;
    }
}

ztSTATUS storeInOneBuffer(sl::Emitter& code, ztSHADER* shader, const sl::Source& vertex) {
    TZC_TRY(_ztGetOrAddPrelinkUniform(shader, "#InterleavedTransformFeedbackBuffer%d",
                                      ztUNIFORM_KIND_FEEDBACK_BUFFER,
                                      &shader->feedbackBufferUniform));
    storeVaryings(code, shader, 0, shader->feedbackVaryingCount, vertex,
                  shader->feedbackBufferUniform);
    return ztSTATUS_OK;
}

// Each varying has its own buffer, or the application has ended some of them.
ztSTATUS storeInBuffers(sl::Emitter& code, ztSHADER* shader, const sl::Source& vertex) {
    const bool isSeparate = shader->feedbackBufferMode != ztFEEDBACK_INTERLEAVED;
    const char* name = isSeparate ? "#SeparateTransformFeedbackBuffer%d_%d"
                                  : "#InterleavedTransformFeedbackBuffer%d_%d";
    const uint32_t count = shader->feedbackVaryingCount;
    sl::release(shader->feedbackBufferUniforms);
    TZC_TRY(sl::allocate(count, &shader->feedbackBufferUniforms));
    const std::span buffers(shader->feedbackBufferUniforms, count);
    uint32_t index = 0;
    for (uint32_t first = 0, end; first < count; first = end) {
        for (end = first + 1; !isSeparate && end < count; ++end)
            if (shader->feedbackVaryings[end - 1].endOfBuffer) break;
        ztUNIFORM* buffer;
        const ztSTATUS status = _ztGetOrAddPrelinkUniform(
            shader, name, ztUNIFORM_KIND_FEEDBACK_BUFFER, &buffer, index++);
        if (failed(status)) {
            sl::release(shader->feedbackBufferUniforms);
            return status;
        }
        std::ranges::fill(buffers.subspan(first, end - first), buffer);
        storeVaryings(code, shader, first, end, vertex, buffer);
    }
    return ztSTATUS_OK;
}

bool hasOneBuffer(const ztSHADER* shader) {
    const std::span varyings(shader->feedbackVaryings, shader->feedbackVaryingCount - 1);
    return shader->feedbackBufferMode == ztFEEDBACK_INTERLEAVED &&
           std::ranges::none_of(varyings, &ztFEEDBACK_VARYING::endOfBuffer);
}

// The first vertex of a draw goes to the start of the buffer. So the draw's start has to come off
// an id that includes it.
ztSTATUS captureOutputs(ztSHADER* shader, const sl::Source& vertexId, const sl::Source& instanceId,
                        bool includesStart) {
    TZC_TRY(ztSHADER_InitTransformFeedbackVaryingInfo(shader));
    TZC_TRY(_ztGetOrAddPrelinkUniform(shader, "#__TransformFeedbackState%d",
                                      ztUNIFORM_KIND_FEEDBACK_STATE,
                                      &shader->feedbackStateUniform));
    sl::Emitter code(shader);
    _ztSHADER_InsertAtMainEnd(code, shader);
    const uint32_t done = _ztSHADER_NewPatchLabel(code, shader);
    code.jump(done, ztSL_COND_EQ, patch::valueOf(shader->feedbackStateUniform), sl::constant(0));

    sl::Source vertex = vertexId;
    if (includesStart)
        vertex = compute(code, ztSL_SUB, vertex, readDrawValue(code, shader, "#sh_startVertex"));
    // The vertices of an instance are stored behind those of the one before.
    const sl::Source count = readDrawValue(code, shader, "#sh_totalVtxCountPerInstance");
    vertex = compute(code, ztSL_ADD, vertex, compute(code, ztSL_MUL, instanceId, count));
    TZC_TRY(hasOneBuffer(shader) ? storeInOneBuffer(code, shader, vertex)
                                 : storeInBuffers(code, shader, vertex));
    code.define(done);
    return code.finish();
}

}  // namespace

ztSTATUS patch::prepareVertexShader(ztSHADER* shader, bool isValidated) {
    // For the older generator the ids of validated code are inputs like others. The full linker has
    // the chip fill them, so there they are prepared, unless they lie in temps.
    if (isValidated && (!usesFullLinker() || findUsedId(shader, ztBUILTIN_VERTEX_ID) ||
                        findUsedId(shader, ztBUILTIN_INSTANCE_ID)))
        return ztSTATUS_OK;
    TZC_TRY(moveIdsToTemps(shader));
    const bool captures =
        !isValidated && shader->feedbackVaryingCount && !chipHas(TZC_HW_STREAM_OUT);
    ztVARIABLE* vertexId = findUsedId(shader, ztBUILTIN_VERTEX_ID);
    ztVARIABLE* instanceId = findUsedId(shader, ztBUILTIN_INSTANCE_ID);
    const bool isConverted = !chipHas(TZC_HW_VERTEX_ID_INPUTS) && chipHas(TZC_HW_INTEGER);
    // The capture does without the start, so none is added to an id that only the capture reads.
    const bool addsStart =
        vertexId && chipHas(TZC_HW_TORVE0) && !chipHas(TZC_HW_VERTEX_ID_FROM_START);
    if (captures && !vertexId)
        TZC_TRY(_ztGetOrAddVertexIdVariable(shader, ztBUILTIN_VERTEX_ID, &vertexId));
    if (captures && !instanceId)
        TZC_TRY(_ztGetOrAddVertexIdVariable(shader, ztBUILTIN_INSTANCE_ID, &instanceId));
    if (!vertexId && !instanceId) return ztSTATUS_OK;

    const sl::Source vertex = vertexId ? idTarget(vertexId).read() : sl::Source{};
    const sl::Source instance = instanceId ? idTarget(instanceId).read() : sl::Source{};
    sl::Emitter code(shader);
    _ztSHADER_InsertAtMainStart(code, shader);
    if (vertexId && (isConverted || addsStart))
        adaptId(code, shader, vertexId, isConverted, addsStart);
    if (instanceId && isConverted)
        adaptId(code, shader, instanceId, isConverted, /*addsStart=*/false);
    TZC_TRY(code.finish());
    if (!captures) return ztSTATUS_OK;
    const bool includesStart = addsStart || chipHas(TZC_HW_VERTEX_ID_FROM_START);
    return captureOutputs(shader, vertex, instance, includesStart);
}
