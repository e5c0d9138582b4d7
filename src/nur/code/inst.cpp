// Instructions: making them, taking them out, and questions that one instruction answers.
//
// With a control-flow graph, every step here keeps the bounds and the count of the blocks right.
#include <algorithm>

#include "nur/code/opcode_table.h"
#include "nur/code/questions.h"
#include "nur/code/vision.h"
#include "nur/type/table.h"
#include "nur/views.h"
#include "support/block_table.h"
#include "support/destroyed.h"
#include "support/memory.h"
#include "support/poison.h"
#include "support/try.h"
#include "tzc/debuginfo.h"
#include "tzc/mcode.h"
#include "tzc/nur/function.h"
#include "tzc/nur/setters.h"
#include "tzc/options.h"

using namespace tzc;

namespace {

// Keeps two structures in step: the function's linked list of instructions, and the first, last
// and count of the basic blocks laid over it. NUR_Function_NewInstruction makes a record with
// empty operands that stands nowhere; the Add and Prepend calls then link it and join it to a
// block. Taking out runs the other way: references from labels are dropped, the list is relinked,
// the block is corrected, and for a deletion the operands and the record are freed last. Sources
// and the destination belong to their instruction, so replacing one frees the old operand.
void joinBlock(NUR_Inst* inst, TZC_BASIC_BLOCK* block) {
    inst->block = block;
    inst->inBlock = 1;
    ++block->instCount;
}

// Uses the instruction's own prev and next, so it must run before these are overwritten. Taking c
// out of a block [a, b, c] makes b the last; taking out a sole instruction leaves both bounds
// null; one in the middle changes the count alone.
void leaveBlock(NUR_Function* function, NUR_Inst* inst) {
    if (!inst->inBlock) return;
    TZC_BASIC_BLOCK* block = inst->block;
    if (block->first == inst && block->last == inst) {
        block->first = block->last = nullptr;
    } else if (block->first == inst) {
        block->first = inst->next;
    } else if (block->last == inst) {
        block->last = inst->prev;
    }
    --block->instCount;
    // The flag says which field holds: block while it is set, function once it is cleared. They
    // change together.
    inst->inBlock = 0;
    inst->function = function;
}

// The block that an instruction at the very end of the function joins. A function that never
// returns has no exit block; its end belongs to the last instruction's block.
TZC_BASIC_BLOCK* endBlock(const NUR_Function* function) {
    const TZC_CFG* cfg = cfgOf(function);
    if (!cfg) return nullptr;
    // The exit block is used even if it is empty. NUR_Function_AddInstruction then sets both of
    // its bounds.
    if (TZC_BASIC_BLOCK* exit = exitBlock(cfg)) return exit;
    const NUR_Inst* last = lastInst(function);
    if (!last) return entryBlock(cfg);
    // If the last instruction is in no block, neither is the new one.
    return last->inBlock ? last->block : nullptr;
}

// What a LABEL or a jump means to others ends with the instruction, also where its opcode alone has
// made a NOP of it. A label that another LABEL defines by now stays.
void dropReferences(NUR_Function* function, NUR_Inst* inst) {
    const bool namesLabel = inst->dest && inst->dest->kind == NUR_OPND_LABEL;
    NUR_Label* label = namesLabel ? inst->dest->label : nullptr;
    if (!label) return;
    // A LABEL clears its label even when no definition was recorded. A jump loses its own cell
    // only, and for a LABEL that another one has replaced the search finds nothing.
    if (label->definition == inst || (inst->opcode == NUR_OP_LABEL && !label->definition)) {
        (void)NUR_Label_Clear(function, label);
    } else if (NUR_Link* cell = NUR_Link_RemoveLink(&label->referrers, inst)) {
        (void)NUR_Function_FreeLink(function, cell);
    }
}

// An instruction may have been taken out before, or never have been put in. One that was taken out
// keeps its own links, by which leaveBlock() finds what stood beside it.
bool isLinked(const NUR_Function* function, const NUR_Inst* inst) {
    // An instruction that was taken out may still have a prev, but that neighbour no longer points
    // back. Without a prev, it must be the head of the list.
    return inst->prev ? inst->prev->next == inst : firstInst(function) == inst;
}

// The two halves are checked separately, so doing this twice is harmless: the second time neither
// the list nor a block holds the instruction.
void unlink(NUR_Function* function, NUR_Inst* inst) {
    if (isLinked(function, inst)) tzcBILST_Remove(&function->insts, &inst->links);
    leaveBlock(function, inst);
}

// Puts an instruction in front of `place`, and with keepBlock into the block of that.
void insertBefore(NUR_Function* function, NUR_Inst* place, NUR_Inst* inst, uint32_t keepBlock) {
    tzcBILST_InsertBefore(&function->insts, &place->links, &inst->links);
    // Otherwise the instruction stands in the list but in no block, and no count changes.
    if (!place->inBlock || !keepBlock) return;
    joinBlock(inst, place->block);
    // The front of the block moves only if the place was the front. The last instruction cannot
    // change, since the new one stands before another of the same block.
    if (place->block->first == place) place->block->first = inst;
}
void insertAfter(NUR_Function* function, NUR_Inst* place, NUR_Inst* inst, uint32_t keepBlock) {
    tzcBILST_InsertAfter(&function->insts, &place->links, &inst->links);
    if (!place->inBlock || !keepBlock) return;
    joinBlock(inst, place->block);
    if (place->block->last == place) place->block->last = inst;
}

TZC_ERR addBeside(NUR_Function* function, uint32_t opcode, uint32_t resultTypeId,
                  NUR_Inst* reference, uint32_t keepBlock, NUR_Inst** outInst,
                  decltype(insertAfter) insert) {
    if (!reference) return refuseOwner(reference, "an instruction", "place beside another");
    NUR_Inst* inst;
    const TZC_ERR err = NUR_Function_NewInstruction(function, opcode, resultTypeId, &inst);
    if (outInst) *outInst = inst;
    // An instruction whose operands could not all be made comes back together with an error. It is
    // still put in place, and the caller gets both.
    if (!inst) return err;
    inst->sourceLocation = reference->sourceLocation;
    insert(function, reference, inst, keepBlock);
    return err;
}

// Runs a step that takes `inst` out of its place, and reports when that empties its block.
template <class Step>
TZC_ERR checkBlock(const NUR_Inst* inst, uint32_t* outEmptied, Step step) {
    // The block is noted first, because the step clears the instruction's tie to it and a deletion
    // overwrites the whole record.
    const TZC_BASIC_BLOCK* block = inst && inst->inBlock ? inst->block : nullptr;
    const TZC_ERR err = step();
    // The flag is set to 1 but not reset to 0. Callers must clear it themselves, and can collect
    // the answer over several calls.
    if (!err && block && !block->instCount && outEmptied) *outEmptied = 1;
    return err;
}

}  // namespace

