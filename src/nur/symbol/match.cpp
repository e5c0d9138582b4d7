// How the inputs, outputs, uniforms and blocks of two stages are matched when a program is linked.
// First it is asked which symbols stand for one thing: they are a pair. Then the two must agree.
//
//                           are a pair by                   must agree in
//     an output, an input   name; some built-in ones have   what link/io/pair_checks.cpp asks for;
//                           another on each side            link/io/search.cpp pairs them by
//                                                           location, too
//     uniforms, images      name, or binding and set with   type, precision if asked, binding,
//                           NUR_SYMFLAG_MATCH_BY_LOCATION   location, image format, their block
//     blocks                as uniforms                     layout, binding, members
//
// Two that are no pair are no mistake, but uniforms with two names must not share a location.
//
// For callers outside, `matched` says two things: on entry whether the types are known to be the
// same, and on return whether the two are a pair.
#include <algorithm>
#include <cstring>

#include "nur/symbol/builtin_names.h"
#include "nur/views.h"
#include "support/try.h"
#include "tzc/nur/shader.h"
#include "tzc/nur/symbol.h"
#include "tzc/nur/type.h"

using namespace tzc;

namespace {

// ---- names

// Two names of one value: what a stage reads it by, and what the stage before it writes it by.
struct BuiltinPair {
    uint32_t read;
    uint32_t written;
    bool isMutual;  // also a pair when the output is given first, as callers outside may do
};

constexpr BuiltinPair kBuiltinPairs[] = {
    {NUR_NAME_GL_IN_GL_POSITION, NUR_NAME_GL_POSITION, true},
    {NUR_NAME_GL_IN_GL_POINT_SIZE, NUR_NAME_GL_POINT_SIZE, true},
    {NUR_NAME_GL_SAMPLE_MASK_IN, NUR_NAME_GL_SAMPLE_MASK, true},
    {NUR_NAME_GL_PRIMITIVE_IDIN, NUR_NAME_GL_PRIMITIVE_ID, false},
    {NUR_NAME_GL_IN_GL_CLIP_DISTANCE, NUR_NAME_GL_CLIP_DISTANCE, false},
    {NUR_NAME_GL_IN_GL_CULL_DISTANCE, NUR_NAME_GL_CULL_DISTANCE, false},
};

bool builtinNamesMatch(uint32_t input, uint32_t output) {
    if (input == output) return true;
    for (const BuiltinPair& pair : kBuiltinPairs) {
        if (pair.read == input && pair.written == output) return true;
        if (pair.isMutual && pair.read == output && pair.written == input) return true;
    }
    return false;
}

size_t blockNameLength(const NUR_Symbol* symbol, const char* name) {
    const size_t length = std::strlen(name);
    const int32_t given = symbol->ioBlock ? symbol->ioBlock->blockNameLength : 0;
    return given > 0 ? std::min<size_t>(length, static_cast<uint32_t>(given)) : length;
}

// The instance may have another name in each stage.
const char* memberName(const NUR_Symbol* symbol, const char* name) {
    const char* dot =
        symbol->flags & NUR_SYMFLAG_INSTANCE_MEMBER ? std::strchr(name, '.') : nullptr;
    return dot ? dot + 1 : name;
}

bool sameTexts(const NUR_Shader* shaderA, uint32_t a, const NUR_Shader* shaderB, uint32_t b) {
    return std::strcmp(textAt(shaderA, a), textAt(shaderB, b)) == 0;
}

// ---- pairs of symbols

bool samePlace(const NUR_Symbol* a, const NUR_Symbol* b) {
    return a->binding == b->binding && a->descriptorSet == b->descriptorSet;
}

// A client has it so in all stages or in none: the symbol of one stage tells for both.
bool matchesByLocation(const NUR_Symbol* a) {
    return a->flags & NUR_SYMFLAG_MATCH_BY_LOCATION;
}

bool isPair(const NUR_Shader* shaderA, const NUR_Symbol* a, const NUR_Shader* shaderB,
            const NUR_Symbol* b) {
    return matchesByLocation(a) ? samePlace(a, b)
                                : sameTexts(shaderA, a->nameId, shaderB, b->nameId);
}

uint32_t precisionOf(const NUR_Shader* shader, const NUR_Symbol* symbol) {
    if (symbol->precision != NUR_PRECISION_DEFAULT) return symbol->precision;
    return NUR_Shader_GetDefaultPrecision(shader, symbol->typeId, shader->kind);
}

const NUR_Symbol* blockOfMember(const NUR_Shader* shader, const NUR_Symbol* member) {
    const auto blocks = idsOf(shader->uniformBlocks);
    const int32_t index = member->uniform ? member->uniform->blockIndex : -1;
    if (index < 0 || static_cast<uint32_t>(index) >= blocks.size()) return nullptr;
    return symbolAt(shader, blocks[static_cast<uint32_t>(index)]);
}

bool membersShareBlock(const NUR_Shader* shaderA, const NUR_Symbol* a, const NUR_Shader* shaderB,
                       const NUR_Symbol* b) {
    const NUR_Symbol* blockA = blockOfMember(shaderA, a);
    const NUR_Symbol* blockB = blockOfMember(shaderB, b);
    if (!blockA || !blockB) return blockA == blockB;
    // With this flag the names may differ. NUR_Symbol_CheckUboIdentical() wants it on both blocks.
    if ((blockA->uniformBlock->flags | blockB->uniformBlock->flags) & NUR_BLOCK_MATCHED) {
        return true;
    }
    return sameTexts(shaderA, blockA->nameId, shaderB, blockB->nameId);
}

bool isBlockMember(const NUR_Symbol* symbol) {
    return symbol->kind == NUR_SYM_UNIFORM &&
           symbol->storageClass == NUR_UNIFORM_UNIFORM_BLOCK_MEMBER;
}

// ---- uniforms and images

TZC_ERR checkUniforms(const NUR_Shader* shaderA, const NUR_Symbol* a, const NUR_Shader* shaderB,
                      const NUR_Symbol* b, bool areTypesKnown, bool checkPrecision,
                      bool* outArePair);

TZC_ERR checkFields(const NUR_Shader* shaderA, const NUR_Type* typeA, const NUR_Shader* shaderB,
                    const NUR_Type* typeB, bool checkPrecision) {
    const auto fieldsA = fieldsOf(typeA);
    const auto fieldsB = fieldsOf(typeB);
    if (fieldsA.size() != fieldsB.size()) return TZC_ERR_DECLARATION_MISMATCH;
    for (size_t i = 0; i < fieldsA.size(); ++i) {
        // The types of the structs were compared with all fields.
        bool arePair;
        TZC_TRY(checkUniforms(shaderA, symbolAt(shaderA, fieldsA[i]), shaderB,
                              symbolAt(shaderB, fieldsB[i]), /*areTypesKnown=*/true, checkPrecision,
                              &arePair));
    }
    return TZC_OK;
}

TZC_ERR checkUniforms(const NUR_Shader* shaderA, const NUR_Symbol* a, const NUR_Shader* shaderB,
                      const NUR_Symbol* b, bool areTypesKnown, bool checkPrecision,
                      bool* outArePair) {
    *outArePair = false;
    if (!isPair(shaderA, a, shaderB, b)) {
        const bool shareLocation = a->location != -1 && a->location == b->location;
        return shareLocation && !matchesByLocation(a) ? TZC_ERR_DECLARATION_MISMATCH : TZC_OK;
    }
    if (a->kind != b->kind) return TZC_ERR_DECLARATION_MISMATCH;
    *outArePair = true;

    const NUR_Type* typeA = typeAt(shaderA, a->typeId);
    const NUR_Type* typeB = typeAt(shaderB, b->typeId);
    if (!areTypesKnown && !NUR_Type_Identical(shaderA, typeA, shaderB, typeB)) {
        return TZC_ERR_DECLARATION_MISMATCH;
    }
    const bool haveLocations = a->location != -1 && b->location != -1;
    if (haveLocations && a->location != b->location) return TZC_ERR_DECLARATION_MISMATCH;
    if (typeA && typeB && typeA->kind == NUR_TYPEKIND_STRUCT) {
        return checkFields(shaderA, typeA, shaderB, typeB, checkPrecision);
    }

    if (checkPrecision && shaderA->clientKind != NUR_CLIENT_GL &&
        precisionOf(shaderA, a) != precisionOf(shaderB, b)) {
        return TZC_ERR_DECLARATION_MISMATCH;
    }
    if ((!matchesByLocation(a) && !samePlace(a, b)) ||
        (a->kind == NUR_SYM_IMAGE && a->imageFormat != b->imageFormat) ||
        a->storageClass != b->storageClass) {
        return TZC_ERR_DECLARATION_MISMATCH;
    }
    if (isBlockMember(a) && isBlockMember(b) && !membersShareBlock(shaderA, a, shaderB, b)) {
        return TZC_ERR_DECLARATION_MISMATCH;
    }
    return TZC_OK;
}

// ---- the two kinds of blocks, whose records begin alike

uint32_t memberCountOf(const NUR_Symbol* block) {
    return block->kind == NUR_SYM_UBO ? block->uniformBlock->memberCount
                                      : block->storageBlock->memberCount;
}

const NUR_Symbol* memberOf(const NUR_Shader* shader, const NUR_Symbol* block, uint32_t index) {
    if (block->kind != NUR_SYM_UBO) return symbolAt(shader, block->storageBlock->members[index]);
    const NUR_Uniform* member = block->uniformBlock->members[index];
    return member ? symbolAt(shader, member->symbolId) : nullptr;
}

// Whether two types that are otherwise identical lay out their fields alike.
bool haveOneLayout(const NUR_Shader* shaderA, uint32_t typeA, const NUR_Shader* shaderB,
                   uint32_t typeB) {
    const NUR_Type* a = typeInsideArrays(shaderA, typeA);
    const NUR_Type* b = typeInsideArrays(shaderB, typeB);
    if (a->kind != NUR_TYPEKIND_STRUCT) return true;
    for (size_t i = 0; i < fieldsOf(a).size(); ++i) {
        const NUR_Symbol* fieldA = symbolAt(shaderA, fieldsOf(a)[i]);
        const NUR_Symbol* fieldB = symbolAt(shaderB, fieldsOf(b)[i]);
        if (fieldA->layoutFlags != fieldB->layoutFlags ||
            !haveOneLayout(shaderA, fieldA->typeId, shaderB, fieldB->typeId)) {
            return false;
        }
    }
    return true;
}

TZC_ERR checkMembers(const NUR_Shader* shaderA, const NUR_Symbol* a, const NUR_Shader* shaderB,
                     const NUR_Symbol* b) {
    // Uniforms outside of any block have a block that the compiler makes, and each stage has its
    // own.
    if (a->kind == NUR_SYM_UBO &&
        a->flags & (NUR_UBOFLAG_DEFAULT_BLOCK | NUR_UBOFLAG_CONSTANT_BLOCK))
        return TZC_OK;
    const NUR_Type* typeA = typeAt(shaderA, a->typeId);
    const NUR_Type* typeB = typeAt(shaderB, b->typeId);
    if (!typeA || !typeB || !sameTexts(shaderA, typeA->nameId, shaderB, typeB->nameId) ||
        !NUR_Type_Identical(shaderA, typeA, shaderB, typeB) ||
        !haveOneLayout(shaderA, a->typeId, shaderB, b->typeId) ||
        memberCountOf(a) != memberCountOf(b)) {
        return TZC_ERR_DECLARATION_MISMATCH;
    }
    for (uint32_t i = 0; i < memberCountOf(a); ++i) {
        const NUR_Symbol* memberA = memberOf(shaderA, a, i);
        const NUR_Symbol* memberB = memberOf(shaderB, b, i);
        if (!memberA || !memberB) return TZC_ERR_DECLARATION_MISMATCH;
        TZC_TRY(NUR_Symbol_CheckUboMemberIdentical(shaderA, memberA, shaderB, memberB));
    }
    return TZC_OK;
}

}  // namespace

