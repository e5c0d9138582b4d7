// What each temp belongs to, who names it, and what each function does to those that others see.
#include "legacy/opt/optimizer.h"

using namespace tzc;
using namespace tzc::sl;

namespace {

uint32_t countTemps(const ztOPTIMIZER* optimizer) {
    uint32_t count = ztSHADER_GetTempCount(optimizer->shader);
    for (const ztOUTPUT* output : outputsOf(optimizer->shader))
        count = std::max(count, opt::tempsOfOutput(output).end);
    for (const ztOPT_CODE* code : optimizer->codes)
        for (const TempUse& use : tempsOf(code->instruction))
            count = std::max(count, use.temp + use.offset + use.count);
    return count;
}

void noteDeclarations(ztOPTIMIZER* optimizer) {
    const ztSHADER* shader = optimizer->shader;
    auto& temps = optimizer->tempArray;
    for (ztVARIABLE* variable : variablesOf(shader)) {
        const TempRange own = tempRangeOf(variable);
        if (variable->flags & ztVARIABLE_FLAG_UNUSED || !own.size()) continue;
        // The members of an array of structures lie in a row and share their range.
        const bool sharesRange =
            variable->parent != -1 && own.first && temps[own.first - 1].range.holds(own.first);
        const TempRange range =
            sharesRange ? temps[own.first - 1].range : indexingRangeOf(shader, variable);
        for (uint32_t temp = own.first; temp < own.end; ++temp) {
            temps[temp].variable = variable;
            temps[temp].range.include(range);
        }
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
}

// Ranges that overlap become one array.
ztSTATUS findArrays(ztOPTIMIZER* optimizer) {
    auto& temps = optimizer->tempArray;
    Scratch<uint32_t> ends;  // of the array that starts at a temp
    TZC_TRY(ends.grow(temps.size()));
    const auto add = [&](uint32_t temp) {
        const TempRange range = temps[temp].range;
        if (range.size()) ends[range.first] = std::max(ends[range.first], range.end);
    };
    for (const ztOPT_CODE* code : optimizer->codes) {
        for (const TempUse& use : tempsOf(code->instruction))
            if (use.isIndexed && use.role != Role::Named) add(use.temp);
        for (const ztSL_SOURCE& source : code->instruction.source) {
            if (source.kind != ztSL_KIND_OUTPUT) continue;
            const ztOUTPUT* output =
                outputsOf(optimizer->shader).at(source.index & ztSL_NUMBER_MASK);
            if (output && output->tempIndex != ztNO_TEMP && source.indexMode)
                add(output->tempIndex);
        }
    }
    for (uint32_t temp = 0, first = 0, end = 0; temp < temps.size(); ++temp) {
        if (temp >= end) first = temp;
        end = std::max(end, ends[temp]);
        temps[temp].cell = first;
        temps[temp].isInArray = temp < end;
    }
    return ztSTATUS_OK;
}

void ztOpt_NoteTempUse(ztOPT_TEMP& temp, ztOPT_FUNCTION* function) {
    if (!temp.function) temp.function = function;
    const bool isShared = temp.function != function && (!temp.argument || temp.isInArray);
    temp.isGlobal |= isShared || function->isRecursive;
}

ztSTATUS ztOpt_ClassifyTemps(ztOPTIMIZER* optimizer) {
    auto& temps = optimizer->tempArray;
    for (const ztOPT_CODE* code : optimizer->codes) {
        for (const TempUse& use : tempsOf(code->instruction)) {
            if (use.role == Role::Named) continue;
            const uint32_t first = use.temp + use.offset;
            temps[use.temp].isInRun |= !use.isPlain();
            for (uint32_t number = first; number < first + use.count; ++number) {
                ztOPT_TEMP& temp = temps[number];
                temp.isInRun |= !use.isPlain();
                ztOpt_NoteTempUse(temps[temp.cell], code->function);
                if (!use.isWritten()) continue;
                temps[temp.cell].written |= use.components;
                (isFloat(code->instruction.target.format) ? temp.holdsFloats : temp.holdsIntegers) =
                    true;
            }
        }
    }
    for (const ztOPT_TEMP& temp : temps) {
        if (!temp.isOutput) continue;
        temps[temp.cell].isGlobal = true;
        auto& cells = optimizer->outputCells;
        if (!cells.size() || cells[cells.size() - 1] != temp.cell) TZC_TRY(cells.push(temp.cell));
    }
    return ztSTATUS_OK;
}

}  // namespace

TempRange tzc::sl::opt::tempsOfOutput(const ztOUTPUT* output) {
    if (output->tempIndex == ztNO_TEMP) return {};
    const uint32_t count = output->arrayIndex ? typeInfoOf(output).rows : registerCountOf(output);
    return {output->tempIndex, output->tempIndex + std::max(count, 1u)};
}

ztSTATUS ztOpt_BuildTempArray(ztOPTIMIZER* optimizer) {
    optimizer->tempArray.truncate(0);
    optimizer->outputCells.truncate(0);
    TZC_TRY(optimizer->tempArray.grow(countTemps(optimizer)));
    for (ztOPT_TEMP& temp : optimizer->tempArray) temp.range = {};
    noteDeclarations(optimizer);
    TZC_TRY(findArrays(optimizer));
    return ztOpt_ClassifyTemps(optimizer);
}
