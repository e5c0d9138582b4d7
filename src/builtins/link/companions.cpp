/*
 * Traces a sampler or image in a temp back to the uniforms it may come from, and makes a companion
 * value available that belongs to the same choice. findOrigin() goes back to the write, select,
 * array or argument that decides. findUniforms() follows these ways only to collect uniforms,
 * while readCompanion() follows them and emits code that repeats the choice for the companion.
 * Where the way leads through an argument, both go on at the calls of the function, and
 * readCompanion() adds an argument for the companion if there is none yet. The emitter's place is
 * shared by these methods, so each sets it again after a nested read.
 */
#include "builtins/link/companions.h"

#include <algorithm>
#include <bit>

#include "legacy/shader/opcodes.h"

namespace tzc::patch {

namespace {

bool writes(const ztSL_INSTRUCTION& inst, uint32_t temp) {
    return sl::roleOf(inst) == sl::Role::Written && sl::targetOf(inst).number() == temp;
}

// The temps from that one on, in the variable that holds it.
sl::TempRange arrayFrom(const ztSHADER* shader, uint32_t temp) {
    // The range starts at the given temp, not at the variable: if that lies on temps 20 to 23 and
    // the temp is 22, two are left. Without a variable the range is empty, which findOrigin()
    // refuses.
    const ztVARIABLE* variable = variablesOf(shader).find(
        [&](const ztVARIABLE* candidate) { return sl::tempRangeOf(candidate).holds(temp); });
    return variable ? sl::TempRange{temp, sl::tempRangeOf(variable).end} : sl::TempRange{};
}

bool liesInArrayOfStructures(const ztSHADER* shader, const ztUNIFORM* uniform) {
    // Starts with the parent, so the uniform's own array length does not count.
    while ((uniform = uniformsOf(shader).at(uniform->parent)))
        if (uniform->arrayLength > 1) return true;
    return false;
}

// Compares only the beginning of the name, so that a common prefix can be asked for as well. An
// argument without a variable has no name and never matches.
bool isNamed(const ztSHADER* shader, const ztFUNCTION_ARGUMENT& argument, std::string_view name) {
    const ztVARIABLE* variable = variablesOf(shader).at(argument.variableIndex);
    return variable && sl::nameOf(variable).starts_with(name);
}

}  // namespace

// ---- the way back

// Samplers and images cannot be assigned, so the last write in the order of the code is the one.
ztSTATUS OpaqueArguments::findOrigin(uint32_t reader, uint32_t temp, Origin* origin) const {
    // No function means the main code, which is searched back to the first instruction.
    ztFUNCTION* function = owners_.at(reader);
    const uint32_t start = function ? function->codeStart : 0;
    for (uint32_t index = reader; index-- > start;) {
        // The range searched for the main code may contain functions, whose writes do not count
        // here.
        if (owners_.at(index) != function || !writes(shader_->code[index], temp)) continue;
        // A select is two instructions that write the same temp, and going backwards the second is
        // met first. Taking it for a plain move would lose the other choice.
        if (index > start && sl::isSelectPair(shader_->code[index - 1], shader_->code[index]))
            return findSelected(index - 1, origin);
        const sl::Source source = sl::sourceOf(shader_->code[index], 0);
        *origin = {.writer = index, .source = source, .element = elementOf(shader_, source)};
        if (origin->element.uniform) {
            origin->way = Way::Uniform;
            return ztSTATUS_OK;
        }
        // The index is not known here, so any element from the base on may be the one.
        if (source.isTemp() && source.isIndexed()) {
            origin->way = Way::Array;
            origin->array = arrayFrom(shader_, source.number() + source.offset());
            return origin->array.size() ? ztSTATUS_OK : ztSTATUS_NOT_A_SAMPLER;
        }
        // The search goes on from this same place with the new temp. After "t5 = t3" it looks
        // further up for what wrote t3.
        if (source.isTemp())  // a copy
            temp = source.number() + source.offset();
        else if (source.kind == ztSL_KIND_SAMPLER && source.isIndexed())
            temp = source.indexReg;  // which holds the sampler's number
        else
            return ztSTATUS_NOT_A_SAMPLER;
    }
    // Nothing in the function has written the temp, so its value can only have come from a caller.
    return findArgument(function, temp, origin);
}

ztSTATUS OpaqueArguments::findSelected(uint32_t writer, Origin* origin) const {
    *origin = {.way = Way::Select, .writer = writer};
    for (uint32_t i = 0; i < 2; ++i) {
        // Source 1 is the value that is chosen, while source 0 belongs to the condition. Only
        // plain temps can be followed further.
        const sl::Source source = sl::sourceOf(shader_->code[writer + i], 1);
        if (!source.isTemp() || source.isIndexed()) return ztSTATUS_NOT_A_SAMPLER;
        origin->selected[i] = source.number() + source.offset();
    }
    return ztSTATUS_OK;
}

// To refuse recursion here is what ends every search that goes on with a function's callers.
ztSTATUS OpaqueArguments::findArgument(ztFUNCTION* function, uint32_t temp, Origin* origin) const {
    if (!function) return ztSTATUS_NOT_A_SAMPLER;
    if (function->recursive) return ztSTATUS_RECURSION;
    *origin = {
        .way = Way::Argument,
        .function = function,
        .position = _ztFUNCTION_FindArgumentByTemp(shader_, function, temp, /*isInput=*/true)};
    // Only arguments that the function reads are looked up, since a pure result brings nothing in.
    return origin->position == sl::kNoPosition ? ztSTATUS_NOT_A_SAMPLER : ztSTATUS_OK;
}

// A uniform that is reached in several ways, say by both sides of a select, is pushed each time.
ztSTATUS OpaqueArguments::findUniforms(uint32_t reader, uint32_t temp,
                                       sl::Scratch<ztUNIFORM*>& uniforms) const {
    sl::Scratch<const ztFUNCTION_ARGUMENT*> followed;
    return follow(reader, temp, uniforms, followed);
}

// Each argument is followed once, though there may be many ways from call to call that lead to it.
ztSTATUS OpaqueArguments::follow(uint32_t reader, uint32_t temp, sl::Scratch<ztUNIFORM*>& uniforms,
                                 sl::Scratch<const ztFUNCTION_ARGUMENT*>& followed) const {
    Origin origin;
    TZC_TRY(findOrigin(reader, temp, &origin));
    switch (origin.way) {
        case Way::Uniform:
            return uniforms.push(origin.element.uniform);
        case Way::Select:
            // Both sides are looked up from the select and not from the reader, as their temps may
            // be written again in between.
            for (const uint32_t selected : origin.selected)
                TZC_TRY(follow(origin.writer, selected, uniforms, followed));
            return ztSTATUS_OK;
        case Way::Array:
            // Each element needs an origin of its own: one that cannot be traced fails the whole
            // search.
            for (uint32_t element = origin.array.first; element < origin.array.end; ++element)
                TZC_TRY(follow(origin.writer, element, uniforms, followed));
            return ztSTATUS_OK;
        case Way::Argument:
            const ztFUNCTION_ARGUMENT* argument = &origin.function->arguments[origin.position];
            if (std::ranges::find(followed, argument) != followed.end()) return ztSTATUS_OK;
            // Noted before the calls are followed, so that another way to this argument stops at
            // the test above.
            TZC_TRY(followed.push(argument));
            sl::Scratch<uint32_t> calls;
            TZC_TRY(findCalls(shader_, origin.function, calls));
            // The call becomes the reader, so the search goes on in the function that contains it.
            for (const uint32_t call : calls)
                TZC_TRY(follow(call, argument->temp, uniforms, followed));
            return ztSTATUS_OK;
    }
    return ztSTATUS_OK;
}

// ---- the companion

ztSTATUS OpaqueArguments::readCompanion(uint32_t reader, uint32_t temp, const Companion& companion,
                                        sl::Source* source) {
    Origin origin;
    TZC_TRY(findOrigin(reader, temp, &origin));
    switch (origin.way) {
        case Way::Uniform:
            return fromUniform(origin, companion, source);
        case Way::Select:
            return fromSelect(origin, companion, source);
        case Way::Array:
            return fromArray(origin, companion, source);
        case Way::Argument:
            return fromArgument(origin, companion, source);
    }
    return ztSTATUS_OK;
}

ztSTATUS OpaqueArguments::passCompanion(uint32_t call, uint32_t temp, const Companion& companion,
                                        sl::Target argument) {
    sl::Source source;
    // Read first, because this may move the emitter to other places. Only then is it set to the
    // call, so that the move lands right before it.
    TZC_TRY(readCompanion(call, temp, companion, &source));
    code_.before(call).mov(argument, source);
    return ztSTATUS_OK;
}

ztSTATUS OpaqueArguments::fromUniform(const Origin& origin, const Companion& companion,
                                      sl::Source* out) {
    const bool isIndexed = origin.source.isIndexed();
    // Such an index leads to textures of other structures, which have companions of their own.
    if (isIndexed && liesInArrayOfStructures(shader_, origin.element.uniform))
        return ztSTATUS_INVALID_INDEX;
    ztUNIFORM* uniform;
    TZC_TRY(companion.get(shader_, origin.element.uniform, &uniform));
    // The companion has the same element as the sampler: for element 2 of an array it is read at
    // offset 2, to which an index register is added if there is one.
    const sl::Source value = valueOf(uniform)
                                 .as(ztTYPE_GetFormat(companion.argumentType))
                                 .atOffset(origin.element.index);
    return sl::give(out, isIndexed ? readElement(origin, enableOf(uniform), value) : value);
}

// Reads the companion from an array of them, by the index that has chosen the sampler or image.
sl::Source OpaqueArguments::readElement(const Origin& origin, uint32_t enable,
                                        const sl::Source& first) {
    // The writer itself reads the index register, so right before it the register holds the right
    // index. Later it may have changed. The subtraction turns the index mode into a channel
    // number, 0 for X.
    return code_.before(origin.writer)
        .compute(ztSL_MOV, enable,
                 first.indexedBy(origin.source.indexReg, origin.source.indexMode - ztSL_INDEXED_X));
}

ztSTATUS OpaqueArguments::fromSelect(const Origin& origin, const Companion& companion,
                                     sl::Source* out) {
    sl::Source values[2];
    // Both values must be there before the new pair is begun, since reading them may emit code at
    // other places.
    for (uint32_t i = 0; i < 2; ++i)
        TZC_TRY(readCompanion(origin.writer, origin.selected[i], companion, &values[i]));
    const sl::Target selected =
        code_.before(origin.writer)
            .newTemp(ztTYPE_GetFormat(companion.argumentType),
                     sl::firstComponents(sl::typeInfo(companion.argumentType).components),
                     companion.precision);
    // That select gave one component, the number of a sampler or image. A companion may have
    // several, and all of them go by the condition of that one.
    for (uint32_t i = 0; i < 2; ++i) {
        const ztSL_INSTRUCTION& inst = shader_->code[origin.writer + i];
        // An enable of 4 gives channel 2, so the operand of the condition is read as z for all
        // components of the companion.
        const uint32_t channel = std::countr_zero(uint32_t{inst.target.enable});
        // The new pair keeps opcode and condition of the old one, and stands before it with its
        // own target. The choice of the sampler stays as it was.
        code_.emit(inst.opcode, selected.when(inst.target.condition),
                   sl::sourceOf(inst, 0).swizzled(sl::replicate(channel)), values[i]);
    }
    return sl::give(out, selected.read());
}

ztSTATUS OpaqueArguments::fromArray(const Origin& origin, const Companion& companion,
                                    sl::Source* out) {
    // Gets as many elements as samplers can be reached, so one index fits both arrays.
    ztVARIABLE* companions;
    TZC_TRY(addVariable(shader_, companion.argumentName, companion.argumentType,
                        origin.array.size(), companion.precision, &companions));
    for (uint32_t i = 0; i < origin.array.size(); ++i) {
        sl::Source source;
        TZC_TRY(readCompanion(origin.writer, origin.array.first + i, companion, &source));
        // Companion i lies where sampler i does, counted from the base. With samplers from temp 22
        // and companions from temp 40, index 1 picks 23 and 41. The place is set anew for each
        // move, as the read before it may have changed it.
        code_.before(origin.writer).mov(targetLike(companions, companions->tempIndex + i), source);
    }
    return sl::give(out, readElement(origin, enableOf(companions),
                                     targetLike(companions, companions->tempIndex).read()));
}

// The function may have the argument already. Those for companions follow that of their sampler,
// and have names that begin alike, as none in a source does.
ztSTATUS OpaqueArguments::fromArgument(const Origin& origin, const Companion& companion,
                                       sl::Source* source) {
    ztFUNCTION* function = origin.function;
    const uint32_t format = ztTYPE_GetFormat(companion.argumentType);
    uint32_t position = origin.position + 1;
    // Stops at the first argument that is no companion. With the sampler at 1 and companions at 2
    // and 3, a new one goes to 4, which keeps them together.
    for (; position < function->argumentCount &&
           isNamed(shader_, function->arguments[position], "#input_");
         ++position)
        if (isNamed(shader_, function->arguments[position], companion.argumentName))
            return sl::give(source, argumentOf(function, position, format).read());

    // Inserted before the calls are visited, so a search that comes to this function again finds
    // the argument and adds no second one.
    TZC_TRY(insertArgument(shader_, function, position, companion.argumentName,
                           companion.argumentType, companion.precision));
    const sl::Target argument = argumentOf(function, position, format);
    sl::Scratch<uint32_t> calls;
    TZC_TRY(findCalls(shader_, function, calls));
    // Every caller must write the new argument, or the function would read a temp that nobody set.
    // The sampler's position lies before the new one, so it has not moved.
    for (const uint32_t call : calls)
        TZC_TRY(
            passCompanion(call, function->arguments[origin.position].temp, companion, argument));
    return sl::give(source, argument.read());
}

}  // namespace tzc::patch
