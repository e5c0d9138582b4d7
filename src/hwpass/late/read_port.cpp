// An instruction can read one constant register. Where its sources lie in several, all but one are
// copied to temporaries first; a copy serves the rest of its block. On newer chips only vision
// instructions with a *wide* source, four constant registers in a row, are looked at, and only in
// shaders that keep all results. Why in these alone is not known.
#include <algorithm>
#include <bit>

#include "analysis/cfg.h"
#include "hwpass/dual16.h"
#include "hwpass/edit.h"
#include "hwpass/lost_bits.h"
#include "hwpass/passes.h"
#include "hwpass/walks.h"
#include "nur/dump/trace.h"
#include "nur/shader/legacy_flags.h"
#include "support/map.h"
#include "tzc/nur/symbol.h"

using namespace tzc;

namespace {

// `a` is a uniform; `b` may be anything, or null.
bool readSameRegister(const NUR_Operand* a, const NUR_Operand* b) {
    const auto registerOf = [](const NUR_Operand* source) {
        return source->symbol->uniform->hwReg + constantOffsetOf(source);
    };
    return uniformIn(b) && !hasRunTimeIndex(a) && !hasRunTimeIndex(b) &&
           registerOf(a) == registerOf(b);
}

// How often the sources of a block read a uniform beside another constant register, and so could
// share a copy of it.
class Rivals {
  public:
    explicit Rivals(TZC_MM* mm) : ofUniform_(mm) {}

    TZC_ERR count(NUR_Inst* blockStart) {
        ofUniform_.clear();
        for (NUR_Inst* inst = blockStart; inst; inst = inst->next) {
            if (inst != blockStart && startsBlock(inst)) break;
            const NUR_Operand* previous = nullptr;
            for (const NUR_Operand* source : sourcesOf(inst)) {
                if (!uniformIn(source) || readSameRegister(source, previous)) continue;
                if (previous) {
                    TZC_TRY(add(source));
                    TZC_TRY(add(previous));
                }
                previous = source;
            }
        }
        return TZC_OK;
    }
    // Elements of an array are copied one by one.
    uint32_t of(const NUR_Operand* source) const {
        return isIndexed(source) ? 0 : ofUniform_.get(source->symbol);
    }

  private:
    TZC_ERR add(const NUR_Operand* source) {
        return ofUniform_.set(source->symbol, ofUniform_.get(source->symbol) + 1);
    }

    Map<const NUR_Symbol*, uint32_t> ofUniform_;
};

// The source for which no temporary can stand in: an image, or a wide source.
const NUR_Operand* irreplaceableSource(const NUR_Inst* inst) {
    // A temporary that names an image got it from an array of them. The register allocator lets the
    // access read the array instead, which takes the port too.
    const NUR_Operand* found = takesImage(inst->opcode) ? sourceAt(inst, 0) : nullptr;
    for (uint32_t index = 0; index < inst->srcCount; ++index) {
        const NUR_Symbol* uniform = uniformIn(inst->src[index]);
        if (uniform && (isImage(uniform) || isWideUniformSource(inst->opcode, index)))
            found = inst->src[index];
    }
    return found;
}

// In dual-16 code a copy has 16 bits, and the constant register 32. Two equal numbers would no
// longer be equal if one is read from a copy and the other from its register. So where an
// instruction finds out whether sources 0 and 1 are equal floats, both must be copies.
bool mustLoseSameBits(const NUR_Inst* inst) {
    if (!functionOf(inst)->shader->dual16Mode || inst->threadMode == NUR_THREAD_T0T1) return false;
    if (!findsEqualFloats(inst)) return false;
    const NUR_Operand *first = inst->src[0], *second = inst->src[1];
    return uniformIn(first) && uniformIn(second) && !isHighp(first) && !isHighp(second) &&
           !readSameRegister(first, second);
}

// Then another source gets the port, unless it lies in the register of one of the two, which would
// be read there as well. Or one of the two gets it, if 16 bits hold its number as it is.
const NUR_Operand* holderBesideEqualFloats(const NUR_Inst* inst) {
    for (const NUR_Operand* source : sourcesOf(inst).subspan(2)) {
        if (uniformIn(source) && !readSameRegister(source, inst->src[0]) &&
            !readSameRegister(source, inst->src[1]))
            return source;
    }
    for (const uint32_t index : {0, 1})
        if (holdsHalves(inst, inst->src[index])) return inst->src[index];
    return nullptr;
}

// The source that may read its constant register. All others get copies, but for those that lie in
// the same register. Null when none is to read one.
const NUR_Operand* holderOfPort(const NUR_Inst* inst, const Rivals& rivals) {
    if (const NUR_Operand* source = irreplaceableSource(inst)) return source;
    if (mustLoseSameBits(inst)) return holderBesideEqualFloats(inst);
    const NUR_Operand* holder = nullptr;  // that of which a copy would serve the fewest
    for (const NUR_Operand* source : sourcesOf(inst)) {
        if (uniformIn(source) && (!holder || rivals.of(source) < rivals.of(holder)))
            holder = source;
    }
    return holder;
}

class Copies {
  public:
    explicit Copies(TZC_MM* mm) : ofUniform_(mm) {}

