// What becomes of the temps that the copied code names is in the link map:
//
//     an argument, of the function or a callee    that argument of the shader's function
//     one that shaders share in a merge           the temp that joinInterface() has chosen
//     any other of the function's own             the same place among those of the copy
#include "legacy/shader/merge/code_copy.h"

#include "legacy/shader/code/builder.h"
#include "legacy/shader/code/calls.h"
#include "legacy/shader/members/records.h"
#include "legacy/shader/members/variables.h"
#include "legacy/shader/refusal.h"
#include "legacy/shader/temps.h"

using namespace tzc;
using sl::CopyContext;

namespace {

// The shader's function for the one that a call in the library goes to.
ztSTATUS bringCallee(const CopyContext& context, const ztSL_INSTRUCTION& call,
                     ztFUNCTION** callee) {
    ztSHADER* library = context.library;
    const ztFUNCTION* original = sl::findCallee(library, call.target.index);
    if (!original) return ztSTATUS_LIBRARY_FUNCTION_MISSING;
    TZC_TRY(sl::checkForOverloads(library, original));
    TZC_TRY(sl::checkForOverloads(context.shader, original));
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

// Gives the operands the numbers that they have in the shader.
ztSTATUS translate(const CopyContext& context, ztSL_INSTRUCTION& inst) {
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

}  // namespace

ztSTATUS sl::checkForOverloads(const ztSHADER* shader, const ztFUNCTION* function) {
    uint32_t count = 0;
    for (const ztFUNCTION* other : functionsOf(shader)) count += nameOf(other) == nameOf(function);
    if (count < 2) return ztSTATUS_OK;
    return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                      "an object has %u functions '%s', and a merge finds them by their names",
                      count, function->name);
}

ztSTATUS sl::checkArgumentCount(const ztFUNCTION* original, const ztFUNCTION* own) {
    if (own->argumentCount == original->argumentCount) return ztSTATUS_OK;
    return TZC_REFUSE(ztSTATUS_LIBRARY_FUNCTION_MISSING,
                      "'%s' has %u arguments where it is declared, and %u with its code", own->name,
                      own->argumentCount, original->argumentCount);
}

void sl::warnOfComponents(const ztFUNCTION* one, const ztFUNCTION* other) {
    for (uint32_t i = 0; i < std::min(one->argumentCount, other->argumentCount); ++i) {
        const int own = std::bit_width(one->arguments[i].enable);
        const int theirs = std::bit_width(other->arguments[i].enable);
        if (own != theirs)
            TZC_WARN(ztSTATUS_INVALID_DATA,
                     "argument %u of '%s' has %d components in one object, and %d in another", i,
                     one->name, own, theirs);
    }
}

void sl::warnOfQualifiers(const ztFUNCTION* declared, const ztFUNCTION* defined) {
    const std::span given = argumentsOf(declared), taken = argumentsOf(defined);
    for (uint32_t i = 0; i < std::min(given.size(), taken.size()); ++i)
        if (given[i].qualifier != taken[i].qualifier)
            return TZC_WARN(ztSTATUS_INVALID_DATA,
                            "argument %u of the function '%s' has another ztARGUMENT_QUALIFIER in "
                            "the object that calls it than in the one that defines it",
                            i, declared->name);
}

ztSTATUS sl::mapArguments(const CopyRules& rules, ztLIB_LINK_MAP* map, const ztFUNCTION* original,
                          const ztFUNCTION* own) {
    TZC_TRY(checkArgumentCount(original, own));
    for (uint32_t i = 0; i < own->argumentCount; ++i) {
        const ztFUNCTION_ARGUMENT &from = original->arguments[i], &to = own->arguments[i];
        mapTemps(map, from.temp, to.temp, tempsOfArgument(map->library, original, i));
    }
    // Front ends declare built-in functions as they like.
    if (!rules.linkCallee) warnOfComponents(own, original);
    return ztSTATUS_OK;
}

ztSTATUS sl::bringCallees(const CopyContext& context, std::span<const ztSL_INSTRUCTION> code,
                          Scratch<ztFUNCTION*>& callees) {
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
            TZC_TRY(mapArguments(context.rules, context.map,
                                 sl::findCallee(context.library, inst.target.index), *callee++));
    return ztSTATUS_OK;
}

ztSTATUS sl::copyCode(const CopyContext& context, std::span<const ztSL_INSTRUCTION> code,
                      uint32_t from, uint32_t to, const Scratch<ztFUNCTION*>& callees) {
    const uint32_t length = code.size();
    ztFUNCTION* const* callee = callees.begin();
    uint32_t place = to;
    for (ztSL_INSTRUCTION inst : code) {
        // A jump that leaves the function goes to its end.
        if (isJump(inst)) inst.target.index = to + std::min(inst.target.index - from, length);
        TZC_TRY(translate(context, inst));
        if (inst.opcode == ztSL_CALL) {
            inst.target.index = (*callee)->codeLength ? (*callee)->codeStart : (*callee)->label;
            ++callee;
        }
        noteOperands(context.shader, inst);
        inst.srcLoc = 0;  // a line of another source
        context.shader->code[place++] = inst;
    }
    return ztSTATUS_OK;
}

uint32_t ztSHADER_RemapFunctionTemp(const CopyContext& context, uint32_t temp) {
    const bool hasEntry = temp < context.map->tempCount;
    if (hasEntry && context.map->temps[temp] != ztNO_TEMP) return context.map->temps[temp];
    if (!context.ownTemps.holds(temp)) return temp;  // one of shared_temps.h
    const uint32_t copy = context.ownTemps.copyOf(temp);
    sl::mapTemps(context.map, temp, copy, 1);
    return copy;
}
