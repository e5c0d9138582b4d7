// GET_SAMPLER_IDX makes a value of a sampler, so that it can be passed to a function. The chip
// knows no such values: once the function is inlined, texture reads name the sampler itself again.
//
//     GET_SAMPLER_IDX  t, maps, 2
//     MOV              s, t             the parameter
//     TEXLD            v, s, uv         becomes   TEXLD  v, maps[2], uv
//
// Each function is walked through from top to bottom. SamplerValues knows at each texture read
// which instruction has made the value, its *origin*. What hands on samplers goes at the very end,
// when nobody reads it any more.
//
// Queries of textures (GET_SAMPLER_LMM, LBS and LS) are answered on the same walk.
#include "hwpass/edit.h"
#include "hwpass/middle/sampler_queries.h"
#include "hwpass/middle/sampler_source.h"
#include "hwpass/passes.h"
#include "hwpass/walks.h"
#include "nur/emitter.h"
#include "nur/symbol/reg_symbol.h"
#include "support/map.h"
#include "tzc/nur/api.h"

using namespace tzc;

namespace {

// Whether the instruction makes a value of the sampler that its sources name.
bool givesSampler(const NUR_Inst* inst) {
    if (inst->opcode == NUR_OP_GET_SAMPLER_IDX) return true;
    const NUR_Symbol* array = inst->opcode == NUR_OP_LDARR ? uniformIn(inst->src[0]) : nullptr;
    return array && array->kind == NUR_SYM_SAMPLER && array->id != shaderOf(array)->baseSamplerId;
}

// NUR_NONE unless the instruction chooses a sampler by an ordinary register.
uint32_t choosingRegister(const NUR_Inst* inst) {
    const NUR_Symbol* index = givesSampler(inst) ? symbolIn(sourceAt(inst, 1)) : nullptr;
    return index && index->storageClass != NUR_STORAGE_ADDR_REG ? firstRegOf(index) : NUR_NONE;
}

// Copies the indexes that choose samplers. They will be read where the sampler is used, and by then
// the code, or a function that it calls, may have changed them.
TZC_ERR keepIndices(NUR_Function* function, TZC_MM* mm) {
    bool hasAny = false;
    for (const NUR_Inst* inst : instsOf(function)) hasAny |= choosingRegister(inst) != NUR_NONE;
    if (!hasAny) return TZC_OK;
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

// For each channel of a register that holds a sampler's value, its origin. This follows the code
// from top to bottom and looks at no jumps, since in no shading language does the way through the
// code decide which sampler a variable has: only an index can choose one.
//
//     GET_SAMPLER_IDX  t, maps, 2      the origin of t,
//     MOV              u, t            and of u
//     LDARR            v, maps, i      the origin of v
//     MOV              w, maps         w has none: TZC_CPP lets its readers read `maps`
//
// Legacy code that computes the number of a sampler reads the *base sampler*, which stands for all
// samplers of the shader as an array. The index is such a value, and so its origin counts:
//
//     LDARR            x, base, u      x has the origin of u,
//     TEXLD            c, base[u], uv  and so has what is read here
class SamplerValues {
  public:
    // `carriers` gets the instructions that write a sampler to a register.
    SamplerValues(const NUR_Shader* shader, Vector<NUR_Inst*>& carriers, TZC_MM* mm)
        : shader_(shader), carriers_(carriers), origins_(mm) {}

    // Null when there is none.
    const NUR_Inst* originOf(const NUR_Operand* source, uint32_t channel = NUR_CHANNEL_X) const {
        if (origins_.empty() || !namesSymbol(source->kind)) return nullptr;
        if (source->symbol->id == shader_->baseSamplerId && isIndexedByRegister(source)) {
            return origins_.get(
                keyOf(symbolAt(shader_, indexSymbolId(source)), source->indexMode - NUR_INDEX_X));
        }
        if (firstRegOf(source->symbol) == NUR_NONE) return nullptr;
        return origins_.get(keyOf(source->symbol, nurSwizzleChannel(source->swizzle, channel)));
    }

    // Copies hand a value on; whatever else is written ends it.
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
            case NUR_OP_LDARR:  // of the base sampler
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

// ---- who uses the values

// Makes a texture read name the sampler of which `origin` has made a value.
TZC_ERR _tzcVINST_PropagateSamplerIndex(const NUR_Inst* origin, NUR_Inst* read) {
    if (!uniformIn(origin->src[0])) return TZC_OK;
    Value sampler = origin->src[0];
    if (!isBuiltinType(sampler.typeId()))
        sampler = sampler.as(innermostType(functionOf(read)->shader, sampler.typeId()).typeId);
    NUR_Operand* source = read->src[0];
    const NUR_Operand texel = standsForSampler(source->symbol) ? *source : sampler.operand();
    TZC_TRY(readElement(read, source, sampler, origin->src[1]));
    source->swizzle = texel.swizzle;
    return TZC_OK;
}

TZC_ERR nameSampler(const SamplerValues& values, NUR_Inst* read) {
    const NUR_Inst* origin = values.originOf(read->src[0]);
    if (!origin) return TZC_OK;
    // Whoever reads the element that a LDARR has loaded does right: here it would be loaded again.
    if (origin->opcode == NUR_OP_LDARR && symbolIn(read->src[0]) == origin->dest->symbol)
        return TZC_OK;
    return _tzcVINST_PropagateSamplerIndex(origin, read);
}

// Makes a query, or a GET_SAMPLER_IDX, name the sampler or image that its first source is a copy
// of. These are few, so each looks back for itself. That also finds what SamplerValues does not
// know: images, and elements of a parameter that is an array.
void findSampler(NUR_Inst* inst) {
    const SamplerSource found = _tzcIMG_TraceSamplerSource(inst, inst->src[0]);
    if (!uniformIn(found.operand) || found.operand == inst->src[0]) return;
    NUR_Operand_Copy(inst->src[0], found.operand);
    if (found.index && isFirstElement(inst->src[1])) NUR_Operand_Copy(inst->src[1], found.index);
}

TZC_ERR convert(NUR_Function* function, Vector<NUR_Inst*>& carriers, TZC_MM* mm) {
    TZC_TRY(keepIndices(function, mm));
    SamplerValues values(function->shader, carriers, mm);
    for (NUR_Inst* inst : instsOf(function)) {
        if (nurOpcodeIsTextureSample(inst->opcode)) TZC_TRY(nameSampler(values, inst));
        if (queriesSampler(inst->opcode)) {
            findSampler(inst);
            if (inst->opcode != NUR_OP_GET_SAMPLER_IDX) TZC_TRY(answerQuery(inst));
        }
        TZC_TRY(values.noteWrite(inst));
    }
    return TZC_OK;
}

// ---- what hands samplers on

// How many sources read each register.
class ReaderCounts {
  public:
    ReaderCounts(const NUR_Shader* shader, TZC_MM* mm) : shader_(shader), counts_(mm) {}

    uint32_t of(const NUR_Symbol* reg) const { return counts_.get(firstRegOf(reg)); }

    // Counts the sources of an instruction, or takes them out again with a `change` of -1.
    TZC_ERR add(NUR_Inst* inst, int32_t change) {
        for (NUR_Operand* source : AllSources(inst)) {
            const NUR_Symbol* symbol = symbolIn(source);
            const bool isIndexed = symbol && isIndexedByRegister(source);
            if (isIndexed) TZC_TRY(addReg(symbolAt(shader_, indexSymbolId(source)), change));
            TZC_TRY(isIndexed || isArrayOfLoad(inst, source) ? addArray(inst, source, change)
                                                             : addReg(symbol, change));
        }
        return TZC_OK;
    }

  private:
    TZC_ERR addReg(const NUR_Symbol* symbol, int32_t change) {
        const uint32_t reg = symbol ? firstRegOf(symbol) : NUR_NONE;
        return reg == NUR_NONE ? TZC_OK : counts_.set(reg, counts_.get(reg) + change);
    }
    // The index may choose any element.
    TZC_ERR addArray(NUR_Inst* inst, NUR_Operand* array, int32_t change) {
        NUR_OperandInfo info;
        NUR_Operand_GetOperandInfo(inst, array, &info);
        if (!(info.flags & NUR_OPNDINFO_VIRREG)) return TZC_OK;
        for (uint32_t reg = info.first; reg != info.first + info.count; ++reg)
            TZC_TRY(counts_.set(reg, counts_.get(reg) + change));
        return TZC_OK;
    }

    const NUR_Shader* shader_;
    Map<uint32_t, uint32_t> counts_;
};

// Removes instructions that write a sampler's value to a register which nobody reads any more. The
// chip has no form for them, so they cannot wait for dead code elimination.
TZC_ERR dropUnread(NUR_Shader* shader, Vector<NUR_Inst*>& carriers, TZC_MM* mm) {
    if (carriers.empty()) return TZC_OK;
    ReaderCounts readers(shader, mm);
    for (NUR_Inst* inst : AllInsts(shader)) TZC_TRY(readers.add(inst, 1));
    // From the last one up, since most are read only by others further down. In a loop the reader
    // may stand above, so this goes on until nothing changes.
    for (uint32_t before = 0; before != carriers.size();) {
        before = carriers.size();
        for (uint32_t i = before; i-- > 0;) {
            NUR_Inst* carrier = carriers[i];
            if (readers.of(carrier->dest->symbol)) continue;
            TZC_TRY(readers.add(carrier, -1));
            TZC_TRY(NUR_Function_DeleteInstruction(functionOf(carrier), carrier));
            carriers.erase(i);
        }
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
    if (anyInst(shader, [](const NUR_Inst* inst) { return queriesSampler(inst->opcode); })) {
        report(worker, TZC_PASS_SPOILS_DEF_USE);
        Vector<NUR_Inst*> carriers(worker->mm);
        for (NUR_Function* function : functionsOf(shader))
            TZC_TRY(convert(function, carriers, worker->mm));
        TZC_TRY(dropUnread(shader, carriers, worker->mm));
    }
    dumpIfAsked(shader, "After Convert Virtual Instructions.");
    return TZC_OK;
}