// ---- new instructions

TZC_ERR NUR_Function_NewInstruction(NUR_Function* function, uint32_t opcode, uint32_t resultTypeId,
                                    NUR_Inst** outInst) {
    if (!outInst) return TZC_ERR_INVALID_ARGUMENT;
    *outInst = nullptr;
    if (!function) return refuseOwner(function, "an instruction", "function");
    if (opcode >= NUR_OP_MAXOPCODE)
        return TZC_REFUSE(TZC_ERR_INVALID_ARGUMENT, "%u is no opcode", opcode);
    // The records come from a table of the shader, while the ids below count up per function. A
    // recycled record thus gets a new id.
    auto* inst = static_cast<NUR_Inst*>(tzcBT_AllocEntry(&function->shader->instTable));
    if (!inst) return TZC_ERR_OUT_OF_MEMORY;
    *inst = {};  // a recycled record holds what its last instruction left
    *outInst = inst;
    const NUR_OpcodeInfo& info = opcodeInfo(opcode);
    inst->function = function;
    inst->opcode = opcode;
    inst->id = function->nextInstId++;
    inst->typeId = resultTypeId;
    inst->srcCount = info.sourceCount;
    inst->tie = UINT32_MAX;
    // The clearing above left 0, which is also a number that NUR_Inst_AllocMCInsts may store. All
    // ones marks the index as not set.
    inst->machineCodeIndex = UINT32_MAX;
    if (info.flags & NUR_OPF_HAS_DEST) {
        // A failure here or below returns with outInst already set, so the caller sees a record
        // whose remaining operands are null.
        TZC_TRY(NUR_Function_NewOperand(function, &inst->dest));
        inst->dest->isDest = 1;
    }
    for (NUR_Operand*& source : sourcesOf(inst)) {
        TZC_TRY(NUR_Function_NewOperand(function, &source));
    }
    return TZC_OK;
}

