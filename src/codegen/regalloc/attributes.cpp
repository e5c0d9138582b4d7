// Inputs and outputs in attribute memory: ATTR_LD, ATTR_ST, EMIT0 and RESTART0 become the chip's
// own instructions. These name registers that the chip has filled, and compute in one that is set
// aside for them, so they can be written only when all other registers are known.
//
// Register 0 holds the address of the thread's vertex in x and that of its patch in w. The other
// vertices are found through maps: registers in which the chip says where eight of them lie. The
// attributes of a vertex lie in slots of four channels. So the input v of vertex i, which lies in
// slot 5, is loaded by
//
//     SELECT_MAP  s.x, i, map 0, map 1       the map that has vertex i
//     LOAD_ATTR   result, s.x, i, 5          of i, the lowest three bits: the entry in the map
//
// With a constant i, or no more than eight vertices, the map is known:
//
//     LOAD_ATTR   result, map 1, 2, 5        vertex 10
//
// What belongs to the whole patch has no map: LOAD_ATTR result, r0.w, 0, 5.
#include "codegen/regalloc/forms.h"
#include "codegen/regalloc/stages.h"
#include "nur/refusal.h"
#include "nur/shader/state.h"
#include "nur/symbol/builtin_names.h"
#include "nur/symbol/reg_symbol.h"
#include "tzc/nur/operand.h"
#include "tzc/nur/type.h"

using namespace tzc;
using namespace tzc::ra;

