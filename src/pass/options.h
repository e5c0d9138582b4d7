// The options of all passes: one record for each kind of pass, built once for each request from the
// optimisation level, the driver's switches, the chip and the environment variable TZC_OPTION.
//
// TZC_OPTION names a pass and then its items: "-LOOP:on:tof:32 -CPP1:off". A key is the name of the
// record's field. A pass that runs twice has two records, by instance.
#pragma once

#include "config/pass_options.h"
#include "tzc/compile.h"
#include "tzc/options.h"

// The windows bs/as (shaders), bf/af (functions), bb/ab (blocks) and bi/ai (instructions) leave out
// the ids from the first to the second; see optionsLeaveOut.
inline constexpr uint32_t kNoWindow = 0xffffffff;

// Most are named after the pass that reads them, such as TZC_PAOPT.
enum TZC_OPTION_KIND : uint32_t {
    TZC_OPTION_NONE = 0,
    TZC_OPTION_SCPP = 1,  // simple copy propagation
    TZC_OPTION_PAOPT = 2,
    TZC_OPTION_LOOP = 3,
    TZC_OPTION_CFO = 4,  // two records
    TZC_OPTION_DUBO = 5,
    TZC_OPTION_IL = 6,  // inliner
    TZC_OPTION_PU = 7,  // nobody reads them
    TZC_OPTION_LOWERM2L = 8,
    TZC_OPTION_SCL = 9,  // scalarization
    TZC_OPTION_PH = 10,  // peephole
    TZC_OPTION_SIMP = 11,
    TZC_OPTION_IS = 12,  // instruction scheduler; two records: before and after register allocation
    TZC_OPTION_RA = 13,
    TZC_OPTION_CPP = 14,  // copy propagation; two records
    TZC_OPTION_CPF = 15,  // constant propagation and folding
    TZC_OPTION_VEC = 16,
    TZC_OPTION_LCSE = 17,
    TZC_OPTION_DCE = 18,  // two records
    TZC_OPTION_IO_PACKING = 19,
    TZC_OPTION_FULL_ACTIVE_IO = 20,
    TZC_OPTION_DUAL16 = 21,
    TZC_OPTION_FCP = 22,  // clean-up of machine code
    TZC_OPTION_GEN = 23,  // machine-code generation
    TZC_OPTION_SEP = 24,
    TZC_OPTION_DUMP = 25,
    TZC_OPTION_LINKINTLIB = 26,
    TZC_OPTION_UNIFIEDUNIFORM = 27,
    TZC_OPTION_ATOMPATCH = 28,
    TZC_OPTION_KIND_COUNT = 29,
};

// ---- the records, each after what all have in common

