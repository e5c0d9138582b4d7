// Appending instructions, and inserting all that waited in one pass over the code.
#include "legacy/shader/emitter.h"

#include <tuple>

#include "legacy/shader/code/builder.h"

namespace tzc::sl {

Emitter& Emitter::at(uint32_t index, Entry entry) {
    place_ = {index, entry};
    isAtEnd_ = false;
    return *this;
}

Emitter& Emitter::atEnd() {
    isAtEnd_ = true;
    return *this;
}

Target Emitter::newTemp(uint32_t format, uint32_t enable, uint32_t precision) {
    uint32_t rows, type;
    ztTYPE_GetTypeAndRowsFromFormat(format, ztSL_EnableComponentCount(enable), &rows, &type);
    return target(ztSHADER_NewTempRegs(shader_, rows, type), enable, format, precision);
}

Source Emitter::emit(uint32_t opcode, const Target& target, const Source& a, const Source& b) {
    add(instruction(opcode, target, a, b));
    return target.read();
}

uint32_t Emitter::newLabel() {
    const uint32_t id = ztSHADER_FindNextUsedLabelId(shader_);
    ztLABEL* label;
    check(_ztSHADER_FindOrCreateLabel(shader_, id, &label));
    return id;
}

void Emitter::define(uint32_t label) {
    put(instruction(ztSL_NOP, target(label, ztSL_ENABLE_NONE, ztSL_FLOAT)), Use::DefinesLabel);
}

void Emitter::jump(uint32_t label, uint32_t condition, const Source& a, const Source& b) {
    const Target to = target(label, ztSL_ENABLE_NONE, a.format, ztPRECISION_DEFAULT);
    put(instruction(ztSL_JMP, to.when(condition), a, b), Use::NamesLabel);
}

void Emitter::call(const ztFUNCTION* function) {
    // The label of a function is gone once the shader was packed.
    const bool hasCode = function->codeLength;
    const uint32_t head = hasCode ? function->codeStart : function->label;
    put(instruction(ztSL_CALL, target(head, ztSL_ENABLE_NONE, ztSL_FLOAT, ztPRECISION_DEFAULT)),
        hasCode ? Use::Plain : Use::NamesLabel);
}

void Emitter::put(const ztSL_INSTRUCTION& given, Use use) {
    if (failed(status_)) return;
    ztSL_INSTRUCTION inst = given;
    if (!inst.srcLoc) inst.srcLoc = srcLoc_;
    noteOperands(shader_, inst);
    place_.count = use != Use::DefinesLabel;  // a label takes no room
    check(isAtEnd_ ? append(inst, use) : pending_.push({place_, pending_.size(), use, inst}));
}

ztSTATUS Emitter::append(const ztSL_INSTRUCTION& inst, Use use) {
    closeInstruction(shader_);
    const uint32_t index = shader_->lastInstruction;
    if (use == Use::DefinesLabel) return store(index, inst, use);
    TZC_TRY(reserveCode(shader_, uint64_t{index} + 1));
    TZC_TRY(store(index, inst, use));
    ztSHADER_NextInstruction(shader_);
    return ztSTATUS_OK;
}

ztSTATUS Emitter::store(uint32_t index, const ztSL_INSTRUCTION& inst, Use use) {
    if (use == Use::DefinesLabel) return defineLabel(shader_, inst.target.index, index);
    if (use == Use::NamesLabel) TZC_TRY(addLabelUser(shader_, inst.target.index, index));
    shader_->code[index] = inst;
    return ztSTATUS_OK;
}

ztSTATUS Emitter::insertPending() {
    std::ranges::sort(pending_, {}, [](const Pending& pending) {
        return std::tuple(pending.gap.index, pending.gap.entry, pending.order);
    });
    Scratch<Gap> gaps;
    TZC_TRY(gaps.grow(pending_.size()));
    std::ranges::transform(pending_, gaps.begin(), &Pending::gap);
    const size_t oldCount = codeOf(shader_).size();
    TZC_TRY(openGaps(shader_, gaps));

    for (uint32_t i = 0; i < gaps.size(); ++i) {
        ztSL_INSTRUCTION& inst = pending_[i].inst;
        uint32_t& target = inst.target.index;
        // A function starts at index 2, and a jump to 2 waits in a gap in front of it (see Entry in
        // insert.h). Seen as coming from 2, it would be a loop of that function, so it comes from
        // 1. In front of index 0 this wraps to an index that lies in no function.
        const bool liesInFront = !(gaps[i].entry & kCallsEnter);
        const uint32_t from = gaps[i].index - (liesInFront ? 1 : 0);
        const bool isInCode = target <= oldCount;  // else it leads nowhere, and still does
        if (pending_[i].use == Use::Plain && roleOf(inst) == Role::Jump && isInCode)
            target = movedTarget(gaps, inst.opcode, from, target);
        TZC_TRY(store(gaps[i].position, inst, pending_[i].use));
    }
    return ztSTATUS_OK;
}

ztSTATUS Emitter::finish() {
    if (!failed(status_) && pending_.size()) check(insertPending());
    pending_.clear();
    atEnd();
    return status_;
}

}  // namespace tzc::sl
