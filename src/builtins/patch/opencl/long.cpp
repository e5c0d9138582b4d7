// An instruction on 64-bit integers becomes the call of a library function that is named after it,
// such as "long_Add", "ulong_cmp_less" or "long_F2I_sat_rte".
// A jump calls the function for its condition first, and then tests the word that this gives.
#include "builtins/library/caches.h"
#include "builtins/link/function.h"
#include "builtins/patch/opencl/opencl.h"
#include "builtins/patch/stub.h"
#include "legacy/shader/refusal.h"

using namespace tzc;
using patch::Name;
using patch::Stub;

namespace {

constexpr ztSTATUS kNoFunction = ztSTATUS_LIBRARY_FUNCTION_MISSING;

// Functions that are linked along with one, whether it calls them or not. No reason is known: those
// that it calls come with it anyway.
// clang-format off
constexpr const char* kDivisionHelpers[] = {
    "kex_Mul64_32RShift", "kex_Mul64HiLo_32RShift", "kex_Mul64ThenNeg", "kex_Add64",
    "kex_Div_long", "kex_Div_ulong", "kex_Mod_ulong", "kex_Mod_long",
};
constexpr const char* kRotateHelpers[] = {"kex_Rotate64"};
constexpr const char* kPopcountHelpers[] = {"kex_Popcount"};
constexpr const char* kFloatHelpers[] = {
    "kex_I2F_long",         "kex_I2F_ulong",
    "kex_F2I_long",         "kex_F2I_ulong",
    "kex_F2I_long_sat",     "kex_F2I_ulong_sat",
    "kex_F2I_long_sat_rte", "kex_F2I_ulong_sat_rte",
    "kex_F2I_long_sat_rtp", "kex_F2I_ulong_sat_rtp",
    "kex_F2I_long_sat_rtn", "kex_F2I_ulong_sat_rtn",
    "kex_F2I_long_rte",     "kex_F2I_ulong_rte",
    "kex_F2I_long_rtp",     "kex_F2I_ulong_rtp",
    "kex_F2I_long_rtn",     "kex_F2I_ulong_rtn",
};
constexpr const char* kMadSatHelpers[] = {
    "kex_Mul_long", "kex_Mul_ulong", "kex_MulHi_long", "kex_MulHi_ulong",
    "long_MadSat", "ulong_MadSat", "kex_MadSat_long", "kex_MadSat_ulong",
};
constexpr const char* kMulHelpers[] = {"kex_Mul_long", "kex_Mul_ulong", "long_Mul", "ulong_Mul"};

struct Operation {
    uint32_t opcode;
    const char* suffix;
    uint32_t sourceCount;  // ztSL has room for two, so MADSAT comes without what it adds
    std::span<const char* const> helpers = {};
};
constexpr Operation kOperations[] = {
    {ztSL_ABS,      "_abs",        1},
    {ztSL_JMP,      "_jmp",        2},
    {ztSL_ADD,      "_Add",        2},
    {ztSL_MUL,      "_Mul",        2, kMulHelpers},
    {ztSL_SUB,      "_Sub",        2},
    {ztSL_MAX,      "_max",        2},
    {ztSL_MIN,      "_min",        2},
    {ztSL_DIV,      "_Div",        2, kDivisionHelpers},
    {ztSL_MOD,      "_Mod",        2, kDivisionHelpers},
    {ztSL_LSHIFT,   "_LeftShift",  2},
    {ztSL_RSHIFT,   "_RightShift", 2},
    {ztSL_ROTATE,   "_Rotate",     2, kRotateHelpers},
    {ztSL_LEADZERO, "_clz",        1},
    {ztSL_ADDLO,    "_AddLo",      2},
    {ztSL_MULLO,    "_MulLo",      2},
    {ztSL_MULHI,    "_MulHi",      2},
    {ztSL_CMP,      "_cmp",        2},
    {ztSL_I2F,      "_I2F",        1, kFloatHelpers},
    {ztSL_F2I,      "_F2I",        1, kFloatHelpers},
    {ztSL_CONV,     "_2",          1},
    {ztSL_ADDSAT,   "_AddSat",     2},
    {ztSL_SUBSAT,   "_SubSat",     2},
    {ztSL_MULSAT,   "_MulSat",     2},
    {ztSL_POPCOUNT, "_Popcount",   1, kPopcountHelpers},
    {ztSL_MADSAT,   "_MadSat",     2, kMadSatHelpers},
};

// Indexed by condition; the library has no function for the others.
constexpr const char* kConditions[] = {
    nullptr, "_notEqual", "_lessEqual", "_less", "_equal", "_greater", "_greaterEqual",
};
// Indexed by format.
constexpr const char* kIntegers[] = {
    nullptr, "int", nullptr, "uint", "char", "uchar", "short", "ushort", "long", "ulong",
};
// Indexed by rounding. What a conversion does anyway has no suffix.
constexpr const char* kToInteger[] = {"", "",     "_rte", "_rtp", "_rtn", "", "", ""};
constexpr const char* kToFloat[]   = {"", "_rtz", "",     "_rtp", "_rtn", "", "", ""};
// clang-format on

// A CONV to or from floats is an I2F or an F2I. Null for an instruction without a function.
const Operation* operationOf(const ztSL_INSTRUCTION& inst) {
    uint32_t opcode = inst.opcode;
    if (opcode == ztSL_CONV && inst.source[0].format == ztSL_FLOAT) opcode = ztSL_F2I;
    if (opcode == ztSL_CONV && inst.target.format == ztSL_FLOAT) opcode = ztSL_I2F;
    const auto found = std::ranges::find(kOperations, opcode, &Operation::opcode);
    return found == std::end(kOperations) ? nullptr : found;
}

// The functions for these take one operand.
bool testsForZero(const ztSL_INSTRUCTION& inst) {
    const sl::Source other = sl::sourceOf(inst, 1);
    return (inst.opcode == ztSL_JMP || inst.opcode == ztSL_CMP) &&
           (inst.target.condition == ztSL_COND_NE || inst.target.condition == ztSL_COND_EQ) &&
           other.isConstant() && !other.longBits();
}

ztSTATUS addCondition(const ztSL_INSTRUCTION& inst, Name& name) {
    const uint32_t condition = inst.target.condition;
    if (testsForZero(inst))
        return inst.opcode == ztSL_JMP ? ztSTATUS_OK
                                       : name.add(condition == ztSL_COND_NE ? "_nz" : "_z");
    if (condition >= std::size(kConditions) || !kConditions[condition]) return kNoFunction;
    return name.add("%s", kConditions[condition]);
}

ztSTATUS link(ztSHADER* shader, ztSHADER* library, const char* name, ztFUNCTION** function) {
    TZC_TRY(_ztSHADER_FindOrLinkLibFunction(shader, library, name, function));
    (*function)->flags |= ztFUNCTION_FLAG_FROM_LIBRARY;
    return ztSTATUS_OK;
}

ztSTATUS _ztPATCH_LinkLongFunc(ztSHADER* shader, ztSHADER* library, const ztSL_INSTRUCTION& inst,
                               bool isScalar, ztFUNCTION** function) {
    Name name;
    TZC_TRY(_ztPATCH_LongFuncName(inst, isScalar, name));
    return link(shader, library, name.text(), function);
}

ztSTATUS _ztPATCH_LinkLongFuncWithHelpers(ztSHADER* shader, ztSHADER* library,
                                          const ztSL_INSTRUCTION& inst, bool isScalar,
                                          ztFUNCTION** function) {
    TZC_TRY(_ztPATCH_LinkLongFunc(shader, library, inst, isScalar, function));
    ztFUNCTION* linked;
    for (const char* helper : operationOf(inst)->helpers)
        TZC_TRY(link(shader, library, helper, &linked));
    return ztSTATUS_OK;
}

// ---- stubs

// The instruction is a copy, since the code grows.
struct Site {
    ztSHADER* shader;
    uint32_t index;
    ztSL_INSTRUCTION inst;
    uint32_t channelCount;
    ztFUNCTION* function = nullptr;
};

void callWithSources(Stub& stub, const Site& site, uint32_t sourceCount) {
    for (uint32_t which = 0; which < sourceCount; ++which)
        _ztPATCH_MoveToArgument(stub, sl::sourceOf(site.inst, which));
    stub.call();
}

// These functions take the count of channels before the sources; those for jumps do not.
ztSTATUS replaceOperation(const Site& site, const char* name, uint32_t sourceCount) {
    Stub stub(site.shader, site.function, name, site.index);
    _ztPATCH_MoveToArgument(stub, sl::constant(site.channelCount));
    callWithSources(stub, site, sourceCount);
    _ztPATCH_ResultToTarget(stub, sl::targetOf(site.inst));
    return stub.replace(site.index);
}
// These two serve all operations with two sources, and all with one.
ztSTATUS _ztPATCH_BuildLongShiftStub(const Site& site) {
    return replaceOperation(site, "longShift_%u", /*sourceCount=*/2);
}
ztSTATUS _ztPATCH_BuildLongConvertStub(const Site& site) {
    return replaceOperation(site, "longConvert_%u", /*sourceCount=*/1);
}
ztSTATUS _ztPATCH_BuildLongOpStub(const Site& site) {
    return operationOf(site.inst)->sourceCount == 1 || testsForZero(site.inst)
               ? _ztPATCH_BuildLongConvertStub(site)
               : _ztPATCH_BuildLongShiftStub(site);
}

//     JMP.L done, a, b      becomes      CALL   longjmp_7      a stub, which calls long_jmp_less
//                                        JMP.NZ done, result
//
// The CALL waits in `code` until the caller finishes that.
ztSTATUS replaceCondition(sl::Emitter& code, const Site& site, uint32_t sourceCount,
                          uint32_t condition) {
    Stub stub(site.shader, site.function, "longjmp_%u", site.index);
    callWithSources(stub, site, sourceCount);
    const sl::Source result = _ztPATCH_ResultToNewTemp(stub, ztSL_INT);
    TZC_TRY(stub.finish());
    code.setLocation(site.inst.srcLoc);
    code.before(site.index).call(stub.function());
    ztSL_INSTRUCTION& jump = site.shader->code[site.index];
    jump.target.condition = condition;
    jump.target.format = ztSL_INT;
    sl::setSource(jump, 0, result);
    sl::setSource(jump, 1, {});
    return ztSTATUS_OK;
}
ztSTATUS _ztPATCH_BuildLongCompareStub(sl::Emitter& code, const Site& site) {
    return replaceCondition(code, site, /*sourceCount=*/2, ztSL_COND_NZ);
}
// The function says whether any component is not zero.
ztSTATUS _ztPATCH_BuildLongTestStub(sl::Emitter& code, const Site& site) {
    return replaceCondition(
        code, site, /*sourceCount=*/1,
        site.inst.target.condition == ztSL_COND_NE ? ztSL_COND_NZ : ztSL_COND_Z);
}

}  // namespace