namespace {

// The slot of the primitive's id, which lies in z. The inner tessellation levels are in x and y.
constexpr uint32_t kPrimitiveIdSlot = 1;
// With compact patches, where the outputs begin in the one map.
constexpr uint32_t kFirstOutputEntry = 4;
// SELECT_MAP: the sources are maps; the number of their pair is added.
constexpr uint32_t kSelectFromMaps = 128;

// Tessellation levels are an array whose elements lie side by side in one slot.
bool isTessLevel(const NUR_Symbol* variable) {
    return variable->nameId == NUR_NAME_GL_TESS_LEVEL_OUTER ||
           variable->nameId == NUR_NAME_GL_TESS_LEVEL_INNER;
}

bool isOutput(const NUR_Symbol* variable) {
    return variable->storageClass == NUR_STORAGE_OUT ||
           variable->storageClass == NUR_STORAGE_INOUT ||
           variable->storageClass == NUR_STORAGE_PATCH_OUT;
}

Value chipValue(const TZC_RA_CONTEXT* ctx, uint32_t reg, uint32_t channel) {
    return inRegister(ctx->baseSymbol, reg, NUR_TYPE_UINT_X4, NUR_SWIZZLE_XYZW, channel);
}

// The register that is set aside. Step by step, it gets
//
//                     x                     y                       z
//     selectMap()     the map               a copy of the index
//     findVertex()    the entry (compact)                           the entry
//     slotOf()        a patch's slot        a vertex's slot
//     load()          the value that was loaded, if it needs a move
//
// With compact patches there is one map, so nothing is chosen, and x is free.
Value scratch(const TZC_RA_CONTEXT* ctx, uint32_t channel, uint32_t typeId = NUR_TYPE_UINT) {
    return inRegister(ctx->scratchSymbol, ctx->attributeReg, typeId, NUR_SWIZZLE_XXXX, channel);
}

Value wholeScratch(const TZC_RA_CONTEXT* ctx, uint32_t typeId) {
    return inRegister(ctx->scratchSymbol, ctx->attributeReg, typeId);
}

// On some chips the address that a geometry stage writes to has a second word, in y.
Value ownVertex(const TZC_RA_CONTEXT* ctx) {
    const bool hasSecondWord =
        ctx->shader->kind == NUR_SHADER_GEOMETRY && ctx->has(TZC_HW_VTX_BUFFER_COUNT_STATE);
    return chipValue(ctx, 0, NUR_CHANNEL_X)
        .withSwizzle(hasSecondWord ? NUR_SWIZZLE_XYYY : NUR_SWIZZLE_XYZW);
}

Value ownPatch(const TZC_RA_CONTEXT* ctx) {
    return chipValue(ctx, 0, NUR_CHANNEL_W);
}

// The index, for an instruction that takes a number besides. On a chip without immediates that
// number lies in a constant register, and an instruction reads only one of these. So an index that
// lies in another is copied first, to `channel` of the scratch register.
Value besideNumber(const TZC_RA_CONTEXT* ctx, Emitter& code, const Value& index, uint32_t channel) {
    const bool needsCopy = isUniform(&index.operand()) && !ctx->has(TZC_HW_IMMEDIATES);
    return needsCopy ? code.into(scratch(ctx, channel)).mov(index.as(NUR_TYPE_UINT)) : index;
}

uint32_t constantOf(const NUR_Operand* index) {
    return static_cast<uint32_t>(constantIndexOf(index));
}

// The slot of an attribute's element. If it must be added up, `channel` of the scratch register
// takes the sum.
Value slotOf(const TZC_RA_CONTEXT* ctx, Emitter& code, const NUR_Operand* attribute,
             const NUR_Operand* element, uint32_t channel) {
    const NUR_Symbol* variable = NUR_Operand_GetUnderlyingSymbol(attribute);
    const uint32_t slot = tzcRA_GetIoLocation(variable, attribute, constantOf(element)).slot;
    if (isConstantIndex(element) || isTessLevel(variable)) return slot;
    if (!slot) return Value(element).x();
    const Value index = besideNumber(ctx, code, Value(element).x(), channel);
    return code.into(scratch(ctx, channel)).add(index, slot);
}

// No register can choose a channel, so the code asks for each level whether it is the one:
// emit(its channel).
template <class Emit>
void forChosenLevel(Emitter& code, const NUR_Operand* attribute, const NUR_Operand* element,
                    Emit emit) {
    const NUR_Symbol* variable = NUR_Operand_GetUnderlyingSymbol(attribute);
    const uint32_t first = tzcRA_GetIoLocation(variable, attribute, constantOf(element)).channel;
    if (isConstantIndex(element)) return emit(first);
    const uint32_t end = tzcRA_GetIoLocation(variable, /*operand=*/nullptr, 0).channel +
                         NUR_Symbol_GetVirRegCount(shaderOf(variable), variable);
    for (uint32_t channel = first; channel < std::min<uint32_t>(end, NUR_CHANNEL_COUNT);
         ++channel) {
        NUR_Label* other = code.newLabel();
        code.jumpIf(NUR_COND_NE, Value(element).x().as(NUR_TYPE_UINT), channel - first, other);
        emit(channel);
        code.place(other);
    }
}

// ---- loads

// What LOAD_ATTR asks for.
struct Place {
    Value map;
    Value entry;
    Value slot;
};

// The operands get their registers first, so that spill code stands around all that replaces it.
TZC_ERR rewriteLoadOperands(TZC_RA_CONTEXT* ctx, NUR_Inst* inst) {
    NUR_Operand_GetUnderlyingSymbol(inst->src[0])->flags |= NUR_SYMFLAG_LD_ST_ATTR;
    TZC_TRY(tzcRA_RewriteSrcOperand(ctx, inst, inst->src[1]));
    TZC_TRY(tzcRA_RewriteSrcOperand(ctx, inst, inst->src[2]));
    return tzcRA_RewriteDestOperand(ctx, inst);
}

TZC_ERR replace(NUR_Inst* inst, Emitter& code) {
    TZC_TRY(code.finish());
    return NUR_Function_DeleteInstruction(functionOf(inst), inst);
}

void loadInto(Emitter& code, const Dest& dest, const NUR_Symbol* variable, const Place& place) {
    code.into(dest).op(isOutput(variable) ? NUR_OP_LOAD_ATTR_O : NUR_OP_LOAD_ATTR,
                       {place.map, place.entry, place.slot});
}

// Loads all tessellation levels, and brings the one that the index names to x of the scratch
// register.
void loadChosenLevel(const TZC_RA_CONTEXT* ctx, Emitter& code, const NUR_Inst* inst,
                     const Place& place) {
    const NUR_Operand* attribute = inst->src[0];
    const Value levels = wholeScratch(ctx, NUR_TYPE_FLOAT_X4);
    loadInto(code, levels, NUR_Operand_GetUnderlyingSymbol(attribute), place);
    forChosenLevel(code, attribute, inst->src[2],
                   [&](uint32_t channel) { code.into(levels.x()).mov(levels.channel(channel)); });
}

// LOAD_ATTR leaves each channel in its place. So a swizzle takes a move from the scratch register.
void load(const TZC_RA_CONTEXT* ctx, Emitter& code, const NUR_Inst* inst, const Place& place) {
    const NUR_Operand* attribute = inst->src[0];
    const NUR_Operand* element = inst->src[2];
    const NUR_Operand* dest = inst->dest;
    const NUR_Symbol* variable = NUR_Operand_GetUnderlyingSymbol(attribute);
    NUR_Operand loaded = wholeScratch(ctx, dest->typeId).withSwizzle(attribute->swizzle).operand();
    loaded.modifier = attribute->modifier;
    loaded.modifierOrder = attribute->modifierOrder;
    if (isTessLevel(variable) && !isConstantIndex(element)) {
        loadChosenLevel(ctx, code, inst, place);
        loaded.swizzle = NUR_SWIZZLE_XXXX;
        code.into(dest).mov(&loaded);
        return;
    }
    if (isTessLevel(variable)) {  // its channel in all four places
        const uint32_t level = constantOf(element);
        loaded.swizzle = tzcRA_GetIoLocation(variable, attribute, level).channel * NUR_SWIZZLE_YYYY;
    }
    const bool isInPlace =
        NUR_Swizzle_KeepEnabledChannels(dest->swizzle, loaded.swizzle) == NUR_SWIZZLE_XYZW;
    if (isInPlace && !loaded.modifier && !dest->modifier && !dest->hwChannel) {
        return loadInto(code, dest, variable, place);
    }
    const uint32_t channels = NUR_Swizzle_GetUsedChannels(dest->swizzle, loaded.swizzle);
    loadInto(code, Dest(wholeScratch(ctx, dest->typeId)).only(channels), variable, place);
    code.into(dest).mov(&loaded);
}

// The vertices that a load chooses among.
struct Vertices {
    uint32_t count;
    uint32_t firstMap;    // register
    uint32_t firstEntry;  // of that map
};

Vertices verticesOf(const NUR_Shader* shader, const NUR_Symbol* variable) {
    if (!isOutput(variable) || shader->kind != NUR_SHADER_TC) {
        return {inputVertexCountOf(shader), shader->stageInfoReg, 0};
    }
    const uint32_t count = shader->layout.tess.outputVertexCount;
    if (shader->flags & NUR_SHADERFLAG_COMPACT_PATCH_IO) {
        return {count, shader->stageInfoReg, kFirstOutputEntry};
    }
    return {count, firstOutputMapReg(shader), 0};
}

Value selectMap(const TZC_RA_CONTEXT* ctx, Emitter& code, const Vertices& vertices,
                const NUR_Operand* index) {
    const uint32_t lastMap = lastMapOf(vertices.count);
    // A geometry stage may have its only map in z and w.
    if (!lastMap) return chipValue(ctx, vertices.firstMap, ctx->shader->stageInfoChannel);
    Value vertex = Value(index).x();
    const bool isInX = namesRegister(index) && !index->hwChannel && vertex.operand().swizzle == 0;
    if (!isInX && !ctx->has(TZC_HW_SELECT_MAP_ANY_CHANNEL)) {
        const Value copy = wholeScratch(ctx, index->typeId).y();
        code.into(copy).mov(vertex);
        vertex = copy;
    }
    // One for each pair of maps. Where the vertex is in neither of the two, it writes nothing.
    for (uint32_t pair = 0; 2 * pair <= lastMap; ++pair) {
        // Of a last pair that lacks its second map, the first one stands in both places.
        const uint32_t first = vertices.firstMap + 2 * pair;
        const uint32_t second = first + (2 * pair < lastMap);
        code.into(scratch(ctx, NUR_CHANNEL_X))
            .op(NUR_OP_SELECT_MAP, {vertex, chipValue(ctx, first, 0), chipValue(ctx, second, 0),
                                    kSelectFromMaps + pair});
    }
    return wholeScratch(ctx, NUR_TYPE_UINT_X4);
}

// An invocation's number is that of a vertex, unless there are more outputs than inputs.
bool isKnownInRange(const NUR_Shader* shader, const NUR_Operand* index, const Vertices& vertices) {
    const NUR_Symbol* variable = NUR_Operand_GetUnderlyingSymbol(index);
    return shader->kind == NUR_SHADER_TC && variable &&
           isNamed(variable, NUR_NAME_GL_INVOCATION_ID) &&
           shader->layout.tess.outputVertexCount <= vertices.count;
}

// The place of the vertex; the slot is still to come.
Place findVertex(const TZC_RA_CONTEXT* ctx, Emitter& code, const Vertices& vertices,
                 const NUR_Operand* index) {
    if (isConstantIndex(index)) {
        const uint32_t number = constantOf(index);
        return {chipValue(ctx, vertices.firstMap + number / kVerticesPerMap,
                          ctx->shader->stageInfoChannel),
                vertices.firstEntry + number % kVerticesPerMap};
    }
    Place vertex = {selectMap(ctx, code, vertices, index), Value(index).x()};
    // Some chips do not see to it that an index leads to none behind the last vertex.
    if (!ctx->has(TZC_HW_ATTR_INDEX_IN_GROUP) && vertices.count &&
        !isKnownInRange(ctx->shader, index, vertices)) {
        vertex.entry = besideNumber(ctx, code, vertex.entry, NUR_CHANNEL_Z);
        vertex.entry = code.into(scratch(ctx, NUR_CHANNEL_Z, NUR_TYPE_USHORT))
                           .op(NUR_OP_IMOD, {vertex.entry.as(NUR_TYPE_USHORT), vertices.count})
                           .as(NUR_TYPE_UINT);
    }
    if (vertices.firstEntry) {
        vertex.entry = besideNumber(ctx, code, vertex.entry, NUR_CHANNEL_X);
        vertex.entry =
            code.into(scratch(ctx, NUR_CHANNEL_X)).add(vertex.entry, vertices.firstEntry);
    }
    return vertex;
}

// ---- stores

// The destination names the channels. Some chips write it on the way.
void store(const TZC_RA_CONTEXT* ctx, Emitter& code, const Value& address, const Value& slot,
           const Value& value, uint32_t channels) {
    code.into(Dest(inRegister(ctx->unreadSymbol, ctx->attributeReg, value.typeId())).only(channels))
        .op(NUR_OP_STORE_ATTR, {address, slot, value});
}

void storeOutput(const TZC_RA_CONTEXT* ctx, Emitter& code, const NUR_Inst* emit,
                 const NUR_Symbol* output) {
    const uint32_t first = firstRegOf(output);
    const uint32_t components = NUR_Symbol_GetRegComponentCount(output);
    const uint32_t swizzle = NUR_Swizzle_GenSwizzleByComponentCount(components);
    forEachOutputReg(ctx, emit, output, [&](uint32_t reg, const TZC_RA_LR* lr) {
        if (!lr) return;
        const NUR_Symbol* symbol = NUR_Shader_FindVirRegSymbol(ctx->shader, reg);
        const uint32_t typeId = NUR_TypeId_ComposeNonOpaqueType(NUR_TYPE_FLOAT, components, 1);
        store(ctx, code, ownVertex(ctx),
              tzcRA_GetIoLocation(output, /*operand=*/nullptr, reg - first).slot,
              inRegister(symbol ? symbol : output, colorAt(lr, reg - lr->firstReg).reg, typeId,
                         swizzle),
              (1u << components) - 1);
    });
}

// From z of register 0 to z of the slot:
//
//     STORE_ATTR  .zw, r0.w, 1, r0.__zw
//
// w only comes along, since a load of the id reads z alone.
TZC_ERR storePrimitiveId(const TZC_RA_CONTEXT* ctx) {
    const Value idInX = chipValue(ctx, 0, NUR_CHANNEL_Z);
    Emitter code = Emitter::atEnd(ctx->functions[0].function);
    store(ctx, code, ownPatch(ctx), kPrimitiveIdSlot, idInX.swizzled("xxxy"), NUR_ENABLE_ZW);
    return code.finish();
}

}  // namespace