uint32_t NUR_Symbol_IoNamesMatch(const NUR_Shader* inputShader, const NUR_Symbol* input,
                                 const NUR_Shader* outputShader, const NUR_Symbol* output) {
    if (input->nameId <= NUR_NAME_UPPER_BOUND && output->nameId <= NUR_NAME_UPPER_BOUND) {
        return builtinNamesMatch(input->nameId, output->nameId);
    }
    const char* inputName = textAt(inputShader, input->nameId);
    const char* outputName = textAt(outputShader, output->nameId);
    const bool isBlock = input->kind == NUR_SYM_IOBLOCK;
    if (isBlock != (output->kind == NUR_SYM_IOBLOCK)) return false;
    if (isBlock) {
        const size_t length = blockNameLength(input, inputName);
        return length == blockNameLength(output, outputName) &&
               std::memcmp(inputName, outputName, length) == 0;
    }
    if ((input->flags ^ output->flags) & NUR_SYMFLAG_IOBLOCK_MEMBER) return false;
    return std::strcmp(memberName(input, inputName), memberName(output, outputName)) == 0;
}

TZC_ERR NUR_Symbol_CheckIdentical(const NUR_Shader* shaderA, const NUR_Symbol* a,
                                  const NUR_Shader* shaderB, const NUR_Symbol* b,
                                  uint32_t checkPrecision, uint32_t* matched) {
    bool arePair;
    const TZC_ERR err = checkUniforms(shaderA, a, shaderB, b, /*areTypesKnown=*/*matched != 0,
                                      checkPrecision != 0, &arePair);
    *matched = arePair;
    return err;
}

