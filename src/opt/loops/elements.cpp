// A sum that finds an element of a buffer changes from round to round, but may have a part that
// does not. The buffer's address takes that over in front of the loop:
//
//                                            MUL   distance, row, 4
//     head:  ADD   t, row, i                 ADD   start, buffer, distance
//            MUL   u, t, 4             head: MOV   t, i
//            LOAD  v, buffer, u              MUL   u, t, 4
//                                            LOAD  v, start, u
//
// The 4 in front of the loop is found on the way from the sum to the LOAD. For each value on this
// way allBuffers() knows its *growth*: by how much it grows when the sum grows by 1. That is 1 for
// t itself, and 4 for u. The LOAD adds u to the address, so an element takes 4 bytes.
#include "nur/emitter.h"
#include "opt/common/chains.h"
#include "opt/loops/hoisting.h"

namespace tzc {
namespace {

// ---- one step from a value to what is computed from it

bool isPlainWord(const NUR_Operand* operand) {
    const uint32_t scalar = scalarTypeOf(operand->typeId);
    return (operand->kind == NUR_OPND_IMMEDIATE ||
            (operand->kind == NUR_OPND_SYMBOL && !isIndexed(operand))) &&
           (scalar == NUR_TYPE_INT || scalar == NUR_TYPE_UINT) && !isModifiedOrShifted(operand);
}

// Whether the source is the same in all rounds.
bool isFixed(const TZC_LOOP_INFO* loop, NUR_Inst* inst, NUR_Operand* source) {
    return isLiteral(source) ||
           (!loop->opts->hidden.has(source) && !tzcLOOP_CountDefs(loop, regsRead(inst, source)));
}

// The one beside this, of the first two.
NUR_Operand* otherSource(const NUR_Inst* inst, const NUR_Operand* source) {
    return inst->src[source == inst->src[0] ? 1 : 0];
}

// By how much the reader's result grows when this source grows by 1; 0 when that is not known.
uint32_t growthFactor(const TZC_LOOP_INFO* loop, NUR_Inst* reader, const NUR_Operand* source) {
    if (!std::ranges::all_of(sourcesOf(reader), isPlainWord)) return 0;
    if (reader->opcode == NUR_OP_MOV) return 1;
    if (reader->opcode == NUR_OP_ADD)
        return isFixed(loop, reader, otherSource(reader, source)) ? 1 : 0;
    const bool isShift = reader->opcode == NUR_OP_LSHIFT;
    if ((!isShift && reader->opcode != NUR_OP_MUL) || source != reader->src[0]) return 0;
    const NUR_Operand* factor = reader->src[1];
    if (factor->kind != NUR_OPND_IMMEDIATE) return 0;
    return isShift ? 1u << (factor->immediate & 31) : factor->immediate;
}

// The buffer's address, if the reader adds the value to one: a load or store does, and so may an
// ADD. Null for any other reader.
//
// A register will stand in the place of this address, and no longer tell which buffer is accessed.
// For two kinds of buffers later passes must know that, so they are left out: nothing changes a
// uniform block, and anybody may change a volatile buffer.
NUR_Operand* bufferBeside(const TZC_LOOP_INFO* loop, NUR_Inst* reader, const NUR_Operand* value) {
    const bool isAccess =
        (isPlainLoad(reader->opcode) || isPlainStore(reader->opcode)) && value == reader->src[1];
    const bool isSum = reader->opcode == NUR_OP_ADD && reader->dest->swizzle == NUR_ENABLE_X;
    if (!isAccess && !isSum) return nullptr;
    NUR_Operand* buffer = otherSource(reader, value);
    if (buffer->kind != NUR_OPND_SYMBOL || !isPlainWord(buffer)) return nullptr;
    const bool isAddress = namesUniform(buffer)
                               ? buffer->symbol->storageClass == NUR_UNIFORM_STORAGE_BLOCK_ADDR &&
                                     !(buffer->symbol->qualifier & NUR_QUALIFIER_VOLATILE)
                               : isAccess && isFixed(loop, reader, buffer);
    return isAddress ? buffer : nullptr;
}

// ---- all the way from a sum to the buffers

// Calls visit(buffer, growth) for each address to which the value is added, or anything computed
// from it, until one call returns false. Returns false as well when the value has any other use.
template <class Visit>
bool allBuffers(const TZC_LOOP_INFO* loop, NUR_Inst* value, uint32_t growth, Visit& visit,
                uint32_t depth = 0) {
    constexpr uint32_t kMostSteps = 8;  // from the sum to the access
    if (depth > kMostSteps || !isPlainWord(value->dest) || value->dest->swizzle != NUR_ENABLE_X ||
        loop->opts->hidden.has(value->dest) || !loop->opts->readers.isKnown(value))
        return false;
    return loop->opts->readers.all(value, [&](const Readers::Read& read) {
        NUR_Inst* reader = read.inst;
        if (!isInLoop(loop, reader) || !precedesInEveryRound(loop, value, reader) ||
            !isPlainWord(read.source))
            return false;
        if (NUR_Operand* buffer = bufferBeside(loop, reader, read.source))
            return visit(buffer, growth);
        const uint32_t factor = growthFactor(loop, reader, read.source);
        return factor && allBuffers(loop, reader, growth * factor, visit, depth + 1);
    });
}

// What a sum finds: elements of one buffer, all of one size.
struct Elements {
    const NUR_Operand* buffer = nullptr;  // null when it does anything else, or is no sum
    uint32_t size = 0;                    // in bytes
};

Elements elementsFoundBy(const TZC_LOOP_INFO* loop, NUR_Inst* sum) {
    Elements found;
    const auto isAlike = [&](const NUR_Operand* buffer, uint32_t size) {
        if (!found.buffer) found = {buffer, size};
        return buffer->symbol == found.buffer->symbol && buffer->swizzle == found.buffer->swizzle &&
               size == found.size;
    };
    return sum->opcode == NUR_OP_ADD && allBuffers(loop, sum, /*growth=*/1, isAlike) ? found
                                                                                     : Elements{};
}

bool hasElements(const TZC_LOOP_INFO* loop) {
    for (const auto& [block, _] : loop->body) {
        for (NUR_Inst* inst : instsOf(block)) {
            if (findsElements(loop, inst)) return true;
        }
    }
    return false;
}

// ---- what the address takes over

// With `becomesCopies` the loop will be unrolled altogether.
TZC_ERR moveIntoAddress(TZC_LOOP_INFO* loop, bool becomesCopies, NUR_Inst* sum) {
    const Elements found = elementsFoundBy(loop, sum);
    if (!found.buffer || !std::ranges::all_of(sourcesOf(sum), isPlainWord)) return TZC_OK;
    const bool isFirstFixed = isFixed(loop, sum, sum->src[0]);
    if (isFirstFixed == isFixed(loop, sum, sum->src[1])) return TZC_OK;  // both, or none
    const NUR_Operand* fixed = sum->src[isFirstFixed ? 0 : 1];
    // In each copy of a round the counter is a number too. The compiler adds the two, so the sum
    // costs nothing there.
    if (isLiteral(fixed) && becomesCopies) return TZC_OK;
    bool isWorthIt;
    TZC_TRY(isWorthRegister(loop, /*isSmallGain=*/isLarge(loop) && !becomesCopies, &isWorthIt));
    if (!isWorthIt) return TZC_OK;

    loop->opts->trace.show(kTraceHoisting, "a part of this sum goes into the address:\n", sum);
    NUR_Inst* place;
    TZC_TRY(openPreHead(loop, &place));
    Emitter code = Emitter::before(place);
    const Value distance = code.mul(NUR_TYPE_UINT, Value(fixed).x().as(NUR_TYPE_UINT), found.size);
    const Value start =
        code.add(NUR_TYPE_UINT, Value(found.buffer).x().as(NUR_TYPE_UINT), distance);
    TZC_TRY(code.finish());
    const auto beginThere = [&](NUR_Operand* buffer, uint32_t) {
        const bool isBigEndian = buffer->isBigEndian;
        start.storeIn(buffer);
        buffer->isBigEndian = isBigEndian;
        return true;
    };
    allBuffers(loop, sum, /*growth=*/1, beginThere);  // those that elementsFoundBy() has compared
    becomeMove(sum, isFirstFixed ? 1 : 0);
    noteHoisted(loop, 1);
    report(loop->opts->worker, TZC_PASS_SPOILS_DEF_USE);
    return TZC_OK;
}

}  // namespace

bool findsElements(const TZC_LOOP_INFO* loop, NUR_Inst* inst) {
    return elementsFoundBy(loop, inst).buffer;
}

TZC_ERR moveIntoAddresses(TZC_LOOP_INFO* loop) {
    TZC_LOOP_OPTS* opts = loop->opts;
    // Robust access compares each address with its buffer's bounds, and wants them together.
    if (isDebugging() || opts->worker->compileParam->compileFlags & TZC_COMPILE_ROBUST_ACCESS ||
        !isClosedByJumps(loop))
        return TZC_OK;
    TZC_TRY(opts->readers.open(opts->function->shader));
    // Most loops have no such sum, and need no new table of what they write. The one that hoisting
    // has left may be out of date. That does no harm: moveIntoAddress() asks again, by a new one.
    if (!hasElements(loop)) return TZC_OK;
    TZC_TRY(tzcLOOP_BuildDefTable(loop));
    TZC_TRY(tzcLOOP_ComputeBackBone(loop));
    bool becomesCopies = false;
    TZC_TRY(willUnrollFully(loop, &becomesCopies));
    for (const auto& [block, _] : loop->body) {
        if (!tzcLOOP_IsBackBoneBB(loop, block)) continue;
        for (NUR_Inst* inst : instsOf(block)) TZC_TRY(moveIntoAddress(loop, becomesCopies, inst));
    }
    return TZC_OK;
}

}  // namespace tzc
