// Builds the link tree in a few walks over the code. An operand counts for every temp that it may
// reach, so that no step has to think of arrays again.
#include "legacy/tree/tree.h"

#include <utility>

#include "config/patch_ids.h"
#include "legacy/shader/members/variables.h"

using namespace tzc;
using namespace tzc::tree;

namespace {

constexpr uint32_t kItemsPerBlock = 256;

// countTemps() and noteDeclarations() must both ask this: the second writes to the entries that
// the first has made room for.
bool hasStorage(const ztVARIABLE* variable) {
    return sl::hasTemps(variable) && !(variable->flags & ztVARIABLE_FLAG_UNUSED) &&
           variable->tempIndex != ztNO_TEMP;
}

ztLINKTREE_OUTPUT outputEntry(const ztSHADER* shader, uint32_t position) {
    ztLINKTREE_OUTPUT entry{};
    // A tempIndex of -1 marks an output without temps. Each later walk over the outputs tests for
    // it before it uses the index.
    entry.tempIndex = entry.attributeIndex = -1;
    const ztOUTPUT* output = shader->outputs[position];
    // The rasteriser fills this one, so any register will do for it.
    if (output && sl::isBuiltin(output, ztBUILTIN_POINT_COORD))
        output = outputsOf(shader).find(
            [](const ztOUTPUT* other) { return sl::isBuiltin(other, ztBUILTIN_POSITION); });
    // The output is also null here if a point coordinate found no position whose temps it could
    // share.
    if (!output || output->tempIndex == ztNO_TEMP) return entry;
    entry.tempCount = std::max<uint32_t>(sl::typeInfoOf(output).rows, 1);
    entry.tempIndex = sl::firstTempOf(shader, output);
    return entry;
}

// Outside a patch an output is read as the temps that it lies in.
void readOutputsAsTemps(const ztLINKTREE* tree) {
    for (ztSL_INSTRUCTION& inst : codeOf(tree->shader)) {
        if (inst.opcode == ztSL_ATTR_LD) continue;
        for (const uint32_t which : {0, 1}) {
            sl::Source source = sl::sourceOf(inst, which);
            if (source.kind != ztSL_KIND_OUTPUT || source.number() >= tree->outputCount) continue;
            // Only outputArray is needed here, not tempArray. So this can run before countTemps(),
            // which then sees these reads as reads of temps, as addUses() does later.
            const int32_t temp = tree->outputArray[source.number()].tempIndex;
            if (temp < 0) continue;
            source.kind = ztSL_KIND_TEMP;
            source.setNumber(temp);
            sl::setSource(inst, which, source);
        }
    }
}

// The highest end that a variable, an output, an argument or an operand reaches decides. If that
// is an operand of one register at temp 5 with offset 2, the end is 8, and the tree gets 9
// entries, the last of them spare.
uint32_t countTemps(const ztLINKTREE* tree) {
    uint32_t end = 0;
    const auto reach = [&](uint32_t first, uint32_t count) { end = std::max(end, first + count); };
    for (const ztVARIABLE* variable : variablesOf(tree->shader))
        if (hasStorage(variable)) reach(variable->tempIndex, sl::registerCountOf(variable));
    for (const ztLINKTREE_OUTPUT& output : std::span(tree->outputArray, tree->outputCount))
        if (output.tempIndex >= 0) reach(output.tempIndex, output.tempCount);
    for (const ztFUNCTION* routine : routinesOf(tree->shader))
        for (const ztFUNCTION_ARGUMENT& argument : argumentsOf(routine)) reach(argument.temp, 1);
    for (const ztSL_INSTRUCTION& inst : codeOf(tree->shader))
        for (const sl::TempUse& use : sl::tempsOf(inst)) reach(use.temp + use.offset, use.count);
    // No code names the entry behind the last temp. An index of unknown reach takes all temps up to
    // the end for its array, and this one keeps a register free behind them.
    return end ? end + 1 : 0;
}

void noteDeclarations(ztLINKTREE* tree) {
    for (uint32_t number = 0; number < tree->tempCount; ++number) {
        ztLINKTREE_TEMP& temp = tree->tempArray[number];
        temp.index = number;
        // The format is only a default. ztLINKTREE_AddTempUse() replaces it with that of an
        // instruction that writes the temp, so it lasts for temps that no code writes.
        temp.format = tree->shader->type == ztSHADER_TYPE_CL ? ztSL_UINT : ztSL_FLOAT;
        temp.precision = ztPRECISION_MEDIUM;
        temp.reg = -1;
    }
    for (ztVARIABLE* variable : variablesOf(tree->shader)) {
        if (!hasStorage(variable)) continue;
        // Every register of the variable points back to it, since rangeOf() may be asked about any
        // of them. Where variables share a temp, the later one in the list stays.
        for (uint32_t row = 0; row < sl::registerCountOf(variable); ++row)
            tree->tempArray[variable->tempIndex + row].variable = variable;
        // Nothing writes the ids, and they may be indices.
        if (sl::isBuiltin(variable, ztBUILTIN_VERTEX_ID) ||
            sl::isBuiltin(variable, ztBUILTIN_INSTANCE_ID))
            tree->tempArray[variable->tempIndex].format = ztSL_INT;
    }
    for (ztFUNCTION* routine : routinesOf(tree->shader)) {
        for (const ztFUNCTION_ARGUMENT& argument : argumentsOf(routine)) {
            tree->tempArray[argument.temp].function = routine;
            tree->tempArray[argument.temp].argumentQualifier = argument.qualifier;
        }
    }
}

// Whether something else than the next instruction may run behind it, or it reads outputs unnamed.
bool endsStretch(const ztSL_INSTRUCTION& inst) {
    return sl::roleOf(inst) == sl::Role::Jump || inst.opcode == ztSL_RET ||
           inst.opcode == ztSL_EMIT_VERTEX || inst.opcode == ztSL_BARRIER ||
           inst.source[0].kind == ztSL_KIND_OUTPUT || inst.source[1].kind == ztSL_KIND_OUTPUT;
}

// Works in two steps: it marks where a stretch starts, then sums the marks. With marks at 3 and 5,
// the instructions 0 to 6 get the numbers 0, 0, 0, 1, 1, 2, 2. Two instructions with the same
// number thus have no start of a stretch between them.
void numberStretches(ztLINKTREE* tree) {
    const auto code = codeOf(tree->shader);
    const auto startStretch = [&](uint32_t index) {
        // A jump or the end of a routine may point just behind the last instruction, where there
        // is no entry. The mark is set and not added, so a place that is marked twice still raises
        // the number by one.
        if (index < code.size()) tree->codeArray[index].stretch = 1;
    };
    for (uint32_t index = 0; index < code.size(); ++index) {
        if (sl::roleOf(code[index]) == sl::Role::Jump) startStretch(code[index].target.index);
        if (endsStretch(code[index])) startStretch(index + 1);
    }
    for (const ztFUNCTION* routine : routinesOf(tree->shader))
        for (uint32_t edge : {routine->codeStart, sl::bodyEndOf(routine), sl::codeEndOf(routine)})
            startStretch(edge);
    // So far each has a 1 at its start. The sums number them.
    for (uint32_t index = 1; index < code.size(); ++index)
        tree->codeArray[index].stretch += tree->codeArray[index - 1].stretch;
}

// Each member of a group knows the bounds of the whole, the end being exclusive. A pair at 6 and 7
// has groupStart 6 and groupEnd 8 in both entries.
void findGroups(ztLINKTREE* tree) {
    for (uint32_t first = 0, end; first < tree->codeCount; first = end) {
        end = sl::groupEnd(codeOf(tree->shader), first);
        for (uint32_t index = first; index < end; ++index) {
            tree->codeArray[index].groupStart = first;
            tree->codeArray[index].groupEnd = end;
        }
    }
}

// An index register is read like a source, so it enters the users. If the instruction reads the
// same temp as a source too, both share one item with a count of 2, by which forwardSampler()
// notices the second read.
ztSTATUS ztLINKTREE_AddIndexRegisterUse(ztLINKTREE* tree, uint32_t number, uint32_t index) {
    ztLINKTREE_TEMP& temp = tree->tempArray[number];
    temp.isIndexRegister = true;
    return ztLINKTREE_AddItem(tree, &temp.users, ztITEM_INSTRUCTION, index);
}

// A half is held as a float, unless it was asked for.
uint32_t writtenFormat(const ztSL_INSTRUCTION& inst) {
    const bool isWidened = inst.target.format == ztSL_FLOAT16 && inst.opcode != ztSL_CONV;
    return isWidened ? uint32_t{ztSL_FLOAT} : inst.target.format;
}

ztSTATUS ztLINKTREE_AddTempUse(ztLINKTREE* tree, const sl::TempUse& use, uint32_t index) {
    if (use.role == sl::Role::Named) return ztSTATUS_OK;
    // An index register is one temp by itself. The range of the operand that it indexes is entered
    // with that operand's own use.
    if (use.place >= sl::Place::Source0Index && use.place <= sl::Place::TargetIndex)
        return ztLINKTREE_AddIndexRegisterUse(tree, use.temp, index);
    const ztSL_INSTRUCTION& inst = tree->shader->code[index];
    const auto [first, end] = rangeOf(tree, use);
    // The range starts at the temp plus its offset, so it may leave out the temp that the operand
    // names. With temp 4 and offset 2 it starts at 6, and 4 has to be marked here.
    tree->tempArray[use.temp].isInRange |= !use.isPlain();
    // With an index, each temp of the range gets the item, though the instruction touches only
    // some of them when it runs. A definition therefore means that the instruction may write the
    // temp, not that it does.
    for (ztLINKTREE_TEMP& temp : std::span(tree->tempArray + first, end - first)) {
        temp.isInRange |= !use.isPlain();
        temp.isIndexed |= use.isIndexed;
        if (use.isRead()) TZC_TRY(ztLINKTREE_AddItem(tree, &temp.users, ztITEM_INSTRUCTION, index));
        if (!use.isWritten()) continue;
        const bool fillsRegister = sl::hasFlag(inst, sl::kTextureLoad) ||
                                   inst.opcode == ztSL_IMAGE_RD || inst.opcode == ztSL_IMAGE_RD_3D;
        // A texture load or an image read counts as writing all four components, whatever its
        // enable says. For the others the usage gathers the components of all writes.
        temp.usage |= fillsRegister ? uint8_t{ztSL_ENABLE_XYZW} : use.components;
        // The walk goes up through the code, so the last instruction that may write the temp
        // decides its format.
        temp.format = writtenFormat(inst);
        TZC_TRY(ztLINKTREE_AddItem(tree, &temp.definitions, ztITEM_INSTRUCTION, index));
    }
    return ztSTATUS_OK;
}

// An index into a member of a block may reach the other members.
ztSTATUS ztLINKTREE_AddAttributeUse(ztLINKTREE* tree, const sl::Source& source, uint32_t index) {
    const ztATTRIBUTE* named = attributesOf(tree->shader).at(source.number());
    if (!named) return ztSTATUS_OK;
    const auto add = [&](uint32_t position) {
        return ztLINKTREE_AddItem(tree, &tree->attributeArray[position].users, ztITEM_INSTRUCTION,
                                  index);
    };
    // An attribute outside a block counts alone, even with an index.
    if (!source.isIndexed() || !(named->flags & ztATTRIBUTE_FLAG_BLOCK_MEMBER))
        return add(source.number());
    for (const ztATTRIBUTE* member : attributesOf(tree->shader))
        if (member->ioBlockIndex == named->ioBlockIndex) TZC_TRY(add(member->index));
    return ztSTATUS_OK;
}

// The order matters: instructions go in by rising index, which hasInstructionIn() relies on, and
// the outputs follow when all code is done.
ztSTATUS addUses(ztLINKTREE* tree) {
    for (uint32_t index = 0; index < tree->codeCount; ++index) {
        const ztSL_INSTRUCTION& inst = tree->shader->code[index];
        tree->hasKill |= inst.opcode == ztSL_KILL;
        for (const sl::TempUse& use : sl::tempsOf(inst))
            TZC_TRY(ztLINKTREE_AddTempUse(tree, use, index));
        for (const uint32_t which : {0, 1})
            if (inst.source[which].kind == ztSL_KIND_ATTRIBUTE)
                TZC_TRY(ztLINKTREE_AddAttributeUse(tree, sl::sourceOf(inst, which), index));
    }
    for (uint32_t position = 0; position < tree->outputCount; ++position) {
        const ztLINKTREE_OUTPUT& output = tree->outputArray[position];
        if (output.tempIndex < 0) continue;
        for (uint32_t row = 0; row < output.tempCount; ++row) {
            // Being an output counts as a use, so a temp that no instruction reads still has a
            // user. Temps that a point coordinate shares with the position get an item for each of
            // the two.
            ztLINKTREE_TEMP& temp = tree->tempArray[output.tempIndex + row];
            temp.isOutput = true;
            TZC_TRY(ztLINKTREE_AddItem(tree, &temp.users, ztITEM_OUTPUT, position));
        }
    }
    return ztSTATUS_OK;
}

void keepAlwaysUsedAttributes(ztLINKTREE* tree) {
    const uint32_t type = tree->shader->type;
    for (ztATTRIBUTE* attribute : attributesOf(tree->shader)) {
        if (type == ztSHADER_TYPE_VERTEX && isListed(kKeepVertexAttributeApps, tree->patchId))
            attribute->flags |= ztATTRIBUTE_FLAG_ALWAYS_USED;
        // This is set once for each build. refresh() clears the users of an attribute but leaves
        // inUse alone.
        tree->attributeArray[attribute->index].inUse =
            (attribute->flags & ztATTRIBUTE_FLAG_ALWAYS_USED) ||
            (type == ztSHADER_TYPE_FRAGMENT && sl::isBuiltin(attribute, ztBUILTIN_POSITION_W));
    }
}

// The elements of an output array lie behind its first.
uint32_t outputArrayEnd(const ztLINKTREE* tree, uint32_t temp) {
    // An end of 0 means that the temp lies in no output, and rangeOf() then falls back to all
    // temps from there on.
    uint32_t end = 0;
    for (uint32_t position = 0; position < tree->outputCount; ++position) {
        const int32_t first = tree->outputArray[position].tempIndex;
        const uint32_t rows = tree->outputArray[position].tempCount;
        // The subtraction is unsigned. A temp in front of the output wraps to a huge number and
        // fails the same test as one behind it.
        if (first < 0 || temp - first >= rows) continue;
        const ztOUTPUT* output = tree->shader->outputs[position];
        // An element knows its own place in the array, so only those from it on are added. If
        // element 1 of 4 starts at temp 10 with 2 rows, the end is 10 + 2 * (4 - 1) = 16.
        end =
            std::max(end, first + rows * (std::max(output->arrayLength, 1u) - output->arrayIndex));
    }
    return end;
}

}  // namespace

