#include "legacy/shader/merge/lead_calls.h"

#include "legacy/shader/members/variables.h"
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

// Whether the shader keeps anything else where it has declared the argument. The record of the
// function names the new temps by now.
bool isShared(const ztSHADER* shader, const ArgumentMoves& moves, const ArgumentMove& move) {
    const TempRange place = {move.from, move.from + move.count};
    const auto overlaps = [&](const TempRange& other) {
        return other.first < place.end && place.first < other.end;
    };
    const auto isElsewhere = [&](const ArgumentMove& other) {
        return overlaps({other.from, other.from + other.count}) &&
               other.to - other.from != move.to - move.from;
    };
    const auto takes = [&](const ztFUNCTION* function) {
        return std::ranges::any_of(argumentsOf(function), [&](const ztFUNCTION_ARGUMENT& argument) {
            return place.holds(argument.temp);
        });
    };
    return std::ranges::any_of(moves, isElsewhere) || routinesOf(shader).find(takes) ||
           variablesOf(shader).find([&](const ztVARIABLE* variable) {
               return hasTemps(variable) && overlaps(tempRangeOf(variable));
           }) ||
           outputsOf(shader).find(
               [&](const ztOUTPUT* output) { return place.holds(output->tempIndex); });
}

ztSTATUS renameEverywhere(std::span<ztSL_INSTRUCTION> code, const ArgumentMoves& moves) {
    if (!moves.size()) return ztSTATUS_OK;
    for (ztSL_INSTRUCTION& inst : code)
        TZC_TRY(renumberTemps(inst, [&](const TempUse& use) {
            // Temp 0 stands for none where a target is only named.
            if (use.role == Role::Named && use.temp == 0) return use.temp;
            for (const ArgumentMove& move : moves)
                if (use.temp - move.from < move.count) return use.temp - move.from + move.to;
            return use.temp;
        }));
    return ztSTATUS_OK;
}

}  // namespace

ztSTATUS leadCallsToCopy(ztSHADER* shader, const ztFUNCTION* copy, const ArgumentMoves& all) {
    const std::span code = codeOf(shader);
    ArgumentMoves own, moves;
    for (const ArgumentMove& move : all)
        TZC_TRY((isShared(shader, all, move) ? moves : own).push(move));
    TZC_TRY(renameEverywhere(code, own));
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
