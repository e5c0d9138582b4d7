// The uniforms of a program across its stages.
#include "link/uniform_checks.h"

#include <cstring>
#include <numeric>

#include "codegen/uniforms/layout.h"
#include "hwpass/uniform_blocks/table.h"
#include "nur/refusal.h"
#include "tzc/nur/query.h"
#include "tzc/nur/symbol.h"
#include "tzc/nur/type.h"

using namespace tzc;

namespace {

struct LocationRange {
    uint64_t first;
    uint64_t end;
};

// Each leaf of a struct takes a location. Those of other uniforms are compared later, when TZC_DUBO
// lists them.
TZC_ERR checkStructLocations(const NUR_Shader* shader, uint32_t locationCount, TZC_MM* mm) {
    Vector<LocationRange> taken(mm);
    for (uint32_t id : idsOf(shader->uniforms)) {
        const NUR_Symbol* uniform = symbolAt(shader, id);
        if (uniform->storageClass != NUR_UNIFORM_UNIFORM_STRUCT || !hasLocation(uniform)) continue;
        const uint64_t first = static_cast<uint32_t>(uniform->location);
        const uint64_t end = first + NUR_Type_GetLeafCount(shader, typeAt(shader, uniform->typeId));
        const auto overlaps = [&](LocationRange other) {
            return first < other.end && other.first < end;
        };
        if (end > locationCount || std::ranges::any_of(taken, overlaps)) {
            return TZC_REFUSE(TZC_ERR_LOCATION_USED_TWICE,
                              "the uniform '%s' needs the locations %u to %u, which are taken or "
                              "not there",
                              nameOf(uniform), static_cast<uint32_t>(first),
                              static_cast<uint32_t>(end) - 1);
        }
        TZC_TRY(taken.push({first, end}));
    }
    return TZC_OK;
}

bool isDeclaredUniform(const NUR_Symbol* uniform) {
    return !(uniform->flags & NUR_SYMFLAG_FIELD) &&
           (uniform->storageClass == NUR_UNIFORM_PLAIN ||
            uniform->storageClass == NUR_UNIFORM_UNIFORM_BLOCK_MEMBER ||
            uniform->storageClass == NUR_UNIFORM_UNIFORM_STRUCT);
}

bool isDeclaredBlock(const NUR_Symbol* block) {
    return !(block->uniformBlock->flags & NUR_BLOCK_PUSH_CONSTANT);
}

// One buffer of the application serves both stages. In the blocks that the compiler makes each
// stage has its own uniforms.
bool haveOneOffset(const NUR_Symbol* a, const NUR_Symbol* b) {
    return a->uniform->offset == b->uniform->offset ||
           (a->flags | b->flags) & NUR_UNIFLAG_MOVING_TO_DUBO;
}
bool haveOneSize(const NUR_Symbol* a, const NUR_Symbol* b) {
    constexpr uint32_t kMade = NUR_UBOFLAG_DEFAULT_BLOCK | NUR_UBOFLAG_CONSTANT_BLOCK;
    return a->uniformBlock->dataSize == b->uniformBlock->dataSize || (a->flags | b->flags) & kMade;
}

// Null for what is no member of one.
const NUR_Symbol* blockOf(const NUR_Symbol* uniform) {
    if (uniform->kind != NUR_SYM_UNIFORM ||
        uniform->storageClass != NUR_UNIFORM_UNIFORM_BLOCK_MEMBER) {
        return nullptr;
    }
    const auto blocks = idsOf(shaderOf(uniform)->uniformBlocks);
    const size_t index = static_cast<uint32_t>(uniform->uniform->blockIndex);
    return index < blocks.size() ? symbolAt(shaderOf(uniform), blocks[index]) : nullptr;
}

// Of two that are no members of blocks, and do not fit together.
bool differInPrecision(const NUR_Symbol* a, const NUR_Symbol* b) {
    uint32_t isPair = 0;
    return a->kind == NUR_SYM_UNIFORM && b->kind == NUR_SYM_UNIFORM &&
           !NUR_Symbol_CheckIdentical(shaderOf(a), a, shaderOf(b), b, /*checkPrecision=*/false,
                                      &isPair);
}

TZC_ERR refusePair(TZC_ERR err, const NUR_Symbol* earlier, const NUR_Symbol* symbol) {
    const NUR_Symbol *one = blockOf(earlier), *other = blockOf(symbol);
    if (one && other && std::strcmp(nameOf(one), nameOf(other)) != 0 &&
        std::strcmp(nameOf(earlier), nameOf(symbol)) == 0) {
        return TZC_REFUSE(err,
                          "'%s' lies in the block '%s' of the %s stage, and in '%s' of the %s "
                          "stage",
                          nameOf(symbol), nameOf(one), stageName(shaderOf(earlier)), nameOf(other),
                          stageName(shaderOf(symbol)));
    }
    return TZC_REFUSE(
        err, "'%s' of the %s stage and '%s' of the %s stage are declared differently%s",
        nameOf(earlier), stageName(shaderOf(earlier)), nameOf(symbol), stageName(shaderOf(symbol)),
        !one && differInPrecision(earlier, symbol) ? ": they have two precisions" : "");
}

// Those that are to be found by a binding and have none are found by their names.
bool mayBePair(const NUR_Symbol* symbol, const NUR_Symbol* earlier) {
    const bool lacksBinding =
        symbol->flags & NUR_SYMFLAG_MATCH_BY_LOCATION && symbol->binding == -1;
    return !lacksBinding || !std::strcmp(nameOf(symbol), nameOf(earlier));
}

// compare(symbol, earlier, &isPair) for the symbols of two stages, until each has found its pair.
template <class Compare>
TZC_ERR compareLists(const NUR_Shader* shader, const NUR_Shader* earlier,
                     NUR_IdList NUR_Shader::*list, bool (*counts)(const NUR_Symbol*), TZC_MM* mm,
                     Compare compare) {
    Vector<const NUR_Symbol*> unpaired(mm);
    for (uint32_t id : idsOf(earlier->*list)) {
        if (counts(symbolAt(earlier, id))) TZC_TRY(unpaired.push(symbolAt(earlier, id)));
    }
    for (uint32_t id : idsOf(shader->*list)) {
        const NUR_Symbol* symbol = symbolAt(shader, id);
        if (!counts(symbol)) continue;
        uint32_t isPair = 0;
        for (uint32_t i = 0; i < unpaired.size() && !isPair; ++i) {
            if (!mayBePair(symbol, unpaired[i])) continue;
            if (const TZC_ERR err = compare(symbol, unpaired[i], &isPair)) {
                return refusePair(err, unpaired[i], symbol);
            }
            if (isPair) unpaired.erase(i);
        }
    }
    return TZC_OK;
}

TZC_ERR checkBlockSizes(const NUR_Shader* shader, uint64_t maxBlockSize) {
    for (uint32_t id : idsOf(shader->uniformBlocks)) {
        const NUR_Symbol* block = symbolAt(shader, id);
        if (isDeclaredBlock(block) && block->uniformBlock->dataSize > maxBlockSize) {
            if (!maxBlockSize) return TZC_REFUSE(TZC_ERR_LIMIT_EXCEEDED, kNoLimits);
            return TZC_REFUSE(TZC_ERR_LIMIT_EXCEEDED, "the block '%s' has %u bytes, of at most %u",
                              nameOf(block), block->uniformBlock->dataSize,
                              static_cast<uint32_t>(maxBlockSize));
        }
    }
    return TZC_OK;
}

// For Vulkan each stage declares a binding as it likes: a part of the array, other members, other
// names. But a texture has one shape.
void compareTextures(const NUR_Shader* shader, const NUR_Shader* earlier) {
    const auto isTexture = [](const NUR_Symbol* symbol) {
        return symbol->kind == NUR_SYM_SAMPLER && symbol->binding != -1;
    };
    for (const uint32_t id : idsOf(shader->uniforms)) {
        const NUR_Symbol* texture = symbolAt(shader, id);
        if (!isTexture(texture)) continue;
        for (const uint32_t otherId : idsOf(earlier->uniforms)) {
            const NUR_Symbol* other = symbolAt(earlier, otherId);
            if (isTexture(other) && texture->descriptorSet == other->descriptorSet &&
                texture->binding == other->binding)
                warnOfOtherShape(texture, other);
        }
    }
}

TZC_ERR compareStages(const NUR_Shader* shader, const NUR_Shader* earlier, bool checksPrecision,
                      TZC_MM* mm) {
    if (shader->clientKind == NUR_CLIENT_VK) {
        compareTextures(shader, earlier);
        return TZC_OK;
    }
    TZC_TRY(compareLists(shader, earlier, &NUR_Shader::uniforms, isDeclaredUniform, mm,
                         [&](const NUR_Symbol* a, const NUR_Symbol* b, uint32_t* isPair) {
                             const bool isMember =
                                 a->storageClass == NUR_UNIFORM_UNIFORM_BLOCK_MEMBER;
                             TZC_TRY(NUR_Symbol_CheckIdentical(
                                 shader, a, earlier, b, checksPrecision && !isMember, isPair));
                             return *isPair && isMember && !haveOneOffset(a, b)
                                        ? TZC_ERR_DECLARATION_MISMATCH
                                        : TZC_OK;
                         }));
    return compareLists(shader, earlier, &NUR_Shader::uniformBlocks, isDeclaredBlock, mm,
                        [&](const NUR_Symbol* a, const NUR_Symbol* b, uint32_t* isPair) {
                            TZC_TRY(NUR_Symbol_CheckUboIdentical(shader, a, earlier, b, isPair));
                            return *isPair && !haveOneSize(a, b) ? TZC_ERR_DECLARATION_MISMATCH
                                                                 : TZC_OK;
                        });
}

}  // namespace

