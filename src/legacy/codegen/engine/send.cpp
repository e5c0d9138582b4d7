// An instruction goes out in these steps:
//
//     rereadSources()   what it would misread, it reads through a move (misread.cpp tells when)
//     placeChannels()   its channels move to where the result's temp has them
//     emitInThreads()   in dual-16 code it may go out once for each thread (threads.cpp)
//
// One case takes the steps for one thread after the other. In dual-16 code a value of 32 bits lies
// in a pair of registers, one for each thread, and the mark .hp stands for it. Here a float in r2
// chooses an integer for the pair r4 and r5: 32 bits from the pair r6 and r7, or 16 from r8.
//
//     select.not  r4.hp, r2, r6.hp, r8
//
// As an instruction of floats it would widen r8 as a float. A move of integers has to do that, and
// the 32 bits that it gives need a scratch register for each thread:
//
//     mov.t0.s32     r0.hp, r8
//     select.t0.not  r4.hp, r2, r6.hp, r0.hp
//     mov.t1.s32     r1.hp, r8
//     select.t1.not  r5.hp, r2, r7.hp, r1.hp
#include "legacy/codegen/engine/send.h"

#include "legacy/codegen/engine/misread.h"

namespace tzc::cg {
namespace {

using namespace mcField;

ztSTATUS sendInOneGo(Row& row) {
    TZC_TRY(rereadSources(row));
    row.placeChannels();
    return emitInThreads(row);
}

// The row's instruction alone, with the moves before it.
ztSTATUS sendInstruction(Row& row) {
    if (!choosesForPair(row) || threadOf(row.inst) != MC_THREAD_BOTH) return sendInOneGo(row);
    for (const uint32_t thread : {MC_THREAD_0, MC_THREAD_1}) {
        Row ofThread = row;
        setThread(ofThread.inst, thread);
        TZC_TRY(sendInOneGo(ofThread));
    }
    row.placeChannels();  // for saturateByMove()
    return ztSTATUS_OK;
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

// The instruction writes the result as it is, and a move saturates it in its place.
ztSTATUS saturateByMove(Row& row) {
    mcSet(row.inst, kSaturate, 0);
    TZC_TRY(sendInstruction(row));
    TZC_MC_INST move = instruction(MC_OP_MOV, _ztCG_TypeOfFormat(row.format()));
    copyDest(move, row.inst);
    mcSet(move, kSaturate, 1);
    _ztCG_SetSource(move, 2, readDest(move));
    return emitInThreads({.codegen = row.codegen,
                          .match = row.match,
                          .inst = move,
                          .operands = {{}, {}, sl::targetOf(row.last()).read()},
                          .givesResult = true});
}

}  // namespace

ztSTATUS sendRow(Row& row) {
    return row.saturatesResult && !canSaturate(row) ? saturateByMove(row) : sendInstruction(row);
}

}  // namespace tzc::cg
