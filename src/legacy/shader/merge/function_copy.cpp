// Copying a function. Its room is taken first, as NOPs, so that a cycle of calls finds it with
// code. Then its callees come in, and last the body is written, when all that it names has a
// number.
//
// The link map says what becomes of the temps that the body names:
//
//     an argument, its own or a callee's     that argument of the shader's function
//     one that shaders share in a merge      the temp that joinInterface() has chosen
//     any other of the function's block      the same place in the copy's block
#include "legacy/shader/merge/function_copy.h"

#include "legacy/shader/code/builder.h"
#include "legacy/shader/code/calls.h"
#include "legacy/shader/code/insert.h"
#include "legacy/shader/members/records.h"
#include "legacy/shader/members/variables.h"
#include "legacy/shader/merge/lead_calls.h"
#include "legacy/shader/temps.h"

using namespace tzc;
using sl::CopyContext;

namespace {

// From now on these temps of the library become those of the shader from `to` on.
void enter(ztLIB_LINK_MAP* map, uint32_t from, uint32_t to, uint32_t count) {
    for (uint32_t i = 0; i < count && uint64_t{from} + i < map->tempCount; ++i)
        map->temps[from + i] = to + i;
}

// Code from the library passes arguments to `own` where it passed them to `original`.
ztSTATUS enterArguments(ztLIB_LINK_MAP* map, const ztFUNCTION* original, const ztFUNCTION* own) {
    if (own->argumentCount != original->argumentCount) return ztSTATUS_LIBRARY_FUNCTION_MISSING;
    for (uint32_t i = 0; i < own->argumentCount; ++i)
        enter(map, original->arguments[i].temp, own->arguments[i].temp,
              sl::tempsOfArgument(map->library, original, i));
    return ztSTATUS_OK;
}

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

// The copy gets a block of temps like that of the original, and a block for all arguments when they
// do not lie in there. `moves` has for each argument where the copy's record has it before
// moveArguments(), and where afterwards. Before, that is the temp of the shader's own declaration,
// or in a new record that of the library.
ztSTATUS takeTemps(ztSHADER* shader, const ztSHADER* library, const ztFUNCTION* original,
                   ztFUNCTION* copy, sl::ArgumentMoves& moves) {
    if (copy->argumentCount != original->argumentCount)
        return TZC_REFUSE(ztSTATUS_LIBRARY_FUNCTION_MISSING,
                          "'%s' has %u arguments where it is declared, and %u with its code",
                          copy->name, copy->argumentCount, original->argumentCount);
    const auto isInBlock = [=](uint32_t temp) {
        return temp - original->firstTemp < original->tempCount;
    };
    sl::TempRange outside;
    for (uint32_t i = 0; i < copy->argumentCount; ++i) {
        const uint32_t temp = original->arguments[i].temp;
        if (!isInBlock(temp))
            outside.include({temp, temp + sl::tempsOfArgument(library, original, i)});
    }
    copy->firstTemp = ztSHADER_NewTempRegs(shader, original->tempCount, ztTYPE_FLOAT_X4);
    copy->lastTemp = copy->firstTemp + original->lastTemp - original->firstTemp;
    copy->tempCount = original->tempCount;
    const uint32_t spare = ztSHADER_NewTempRegs(shader, outside.size(), ztTYPE_FLOAT_X4);
    for (uint32_t i = 0; i < copy->argumentCount; ++i) {
        const ztFUNCTION_ARGUMENT& argument = copy->arguments[i];
        const uint32_t temp = original->arguments[i].temp;
        const uint32_t to = isInBlock(temp) ? temp - original->firstTemp + copy->firstTemp
                                            : temp - outside.first + spare;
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

// The shader's function for the one that a call in the library goes to.
ztSTATUS bringCallee(const CopyContext& context, const ztSL_INSTRUCTION& call,
                     ztFUNCTION** callee) {
    ztSHADER* library = context.library;
    const ztFUNCTION* original = sl::findCallee(library, call.target.index);
    if (!original) return ztSTATUS_LIBRARY_FUNCTION_MISSING;
    *callee = sl::functionByName(context.shader, sl::nameOf(original));
    if (!*callee || (original->codeLength && !(*callee)->codeLength)) {
        const auto link = original->codeLength ? context.rules.linkCallee : nullptr;
        TZC_TRY(link ? link(context.shader, library, original->name, callee)
                     : sl::copyFunction(context.shader, library, original->name, context.rules,
                                        callee));
    }
    if (!(*callee)->codeLength && sl::isFromBuiltinLibrary(original))
        context.shader->flags |= ztSHADER_FLAG_NEEDS_BUILTINS;
    return ztSTATUS_OK;
}

// The variables that the body's own temps lie in come along, for they say how far an index reaches.
ztSTATUS copyVariables(const CopyContext& context) {
    const ztFUNCTION* original = context.original;
    const auto isNew = [&](uint32_t temp) {
        return temp - original->firstTemp < original->tempCount && temp < context.map->tempCount &&
               context.map->temps[temp] == ztNO_TEMP;
    };
    sl::Scratch<bool> isNamed;
    TZC_TRY(isNamed.grow(original->tempCount));
    for (const ztSL_INSTRUCTION& inst : codeOf(context.library, original))
        for (const sl::TempUse& use : sl::tempsOf(inst))
            if (isNew(use.temp)) isNamed[use.temp - original->firstTemp] = true;

    const uint32_t shift = context.copy->firstTemp - original->firstTemp;
    for (const ztVARIABLE* variable : variablesOf(context.library)) {
        const sl::TempRange own = sl::tempRangeOf(variable);
        bool isNeeded = false;
        for (uint32_t temp = own.first; temp < own.end && isNew(temp); ++temp)
            isNeeded |= isNamed[temp - original->firstTemp];
        if (!isNeeded) continue;
        TZC_TRY(copyVariable(context.shader, context.library, variable, shift, nullptr));
        const sl::TempRange range = sl::indexingRangeOf(context.library, variable);
        enter(context.map, range.first, range.first + shift, range.size());
    }
    return ztSTATUS_OK;
}

ztSTATUS mapAttribute(const CopyContext& context, sl::Source& source) {
    if (context.map->attributes && source.number() < context.library->attributeCount) {
        source.setNumber(context.map->attributes[source.number()]);
        return ztSTATUS_OK;
    }
    const ztATTRIBUTE* attribute = attributesOf(context.library).at(source.number());
    if (!attribute) return ztSTATUS_INVALID_DATA;
    ztATTRIBUTE* own;
    if (!ztSHADER_FindAttributeByFullName(context.shader, context.library, attribute, &own)) {
        TZC_TRY(ztSHADER_CopyAttribute(context.shader, attribute, &own));
        own->ioBlockIndex = own->linkHalf = -1;
        own->memberLinks = {-1, -1};
        own->flags &= ~uint32_t{ztATTRIBUTE_FLAG_BLOCK_MEMBER};
    }
    source.setNumber(own->index);
    return ztSTATUS_OK;
}

uint32_t _ztLIB_MapTemp(const CopyContext& context, const sl::TempUse& use) {
    // Temp 0 stands for none where a target is only named.
    const bool isDummy = use.role == sl::Role::Named && use.temp == 0;
    return isDummy ? use.temp : ztSHADER_RemapFunctionTemp(context, use.temp);
}

ztSTATUS translate(const CopyContext& context, ztSL_INSTRUCTION& inst) {
    // A jump that leaves the function goes to its end.
    if (sl::isJump(inst))
        inst.target.index =
            context.copy->codeStart +
            std::min(inst.target.index - context.original->codeStart, context.copy->codeLength);
    TZC_TRY(sl::renumberTemps(
        inst, [&](const sl::TempUse& use) { return _ztLIB_MapTemp(context, use); }));
    for (const uint32_t which : {0, 1}) {
        sl::Source source = sl::sourceOf(inst, which);
        if (source.isUniform()) TZC_TRY(_ztLIB_MapUniform(context, source));
        if (source.kind == ztSL_KIND_ATTRIBUTE) TZC_TRY(mapAttribute(context, source));
        if (source.kind == ztSL_KIND_OUTPUT && context.map->outputs &&
            source.number() < context.library->outputCount)
            source.setNumber(context.map->outputs[source.number()]);
        sl::setSource(inst, which, source);
    }
    return ztSTATUS_OK;
}

// Those of the calls in the code, in their order.
ztSTATUS bringCallees(const CopyContext& context, std::span<const ztSL_INSTRUCTION> code,
                      sl::Scratch<ztFUNCTION*>& callees) {
    for (const ztSL_INSTRUCTION& inst : code) {
        if (inst.opcode != ztSL_CALL) continue;
        ztFUNCTION* callee;
        TZC_TRY(bringCallee(context, inst, &callee));
        TZC_TRY(callees.push(callee));
    }
    // Only now are the arguments of all callees where they stay: one that comes in may bring the
    // code of another that was only declared, and then that one gets new temps.
    ztFUNCTION** callee = callees.begin();
    for (const ztSL_INSTRUCTION& inst : code)
        if (inst.opcode == ztSL_CALL)
            TZC_TRY(enterArguments(context.map, sl::findCallee(context.library, inst.target.index),
                                   *callee++));
    return ztSTATUS_OK;
}

ztSTATUS copyCode(const CopyContext& context, std::span<const ztSL_INSTRUCTION> code,
                  ztFUNCTION* const* callee) {
    uint32_t index = context.copy->codeStart;
    for (ztSL_INSTRUCTION inst : code) {
        TZC_TRY(translate(context, inst));
        if (inst.opcode == ztSL_CALL) {
            inst.target.index = (*callee)->codeLength ? (*callee)->codeStart : (*callee)->label;
            ++callee;
        }
        sl::noteOperands(context.shader, inst);
        inst.srcLoc = 0;  // a line of another source
        context.shader->code[index++] = inst;
    }
    return ztSTATUS_OK;
}

ztSTATUS copyBody(const CopyContext& context) {
    const std::span body = codeOf(context.library, context.original);
    sl::Scratch<ztFUNCTION*> callees;
    TZC_TRY(bringCallees(context, body, callees));
    TZC_TRY(copyVariables(context));
    return copyCode(context, body, callees.begin());
}

void freeMap(ztLIB_LINK_MAP* map) {
    sl::release(map->temps);
    sl::release(map->uniforms);
    sl::release(map->attributes);
    sl::release(map->outputs);
    sl::release(map);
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
    TZC_TRY(enterArguments(map, original, copy));
    if (original->codeLength) {
        TZC_TRY(takeRoom(shader, original, copy));
        TZC_TRY(leadCallsToCopy(shader, copy, moves));
        TZC_TRY(copyBody({shader, library, map, original, copy, rules}));
    }
    return give(out, copy);
}

ztSTATUS tzc::sl::copyInitializers(ztSHADER* shader, ztSHADER* object,
                                   std::span<ztSL_INSTRUCTION>* copied) {
    *copied = {};
    CodeOwners owners;
    TZC_TRY(owners.build(object));
    // The code as if it lay in one function, and by index how much of it comes before.
    Scratch<ztSL_INSTRUCTION> code;
    Scratch<uint32_t> places;
    for (const ztSL_INSTRUCTION& inst : codeOf(object)) {
        const bool isOutside = !owners.at(places.size()) && inst.opcode != ztSL_NOP;
        TZC_TRY(places.push(code.size()));
        if (isOutside) TZC_TRY(code.push(inst));
    }
    if (!code.size()) return ztSTATUS_OK;
    for (ztSL_INSTRUCTION& inst : code)
        if (isJump(inst)) {
            inst.target.index =
                inst.target.index < places.size() ? places[inst.target.index] : code.size();
        } else if (inst.opcode == ztSL_RET) {  // main goes on behind them
            inst.opcode = ztSL_JMP;
            inst.target.index = code.size();
        }

    const ztFUNCTION original = {};
    ztFUNCTION copy = {};
    ztLIB_LINK_MAP* map = ztSHADER_GetLibLinkMap(object, shader);
    if (!map) return ztSTATUS_FAILED;
    const CopyRules rules = {};
    const CopyContext context = {shader, object, map, &original, &copy, rules};
    Scratch<ztFUNCTION*> callees;
    TZC_TRY(bringCallees(context, code, callees));
    int32_t start;
    TZC_TRY(ztSHADER_FindMainCodeRange(shader, &start, nullptr));
    // Behind all functions when there is no main code yet.
    Gap gap = {start == -1 ? shader->lastInstruction : start, kNobodyEnters, code.size()};
    TZC_TRY(openGaps(shader, {&gap, 1}));
    copy.codeStart = gap.position;
    copy.codeLength = code.size();
    *copied = codeOf(shader, &copy);
    return copyCode(context, code, callees.begin());
}

ztSTATUS _ztSHADER_CopyFunction(ztSHADER* shader, ztSHADER* library, const char* name,
                                ztFUNCTION** copy) {
    return sl::copyFunction(shader, library, name, {}, copy);
}

uint32_t ztSHADER_RemapFunctionTemp(const CopyContext& context, uint32_t temp) {
    const bool hasEntry = temp < context.map->tempCount;
    if (hasEntry && context.map->temps[temp] != ztNO_TEMP) return context.map->temps[temp];
    const uint32_t offset = temp - context.original->firstTemp;
    if (offset >= context.original->tempCount) return temp;  // one of shared_temps.h
    enter(context.map, temp, context.copy->firstTemp + offset, 1);
    return context.copy->firstTemp + offset;
}

ztLIB_LINK_MAP* ztSHADER_GetLibLinkMap(const ztSHADER* library, ztSHADER* shader) {
    for (ztLIB_LINK_MAP* map : Chain(shader->libLinkMaps))
        if (map->library == library) return map;
    ztLIB_LINK_MAP* map;
    if (failed(sl::allocate(1, &map))) return nullptr;
    map->tempCount = library->tempRegCount;
    // The lowest numbers are those of kernel arguments.
    map->uniformCount = library->maxKernelFunctionArgs + library->uniformCount;
    if (failed(sl::allocate(map->tempCount, &map->temps)) ||
        failed(sl::allocate(map->uniformCount, &map->uniforms))) {
        freeMap(map);
        return nullptr;
    }
    std::fill_n(map->temps, map->tempCount, ztNO_TEMP);
    std::fill_n(map->uniforms, map->uniformCount, sl::kUnmappedUniform);
    map->library = library;
    map->next = shader->libLinkMaps;
    return shader->libLinkMaps = map;
}

void ztSHADER_FreeLibLinkMaps(ztSHADER* shader) {
    for (ztLIB_LINK_MAP* map : Chain(shader->libLinkMaps)) freeMap(map);
    shader->libLinkMaps = nullptr;
}
