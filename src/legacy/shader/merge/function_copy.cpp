// The steps of copyFunction(), for `f(in t2, out t3)` of the library, whose own temps are t2 to t9.
// The shader has declared it as `f(in t20, out t21)`, and its next free temp is t40:
//
//     takeTemps()          t40 to t47 for the copy, so the arguments move: t20 -> t40, t21 -> t41
//     moveArguments()      the shader's record says f(in t40, out t41)
//     mapArguments()       from now on the library's t2 means t40, and t3 means t41
//     takeRoom()           NOPs for the code. So f counts as copied when a callee calls it again
//     leadCallsToCopy()    MOV t20, a; CALL f      becomes  MOV t40, a; CALL f
//     copyBody()           the callees, the variables, and then the code:
//                          ADD t5, t2, t2          becomes  ADD t43, t40, t40
//
// Where the shader has no such function, copyArguments() first makes a record with the library's
// temps. Then the arguments move t2 -> t40 and t3 -> t41, and there are no calls yet to lead.
#include "legacy/shader/merge/function_copy.h"

#include "legacy/shader/code/builder.h"
#include "legacy/shader/members/records.h"
#include "legacy/shader/members/variables.h"
#include "legacy/shader/merge/code_copy.h"
#include "legacy/shader/merge/lead_calls.h"
#include "legacy/shader/temps.h"

using namespace tzc;
using sl::CopyContext;

namespace {

// The copy stands alone. A member of an array of structures becomes an array over all of them, so
// that an index still reaches as far.
ztSTATUS copyVariable(ztSHADER* shader, const ztSHADER* library, const ztVARIABLE* variable,
                      uint32_t shift, int16_t* position) {
    TZC_TRY(ztSHADER_CopyVariable(shader, variable, position));
    ztVARIABLE* copy = shader->variables[shader->variableCount - 1];
    copy->firstChild = copy->nextSibling = copy->prevSibling = copy->parent = -1;
    copy->ownerBlock = -1;
    const sl::TempRange range = sl::indexingRangeOf(library, variable);
    if (range.size() > sl::tempRangeOf(variable).size()) {
        const int32_t length = range.size();
        copy->type = ztTYPE_FLOAT_X4;
        copy->tempIndex = range.first;
        sl::release(copy->arrayLengths);
        copy->arrayDimCount = 0;
        TZC_TRY(sl::duplicate(&length, 1, &copy->arrayLengths));
        copy->arrayLength = length;
        copy->arrayDimCount = 1;
    }
    copy->tempIndex += shift;
    return ztSTATUS_OK;
}

// Gives a new record the arguments of the original, on the temps that they have there.
ztSTATUS copyArguments(ztSHADER* shader, const ztSHADER* library, const ztFUNCTION* original,
                       ztFUNCTION* copy) {
    TZC_TRY(ztFUNCTION_ReallocateArguments(copy, original->argumentCount));
    const ztVARIABLE* previous = nullptr;
    int16_t position = -1;
    for (ztFUNCTION_ARGUMENT argument : argumentsOf(original)) {
        const ztVARIABLE* variable = variablesOf(library).at(argument.variableIndex);
        // The variable moves with the argument, so it must lie there.
        if (variable && sl::hasTemps(variable) &&
            !sl::indexingRangeOf(library, variable).holds(argument.temp))
            variable = nullptr;
        // Several arguments in a row may be parts of one variable.
        if (variable && variable != previous)
            TZC_TRY(copyVariable(shader, library, variable, 0, &position));
        previous = variable;
        argument.variableIndex = variable ? position : -1;
        copy->arguments[copy->argumentCount++] = argument;
    }
    return ztSTATUS_OK;
}

sl::OwnTemps ownTempsOf(const ztFUNCTION* original, const ztFUNCTION* copy) {
    return {original->firstTemp, copy->firstTemp, original->tempCount};
}

// The copy gets as many temps as the original has, and more for arguments that do not lie among
// those. `moves` says for each argument where it lies in the copy's record now, and where it will.
ztSTATUS takeTemps(ztSHADER* shader, const ztSHADER* library, const ztFUNCTION* original,
                   ztFUNCTION* copy, sl::ArgumentMoves& moves) {
    TZC_TRY(sl::checkArgumentCount(original, copy));
    copy->firstTemp = sl::newTemps(shader, original->tempCount);
    copy->lastTemp = copy->firstTemp + original->lastTemp - original->firstTemp;
    copy->tempCount = original->tempCount;
    const sl::OwnTemps own = ownTempsOf(original, copy);
    sl::TempRange outside;
    for (uint32_t i = 0; i < copy->argumentCount; ++i) {
        const uint32_t temp = original->arguments[i].temp;
        if (!own.holds(temp))
            outside.include({temp, temp + sl::tempsOfArgument(library, original, i)});
    }
    const uint32_t spare = sl::newTemps(shader, outside.size());
    for (uint32_t i = 0; i < copy->argumentCount; ++i) {
        const ztFUNCTION_ARGUMENT& argument = copy->arguments[i];
        const uint32_t temp = original->arguments[i].temp;
        const uint32_t to = own.holds(temp) ? own.copyOf(temp) : temp - outside.first + spare;
        TZC_TRY(moves.push(
            {argument.temp, to, sl::tempsOfArgument(library, original, i), argument.qualifier}));
    }
    return ztSTATUS_OK;
}

void moveArguments(ztSHADER* shader, ztFUNCTION* copy, const sl::ArgumentMoves& moves) {
    const ztVARIABLE* previous = nullptr;
    for (uint32_t i = 0; i < copy->argumentCount; ++i) {
        ztFUNCTION_ARGUMENT& argument = copy->arguments[i];
        ztVARIABLE* variable = variablesOf(shader).at(argument.variableIndex);
        if (variable && variable != previous) variable->tempIndex += moves[i].to - moves[i].from;
        previous = variable;
        argument.temp = moves[i].to;
    }
}

ztSTATUS takeRoom(ztSHADER* shader, const ztFUNCTION* original, ztFUNCTION* copy) {
    sl::closeInstruction(shader);
    const uint64_t end = uint64_t{shader->lastInstruction} + original->codeLength;
    TZC_TRY(sl::resizeArray(shader->code, shader->codeCount,
                            std::min(shader->lastInstruction, shader->codeCount), end));
    TZC_TRY(sl::defineLabel(shader, copy->label, shader->lastInstruction, copy));
    copy->codeStart = shader->lastInstruction;
    copy->codeLength = original->codeLength;
    shader->lastInstruction = shader->codeCount;
    std::ranges::fill(codeOf(shader, copy), ztSL_INSTRUCTION{});
    return ztSTATUS_OK;
}

// The variables that the function's own temps lie in come along, for they say how far an index
// reaches.
ztSTATUS copyVariables(const CopyContext& context, std::span<const ztSL_INSTRUCTION> body) {
    const sl::OwnTemps& temps = context.ownTemps;
    // Arguments are in the map by now, and so is a variable that has been copied.
    const auto isNew = [&](uint32_t temp) {
        return temps.holds(temp) && temp < context.map->tempCount &&
               context.map->temps[temp] == ztNO_TEMP;
    };
    sl::Scratch<bool> isNamed;
    TZC_TRY(isNamed.grow(temps.count));
    for (const ztSL_INSTRUCTION& inst : body)
        for (const sl::TempUse& use : sl::tempsOf(inst))
            if (isNew(use.temp)) isNamed[use.temp - temps.from] = true;

    const uint32_t shift = temps.to - temps.from;
    for (const ztVARIABLE* variable : variablesOf(context.library)) {
        const sl::TempRange own = sl::tempRangeOf(variable);
        bool isNeeded = false;
        for (uint32_t temp = own.first; temp < own.end && isNew(temp); ++temp)
            isNeeded |= isNamed[temp - temps.from];
        if (!isNeeded) continue;
        TZC_TRY(copyVariable(context.shader, context.library, variable, shift, nullptr));
        // The copy is an array over all members of this kind, so the others must not come as well.
        const sl::TempRange range = sl::indexingRangeOf(context.library, variable);
        sl::mapTemps(context.map, range.first, range.first + shift, range.size());
    }
    return ztSTATUS_OK;
}

ztSTATUS copyBody(const CopyContext& context, const ztFUNCTION* original, const ztFUNCTION* copy) {
    const std::span body = codeOf(context.library, original);
    sl::Scratch<ztFUNCTION*> callees;
    TZC_TRY(sl::bringCallees(context, body, callees));
    TZC_TRY(copyVariables(context, body));
    return sl::copyCode(context, body, original->codeStart, copy->codeStart, callees);
}

}  // namespace

