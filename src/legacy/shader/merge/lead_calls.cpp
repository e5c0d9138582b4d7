#include "legacy/shader/merge/lead_calls.h"

#include "legacy/shader/temps.h"

namespace tzc::sl {

namespace {

bool endsWindow(const ztSL_INSTRUCTION& inst) {
    return roleOf(inst) == Role::Jump || inst.opcode == ztSL_RET;
}

bool isWritten(std::span<const ztSL_INSTRUCTION> code, uint32_t temp, uint32_t components) {
    return std::ranges::any_of(code, [=](const ztSL_INSTRUCTION& inst) {
        return std::ranges::any_of(tempsOf(inst), [=](const TempUse& use) {
            return use.isWritten() && use.temp == temp && use.components & components;
        });
    });
}

// Gives the temps of arguments their new numbers where `isPassed` says so. It gets the use, the
// number that the temp would have, and the window's code before it, in which all has been renamed.
template <class Test>
ztSTATUS renameArguments(std::span<ztSL_INSTRUCTION> window, const ArgumentMoves& moves,
                         uint32_t notPassed, Test isPassed) {
    for (size_t index = 0; index < window.size(); ++index) {
        const std::span<const ztSL_INSTRUCTION> earlier = window.first(index);
        TZC_TRY(renumberTemps(window[index], [&](const TempUse& use) {
            for (const ArgumentMove& move : moves) {
                const uint32_t moved = use.temp - move.from + move.to;
                if (use.temp - move.from < move.count && move.qualifier != notPassed &&
                    isPassed(use, moved, earlier))
                    return moved;
            }
            return use.temp;
        }));
    }
    return ztSTATUS_OK;
}

// What is written goes in, and is read there as well.
ztSTATUS renameBeforeCall(std::span<ztSL_INSTRUCTION> window, const ArgumentMoves& moves) {
    return renameArguments(window, moves, ztARGUMENT_OUT,
                           [](const TempUse& use, uint32_t moved, auto earlier) {
                               return use.isWritten() || isWritten(earlier, moved, use.components);
                           });
}

// What is read came out, until something else is written to the old temp.
ztSTATUS renameBehindCall(std::span<ztSL_INSTRUCTION> window, const ArgumentMoves& moves) {
    return renameArguments(window, moves, ztARGUMENT_IN,
                           [](const TempUse& use, uint32_t, auto earlier) {
                               return use.isRead() && !isWritten(earlier, use.temp, use.components);
                           });
}

}  // namespace

ztSTATUS leadCallsToCopy(ztSHADER* shader, const ztFUNCTION* copy, const ArgumentMoves& moves) {
    const std::span code = codeOf(shader);
    for (size_t call = 0; call < code.size(); ++call) {
        if (code[call].opcode != ztSL_CALL || code[call].target.index != copy->label) continue;
        code[call].target.index = copy->codeStart;
        // The window of a call is the straight code around it, in which the caller writes the
        // arguments and reads the results.
        size_t start = call, end = call + 1;
        while (start && !endsWindow(code[start - 1])) --start;
        // The jump that ends the window may test a result.
        while (end < code.size() && !endsWindow(code[end++])) {
        }
        TZC_TRY(renameBeforeCall(code.subspan(start, call - start), moves));
        TZC_TRY(renameBehindCall(code.subspan(call + 1, end - call - 1), moves));
    }
    return ztSTATUS_OK;
}

}  // namespace tzc::sl