TZC_ERR tzc::checkUniforms(const TZC_LINK_CONTEXT& context, Stages stages,
                           const ztGLSL_CAPS& limits, bool checksPrecision) {
    const uint64_t maxBlockSize = ztGLSL_Get64(&limits, ztGLSL_UNIFORM_BLOCK_SIZE);
    for (size_t i = 0; i < stages.size(); ++i) {
        TZC_TRY(
            checkStructLocations(stages[i], limits.words[ztGLSL_UNIFORM_LOCATIONS], context.mm));
        // The first stage is not held to the limit: existing programs may exceed it there.
        if (i) TZC_TRY(checkBlockSizes(stages[i], maxBlockSize));
        for (const NUR_Shader* earlier : stages.first(i)) {
            TZC_TRY(compareStages(stages[i], earlier, checksPrecision, context.mm));
        }
    }
    return TZC_OK;
}

static TZC_ERR countSamplers(Stages stages, uint32_t* counts) {
    for (NUR_Shader* shader : stages) {
        // Marks what the code reads. What the front end has marked stays so, and counts too.
        TZC_TRY(tzcUF_CalcUniformUsedSizes(shader));
        TZC_TRY(NUR_Shader_CountSamplerRegs(shader, counts++));
    }
    return TZC_OK;
}