struct TZC_SCPP_OPTIONS : TZC_PASS_OPTIONS {
    uint32_t bs, as;
};
struct TZC_PAOPT_OPTIONS : TZC_PASS_OPTIONS {
    uint32_t threshold;  // parameters that take fewer registers stay as they are
    uint32_t bs, as;
};
enum TZC_LOOP_OPT : uint32_t {
    TZC_LOOP_OPT_INVERSION = 0x1,
    TZC_LOOP_OPT_HOISTING = 0x2,
    TZC_LOOP_OPT_UNROLLING = 0x4,
};
struct TZC_LOOP_OPTIONS : TZC_PASS_OPTIONS {
    uint32_t opts;  // TZC_LOOP_OPT
    uint32_t tof;   // total factor: so often unrolled loops in each other may repeat the inner body
    uint32_t fuf;   // full factor: a loop of more rounds is not unrolled altogether,
    uint32_t puf;   // but may do so many rounds in one: the partial factor; 0 or 1 for none
    uint32_t licm;  // from loops of more instructions only what is worth it is hoisted
    uint32_t bs, as;
};
enum TZC_CFO_OPT : uint32_t {
    TZC_CFO_OPT_PATTERNS = 0x1,
    TZC_CFO_OPT_SELECTS = 0x2,    // no chip has the instruction for it
    TZC_CFO_OPT_THREADING = 0x4,  // past tests whose outcome is known
};
struct TZC_CFO_OPTIONS : TZC_PASS_OPTIONS {
    uint32_t opts;  // TZC_CFO_OPT
    uint32_t bs, as;
};
// Which uniforms move from constant registers to the default uniform block.
enum TZC_DUBO_HEURISTIC : uint32_t {
    TZC_DUBO_MOVE_ALL = 0x1,
    TZC_DUBO_MOVE_INDEXED_OPERANDS = 0x2,
    TZC_DUBO_MOVE_INDEXED_ARRAYS = 0x4,  // without the other: also those that LDARR reads
    TZC_DUBO_MOVE_UNTIL_ALL_FITS = 0x8,
    TZC_DUBO_ONLY_CONSTANTS = 0x10,
    TZC_DUBO_ONLY_VARIABLES = 0x20,
};
// How the code computes the addresses of its loads.
enum TZC_DUBO_OPT : uint32_t {
    TZC_DUBO_OPT_EACH_ALONE = 0,
    TZC_DUBO_OPT_SHARED = 1,
    // Also, a load scales an index that comes as a float itself, where it can.
    TZC_DUBO_OPT_SCALED_IN_LOAD = 2,
};
struct TZC_DUBO_OPTIONS : TZC_PASS_OPTIONS {
    uint32_t heuristics;             // TZC_DUBO_HEURISTIC
    uint32_t const_reg_reservation;  // constant registers that uniforms leave free
    uint32_t opt;                    // TZC_DUBO_OPT
    uint32_t bs, as;
};
enum TZC_IL_HEURISTIC : uint32_t {
    TZC_IL_CALL_DEPTH = 0x1,
    TZC_IL_TOP_DOWN = 0x2,
};
// How much the shader may grow.
enum TZC_IL_LEVEL : uint32_t {
    TZC_IL_LEVEL_NONE = 0,
    TZC_IL_LEVEL_FORCED = 1,  // only functions that must be inlined; also switches the inliner on
    TZC_IL_LEVEL_USUAL = 2,
    TZC_IL_LEVEL_MORE = 3,
    TZC_IL_LEVEL_UNLIMITED = 4,
};
struct TZC_IL_OPTIONS : TZC_PASS_OPTIONS {
    uint32_t heuristics;  // TZC_IL_HEURISTIC
    uint32_t level;       // TZC_IL_LEVEL
};
enum TZC_PH_OPT : uint32_t {
    TZC_PH_OPT_MODIFIERS = 0x1,
    TZC_PH_OPT_MAD = 0x2,
    TZC_PH_OPT_RSQ = 0x4,
    TZC_PH_OPT_VECTORIZE = 0x8,
    TZC_PH_OPT_CONSTANT_CONDITIONS = 0x10,
    TZC_PH_OPT_MOVE_ATOMIC_DEFS = 0x20,
    TZC_PH_OPT_MOVE_LDARR_DEFS = 0x40,
    TZC_PH_OPT_LSHIFT_LS = 0x80,
    TZC_PH_OPT_LOCAL_MEMORY = 0x100,
    TZC_PH_OPT_ADD_LS = 0x200,
    TZC_PH_OPT_REPEATED_MOVS = 0x400,
};
// The operations that can become a modifier of their neighbour.
enum TZC_PH_MODIFIER : uint32_t {
    TZC_PH_MODIFIER_SAT = 0x1,
    TZC_PH_MODIFIER_NEG = 0x2,
    TZC_PH_MODIFIER_ABS = 0x4,
    TZC_PH_MODIFIER_CONJ = 0x8,
};
struct TZC_PH_OPTIONS : TZC_PASS_OPTIONS {
    uint32_t opts;       // TZC_PH_OPT
    uint32_t modifiers;  // TZC_PH_MODIFIER
    uint32_t bs, as, bf, af, bb, ab;
    uint32_t bi, ai;  // nobody reads them
};
struct TZC_SIMP_OPTIONS : TZC_PASS_OPTIONS {
    uint32_t before_shader, after_shader;
    uint32_t before_func, after_func;
    uint32_t before_inst, after_inst;  // nobody reads them
};
enum TZC_IS_ALGORITHM : uint32_t {
    TZC_IS_LIST = 0,  // the next instruction is picked by heuristics
    TZC_IS_TOUR = 1,
};
// What the list scheduler prefers, one after the other, among the instructions that may come next;
// from the start of a block on,
enum TZC_IS_FORWARD_HEURISTIC : uint32_t {
    TZC_IS_FORWARD_WINDOW = 0x1,        // the one whose place it is, outside of "bi" and "ai"
    TZC_IS_FORWARD_BINDING = 0x2,       // what must follow the last one at once
    TZC_IS_FORWARD_NEAREST_KILL = 0x4,  // what leads to the KILL that waits for the fewest
    TZC_IS_FORWARD_KILLS = 0x8,
    TZC_IS_FORWARD_FIRST_TEXTURE_LOAD = 0x10,
    TZC_IS_FORWARD_FIRST_MEMORY_LOAD = 0x20,
    TZC_IS_FORWARD_LEAST_STALL = 0x40,
    TZC_IS_FORWARD_NEXT_TEXTURE_LOAD = 0x80,
    TZC_IS_FORWARD_NEXT_MEMORY_LOAD = 0x100,
    TZC_IS_FORWARD_DELAYED_TEXTURE_LOAD = 0x200,
    TZC_IS_FORWARD_DELAYED_MEMORY_LOAD = 0x400,
    TZC_IS_FORWARD_ANY_LOAD = 0x800,
    TZC_IS_FORWARD_NEAREST_KILL_LATE = 0x1000,  // the same, if the loads do not decide
    TZC_IS_FORWARD_ORDER = 0x2000,
};
// and from its end.
enum TZC_IS_BACKWARD_HEURISTIC : uint32_t {
    TZC_IS_BACKWARD_WINDOW = 0x1,  // as from the start
    TZC_IS_BACKWARD_ORDER = 0x2,
};
struct TZC_IS_OPTIONS : TZC_PASS_OPTIONS {
    uint32_t is_forward;      // the list scheduler begins at the start of a block
    uint32_t lli_only;        // leaves blocks without a load alone,
    uint32_t bandwidth_only;  // and those with too little else to cover their loads
    uint32_t vx_on;           // also blocks with vision instructions
    uint32_t re_issue;        // each result has to wait for one instruction, whatever made it
    // In place of the chip's own figures, where they are not 0. Those of stores are not read.
    uint32_t reg_count;
    uint32_t texld_cycles;
    uint32_t memld_cycles;
    uint32_t memst_cycles;
    uint32_t cacheld_cycles;
    uint32_t cachest_cycles;
    uint32_t bb_ceiling;     // longer blocks keep their order
    uint32_t algorithm;      // TZC_IS_ALGORITHM
    uint32_t fw_heuristics;  // TZC_IS_FORWARD_HEURISTIC
    uint32_t bw_heuristics;  // TZC_IS_BACKWARD_HEURISTIC
    uint32_t bs, as, bf, af, bb, ab, bi, ai;
};
enum TZC_RA_OPT : uint32_t {
    TZC_RA_OPT_ALLOCATE = 0x1,
    TZC_RA_OPT_CONST_REGISTERS = 0x2,  // for the uniforms, which have a pass of their own
    TZC_RA_OPT_WIDE_BUBBLES = 0x4,
    TZC_RA_OPT_FORWARD_SPILLS = 0x8,  // the next instruction finds a spilled result in its register
};
struct TZC_RA_OPTIONS : TZC_PASS_OPTIONS {
    uint32_t heuristics;  // nobody reads them
    uint32_t opts;        // TZC_RA_OPT
    uint32_t regs;        // so many registers in place of the chip's; 0: all
    uint32_t wm;          // watermark: a shader that needs fewer registers still takes so many
    uint32_t bubble;      // instructions for which a stored register stays taken
    uint32_t bs, as;
};
enum TZC_CPP_OPT : uint32_t {
    TZC_CPP_OPT_FORWARD = 0x1,   // a reader of a copy reads the original
    TZC_CPP_OPT_BACKWARD = 0x2,  // the writer of the original writes the copy
};
struct TZC_CPP_OPTIONS : TZC_PASS_OPTIONS {
    uint32_t opts;  // TZC_CPP_OPT
};
struct TZC_CPF_OPTIONS : TZC_PASS_OPTIONS {
    uint32_t bs, as;
    uint32_t bf, af;  // nobody reads them
};
struct TZC_VEC_OPTIONS : TZC_PASS_OPTIONS {
    uint32_t bs, as;
};
enum TZC_LCSE_OPT : uint32_t {
    TZC_LCSE_OPT_LOADS = 0x1,
    TZC_LCSE_OPT_ATTRIBUTE_LOADS = 0x2,
    TZC_LCSE_OPT_ARITHMETIC = 0x4,
};
struct TZC_LCSE_OPTIONS : TZC_PASS_OPTIONS {
    uint32_t opts;  // TZC_LCSE_OPT
    uint32_t bs, as, bf, af;
};
enum TZC_DCE_OPT : uint32_t {
    TZC_DCE_OPT_AGGRESSIVE = 0x1,  // also jumps that lead past dead code alone
};
struct TZC_DCE_OPTIONS : TZC_PASS_OPTIONS {
    uint32_t opts;  // TZC_DCE_OPT
};
struct TZC_DUAL16_OPTIONS : TZC_PASS_OPTIONS {
    float percentage;  // instructions that may be added, of those that there are
    float halfDep;     // reads of memory that may fill half a register each, of the same
};
enum TZC_FCP_OPT : uint32_t {
    TZC_FCP_OPT_MERGE_CASTS = 0x4,  // also the bit of its trace
};
struct TZC_FCP_OPTIONS : TZC_PASS_OPTIONS {
    uint32_t opts;  // TZC_FCP_OPT
};
struct TZC_GEN_OPTIONS : TZC_PASS_OPTIONS {
    uint32_t opts;  // nobody reads them
};