ztSTATUS _ztPATCH_LongFuncName(const ztSL_INSTRUCTION& inst, bool isScalar, Name& name) {
    const Operation* operation = operationOf(inst);
    if (!operation) return kNoFunction;
    const uint32_t target = inst.target.format;
    const uint32_t format = operation->opcode == ztSL_F2I ? target : +inst.source[0].format;
    if (!sl::isLong(format)) return kNoFunction;
    TZC_TRY(name.add("%s%s", kIntegers[format], operation->suffix));
    switch (operation->opcode) {
        case ztSL_JMP:
        case ztSL_CMP:
            return addCondition(inst, name);
        case ztSL_F2I:
            return name.add("%s%s", inst.saturate ? "_sat" : "", kToInteger[inst.rounding]);
        case ztSL_I2F:
            return name.add("%s", kToFloat[inst.rounding]);
        case ztSL_CONV:
            if (target >= std::size(kIntegers) || !kIntegers[target]) return kNoFunction;
            return name.add("%sConvert_sat", kIntegers[target]);
        case ztSL_LSHIFT:  // alone has a function of its own for one component
            return isScalar ? name.add("_scalar") : ztSTATUS_OK;
        default:
            return ztSTATUS_OK;
    }
}

ztSTATUS patch::replaceLongInstruction(sl::Emitter& code, ztSHADER* shader, ztSHADER* library,
                                       uint32_t index, uint32_t channelCount) {
    Site site = {shader, index, shader->code[index], channelCount};
    TZC_TRY(_ztPATCH_LinkLongFuncWithHelpers(shader, library, site.inst, channelCount == 1,
                                             &site.function));
    if (site.inst.opcode != ztSL_JMP) return _ztPATCH_BuildLongOpStub(site);
    return testsForZero(site.inst) ? _ztPATCH_BuildLongTestStub(code, site)
                                   : _ztPATCH_BuildLongCompareStub(code, site);
}

ztSTATUS _ztPATCH_CLLongULong(ztSHADER* shader, const ztCL_LONG_ULONG* directive) {
    if (directive->instruction >= codeOf(shader).size())
        return TZC_REFUSE(ztSTATUS_FAILED,
                          "a directive names instruction %u, and the %s shader has %zu",
                          directive->instruction, sl::stageName(shader), codeOf(shader).size());
    TZC_TRY(loadClPatch(shader, ztCL_PATCH_LONG));
    sl::Emitter code(shader);
    TZC_TRY(patch::replaceLongInstruction(code, shader, ztCLPatchLibs[ztCL_PATCH_LONG],
                                          directive->instruction, directive->extra));
    return code.finish();
}