namespace tzc::tree {

// An index reaches the whole array, of a variable or else of outputs, or all temps from here on.
TempRange rangeOf(const ztLINKTREE* tree, const sl::TempUse& use) {
    // Ranges exclude their end: temp 3 with offset 1 and a count of 2 gives 4 to 6, which are the
    // temps 4 and 5.
    const uint32_t first = use.temp + use.offset;
    sl::TempRange range = {first, first + use.count};
    if (!use.isIndexed) return {range.first, range.end};
    if (const ztVARIABLE* variable = tree->tempArray[use.temp].variable)
        range.include(sl::indexingRangeOf(tree->shader, variable));
    else if (const uint32_t end = outputArrayEnd(tree, use.temp))
        range.include({use.temp, end});
    else
        return {use.temp, tree->tempCount};
    // Callers walk tempArray by this range, so it must not pass the last entry, however long the
    // array is declared.
    return {range.first, std::min(range.end, tree->tempCount)};
}

// Has to run after a pass has changed the code, as the lists, stretches and groups describe the
// old one. It takes codeCount and tempCount as they are, so both must still fit. What
// noteDeclarations() has entered stays, but every pointer to an item is invalid afterwards,
// because the pool goes with all its items.
ztSTATUS refresh(ztLINKTREE* tree) {
    for (ztLINKTREE_ATTRIBUTE& attribute : std::span(tree->attributeArray, tree->attributeCount))
        attribute.users = nullptr;
    for (ztLINKTREE_TEMP& temp : tempsOf(tree)) {
        temp.definitions = temp.users = nullptr;
        temp.isOutput = temp.isIndexRegister = temp.isInRange = false;
        temp.isIndexed = false;
        temp.usage = 0;
    }
    // numberStretches() only sets marks and adds them up, so it needs zeros to start from.
    std::fill_n(tree->codeArray, tree->codeCount, ztLINKTREE_CODE{});
    if (tree->itemPool) TZC_TRY(ztfMEM_FreeFSMemPool(&tree->itemPool));
    TZC_TRY(
        ztfMEM_InitFSMemPool(&tree->itemPool, nullptr, kItemsPerBlock, sizeof(ztLINKTREE_ITEM)));
    numberStretches(tree);
    findGroups(tree);
    return addUses(tree);
}

// The list has the latest instruction first, so the first one in front of `end` decides.
bool hasInstructionIn(ztLINKTREE_ITEM* list, uint32_t first, uint32_t end) {
    // Take a list of 9, 5, 2. For 3 up to 8, 9 is passed over and 5 says yes. For 6 up to 9, 5 is
    // the first in front of the end and says no, and nothing behind it could lie higher. Items of
    // outputs carry no place in the code and are skipped.
    for (const ztLINKTREE_ITEM* item : Chain(list))
        if (item->kind == ztITEM_INSTRUCTION && item->index < end) return item->index >= first;
    return false;
}

// Such a MOV hands its value on without conversion, clamping or condition. The source may still be
// a constant or a uniform, be indexed or have a swizzle, and the target may take only some
// components. Callers must look at these themselves.
bool isPlainMov(const ztSL_INSTRUCTION& inst) {
    if (inst.opcode != ztSL_MOV) return false;
    const sl::Target target = sl::targetOf(inst);
    const sl::Source source = sl::sourceOf(inst, 0);
    return !target.isIndexed() && !target.offset() && !target.saturate && !target.rounding &&
           target.condition == ztSL_ALWAYS && !target.packedCount && !source.packedCount &&
           !source.hasModifier() && source.format == target.format && !sl::isLong(target.format);
}

}  // namespace tzc::tree