struct TZC_OPTIONS {
    TZC_SCPP_OPTIONS scpp;
    TZC_PAOPT_OPTIONS paopt;
    TZC_LOOP_OPTIONS loop;
    TZC_CFO_OPTIONS cfo[2];
    TZC_DUBO_OPTIONS dubo;
    TZC_IL_OPTIONS il;
    TZC_PASS_OPTIONS pu;
    TZC_PASS_OPTIONS lowerM2L;
    TZC_PASS_OPTIONS scl;
    TZC_PH_OPTIONS ph;
    TZC_SIMP_OPTIONS simp;
    TZC_IS_OPTIONS is[2];
    TZC_RA_OPTIONS ra;
    TZC_CPP_OPTIONS cpp[2];
    TZC_CPF_OPTIONS cpf;
    TZC_VEC_OPTIONS vec;
    TZC_LCSE_OPTIONS lcse;
    TZC_DCE_OPTIONS dce[2];
    TZC_PASS_OPTIONS ioPacking;
    TZC_PASS_OPTIONS fullActiveIo;
    TZC_DUAL16_OPTIONS dual16;
    TZC_FCP_OPTIONS fcp;
    TZC_GEN_OPTIONS gen;
    TZC_PASS_OPTIONS sep;
    TZC_DUMP_OPTIONS dump;
    TZC_PASS_OPTIONS linkIntLib;
    TZC_PASS_OPTIONS unifiedUniform;
    TZC_PASS_OPTIONS atomPatch;
    uint32_t compileFlags;  // of the request: TZC_COMPILE_*
};

