// Finds a uniform that holds the components of a constant, so that code can read them from there.
#include <algorithm>
#include <new>

#include "nur/shader/tables.h"
#include "nur/symbol/known_words.h"
#include "nur/type/table.h"
#include "nur/views.h"
#include "support/memory.h"
#include "tzc/nur/swizzle.h"
#include "tzc/nur/symbol.h"

using namespace tzc;

namespace {

// The value as the words of its one register; no words for a type that takes more, or none.
std::span<const uint32_t> registerWords(const NUR_Const* constant) {
    if (!fitsOneRegister(constant->typeId)) return {};
    return {constant->value.u32, builtinType(constant->typeId).channels};
}

bool isPacked(const NUR_Const* constant) {
    return builtinType(constant->typeId).flags & NUR_BUILTIN_PACKED;
}

// The swizzle that reads the wanted words out of those at hand; a word may serve twice.
bool findSwizzle(std::span<const uint32_t> wanted, std::span<const uint32_t> words,
                 uint32_t* outSwizzle) {
    uint32_t swizzle = 0;
    uint32_t component = 0;
    for (uint32_t channel = 0; channel < 4; ++channel) {
        if (channel < wanted.size()) {
            const auto found = std::find(words.begin(), words.end(), wanted[channel]);
            if (found == words.end()) return false;
            component = static_cast<uint32_t>(found - words.begin());
        }
        swizzle |= component << (2 * channel);
    }
    *outSwizzle = swizzle;
    return true;
}

// What the uniform at this position of the list holds in one register; null when that is nothing.
const NUR_Const* valueAt(const NUR_Shader* shader, uint32_t position) {
    const NUR_Symbol* symbol = symbolAt(shader, shader->uniforms.ids[position]);
    if (!symbol || symbol->kind != NUR_SYM_UNIFORM || !symbol->uniform) return nullptr;
    // One that has moved to memory has no register to read.
    if (symbol->flags & (NUR_UNIFLAG_MOVED_TO_DUBO | NUR_UNIFLAG_MOVED_TO_CUBO)) return nullptr;
    // An array holds its constants elsewhere.
    if (!(symbol->flags & NUR_UNIFLAG_INITIALIZED) || !isBuiltinType(symbol->typeId))
        return nullptr;
    return constantAt(shader, symbol->uniform->constId);
}

bool readsFrom(const NUR_Const* held, const NUR_Const* wanted, uint32_t* outSwizzle) {
    const auto words = registerWords(held);
    const auto wantedWords = registerWords(wanted);
    if (words.size() < wantedWords.size()) return false;
    // The components of packed types have no channels of their own to select.
    if (!isPacked(wanted) && !isPacked(held)) return findSwizzle(wantedWords, words, outSwizzle);
    if (!matchConstants(held, wanted)) return false;
    *outSwizzle = NUR_TypeId_Conv2Swizzle(wanted->typeId);
    return true;
}

// Null for a shader with few uniforms, which are soon looked through, and when memory is out.
const KnownWords* knownWordsOf(const NUR_Shader* shader) {
    constexpr uint32_t kFew = 64;
    const uint32_t count = shader->uniforms.count;
    if (count <= kFew) return nullptr;
    KnownWords*& known = static_cast<ShaderState*>(shader->state)->knownWords;
    if (!known) {
        TZC_MM* mm = &const_cast<NUR_Shader*>(shader)->pool.mm;
        void* memory = tzcMM_Alloc(mm, sizeof(KnownWords));
        if (!memory) return nullptr;
        known = new (memory) KnownWords(mm);
    }
    for (; known->readCount < count; ++known->readCount) {
        const NUR_Const* held = valueAt(shader, known->readCount);
        if (held && known->add(registerWords(held), known->readCount)) return nullptr;
    }
    return known;
}

}  // namespace

uint32_t NUR_Shader_FindConstUniform(const NUR_Shader* shader, const NUR_Const* constant,
                                     NUR_Uniform** outUniform, uint32_t* outSwizzle) {
    *outUniform = nullptr;
    const auto wanted = registerWords(constant);
    if (wanted.empty()) return false;
    const auto holds = [&](uint32_t position) {
        const NUR_Const* held = valueAt(shader, position);
        if (!held || !readsFrom(held, constant, outSwizzle)) return false;
        *outUniform = symbolAt(shader, shader->uniforms.ids[position])->uniform;
        return true;
    };
    if (const KnownWords* known = knownWordsOf(shader)) return known->find(wanted, holds);
    for (uint32_t position = 0; position < shader->uniforms.count; ++position) {
        if (holds(position)) return true;
    }
    return false;
}