uint32_t tzc::sl::tempsOfArgument(const ztSHADER* library, const ztFUNCTION* function,
                                  uint32_t position) {
    const ztFUNCTION_ARGUMENT& argument = function->arguments[position];
    const ztVARIABLE* variable = variablesOf(library).at(argument.variableIndex);
    if (!variable || !tempRangeOf(variable).holds(argument.temp)) return 1;
    uint32_t end = tempRangeOf(variable).end;
    for (const ztFUNCTION_ARGUMENT& next : argumentsOf(function).subspan(position + 1))
        if (next.temp > argument.temp) end = std::min(end, next.temp);
    return end - argument.temp;
}

ztSTATUS tzc::sl::copyFunction(ztSHADER* shader, ztSHADER* library, const char* name,
                               const CopyRules& rules, ztFUNCTION** out) {
    if (out) *out = nullptr;
    const ztFUNCTION* original = functionByName(library, name);
    if (!original) return ztSTATUS_LIBRARY_FUNCTION_MISSING;
    ztFUNCTION* copy = functionByName(shader, name);
    if (copy && (copy->codeLength || !original->codeLength)) return give(out, copy);
    if (hasLabels(library)) TZC_TRY(ztSHADER_Pack(library));
    ztLIB_LINK_MAP* map = ztSHADER_GetLibLinkMap(library, shader);
    if (!map) return ztSTATUS_FAILED;

    const bool isDeclared = copy;
    if (!copy) {
        TZC_TRY(ztSHADER_AddFunction(shader, name, &copy));
        TZC_TRY(copyArguments(shader, library, original, copy));
    }
    if (rules.prepare) TZC_TRY(rules.prepare(shader, original, copy));
    ArgumentMoves moves;
    TZC_TRY(takeTemps(shader, library, original, copy, moves));
    moveArguments(shader, copy, moves);
    copy->flags = original->flags;
    copy->kind = original->kind;
    copy->recursive = original->recursive;
    TZC_TRY(mapArguments(rules, map, original, copy));
    if (original->codeLength) {
        TZC_TRY(takeRoom(shader, original, copy));
        if (isDeclared) TZC_TRY(leadCallsToCopy(shader, copy, moves));
        const OwnTemps temps = ownTempsOf(original, copy);
        TZC_TRY(copyBody({shader, library, map, rules, temps}, original, copy));
    }
    return give(out, copy);
}

ztSTATUS _ztSHADER_CopyFunction(ztSHADER* shader, ztSHADER* library, const char* name,
                                ztFUNCTION** copy) {
    return sl::copyFunction(shader, library, name, {}, copy);
}
