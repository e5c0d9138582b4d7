// The default uniform block of a vertex and a fragment shader. Each stage has a record of its own,
// and both describe one buffer: a name that the two have in common lies in it once.
//
// There is none unless both shaders and the options want it, and the chip has uniform blocks. With
// the full linker, a pass on NUR makes it later (hwpass/uniform_blocks), and nothing is done here.
// Otherwise it is built, and as many members of all blocks as fit get constant registers
// (placement.cpp), which is where the code then reads them (loads.cpp).
//
// _ztLinkAddConstantUBO(), at the end, makes another block, for literals.
#include "config/chip.h"
#include "legacy/link/blocks/blocks.h"
#include "legacy/shader/refusal.h"
#include "tzc/options.h"

using namespace tzc;

namespace {

constexpr int32_t kStructEndAlignment = 16;

// One stage's side of the block.
struct Side {
    ztSHADER* shader;
    ztUNIFORM_BLOCK* block = nullptr;
};

// A structure that holds only samplers has the alignment 0.
int32_t alignUp(int32_t offset, int32_t alignment) {
    return alignment ? (offset + alignment - 1) / alignment * alignment : offset;
}

bool isOpaque(const ztUNIFORM* uniform) {
    const uint32_t category = sl::typeInfoOf(uniform).category;
    return category >= ztCATEGORY_IMAGE && category <= ztCATEGORY_ATOMIC;
}

bool belongsInBlock(const ztSHADER* shader, const ztUNIFORM* uniform) {
    const std::string_view name = sl::nameOf(uniform);
    // A '#' begins the names of the compiler's own uniforms, which stay out, but also those of
    // gl_DepthRange, which belongs to the language.
    const bool isDepthRange =
        name == "#DepthRange.near" || name == "#DepthRange.far" || name == "#DepthRange.diff";
    if ((uniform->flags & (ztUNIFORM_FLAG_INITIALIZED | ztUNIFORM_FLAG_LOAD_TIME_CONSTANT)) ||
        uniform->category == ztUNIFORM_BLOCK_ADDRESS || (name.starts_with('#') && !isDepthRange) ||
        uniform->blockIndex != -1 || uniform->parent != -1)
        return false;
    if (sl::hasTypeId(uniform)) return !isOpaque(uniform);
    const bool holdsOnlySamplers =
        !ztLINKTREE_StructAlignment(shader, ztBLOCK_LAYOUT_PACKED, uniform);
    return !holdsOnlySamplers;
}

const ztUNIFORM* memberNamed(const Side& side, std::string_view name) {
    if (!side.block) return nullptr;
    return uniformsOf(side.shader).find([&](const ztUNIFORM* uniform) {
        return uniform->category == ztUNIFORM_BLOCK_MEMBER &&
               uniform->blockIndex == side.block->index && sl::nameOf(uniform) == name;
    });
}

ztSTATUS placeMember(const Side& other, const Side& side, ztUNIFORM* member, int32_t* offset) {
    member->category = ztUNIFORM_BLOCK_MEMBER;
    member->blockIndex = side.block->index;
    member->stageBits.isRowMajor = 0;
    if (const ztUNIFORM* twin = memberNamed(other, sl::nameOf(member))) {
        if (twin->type != member->type)
            return TZC_REFUSE(ztSTATUS_UNIFORM_MISMATCH,
                              "the %s and the %s stage declare the uniform '%s' differently",
                              sl::stageName(other.shader), sl::stageName(side.shader),
                              member->name);
        member->offset = twin->offset;
        member->elementStride = twin->elementStride;
        member->vectorStride = twin->vectorStride;
        return ztSTATUS_OK;
    }
    const bool isArray = member->flags & ztUNIFORM_FLAG_ARRAY;
    int32_t matrixStride, size, alignment;
    member->offset = ztLINKTREE_MemberLayout(*offset, member->type, side.block->storageKind,
                                             isArray, &matrixStride, &size, &alignment);
    member->vectorStride = static_cast<int16_t>(matrixStride);
    member->elementStride = isArray ? size : 0;
    *offset = member->offset + size * (isArray ? member->arrayLength : 1);
    return ztSTATUS_OK;
}

// The uniform at a position, its later siblings, and all below them.
ztSTATUS _ztLayoutDefaultUBOUniforms(const Side& other, const Side& side, int32_t first,
                                     int32_t* offset) {
    for (ztUNIFORM* uniform : Siblings(uniformsOf(side.shader), first)) {
        if (sl::hasTypeId(uniform)) {
            if (!isOpaque(uniform)) TZC_TRY(placeMember(other, side, uniform, offset));
        } else if (uniform->firstChild != -1) {
            *offset = alignUp(
                *offset, ztLINKTREE_StructAlignment(side.shader, side.block->storageKind, uniform));
            TZC_TRY(_ztLayoutDefaultUBOUniforms(other, side, uniform->firstChild, offset));
            uniform->blockIndex = side.block->index;
            *offset = alignUp(*offset, kStructEndAlignment);
        }
    }
    return ztSTATUS_OK;
}

// A structure has no offset of its own; it lies where its first value does.
int32_t startOf(const ztSHADER* shader, const ztUNIFORM* member) {
    if (sl::hasTypeId(member)) return member->offset;
    for (const ztUNIFORM* child : childrenOf(shader, member))
        if (const int32_t start = startOf(shader, child); start != -1) return start;
    return -1;
}

// The members stay in the order of their offsets. Their array is collected when somebody asks.
void _ztInsertDefaultUBOUniform(const Side& side, int16_t position) {
    const Members<ztUNIFORM> all = uniformsOf(side.shader);
    ztUNIFORM* member = all.at(position);
    const int32_t start = startOf(side.shader, member);
    int16_t* link = &side.block->description.firstMember;
    while (*link != -1 && startOf(side.shader, all.at(*link)) <= start) {
        member->prevSibling = *link;
        link = &all.at(*link)->nextSibling;
    }
    member->nextSibling = *link;
    if (*link != -1) all.at(*link)->prevSibling = position;
    *link = position;
    side.block->memberCount = 0;
}

// AddUniformBlock itself sees to firstMember and nextBlock, whatever the description says.
ztSTATUS addBlock(ztSHADER* shader, const char* name, uint32_t layout, ztUNIFORM_BLOCK** block) {
    ztDESCRIPTION description{};
    description.descWord = ztVARIABLE_BLOCK;
    description.prevBlock = -1;
    return ztSHADER_AddUniformBlock(shader, name, &description, layout, -1, 0, block);
}

ztSTATUS gatherUniforms(const Side& other, Side& side, int32_t* offset) {
    for (uint32_t position = 0; position < side.shader->uniformCount; ++position) {
        ztUNIFORM* uniform = side.shader->uniforms[position];
        if (!uniform || !belongsInBlock(side.shader, uniform)) continue;
        if (!side.block)
            TZC_TRY(addBlock(side.shader, ztDEFAULT_UBO_NAME, ztBLOCK_LAYOUT_PACKED, &side.block));
        // So it is laid out alone. Its siblings have their own turn.
        uniform->nextSibling = uniform->prevSibling = -1;
        TZC_TRY(_ztLayoutDefaultUBOUniforms(other, side, position, offset));
        _ztInsertDefaultUBOUniform(side, static_cast<int16_t>(position));
    }
    return ztSTATUS_OK;
}

ztSTATUS buildBlocks(ztSHADER* vertex, ztSHADER* fragment) {
    Side sides[] = {{vertex}, {fragment}};
    int32_t offset = 0;
    TZC_TRY(gatherUniforms({}, sides[0], &offset));
    TZC_TRY(gatherUniforms(sides[0], sides[1], &offset));
    for (const Side& side : sides)
        if (side.block) side.block->byteSize = offset;
    return ztSTATUS_OK;
}

ztSTATUS useRegisters(ztSHADER* shader) {
    bool anyInMemory = false;
    if (shader->defaultUboIndex != -1)
        TZC_TRY(_ztLinkPlaceUniformBlocks(shader, tree::constantRegisterLimit(shader->type),
                                          nullptr, &anyInMemory));
    return shader->uniformBlockCount ? ztLINKTREE_LoadsToUniforms(shader) : ztSTATUS_OK;
}

uint32_t vectorCount(const ztSHADER* shader, uint32_t category) {
    uint32_t count;
    (void)ztSHADER_GetUniformVectorCountByCategory(shader, category, &count);
    return count;
}

bool fitsInRegisters(const ztSHADER* shader) {
    return vectorCount(shader, ztUNIFORM_NORMAL) + vectorCount(shader, ztUNIFORM_BLOCK_MEMBER) <=
           tree::constantRegisterLimit(shader->type);
}

}  // namespace