ztSTATUS ztLINKTREE_Construct(ztLINKTREE** tree) {
    // The tree keeps its own copies of the capabilities and the patch id, so later changes to the
    // originals do not reach it.
    TZC_TRY(sl::allocate(1, tree));
    (*tree)->hwCaps = *ztGetHWCaps();
    (*tree)->patchId = *ztGetPatchId();
    return ztSTATUS_OK;
}

// Changes the shader too: sources that name outputs become temps, and attributes may get the flag
// for always used. The tree keeps a pointer to the shader, which must outlive its use. If a step
// fails, the arrays made so far stay with the tree until ztLINKTREE_Destroy().
ztSTATUS ztLINKTREE_Build(ztLINKTREE* tree, ztSHADER* shader, uint32_t linkFlags) {
    tree->shader = shader;
    tree->buildFlags = linkFlags;
    tree->attributeCount = shader->attributeCount;
    tree->outputCount = shader->outputCount;
    tree->codeCount = codeOf(shader).size();
    TZC_TRY(sl::allocate(tree->attributeCount, &tree->attributeArray));
    TZC_TRY(sl::allocate(tree->outputCount, &tree->outputArray));
    TZC_TRY(sl::allocate(tree->codeCount, &tree->codeArray));
    // The steps from here on build on each other. The entries tell readOutputsAsTemps() which
    // temps to name, its result goes into the count, and the count sizes the array that
    // noteDeclarations() and refresh() fill.
    for (uint32_t position = 0; position < tree->outputCount; ++position)
        tree->outputArray[position] = outputEntry(shader, position);
    readOutputsAsTemps(tree);
    tree->tempCount = countTemps(tree);
    TZC_TRY(sl::allocate(tree->tempCount, &tree->tempArray));
    noteDeclarations(tree);
    keepAlwaysUsedAttributes(tree);
    return refresh(tree);
}