TZC_RA_IO_LOCATION tzcRA_GetIoLocation(const NUR_Symbol* variable, const NUR_Operand* operand,
                                       uint32_t element) {
    if (operand) {
        element += firstRegOf(operand->symbol) - firstRegOf(variable) + constantOffsetOf(operand);
    }
    const uint32_t component = std::max(variable->ioMemOffset, 0) +
                               element * (isTessLevel(variable) ? 1 : NUR_CHANNEL_COUNT);
    return {component / NUR_CHANNEL_COUNT, component % NUR_CHANNEL_COUNT};
}

// A loop may lead behind the last vertex, or a variable. Code that asks how many there are may have
// made sure that it does not.
static void warnOfVertexBehind(TZC_RA_CONTEXT* ctx, uint32_t vertex, uint32_t count) {
    NUR_Shader* shader = ctx->shader;
    if (wasLegacy(shader) || std::exchange(ctx->hasMissedVertex, true) ||
        NUR_Shader_FindSymbolByNameId(shader, NUR_SYM_VARIABLE, NUR_NAME_GL_PATCH_VERTICES_IN))
        return;
    TZC_WARN(TZC_ERR_INVALID_INDEX,
             "the %s stage reads vertex %u, of which there are %u, and gets 0", stageName(shader),
             vertex, count);
}

