// A *split matrix* is the product of two matrices, whose four columns the shader computes into four
// temps in a row. The front end lists each by the first of these temps, with the two matrices. When
// the driver computes the columns as load-time constants, the shader reads them from uniforms, and
// the list must name the first of these from here on:
//
//     MOV  t4, uniform 9         {t4: view, model} becomes {uniform 9: view, model}
//     MOV  t5, uniform 10
//     MOV  t6, uniform 11
//     MOV  t7, uniform 12
//
// A product that the shader still computes itself leaves the list.
//
// The list is for legacy/tree/position.cpp, which looks there for the matrices behind a position.
// It takes uniform 12 for the last column because that is the third behind uniform 9 (isProduct()).
// Uniforms are numbered in the order of the code, so a product also leaves the list when another of
// its columns is written before the first one.
#include "legacy/opt/ltc/steps.h"

using namespace tzc;
using namespace tzc::sl;
using namespace tzc::sl::opt;

namespace {

constexpr uint32_t kColumns = 4;

// What writes a temp that may hold a column.
struct Column {
    const ztOPT_CODE* firstWriter;
    const ztOPT_CODE* uniformRead;  // the MOV from a uniform; the last one, if there are several
};

// By temp. Behind the last temp follow some columns that nobody writes, so that there are four from
// any temp on.
ztSTATUS findColumns(const ztOPTIMIZER* optimizer, Scratch<Column>& columns) {
    TZC_TRY(columns.grow(optimizer->tempArray.size() + kColumns));
    for (const ztOPT_CODE* code : optimizer->codes) {
        const ztSL_INSTRUCTION& inst = code->instruction;
        if (roleOf(inst) != Role::Written) continue;
        Column& column = columns[targetOf(inst).number()];
        if (!column.firstWriter) column.firstWriter = code;
        if (inst.opcode == ztSL_MOV && sourceOf(inst, 0).isUniform()) column.uniformRead = code;
    }
    return ztSTATUS_OK;
}

// The read of the first column's uniform, when the driver computes the product; else null. All
// columns are computed alike, so the first one tells it for the others.
const ztOPT_CODE* uniformReadOf(std::span<const Column> product) {
    const Column& first = product[0];
    if (!first.uniformRead) return nullptr;
    const bool isInOrder = std::ranges::none_of(product, [&](const Column& other) {
        return other.firstWriter && other.firstWriter->id < first.firstWriter->id;
    });
    return isInOrder ? first.uniformRead : nullptr;
}

}  // namespace

ztSTATUS opt::rekeySplitMatrices(ztOPTIMIZER* optimizer) {
    ztINDEX_LIST** at = &optimizer->shader->codeIndexLists[ztLIST_SPLIT_MATRICES];
    if (!*at) return ztSTATUS_OK;
    Scratch<Column> columns;
    TZC_TRY(findColumns(optimizer, columns));
    while (ztINDEX_LIST* product = *at) {
        // A front end may have listed a temp that the shader does not have.
        const uint32_t temp = std::min(product->index, optimizer->tempArray.size());
        const ztOPT_CODE* read = uniformReadOf({&columns[temp], kColumns});
        if (read) {
            product->index = read->instruction.source[0].index;
            at = &product->next;
        } else {
            *at = product->next;
            release(product);
        }
    }
    return ztSTATUS_OK;
}
