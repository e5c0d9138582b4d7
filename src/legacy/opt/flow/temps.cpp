// What each temp belongs to, who names it, and which temps are seen by more than one function.
// Temps that an index register may reach from one another are one *cell*, named after the first;
// any other temp is a cell of its own.
#include "legacy/opt/optimizer.h"

using namespace tzc;
using namespace tzc::sl;

namespace {

// Lists the temps that each instruction names. The vertex of an ATTR_LD or ATTR_ST is an index too.
ztSTATUS listUses(ztOPTIMIZER* optimizer) {
    Scratch<TempUse>& uses = optimizer->tempUses;
    TZC_TRY(uses.reserve(uint64_t{3} * optimizer->codes.size() + kMostTempUses));
    for (ztOPT_CODE* code : optimizer->codes) {
        const ztSL_INSTRUCTION& inst = code->instruction;
        TZC_TRY(uses.makeRoomFor(kMostTempUses));
        TempUse *first = uses.end(), *end = listTemps(inst, first);
        if (namesVertex(inst))
            for (TempUse& use : std::span(first, end))
                use.isIndexed |=
                    use.place == (inst.opcode == ztSL_ATTR_LD ? Place::Source0 : Place::Target);
        // A target that is only named is not touched. It stands last.
        while (end != first && end[-1].role == Role::Named) --end;
        code->firstUse = uses.size();
        code->useCount = end - first;
        uses.extendTo(end);
    }
    return ztSTATUS_OK;
}

// What variables, outputs and arguments say of their temps: whose they are, and how far an index
// may run from each.
ztSTATUS noteDeclarations(ztOPTIMIZER* optimizer) {
    const ztSHADER* shader = optimizer->shader;
    auto& temps = optimizer->tempArray;
    for (ztVARIABLE* variable : variablesOf(shader)) {
        const TempRange own = tempRangeOf(variable);
        if (variable->flags & ztVARIABLE_FLAG_UNUSED || !own.size()) continue;
        // The members of an array of structures lie in a row and share their range. It is searched
        // for the first one alone, since the search goes through all of them.
        const bool sharesRange = own.first && temps[own.first - 1].range.holds(own.first);
        const TempRange range =
            sharesRange ? temps[own.first - 1].range : indexingRangeOf(shader, variable);
        for (uint32_t temp = own.first; temp < own.end; ++temp) {
            temps[temp].variable = variable;
            temps[temp].range.include(range);
        }
        // The hardware writes these two.
        if (sl::isBuiltin(variable, ztBUILTIN_VERTEX_ID) ||
            sl::isBuiltin(variable, ztBUILTIN_INSTANCE_ID))
            TZC_TRY(optimizer->idCells.push(own.first));
    }
    for (const ztOUTPUT* output : outputsOf(shader)) {
        const TempRange range = opt::tempsOfOutput(output);
        for (uint32_t temp = range.first; temp < range.end; ++temp) {
            temps[temp].isOutput = true;
            temps[temp].range.include(range);
        }
    }
    for (ztOPT_FUNCTION* function : optimizer->calleesFirst) {
        if (function == optimizer->main) continue;
        for (ztFUNCTION_ARGUMENT& argument : argumentsOf(function->function)) {
            ztOPT_TEMP& temp = temps[argument.temp];
            // Only a temp with one meaning can be left to the rules for arguments.
            temp.isGlobal |= temp.argument != nullptr;
            temp.argument = &argument;
            temp.function = function;
        }
    }
    return ztSTATUS_OK;
}

// Makes one array of all temps that an indexed operand may reach. Ranges that overlap become one.
ztSTATUS findArrays(ztOPTIMIZER* optimizer) {
    auto& temps = optimizer->tempArray;
    Scratch<uint32_t> ends;  // of the array that starts at a temp
    TZC_TRY(ends.grow(temps.size()));
    const auto add = [&](uint32_t temp) {
        const TempRange range = temps[temp].range;
        if (range.size()) ends[range.first] = std::max(ends[range.first], range.end);
    };
    for (const TempUse& use : optimizer->tempUses)
        if (use.isIndexed) add(use.temp);
    for (const ztOPT_CODE* code : optimizer->codes) {
        for (const ztSL_SOURCE& source : code->instruction.source) {
            if (source.kind != ztSL_KIND_OUTPUT) continue;
            const ztOUTPUT* output =
                outputsOf(optimizer->shader).at(source.index & ztSL_NUMBER_MASK);
            if (output && output->tempIndex != ztNO_TEMP && source.indexMode)
                add(output->tempIndex);
        }
    }
    const std::span all(temps);
    const uint32_t* const endAt = ends.begin();
    for (uint32_t temp = 0, first = 0, end = 0; temp < all.size(); ++temp) {
        if (temp >= end) first = temp;
        end = std::max(end, endAt[temp]);
        all[temp].cell = first;
        all[temp].isInArray = temp < end;
    }
    return ztSTATUS_OK;
}

// Who names a temp decides whether it is global:
//
//     one function                                local
//     an argument's function and its callers      local, unless an index may reach the argument
//     any other two, or one that calls itself     global
//
// The last row holds even for the small functions that a driver's patch puts in front of others, to
// work on the temps of their caller.
void ztOpt_NoteTempUse(ztOPT_TEMP& temp, ztOPT_FUNCTION* function) {
    if (!temp.function) temp.function = function;
    const bool isOwn = temp.function == function;
    const bool isPassed =
        temp.argument && !temp.isInArray && temp.function->callerBeingWalked == function;
    temp.isGlobal |= function->isRecursive || !(isOwn || isPassed);
}

// Tells all that the function calls that it is their caller. So when the walk is at the `MOV t, a`
// of `MOV t, a; CALL f`, f knows that this function may write its argument t.
void announceCaller(const ztOPT_CODE* firstCode) {
    for (const ztOPT_CODE* call : Chain(firstCode))
        if (call->callee) call->callee->callerBeingWalked = firstCode->function;
}

// What the code does with each temp.
ztSTATUS ztOpt_ClassifyTemps(ztOPTIMIZER* optimizer) {
    const std::span temps(optimizer->tempArray);
    for (ztOPT_FUNCTION* function : optimizer->calleesFirst) function->callerBeingWalked = nullptr;
    for (const ztOPT_CODE* code : optimizer->codes) {
        // The codes of a function lie in a row.
        const bool isFirstCode = !code->prev;
        if (isFirstCode && optimizer->calleesFirst.size() > 1) announceCaller(code);
        ztOPT_FUNCTION* const function = code->function;
        for (const TempUse use : opt::usesOf(optimizer, code)) {
            const auto named = temps.subspan(use.temp + use.offset, use.count);
            if (!use.isPlain()) {  // reaches them by an offset, an index or its width
                temps[use.temp].isInRun = true;
                for (ztOPT_TEMP& temp : named) temp.isInRun = true;
            }
            for (ztOPT_TEMP& temp : named) {
                ztOPT_TEMP& cell = temps[temp.cell];
                ztOpt_NoteTempUse(cell, function);
                if (!use.isWritten()) continue;
                cell.written |= use.components;
                (isFloat(code->instruction.target.format) ? temp.holdsFloats : temp.holdsIntegers) =
                    true;
            }
        }
    }
    // In these a function leaves a value for its next call.
    for (const uint32_t temp : optimizer->lastingTemps) temps[temps[temp].cell].isGlobal = true;
    for (const ztOPT_TEMP& temp : temps) {
        if (!temp.isOutput) continue;
        temps[temp.cell].isGlobal = true;
        auto& cells = optimizer->outputCells;
        if (!cells.size() || cells[cells.size() - 1] != temp.cell) TZC_TRY(cells.push(temp.cell));
    }
    return ztSTATUS_OK;
}

ztSTATUS ztOpt_BuildTempArray(ztOPTIMIZER* optimizer) {
    TZC_TRY(optimizer->tempArray.grow(opt::tempCountOf(optimizer)));
    for (ztOPT_TEMP& temp : optimizer->tempArray) temp.range = {};
    TZC_TRY(listUses(optimizer));
    TZC_TRY(noteDeclarations(optimizer));
    TZC_TRY(findArrays(optimizer));
    return ztOpt_ClassifyTemps(optimizer);
}

}  // namespace

