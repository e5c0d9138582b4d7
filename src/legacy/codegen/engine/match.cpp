// Matches patterns against the code. Whatever a pattern's predicates say, these rules hold:
//
// - The run lies in one function, ends where a group ends, and is entered only at its start, or by
//   its own jumps.
// - All that reads a producer's result is in the pattern, and reads it whole, as it was written and
//   through one swizzle, negated only where the row says so. A producer neither saturates nor
//   rounds.
// - A number that comes twice is the same operand, once all sources are seen in the channels of the
//   result.
// - What a jump of the pattern guards is run in any case, so it is neither indexed nor saturated.
//
// An example, with match(ztSL_MUL, {1, 2, 3}) and match(ztSL_SUB, {4, 1, 5}):
//
//     MUL t7.y, a, b
//     SUB t8.z, t7.y, c
//
// bind() goes down the rows and finds what each name stands for. compose() goes up again, and makes
// each producer compute what its reader sees:
//
//     name    bind()                                  compose()
//     1       t7, which the pattern writes and        the SUB reads it as .yyyy and needs z, so the
//             reads once: a producer's result         MUL is made to give z
//     2, 3    the sources of the MUL, a and b         read as a.yyyy and b.yyyy from now on
//     4       t8, the result
//     5       the second source of the SUB, c
//
// So the row MAD {4, 2, 3, -5} becomes mad t8.z, a.y, b.y, -c.
//
// All is done on copies, so a pattern that fails leaves no trace.
#include "legacy/codegen/engine/pattern.h"

using namespace tzc;
using namespace tzc::cg;

