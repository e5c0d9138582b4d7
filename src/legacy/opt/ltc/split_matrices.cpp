// The front end has listed the temps that hold products of two matrices, a column in each of four.
// Where these now come from uniforms, the list has the number of the first column's uniform in
// place of its temp from here on; else the product leaves the list:
//
//     t4 to t7 = MOV from the uniforms 9 to 12         index 4 becomes 9
//     t8 to t11 are still computed in the shader       index 8 is taken out
//
// The uniforms are numbered in the order of the code, and whoever reads the list counts on from the
// first column (legacy/tree/position.cpp). So no other column may come earlier.
#include "legacy/opt/ltc/steps.h"

using namespace tzc;
using namespace tzc::sl;
using namespace tzc::sl::opt;

ztSTATUS opt::rekeySplitMatrices(ztOPTIMIZER* optimizer) {
    constexpr uint32_t kColumns = 4;
    ztINDEX_LIST** at = &optimizer->shader->codeIndexLists[ztLIST_SPLIT_MATRICES];
    if (!*at) return ztSTATUS_OK;
    const uint32_t tempCount = optimizer->tempArray.size() + 1;
    struct Writes {
        const ztOPT_CODE* first;
        const ztOPT_CODE* lastFromUniform;
    };
    Scratch<Writes> writes;  // by temp
    TZC_TRY(writes.grow(tempCount + kColumns));
    for (const ztOPT_CODE* code : optimizer->codes) {
        const ztSL_INSTRUCTION& inst = code->instruction;
        if (roleOf(inst) != Role::Written) continue;
        Writes& own = writes[targetOf(inst).number()];
        if (!own.first) own.first = code;
        if (inst.opcode == ztSL_MOV && sourceOf(inst, 0).isUniform()) own.lastFromUniform = code;
    }
    while (ztINDEX_LIST* node = *at) {
        const Writes* columns = &writes[std::min(node->index, tempCount)];
        const auto comesEarlier = [&](const Writes& other) {
            return other.first && other.first->id < columns->first->id;
        };
        if (columns->lastFromUniform &&
            std::none_of(columns + 1, columns + kColumns, comesEarlier)) {
            node->index = columns->lastFromUniform->instruction.source[0].index;
            at = &node->next;
        } else {
            *at = node->next;
            release(node);
        }
    }
    return ztSTATUS_OK;
}
