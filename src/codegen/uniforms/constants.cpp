// A constant may lie inside another one, which has its place already:
//
//     vec3 a = {1, 2, 3}        c0.xyz
//     vec2 b = {2, 3}           c0.yz
//
// So the driver has fewer registers to write, and the shader more of them left.
#include <algorithm>

#include "codegen/uniforms/allocator.h"
#include "nur/type/table.h"

using namespace tzc;

// What a uniform's one register holds; nothing when that is not known.
static std::span<const uint32_t> constantWordsOf(const NUR_Shader* shader,
                                                 const NUR_Symbol* symbol) {
    if (symbol->kind != NUR_SYM_UNIFORM || !(symbol->flags & NUR_UNIFLAG_INITIALIZED) ||
        !fitsOneRegister(symbol->typeId)) {
        return {};
    }
    const NUR_Const* constant = constantAt(shader, symbol->uniform->constId);
    const NUR_BuiltinTypeInfo& type = builtinType(symbol->typeId);
    // Halves are not kept as a register holds them.
    if (!constant || type.componentTypeId == NUR_TYPE_HALF) return {};
    return {constant->value.u32, type.channels};
}

// Whether one of the uniforms in front of this one may hold the number, which spares the caller a
// search through all of them for each constant. It says yes when it does not know: in a run for
// several shaders, when memory is short, and for the first uniforms, which are soon looked through.
static bool mayHoldBefore(UniformAllocation* run, const NUR_Shader* shader, uint32_t index,
                          uint32_t number) {
    constexpr uint32_t kFew = 64;
    if (index <= kFew || run->shader != shader) return true;
    for (; run->searched < index; ++run->searched) {
        const NUR_Symbol* symbol = uniformAt(shader, run->searched);
        if (!symbol) continue;
        for (const uint32_t word : constantWordsOf(shader, symbol))
            if (run->numbers.set(word) != TZC_OK) return true;
    }
    return run->numbers.contains(number);
}

bool _tzcUA_ReuseConstantRegister(UniformAllocation* run, const NUR_Shader* shader,
                                  const NUR_Symbol* symbol) {
    const auto wanted = constantWordsOf(shader, symbol);
    if (wanted.empty() || !mayHoldBefore(run, shader, symbol->uniform->index, wanted[0]))
        return false;
    for (uint32_t position = 0; position < symbol->uniform->index; ++position) {
        const NUR_Symbol* other = uniformAt(shader, position);
        if (!other || !isPlaced(other->uniform)) continue;
        const auto words = constantWordsOf(shader, other);
        const auto found = std::search(words.begin(), words.end(), wanted.begin(), wanted.end());
        if (found == words.end()) continue;
        const uint32_t channel = nurSwizzleChannel(other->uniform->swizzle,
                                                   static_cast<uint32_t>(found - words.begin()));
        if (channel != NUR_CHANNEL_X && startsAtX(symbol)) continue;
        const uint32_t mask = ((1u << wanted.size()) - 1) << channel;
        setPlace(
            run->map, symbol->uniform,
            {static_cast<uint32_t>(other->uniform->hwReg), channel, NUR_Enable_2_Swizzle(mask)});
        return true;
    }
    return false;
}
