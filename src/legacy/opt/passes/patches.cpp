// What only options ask for: texture loads are repeated, and products of vectors split. Nothing
// reads what the repeated loads give, and it is not known what they are good for.
#include "legacy/opt/passes/passes.h"

using namespace tzc;
using namespace tzc::sl;
using namespace tzc::sl::opt;

namespace {

constexpr uint32_t kEnableZW = ztSL_ENABLE_Z | ztSL_ENABLE_W;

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

// Multiplies two components at a time, and adds up the products p. What comes of t = a . b:
//
//     DP4                        DP3
//     MUL  p.xy, a, b            MUL  p.xy, a, b
//     MUL  p.zw, a, b            MUL  p.z, a, b
//     ADD  s.xy, p.xy, p.zw      ADD  s.x, p.x, p.y
//     ADD  t, s.x, s.y           ADD  t, s.x, p.z
ztSTATUS splitDotProduct(ztOPTIMIZER* optimizer, ztOPT_CODE* code) {
    const ztSL_INSTRUCTION whole = code->instruction;
    const bool isDp4 = whole.opcode == ztSL_DP4;
    const Source a = sourceOf(whole, 0), b = sourceOf(whole, 1);
    const uint32_t first = newTemps(optimizer, 2);
    const Target products =
        target(first, ztSL_ENABLE_XYZW, whole.target.format, whole.target.precision);
    const Target sums = target(first + 1, isDp4 ? ztSL_ENABLE_XY : ztSL_ENABLE_X, products.format,
                               products.precision);
    const Source p = products.read(), s = sums.read();
    const Source upper = p.swizzled(ztSL_ConvertEnable2PackedSwizzle(kEnableZW));
    ztSL_INSTRUCTION last = whole;
    last.opcode = ztSL_ADD;
    setSource(last, 0, s.x());
    setSource(last, 1, isDp4 ? s.y() : p.z());

    code->instruction = instruction(ztSL_MUL, products.only(ztSL_ENABLE_XY), a, b);
    for (const ztSL_INSTRUCTION& inst :
         {instruction(ztSL_MUL, products.only(isDp4 ? kEnableZW : uint32_t{ztSL_ENABLE_Z}), a, b),
          instruction(ztSL_ADD, sums, p, isDp4 ? upper : p.y()), last})
        TZC_TRY(ztOpt_AddCodeAfter(optimizer, code, inst, &code));
    return ztSTATUS_OK;
}

}  // namespace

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
