// A sum that finds an element of a buffer changes from round to round, but may have a part that
// does not. The buffer's address takes that over in front of the loop:
//
//                                            MUL   distance, row, 4
//     head:  ADD   t, row, i                 ADD   start, buffer, distance
//            MUL   u, t, 4             head: MOV   t, i
//            LOAD  v, buffer, u              MUL   u, t, 4
//                                            LOAD  v, start, u
#include "nur/emitter.h"
#include "opt/common/chains.h"
#include "opt/loops/hoisting.h"

namespace tzc {
namespace {

// ---- from the sum to the accesses

bool isPlainWord(const NUR_Operand* operand) {
    const uint32_t scalar = scalarTypeOf(operand->typeId);
    return (operand->kind == NUR_OPND_IMMEDIATE ||
            (operand->kind == NUR_OPND_SYMBOL && !isIndexed(operand))) &&
           (scalar == NUR_TYPE_INT || scalar == NUR_TYPE_UINT) && !isModifiedOrShifted(operand);
}

// By which number the reader multiplies this source; 0 for any other reader.
uint32_t factorBeside(const NUR_Inst* reader, const NUR_Operand* source) {
    const bool isShift = reader->opcode == NUR_OP_LSHIFT;
    if ((!isShift && reader->opcode != NUR_OP_MUL) || source != reader->src[0]) return 0;
    const NUR_Operand* number = reader->src[1];
    if (number->kind != NUR_OPND_IMMEDIATE || !isPlainWord(number)) return 0;
    return isShift ? 1u << (number->immediate & 31) : number->immediate;
}

bool isFixed(const TZC_LOOP_INFO* loop, NUR_Inst* inst, NUR_Operand* source) {
    return isLiteral(source) ||
           (!loop->opts->hidden.has(source) && !tzcLOOP_CountDefs(loop, regsRead(inst, source)));
}

// The address to which the reader adds the index; null when it does anything else. Accesses will
// name a register in its place. So it is not that of a uniform block, by which readsUniformBlock()
// knows that nothing changes the memory, nor that of a volatile buffer, which anybody may change.
NUR_Operand* bufferBeside(const TZC_LOOP_INFO* loop, NUR_Inst* reader, const NUR_Operand* index) {
    const bool isAccess = isPlainLoad(reader->opcode) || isPlainStore(reader->opcode);
    const bool isSum = reader->opcode == NUR_OP_ADD && reader->dest->swizzle == NUR_ENABLE_X;
    if (isAccess ? index != reader->src[1] : !isSum) return nullptr;
    NUR_Operand* buffer = reader->src[index == reader->src[0]];
    if (buffer->kind != NUR_OPND_SYMBOL || !isPlainWord(buffer)) return nullptr;
    const bool isAddress = namesUniform(buffer)
                               ? buffer->symbol->storageClass == NUR_UNIFORM_STORAGE_BLOCK_ADDR &&
                                     !(buffer->symbol->qualifier & NUR_QUALIFIER_VOLATILE)
                               : isAccess && isFixed(loop, reader, buffer);
    return isAddress ? buffer : nullptr;
}

// Whether the result is the index, or that and something fixed.
bool handsOn(const TZC_LOOP_INFO* loop, NUR_Inst* reader, const NUR_Operand* index) {
    return std::ranges::all_of(sourcesOf(reader), isPlainWord) &&
           (reader->opcode == NUR_OP_MOV ||
            (reader->opcode == NUR_OP_ADD &&
             isFixed(loop, reader, reader->src[index == reader->src[0]])));
}

// Follows the index to all accesses that find their element by it, or compute its address, and
// calls visit(buffer, size) for each, until one call returns false. False as well when anything
// else reads the index. When that is 1 more, the place in the buffer is `size` bytes farther on: 1
// for t in the example, and 4 for u.
template <class Visit>
bool allElements(const TZC_LOOP_INFO* loop, NUR_Inst* index, uint32_t size, Visit& visit,
                 uint32_t depth = 0) {
    constexpr uint32_t kMostSteps = 8;  // from the index to the access
    if (depth > kMostSteps || !isPlainWord(index->dest) || index->dest->swizzle != NUR_ENABLE_X ||
        loop->opts->hidden.has(index->dest) || !loop->opts->readers.isKnown(index))
        return false;
    return loop->opts->readers.all(index, [&](const Readers::Read& read) {
        NUR_Inst* reader = read.inst;
        if (!isInLoop(loop, reader) || !precedesInEveryRound(loop, index, reader) ||
            !isPlainWord(read.source))
            return false;
        if (NUR_Operand* buffer = bufferBeside(loop, reader, read.source))
            return visit(buffer, size);
        const uint32_t factor =
            handsOn(loop, reader, read.source) ? 1 : factorBeside(reader, read.source);
        return factor && allElements(loop, reader, size * factor, visit, depth + 1);
    });
}

}  // namespace

Elements elementsFoundBy(const TZC_LOOP_INFO* loop, NUR_Inst* sum) {
    Elements found;
    const auto isAlike = [&](const NUR_Operand* buffer, uint32_t size) {
        if (!found.buffer) found = {buffer, size};
        return buffer->symbol == found.buffer->symbol && buffer->swizzle == found.buffer->swizzle &&
               size == found.size;
    };
    return sum->opcode == NUR_OP_ADD && allElements(loop, sum, 1, isAlike) ? found : Elements{};
}

// ---- from there to the buffer's address

namespace {

bool hasElements(const TZC_LOOP_INFO* loop) {
    for (const auto& [block, _] : loop->body) {
        for (NUR_Inst* inst : instsOf(block)) {
            if (elementsFoundBy(loop, inst).buffer) return true;
        }
    }
    return false;
}

// How much a register costs the loop, and what its rounds will become.
struct Prospects {
    bool hasRegistersToSpare = false;
    bool becomesCopies = false;
};

TZC_ERR findProspects(TZC_LOOP_INFO* loop, Prospects* outProspects) {
    bool becomesCopies = false;
    TZC_TRY(willUnrollFully(loop, &becomesCopies));
    *outProspects = {becomesCopies || !isLarge(loop), becomesCopies};
    return TZC_OK;
}

TZC_ERR moveIntoAddress(TZC_LOOP_INFO* loop, const Prospects& prospects, NUR_Inst* sum) {
    const Elements found = elementsFoundBy(loop, sum);
    if (!found.buffer || !std::ranges::all_of(sourcesOf(sum), isPlainWord)) return TZC_OK;
    const bool isSecondFixed = isFixed(loop, sum, sum->src[1]);
    NUR_Operand* fixed = sum->src[isSecondFixed];
    if (isFixed(loop, sum, sum->src[0]) == isSecondFixed) return TZC_OK;  // both, or none
    // In each copy of a round the counter is a number too. The compiler adds the two, so the sum
    // costs nothing there.
    if (isLiteral(fixed) && prospects.becomesCopies) return TZC_OK;
    bool isWorthIt;
    TZC_TRY(isWorthRegister(loop, !prospects.hasRegistersToSpare, &isWorthIt));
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
    allElements(loop, sum, 1, beginThere);  // for the accesses that elementsFoundBy() has compared
    becomeMove(sum, !isSecondFixed);
    noteHoisted(loop, 1);
    report(loop->opts->worker, TZC_PASS_SPOILS_DEF_USE);
    return TZC_OK;
}

}  // namespace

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
    Prospects prospects;
    TZC_TRY(findProspects(loop, &prospects));
    for (const auto& [block, _] : loop->body) {
        if (!tzcLOOP_IsBackBoneBB(loop, block)) continue;
        for (NUR_Inst* inst : instsOf(block)) TZC_TRY(moveIntoAddress(loop, prospects, inst));
    }
    return TZC_OK;
}

}  // namespace tzc
