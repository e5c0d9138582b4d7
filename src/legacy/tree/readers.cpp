/*
 * Finds out whether the readers of a temp could take another source in its place, and puts that
 * source there. readsAsSource() and takesAnySource() judge one instruction each, while
 * replaceReads() checks nothing itself. It leaves the user lists as they are, so they still name
 * the rewritten instructions.
 */
#include "legacy/tree/readers.h"

using namespace tzc;
using namespace tzc::tree;

bool tree::readsAsSource(const ztSL_INSTRUCTION& inst, uint32_t temp, uint32_t format,
                         uint32_t enable) {
    for (const sl::TempUse& use : sl::tempsOf(inst)) {
        if (use.temp != temp || !use.isRead()) continue;
        if (use.place > sl::Place::Source1 || (use.components & ~enable)) return false;
        const ztSL_SOURCE& source = inst.source[use.place == sl::Place::Source1];
        if (source.format != format || source.packedCount) return false;
    }
    return true;
}

bool tree::takesAnySource(const ztSL_INSTRUCTION& inst) {
    return sl::hasFlag(inst, sl::kPerComponent) || sl::isDotProduct(inst);
}

void tree::replaceReads(const ztLINKTREE* tree, uint32_t temp, const sl::Source& value) {
    for (const ztLINKTREE_ITEM* user : Chain(tree->tempArray[temp].users)) {
        ztSL_INSTRUCTION& reader = tree->shader->code[user->index];
        for (const uint32_t which : {0, 1}) {
            const sl::Source old = sl::sourceOf(reader, which);
            if (!old.isTemp() || old.number() != temp) continue;
            // The reader's negate and absolute overwrite those of the value, so the value must
            // come without any of its own.
            sl::Source source = value.swizzled(old.swizzle);
            source.negate = old.negate;
            source.absolute = old.absolute;
            sl::setSource(reader, which, source);
        }
    }
}