extern "C" {

// Never fails: what TZC_OPTION does not say well is left as it was.
void tzcOPTN_InitializeOptions(TZC_OPTIONS* options, const TZC_HW_CONFIG* hwConfig,
                               uint32_t compileFlags, uint64_t driverOptionFlags);
void tzcOPTN_FinalizeOptions(TZC_OPTIONS* options);

// Null for a kind or an instance that does not exist.
TZC_PASS_OPTIONS* tzcOPTN_GetPassOptions(TZC_OPTIONS* options, uint32_t kind, uint32_t instance);

// Whether a pass applies to an id, 0 or 1: to those below `before` and above `after`, or only to
// those between them when `before` is the larger. kNoWindow leaves a side open.
uint32_t tzcOPTN_CheckShaderIdRange(uint32_t id, uint32_t before, uint32_t after);

}  // extern "C"

namespace tzc {

// Then what a line of the source computes stays on that line.
inline bool isDebugging() {
    return ztGetOptimizerOption()[ztOPTION_DEBUG_LEVEL] != ztDEBUG_OFF;
}
// Whether somebody who looks for a fault keeps the pass from this shader, function or block.
inline bool optionsLeaveOut(uint32_t id, uint32_t first, uint32_t last) {
    return !tzcOPTN_CheckShaderIdRange(id, first, last);
}

}  // namespace tzc
