// Takes MOVs out. There are three ways, which makesNeedless() tries in this order:
//
//     the writer of the source writes       ADD t, a, b          ADD u, a.yx, b.yx
//     the target instead                    MOV u, t.yx
//
//     the same with several writers         ADD t.x, ...         ADD u.x, ...
//                                           MUL t.y, ...         MUL u.y, ...
//                                           MOV u, t
//
//     the readers of the target read        MOV u, color         ADD o, color, b
//     the source                            ADD o, u, b
//
// All of it happens within a straight run of code, where the order of the instructions is the order
// in time. A change spoils the lists of the temps that it concerns, and these are left alone until
// the next round.
#include "config/chip.h"
#include "legacy/tree/readers.h"

using namespace tzc;
using namespace tzc::tree;

namespace {

constexpr uint32_t kMaxRounds = 4;

bool readsInPlace(const ztSL_INSTRUCTION& mov) {
    for (uint32_t position = 0; position < 4; ++position)
        if ((mov.target.enable >> position & 1) &&
            sl::componentAt(mov.source[0].swizzle, position) != position)
            return false;
    return true;
}

bool isPlainTemp(const sl::Source& source) {
    return source.isTemp() && !source.isIndexed() && !source.offset();
}

// The first way asks it of the MOV's source, and the other two of its target. Nothing is known to
// need that: it is so that programs stay as they are.
bool isUntouchable(const ztLINKTREE_TEMP& temp) {
    return temp.variable && (temp.variable->flags & ztVARIABLE_FLAG_LOCAL);
}

bool hasOneItem(const ztLINKTREE_ITEM* list) {
    return list && !list->next;
}

// Whether it may as well write another temp of this format. Nothing is known to keep a read of
// memory or GET_SAMPLER_IDX from that: they are left out so that programs stay as they are.
bool canRetarget(const ztLINKTREE* tree, uint32_t index, uint32_t format) {
    const ztSL_INSTRUCTION& inst = tree->shader->code[index];
    return !tree->codeArray[index].isGrouped() && sl::roleOf(inst) == sl::Role::Written &&
           !sl::hasFlag(inst, sl::kReadsMemory) && inst.target.format == format &&
           inst.target.condition == ztSL_ALWAYS && !inst.target.packedCount &&
           !inst.source[0].packedCount && inst.opcode != ztSL_GET_SAMPLER_IDX;
}

// With another first source, a lone comparison and the one beside it might become a select.
bool mightFindPartner(const ztLINKTREE* tree, uint32_t index) {
    const auto code = codeOf(tree->shader);
    const auto isLike = [&](uint32_t other) {
        return other < code.size() && code[other].opcode == code[index].opcode &&
               code[other].target.index == code[index].target.index;
    };
    return (code[index].opcode == ztSL_SET || code[index].opcode == ztSL_CMP) &&
           sl::isZeroTest(code[index].target.condition) && !tree->codeArray[index].isGrouped() &&
           (isLike(index - 1) || isLike(index + 1));
}

// The temp that the MOV reads, if nothing else reads or sees it.
const ztLINKTREE_TEMP* sourceOnlyFor(const ztLINKTREE* tree, const ztSL_INSTRUCTION& mov) {
    if (!isPlainTemp(sl::sourceOf(mov, 0))) return nullptr;
    const ztLINKTREE_TEMP& temp = tree->tempArray[mov.source[0].index];
    return temp.isPrivate() && hasOneItem(temp.users) && temp.definitions ? &temp : nullptr;
}

enum class Access {
    Read,
    Write
};

bool touches(const ztLINKTREE* tree, uint32_t index, uint32_t temp, Access access) {
    for (const sl::TempUse& use : sl::tempsOf(tree->shader->code[index])) {
        if (use.role == sl::Role::Named) continue;
        const bool isIndex =
            use.place >= sl::Place::Source0Index && use.place <= sl::Place::TargetIndex;
        const auto [first, end] = isIndex ? TempRange{use.temp, use.temp + 1} : rangeOf(tree, use);
        if (temp < first || temp >= end) continue;
        if (access == Access::Write ? !isIndex && use.isWritten() : isIndex || use.isRead())
            return true;
    }
    return false;
}

// Whether an instruction in [first, end) does so. The temp's lists tell, but they begin at the end
// of the code. So where the end is far, and the few instructions are close together, these are
// looked at themselves.
bool isTouched(const ztLINKTREE* tree, uint32_t temp, uint32_t first, uint32_t end, Access access) {
    constexpr uint32_t kClose = 4, kFar = 256;
    const ztLINKTREE_TEMP& lists = tree->tempArray[temp];
    if (end - first > kClose || tree->codeCount - end < kFar)
        return hasInstructionIn(access == Access::Write ? lists.definitions : lists.users, first,
                                end);
    while (first < end && !touches(tree, first, temp, access)) ++first;
    return first < end;
}
bool isRead(const ztLINKTREE* tree, uint32_t temp, uint32_t first, uint32_t end) {
    return isTouched(tree, temp, first, end, Access::Read);
}
bool isWritten(const ztLINKTREE* tree, uint32_t temp, uint32_t first, uint32_t end) {
    return isTouched(tree, temp, first, end, Access::Write);
}

// The first way: the writer stands right before the MOV.
bool ztLINKTREE_FoldMovIntoWriter(const ztLINKTREE* tree, uint32_t index) {
    const ztSL_INSTRUCTION& mov = tree->shader->code[index];
    const ztLINKTREE_TEMP* source = sourceOnlyFor(tree, mov);
    if (!source || isUntouchable(*source) || !index ||
        !ztLINKTREE_IsStraightRange(tree, index - 1, index) ||
        !isWritten(tree, mov.source[0].index, index - 1, index) ||
        !canRetarget(tree, index - 1, mov.target.format))
        return false;
    // Some expansions cannot bear an instruction that reads its own target.
    if (isRead(tree, mov.target.index, index - 1, index)) return false;
    ztSL_INSTRUCTION& writer = tree->shader->code[index - 1];
    const uint32_t swizzle = mov.source[0].swizzle;
    if (sl::componentsRead(swizzle, mov.target.enable) != writer.target.enable) return false;
    if (!readsInPlace(mov)) {
        if (!sl::hasFlag(writer, sl::kPerComponent)) return false;
        for (const uint32_t which : {0, 1})
            if (const sl::Source old = sl::sourceOf(writer, which); old.kind && !old.isConstant())
                sl::setSource(writer, which, old.swizzled(swizzle));
    }
    writer.target = mov.target;
    return true;
}

// The second way: there are several writers, or other instructions between them and the MOV. The
// writers keep their precision, so it must be that of the target already.
bool ztLINKTREE_RenameMovSource(const ztLINKTREE* tree, uint32_t index) {
    const ztSL_INSTRUCTION& mov = tree->shader->code[index];
    const ztLINKTREE_TEMP* source = sourceOnlyFor(tree, mov);
    if (!source || !readsInPlace(mov) || source->usage != mov.target.enable) return false;
    uint32_t first = index;
    for (const ztLINKTREE_ITEM* writer : Chain(source->definitions)) {
        first = writer->index;
        if (!ztLINKTREE_IsStraightRange(tree, first, index) ||
            !canRetarget(tree, first, mov.target.format) ||
            tree->shader->code[first].target.precision != mov.target.precision)
            return false;
    }
    if (isRead(tree, mov.target.index, first, index)) return false;
    for (const ztLINKTREE_ITEM* writer : Chain(source->definitions))
        tree->shader->code[writer->index].target.index = mov.target.index;
    return true;
}

// The third way.
bool forwardMovSource(const ztLINKTREE* tree, uint32_t index) {
    const ztSL_INSTRUCTION& mov = tree->shader->code[index];
    const ztLINKTREE_TEMP& target = tree->tempArray[mov.target.index];
    const sl::Source source = sl::sourceOf(mov, 0);
    if (!target.isPrivate() || !target.users) return false;
    if (source.isTemp() ? !isPlainTemp(source) || tree->tempArray[source.index].isArgument()
                        : !source.isUniform() && source.kind != ztSL_KIND_ATTRIBUTE)
        return false;
    for (const ztLINKTREE_ITEM* user : Chain(target.users)) {
        const ztSL_INSTRUCTION& reader = tree->shader->code[user->index];
        if (!ztLINKTREE_IsStraightRange(tree, index, user->index) ||
            !readsAsSource(reader, mov.target.index, mov.target.format, mov.target.enable))
            return false;
        if ((!source.isTemp() && !takesAnySource(reader)) || mightFindPartner(tree, user->index))
            return false;
        // A constant may need a constant register too, and an instruction reads only one. This only
        // saves a copy: the code generator makes one wherever there are two, as of two uniforms.
        if (source.isUniform() && (reader.source[0].kind == ztSL_KIND_CONSTANT ||
                                   reader.source[1].kind == ztSL_KIND_CONSTANT))
            return false;
    }
    // The list begins with the last reader.
    const uint32_t end = tree->codeArray[target.users->index].groupEnd;
    if (source.isTemp() && isWritten(tree, source.index, index, end)) return false;
    replaceReads(tree, mov.target.index, source);
    return true;
}

// Whether one of the three ways has left the MOV without a purpose. The first works even if others
// write the target too. The other two need the MOV to be its only writer.
bool makesNeedless(const ztLINKTREE* tree, uint32_t index) {
    if (ztLINKTREE_FoldMovIntoWriter(tree, index)) return true;
    const sl::Source source = sl::sourceOf(tree->shader->code[index], 0);
    const ztLINKTREE_TEMP& target = tree->tempArray[tree->shader->code[index].target.index];
    if (isUntouchable(target) || target.isArgument() || !hasOneItem(target.definitions) ||
        source.isIndexed())
        return false;
    return ztLINKTREE_RenameMovSource(tree, index) || forwardMovSource(tree, index);
}

ztSTATUS removeMoves(const ztLINKTREE* tree, bool* changed) {
    sl::Scratch<bool> isSpoiled;
    TZC_TRY(isSpoiled.grow(tree->tempCount));
    for (uint32_t index = 0; index < tree->codeCount; ++index) {
        ztSL_INSTRUCTION& mov = tree->shader->code[index];
        if (!isPlainMov(mov)) continue;
        const sl::Source source = sl::sourceOf(mov, 0);
        const uint32_t to = mov.target.index;
        const uint32_t from = source.isTemp() ? source.number() : to;
        if (isSpoiled[to] || isSpoiled[from] || (source.isTemp() && from == to)) continue;
        if (!makesNeedless(tree, index)) continue;
        mov = {};
        isSpoiled[to] = isSpoiled[from] = *changed = true;
    }
    return ztSTATUS_OK;
}

}  // namespace

ztSTATUS ztLINKTREE_Optimize(ztLINKTREE* tree) {
    tree->isOptimized = true;
    // A debugger would miss the variables that they write.
    if (tree->shader->debugInfo && usesFullLinker(&tree->hwCaps)) return ztSTATUS_OK;
    for (uint32_t round = 0; round < kMaxRounds; ++round) {
        bool changed = false;
        TZC_TRY(removeMoves(tree, &changed));
        if (!changed) break;
        TZC_TRY(refresh(tree));
    }
    return ztSTATUS_OK;
}
