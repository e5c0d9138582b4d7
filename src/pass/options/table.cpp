/*
 * Holds the pass options as constant tables that the code for defaults, driver switches and
 * TZC_OPTION walks. A name from kNames leads to a kind and its first record; rowOf turns the kind
 * into a row of kKinds, whose function finds the record inside TZC_OPTIONS and whose fields give
 * the keys, the standard values and the members to write. The same field rows serve for filling in
 * defaults and for reading the text, so a change to one shows in both. The order of rows matters
 * in kKinds, which is indexed, and in kNames, where later rows overrule earlier ones.
 */
#include "pass/options/table.h"

#include <algorithm>

namespace tzc {

// clang-format off
#define MEMBER(type, record, field) \
    static_cast<type TZC_PASS_OPTIONS::*>(&TZC_##record##_OPTIONS::field)
// The member pointer is cast from the pass's own record type to TZC_PASS_OPTIONS, and the compiler
// no longer knows which record it belongs to. A list of fields may therefore stand only in the row
// of kKinds whose record has that type; elsewhere store would write at the wrong place.
#define NUMBER_AS(record, key, field, standard) \
    {key ":", OPTION_NUMBER, standard, MEMBER(uint32_t, record, field), nullptr}
// The key is the spelling of the member, so renaming a member also changes what TZC_OPTION
// accepts.
#define NUMBER(record, field, standard) NUMBER_AS(record, #field, field, standard)
// The text must say "on" or "off" here; a number such as "re_issue:1" is not taken and ends the
// list of items.
#define ON_OFF(record, field, standard) \
    {#field ":", OPTION_ON_OFF, standard, MEMBER(uint32_t, record, field), nullptr}
// The standard is a whole percentage, as in the text, and OptionField::store divides it by 100: 67
// is kept as 0.67. Only the fraction pointer is set, so the value kind must stay OPTION_PERCENT.
#define PERCENT(record, field, standard) \
    {#field ":", OPTION_PERCENT, standard, nullptr, MEMBER(float, record, field)}

constexpr uint32_t kAllBits = 0xffffffff;
constexpr uint32_t kFcpSpareBits = 0x3;  // nobody reads them

// These two leave out the shaders from 0 to 0: those that have no number.
static constexpr OptionField kSCPP[] = {
    NUMBER(SCPP, trace, 0),
    NUMBER(SCPP, bs, 0),
    NUMBER(SCPP, as, 0),
};
static constexpr OptionField kPAOPT[] = {
    NUMBER(PAOPT, trace, 0),
    NUMBER(PAOPT, threshold, 64),
    NUMBER(PAOPT, bs, 0),
    NUMBER(PAOPT, as, 0),
};
// In tzcOPTN_CheckShaderIdRange a pair of kNoWindow lets every id below kNoWindow through, whereas
// the pair 0 and 0 lets through all but id 0. With 10 and 20 it takes ids below 10 or above 20;
// with 20 and 10 it takes 11 to 19.
static constexpr OptionField kLOOP[] = {
    NUMBER(LOOP, trace, 0),
    NUMBER(LOOP, opts, TZC_LOOP_OPT_INVERSION | TZC_LOOP_OPT_HOISTING | TZC_LOOP_OPT_UNROLLING),
    NUMBER(LOOP, tof, 64),
    NUMBER(LOOP, fuf, 16),
    NUMBER(LOOP, puf, 4),
    NUMBER(LOOP, licm, 16),
    NUMBER(LOOP, bs, kNoWindow),
    NUMBER(LOOP, as, kNoWindow),
};
static constexpr OptionField kCFO[] = {
    NUMBER(CFO, trace, 0),
    NUMBER(CFO, opts, TZC_CFO_OPT_PATTERNS | TZC_CFO_OPT_THREADING),
    NUMBER(CFO, bs, kNoWindow),
    NUMBER(CFO, as, kNoWindow),
};
// The key is "opt:" here and not "opts:" as in other passes. "-DUBO:opts:1" matches no field, and
// nothing behind it is read.
static constexpr OptionField kDUBO[] = {
    NUMBER(DUBO, trace, 0),
    NUMBER(DUBO, heuristics, TZC_DUBO_MOVE_UNTIL_ALL_FITS),
    NUMBER(DUBO, const_reg_reservation, 0),
    NUMBER(DUBO, opt, TZC_DUBO_OPT_SHARED),
    NUMBER(DUBO, bs, kNoWindow),
    NUMBER(DUBO, as, kNoWindow),
};
// The inliner starts off, so these values wait for the driver or TZC_OPTION to switch it on.
// parseOptions limits the level after reading.
static constexpr OptionField kIL[] = {
    NUMBER(IL, trace, 0),
    NUMBER(IL, heuristics, kAllBits),
    NUMBER(IL, level, TZC_IL_LEVEL_MORE),
};
// TZC_PH_OPT_VECTORIZE and TZC_PH_OPT_LOCAL_MEMORY are not in the standard value because
// adjustToChip sets them to suit the chip. An "opts:" in TZC_OPTION is applied after that and
// replaces the whole word, so it must name those bits again to keep them.
static constexpr OptionField kPH[] = {
    NUMBER(PH, trace, 0),
    NUMBER(PH, opts, TZC_PH_OPT_MODIFIERS | TZC_PH_OPT_MAD | TZC_PH_OPT_RSQ |
                         TZC_PH_OPT_CONSTANT_CONDITIONS | TZC_PH_OPT_MOVE_LDARR_DEFS |
                         TZC_PH_OPT_LSHIFT_LS),
    NUMBER(PH, modifiers, 0xff),
    NUMBER(PH, bs, kNoWindow),
    NUMBER(PH, as, kNoWindow),
    NUMBER(PH, bf, kNoWindow),
    NUMBER(PH, af, kNoWindow),
    NUMBER(PH, bb, kNoWindow),
    NUMBER(PH, ab, kNoWindow),
    NUMBER(PH, bi, kNoWindow),
    NUMBER(PH, ai, kNoWindow),
};
// Only the long keys exist for this pass; "bs:" is not accepted as it is for the scheduler.
static constexpr OptionField kSIMP[] = {
    NUMBER(SIMP, trace, 0),
    NUMBER(SIMP, before_shader, kNoWindow),
    NUMBER(SIMP, after_shader, kNoWindow),
    NUMBER(SIMP, before_func, kNoWindow),
    NUMBER(SIMP, after_func, kNoWindow),
    NUMBER(SIMP, before_inst, kNoWindow),
    NUMBER(SIMP, after_inst, kNoWindow),
};
// The last eight keys are longer spellings for the eight members before them. Whichever spelling
// comes later in the text wins. Defaults are stored row by row too, so the long row has the last
// word: a new standard value has to go into both rows of a member.
static constexpr OptionField kIS[] = {
    NUMBER(IS, trace, 0),
    ON_OFF(IS, is_forward, 1),
    ON_OFF(IS, lli_only, 1),
    ON_OFF(IS, bandwidth_only, 0),
    ON_OFF(IS, vx_on, 0),
    ON_OFF(IS, re_issue, 0),
    NUMBER(IS, reg_count, 0),
    NUMBER(IS, texld_cycles, 0),
    NUMBER(IS, memld_cycles, 0),
    NUMBER(IS, memst_cycles, 0),
    NUMBER(IS, cacheld_cycles, 0),
    NUMBER(IS, cachest_cycles, 0),
    NUMBER(IS, bb_ceiling, 512),
    NUMBER(IS, algorithm, TZC_IS_TOUR),
    NUMBER(IS, fw_heuristics, TZC_IS_FORWARD_BINDING | TZC_IS_FORWARD_NEAREST_KILL |
                              TZC_IS_FORWARD_FIRST_TEXTURE_LOAD |
                              TZC_IS_FORWARD_FIRST_MEMORY_LOAD | TZC_IS_FORWARD_LEAST_STALL |
                              TZC_IS_FORWARD_ANY_LOAD | TZC_IS_FORWARD_ORDER),
    NUMBER(IS, bw_heuristics, TZC_IS_BACKWARD_ORDER),
    NUMBER(IS, bs, kNoWindow),
    NUMBER(IS, as, kNoWindow),
    NUMBER(IS, bf, kNoWindow),
    NUMBER(IS, af, kNoWindow),
    NUMBER(IS, bb, kNoWindow),
    NUMBER(IS, ab, kNoWindow),
    NUMBER(IS, bi, kNoWindow),
    NUMBER(IS, ai, kNoWindow),
    NUMBER_AS(IS, "before_shader", bs, kNoWindow),
    NUMBER_AS(IS, "after_shader", as, kNoWindow),
    NUMBER_AS(IS, "before_func", bf, kNoWindow),
    NUMBER_AS(IS, "after_func", af, kNoWindow),
    NUMBER_AS(IS, "before_bb", bb, kNoWindow),
    NUMBER_AS(IS, "after_bb", ab, kNoWindow),
    NUMBER_AS(IS, "before_inst", bi, kNoWindow),
    NUMBER_AS(IS, "after_inst", ai, kNoWindow),
};
// A number replaces the whole word and is not merged with it: "heuristics:1" leaves a single bit
// of the 32 set.
static constexpr OptionField kRA[] = {
    NUMBER(RA, trace, 0),
    NUMBER(RA, heuristics, kAllBits),
    NUMBER(RA, opts, TZC_RA_OPT_ALLOCATE | TZC_RA_OPT_CONST_REGISTERS |
                         TZC_RA_OPT_FORWARD_SPILLS),
    NUMBER(RA, regs, 0),
    NUMBER(RA, wm, 0),
    NUMBER(RA, bubble, 8),
    NUMBER(RA, bs, kNoWindow),
    NUMBER(RA, as, kNoWindow),
};
// Both records start from these. "-CPP:opts:1" changes the two of them, "-CPP1:opts:1" the second
// alone.
static constexpr OptionField kCPP[] = {
    NUMBER(CPP, trace, 0),
    NUMBER(CPP, opts, 0xff),
};
static constexpr OptionField kCPF[] = {
    NUMBER(CPF, trace, 0),
    NUMBER(CPF, bs, kNoWindow),
    NUMBER(CPF, as, kNoWindow),
    NUMBER(CPF, bf, kNoWindow),
    NUMBER(CPF, af, kNoWindow),
};
// There is no trace field, so "-VEC:trace:1" is not taken.
static constexpr OptionField kVEC[] = {
    NUMBER(VEC, bs, kNoWindow),
    NUMBER(VEC, as, kNoWindow),
};
static constexpr OptionField kLCSE[] = {
    NUMBER(LCSE, trace, 0),
    NUMBER(LCSE, opts, TZC_LCSE_OPT_LOADS | TZC_LCSE_OPT_ARITHMETIC),
    NUMBER(LCSE, bs, kNoWindow),
    NUMBER(LCSE, as, kNoWindow),
    NUMBER(LCSE, bf, kNoWindow),
    NUMBER(LCSE, af, kNoWindow),
};
// The two records both have 1 in their field "instance", so "-DCE0" and "-DCE1" go by the position
// in TZC_OPTIONS and not by that field.
static constexpr OptionField kDCE[] = {
    NUMBER(DCE, trace, 0),
    NUMBER(DCE, opts, TZC_DCE_OPT_AGGRESSIVE),
};
// The kind has no switch for the text: "-DUAL16:percentage:50" stores 0.5, but "-DUAL16:on" is not
// taken. The driver can switch the pass, and applyProcessOptions can still turn it off after the
// text is read.
static constexpr OptionField kDUAL16[] = {
    NUMBER(DUAL16, trace, 0),
    PERCENT(DUAL16, percentage, 67),
    PERCENT(DUAL16, halfDep, 33),
};
static constexpr OptionField kFCP[] = {
    NUMBER(FCP, trace, 0),
    NUMBER(FCP, opts, TZC_FCP_OPT_MERGE_CASTS | kFcpSpareBits),
};
static constexpr OptionField kGEN[] = {
    NUMBER(GEN, trace, 0),
    NUMBER(GEN, opts, 0),
};
// What passes without fields of their own have.
static constexpr OptionField kTrace[] = {
    NUMBER(PASS, trace, 0),
};

// null for an instance that the kind does not have
template <auto kMember>
TZC_PASS_OPTIONS* recordOf(TZC_OPTIONS* options, uint32_t instance) {
    // std::size works on an array but not on a single record, so this test alone chooses the
    // branch. A member that becomes an array needs no other function here, only a new count in its
    // row.
    if constexpr (requires { std::size(options->*kMember); }) {
        // The null is relied on: turn tries instances 0 and 1 for every kind and passes over those
        // that are not there.
        return instance < std::size(options->*kMember) ? &(options->*kMember)[instance] : nullptr;
    } else {
        return instance ? nullptr : &(options->*kMember);
    }
}
// for any instance
template <auto kMember>
TZC_PASS_OPTIONS* sharedRecord(TZC_OPTIONS* options, uint32_t) {
    // The instance is ignored, so turn reaches the same record twice and writes the same value
    // both times.
    return &(options->*kMember);
}

// Behind what a record starts with: whether TZC_OPTION can switch it on and off, how many records
// there are, and what the field "instance" says in each of two.
static constexpr OptionKind kKinds[] = {
    {TZC_OPTION_SCPP, recordOf<&TZC_OPTIONS::scpp>, OPTION_STARTS_BY_LEVEL, true, 1, {}, kSCPP},
    {TZC_OPTION_PAOPT, recordOf<&TZC_OPTIONS::paopt>, OPTION_STARTS_ON, true, 1, {}, kPAOPT},
    {TZC_OPTION_LOOP, recordOf<&TZC_OPTIONS::loop>, OPTION_STARTS_BY_LEVEL, true, 1, {}, kLOOP},
    {TZC_OPTION_CFO, recordOf<&TZC_OPTIONS::cfo>, OPTION_STARTS_BY_LEVEL, true, 2, {0, 0}, kCFO},
    {TZC_OPTION_DUBO, recordOf<&TZC_OPTIONS::dubo>, OPTION_STARTS_ON, true, 1, {}, kDUBO},
    {TZC_OPTION_IL, recordOf<&TZC_OPTIONS::il>, OPTION_STARTS_OFF, true, 1, {}, kIL},
    {TZC_OPTION_PU, recordOf<&TZC_OPTIONS::pu>, OPTION_STARTS_ON, true, 1, {}, kTrace},
    {TZC_OPTION_LOWERM2L, recordOf<&TZC_OPTIONS::lowerM2L>, OPTION_STARTS_ON, true, 1, {}, kTrace},
    {TZC_OPTION_SCL, recordOf<&TZC_OPTIONS::scl>, OPTION_STARTS_OFF, true, 1, {}, kTrace},
    {TZC_OPTION_PH, recordOf<&TZC_OPTIONS::ph>, OPTION_STARTS_BY_LEVEL, true, 1, {}, kPH},
    {TZC_OPTION_SIMP, recordOf<&TZC_OPTIONS::simp>, OPTION_STARTS_BY_LEVEL, true, 1, {}, kSIMP},
    {TZC_OPTION_IS, recordOf<&TZC_OPTIONS::is>, OPTION_STARTS_OFF, true, 2, {0, 1}, kIS},
    {TZC_OPTION_RA, recordOf<&TZC_OPTIONS::ra>, OPTION_STARTS_OFF, true, 1, {}, kRA},
    {TZC_OPTION_CPP, recordOf<&TZC_OPTIONS::cpp>, OPTION_STARTS_BY_LEVEL, true, 2, {0, 1}, kCPP},
    {TZC_OPTION_CPF, recordOf<&TZC_OPTIONS::cpf>, OPTION_STARTS_BY_LEVEL, true, 1, {}, kCPF},
    {TZC_OPTION_VEC, recordOf<&TZC_OPTIONS::vec>, OPTION_STARTS_BY_LEVEL, true, 1, {}, kVEC},
    {TZC_OPTION_LCSE, recordOf<&TZC_OPTIONS::lcse>, OPTION_STARTS_BY_LEVEL, true, 1, {}, kLCSE},
    {TZC_OPTION_DCE, recordOf<&TZC_OPTIONS::dce>, OPTION_STARTS_BY_LEVEL, true, 2, {1, 1}, kDCE},
    {TZC_OPTION_IO_PACKING, recordOf<&TZC_OPTIONS::ioPacking>, OPTION_STARTS_OFF, false, 1, {}, {}},
    {TZC_OPTION_FULL_ACTIVE_IO, recordOf<&TZC_OPTIONS::fullActiveIo>, OPTION_STARTS_OFF, false, 1, {}, {}},
    {TZC_OPTION_DUAL16, recordOf<&TZC_OPTIONS::dual16>, OPTION_STARTS_BY_LEVEL, false, 1, {}, kDUAL16},
    {TZC_OPTION_FCP, recordOf<&TZC_OPTIONS::fcp>, OPTION_STARTS_ON, true, 1, {}, kFCP},
    {TZC_OPTION_GEN, recordOf<&TZC_OPTIONS::gen>, OPTION_STARTS_OFF, true, 1, {}, kGEN},
    {TZC_OPTION_SEP, recordOf<&TZC_OPTIONS::sep>, OPTION_STARTS_ON, false, 1, {}, {}},
    {TZC_OPTION_LINKINTLIB, sharedRecord<&TZC_OPTIONS::linkIntLib>, OPTION_STARTS_ON, false, 1, {}, {}},
    {TZC_OPTION_UNIFIEDUNIFORM, sharedRecord<&TZC_OPTIONS::unifiedUniform>, OPTION_STARTS_OFF, true, 1, {}, {}},
    {TZC_OPTION_ATOMPATCH, sharedRecord<&TZC_OPTIONS::atomPatch>, OPTION_STARTS_ON, true, 1, {}, {}},
};
// A constant initialiser makes the span ready before any code runs, so static constructors
// elsewhere may already use it.
constexpr std::span<const OptionKind> kOptionKinds = kKinds;
// optionKind and tzcOPTN_GetPassOptions index by rowOf without looking at the kind in the row. A
// row out of place would hand out the record of another pass; this makes it fail to build instead.
static_assert(std::ranges::all_of(kKinds, [](const OptionKind& each) {
    return &each == &kKinds[rowOf(each.kind)];
}));

// The first record that a name speaks of, and how many. "-CFO" has no colon, as "-CPP:" has, and so
// counts for nothing behind "-CFO0" or "-CFO1".
static constexpr OptionName kNames[] = {
    {"-SCPP", TZC_OPTION_SCPP, 0, 1},
    {"-PAOPT", TZC_OPTION_PAOPT, 0, 1},
    {"-LOOP", TZC_OPTION_LOOP, 0, 1},
    {"-CFO", TZC_OPTION_CFO, 0, 2},
    {"-CFO0", TZC_OPTION_CFO, 0, 1},
    {"-CFO1", TZC_OPTION_CFO, 1, 1},
    {"-DUBO", TZC_OPTION_DUBO, 0, 1},
    {"-IL", TZC_OPTION_IL, 0, 1},
    {"-PU", TZC_OPTION_PU, 0, 1},
    {"-LOWERM2L", TZC_OPTION_LOWERM2L, 0, 1},
    {"-SCL", TZC_OPTION_SCL, 0, 1},
    {"-CPP:", TZC_OPTION_CPP, 0, 2},
    {"-CPP0", TZC_OPTION_CPP, 0, 1},
    {"-CPP1", TZC_OPTION_CPP, 1, 1},
    {"-CPF", TZC_OPTION_CPF, 0, 1},
    {"-VEC", TZC_OPTION_VEC, 0, 1},
    {"-LCSE", TZC_OPTION_LCSE, 0, 1},
    {"-DCE:", TZC_OPTION_DCE, 0, 2},
    {"-DCE0", TZC_OPTION_DCE, 0, 1},
    {"-DCE1", TZC_OPTION_DCE, 1, 1},
    {"-PH", TZC_OPTION_PH, 0, 1},
    {"-SIMP", TZC_OPTION_SIMP, 0, 1},
    {"-IS:", TZC_OPTION_IS, 0, 2},
    {"-IS0", TZC_OPTION_IS, 0, 1},
    {"-IS1", TZC_OPTION_IS, 1, 1},
    {"-RA", TZC_OPTION_RA, 0, 1},
    {"-DUAL16", TZC_OPTION_DUAL16, 0, 1},
    {"-FCP", TZC_OPTION_FCP, 0, 1},
    {"-GEN", TZC_OPTION_GEN, 0, 1},
    {"-UNIFIEDUNIFORM", TZC_OPTION_UNIFIEDUNIFORM, 0, 1},
    {"-ATOMPATCH", TZC_OPTION_ATOMPATCH, 0, 1},
};
// A name for both records has to come before the names for one of them, or it would overwrite the
// narrower setting: "-IS0:off -IS:on" leaves the first record off and the second on. The I/O
// packing, full active I/O, SEP and LINKINTLIB kinds have no name, so TZC_OPTION cannot reach
// them.
constexpr std::span<const OptionName> kOptionNames = kNames;

// If neither bit of a switch is set, the record keeps its default; if both are, on wins. A flag
// may have several rows, as TZC_DRIVER_LINK_LIBRARIES does, and then moves all their records.
// These settings come before adjustToChip, which can overrule them, for instance by switching the
// inliner off for the legacy code generator.
static constexpr DriverSwitch kSwitches[] = {
    {TZC_DRIVER_SIMPLIFY, TZC_OPTION_SIMP, false},
    {TZC_DRIVER_COMMON_SUBEXPRESSIONS, TZC_OPTION_LCSE, false},
    {TZC_DRIVER_DEAD_CODE, TZC_OPTION_DCE, false},
    {TZC_DRIVER_PEEPHOLE, TZC_OPTION_PH, false},
    {TZC_DRIVER_COPY_PROPAGATION, TZC_OPTION_CPP, false},
    {TZC_DRIVER_CONSTANT_FOLDING, TZC_OPTION_CPF, false},
    {TZC_DRIVER_INLINE, TZC_OPTION_IL, false},
    {TZC_DRIVER_SCHEDULE, TZC_OPTION_IS, true},
    {TZC_DRIVER_UNIFORM_BLOCKS, TZC_OPTION_DUBO, false},
    {TZC_DRIVER_VECTORIZE, TZC_OPTION_VEC, false},
    {TZC_DRIVER_PACK_IO, TZC_OPTION_IO_PACKING, false},
    {TZC_DRIVER_FULL_ACTIVE_IO, TZC_OPTION_FULL_ACTIVE_IO, false},
    {TZC_DRIVER_DUAL16, TZC_OPTION_DUAL16, false},
    {TZC_DRIVER_LINK_LIBRARIES, TZC_OPTION_LINKINTLIB, false},
    {TZC_DRIVER_LINK_LIBRARIES, TZC_OPTION_ATOMPATCH, false},
};
constexpr std::span<const DriverSwitch> kDriverSwitches = kSwitches;

// applyProcessOptions turns these off last of all, at the debug level ztDEBUG_UNOPTIMIZED, so even
// an ":on" in TZC_OPTION does not bring them back. Both records of a kind go off.
static constexpr TZC_OPTION_KIND kOptimizationKinds[] = {
    TZC_OPTION_SCPP,
    TZC_OPTION_LOOP,
    TZC_OPTION_CFO,
    TZC_OPTION_IL,
    TZC_OPTION_SCL,
    TZC_OPTION_PH,
    TZC_OPTION_SIMP,
    TZC_OPTION_IS,
    TZC_OPTION_CPP,
    TZC_OPTION_CPF,
    TZC_OPTION_VEC,
    TZC_OPTION_LCSE,
    TZC_OPTION_DCE,
    TZC_OPTION_DUAL16,
};
// A kind that is not in the list keeps its state at that debug level, as the register allocator
// and the encoder do.
constexpr std::span<const TZC_OPTION_KIND> kOptimizations = kOptimizationKinds;
// clang-format on

}  // namespace tzc
