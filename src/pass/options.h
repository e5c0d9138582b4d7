// The options of all passes: one record for each kind of pass, built once for each request from the
// optimisation level, the driver's switches, the chip and the environment variable TZC_OPTION.
//
// TZC_OPTION names a pass and then its items: "-LOOP:on:tof:32 -CPP1:off". A key is the name of the
// record's field. A pass that runs twice has two records, by instance.
#pragma once

#include "config/pass_options.h"
#include "tzc/compile.h"

// The windows bs/as (shaders), bf/af (functions), bb/ab (blocks) and bi/ai (instructions) leave out
// the ids from the first to the second; see tzcOPTN_CheckShaderIdRange.
inline constexpr uint32_t kNoWindow = 0xffffffff;

enum TZC_OPTION_KIND : uint32_t {
    TZC_OPTION_NONE = 0,
    TZC_OPTION_SCPP = 1,  // simple copy propagation
    TZC_OPTION_PAOPT = 2,
    TZC_OPTION_LOOP = 3,
    TZC_OPTION_CFO = 4,  // two records
    TZC_OPTION_DUBO = 5,
    TZC_OPTION_IL = 6,  // inliner
    TZC_OPTION_PU = 7,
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
    uint32_t threshold;
    uint32_t bs, as;
};
struct TZC_LOOP_OPTIONS : TZC_PASS_OPTIONS {
    uint32_t opts;
    uint32_t tof;
    uint32_t fuf;
    uint32_t puf;
    uint32_t licm;
    uint32_t bs, as;
};
struct TZC_CFO_OPTIONS : TZC_PASS_OPTIONS {
    uint32_t opts;
    uint32_t bs, as;
};
struct TZC_DUBO_OPTIONS : TZC_PASS_OPTIONS {
    uint32_t heuristics;
    uint32_t const_reg_reservation;
    uint32_t opt;
    uint32_t bs, as;
};
struct TZC_IL_OPTIONS : TZC_PASS_OPTIONS {
    uint32_t heuristics;
    uint32_t level;  // 0 to 4; 1 also switches the inliner on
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
struct TZC_PH_OPTIONS : TZC_PASS_OPTIONS {
    uint32_t opts;  // TZC_PH_OPT
    uint32_t modifiers;
    uint32_t bs, as, bf, af, bb, ab, bi, ai;
};
struct TZC_SIMP_OPTIONS : TZC_PASS_OPTIONS {
    uint32_t before_shader, after_shader;
    uint32_t before_func, after_func;
    uint32_t before_inst, after_inst;
};
struct TZC_IS_OPTIONS : TZC_PASS_OPTIONS {
    uint32_t is_forward;
    uint32_t lli_only;
    uint32_t bandwidth_only;
    uint32_t vx_on;
    uint32_t re_issue;
    uint32_t reg_count;
    uint32_t texld_cycles;
    uint32_t memld_cycles;
    uint32_t memst_cycles;
    uint32_t cacheld_cycles;
    uint32_t cachest_cycles;
    uint32_t bb_ceiling;
    uint32_t algorithm;
    uint32_t fw_heuristics;
    uint32_t bw_heuristics;
    uint32_t bs, as, bf, af, bb, ab, bi, ai;
};
struct TZC_RA_OPTIONS : TZC_PASS_OPTIONS {
    uint32_t heuristics;
    uint32_t opts;
    uint32_t regs;
    uint32_t wm;
    uint32_t bubble;
    uint32_t bs, as;
};
struct TZC_CPP_OPTIONS : TZC_PASS_OPTIONS {
    uint32_t opts;
};
struct TZC_CPF_OPTIONS : TZC_PASS_OPTIONS {
    uint32_t bs, as, bf, af;
};
struct TZC_VEC_OPTIONS : TZC_PASS_OPTIONS {
    uint32_t bs, as;
};
struct TZC_LCSE_OPTIONS : TZC_PASS_OPTIONS {
    uint32_t opts;
    uint32_t bs, as, bf, af;
};
struct TZC_DCE_OPTIONS : TZC_PASS_OPTIONS {
    uint32_t opts;
};
struct TZC_DUAL16_OPTIONS : TZC_PASS_OPTIONS {
    float percentage;
    float halfDep;
};
struct TZC_FCP_OPTIONS : TZC_PASS_OPTIONS {
    uint32_t opts;
};
struct TZC_GEN_OPTIONS : TZC_PASS_OPTIONS {
    uint32_t opts;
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
