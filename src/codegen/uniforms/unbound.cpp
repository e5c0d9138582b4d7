// What to tell a driver of uniforms that its resource layout has no place for.
#include "codegen/uniforms/layout.h"
#include "hwpass/walks.h"
#include "nur/refusal.h"
#include "tzc/nur/symbol.h"

using namespace tzc;

namespace {

// Finds a block of push constants besides `block` whose address the code reads. One that is merely
// declared is no conflict and is passed over. `block` may also be a uniform that is no block, and
// then the first block that is read is returned.
const NUR_Symbol* otherPushedBlock(const NUR_Symbol* block) {
    const NUR_Shader* shader = shaderOf(block);
    for (const uint32_t id : idsOf(shader->uniformBlocks)) {
        const NUR_Symbol* other = symbolAt(shader, id);
        const NUR_Symbol* address = symbolAt(shader, other->uniformBlock->uniformId);
        if (other != block && other->uniformBlock->flags & NUR_BLOCK_PUSH_CONSTANT && address &&
            isReadByCode(address))
            return other;
    }
    return nullptr;
}

// A specialisation constant that got none, or what was to be pushed.
constexpr char kNoValue[] =
    "the uniform '%s' of the %s stage has no value: its uniform->constId names one, and "
    "NUR_UNIFLAG_INITIALIZED says so";

}  // namespace

// Leads from the uniform that holds a block's address back to the block, whose name and offset are
// the ones to report. The storage class decides which list is searched, and a uniform that is no
// block's address comes back itself.
const NUR_Symbol* tzc::declaredFor(const NUR_Symbol* symbol) {
    const NUR_Shader* shader = shaderOf(symbol);
    const bool isStored = symbol->storageClass == NUR_UNIFORM_STORAGE_BLOCK_ADDR;
    for (const uint32_t id : idsOf(isStored ? shader->storageBlocks : shader->uniformBlocks)) {
        const NUR_Symbol* block = symbolAt(shader, id);
        const uint32_t addressId =
            isStored ? block->storageBlock->uniformId : block->uniformBlock->uniformId;
        if (addressId == symbol->id) return block;
    }
    return symbol;
}

// Expects a uniform already known to have no place, and only picks the message. The tests run from
// particular causes to the general one, and the first that fits is reported, so their order
// matters.
TZC_ERR tzc::refuseUnbound(const NUR_Symbol* symbol, const TZC_SHADER_RESOURCE_LAYOUT& layout) {
    const char* stage = stageName(shaderOf(symbol));
    const char* name = nameOf(declaredFor(symbol));
    if (isPushedBlock(symbol) || symbol->storageClass == NUR_UNIFORM_PUSH_CONSTANT) {
        // A second block that is read explains more than a missing range, so it is looked for
        // first.
        if (const NUR_Symbol* other = otherPushedBlock(declaredFor(symbol))) {
            return TZC_REFUSE(TZC_ERR_INVALID_ARGUMENT,
                              "the %s stage has the push constants '%s' and '%s', and may have no "
                              "more than one block of them",
                              stage, nameOf(other), name);
        }
        // The offset comes from the declaration, since moveToRanges() may have set that of the
        // address to the start of its range.
        return TZC_REFUSE(TZC_ERR_INVALID_ARGUMENT,
                          "the resource layout has no push constants at byte %u, or not for this "
                          "stage, where the %s stage has '%s'",
                          declaredFor(symbol)->offset, stage, name);
    }
    // Has to precede the test for plain uniforms, which would otherwise ask for a constId where
    // the argument is a plain one.
    if (symbol->kind == NUR_SYM_UNIFORM && isOpenClKernel(shaderOf(symbol)))
        return TZC_REFUSE(TZC_ERR_INVALID_ARGUMENT,
                          "the request for a kernel has a resourceLayout, in which arguments such "
                          "as '%s' do not stand: it must be null",
                          name);
    if (symbol->kind == NUR_SYM_UNIFORM && symbol->storageClass == NUR_UNIFORM_PLAIN)
        return TZC_REFUSE(TZC_ERR_INVALID_ARGUMENT, kNoValue, name, stage);
    // Must come before the loop, whose cast would turn -1 into a huge binding number.
    if (symbol->binding == -1) {
        return TZC_REFUSE(TZC_ERR_INVALID_ARGUMENT,
                          "'%s' of the %s stage has no binding; nurSymbolSetBinding gives it one",
                          name, stage);
    }
    // Looks for an entry at the right place that is too small: an arraySize of 4 for a uniform of
    // 6 elements is reported here. One that is large enough is passed over, since its size is not
    // the cause.
    for (const TZC_PROG_VK_BINDING& entry : std::span(layout.bindings, layout.bindingCount)) {
        const bool isThere = entry.set == static_cast<uint32_t>(symbol->descriptorSet) &&
                             entry.binding == static_cast<uint32_t>(symbol->binding);
        const uint32_t count = elementCountOf(symbol);
        if (!isThere || count <= entry.arraySize) continue;
        return TZC_REFUSE(TZC_ERR_INVALID_ARGUMENT,
                          "the resource layout has an arraySize of %u at set %u, binding %u, where "
                          "the %s stage has %u of '%s'",
                          entry.arraySize, entry.set, entry.binding, stage, count, name);
    }
    // Here either no entry has this set and binding, or one has it with enough elements, which
    // leaves its kind or its stages as the cause.
    return TZC_REFUSE(TZC_ERR_INVALID_ARGUMENT,
                      "the resource layout has no descriptor of its kind and for its stage at set "
                      "%d, binding %d, where the %s stage has '%s'",
                      symbol->descriptorSet, symbol->binding, stage, name);
}

// Nothing is refused here. Each address is traced to its block, so that the warning has the
// declared name.
void tzc::warnOfLostBlocks(const Vector<NUR_Symbol*>& addresses) {
    for (const NUR_Symbol* address : addresses) {
        const NUR_Symbol* block = declaredFor(address);
        // What a work group shares is declared as a uint.
        const bool mayBeShared = shaderOf(block)->kind == NUR_SHADER_COMPUTE &&
                                 block->kind == NUR_SYM_BUFFER && isBuiltinType(block->typeId);
        TZC_WARN(TZC_ERR_INVALID_ARGUMENT, "'%s' of the %s stage has no binding, and reads as 0%s",
                 nameOf(block), stageName(shaderOf(address)),
                 mayBeShared ? "; nurSymbolSetSharedMemory makes it that of a work group" : "");
    }
}

// Stops at the first such uniform, so a shader gets one warning at most, with the text that
// refuseUnbound() uses for an error.
void tzc::warnOfNoValue(const NUR_Shader* shader) {
    if (shader->clientKind != NUR_CLIENT_VK || isOpenClKernel(shader)) return;
    for (const uint32_t id : idsOf(shader->uniforms)) {
        const NUR_Symbol* symbol = symbolAt(shader, id);
        // Either flag is enough to keep a uniform out of the warning.
        constexpr uint32_t kHasValue = NUR_SYMFLAG_COMPILER_GEN | NUR_UNIFLAG_INITIALIZED;
        if (symbol && symbol->kind == NUR_SYM_UNIFORM &&
            symbol->storageClass == NUR_UNIFORM_PLAIN && !(symbol->flags & kHasValue) &&
            isUniformRead(symbol))
            return TZC_WARN(TZC_ERR_INVALID_ARGUMENT, kNoValue, nameOf(symbol), stageName(shader));
    }
}
