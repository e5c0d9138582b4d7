// An instruction goes out in these steps:
//
//     rereadSources()   what it would misread, it reads through a move
//     placeChannels()   its channels move to where the result's temp has them
//     emitInThreads()   in dual-16 code it may go out once for each thread
//
// Some instructions cannot write the result as it must be: then a move behind them does that. An
// example needs all of it, in dual-16 code (threads.cpp explains pairs and their mark .hp). By a
// float in r2 it chooses an integer from the pair r6 and r7, or a short from r8, for the pair r4
// and r5:
//
//     as the row has it       select.not         r4.hp, r2, r6.hp, r8
//
//     widenByMove() lets it   select.not         r0, r2, r6.hp, r8
//     write a scratch         mov.s32            r4.hp, r0
//     register
//
//     rereadSources()         mov.s32            r1, r6.hp
//                             select.not.denorm  r0, r2, r1, r8
//                             mov.s32            r4.hp, r0
//
//     emitInThreads()         mov.t0.s32         r1, r6.hp
//                             mov.t1.s32         r1, r7.hp
//                             select.not.denorm  r0, r2, r1, r8
//                             mov.t0.s32         r4.hp, r0
//                             mov.t1.s32         r5.hp, r0
#include "legacy/codegen/engine/send.h"

#include "legacy/codegen/engine/misread.h"

namespace tzc::cg {
namespace {

using namespace mcField;

// The row's instruction alone, with the moves before it.
ztSTATUS sendInstruction(Row& row) {
    TZC_TRY(rereadSources(row));
    row.placeChannels();
    return emitInThreads(row);
}

// A move that writes what the row's instruction writes now, of the result's type.
TZC_MC_INST moveToDestOf(const Row& row) {
    TZC_MC_INST move = instruction(MC_OP_MOV, _ztCG_TypeOfFormat(row.format()));
    copyDest(move, row.inst);
    mcSet(move, kSaturate, row.saturatesResult);
    return move;
}

// `operand` is what the move reads; none for a scratch register.
ztSTATUS emitMoveToResult(const Row& row, const TZC_MC_INST& move, const sl::Source& operand) {
    return emitInThreads({.codegen = row.codegen,
                          .match = row.match,
                          .inst = move,
                          .operands = {{}, {}, operand},
                          .givesResult = true});
}

// Whether a SELECT or CMP of floats gives integers to a pair, or the other way round. It would
// widen the 16 bits that it has chosen as those of its own type.
bool widensWrongly(const Row& row) {
    return row.codegen->isDual16 && row.givesResult && mcGet(row.inst, kDestHighPrecision) &&
           picksAnotherType(row.inst, _ztCG_TypeOfFormat(row.format()));
}

// The instruction leaves 16 bits in a scratch register, and the move widens them.
ztSTATUS widenByMove(Row& row) {
    TZC_MC_INST move = moveToDestOf(row);
    uint32_t scratch;
    TZC_TRY(takeScratch(row.codegen, ztSL_ENABLE_XYZW, &scratch));
    setDest(row.inst, scratch, maskOf(row.inst));
    mcSet(row.inst, kSaturate, 0);
    TZC_TRY(sendInstruction(row));
    // Only now do the channels lie where the result has them.
    mcSet(move, kWriteMask, maskOf(row.inst));
    _ztCG_SetSource(move, 2, readDest(row.inst));
    return emitMoveToResult(row, move, {});
}

// An instruction of another type than the result cannot, but for I2F: that has the type of its
// source, and saturates the float that it gives. Nor can the last of two rows that are for one
// thread each, since it would leave out the other thread. The move serves both:
//
//     add.t0   r2, r1, -c0.hp
//     add.t1   r2, r1, -c0.hp
//     mov.sat  r2, r2
bool canSaturate(const Row& row) {
    return threadOf(row.inst) == MC_THREAD_BOTH &&
           (typeOf(row.inst) == _ztCG_TypeOfFormat(row.format()) ||
            opcodeOf(row.inst) == MC_OP_I2F);
}

// The instruction writes the result as it is, and the move saturates it in its place.
ztSTATUS saturateByMove(Row& row) {
    mcSet(row.inst, kSaturate, 0);
    TZC_TRY(sendInstruction(row));
    TZC_MC_INST move = moveToDestOf(row);
    _ztCG_SetSource(move, 2, readDest(move));
    return emitMoveToResult(row, move, sl::targetOf(row.last()).read());
}

}  // namespace

ztSTATUS sendRow(Row& row) {
    if (widensWrongly(row)) return widenByMove(row);
    if (row.saturatesResult && !canSaturate(row)) return saturateByMove(row);
    return sendInstruction(row);
}

}  // namespace tzc::cg