TZC_ERR NUR_Symbol_CheckUboIdentical(const NUR_Shader* shaderA, const NUR_Symbol* a,
                                     const NUR_Shader* shaderB, const NUR_Symbol* b,
                                     uint32_t* matched) {
    const bool areTypesKnown = *matched != 0;
    *matched = 0;
    if (!isPair(shaderA, a, shaderB, b)) return TZC_OK;
    if (a->kind != b->kind) return TZC_ERR_DECLARATION_MISMATCH;
    *matched = 1;

    // The flags and the address lie at the same place in both kinds of blocks.
    const NUR_UniformBlock* blockA = a->uniformBlock;
    const NUR_UniformBlock* blockB = b->uniformBlock;
    if ((blockA->flags ^ blockB->flags) & NUR_BLOCK_MATCHED) return TZC_ERR_DECLARATION_MISMATCH;
    const NUR_Symbol* instanceA = symbolAt(shaderA, blockA->uniformId);
    const NUR_Symbol* instanceB = symbolAt(shaderB, blockB->uniformId);
    if (instanceA && instanceB) {
        bool arePair;
        TZC_TRY(checkUniforms(shaderA, instanceA, shaderB, instanceB, /*areTypesKnown=*/false,
                              /*checkPrecision=*/false, &arePair));
    }
    if (a->layoutFlags != b->layoutFlags || (!matchesByLocation(a) && !samePlace(a, b))) {
        return TZC_ERR_DECLARATION_MISMATCH;
    }
    if (areTypesKnown || matchesByLocation(a)) return TZC_OK;
    return checkMembers(shaderA, a, shaderB, b);
}

TZC_ERR NUR_Symbol_CheckUboMemberIdentical(const NUR_Shader* shaderA, const NUR_Symbol* a,
                                           const NUR_Shader* shaderB, const NUR_Symbol* b) {
    // These names may begin with that of the block's instance, which need not be the same.
    const bool areMembersPaired = matchesByLocation(a)
                                      ? samePlace(a, b)
                                      : NUR_Symbol_IoNamesMatch(shaderA, a, shaderB, b) != 0;
    if (!areMembersPaired) return TZC_ERR_BLOCK_MEMBER_MISMATCH;
    return a->layoutFlags == b->layoutFlags ? TZC_OK : TZC_ERR_DECLARATION_MISMATCH;
}
