// No temp may be read before it is written. And where options ask for it, texture loads are
// repeated, and products of vectors split.
#include "legacy/opt/passes/passes.h"

using namespace tzc;
using namespace tzc::sl;
using namespace tzc::sl::opt;

namespace {

constexpr uint32_t kEnableZW = ztSL_ENABLE_Z | ztSL_ENABLE_W;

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

// A source that no write reaches reads 0 itself; one that some way leaves unwritten gets a 0 at the
// start.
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

// Whether the code reads the writer's target, or the array around it. From that an instruction may
// read another element than it writes itself.
bool readsTarget(const ztOPTIMIZER* optimizer, const ztOPT_CODE* code,
                 const ztSL_INSTRUCTION& writer) {
    const Target target = targetOf(writer);
    const uint32_t cell = optimizer->tempArray[target.number() + target.offset()].cell;
    return std::ranges::count(readsOf(optimizer, code), cell, &Read::cell);
}

// The copies write the load's own target, which keeps them from being taken for dead, unless its
// group reads that.
ztSTATUS repeatLoad(ztOPTIMIZER* optimizer, ztOPT_CODE* load, uint32_t count) {
    ztSL_INSTRUCTION copy = load->instruction;
    // Nobody uses its result, so it need neither project nor compare.
    if (copy.opcode == ztSL_TEXLDP || copy.opcode == ztSL_TEXLDPCF ||
        copy.opcode == ztSL_TEXLDPCFPROJ)
        copy.opcode = ztSL_TEXLD;
    bool isTargetRead = readsTarget(optimizer, load, copy);
    while (load->joinsPrevious) isTargetRead |= readsTarget(optimizer, load = load->prev, copy);
    if (isTargetRead)
        setTarget(copy, target(newTemps(optimizer, 1), copy.target.enable, copy.target.format,
                               copy.target.precision));
    for (; count; --count) TZC_TRY(ztOpt_PrependToCode(optimizer, load, copy));
    return ztSTATUS_OK;
}

// One for x and y, one for z and w.
ztSTATUS splitProduct(ztOPTIMIZER* optimizer, ztOPT_CODE* code) {
    ztSL_INSTRUCTION upper = code->instruction;
    upper.target.enable &= kEnableZW;
    code->instruction.target.enable &= ztSL_ENABLE_XY;
    return ztOpt_AddCodeAfter(optimizer, code, upper);
}

// Products of two components at a time, their sums in pairs, and the sum of these.
ztSTATUS splitDotProduct(ztOPTIMIZER* optimizer, ztOPT_CODE* code) {
    ztSL_INSTRUCTION sum = code->instruction;
    const bool isDp4 = sum.opcode == ztSL_DP4;
    const uint32_t first = newTemps(optimizer, 2);
    const Target products =
        target(first, ztSL_ENABLE_XYZW, sum.target.format, sum.target.precision);
    const Target pairs = target(first + 1, isDp4 ? ztSL_ENABLE_XY : ztSL_ENABLE_X, products.format,
                                products.precision);
    const Source a = sourceOf(sum, 0), b = sourceOf(sum, 1), each = products.read();
    const Source upper = each.swizzled(ztSL_ConvertEnable2PackedSwizzle(kEnableZW));
    code->instruction = instruction(ztSL_MUL, products.only(ztSL_ENABLE_XY), a, b);
    sum.opcode = ztSL_ADD;
    setSource(sum, 0, pairs.read().x());
    setSource(sum, 1, isDp4 ? pairs.read().y() : each.z());
    for (const ztSL_INSTRUCTION& inst :
         {instruction(ztSL_MUL, products.only(isDp4 ? kEnableZW : uint32_t{ztSL_ENABLE_Z}), a, b),
          instruction(ztSL_ADD, pairs, each, isDp4 ? upper : each.y()), sum})
        TZC_TRY(ztOpt_AddCodeAfter(optimizer, code, inst, &code));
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

// Repeats every so many texture loads, and splits products of vectors. Each is off unless an option
// asks for it.
ztSTATUS ztOpt_PatchTexld(ztOPTIMIZER* optimizer) {
    TZC_TRY(ztOpt_BuildDataFlow(optimizer));
    const uint32_t* options = ztGetOptimizerOption();
    bool hasChanged = false;
    uint32_t loads = 0;
    for (ztOPT_CODE* code : optimizer->codes) {
        const ztSL_INSTRUCTION& inst = code->instruction;
        const auto splits = [&](uint32_t opcode, uint32_t word) {
            return inst.opcode == opcode && options[ztOPTION_SPLIT_VEC] == 1 && options[word];
        };
        if (hasFlag(inst, kTextureLoad) && options[ztOPTION_PATCH_TEXLD_REPEATS]) {
            if (++loads < options[ztOPTION_PATCH_TEXLD_INTERVAL]) continue;
            loads = 0;
            TZC_TRY(repeatLoad(optimizer, code, options[ztOPTION_PATCH_TEXLD_REPEATS]));
        } else if (splits(ztSL_MUL, ztOPTION_SPLIT_VEC_MUL) ||
                   splits(ztSL_MULLO, ztOPTION_SPLIT_VEC_MULLO)) {
            // The second half must not read what the first wrote.
            if (std::popcount(inst.target.enable + 0u) < 3 || !hasPlainRegisters(inst) ||
                readsTarget(optimizer, code, inst))
                continue;
            TZC_TRY(splitProduct(optimizer, code));
        } else if (splits(ztSL_DP3, ztOPTION_SPLIT_VEC_DP3) ||
                   splits(ztSL_DP4, ztOPTION_SPLIT_VEC_DP4)) {
            if (inst.target.indexMode || inst.source[0].indexMode || inst.source[1].indexMode ||
                !hasPlainRegisters(inst))
                continue;
            TZC_TRY(splitDotProduct(optimizer, code));
        } else {
            continue;
        }
        hasChanged = true;
    }
    return finish(optimizer, hasChanged, "Patch texld");
}