// With TZC_HW_SAMPLERS_FROM_BOTTOM the slots of each stage follow those of the stage before. On
// other chips the fragment stage has the first slots, and the stages before it share the last.
TZC_ERR tzc::budgetSamplers(const TZC_HW_CONFIG* hw, Stages stages) {
    const auto isDivided = [](const NUR_Shader* shader) { return shader->isUnifiedSamplers; };
    if (std::ranges::any_of(stages, isDivided)) return TZC_OK;  // by an earlier link
    const uint32_t limit = hw->caps.samplerCount, limitOfStage = hw->caps.maxStageSamplers;
    uint32_t counts[TZC_PEP_STAGE_COUNT] = {};
    TZC_TRY(countSamplers(stages, counts));
    const auto sum = [&] { return std::accumulate(counts, std::end(counts), 0u); };
    if (sum() > limit || std::ranges::max(counts) > limitOfStage) {
        // Then the textures that only the front end has marked get no slots.
        std::ranges::for_each(stages, forgetUsedSamplers);
        TZC_TRY(countSamplers(stages, counts));
    }

    uint32_t used = 0, top = limit;
    for (size_t i = 0; i < stages.size(); ++i) {
        NUR_Shader* shader = stages[i];
        const uint32_t count = counts[i];
        if (count > limitOfStage) {
            return TZC_REFUSE(TZC_ERR_NOT_FOUND, "the %s stage has %u textures, of at most %u",
                              stageName(shader), count, limitOfStage);
        }
        shader->isUnifiedSamplers = shader->isSamplerOffsetMode = 1;
        if (tzcHW_HasFeature(hw, TZC_HW_SAMPLERS_FROM_BOTTOM)) {
            shader->samplerBase = used;
        } else if (shader->kind == NUR_SHADER_FRAGMENT || shader->kind == NUR_SHADER_COMPUTE) {
            shader->samplerBase = 0;
        } else {
            shader->samplerBase = top -= count;
        }
        used += count;
    }
    if (used <= limit) return TZC_OK;
    return TZC_REFUSE(TZC_ERR_NOT_FOUND, "the program has %u textures, of at most %u", used, limit);
}