ztSTATUS _ztLinkDefaultUniformBlocks(ztSHADER* vertex, ztSHADER* fragment, uint32_t* uploadMode) {
    *uploadMode = 0;
    if (!vertex || !fragment) return ztSTATUS_OK;
    const uint32_t* options = ztGetOptimizerOption();
    if (!vertex->defaultUBO || !fragment->defaultUBO || !options[ztOPTION_CREATE_DEFAULT_UBO]) {
        vertex->defaultUBO = fragment->defaultUBO = 0;
        return ztSTATUS_OK;
    }
    if (!chipHas(TZC_HW_UNIFORM_BLOCKS)) return ztSTATUS_OK;
    if (usesFullLinker()) return sl::give(uploadMode, options[ztOPTION_UPLOAD_UBO]);
    TZC_TRY(buildBlocks(vertex, fragment));
    TZC_TRY(useRegisters(vertex));
    TZC_TRY(useRegisters(fragment));
    *uploadMode =
        options[ztOPTION_UPLOAD_UBO] && fitsInRegisters(vertex) && fitsInRegisters(fragment);
    return ztSTATUS_OK;
}

ztSTATUS _ztLinkAddConstantUBO(ztSHADER* shader) {
    if (usesFullLinker() || !chipHas(TZC_HW_UNIFORM_BLOCKS) || !chipHas(TZC_HW_IMMEDIATES) ||
        ztGetOptimizerOption()[ztOPTION_NO_IMMEDIATE] == 1 ||
        shader->builtinProgram != ztNO_BUILTIN_PROGRAM || shader->constantUboIndex != -1 ||
        vectorCount(shader, ztUNIFORM_NORMAL) >= tree::constantRegisterLimit(shader->type))
        return ztSTATUS_OK;
    const char* name = shader->type == ztSHADER_TYPE_VERTEX     ? "#ConstantUBO_Vertex"
                       : shader->type == ztSHADER_TYPE_FRAGMENT ? "#ConstantUBO_Fragment"
                                                                : "#ConstantUBO_Compute";
    // Its address counts as used from the start, as that of every new block does.
    return addBlock(shader, name, ztBLOCK_LAYOUT_SHARED, nullptr);
}
