// The inside of the code builder: the array of instructions and the label table. New code is
// written with the emitter.
#pragma once

#include "legacy/shader/opcodes.h"
#include "legacy/shader/views.h"

extern "C" {

// Adds so many NOPs to the slots of the array.
ztSTATUS ztSHADER_ExpandCode(ztSHADER* shader, uint32_t count);
// Moves on to the next slot and gives its index.
uint32_t ztSHADER_NextInstruction(ztSHADER* shader);

// A new one is undefined.
ztSTATUS _ztSHADER_FindOrCreateLabel(ztSHADER* shader, uint32_t id, ztLABEL** label);

}  // extern "C"

namespace tzc::sl {

inline void closeInstruction(ztSHADER* shader) {
    if (shader->instructionState != ztBUILD_NOTHING) ztSHADER_NextInstruction(shader);
}

// The first of so many new temps in a row, which may be none.
uint32_t newTemps(ztSHADER* shader, uint32_t count);

// Makes room for at least so many slots, and some to spare.
ztSTATUS reserveCode(ztSHADER* shader, uint64_t count);

inline bool isFunctionLabel(uint32_t id) {
    return id >= ztLOWEST_FUNCTION_LABEL;
}
bool hasLabels(const ztSHADER* shader);
ztSTATUS defineLabel(ztSHADER* shader, uint32_t id, uint32_t index, ztFUNCTION* function = nullptr);
ztSTATUS addLabelUser(ztSHADER* shader, uint32_t id, uint32_t index);
void freeLabels(ztSHADER* shader);

// Whether the user still names the label: the instruction may have been replaced since.
inline bool usesLabel(const ztSHADER* shader, const ztLABEL* label, const ztLABEL_USER* user) {
    return user->index < shader->codeCount && roleOf(shader->code[user->index]) == Role::Jump &&
           shader->code[user->index].target.index == label->id;
}

// Calls `resolve(index of a JMP or CALL, index of its target)` for all users of defined labels.
template <class Resolve>
void forEachResolvedUser(const ztSHADER* shader, Resolve resolve) {
    forEachLabel(shader, [&](const ztLABEL* label) {
        if (label->defined == ztLABEL_UNDEFINED) return;
        for (const ztLABEL_USER* user : Chain(label->users))
            if (usesLabel(shader, label, user)) resolve(user->index, label->defined);
    });
}

// What the builder notes beside an instruction: the temp count, and how uniforms are read.
void noteOperands(ztSHADER* shader, const ztSL_INSTRUCTION& inst);

}  // namespace tzc::sl
