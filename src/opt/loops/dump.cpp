// Loops as the traces show them.
#include "tzc/nur/dump.h"
#include "opt/loops/loop.h"
#include "support/dumper.h"

using namespace tzc;

namespace {

template <class List, class IdOf>
void dumpIds(const Trace& trace, const char* title, const List& list, IdOf idOf) {
    if (list.empty()) return;
    tzcDumper_PrintStrSafe(trace.dumper(), "%s", title);
    uint32_t count = 0;
    for (const auto& member : list) {
        tzcDumper_PrintStrSafe(trace.dumper(), "%d ", idOf(member));
        if (++count % 100 == 0) tzcDumper_DumpBuffer(trace.dumper());
    }
    trace.show(kAnyTrace, "\n");
}

void dumpBlockIds(const Trace& trace, const char* title, const BlockSet& blocks) {
    dumpIds(trace, title, blocks, [](const auto& block) { return block.key->node.id; });
}

void dumpSymbol(const Trace& trace, const NUR_Operand* operand, uint32_t lane) {
    (void)NUR_Symbol_Dump(trace.dumper(), operand->symbol, /*flags=*/0);
    trace.print(kAnyTrace, "channel: %d\n", nurSwizzleChannel(operand->swizzle, lane));
}

}  // namespace

void tzcLOOP_DumpLoopInfo(const TZC_LOOP_INFO* loop, bool withBlocks) {
    const Trace& trace = loop->opts->trace;
    trace.print(kAnyTrace, "loop info id: %d\nloop head id: %d\nloop end id: %d\n", loop->id,
                loop->head->node.id, loop->end->node.id);
    if (loop->parent) trace.print(kAnyTrace, "parent loop id: %d\n", loop->parent->id);
    dumpIds(trace, "child loop ids: ", loop->children,
            [](const TZC_LOOP_INFO* child) { return child->id; });
    dumpBlockIds(trace, "bb ids: ", loop->body);
    dumpBlockIds(trace, "break bb ids: ", loop->breaks);
    dumpBlockIds(trace, "continue bb ids: ", loop->continues);
    dumpBlockIds(trace, "back bone bb ids: ", loop->backBone);
    dumpBlockIds(trace, "loop end dominator ids: ", loop->endDominators);
    tzcLOOP_DumpIVList(loop);
    if (loop->upperBound.iv) tzcLOOP_DumpUpperBound(&loop->upperBound, trace);
    trace.show(kAnyTrace, "\n");
    TZC_LOOP_BB_ITERATOR it(loop->opts->mm);
    if (!withBlocks || tzcLOOPBBIterator_Init(&it, loop, TZC_LOOP_LAYOUT_ORDER)) return;
    for (const auto& block : it.blocks) trace.show(kAnyTrace, block.key);
}

void tzcLOOP_DumpAllLoops(const TZC_LOOP_INFO_MGR* mgr, bool withBlocks) {
    for (const TZC_LOOP_INFO* loop : mgr->loops) tzcLOOP_DumpLoopInfo(loop, withBlocks);
}

void tzcLOOP_DumpIV(const TZC_LOOP_IV* iv, const Trace& trace) {
    trace.print(kAnyTrace, "iv channel: %d\n", iv->channel);
    trace.show(kAnyTrace, "iv update inst:\n", iv->update, iv->isBasic ? "basic \n" : "invaild \n");
}

void tzcLOOP_DumpIVList(const TZC_LOOP_INFO* loop) {
    for (const TZC_LOOP_IV& iv : loop->ivs) tzcLOOP_DumpIV(&iv, loop->opts->trace);
}

void tzcLOOP_DumpUpperBound(const TZC_LOOP_UPPER_BOUND* bound, const Trace& trace) {
    trace.show(kAnyTrace, "upbound:\n");
    tzcLOOP_DumpIV(bound->iv, trace);
    trace.show(kAnyTrace, bound->compare);
    const NUR_Operand* value = bound->bound;
    if (!isLiteral(value)) return dumpSymbol(trace, value, 0);  // the test compares scalars
    if (isFloatType(value->typeId))
        return trace.print(kAnyTrace, "float %f\n", value->immediateFloat);
    trace.print(kAnyTrace, scalarTypeOf(value->typeId) == NUR_TYPE_INT ? "int %d\n" : "uint %u\n",
                value->immediate);
}

void tzc::showLoop(const TZC_LOOP_INFO* loop, uint32_t traceBit, const char* title,
                   bool withBlocks) {
    loop->opts->trace.show(traceBit, title);
    if (loop->opts->trace.has(traceBit)) tzcLOOP_DumpLoopInfo(loop, withBlocks);
}

void tzc::showLowerBound(const TZC_LOOP_INFO* loop) {
    const Trace& trace = loop->opts->trace;
    if (!trace.has(kTraceUnrolling)) return;
    const auto [iv, start] = loop->lowerBound;
    trace.show(kAnyTrace, "lowbound:\n");
    tzcLOOP_DumpIV(iv, trace);
    // A MOV to the counter's channel reads it.
    if (!isLiteral(start)) return dumpSymbol(trace, start, iv->channel);
    if (isFloatType(start->typeId)) return trace.print(kAnyTrace, "%f\n", start->immediateFloat);
    trace.print(kAnyTrace, "%d\n", start->immediate);
}
