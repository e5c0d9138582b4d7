// What of a stage is needed. Outputs and instructions with a side effect are; whatever is needed
// keeps all that it reads, a needed temp all its writers, and a group stays or goes whole.
#include <utility>

#include "config/patch_ids.h"
#include "legacy/tree/tree.h"
#include "tzc/legacy/link.h"
#include "tzc/options.h"

using namespace tzc;
using namespace tzc::tree;

namespace {

// Follows the flow of values backwards from what it is given.
class Sources {
  public:
    explicit Sources(ztLINKTREE* tree) : tree_(tree) {}

    ztSTATUS prepare() {
        TZC_TRY(hasInstruction_.grow(tree_->codeCount));
        TZC_TRY(hasTemp_.grow(tree_->tempCount));
        return queue_.grow(tree_->tempCount);
    }
    void addTemp(uint32_t temp) {
        if (!std::exchange(hasTemp_[temp], true)) queue_[queued_++] = temp;
    }
    void addGroup(uint32_t member) {
        if (hasInstruction_[member]) return;
        const ztLINKTREE_CODE& entry = tree_->codeArray[member];
        for (uint32_t index = entry.groupStart; index < entry.groupEnd; ++index) {
            hasInstruction_[index] = true;
            for (const sl::TempUse& use : sl::tempsOf(tree_->shader->code[index])) {
                if (!use.isRead()) continue;
                const auto [first, end] = rangeOf(tree_, use);
                for (uint32_t temp = first; temp < end; ++temp) addTemp(temp);
            }
        }
    }
    void close() {
        while (queued_)
            for (const ztLINKTREE_ITEM* writer :
                 Chain(tree_->tempArray[queue_[--queued_]].definitions))
                addGroup(writer->index);
    }

    bool hasTemp(uint32_t temp) const { return hasTemp_[temp]; }
    bool hasInstruction(uint32_t index) const { return hasInstruction_[index]; }
    bool hasAttribute(uint32_t position) const {
        for (const ztLINKTREE_ITEM* user : Chain(tree_->attributeArray[position].users))
            if (hasInstruction_[user->index]) return true;
        return false;
    }

  private:
    ztLINKTREE* tree_;
    sl::Scratch<bool> hasInstruction_;
    sl::Scratch<bool> hasTemp_;
    sl::Scratch<uint32_t> queue_;
    uint32_t queued_ = 0;
};

// Its real body, which reads the arguments, comes later.
bool isOpaque(const ztFUNCTION* function) {
    return !function->codeLength || sl::isFromBuiltinLibrary(function) ||
           (function->flags & (ztFUNCTION_FLAG_INTRINSIC | ztFUNCTION_FLAG_EXTERN)) ||
           sl::nameOf(function).starts_with("kex_intrinsic_");
}

void addRoots(const ztLINKTREE* tree, Sources& needed) {
    for (uint32_t number = 0; number < tree->tempCount; ++number) {
        const ztLINKTREE_TEMP& temp = tree->tempArray[number];
        if (temp.isOutput || (temp.function && isOpaque(temp.function))) needed.addTemp(number);
    }
    for (uint32_t index = 0; index < tree->codeCount; ++index)
        if (sl::hasFlag(tree->shader->code[index], sl::kSideEffect)) needed.addGroup(index);
}

void markAllLive(ztLINKTREE* tree, uint32_t deadAttributeFlags) {
    for (const ztATTRIBUTE* attribute : attributesOf(tree->shader))
        if (!(attribute->flags & deadAttributeFlags))
            tree->attributeArray[attribute->index].inUse = true;
    for (ztLINKTREE_TEMP& temp : std::span(tree->tempArray, tree->tempCount)) temp.inUse = true;
}

bool takesWFromZ(const ztLINKTREE* tree, uint32_t position) {
    uint32_t writers = 0;
    for (const ztLINKTREE_ITEM* writer : Chain(tree->tempArray[position].definitions)) {
        const ztSL_INSTRUCTION& inst = tree->shader->code[writer->index];
        if (!(inst.target.enable & ztSL_ENABLE_W)) continue;
        const sl::Source source = sl::sourceOf(inst, 0);
        if (inst.opcode != ztSL_MOV || source.isIndexed() ||
            source.w().swizzle != ztSL_SWIZZLE_ZZZZ)
            return false;
        ++writers;
    }
    return writers == 1;
}

void markCopiedAttribute(const ztLINKTREE* tree, uint32_t position) {
    for (const ztSL_INSTRUCTION& inst : codeOf(tree->shader)) {
        const sl::Source source = sl::sourceOf(inst, 0);
        if (inst.opcode != ztSL_MOV || inst.target.index != position ||
            source.kind != ztSL_KIND_ATTRIBUTE)
            continue;
        if (ztATTRIBUTE* attribute = attributesOf(tree->shader).at(source.number()))
            attribute->flags |= ztATTRIBUTE_FLAG_IS_POSITION;
        return;
    }
}

bool isMatrix4x4(const ztUNIFORM* uniform) {
    return uniform && sl::hasTypeId(uniform) && uniform->type == ztTYPE_FLOAT_4X4;
}

// From 1 for the matrix that is applied last.
void numberMatrices(const ztLINKTREE* tree, const Sources& sources) {
    uint32_t count = 0;
    for (uint32_t index = tree->codeCount; index-- > 0;) {
        if (!sources.hasInstruction(index)) continue;
        for (const uint32_t which : {0, 1}) {
            const sl::Source source = sl::sourceOf(tree->shader->code[index], which);
            if (!source.isUniform()) continue;
            ztUNIFORM* uniform = sl::uniformByNumber(tree->shader, source.number());
            if (isMatrix4x4(uniform) && !uniform->modelViewProj) uniform->modelViewProj = ++count;
        }
    }
}

}  // namespace