TZC_ERR tzcRA_LowerPerVertexAttrLoad(TZC_RA_CONTEXT* ctx, NUR_Inst* inst) {
    if (!hasAttributeMemory(ctx->shader)) return TZC_ERR_INVALID_DATA;
    TZC_TRY(rewriteLoadOperands(ctx, inst));
    const Vertices vertices =
        verticesOf(ctx->shader, NUR_Operand_GetUnderlyingSymbol(inst->src[0]));
    // An evaluation stage without a control stage knows no count, and has one map.
    const uint32_t reachable = vertices.count ? vertices.count : kVerticesPerMap;
    Emitter code = Emitter::before(inst);
    if (isConstantIndex(inst->src[1]) && constantOf(inst->src[1]) >= reachable) {
        warnOfVertexBehind(ctx, constantOf(inst->src[1]), reachable);
        code.into(inst->dest).mov(0.0f);
    } else {
        Place place = findVertex(ctx, code, vertices, inst->src[1]);
        place.slot = slotOf(ctx, code, inst->src[0], inst->src[2], NUR_CHANNEL_Y);
        load(ctx, code, inst, place);
    }
    return replace(inst, code);
}

TZC_ERR tzcRA_LowerPerPatchAttrLoad(TZC_RA_CONTEXT* ctx, NUR_Inst* inst) {
    if (!hasAttributeMemory(ctx->shader)) return TZC_ERR_INVALID_DATA;
    TZC_TRY(rewriteLoadOperands(ctx, inst));
    Emitter code = Emitter::before(inst);
    // For a patch, the chip wants 1 in place of the vertex's entry in the evaluation stage, else 0.
    const uint32_t entry = ctx->shader->kind == NUR_SHADER_TE;
    const Value slot = slotOf(ctx, code, inst->src[0], inst->src[2], NUR_CHANNEL_X);
    load(ctx, code, inst, {ownPatch(ctx), entry, slot});
    return replace(inst, code);
}