    void forget() { ofUniform_.clear(); }
    TZC_ERR readFromCopy(NUR_Inst* inst, NUR_Operand* source);

  private:
    Map<const NUR_Symbol*, const NUR_Symbol*> ofUniform_;
};

// A constant has no precision of its own, and may need all the bits that its reader works with. A
// jump of a dual-16 shader works with 16.
uint32_t precisionOfCopy(const NUR_Inst* inst, const NUR_Operand* source) {
    if (!functionOf(inst)->shader->dual16Mode) return NUR_Operand_GetPrecision(source);
    if (isJump(inst)) return NUR_PRECISION_MEDIUM;
    return inst->threadMode == NUR_THREAD_T0T1 ? uint32_t{NUR_PRECISION_HIGH}
                                               : NUR_Operand_GetPrecision(source);
}

// The type of a copy's components. Constants of any type share a uniform when their bits are the
// same, so only the reader knows the type.
uint32_t componentTypeOfCopy(const NUR_Operand* source) {
    const uint32_t typeId = typeInfo(source).componentTypeId;
    return typeId == NUR_TYPE_FLOAT || typeId == NUR_TYPE_INT ? typeId : uint32_t{NUR_TYPE_UINT};
}

TZC_ERR Copies::readFromCopy(NUR_Inst* inst, NUR_Operand* source) {
    const uint32_t precision = precisionOfCopy(inst, source);
    const uint32_t componentTypeId = componentTypeOfCopy(source);
    const auto channelCount = static_cast<uint32_t>(
        std::bit_width(NUR_Swizzle_GetUsedChannels(NUR_ENABLE_XYZW, source->swizzle)));

    const NUR_Symbol* copy = isIndexed(source) ? nullptr : ofUniform_.get(source->symbol);
    if (!copy || copy->precision != precision ||
        builtinType(copy->typeId).channels < channelCount ||
        builtinType(copy->typeId).componentTypeId != componentTypeId) {
        const uint32_t typeId =
            vectorType(componentTypeId,
                       std::max(channelCount, NUR_Symbol_GetRegComponentCount(source->symbol)));
        Emitter code = Emitter::before(inst);
        code.setPrecision(precision);
        // The whole register is copied, so that others can read theirs from it.
        const Value whole = withoutModifiers(source).withSwizzle(NUR_TypeId_Conv2Swizzle(typeId));
        copy = code.mov(typeId, whole.as(typeId)).symbol();
        TZC_TRY(code.finish());
        if (precision == NUR_PRECISION_HIGH) code.last()->threadMode = NUR_THREAD_T0T1;
        if (!isIndexed(source)) TZC_TRY(ofUniform_.set(source->symbol, copy));
    }
    readFrom(source, copy);
    if (precision == NUR_PRECISION_HIGH) inst->threadMode = NUR_THREAD_T0T1;
    return TZC_OK;
}

}  // namespace

void TZC_READPORTFIX_GetPassProp(TZC_PASS_PROPERTY* property, void*) {
    property->memoryKind = TZC_PASS_MEMORY_PRIVATE;
    property->levelMask |= TZC_PASS_LEVEL_CODEGEN;
    property->optionKind = TZC_OPTION_RA;
}

uint32_t TZC_READPORTFIX_NeedRun(TZC_PASS_WORKER* worker) {
    return !tzcHW_HasFeature(hwConfigOf(worker), TZC_HW_MANY_CONST_READS) ||
           shaderOf(worker)->flags & kShaderKeepsResults;
}

TZC_ERR TZC_READPORTFIX_Perform(TZC_PASS_WORKER* worker) {
    NUR_Shader* shader = shaderOf(worker);
    const bool hasManyPorts = tzcHW_HasFeature(hwConfigOf(worker), TZC_HW_MANY_CONST_READS);
    // In dual-16 mode a copy can lose bits, or make its reader run twice.
    const bool choosesByRivals = !hasManyPorts && !shader->dual16Mode;
    Copies copies(worker->mm);
    Rivals rivals(worker->mm);
    bool isChanged = false;
    for (NUR_Inst* inst : AllInsts(shader)) {
        if (startsBlock(inst)) {
            copies.forget();
            if (choosesByRivals) TZC_TRY(rivals.count(inst));
        }
        if (hasManyPorts && !nurOpcodeWideUniformSource(&opcodeInfo(inst->opcode))) continue;
        const NUR_Operand* holder = holderOfPort(inst, rivals);
        const uint32_t threadMode = inst->threadMode;
        for (NUR_Operand* source : sourcesOf(inst)) {
            if (source == holder || !uniformIn(source) || readSameRegister(source, holder))
                continue;
            TZC_TRY(copies.readFromCopy(inst, source));
            isChanged = true;
        }
        // A comparison that has come to run for one thread at a time might convert its result
        // wrongly. It then only makes a mask, by which a selection picks the result.
        if (shader->dual16Mode && inst->threadMode != threadMode)
            TZC_TRY(selectAfterComparison(inst, &isChanged));
    }
    if (isChanged) {
        report(worker, TZC_PASS_SPOILS_DEF_USE);
        dumpIfVerbose(shader, "After fix const reg read port limitation");
    }
    return TZC_OK;
}