// The items belong to the pool and go with it, so no list has to be walked. The shader is not the
// tree's and stays.
void ztLINKTREE_Destroy(ztLINKTREE* tree) {
    if (!tree) return;
    if (tree->itemPool) (void)ztfMEM_FreeFSMemPool(&tree->itemPool);
    sl::release(tree->attributeArray);
    sl::release(tree->tempArray);
    sl::release(tree->outputArray);
    sl::release(tree->codeArray);
    sl::release(tree);
}

// All references of one instruction or output come in a row, so only the newest item can be its.
ztSTATUS ztLINKTREE_AddItem(ztLINKTREE* tree, ztLINKTREE_ITEM** list, ztLINKTREE_ITEM_KIND kind,
                            uint32_t index) {
    // An ADD that reads t0 twice gives t0 one user with a count of 2, not two items.
    if (ztLINKTREE_ITEM* first = *list; first && first->kind == kind && first->index == index) {
        ++first->count;
        return ztSTATUS_OK;
    }
    return push(tree, list, {nullptr, kind, index, 1});
}

// Takes back one reference, not the whole item: with a count of 2 the first call leaves the item
// in its list, and the second removes it. If there is no such item, nothing happens, and that is
// no error.
ztSTATUS ztLINKTREE_RemoveItem(ztLINKTREE* tree, ztLINKTREE_ITEM** list, ztLINKTREE_ITEM_KIND kind,
                               uint32_t index) {
    while (*list && ((*list)->kind != kind || (*list)->index != index)) list = &(*list)->next;
    if (!*list || --(*list)->count) return ztSTATUS_OK;
    // The link that led to the item gets the next one before the pool takes the item back. As
    // `list` is the address of that link, the head of the list needs no case of its own.
    return ztfMEM_FSMemPoolFreeANode(tree->itemPool, std::exchange(*list, (*list)->next));
}

bool ztLINKTREE_IsStraightRange(const ztLINKTREE* tree, uint32_t from, uint32_t to) {
    // Stretch numbers never fall along the code, so equal ones at both ends hold for all between.
    // An instruction is in a straight range with itself, while a range that runs backwards is
    // never one. Both places must lie within the code.
    return from <= to && tree->codeArray[from].stretch == tree->codeArray[to].stretch;
}
