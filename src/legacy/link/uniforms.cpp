// Whether the uniforms and uniform blocks that the vertex and the fragment stage have in common
// agree. Each that does learns where its twin is. Before that, takeBindings() gives samplers and
// images the bindings that only another stage declares.
#include "legacy/link/interfaces.h"
#include "legacy/shader/refusal.h"

using namespace tzc;
using sl::haveOneName;

namespace {

void crossLink(ztUNIFORM* a, ztUNIFORM* b) {
    a->linkHalf = b->index;
    b->linkHalf = a->index;
}

// The type of a structure is a name in its own shader; its members speak for it.
bool haveOneShape(const ztUNIFORM* a, const ztUNIFORM* b) {
    return haveOneName(a, b) && a->category == b->category && a->arrayLength == b->arrayLength &&
           (!sl::hasTypeId(a) || (a->type == b->type && a->bindingPoint == b->bindingPoint)) &&
           (a->location == b->location || a->location == -1 || b->location == -1);
}

// What holds where none is declared. The later types, from the shadow samplers on, have none.
uint32_t ztLINKTREE_DefaultPrecision(const ztSHADER* shader, uint32_t precision, uint32_t type) {
    if (precision || type >= ztTYPE_SAMPLER_2D_SHADOW) return precision;
    const bool isVertex = shader->type == ztSHADER_TYPE_VERTEX;
    if (type == ztTYPE_SAMPLER_2D || type == ztTYPE_SAMPLER_CUBE) return ztPRECISION_LOW;
    switch (sl::typeInfo(type).category) {
        case ztCATEGORY_INT:
        case ztCATEGORY_UINT:
            return isVertex ? ztPRECISION_HIGH : ztPRECISION_MEDIUM;
        case ztCATEGORY_FLOAT:
            // A fragment shader of ES 3 or Direct3D has no default for floats.
            return isVertex || !ztSHADER_IsTorveCompiler(shader) ? ztPRECISION_HIGH
                                                                 : ztPRECISION_DEFAULT;
        default:
            return ztPRECISION_DEFAULT;
    }
}

class Stages {
  public:
    Stages(const ztSHADER* vertex, const ztSHADER* fragment)
        : vertex_(vertex), fragment_(fragment) {}

    ztSTATUS linkBlocks() const {
        for (ztUNIFORM_BLOCK* a : uniformBlocksOf(vertex_)) {
            for (ztUNIFORM_BLOCK* b : uniformBlocksOf(fragment_)) {
                if (!haveOneName(a, b)) continue;
                if (!(a->index == vertex_->defaultUboIndex ? matchByName(a, b) : matchBlocks(a, b)))
                    return refuse("block", b->name);
                a->linkedIndex = b->index;
                b->linkedIndex = a->index;
            }
        }
        return ztSTATUS_OK;
    }

    // What the compiler has made belongs to its stage alone, and members are compared with their
    // structure or block.
    ztSTATUS linkUniforms() const {
        for (ztUNIFORM* b : uniformsOf(fragment_)) {
            const bool isStruct = b->category == ztUNIFORM_STRUCT;
            if (b->flags & ztUNIFORM_FLAG_COMPILER_MADE || b->parent != -1 || b->blockIndex != -1 ||
                (!isStruct && b->category != ztUNIFORM_NORMAL))
                continue;
            ztUNIFORM* a = twinOf(b);
            if (!a) continue;
            if (!haveOneShape(a, b) ||
                !(isStruct ? ztLINKTREE_MatchStructUniforms(a->firstChild, b->firstChild)
                           : matchPlain(a, b)))
                return refuse("uniform", b->name,
                              haveOneShape(a, b) && !isStruct && !haveOnePrecision(a, b)
                                  ? ": it has two precisions"
                                  : "");
            crossLink(a, b);
        }
        return ztSTATUS_OK;
    }

  private:
    ztSTATUS refuse(const char* what, const char* name, const char* how = "") const {
        return TZC_REFUSE(ztSTATUS_UNIFORM_MISMATCH,
                          "the %s and the %s stage declare the %s '%s' differently%s",
                          sl::stageName(vertex_), sl::stageName(fragment_), what, name, how);
    }

    ztUNIFORM* twinOf(const ztUNIFORM* b) const {
        return uniformsOf(vertex_).find([&](const ztUNIFORM* a) { return haveOneName(a, b); });
    }

    // A precision says nothing in desktop GLSL.
    bool haveOnePrecision(const ztUNIFORM* a, const ztUNIFORM* b) const {
        return sl::languageOf(vertex_) == ztLANGUAGE_GL ||
               ztLINKTREE_DefaultPrecision(vertex_, a->precision, a->type) ==
                   ztLINKTREE_DefaultPrecision(fragment_, b->precision, b->type);
    }

