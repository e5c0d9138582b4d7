// Copying the uniforms that a copied function names. Code and the link map name a uniform by its
// number (ztUNIFORM::index), and links between uniforms by its position in the shader's array.
#include "legacy/shader/members/records.h"
#include "legacy/shader/merge/code_copy.h"
#include "legacy/shader/operand.h"

using namespace tzc;
using sl::CopyContext;

// An offset runs on through the leaves of a structure, so they are all copied, in their order.
static ztSTATUS copyUniformTree(const CopyContext& context, int32_t position) {
    const Members<ztUNIFORM> uniforms = uniformsOf(context.library);
    ztUNIFORM* copy;
    TZC_TRY(ztSHADER_CopyUniformMapped(context, position, &copy));
    for (int32_t child = uniforms.at(position)->firstChild; uniforms.at(child);
         child = uniforms.at(child)->nextSibling)
        TZC_TRY(copyUniformTree(context, child));
    return ztSTATUS_OK;
}

ztSTATUS _ztLIB_MapUniform(const CopyContext& context, sl::Source& source) {
    const Members<ztUNIFORM> uniforms = uniformsOf(context.library);
    const int32_t position = sl::uniformPosition(context.library, source.number());
    if (position == -1 || source.number() >= context.map->uniformCount)
        return ztSTATUS_INVALID_DATA;
    if (context.map->uniforms[source.number()] == sl::kUnmappedUniform) {
        int32_t root = position;
        while (uniforms.at(uniforms.at(root)->parent)) root = uniforms.at(root)->parent;
        TZC_TRY(copyUniformTree(context, root));
    }
    ztUNIFORM* copy;
    TZC_TRY(ztSHADER_CopyUniformMapped(context, position, &copy));
    source.setNumber(copy->index);
    return ztSTATUS_OK;
}

ztSTATUS ztSHADER_CopyUniformMapped(const CopyContext& context, int32_t position, ztUNIFORM** out) {
    ztSHADER* shader = context.shader;
    const ztUNIFORM* uniform = uniformsOf(context.library).at(position);
    if (!uniform || uniform->index >= context.map->uniformCount) return ztSTATUS_INVALID_DATA;
    uint16_t& mapped = context.map->uniforms[uniform->index];
    if (mapped != sl::kUnmappedUniform && (*out = sl::uniformByNumber(shader, mapped)))
        return ztSTATUS_OK;

    // A uniform is declared behind its parent and its previous sibling, so these come first.
    const auto copyLink = [&](int16_t& link) {
        ztUNIFORM* linked;
        if (link == -1) return ztSTATUS_OK;
        TZC_TRY(ztSHADER_CopyUniformMapped(context, link, &linked));
        link = static_cast<int16_t>(sl::uniformPosition(shader, linked->index));
        return ztSTATUS_OK;
    };
    // It lies in the library's constant memory, which will follow that of the kernel program.
    const bool liesInMemory = context.rules.movesConstants && shader->type == ztSHADER_TYPE_CL &&
                              uniform->flags & ztUNIFORM_FLAG_INITIALIZED && uniform->offset >= 0;
    if (sl::isConstantVector(uniform) && !liesInMemory) {
        TZC_TRY(ztSHADER_AddConstVectorUniform(shader, uniform->type, uniform->initializer, out));
    } else {
        int16_t parent = uniform->parent;
        int16_t previous = uniform->prevSibling;
        TZC_TRY(copyLink(parent));
        TZC_TRY(copyLink(previous));
        const auto dimensionCount = static_cast<size_t>(std::max(uniform->arrayDimCount, 0));
        TZC_TRY(sl::declareUniform(shader, uniform->name,
                                   {.type = uniform->type,
                                    .typeNameIndex = static_cast<uint16_t>(uniform->type),
                                    .precision = uniform->precision,
                                    .arrayLengths = {uniform->arrayLengths, dimensionCount},
                                    .category = uniform->category,
                                    .location = uniform->location,
                                    .binding = uniform->bindingPoint,
                                    .offset = uniform->offset,
                                    .parent = parent,
                                    .prevSibling = previous,
                                    .imageFormat = sl::imageFormatOf(uniform)},
                                   out));
        sl::dataFormatOf(*out) = sl::dataFormatOf(uniform);
    }
    if (liesInMemory) {
        (*out)->offset += shader->constantMemorySize;
        (*out)->flags |= ztUNIFORM_FLAG_INITIALIZED;
        shader->flags |= ztSHADER_FLAG_LIBRARY_CONSTANTS;
    }
    mapped = (*out)->index;
    return ztSTATUS_OK;
}