// The two ids are easily mixed up.
static void warnOfPrimitiveId(TZC_RA_CONTEXT* ctx, const NUR_Operand* vertex) {
    const NUR_Symbol* input = NUR_Operand_GetUnderlyingSymbol(vertex);
    if (!input || !isNamed(input, NUR_NAME_GL_PRIMITIVE_ID) ||
        std::exchange(ctx->hasMissedVertex, true))
        return;
    TZC_WARN(TZC_ERR_INVALID_INDEX,
             "the %s stage stores to the vertex gl_PrimitiveID, and writes that of its "
             "gl_InvocationID",
             stageName(ctx->shader));
}

// An invocation writes no vertex but its own, whatever source 0 says.
TZC_ERR tzcRA_LowerAttrStore(TZC_RA_CONTEXT* ctx, NUR_Inst* inst) {
    if (!hasAttributeMemory(ctx->shader)) return TZC_ERR_INVALID_DATA;
    warnOfPrimitiveId(ctx, inst->src[0]);
    const NUR_Operand* attribute = inst->dest;
    NUR_Operand* element = inst->src[1];
    TZC_TRY(tzcRA_RewriteSrcOperand(ctx, inst, element));
    TZC_TRY(tzcRA_RewriteSrcOperand(ctx, inst, inst->src[2]));
    const Value address = NUR_Operand_IsPerPatch(attribute) ? ownPatch(ctx) : ownVertex(ctx);
    const Value value = inst->src[2];
    Emitter code = Emitter::before(inst);
    const Value slot = slotOf(ctx, code, attribute, element, NUR_CHANNEL_X);
    if (isTessLevel(NUR_Operand_GetUnderlyingSymbol(attribute))) {
        forChosenLevel(code, attribute, element, [&](uint32_t channel) {
            store(ctx, code, address, slot, value.x(), 1u << channel);
        });
    } else {
        store(ctx, code, address, slot, value, attribute->swizzle);
    }
    return replace(inst, code);
}

