#include "legacy/tree/known_constants.h"

using namespace tzc;
using namespace tzc::tree;

// The generator reads a known component as the constant that it holds. It is known when every
// writer moves the same one into it: then it does not matter which of them ran.
void tree::findConstants(const ztLINKTREE* tree, ztLINKTREE_TEMP& temp) {
    std::ranges::fill(temp.constUsage, ztCONST_UNDECIDED);
    if (!tree->isOptimized) return;
    for (const ztLINKTREE_ITEM* writer : Chain(temp.definitions)) {
        const ztSL_INSTRUCTION& inst = tree->shader->code[writer->index];
        const sl::Source source = sl::sourceOf(inst, 0);
        // The record of a half or a narrow integer has other bits than its register.
        const bool isWord = source.format == ztSL_FLOAT || source.format == ztSL_INT ||
                            source.format == ztSL_UINT || source.format == ztSL_BOOL;
        if (!temp.isPrivate() || !isPlainMov(inst) || !source.isConstant() || !isWord) {
            std::ranges::fill(temp.constUsage, ztCONST_VARIES);
            return;
        }
        for (uint32_t component = 0; component < 4; ++component) {
            ztCONST_USAGE& usage = temp.constUsage[component];
            if (!(inst.target.enable >> component & 1) || usage == ztCONST_VARIES) continue;
            const bool differs =
                usage == ztCONST_KNOWN && temp.constValue[component] != source.bits();
            usage = differs ? ztCONST_VARIES : ztCONST_KNOWN;
            temp.constValue[component] = source.bits();
        }
    }
}