    bool matchPlain(const ztUNIFORM* a, const ztUNIFORM* b) const {
        return haveOnePrecision(a, b) && (sl::typeInfoOf(a).category != ztCATEGORY_IMAGE ||
                                          sl::imageFormatOf(a) == sl::imageFormatOf(b));
    }

    // The precision of a member counts for floats alone, and only in ES 3 and Direct3D.
    bool matchMember(const ztUNIFORM* a, const ztUNIFORM* b) const {
        if (a->category == ztUNIFORM_BLOCK_MEMBER)
            return a->offset == b->offset && a->stageBits.isRowMajor == b->stageBits.isRowMajor &&
                   sl::kindOf(a) == sl::kindOf(b);
        return a->precision == b->precision || !ztSHADER_IsTorveCompiler(vertex_) ||
               sl::typeInfoOf(a).category != ztCATEGORY_FLOAT;
    }

    // Two chains of members, and all below them. The children of a sampler are no members.
    bool ztLINKTREE_MatchStructUniforms(int32_t first, int32_t otherFirst) const {
        ztUNIFORM* b = uniformsOf(fragment_).at(otherFirst);
        for (ztUNIFORM* a : Siblings(uniformsOf(vertex_), first)) {
            if (!b || !haveOneShape(a, b) || !matchMember(a, b) ||
                (!sl::hasTypeId(a) &&
                 !ztLINKTREE_MatchStructUniforms(a->firstChild, b->firstChild)))
                return false;
            crossLink(a, b);
            b = uniformsOf(fragment_).at(b->nextSibling);
        }
        return !b;
    }

    bool matchBlocks(const ztUNIFORM_BLOCK* a, const ztUNIFORM_BLOCK* b) const {
        return tree::areAlike(uniformBlocksOf(vertex_), a, uniformBlocksOf(fragment_), b) &&
               ztLINKTREE_MatchStructUniforms(a->description.firstMember,
                                              b->description.firstMember);
    }

    // Each stage has only those members of the default block that it declares.
    bool matchByName(const ztUNIFORM_BLOCK* one, const ztUNIFORM_BLOCK* other) const {
        for (ztUNIFORM* b : uniformsOf(fragment_)) {
            if (b->category != ztUNIFORM_BLOCK_MEMBER || b->blockIndex != other->index) continue;
            ztUNIFORM* a = twinOf(b);
            if (!a || a->blockIndex != one->index) continue;
            if (!haveOneShape(a, b)) return false;
            crossLink(a, b);
        }
        return true;
    }

    const ztSHADER* vertex_;
    const ztSHADER* fragment_;
};

ztSTATUS checkBlockSizes(const ztSHADER* shader) {
    const uint64_t limit = ztGLSL_Get64(ztGetGLSLCaps(), ztGLSL_UNIFORM_BLOCK_SIZE);
    const ztUNIFORM_BLOCK* large = uniformBlocksOf(shader).find([&](const ztUNIFORM_BLOCK* block) {
        return block->index != shader->defaultUboIndex &&
               block->index != shader->constantUboIndex && block->byteSize > limit;
    });
    if (!large) return ztSTATUS_OK;
    if (!limit) return TZC_REFUSE(ztSTATUS_LIMIT_EXCEEDED, kNoLimits);
    return TZC_REFUSE(ztSTATUS_LIMIT_EXCEEDED, "the block '%s' has %u bytes, of at most %u",
                      large->name, static_cast<uint32_t>(large->byteSize),
                      static_cast<uint32_t>(limit));
}

}  // namespace

void tzc::tree::takeBindings(const ztSHADER* giver, const ztSHADER* taker) {
    const auto isMember = [](const ztUNIFORM* a) { return a->parent != -1 || a->blockIndex != -1; };
    for (ztUNIFORM* taken : uniformsOf(taker)) {
        if (taken->bindingPoint != -1 || isMember(taken)) continue;
        const ztUNIFORM* given = uniformsOf(giver).find([&](const ztUNIFORM* other) {
            return other->bindingPoint != -1 && !isMember(other) && haveOneName(other, taken);
        });
        if (given) taken->bindingPoint = given->bindingPoint;
    }
}

ztSTATUS ztLINKTREE_LinkUniforms(const ztSHADER* vertex, const ztSHADER* fragment) {
    TZC_TRY(checkBlockSizes(vertex));
    TZC_TRY(checkBlockSizes(fragment));
    const Stages stages(vertex, fragment);
    TZC_TRY(stages.linkBlocks());
    return stages.linkUniforms();
}
