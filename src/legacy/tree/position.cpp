// What a driver may want to know of a vertex shader's position: the attributes and matrices that it
// comes from, and whether it is just a chain of matrices times one attribute. All of it is only
// hints, so whatever does not fit ends the search.
//
// Two lists in the shader say where it multiplies by matrices. When t9 holds the position,
// `view * model * a`, they have:
//
//     ztLIST_MATRIX_PRODUCTS   t9: uniform 2, t1             t9 is uniform 2 times t1, a copy of a
//     ztLIST_SPLIT_MATRICES    uniform 2: view, model        the driver multiplies these two
//
// So `view` gets number 1, and `model` number 2. Front ends write both lists by temp. But where the
// driver computes a product of two matrices, opt/ltc/split_matrices.cpp has put the uniform there.
#include "config/patch_ids.h"
#include "legacy/tree/flow.h"
#include "tzc/legacy/link.h"

using namespace tzc;
using namespace tzc::tree;

namespace {

constexpr uint32_t kLongestChain = 8;

// `temp` is that of the position, here and below.
bool takesWFromZ(const ztLINKTREE* tree, uint32_t temp) {
    uint32_t writers = 0;
    for (const ztLINKTREE_ITEM* writer : Chain(tree->tempArray[temp].definitions)) {
        const ztSL_INSTRUCTION& inst = tree->shader->code[writer->index];
        if (!(inst.target.enable & ztSL_ENABLE_W)) continue;
        const sl::Source source = sl::sourceOf(inst, 0);
        if (inst.opcode != ztSL_MOV || source.isIndexed() ||
            source.w().swizzle != ztSL_SWIZZLE_ZZZZ)
            return false;
        ++writers;
    }
    return writers == 1;
}

void markCopiedAttribute(const ztLINKTREE* tree, uint32_t temp) {
    for (const ztSL_INSTRUCTION& inst : codeOf(tree->shader)) {
        const sl::Source source = sl::sourceOf(inst, 0);
        if (inst.opcode != ztSL_MOV || inst.target.index != temp ||
            source.kind != ztSL_KIND_ATTRIBUTE)
            continue;
        if (ztATTRIBUTE* attribute = attributesOf(tree->shader).at(source.number()))
            attribute->flags |= ztATTRIBUTE_FLAG_IS_POSITION;
        return;
    }
}

bool isMatrix4x4(const ztUNIFORM* uniform) {
    return uniform && sl::hasTypeId(uniform) && uniform->type == ztTYPE_FLOAT_4X4;
}

// See ztHINT_OPERAND.
sl::Source hintOperand(uint32_t word) {
    return sl::makeSource(word >> 24, word & ztSL_NUMBER_MASK, ztSL_SWIZZLE_XYZW, ztSL_FLOAT, 0);
}

const ztSL_INSTRUCTION* soleWriterOf(const ztLINKTREE* tree, const sl::Source& source) {
    if (!source.isTemp() || source.number() >= tree->tempCount) return nullptr;
    const ztLINKTREE_ITEM* writer = tree->tempArray[source.number()].definitions;
    return writer && !writer->next ? &tree->shader->code[writer->index] : nullptr;
}

// What one MOV has put into the temp; any other source itself.
sl::Source origin(const ztLINKTREE* tree, const sl::Source& source) {
    const ztSL_INSTRUCTION* writer = soleWriterOf(tree, source);
    return writer && isPlainMov(*writer) ? sl::sourceOf(*writer, 0) : source;
}

// The matrix that the source is, or the two whose product the driver computes for it.
std::array<ztUNIFORM*, 2> matricesOf(const ztSHADER* shader, const sl::Source& source) {
    if (!source.isUniform() || source.isIndexed()) return {};
    ztUNIFORM* uniform = sl::uniformByNumber(shader, source.number());
    if (isMatrix4x4(uniform)) return {uniform};
    ztINDEX_LIST* split;  // by the number of the uniform that has the first column
    if (!uniform || !(uniform->flags & ztUNIFORM_FLAG_LOAD_TIME_CONSTANT) ||
        !ztSHADER_FindList(shader, shader->codeIndexLists[ztLIST_SPLIT_MATRICES], source.number(),
                           &split))
        return {};
    std::array<ztUNIFORM*, 2> pair;
    for (const uint32_t which : {0, 1})
        pair[which] = sl::uniformByNumber(shader, hintOperand(split->data[which]).number());
    return std::ranges::all_of(pair, isMatrix4x4) ? pair : std::array<ztUNIFORM*, 2>{};
}

// Whether the code before the ADD is what front ends make of a 4x4 matrix times a vector: a MUL for
// each component of the vector, in their order, and an ADD for each but the first. A vector with
// fewer than four components has the fourth column added as it is. That lies three places behind
// the first, be it a row of the same uniform or a uniform of its own. By the width of the vector,
// with the distance from the first MUL to the last ADD:
//
//     4    MUL  MUL ADD  MUL ADD  MUL ADD    6
//     3    MUL  MUL ADD  MUL ADD  ADD        5
//     2    MUL  MUL ADD  ADD                 3
//     1    MUL  ADD                          1
bool isProduct(const ztLINKTREE* tree, const ztSL_INSTRUCTION* sum, uint32_t width) {
    const uint32_t distance = width == 4 ? 6 : 2 * width - 1;
    if (sum - tree->shader->code < distance || (sum - distance)->opcode != ztSL_MUL) return false;
    const sl::Source first = sl::sourceOf(*(sum - distance), 0), last = sl::sourceOf(*sum, 1);
    if (first.swizzle != ztSL_SWIZZLE_XYZW ||
        (width < 4 && (last.kind != first.kind ||
                       last.number() + last.offset() != first.number() + first.offset() + 3)))
        return false;
    uint32_t component = 0;
    for (const ztSL_INSTRUCTION& inst : std::span(sum - distance, sum))
        if (inst.opcode == ztSL_MUL && inst.source[1].swizzle != sl::replicate(component++))
            return false;
    return component == width;
}

ztATTRIBUTE* vectorAttribute(const ztLINKTREE* tree, const sl::Source& vector) {
    const sl::Source source = origin(tree, vector);
    ztATTRIBUTE* attribute = source.kind == ztSL_KIND_ATTRIBUTE
                                 ? attributesOf(tree->shader).at(source.number())
                                 : nullptr;
    if (!attribute || sl::isBuiltin(attribute) || attribute->arrayLength > 1 ||
        attribute->type > ztTYPE_FLOAT_X4)
        return nullptr;
    // A copy must have all components of the attribute, in their order.
    const uint32_t enable = sl::firstComponents(sl::typeInfoOf(attribute).components);
    return !vector.isTemp() || source.swizzle == ztSL_ConvertEnable2Swizzle(enable) ? attribute
                                                                                    : nullptr;
}

// Goes back from the position through the products of a matrix and a vector that the front end has
// listed, each time on to the vector. In the end that must be an attribute. Only that product is
// looked at closely: an attribute may be shorter than the vector that it stands for. The matrix
// that is applied last gets number 1.
void ztLINKTREE_FindPositionMatrixChain(ztLINKTREE* tree, uint32_t temp) {
    const ztSHADER* shader = tree->shader;
    ztINDEX_LIST* const products = shader->codeIndexLists[ztLIST_MATRIX_PRODUCTS];
    ztUNIFORM* chain[kLongestChain];
    uint32_t length = 0;
    sl::Source vector = sl::temp(temp, ztSL_FLOAT);
    const ztSL_INSTRUCTION* sum = nullptr;
    for (ztINDEX_LIST* hint;
         vector.isTemp() && ztSHADER_FindList(shader, products, vector.number(), &hint);
         vector = hintOperand(hint->data[1])) {
        sum = soleWriterOf(tree, vector);
        const auto matrices = matricesOf(shader, origin(tree, hintOperand(hint->data[0])));
        if (!sum || sum->opcode != ztSL_ADD || !matrices[0]) return;
        for (ztUNIFORM* matrix : Members<ztUNIFORM>(matrices.data(), matrices.size())) {
            if (length == kLongestChain || matrix->arrayLength > 1 || matrix->name[0] == '#')
                return;
            chain[length++] = matrix;
        }
    }
    ztATTRIBUTE* attribute = sum ? vectorAttribute(tree, vector) : nullptr;
    if (!attribute || !isProduct(tree, sum, sl::typeInfoOf(attribute).components)) return;
    for (uint32_t i = 0; i < length; ++i) chain[i]->modelViewProj = i + 1;
    tree->positionMatrixChain = true;
    tree->positionMatrixCount = length;
}

// The other matrices that the position depends on get the next numbers, from the end of the code
// back.
void ztLINKTREE_NumberPositionMatrices(const ztLINKTREE* tree, const Sources& sources) {
    uint32_t count = tree->positionMatrixCount;
    for (uint32_t index = tree->codeCount; index-- > 0;) {
        if (!sources.hasInstruction(index)) continue;
        for (const uint32_t which : {0, 1})
            for (ztUNIFORM* matrix :
                 matricesOf(tree->shader, sl::sourceOf(tree->shader->code[index], which)))
                if (matrix && !matrix->modelViewProj) matrix->modelViewProj = ++count;
    }
}

}  // namespace

