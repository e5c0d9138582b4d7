// The patterns, which turn instructions of a legacy shader into those of the chip. Those that start
// with one opcode stand together, and the first that fits is taken.
//
//     match(ztSL opcode, {target, source 0, source 1}, predicate)
//         emit(machine opcode, {destination, slot 0, slot 1, slot 2, sampler}, fix-up)
//
// A number is an operand, `_` is none. docs/legacy_generator.md has an example, and explains the
// other words of the rows.
#include "legacy/codegen/patterns/fixups/conversions.h"
#include "legacy/codegen/patterns/fixups/dual16.h"
#include "legacy/codegen/patterns/fixups/flow.h"
#include "legacy/codegen/patterns/fixups/long.h"
#include "legacy/codegen/patterns/fixups/series.h"
#include "legacy/codegen/patterns/fixups/textures.h"
#include "legacy/codegen/patterns/predicates/conversions.h"
#include "legacy/codegen/patterns/predicates/flow.h"

namespace tzc::cg {
namespace {

constexpr ztCG_PATTERN_ROW match(ztSL_OPCODE opcode, const int (&names)[3],
                                 Predicate predicate = nullptr) {
    return {1, uint8_t(opcode), int8_t(names[0]), {int8_t(names[1]), int8_t(names[2]), 0},
            0, {predicate}};
}

constexpr ztCG_PATTERN_ROW emit(McOpcode opcode, const int (&names)[5], Fixup fixup = nullptr) {
    return {-1,
            uint8_t(opcode),
            int8_t(names[0]),
            {int8_t(names[1]), int8_t(names[2]), int8_t(names[3])},
            int8_t(names[4]),
            {.fixup = fixup}};
}

template <size_t kCount>
struct Table {
    ztCG_PATTERN_ROW rows[kCount];
    struct {
        uint16_t first, end;
    } lists[ztSL_OPCODE_COUNT] = {};
    bool isSound = true;  // each opcode's patterns stand together, and none matches too many rows

    // Numbers the rows of each pattern, and finds the patterns of each opcode.
    constexpr explicit Table(const ztCG_PATTERN_ROW (&given)[kCount]) : rows() {
        std::copy_n(given, kCount, rows);
        // Rows come with the index 1 or -1. From the last one back, each adds that of the next row
        // of its kind. So the first of each kind has their number: of three rows that match and two
        // that emit, 1 1 1 -1 -1 becomes 3 2 1 -2 -1.
        for (size_t row = kCount - 1; row-- > 0;)
            if ((rows[row].index > 0) == (rows[row + 1].index > 0))
                rows[row].index += rows[row + 1].index;
        for (size_t first = 0, end; first < kCount; first = end) {
            const size_t matched = rows[first].index;
            const size_t emitted = -rows[first + matched].index;
            end = first + matched + emitted;
            auto& list = lists[rows[first].opcode];
            isSound &= (!list.end || list.end == first) && matched <= kLongestMatch;
            list = {uint16_t(list.end ? list.first : first), uint16_t(end)};
        }
    }
};

constexpr Table kTable({
#include "legacy/codegen/patterns/rows/arithmetic.inc"
#include "legacy/codegen/patterns/rows/conversions.inc"
#include "legacy/codegen/patterns/rows/flow.inc"
#include "legacy/codegen/patterns/rows/functions.inc"
#include "legacy/codegen/patterns/rows/integers.inc"
#include "legacy/codegen/patterns/rows/memory.inc"
#include "legacy/codegen/patterns/rows/moves.inc"
#include "legacy/codegen/patterns/rows/textures.inc"
#include "legacy/codegen/patterns/rows/vectors.inc"
});
static_assert(kTable.isSound);

}  // namespace
}  // namespace tzc::cg

std::span<const ztCG_PATTERN_ROW> _ztCG_Patterns(uint32_t opcode) {
    using tzc::cg::kTable;
    if (opcode >= ztSL_OPCODE_COUNT) return {};
    return {kTable.rows + kTable.lists[opcode].first, kTable.rows + kTable.lists[opcode].end};
}

// Compiled, so that they stay right.
#include "legacy/codegen/patterns/established_names.h"