TZC_ERR tzcRA_LowerEmit(TZC_RA_CONTEXT* ctx, NUR_Inst* inst) {
    const NUR_Shader* shader = ctx->shader;
    if (!hasAttributeMemory(shader)) return TZC_ERR_INVALID_DATA;
    const Value vertex = chipValue(ctx, 0, NUR_CHANNEL_X);
    Emitter code = Emitter::before(inst);
    if (inst->opcode == NUR_OP_RESTART0) {
        code.into(vertex).op(NUR_OP_RESTART, {vertex});
        return replace(inst, code);
    }
    for (const uint32_t id : idsOf(shader->outputs)) {
        const NUR_Symbol* output = symbolAt(shader, id);
        // Some chips take the outputs from their registers, and then none has an offset.
        if (output->ioMemOffset >= 0 &&
            !(output->flags & (NUR_SYMFLAG_VECTORIZED_OUT | NUR_SYMFLAG_UNUSED))) {
            storeOutput(ctx, code, inst, output);
        }
    }
    const bool mayRestart = shader->flags & NUR_SHADERFLAG_RESTARTS_STRIPS;
    code.into(vertex).op(NUR_OP_EMIT, {vertex});  // whose source 1 stays empty
    if (NUR_Inst* emit = code.last()) Value(uint32_t{mayRestart}).storeIn(emit->src[2]);
    return replace(inst, code);
}

TZC_ERR tzcRA_PassPrimitiveId(TZC_RA_CONTEXT* ctx) {
    // The main function has one exit by now, its end.
    if (ctx->shader->kind == NUR_SHADER_TC) return storePrimitiveId(ctx);
    if (ctx->shader->kind != NUR_SHADER_TE) return TZC_OK;
    for (const auto& [input, color] : ctx->inputs) {
        if (input->nameId != NUR_NAME_GL_PRIMITIVE_ID || !color.isValid()) continue;
        Emitter code = Emitter::atStart(ctx->functions[0].function);
        code.into(inRegister(ctx->scratchSymbol, color.reg, NUR_TYPE_INT, NUR_SWIZZLE_ZZZZ))
            .op(NUR_OP_LOAD_ATTR, {ownPatch(ctx), 1u, kPrimitiveIdSlot});
        return code.finish();
    }
    return TZC_OK;
}

void tzcRA_MarkIoLocationsFixed(TZC_RA_CONTEXT* ctx) {
    NUR_Shader* shader = ctx->shader;
    if (!hasAttributeMemory(shader)) return;
    const bool isControl = shader->kind == NUR_SHADER_TC;
    for (const NUR_IdList* list :
         {isControl ? &shader->outputs : &shader->attributes,
          isControl ? &shader->perPatchOutputs : &shader->perPatchInputs}) {
        for (const uint32_t id : idsOf(*list)) {
            NUR_Symbol* variable = symbolAt(shader, id);
            if (variable->ioMemOffset >= 0) variable->flags |= NUR_SYMFLAG_LD_ST_ATTR;
        }
    }
}