ztSTATUS ztLINKTREE_AnalysePosition(ztLINKTREE* tree) {
    if (tree->buildFlags & ztLINK_VALIDATED) return ztSTATUS_OK;  // its records have the marks
    const ztOUTPUT* output = outputsOf(tree->shader).find([](const ztOUTPUT* candidate) {
        return sl::isBuiltin(candidate, ztBUILTIN_POSITION) && candidate->tempIndex != ztNO_TEMP;
    });
    if (!output) return ztSTATUS_OK;
    if (isListed(kPositionAttributeApps, tree->patchId))
        markCopiedAttribute(tree, output->tempIndex);
    tree->positionWFromZ = takesWFromZ(tree, output->tempIndex);

    // Without a matrix, no attribute is marked either.
    if (!uniformsOf(tree->shader).find(isMatrix4x4)) return ztSTATUS_OK;
    ztLINKTREE_FindPositionMatrixChain(tree, output->tempIndex);
    Sources sources(tree);
    TZC_TRY(sources.prepare());
    sources.addTemp(output->tempIndex);
    sources.ztLINKTREE_MarkDependencies();
    ztLINKTREE_NumberPositionMatrices(tree, sources);
    for (ztATTRIBUTE* attribute : attributesOf(tree->shader))
        if (sources.hasAttribute(attribute->index))
            attribute->flags |= ztATTRIBUTE_FLAG_FEEDS_POSITION;
    return ztSTATUS_OK;
}
