// Lets no temp be read before it is written. A source that no write reaches becomes a 0 itself; of
// a temp that only some ways leave unwritten, these components are set to 0 at the start of the
// function:
//
//     JMP.Z past, c         MOV   t, 0
//     MOV   t, a            JMP.Z past, c
//     past:                 MOV   t, a
//     ADD   u, t, b         past:
//                           ADD   u, t, b
#include "legacy/opt/passes/passes.h"

using namespace tzc;
using namespace tzc::sl;
using namespace tzc::sl::opt;

namespace {

// Where a function sets a temp to 0 at its start.
struct Zeroed {
    const ztOPT_FUNCTION* function;
    ztOPT_CODE* definition;
};

// Sets the components to 0 at the start of the function. Only those that hold nothing there are
// written.
ztSTATUS ztOpt_AddZeroDefinition(ztOPTIMIZER* optimizer, const ztOPT_CODE* code,
                                 const Source& source, uint32_t cell, uint32_t components,
                                 Zeroed& zeroed) {
    if (zeroed.function == code->function) {
        zeroed.definition->instruction.target.enable |= components;
        return ztSTATUS_OK;
    }
    zeroed.function = code->function;
    return ztOpt_AddCodeBefore(
        optimizer, code->function->firstCode,
        instruction(ztSL_MOV, target(cell, components, source.format, source.precision),
                    constant(0, source.format, source.precision)),
        &zeroed.definition);
}

ztSTATUS ztOpt_ZeroUndefinedSources(ztOPTIMIZER* optimizer, ztOPT_CODE* code,
                                    const Scratch<Zeroed>& zeroed, bool& hasChanged) {
    for (const uint32_t which : {0, 1}) {
        const Source source = sourceOf(code->instruction, which);
        const Read* read = readAt(optimizer, code, placeOfSource(which));
        if (!read || !hasPlainRegisters(code->instruction)) continue;
        const ztOPT_TEMP& temp = optimizer->tempArray[read->cell];
        // Arguments and results are moved right beside their call, and stay as they are.
        const bool isPassed = temp.argument && temp.function != code->function;
        if (temp.isInArray || source.isIndexed() || isPassed) continue;
        const uint32_t undefined = ztOpt_ListHasUndefined(optimizer, *read);
        if (!undefined) continue;
        // All other values have higher numbers.
        const bool isNeverWritten = std::ranges::max(read->values) == kUndefined;
        hasChanged = true;
        if (!isNeverWritten ||
            !tryReplaceSource(code, which, constant(0, source.format, source.precision)))
            TZC_TRY(ztOpt_AddZeroDefinition(optimizer, code, source, read->cell, undefined,
                                            zeroed[read->cell]));
    }
    return ztSTATUS_OK;
}

}  // namespace

ztSTATUS ztOpt_ZeroUninitializedVariables(ztOPTIMIZER* optimizer) {
    if (optimizer->usesFullLinker) return ztSTATUS_OK;  // TZC_VARINIT does it there
    TZC_TRY(ztOpt_BuildDataFlow(optimizer));
    Scratch<Zeroed> zeroed;
    TZC_TRY(zeroed.grow(optimizer->tempArray.size()));
    bool hasChanged = false;
    for (ztOPT_CODE* code : optimizer->codes) {
        const ztFUNCTION* function = code->function->function;
        // A driver's stub reads temps that its caller has written.
        if (!function || !(function->flags & ztFUNCTION_FLAG_PATCH_STUB))
            TZC_TRY(ztOpt_ZeroUndefinedSources(optimizer, code, zeroed, hasChanged));
    }
    return finish(optimizer, hasChanged, "Analyze code to zero uninitialized variables");
}
