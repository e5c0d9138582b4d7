// Three walks over the operands of an instruction:
//
//     NUR_SrcOperandIterator    the sources. The first comes as it is; the others are opened where
//                               the mode says so, and what they hold comes in their place
//     NUR_OperandIterator       the destination, and then the same
//     AllSources                the sources that are given, each opened (nur/code/questions.h)
#include "nur/code/questions.h"

using namespace tzc;

namespace {

// Where a NUR_SrcOperandIterator stands.
enum : uint32_t {
    kAtSource = 0,
    kInside = 1,   // an argument list or the modifiers of a texture load
    kIndices = 3,  // of an array operand
};

// The steps of a NUR_OperandIterator, which goes on counting from the second one.
enum : uint32_t {
    kFirstSourceNext = 1,
    kOtherSourceNext = 2,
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
    NUR_SrcOperandIterator_InitWithMode(inst, it, NUR_ITERATE_ALL, /*skipUndefined=*/1);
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
    it->step = it->isDest ? kFirstSourceNext : kOtherSourceNext;
    return it->isDest ? it->sources.inst->dest : NUR_SrcOperandIterator_First(&it->sources);
}

NUR_Operand* NUR_OperandIterator_Next(NUR_OperandIterator* it) {
    it->isDest = 0;
    NUR_Operand* operand = it->step++ == kFirstSourceNext
                               ? NUR_SrcOperandIterator_First(&it->sources)
                               : NUR_SrcOperandIterator_Next(&it->sources);
    it->position = it->sources.state == kInside ? it->sources.subIndex - 1 : kNotInside;
    return operand;
}

// ---- all sources

// What the source holds at this place, or behind it; null when that is all. `place` then is the
// next one. An array has its base at place 0, and its indices from place 1 on.
static NUR_Operand* findInside(const NUR_Operand* source, uint32_t& place) {
    if (source->kind != NUR_OPND_ARRAY) return nextInside(source, place);
    const uint32_t wanted = place++;
    if (wanted == 0) return source->base;
    const NUR_OperandLink* index = source->indexList;
    for (uint32_t i = 1; index && i < wanted; ++i) index = index->next;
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