TempRange tzc::sl::opt::tempsOfOutput(const ztOUTPUT* output) {
    if (output->tempIndex == ztNO_TEMP) return {};
    const uint32_t count = output->arrayIndex ? typeInfoOf(output).rows : registerCountOf(output);
    return {output->tempIndex, output->tempIndex + std::max(count, 1u)};
}

uint32_t tzc::sl::opt::countTemps(const ztSHADER* shader) {
    uint32_t count = ztSHADER_GetTempCount(shader);
    for (const ztOUTPUT* output : outputsOf(shader))
        count = std::max(count, tempsOfOutput(output).end);
    for (const ztSL_INSTRUCTION& inst : codeOf(shader))
        for (const TempUse& use : tempsOf(inst))
            count = std::max(count, use.temp + use.offset + use.count);
    return count;
}

void ztOpt_DestroyTempArray(ztOPTIMIZER* optimizer) {
    optimizer->tempArray.truncate(0);
    optimizer->tempUses.truncate(0);
    optimizer->outputCells.truncate(0);
    optimizer->idCells.truncate(0);
}

ztSTATUS ztOpt_RebuildTempArray(ztOPTIMIZER* optimizer) {
    ztOpt_DestroyTempArray(optimizer);
    return ztOpt_BuildTempArray(optimizer);
}
