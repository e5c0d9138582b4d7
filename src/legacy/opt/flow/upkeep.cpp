// Keeps the data flow up while a pass edits: the reads and values of edited codes, and the marks
// that follow from all reads. Where an edit cannot be followed, the data flow is dropped instead.
#include "legacy/opt/flow/upkeep.h"

using namespace tzc;
using namespace tzc::sl;
using namespace tzc::sl::opt;

namespace {

// Which value these reads have for the component of the cell; kNotRead when none of them has it.
uint32_t valueAmong(std::span<const Read> reads, uint32_t cell, uint32_t component) {
    for (const Read& read : reads)
        if (read.cell == cell && read.values[component] != kNotRead) return read.values[component];
    return kNotRead;
}

// Marks each value that a code reads, and notes at its definer who reads it: one of them by name,
// and whether there are others.
void markUsers(const ztOPTIMIZER* optimizer) {
    Value* const values = optimizer->flow.values.begin();
    for (ztOPT_CODE* code : optimizer->flow.order) {
        for (const Read& read : readsOf(optimizer, code)) {
            forEachComponent(read.components, [&](uint32_t component) {
                Value& value = values[read.values[component]];
                value.isUsed = true;
                if (!value.code || value.code->flow.user == code) return;
                CodeFlow& definer = value.code->flow;
                definer.hasOtherUsers |= definer.user != nullptr;
                definer.user = code;
            });
        }
    }
}

}  // namespace

// What a used value is merged from is used as well.
ztSTATUS ztOpt_MarkDefinitionsUsed(ztOPTIMIZER* optimizer) {
    markUsers(optimizer);
    Value* const values = optimizer->flow.values.begin();
    const Link* const links = optimizer->flow.links.begin();
    Scratch<uint32_t> work;  // chains of operands
    for (const Value& value : optimizer->flow.values)
        if (value.operands && value.isUsed) TZC_TRY(work.push(value.operands));
    while (work.size()) {
        for (uint32_t link = work.pop(); link; link = links[link].next) {
            Value& operand = values[links[link].value];
            if (operand.code) operand.code->flow.hasOtherUsers = true;
            if (!std::exchange(operand.isUsed, true) && operand.operands)
                TZC_TRY(work.push(operand.operands));
        }
    }
    return ztSTATUS_OK;
}

// Makes the reads of a code anew, after its operands have changed. They get the values that it has
// read before, or those that `held` has for each slot. The new reads go behind all others, since
// there may be more of them.
ztSTATUS opt::rereadOperands(ztOPTIMIZER* optimizer, ztOPT_CODE* code, const uint32_t* held) {
    Flow& flow = optimizer->flow;
    TZC_TRY(flow.reads.makeRoomFor(code->flow.readCount + kMostTempUses));
    const std::span<const Read> old = readsOf(optimizer, code);
    const uint32_t first = flow.reads.size();
    bool isFollowed = true;
    for (const TempUse& use : tempsOf(code->instruction)) {
        if (!use.isRead() || !use.components) continue;
        const uint32_t cell = optimizer->tempArray[use.temp + use.offset].cell;
        Read read = {cell, {}, use.components, use.place};
        forEachComponent(use.components, [&](uint32_t component) {
            uint32_t& value = read.values[component] = valueAmong(old, cell, component);
            if (value == kNotRead && held) value = valueFrom(held[4 * cell + component]);
            isFollowed &= value != kNotRead && !flow.values[value].isGone && use.count == 1;
        });
        flow.reads.pushReserved(read);
    }
    // What no operand names, such as the globals that a CALL reads, stays.
    for (const Read& read : old)
        if (read.isImplicit) flow.reads.pushReserved(read);
    if (!isFollowed) {
        ztOpt_DestroyDataFlow(optimizer);
        return ztSTATUS_OK;
    }
    code->flow.firstRead = first;
    code->flow.readCount = flow.reads.size() - first;
    return ztSTATUS_OK;
}

// Each now writes what the other did.
void opt::swapValues(ztOPTIMIZER* optimizer, ztOPT_CODE* one, ztOPT_CODE* other) {
    std::swap(one->flow.firstValue, other->flow.firstValue);
    std::swap(one->flow.valueCount, other->flow.valueCount);
    for (ztOPT_CODE* code : {one, other})
        for (Value& value : valuesOf(optimizer, code))
            if (!value.isGone) value.code = code;
}

// Called behind all edits of a pass. Nobody may read what a deleted code wrote.
ztSTATUS opt::endUpkeep(ztOPTIMIZER* optimizer) {
    if (!optimizer->hasFlow) return ztSTATUS_OK;
    dropLists(optimizer);
    Flow& flow = optimizer->flow;
    flow.isKeptUp = true;  // else the data flow would go with the first NOP
    for (ztOPT_CODE* code : flow.order) {
        code->flow.user = nullptr;
        code->flow.hasOtherUsers = false;
        if (code->instruction.opcode != ztSL_NOP) continue;
        for (Value& value : valuesOf(optimizer, code)) dropValue(value);
        code->flow.readCount = 0;
    }
    TZC_TRY(ztOpt_RemoveNOPs(optimizer));
    if (!optimizer->hasFlow) return ztSTATUS_OK;  // it goes with a block that loses all its code
    for (Value& value : flow.values) value.isUsed = false;
    return ztOpt_MarkDefinitionsUsed(optimizer);
}
