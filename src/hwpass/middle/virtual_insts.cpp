// Four instructions that no chip has. GET_SAMPLER_IDX makes a value of a sampler, so that it can be
// passed to a function; once that is inlined, whoever samples with the value names the sampler
// itself. The three queries read uniforms that the driver fills for each sampler.
//
//     GET_SAMPLER_IDX  t, maps, 2
//     TEXLD            v, t, uv           becomes   TEXLD  v, maps[2], uv
//
// The *base sampler* stands for all samplers of the shader, as an array that a number indexes.
#include "hwpass/middle/samplers.h"
#include "hwpass/passes.h"
#include "hwpass/walks.h"
#include "nur/emitter.h"
#include "nur/symbol/names.h"
#include "nur/symbol/reg_symbol.h"
#include "support/map.h"
#include "tzc/nur/api.h"

using namespace tzc;

namespace {

bool isQuery(uint32_t opcode) {
    return opcode >= NUR_OP_GET_SAMPLER_LMM && opcode <= NUR_OP_GET_SAMPLER_LS;
}
bool isVirtual(const NUR_Inst* inst) {
    return inst->opcode == NUR_OP_GET_SAMPLER_IDX || isQuery(inst->opcode);
}
// An index of 0 leaves the choice to the sampler operand's own.
bool choosesElement(const NUR_Operand* index) {
    return index && index->kind != NUR_OPND_UNDEF &&
           (index->kind != NUR_OPND_IMMEDIATE || index->immediate);
}

// ---- indices

// Makes a source of `inst` read the element of `array` that `index` chooses. From the low level on
// no operand has an index register: the element is loaded.
TZC_ERR readElement(NUR_Inst* inst, NUR_Operand* source, Value array, const NUR_Operand* index) {
    NUR_Shader* shader = functionOf(inst)->shader;
    if (!choosesElement(index)) {
        array.storeIn(source);
        return TZC_OK;
    }
    Emitter code = Emitter::before(inst);
    Value position = Value(index).x();
    const bool isKnown = NUR_Operand_IsConstOrInitUniform(index);
    if (isKnown || shader->level < NUR_LEVEL_MIDDLE_LOWERED) {
        const bool isPlainRegister = symbolIn(index) && index->symbol->kind == NUR_SYM_VIRREG &&
                                     !isIndexed(index) && !index->modifier;
        if (!isKnown && !isPlainRegister)
            position = code.mov(typeInfo(index).componentTypeId, position);
        TZC_TRY(code.finish());
        array.storeIn(source);
        return NUR_Operand_SetRelIndexingFromOperand(shader, source, &position.operand());
    }
    // Where registers are allocated in NUR, LDARR takes its index from an address register.
    const bool isAddress = symbolIn(index) && index->symbol->storageClass == NUR_STORAGE_ADDR_REG;
    if (shader->state->isNewRegAlloc && !isAddress) {
        position = code.op(NUR_OP_MOVA, typeInfo(index).componentTypeId, {position});
        if (code.last()) position.symbol()->storageClass = NUR_STORAGE_ADDR_REG;
    }
    const Value element =
        code.op(NUR_OP_LDARR, array.typeId(), {array.withSwizzle(NUR_SWIZZLE_XYZW), position});
    TZC_TRY(code.finish());
    element.storeIn(source);
    return TZC_OK;
}

// ---- samplers as values
//
// By what a texture read or a query names its sampler, and how convert() makes it name that itself.
// The *origin* is the instruction that has made the value, which SamplerValues finds.
//
//     first source                    texture read             query
//     a value of GET_SAMPLER_IDX      reads as the origin      reads as the origin
//     an element, loaded by LDARR     stays as it is           findSampler()
//     a copy of such an element       reads as the origin      reads as the origin
//     a copy of the sampler itself    is left to TZC_CPP       findSampler()

// Whether the instruction makes a value of the sampler that its sources name.
bool givesSampler(const NUR_Inst* inst) {
    if (inst->opcode == NUR_OP_GET_SAMPLER_IDX) return true;
    const NUR_Symbol* array = inst->opcode == NUR_OP_LDARR ? uniformIn(inst->src[0]) : nullptr;
    return array && array->kind == NUR_SYM_SAMPLER && array->id != shaderOf(array)->baseSamplerId;
}

// For each channel of a register that holds a sampler, the instruction that it comes from. This
// follows the code from top to bottom and looks at no jumps, since in no shading language does the
// way through the code decide which sampler a variable has: only an index can choose one.
//
//     GET_SAMPLER_IDX  t, maps, 2      t comes from here,
//     MOV              u, t            and so does u,
//     LDARR            v, base, u      and v: the base sampler gives the sampler that u stands for
//     MOV              w, maps         w comes from none
class SamplerValues {
  public:
    // `carriers` gets the instructions that write a sampler to a register.
    SamplerValues(const NUR_Shader* shader, Vector<NUR_Inst*>& carriers, TZC_MM* mm)
        : shader_(shader), carriers_(carriers), origins_(mm) {}

