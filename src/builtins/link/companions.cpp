// Following a sampler or image back from a call to its uniform. The call reads it in a temp. What
// was written there last, before the call, says where to go on and how its companion comes the same
// way:
//
//     a uniform                 the uniform that is its companion
//     a select between two      another select, between their companions (select)
//     an element of an array    an array of companions, with the same index (choose)
//     nothing in this function  it is an argument: another one, which all callers fill (receive)
//
// From the call in the last line, the way back leads from t3 to the select, and from there to both
// uniforms:
//
//     MOV     t1, a
//     MOV     t2, b
//     SET.Z   t3, c, t1
//     SET.NZ  t3, c, t2
//     CALL    f(t3)
#include "builtins/link/companions.h"

#include <bit>

#include "legacy/shader/members/variables.h"
#include "legacy/shader/opcodes.h"

namespace tzc::patch {

namespace {

bool writes(const ztSL_INSTRUCTION& inst, uint32_t temp) {
    return sl::roleOf(inst) == sl::Role::Written && sl::targetOf(inst).number() == temp;
}

bool liesInArrayOfStructures(const ztSHADER* shader, const ztUNIFORM* uniform) {
    while ((uniform = uniformsOf(shader).at(uniform->parent)))
        if (uniform->arrayLength > 1) return true;
    return false;
}

// How many lie in a row from that one on, in the variable that holds it.
uint32_t tempsFrom(const ztSHADER* shader, uint32_t temp) {
    const ztVARIABLE* variable = variablesOf(shader).find(
        [&](const ztVARIABLE* candidate) { return sl::tempRangeOf(candidate).holds(temp); });
    return variable ? sl::tempRangeOf(variable).end - temp : 0;
}

bool isNamed(const ztSHADER* shader, const ztFUNCTION_ARGUMENT& argument, std::string_view name) {
    const ztVARIABLE* variable = variablesOf(shader).at(argument.variableIndex);
    return variable && sl::nameOf(variable).starts_with(name);
}

}  // namespace

// The temp's reader is the call, or on the way back, an instruction that chooses. Samplers and
// images cannot be assigned, so the last write in the order of the code is the one.
ztSTATUS OpaqueArguments::findOrigin(uint32_t reader, uint32_t temp, Origin* origin) const {
    ztFUNCTION* function = owners_.at(reader);
    const uint32_t start = function ? function->codeStart : 0;
    for (uint32_t index = reader; index-- > start;) {
        if (owners_.at(index) != function || !writes(shader_->code[index], temp)) continue;
        if (index > start && sl::isSelectPair(shader_->code[index - 1], shader_->code[index]))
            return sl::give(origin, Origin{.way = Way::Select, .choice = index - 1});
        const sl::Source source = sl::sourceOf(shader_->code[index], 0);
        *origin = {.way = Way::Uniform,
                   .element = elementOf(shader_, source),
                   .source = source,
                   .choice = index};
        if (origin->element.uniform) return ztSTATUS_OK;
        // The sampler's number lies in a temp, which was written before.
        if (source.kind == ztSL_KIND_SAMPLER && source.isIndexed())
            temp = source.indexReg;
        else if (source.isTemp() && !source.isIndexed())
            temp = source.number() + source.offset();
        else if (source.isTemp()) {
            *origin = {.way = Way::Array,
                       .source = source,
                       .arrayLength = tempsFrom(shader_, source.number() + source.offset()),
                       .choice = index};
            return origin->arrayLength ? ztSTATUS_OK : ztSTATUS_NOT_A_SAMPLER;
        } else
            return ztSTATUS_NOT_A_SAMPLER;
    }
    if (!function) return ztSTATUS_NOT_A_SAMPLER;
    if (function->recursive) return ztSTATUS_RECURSION;
    *origin = {.way = Way::Argument,
               .function = function,
               .position = _ztFUNCTION_FindArgumentByTemp(shader_, function, temp, true)};
    return origin->position == sl::kNoPosition ? ztSTATUS_NOT_A_SAMPLER : ztSTATUS_OK;
}

ztSTATUS OpaqueArguments::findUniforms(uint32_t reader, uint32_t temp,
                                       sl::Scratch<ztUNIFORM*>& uniforms) {
    Origin origin;
    TZC_TRY(findOrigin(reader, temp, &origin));
    if (origin.way == Way::Uniform) return uniforms.push(origin.element.uniform);
    if (origin.way == Way::Select) {
        uint32_t temps[2];
        TZC_TRY(findSelected(origin, temps));
        for (const uint32_t selected : temps)
            TZC_TRY(findUniforms(origin.choice, selected, uniforms));
        return ztSTATUS_OK;
    }
    if (origin.way == Way::Array) {
        const uint32_t first = origin.source.number() + origin.source.offset();
        for (uint32_t i = 0; i < origin.arrayLength; ++i)
            TZC_TRY(findUniforms(origin.choice, first + i, uniforms));
        return ztSTATUS_OK;
    }
    sl::Scratch<uint32_t> calls;
    TZC_TRY(findCalls(shader_, origin.function, calls));
    for (const uint32_t outer : calls)
        TZC_TRY(findUniforms(outer, origin.function->arguments[origin.position].temp, uniforms));
    return ztSTATUS_OK;
}

ztSTATUS OpaqueArguments::findSelected(const Origin& origin, uint32_t (&temps)[2]) const {
    for (uint32_t i = 0; i < 2; ++i) {
        const sl::Source source = sl::sourceOf(shader_->code[origin.choice + i], 1);
        if (!source.isTemp() || source.isIndexed()) return ztSTATUS_NOT_A_SAMPLER;
        temps[i] = source.number() + source.offset();
    }
    return ztSTATUS_OK;
}

// Where a select has chosen the sampler or image, another chooses its companion, by the same
// condition and at the same place.
ztSTATUS OpaqueArguments::select(const Origin& origin, const Companion& companion,
                                 sl::Source* out) {
    uint32_t temps[2];
    TZC_TRY(findSelected(origin, temps));
    sl::Source values[2];
    for (uint32_t i = 0; i < 2; ++i)
        TZC_TRY(readCompanion(origin.choice, temps[i], companion, &values[i]));
    const sl::Target selected =
        code_.before(origin.choice)
            .newTemp(ztTYPE_GetFormat(companion.argumentType),
                     (1u << sl::typeInfo(companion.argumentType).components) - 1,
                     companion.precision);
    for (uint32_t i = 0; i < 2; ++i) {
        const ztSL_INSTRUCTION& inst = shader_->code[origin.choice + i];
        const uint32_t channel = std::countr_zero(uint32_t{inst.target.enable});
        code_.emit(inst.opcode, selected.when(inst.target.condition),
                   sl::sourceOf(inst, 0).swizzled(sl::replicate(channel)), values[i]);
    }
    return sl::give(out, selected.read());
}

// Reads the companion from an array of them, by the index that has chosen the sampler or image.
// That happens at the same place, since the index may change before the call.
sl::Source OpaqueArguments::readElement(const Origin& origin, uint32_t enable,
                                        const sl::Source& first) {
    return code_.before(origin.choice)
        .compute(ztSL_MOV, enable,
                 first.indexedBy(origin.source.indexReg, origin.source.indexMode - ztSL_INDEXED_X));
}

// The array is one of temps, and so is that of the companions.
ztSTATUS OpaqueArguments::choose(const Origin& origin, const Companion& companion,
                                 sl::Source* out) {
    const uint32_t first = origin.source.number() + origin.source.offset();
    ztVARIABLE* companions;
    TZC_TRY(addVariable(shader_, companion.argumentName, companion.argumentType, origin.arrayLength,
                        companion.precision, &companions));
    for (uint32_t i = 0; i < origin.arrayLength; ++i) {
        sl::Source source;
        TZC_TRY(readCompanion(origin.choice, first + i, companion, &source));
        code_.before(origin.choice).mov(targetLike(companions, companions->tempIndex + i), source);
    }
    return sl::give(out, readElement(origin, enableOf(companions),
                                     targetLike(companions, companions->tempIndex).read()));
}

// The arguments for companions follow that of their sampler, and have names that begin alike, as
// none in a source does.
ztSTATUS OpaqueArguments::receive(const Origin& origin, const Companion& companion,
                                  sl::Source* source) {
    ztFUNCTION* function = origin.function;
    const uint32_t format = ztTYPE_GetFormat(companion.argumentType);
    uint32_t position = origin.position + 1;
    for (; position < function->argumentCount &&
           isNamed(shader_, function->arguments[position], "#input_");
         ++position)
        if (isNamed(shader_, function->arguments[position], companion.argumentName))
            return sl::give(source, argumentOf(function, position, format).read());

    TZC_TRY(insertArgument(shader_, function, position, companion.argumentName,
                           companion.argumentType, companion.precision));
    const sl::Target argument = argumentOf(function, position, format);
    sl::Scratch<uint32_t> calls;
    TZC_TRY(findCalls(shader_, function, calls));
    for (const uint32_t call : calls)
        TZC_TRY(
            passCompanion(call, function->arguments[origin.position].temp, companion, argument));
    return sl::give(source, argument.read());
}

// The steps for a select, an array and an argument call this again, for what was written before,
// and for the callers of the function. That ends at uniforms: findOrigin() refuses recursion.
ztSTATUS OpaqueArguments::readCompanion(uint32_t reader, uint32_t temp, const Companion& companion,
                                        sl::Source* out) {
    Origin origin;
    TZC_TRY(findOrigin(reader, temp, &origin));
    if (origin.way == Way::Select) return select(origin, companion, out);
    if (origin.way == Way::Array) return choose(origin, companion, out);
    if (origin.way == Way::Argument) return receive(origin, companion, out);

    // Such an index counts the registers of whole structures, which companions do not have.
    if (origin.source.isIndexed() && liesInArrayOfStructures(shader_, origin.element.uniform))
        return ztSTATUS_INVALID_INDEX;
    ztUNIFORM* uniform;
    TZC_TRY(companion.get(shader_, origin.element.uniform, &uniform));
    const sl::Source value = valueOf(uniform)
                                 .as(ztTYPE_GetFormat(companion.argumentType))
                                 .atOffset(origin.element.index);
    return sl::give(
        out, origin.source.isIndexed() ? readElement(origin, enableOf(uniform), value) : value);
}

ztSTATUS OpaqueArguments::passCompanion(uint32_t call, uint32_t temp, const Companion& companion,
                                        sl::Target argument) {
    sl::Source source;
    TZC_TRY(readCompanion(call, temp, companion, &source));
    code_.before(call).mov(argument, source);
    return ztSTATUS_OK;
}

}  // namespace tzc::patch