TZC_ERR NUR_Function_AddInstruction(NUR_Function* function, uint32_t opcode, uint32_t resultTypeId,
                                    NUR_Inst** outInst) {
    if (outInst) *outInst = nullptr;
    // Of all that make instructions, this is for front ends.
    TZC_TRY(checkOwner(function, "an instruction", "function"));
    NUR_Inst* inst;
    const TZC_ERR err = NUR_Function_NewInstruction(function, opcode, resultTypeId, &inst);
    if (outInst) *outInst = inst;
    if (!inst) return err;
    // The block must be found before the instruction is appended: endBlock() may ask for the last
    // instruction, which would otherwise be this one, still without a block.
    if (TZC_BASIC_BLOCK* block = endBlock(function)) {
        joinBlock(inst, block);
        block->last = inst;
        if (!block->first) block->first = inst;
    }
    tzcBILST_Append(&function->insts, &inst->links);
    return err;
}

TZC_ERR NUR_Function_PrependInstruction(NUR_Function* function, uint32_t opcode,
                                        uint32_t resultTypeId, NUR_Inst** outInst) {
    NUR_Inst* inst;
    const TZC_ERR err = NUR_Function_NewInstruction(function, opcode, resultTypeId, &inst);
    if (outInst) *outInst = inst;
    if (!inst) return err;
    // Read before the new instruction becomes the head itself.
    const NUR_Inst* next = firstInst(function);
    if (next) inst->sourceLocation = next->sourceLocation;
    // If the function has a debug entry, file, line and column come from that rather than from the
    // next instruction.
    if (const TZC_DIE* entry =
            tzcDIGetDIE(function->debugInfo, static_cast<uint16_t>(function->debugEntry))) {
        inst->sourceFile = entry->sourceId;
        inst->sourceColumn = entry->column;
        inst->sourceLine = entry->line;
    }
    const TZC_CFG* cfg = cfgOf(function);
    if (TZC_BASIC_BLOCK* block = cfg ? entryBlock(cfg) : nullptr) {
        joinBlock(inst, block);
        block->first = inst;
        // The last instruction changes only if the entry block was empty.
        if (!block->last) block->last = inst;
    }
    tzcBILST_Prepend(&function->insts, &inst->links);
    return err;
}

// With keepBlock zero the new instruction belongs to no block even if the reference does, and the
// caller must see to the block.
TZC_ERR NUR_Function_AddInstructionAfter(NUR_Function* function, uint32_t opcode,
                                         uint32_t resultTypeId, NUR_Inst* reference,
                                         uint32_t keepBlock, NUR_Inst** outInst) {
    return addBeside(function, opcode, resultTypeId, reference, keepBlock, outInst, insertAfter);
}