ztSTATUS ztLINKTREE_RemoveDeadCode(ztLINKTREE* tree) {
    if (ztGetOptimizerOption()[ztOPTION_FEATURES] & ztFEATURE_ALTERNATIVE_LINK_STEP) {
        ztLINKTREE_MarkAllLive(tree);
        return ztSTATUS_OK;
    }
    Sources needed(tree);
    TZC_TRY(needed.prepare());
    addRoots(tree, needed);
    needed.close();

    for (uint32_t temp = 0; temp < tree->tempCount; ++temp)
        tree->tempArray[temp].inUse = needed.hasTemp(temp);
    for (uint32_t position = 0; position < tree->attributeCount; ++position)
        tree->attributeArray[position].inUse |= needed.hasAttribute(position);
    bool changed = false;
    for (uint32_t index = 0; index < tree->codeCount; ++index) {
        ztSL_INSTRUCTION& inst = tree->shader->code[index];
        if (needed.hasInstruction(index) || inst.opcode == ztSL_NOP) continue;
        inst = {};
        changed = true;
    }
    return changed ? refresh(tree) : ztSTATUS_OK;
}

void ztLINKTREE_MarkAllLive(ztLINKTREE* tree) {
    markAllLive(tree, ztATTRIBUTE_FLAG_PACKED_AWAY);
}

void ztLINKTREE_MarkAllLiveUnpacked(ztLINKTREE* tree) {
    markAllLive(tree, ztATTRIBUTE_FLAG_PACKED_AWAY | ztATTRIBUTE_FLAG_UNUSED);
}

void ztLINKTREE_RemoveUnusedAttributes(ztLINKTREE* tree) {
    for (ztATTRIBUTE* attribute : attributesOf(tree->shader))
        if (!tree->attributeArray[attribute->index].inUse &&
            !(attribute->flags & (ztATTRIBUTE_FLAG_PACKED_AWAY | ztATTRIBUTE_FLAG_ALWAYS_USED)))
            attribute->flags &= ~uint32_t{ztATTRIBUTE_FLAG_ENABLED};
}

ztSTATUS ztLINKTREE_AnalysePosition(ztLINKTREE* tree) {
    if (tree->buildFlags & ztLINK_VALIDATED) return ztSTATUS_OK;
    const ztOUTPUT* output = outputsOf(tree->shader).find([](const ztOUTPUT* candidate) {
        return candidate->nameLength == ztBUILTIN_POSITION && candidate->tempIndex != ztNO_TEMP;
    });
    if (!output) return ztSTATUS_OK;
    if (isListed(kPositionAttributeApps, tree->patchId))
        markCopiedAttribute(tree, output->tempIndex);
    tree->positionWFromZ = takesWFromZ(tree, output->tempIndex);
    if (!uniformsOf(tree->shader).find(isMatrix4x4)) return ztSTATUS_OK;

    Sources sources(tree);
    TZC_TRY(sources.prepare());
    sources.addTemp(output->tempIndex);
    sources.close();
    numberMatrices(tree, sources);
    for (ztATTRIBUTE* attribute : attributesOf(tree->shader))
        if (sources.hasAttribute(attribute->index))
            attribute->flags |= ztATTRIBUTE_FLAG_FEEDS_POSITION;
    return ztSTATUS_OK;
}
