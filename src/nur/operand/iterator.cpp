// Walks over the operands of an instruction. What First and Next give is said in
// tzc/nur/function.h.
#include "nur/code/questions.h"

using namespace tzc;

namespace {

enum : uint32_t {
    kAtSource = 0,
    kInside = 1,   // an argument list or the modifiers of a texture load
    kIndices = 3,  // of an array operand
};

constexpr uint32_t kNotInside = 7;  // the position of an operand that lies in no other

// The next operand inside an opened source, null when none is left.
NUR_Operand* nextInside(const NUR_Operand* source, uint32_t& subIndex) {
    if (source->kind == NUR_OPND_TEXLD) {
        while (subIndex < NUR_TEXLD_SLOT_COUNT) {
            if (NUR_Operand* operand = source->texld[subIndex++]) return operand;
        }
        return nullptr;
    }
    while (source->parameters && subIndex < source->parameters->count) {
        if (NUR_Operand* operand = source->parameters->args[subIndex++]) return operand;
    }
    return nullptr;
}

void leaveSource(NUR_SrcOperandIterator* it) {
    ++it->sourceIndex;
    it->state = kAtSource;
    it->cursor = nullptr;
}

}  // namespace

void NUR_SrcOperandIterator_Init(NUR_Inst* inst, NUR_SrcOperandIterator* it) {
    NUR_SrcOperandIterator_InitWithMode(inst, it, NUR_ITERATE_ALL, 1);
}

void NUR_SrcOperandIterator_InitWithMode(NUR_Inst* inst, NUR_SrcOperandIterator* it, uint32_t mode,
                                         uint32_t skipUndefined) {
    *it = {.inst = inst, .mode = mode, .skipUndefined = skipUndefined};
}

void NUR_SrcOperandIterator_Reset(NUR_SrcOperandIterator* it) {
    NUR_SrcOperandIterator_InitWithMode(it->inst, it, it->mode, it->skipUndefined);
}

NUR_Operand* NUR_SrcOperandIterator_First(NUR_SrcOperandIterator* it) {
    NUR_SrcOperandIterator_Reset(it);
    it->sourceIndex = 1;
    return it->inst->srcCount ? it->inst->src[0] : nullptr;
}

NUR_Operand* NUR_SrcOperandIterator_Next(NUR_SrcOperandIterator* it) {
    while (it->sourceIndex < it->inst->srcCount) {
        NUR_Operand* source = it->inst->src[it->sourceIndex];
        if (it->state == kIndices) {
            if (!it->cursor) {
                leaveSource(it);
                continue;
            }
            NUR_Operand* index = it->cursor->operand;
            it->cursor = it->cursor->next;
            return index;
        }
        if (it->state == kInside) {
            if (NUR_Operand* operand = nextInside(source, it->subIndex)) return operand;
            leaveSource(it);
            continue;
        }
        const uint32_t kind = source ? source->kind : uint32_t{NUR_OPND_UNDEF};
        if ((kind == NUR_OPND_TEXLD && it->mode & NUR_ITERATE_TEXLD) ||
            (kind == NUR_OPND_PARAMETERS && it->mode & NUR_ITERATE_PARAMETERS)) {
            it->state = kInside;
            it->subIndex = 0;
            continue;
        }
        if (kind == NUR_OPND_ARRAY && it->mode & NUR_ITERATE_ARRAYS) {
            it->state = kIndices;
            it->cursor = source->indexList;
            return source->base;
        }
        leaveSource(it);
        if (source && !(kind == NUR_OPND_UNDEF && it->skipUndefined)) return source;
    }
    return nullptr;
}

void NUR_OperandIterator_Init(NUR_Inst* inst, NUR_OperandIterator* it, uint32_t mode,
                              uint32_t skipUndefined) {
    *it = {.position = kNotInside, .skipUndefined = skipUndefined};
    NUR_SrcOperandIterator_InitWithMode(inst, &it->sources, mode, skipUndefined);
}

NUR_Operand* NUR_OperandIterator_First(NUR_OperandIterator* it) {
    it->position = kNotInside;
    it->isDest = it->sources.inst->dest != nullptr;
    it->step = it->isDest ? 1 : 2;  // at 1 the first source comes next, at 2 any other
    return it->isDest ? it->sources.inst->dest : NUR_SrcOperandIterator_First(&it->sources);
}

NUR_Operand* NUR_OperandIterator_Next(NUR_OperandIterator* it) {
    it->isDest = 0;
    NUR_Operand* operand = it->step++ == 1 ? NUR_SrcOperandIterator_First(&it->sources)
                                           : NUR_SrcOperandIterator_Next(&it->sources);
    it->position = it->sources.state == kInside ? it->sources.subIndex - 1 : kNotInside;
    return operand;
}

// ---- all sources

// What the operand holds at this place, or behind it; null when that is all. Place 0 of an array is
// its base, and the indices follow.
static NUR_Operand* findInside(const NUR_Operand* source, uint32_t& place) {
    if (source->kind != NUR_OPND_ARRAY) return nextInside(source, place);
    if (!place++) return source->base;
    const NUR_OperandLink* index = source->indexList;
    for (uint32_t before = place - 2; index && before; --before) index = index->next;
    return index ? index->operand : nullptr;
}

AllSources::Found AllSources::findNext(NUR_Inst* inst, uint32_t next, uint32_t nextInside) {
    for (; next < inst->srcCount; ++next, nextInside = 0) {
        NUR_Operand* source = inst->src[next];
        const uint32_t kind = source ? source->kind : uint32_t{NUR_OPND_UNDEF};
        if (kind == NUR_OPND_TEXLD || kind == NUR_OPND_PARAMETERS || kind == NUR_OPND_ARRAY) {
            NUR_Operand* inside = findInside(source, nextInside);
            if (inside) return {inside, next, nextInside};
        } else if (kind != NUR_OPND_UNDEF) {
            return {source, next + 1, 0};
        }
    }
    return {nullptr, next, 0};
}