TZC_ERR NUR_Function_AddInstructionBefore(NUR_Function* function, uint32_t opcode,
                                          uint32_t resultTypeId, NUR_Inst* reference,
                                          uint32_t keepBlock, NUR_Inst** outInst) {
    return addBeside(function, opcode, resultTypeId, reference, keepBlock, outInst, insertBefore);
}

// ---- taking instructions out

// What a deleted instruction is filled with, so that whoever still uses it notices.
constexpr int kGone = 0xDE;

// Only until another instruction gets its memory.
TZC_READS_POISON static bool isDeleted(const NUR_Inst* inst) {
    // NUR_Function_NewInstruction refuses opcodes this large, so one is taken for the 0xDE bytes
    // of a deleted record.
    return inst->opcode >= NUR_OP_MAXOPCODE;
}

// The record and its operands live on, and NUR_Function_MoveInstructionBefore can put it back. Its
// label references are gone, though: a jump put back this way is no longer among its label's
// referrers.
TZC_ERR NUR_Function_RemoveInstruction(NUR_Function* function, NUR_Inst* inst) {
    if (!function || !inst || isDeleted(inst))
        return TZC_REFUSE(TZC_ERR_INVALID_ARGUMENT,
                          "an instruction to take out is null, or was deleted before");
    dropReferences(function, inst);
    unlink(function, inst);
    return TZC_OK;
}

TZC_ERR NUR_Function_DeleteInstruction(NUR_Function* function, NUR_Inst* inst) {
    TZC_TRY(NUR_Function_RemoveInstruction(function, inst));
    // The operands go before the fill, since freeing them reads the sources, their count and the
    // function from the record.
    NUR_Inst_SetSrcNum(inst, 0);
    NUR_Inst_FreeDest(inst);
    std::memset(static_cast<void*>(inst), kGone, sizeof *inst);
    tzcBT_FreeEntry(&function->shader->instTable, inst);
    return TZC_OK;
}

// The instruction goes on living, so its label and its place in jump lists stay.
TZC_ERR NUR_Function_MoveInstructionBefore(NUR_Function* function, NUR_Inst* before,
                                           NUR_Inst* inst) {
    // Unlinking the instruction would take away the very place it is to go to.
    if (before == inst) return TZC_OK;
    if (!before || !inst)
        return TZC_REFUSE(TZC_ERR_INVALID_ARGUMENT,
                          "an instruction to move, or its place, is null");
    // This must come first, because inserting overwrites the links by which the old block's bounds
    // are corrected. Afterwards the instruction is in the block of its new neighbour, or in none
    // if that has none.
    unlink(function, inst);
    insertBefore(function, before, inst, /*keepBlock=*/true);
    return TZC_OK;
}

TZC_ERR NUR_Function_RemoveInstructionCheckBB(NUR_Function* function, NUR_Inst* inst,
                                              uint32_t* outEmptied) {
    return checkBlock(inst, outEmptied,
                      [&] { return NUR_Function_RemoveInstruction(function, inst); });
}

TZC_ERR NUR_Function_DeleteInstructionCheckBB(NUR_Function* function, NUR_Inst* inst,
                                              uint32_t* outEmptied) {
    return checkBlock(inst, outEmptied,
                      [&] { return NUR_Function_DeleteInstruction(function, inst); });
}

TZC_ERR NUR_Function_MoveInstructionBeforeCheckBB(NUR_Function* function, NUR_Inst* before,
                                                  NUR_Inst* inst, uint32_t* outEmptied) {
    return checkBlock(inst, outEmptied,
                      [&] { return NUR_Function_MoveInstructionBefore(function, before, inst); });
}

// The instruction keeps its place in the list and the block, so bounds and counts hold and a loop
// over the code can go on from it.
TZC_ERR NUR_Function_ChangeInstToNop(NUR_Function* function, NUR_Inst* inst) {
    if (!inst) return refuseOwner(inst, "a NOP", "instruction");
    // Done first, as it reads the destination and the opcode, which the next lines wipe.
    dropReferences(function, inst);
    NUR_Inst_SetSrcNum(inst, 0);
    NUR_Inst_FreeDest(inst);
    inst->opcode = NUR_OP_NOP;
    inst->condition = NUR_COND_NONE;
    return TZC_OK;
}