    const NUR_Inst* originOf(const NUR_Operand* source, uint32_t channel = NUR_CHANNEL_X) const {
        if (origins_.empty() || !namesSymbol(source->kind)) return nullptr;
        if (source->symbol->id == shader_->baseSamplerId && isIndexedByRegister(source)) {
            return origins_.get(
                keyOf(symbolAt(shader_, indexSymbolId(source)), source->indexMode - NUR_INDEX_X));
        }
        if (firstRegOf(source->symbol) == NUR_NONE) return nullptr;
        return origins_.get(keyOf(source->symbol, nurSwizzleChannel(source->swizzle, channel)));
    }

    // Copies hand a sampler on; whatever else is written ends it.
    TZC_ERR noteWrite(NUR_Inst* inst) {
        const NUR_Symbol* dest = symbolIn(inst->dest);
        if (!dest || firstRegOf(dest) == NUR_NONE) return TZC_OK;
        bool carriesOne = false;
        // All are found before any is noted, since a MOV may read the register that it writes.
        const NUR_Inst* written[NUR_CHANNEL_COUNT];
        for (uint32_t channel = 0; channel < NUR_CHANNEL_COUNT; ++channel)
            written[channel] = originOfResult(inst, channel);
        for (uint32_t channel = 0; channel < NUR_CHANNEL_COUNT; ++channel) {
            if (!nurEnableHas(inst->dest->swizzle, channel)) continue;
            if (written[channel]) {
                TZC_TRY(origins_.set(keyOf(dest, channel), written[channel]));
                carriesOne = true;
            } else {
                origins_.erase(keyOf(dest, channel));
            }
        }
        return carriesOne ? carriers_.push(inst) : TZC_OK;
    }

  private:
    const NUR_Inst* originOfResult(const NUR_Inst* inst, uint32_t channel) const {
        if (givesSampler(inst)) return inst;
        switch (inst->opcode) {
            case NUR_OP_MOV:
            case NUR_OP_MOVA:
                return originOf(inst->src[0], channel);
            case NUR_OP_LDARR:  // the base sampler takes a sampler's value for its index
                return originOf(inst->src[1]);
            default:
                return nullptr;
        }
    }
    static uint32_t keyOf(const NUR_Symbol* reg, uint32_t channel) {
        return firstRegOf(reg) * NUR_CHANNEL_COUNT + channel;
    }