namespace {

using Rows = std::span<const ztCG_PATTERN_ROW>;

bool isInteger(uint32_t format) {
    return format == ztSL_INT || format == ztSL_UINT || format == ztSL_BOOL;
}

// The components of a source that the result depends on.
uint32_t _ztCG_GetReadComponents(const ztSL_INSTRUCTION& inst, uint32_t slot) {
    return sl::componentsRead(inst.source[slot].swizzle, sl::positionsRead(inst));
}

// How a producer has to read a source, so that it gives at once what its reader sees of the result.
// One that looks across the channels gives the same in all of them.
uint32_t _ztCG_ComposeSwizzle(const ztSL_INSTRUCTION& producer, uint32_t readersSwizzle,
                              uint32_t sourceSwizzle) {
    const bool isPerComponent =
        sl::hasFlag(producer, sl::kPerComponent) &&
        !mcIsAny(producer.target.condition, ztSL_COND_ALLMSB, ztSL_COND_ANYMSB);
    return isPerComponent ? sl::composeSwizzles(sourceSwizzle, readersSwizzle) : sourceSwizzle;
}

bool isEnteredFromOutside(const ztLINKTREE* tree, uint32_t first, uint32_t index) {
    for (const ztLINKTREE_CODE_REF* caller : Chain(tree->codeArray[index].callers))
        if (caller->index < first || caller->index >= index) return true;
    return false;
}

bool isClosedRun(const Site& site, uint32_t count) {
    const ztLINKTREE* tree = site.tree();
    const uint32_t end = site.index + count;
    // A group stays whole, but for a fused product: its first half has patterns of its own.
    if (tree->codeArray[end - 1].groupEnd != end && site.inst->opcode != ztSL_FMA_MUL) return false;
    const bool startsWithJump = sl::isJump(*site.inst);
    for (uint32_t row = 1; row < count; ++row) {
        const ztSL_INSTRUCTION& inst = site.inst[row];
        if (tree->codeArray[site.index + row].owner != tree->codeArray[site.index].owner ||
            isEnteredFromOutside(tree, site.index, site.index + row))
            return false;
        // What the jump guards is run in any case. Only the MOVs among it read anything, and a MOV
        // has one source.
        if (startsWithJump && (inst.saturate || inst.target.indexMode || inst.source[0].indexMode))
            return false;
    }
    return true;
}

bool fitsRows(const Site& site, Rows rows) {
    if (rows.size() > site.tree()->codeCount - site.index) return false;
    for (uint32_t row = 1; row < rows.size(); ++row)
        if (site.inst[row].opcode != rows[row].opcode) return false;
    for (uint32_t row = 0; row < rows.size(); ++row)
        if (rows[row].predicate && !rows[row].predicate(site.at(row))) return false;
    return isClosedRun(site, rows.size());
}

bool namesTarget(const sl::Source& source, const sl::Target& target) {
    return source.isTemp() && source.index == target.index &&
           source.indexMode == target.indexMode && source.indexReg == target.indexReg &&
           !source.hasModifier();
}

bool isSameTarget(const sl::Target& a, const sl::Target& b) {
    return a.index == b.index && a.indexMode == b.indexMode && a.indexReg == b.indexReg &&
           a.enable == b.enable;
}

bool agreeAt(uint32_t positions, uint32_t swizzle, uint32_t other) {
    for (const uint32_t position : {X, Y, Z, W})
        if (positions >> position & 1 &&
            sl::componentAt(swizzle, position) != sl::componentAt(other, position))
            return false;
    return true;
}

// The LOAD before an atomic only says where; it writes nothing that another could read.
bool isAddressOfAtomic(const ztSL_INSTRUCTION& inst) {
    return inst.opcode == ztSL_LOAD;
}

// Whether the fused instruction, which computes in the format of the reader's result, gives what
// the producer would have given.
bool computesAlike(const ztSL_INSTRUCTION& producer, const ztSL_INSTRUCTION& reader) {
    // What these test, and what does not work by components, has a format of its own.
    if (!sl::hasFlag(reader, sl::kPerComponent) || mcIsAny(reader.opcode, ztSL_SET, ztSL_CMP))
        return true;
    // The low word of a product is the same with a sign and without.
    return reader.target.format == producer.target.format ||
           (isInteger(reader.target.format) && producer.opcode == ztSL_MUL);
}

// Whether the source is the producer's result: all of it, as it was written.
bool readsResult(const ztSL_INSTRUCTION& producer, const ztSL_INSTRUCTION& reader, uint32_t slot,
                 bool isNegated) {
    sl::Source source = sl::sourceOf(reader, slot);
    source.negate ^= isNegated;
    const sl::Target target = sl::targetOf(producer);
    if (isAddressOfAtomic(producer)) return source.isTemp() && source.index == target.index;
    const bool isSameFormat =
        source.format == target.format || (isInteger(source.format) && isInteger(target.format));
    return namesTarget(source, target) && isSameFormat && computesAlike(producer, reader) &&
           !target.saturate && !target.rounding && !reader.rounding &&
           _ztCG_GetReadComponents(reader, slot) == target.enable;
}

// Whether the source of this row is the operand that the binding has.
bool _ztCG_MatchBoundSource(const Match& match, const ztCG_BINDING& binding, uint32_t row,
                            uint32_t slot) {
    const sl::Source bound = match.sourceOf(binding);
    sl::Source source = sl::sourceOf(match.code[row], slot);
    if (!source.isConstant() &&
        !agreeAt(sl::positionsRead(match.code[row]), source.swizzle, bound.swizzle))
        return false;
    source.swizzle = bound.swizzle;
    return sl::readsSame(source, bound) && (!source.hasModifier() || source.format == bound.format);
}

// Whether the row reads a producer's result: an earlier row has written the name. Not if the name
// was read before that: then it is a source, which the pattern overwrites.
bool isProduced(const ztCG_BINDING& binding, uint32_t row) {
    return binding.targetRow >= 0 && binding.targetRow < static_cast<int32_t>(row) &&
           binding.sourceRow < 0;
}

bool bindTarget(Match& match, ztCG_BINDING& binding, uint32_t row) {
    if (!sl::targetIsTemp(match.code[row])) return true;
    if (binding.targetRow >= 0 &&
        !isSameTarget(sl::targetOf(match.code[binding.targetRow]), sl::targetOf(match.code[row])))
        return false;
    binding.targetRow = row;
    return true;
}

// What a source is depends on what the rows have done with its name so far:
//
//     an earlier row has written it     a producer's result
//     it was read before                the same source again: repeatsAgree() compares them later,
//                                       when all are seen in the channels of the result
//     this very row writes it           what the target has held until now: {4, 1, 4} takes a
//                                       `CMP.z t, c, t`
//     none of these                     a new source
bool bindSource(Match& match, int8_t reference, uint32_t row, uint32_t slot) {
    ztCG_BINDING& binding = match.operands[std::abs(reference)];
    const ztSL_INSTRUCTION& inst = match.code[row];
    if (isProduced(binding, row)) {
        ++binding.readCount;
        return readsResult(match.code[binding.targetRow], inst, slot, reference < 0);
    }
    if (binding.sourceRow >= 0) return true;
    binding.sourceRow = row;
    binding.sourceSlot = slot;
    const bool isOwnTarget = binding.targetRow == static_cast<int32_t>(row);
    return !isOwnTarget ||
           (namesTarget(sl::sourceOf(inst, slot), sl::targetOf(inst)) &&
            agreeAt(inst.target.enable, inst.source[slot].swizzle, ztSL_SWIZZLE_XYZW));
}

// Ties each name of the rows to the operand that it stands for. 0 names none, so its binding stays
// empty, and the steps below may look it up like any other.
bool bind(Match& match, Rows rows) {
    for (uint32_t row = 0; row < rows.size(); ++row) {
        if (rows[row].dest && !bindTarget(match, match.operands[rows[row].dest], row)) return false;
        for (const uint32_t slot : {0, 1})
            if (const int8_t reference = rows[row].sources[slot];
                reference && !bindSource(match, reference, row, slot))
                return false;
    }
    return true;
}

bool hasOtherReaders(const ztLINKTREE* tree, const Match& match, const ztCG_BINDING& binding) {
    const ztSL_INSTRUCTION& producer = match.code[binding.targetRow];
    if (isAddressOfAtomic(producer)) return false;
    const ztLINKTREE_TEMP& temp = tree->tempArray[sl::targetOf(producer).number()];
    if (!temp.isPrivate()) return true;
    uint32_t reads = 0;
    for (const ztLINKTREE_ITEM* user : Chain(temp.users)) {
        reads += user->count;
        if (reads > binding.readCount) return true;
    }
    return false;
}

// Makes the producer compute what its readers see.
void giveWhatReadersSee(ztSL_INSTRUCTION& producer, const ztCG_BINDING& result) {
    for (ztSL_SOURCE& source : producer.source)
        source.swizzle = _ztCG_ComposeSwizzle(producer, result.readSwizzle, source.swizzle);
    producer.target.enable = result.enable;
}

// Notes how the row reads the results of producers. All readers of one must have the same swizzle.
bool noteReads(Match& match, const ztCG_PATTERN_ROW& row, const ztSL_INSTRUCTION& inst) {
    for (const uint32_t slot : {0, 1}) {
        ztCG_BINDING& read = match.operands[std::abs(row.sources[slot])];
        if (!read.isProducersResult()) continue;
        const bool hasLaterReader = read.enable;
        if (hasLaterReader && read.readSwizzle != inst.source[slot].swizzle) return false;
        read.readSwizzle = inst.source[slot].swizzle;
        read.enable |= sl::positionsRead(inst);
    }
    return true;
}

// From the last row up: what a row reads is only known once it gives what its own readers see.
bool compose(const ztLINKTREE* tree, Match& match, Rows rows) {
    for (uint32_t row = rows.size(); row-- > 0;) {
        const ztCG_BINDING& result = match.operands[rows[row].dest];
        if (result.isProducersResult()) {
            if (hasOtherReaders(tree, match, result)) return false;
            giveWhatReadersSee(match.code[row], result);
        }
        if (!noteReads(match, rows[row], match.code[row])) return false;
    }
    return true;
}

bool repeatsAgree(const Match& match, Rows rows) {
    for (uint32_t row = 0; row < rows.size(); ++row) {
        for (const uint32_t slot : {0, 1}) {
            const ztCG_BINDING& binding = match.operands[std::abs(rows[row].sources[slot])];
            if (binding.sourceRow >= 0 && !_ztCG_MatchBoundSource(match, binding, row, slot))
                return false;
        }
    }
    return true;
}

}  // namespace

bool tzc::cg::findMatch(const Site& site, Match* match) {
    // A pattern is the rows that match and then those that emit. The first row of each part has the
    // number of its rows as its index, of those that emit with a minus.
    for (Rows list = _ztCG_Patterns(site.inst->opcode); !list.empty();) {
        const Rows rows = list.first(list[0].index);
        const uint32_t emitCount = -list[rows.size()].index;
        list = list.subspan(rows.size() + emitCount);
        if (!fitsRows(site, rows)) continue;
        match->pattern = rows.data();
        match->first = site.index;
        match->count = rows.size();
        std::copy_n(site.inst, rows.size(), match->code);
        std::ranges::fill(match->operands, ztCG_BINDING{});
        std::ranges::fill(match->scratch, ztCG_BINDING{});
        if (bind(*match, rows) && compose(site.tree(), *match, rows) && repeatsAgree(*match, rows))
            return true;
    }
    return false;
}