// ---- operands of an instruction

void NUR_Inst_FreeSource(NUR_Inst* inst, uint32_t index) {
    if (!inst || index >= NUR_MAX_SOURCES) return;
    (void)NUR_Function_FreeOperand(functionOf(inst), inst->src[index]);
    inst->src[index] = nullptr;
}

void NUR_Inst_FreeDest(NUR_Inst* inst) {
    (void)NUR_Function_FreeOperand(functionOf(inst), inst->dest);
    inst->dest = nullptr;
}

// The instruction takes the operand over and frees the one it replaces. The number of sources does
// not grow; NUR_Inst_SetSrcNum does that.
void NUR_Inst_SetSource(NUR_Inst* inst, uint32_t index, NUR_Operand* operand) {
    if (!nurIsThere(inst, "a source of an instruction")) return;
    // Setting the operand that is there already must do nothing, or it would be freed and then
    // kept.
    if (index >= NUR_MAX_SOURCES || inst->src[index] == operand) return;
    // What lies beyond the count is not treated as a source, so it is overwritten without being
    // freed.
    if (index < inst->srcCount) NUR_Inst_FreeSource(inst, index);
    inst->src[index] = operand;
}

void NUR_Inst_SetDest(NUR_Inst* inst, NUR_Operand* operand) {
    if (!nurIsThere(inst, "the destination of an instruction")) return;
    if (inst->dest == operand) return;
    NUR_Inst_FreeDest(inst);
    inst->dest = operand;
}

// Going from 4 to 2 frees sources 2 and 3. Going up makes no operands: the added places show what
// src holds there, which is null or an operand set in advance.
void NUR_Inst_SetSrcNum(NUR_Inst* inst, uint32_t count) {
    if (!nurIsThere(inst, "the number of sources of an instruction")) return;
    count = std::min<uint32_t>(count, NUR_MAX_SOURCES);
    for (uint32_t i = count; i < inst->srcCount; ++i) NUR_Inst_FreeSource(inst, i);
    inst->srcCount = count;
}

TZC_ERR NUR_Inst_AllocMCInsts(NUR_Inst* inst, NUR_Shader* shader, uint32_t count, uint32_t index,
                              uint32_t withIndex) {
    TZC_MM* mm = &shader->pool.mm;
    // The old machine code goes first, and pointer and count are reset before anything can fail.
    // After an error the instruction has none, not a count without memory. A count of 0 simply
    // releases it.
    tzcMM_Free(mm, inst->machineCode);
    inst->machineCode = nullptr;
    inst->machineCodeCount = 0;
    if (withIndex) inst->machineCodeIndex = index;
    if (!count) return TZC_OK;
    inst->machineCode = allocArray<TZC_MC_INST>(mm, count);
    if (!inst->machineCode) return TZC_ERR_OUT_OF_MEMORY;
    inst->machineCodeCount = count;
    return TZC_OK;
}

// ---- questions

// Null finds the first place without a source.
uint32_t NUR_Inst_GetSourceIndex(const NUR_Inst* inst, const NUR_Operand* operand) {
    for (uint32_t i = 0; i < NUR_MAX_SOURCES; ++i) {
        // Places beyond the count are read as null. With three sources, all set, null gives 3; if
        // nothing matches, the result is NUR_MAX_SOURCES.
        if ((i < inst->srcCount ? inst->src[i] : nullptr) == operand) return i;
    }
    return NUR_MAX_SOURCES;
}

// The operand's kind is not checked, so the instruction must really be a call.
NUR_Function* NUR_Inst_GetCallee(const NUR_Inst* call) {
    return call && call->dest ? call->dest->function : nullptr;
}