    const NUR_Shader* shader_;
    Vector<NUR_Inst*>& carriers_;
    Map<uint32_t, const NUR_Inst*> origins_;
};

// Removes instructions that hand on a sampler which nobody reads any more. The chip has no form for
// them, so they cannot wait for dead code elimination.
TZC_ERR dropUnread(NUR_Shader* shader, Vector<NUR_Inst*>& carriers, TZC_MM* mm) {
    if (carriers.empty()) return TZC_OK;
    Map<uint32_t, uint32_t> readers(mm);
    const auto addReaders = [&](const NUR_Symbol* symbol, uint32_t count) {
        const uint32_t reg = symbol ? firstRegOf(symbol) : NUR_NONE;
        return reg == NUR_NONE ? TZC_OK : readers.set(reg, readers.get(reg) + count);
    };
    // An index may choose any element.
    const auto addArrayReaders = [&](NUR_Inst* inst, NUR_Operand* array, uint32_t count) {
        NUR_OperandInfo info;
        NUR_Operand_GetOperandInfo(inst, array, &info);
        if (!(info.flags & NUR_OPNDINFO_VIRREG)) return TZC_OK;
        for (uint32_t reg = info.first; reg != info.first + info.count; ++reg)
            TZC_TRY(readers.set(reg, readers.get(reg) + count));
        return TZC_OK;
    };
    const auto addSources = [&](NUR_Inst* inst, uint32_t count) {
        for (NUR_Operand* source : AllSources(inst)) {
            const bool isArray =
                isArrayOfLoad(inst, source) || (symbolIn(source) && isIndexedByRegister(source));
            TZC_TRY(isArray ? addArrayReaders(inst, source, count)
                            : addReaders(symbolIn(source), count));
            if (symbolIn(source) && isIndexedByRegister(source))
                TZC_TRY(addReaders(symbolAt(shader, indexSymbolId(source)), count));
        }
        return TZC_OK;
    };
    for (NUR_Inst* inst : AllInsts(shader)) TZC_TRY(addSources(inst, 1));
    // From the last one up, since most are read only by others further down. In a loop the reader
    // may stand above, so this goes on until nothing changes.
    for (uint32_t before = 0; before != carriers.size();) {
        before = carriers.size();
        for (uint32_t i = before; i-- > 0;) {
            NUR_Inst* carrier = carriers[i];
            if (readers.get(firstRegOf(carrier->dest->symbol))) continue;
            TZC_TRY(addSources(carrier, -1));
            TZC_TRY(NUR_Function_DeleteInstruction(functionOf(carrier), carrier));
            carriers.erase(i);
        }
    }
    return TZC_OK;
}

// NUR_NONE unless the instruction chooses a sampler by an ordinary register.
uint32_t choosingRegister(const NUR_Inst* inst) {
    const NUR_Symbol* index = givesSampler(inst) ? symbolIn(sourceAt(inst, 1)) : nullptr;
    return index && index->storageClass != NUR_STORAGE_ADDR_REG ? firstRegOf(index) : NUR_NONE;
}

// Copies the indexes that choose samplers. They will be read where the sampler is used, and by then
// the code, or a function that it calls, may have changed them.
TZC_ERR keepIndices(NUR_Function* function, TZC_MM* mm) {
    Set<uint32_t> writtenLater(mm);
    bool callsLater = false;
    for (NUR_Inst* inst = lastInst(function); inst; inst = inst->prev) {
        callsLater |= inst->opcode == NUR_OP_CALL;
        if (symbolIn(inst->dest) && firstRegOf(inst->dest->symbol) != NUR_NONE)
            TZC_TRY(writtenLater.set(firstRegOf(inst->dest->symbol)));
        const uint32_t reg = choosingRegister(inst);
        if (reg == NUR_NONE || !(callsLater || writtenLater.contains(reg))) continue;
        NUR_Operand* index = inst->src[1];
        Emitter code = Emitter::before(inst);
        const Value copy = code.mov(typeInfo(index).componentTypeId, Value(index).x());
        TZC_TRY(code.finish());
        copy.storeIn(index);
    }
    return TZC_OK;
}

// Makes a query, or a GET_SAMPLER_IDX, name the sampler or image that its first source has been
// copied or loaded from. This looks backwards from there.
void findSampler(NUR_Inst* inst) {
    const SamplerSource found = _tzcIMG_TraceSamplerSource(inst, inst->src[0]);
    if (!uniformIn(found.operand) || found.operand == inst->src[0]) return;
    NUR_Operand_Copy(inst->src[0], found.operand);
    if (found.index && !choosesElement(inst->src[1])) NUR_Operand_Copy(inst->src[1], found.index);
}

// Makes the user of a value name the sampler of which `origin` has made that value.
TZC_ERR _tzcVINST_PropagateSamplerIndex(const NUR_Inst* origin, NUR_Inst* user) {
    if (!uniformIn(origin->src[0])) return TZC_OK;
    if (nurOpcodeIsTextureSample(user->opcode)) {
        Value sampler = origin->src[0];
        if (!isBuiltinType(sampler.typeId())) {
            sampler = sampler.as(innermostType(functionOf(user)->shader, sampler.typeId()).typeId);
        }
        return readElement(user, user->src[0], sampler, origin->src[1]);
    }
    NUR_Operand_Copy(user->src[0], origin->src[0]);
    NUR_Operand_Copy(user->src[1], origin->src[1]);
    return TZC_OK;
}

// ---- queries

// A uniform that is made beside each sampler that is queried, and called after it.
struct Companion {
    const char* suffix;
    uint32_t kind;
};
// What the driver tells of a texture, in the order of the opcodes: the least and the greatest level
// of detail (LMM), its size (LBS), and how many levels and samples it has (LS).
constexpr Companion kCompanions[] = {
    {"$LodMinMax", NUR_UNIFORM_LOD_MIN_MAX},
    {"$LevelBaseSize", NUR_UNIFORM_LEVEL_BASE_SIZE},
    {"LevelsSamples", NUR_UNIFORM_LEVELS_SAMPLES},
};

// Lets the companion and the sampler's record name each other.
void recordCompanion(NUR_Symbol* sampler, const NUR_Symbol* companion) {
    companion->uniform->linkedSymbol = sampler->id;
    const uint32_t kind = companion->storageClass;
    if (isImage(sampler)) {
        if (kind == NUR_UNIFORM_LEVEL_BASE_SIZE)
            sampler->uniform->image.companionId = companion->id;
        return;
    }
    auto& record = sampler->uniform->sampler;
    (kind == NUR_UNIFORM_LOD_MIN_MAX       ? record.lodMinMaxId
     : kind == NUR_UNIFORM_LEVEL_BASE_SIZE ? record.levelBaseSizeId
                                           : record.levelsSamplesId) = companion->id;
}

// Finds or makes the uniform that answers the query.
TZC_ERR getCompanion(NUR_Shader* shader, NUR_Symbol* sampler, const NUR_Inst* query,
                     NUR_Symbol** outCompanion) {
    const Companion& wanted = kCompanions[query->opcode - NUR_OP_GET_SAMPLER_LMM];
    const bool isFloat =
        wanted.kind == NUR_UNIFORM_LOD_MIN_MAX && typeInfo(query->dest).flags & NUR_BUILTIN_FLOAT;
    uint32_t typeId = isFloat ? NUR_TYPE_FLOAT_X4 : NUR_TYPE_INT_X4;
    if (typeAt(shader, sampler->typeId)->kind == NUR_TYPEKIND_ARRAY) {
        TZC_TRY(NUR_Shader_AddArrayType(shader, typeId, elementCountOf(sampler), 0, &typeId));
    }
    uint32_t nameId, id;
    TZC_TRY(addFormattedString(shader, &nameId, "%s%s", textAt(shader, sampler->nameId),
                               wanted.suffix));
    // One suffix has no "$", so the shader may have a uniform of its own that is called so.
    const NUR_Symbol* present = NUR_Shader_FindSymbolByNameId(shader, NUR_SYM_UNIFORM, nameId);
    if (present && present->storageClass != wanted.kind)
        TZC_TRY(addFormattedString(shader, &nameId, "%s$%s", textAt(shader, sampler->nameId),
                                   wanted.suffix));
    const TZC_ERR err = NUR_Shader_AddSymbol(shader, NUR_SYM_UNIFORM, nameId,
                                             typeAt(shader, typeId), wanted.kind, &id);
    if (err && err != TZC_ERR_ALREADY_PRESENT) return err;
    NUR_Symbol* companion = *outCompanion = symbolAt(shader, id);
    if (err) return TZC_OK;
    companion->precision = NUR_PRECISION_MEDIUM;
    companion->flags |= NUR_SYMFLAG_COMPILER_GEN;
    companion->addressSpace = NUR_ADDRSPACE_CONSTANT;
    companion->qualifier |= NUR_QUALIFIER_CONST;
    recordCompanion(sampler, companion);
    return TZC_OK;
}

// Replaces a query by a read of the uniform that answers it. A query whose sampler is still a
// parameter waits for the pass's next run, after more inlining.
TZC_ERR convertQuery(NUR_Shader* shader, NUR_Inst* query) {
    findSampler(query);
    NUR_Symbol* sampler = uniformIn(query->src[0]);
    if (!sampler || sampler->kind == NUR_SYM_UNIFORM || sampler->id == shader->baseSamplerId)
        return TZC_OK;
    // For an image the driver answers only queries of the size. All others ask for its texture.
    if (isImage(sampler) && query->opcode != NUR_OP_GET_SAMPLER_LBS)
        TZC_TRY(getTextureAlone(sampler, &sampler));
    // Variables of one binding share the uniforms, since the driver knows one set for each binding.
    sampler = ownerOfCompanions(sampler);
    NUR_Symbol* companion;
    TZC_TRY(getCompanion(shader, sampler, query, &companion));

    const NUR_BuiltinTypeInfo& type = innermostType(shader, companion->typeId);
    NUR_Operand element = Value(companion, type.typeId).operand();
    if (!choosesElement(query->src[1])) element.indexWord = query->src[0]->indexWord;
    TZC_TRY(readElement(query, query->src[0], &element, query->src[1]));
    // The first query of the levels of detail has decided whether the uniform holds floats.
    const bool isAlike = !((type.flags ^ typeInfo(query->dest).flags) & NUR_BUILTIN_FLOAT);
    query->opcode =
        isAlike || query->opcode != NUR_OP_GET_SAMPLER_LMM ? NUR_OP_MOV : NUR_OP_CONVERT;
    NUR_Inst_SetSrcNum(query, 1);
    return TZC_OK;
}

// One walk names the samplers where they are used, and answers the queries. What has carried a
// sampler there still stands then, until dropUnread() takes it out after the last function.
TZC_ERR convert(NUR_Function* function, Vector<NUR_Inst*>& carriers, TZC_MM* mm) {
    for (const NUR_Inst* inst : instsOf(function)) {
        if (choosingRegister(inst) == NUR_NONE) continue;
        TZC_TRY(keepIndices(function, mm));
        break;
    }
    SamplerValues values(function->shader, carriers, mm);
    for (NUR_Inst* inst : instsOf(function)) {
        const bool takesSampler = isQuery(inst->opcode) || nurOpcodeIsTextureSample(inst->opcode);
        const NUR_Inst* origin = takesSampler ? values.originOf(inst->src[0]) : nullptr;
        // Right as it is: readElement() would load the same once more.
        const bool isLoadedElement = origin && origin->opcode == NUR_OP_LDARR &&
                                     symbolIn(inst->src[0]) == origin->dest->symbol;
        if (origin && !isLoadedElement) TZC_TRY(_tzcVINST_PropagateSamplerIndex(origin, inst));
        if (inst->opcode == NUR_OP_GET_SAMPLER_IDX) findSampler(inst);
        if (isQuery(inst->opcode)) TZC_TRY(convertQuery(function->shader, inst));
        TZC_TRY(values.noteWrite(inst));
    }
    return TZC_OK;
}

}  // namespace

void TZC_VINSTCONV_GetPassProp(TZC_PASS_PROPERTY* property, void*) {
    property->memoryKind = TZC_PASS_MEMORY_ARENA;
    property->levelMask |= TZC_PASS_LEVEL_MIDDLE | TZC_PASS_LEVEL_LOW;
}

uint32_t TZC_VINSTCONV_NeedRun(TZC_PASS_WORKER*) {
    return 1;
}

TZC_ERR TZC_VINSTCONV_Perform(TZC_PASS_WORKER* worker) {
    NUR_Shader* shader = shaderOf(worker);
    dumpIfAsked(shader, "Before Convert Virtual Instructions.");
    if (anyInst(shader, isVirtual)) {
        report(worker, TZC_PASS_SPOILS_DEF_USE);
        Vector<NUR_Inst*> carriers(worker->mm);
        for (NUR_Function* function : functionsOf(shader))
            TZC_TRY(convert(function, carriers, worker->mm));
        TZC_TRY(dropUnread(shader, carriers, worker->mm));
    }
    dumpIfAsked(shader, "After Convert Virtual Instructions.");
    return TZC_OK;
}