NUR_Inst* NUR_Inst_GetBranchTargetInst(const NUR_Inst* jump) {
    const NUR_Label* label = jumpTarget(jump);
    return label ? label->definition : nullptr;
}

// Null if the label has no definition yet, or if the defining LABEL stands in no block.
TZC_BASIC_BLOCK* NUR_Inst_GetBranchTargetBB(const NUR_Inst* jump) {
    const NUR_Inst* target = NUR_Inst_GetBranchTargetInst(jump);
    return target && target->inBlock ? target->block : nullptr;
}

uint32_t NUR_Inst_IsBarrier(const NUR_Inst* inst) {
    return inst->opcode == NUR_OP_BARRIER;
}

uint32_t NUR_Inst_IsComponentwise(const NUR_Inst* inst) {
    return isComponentwise(inst);
}

// What an instruction stores. It is established that the two questions below take the wide vision
// atomic for a store too, though not the narrow one.
static const NUR_Operand* storedData(const NUR_Inst* inst) {
    return inst->opcode == NUR_OP_VX_ATOMIC_S_B ? inst->src[3] : storedDataOf(inst);
}

// Whether a vision instruction leaves components of the register alone. Its modifier names those
// that it writes.
static bool writesVisionPart(const NUR_Inst* inst) {
    const NUR_Operand* data = storedData(inst);
    // A store is judged by the type of the data that it stores, other instructions by that of
    // their destination.
    const NUR_Operand* written = data ? data : inst->dest;
    if (!written || !isBuiltinType(written->typeId)) return false;
    const uint32_t perRegister = builtinType(written->typeId).componentsPerReg;
    for (const NUR_Operand* source : sourcesOf(inst)) {
        if (!source || source->kind != NUR_OPND_VX_MODIFIER) continue;
        const VxModifier modifier = vxModifier(*source);
        // Both bins are included. With 16 components per register, bins 0 to 15 give 15 and cover
        // it, while bins 0 to 7 give 7 and leave a part. An end before the start wraps to a huge
        // number and counts as partial.
        if (uint32_t{modifier.endBin} - modifier.startBin != perRegister - 1) return true;
    }
    return false;
}

// Where this is true, the destination's earlier value may survive in part, so a pass must not take
// the earlier write for dead.
uint32_t NUR_Inst_IsPartialDestWrite(const NUR_Inst* inst) {
    switch (inst->opcode) {
        // If its condition fails, the old value stays.
        case NUR_OP_CMOV:
            return 1;
        case NUR_OP_IMG_READ:
        case NUR_OP_IMG_READ_3D:
        case NUR_OP_IMG_LOAD:
        case NUR_OP_IMG_LOAD_3D:
            return (ztGetOptimizerOption()[ztOPTION_FEATURES] & ztFEATURE_PARTIAL_IMAGE_READ) != 0;
        case NUR_OP_SWIZZLE:
            // Here the answer is recorded on the instruction itself and not derived from its
            // operands.
            return !inst->isFullDef;
        default:
            return nurOpcodeIsVisionExtension(inst->opcode) &&
                   (keepsPartOfBins(inst->opcode) || writesVisionPart(inst));
    }
}

// An instruction that stores nothing gives 0, the same as one whose data is a plain temporary.
uint32_t NUR_Inst_StoreDataIsNonTemp(const NUR_Inst* inst) {
    const NUR_Operand* data = storedData(inst);
    if (!data) return 0;
    if (data->kind == NUR_OPND_IMMEDIATE || data->kind == NUR_OPND_CONST) return 1;
    if (data->kind != NUR_OPND_SYMBOL) return 0;
    // A symbol reached through an index counts whatever its kind; without an index, uniforms and
    // images do.
    return data->indexMode != NUR_INDEX_NONE || data->symbol->kind == NUR_SYM_UNIFORM ||
           data->symbol->kind == NUR_SYM_IMAGE;
}
