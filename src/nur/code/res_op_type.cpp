// Finds out what a texture operation does with its resource, so that a driver can tell which views
// of a texture or image a shader needs. No type says that a read compares and also projects or has
// gradients: such a one gets the type without its comparison, or without its gradients.
#include "nur/code/opcode_table.h"
#include "nur/type/table.h"
#include "support/destroyed.h"
#include "tzc/nur/opcode_queries.h"

namespace {

uint32_t typeOfOpcode(uint32_t opcode) {
    switch (opcode) {
        case NUR_OP_TEXLD:
        case NUR_OP_TEXLD_U:
            return NUR_RESOP_SAMPLE;
        case NUR_OP_TEXLDPROJ:
        case NUR_OP_TEXLDPCFPROJ:
            return NUR_RESOP_SAMPLE_PROJ;
        case NUR_OP_TEXLDPCF:
            return NUR_RESOP_SAMPLE_PCF;
        case NUR_OP_TEXLD_BIAS:
        case NUR_OP_TEXLD_U_BIAS:
            return NUR_RESOP_SAMPLE_BIAS;
        case NUR_OP_TEXLD_BIAS_PCF:
            return NUR_RESOP_SAMPLE_PCF_BIAS;
        case NUR_OP_TEXLDL:
        case NUR_OP_TEXLD_LOD:
        case NUR_OP_TEXLD_U_LOD:
            return NUR_RESOP_SAMPLE_LOD;
        case NUR_OP_TEXLD_LOD_PCF:
            return NUR_RESOP_SAMPLE_PCF_LOD;
        case NUR_OP_TEXLD_GATHER:
            return NUR_RESOP_GATHER;
        case NUR_OP_TEXLD_GATHER_PCF:
            return NUR_RESOP_GATHER_PCF;
        default:
            return NUR_RESOP_UNKNOWN;
    }
}

// NUR_RESOP_UNKNOWN for an intrinsic that is no texture operation. Of one that compares this tells
// only the plain read, as which it counts too: see tzcPEP_GetResOpBit().
uint32_t typeOfIntrinsic(uint32_t kind, const NUR_Parameters& arguments) {
    switch (kind) {
        case NUR_INTRIN_TEXLD:
        case NUR_INTRIN_TEXLDPCF:
        case NUR_INTRIN_TEXLD_FETCH_MS:
            return NUR_RESOP_SAMPLE;
        case NUR_INTRIN_TEXLD_PROJ:
            return NUR_RESOP_SAMPLE_PROJ;
        case NUR_INTRIN_TEXLD_GATHER:
            return NUR_RESOP_GATHER;
        case NUR_INTRIN_IMAGE_FETCH: {
            // The texture may be either of the two, and only a texture has the flag.
            const uint32_t flags = tzc::typeFlagsOf(arguments.args[0]->typeId) |
                                   tzc::typeFlagsOf(arguments.args[1]->typeId);
            return flags & NUR_BUILTIN_SAMPLER_MS ? NUR_RESOP_FETCH_MS : NUR_RESOP_FETCH;
        }
        default:
            return NUR_RESOP_UNKNOWN;
    }
}

// What becomes of the types that a modifier changes; a type that stays is its own entry.
struct Modified {
    uint32_t sample;
    uint32_t sampleProj;
    uint32_t samplePcf;
};

uint32_t pick(const Modified& modified, uint32_t type) {
    switch (type) {
        case NUR_RESOP_SAMPLE:
            return modified.sample;
        case NUR_RESOP_SAMPLE_PROJ:
            return modified.sampleProj;
        case NUR_RESOP_SAMPLE_PCF:
            return modified.samplePcf;
        default:
            return type;
    }
}

// The modifier may be missing. Its parts decide in the order bias, lod, gradient.
uint32_t modifiedType(uint32_t type, const NUR_Operand* modifier) {
    if (!modifier || modifier->kind != NUR_OPND_TEXLD) return type;
    uint32_t flags = modifier->texldFlags;
    if (flags & NUR_TEXLDFLAG_BIAS) {
        return pick({NUR_RESOP_SAMPLE_BIAS, NUR_RESOP_SAMPLE_PROJ_BIAS, NUR_RESOP_SAMPLE_PCF_BIAS},
                    type);
    }
    if (flags & NUR_TEXLDFLAG_LOD) {
        return pick({NUR_RESOP_SAMPLE_LOD, NUR_RESOP_SAMPLE_PROJ_LOD, NUR_RESOP_SAMPLE_PCF_LOD},
                    type);
    }
    if (flags & NUR_TEXLDFLAG_GRADIENT) {
        return pick({NUR_RESOP_SAMPLE_GRAD, NUR_RESOP_SAMPLE_PROJ_GRAD, NUR_RESOP_SAMPLE_PCF},
                    type);
    }
    if (flags & NUR_TEXLDFLAG_GATHER) {
        return modifier->texld[NUR_TEXLD_GATHER_REFZ] ? NUR_RESOP_GATHER_PCF : NUR_RESOP_GATHER;
    }
    return flags & NUR_TEXLDFLAG_FETCH_MS ? uint32_t{NUR_RESOP_FETCH_MS} : type;
}

}  // namespace

TZC_ERR NUR_Inst_UpdateResOpType(NUR_Inst* inst) {
    if (!inst) return tzc::refuseOwner(inst, "a resOpType", "instruction");
    if (inst->resOpType != NUR_RESOP_UNKNOWN) return TZC_OK;
    if (nurOpcodeIsTextureSample(inst->opcode)) {
        const NUR_Operand* modifier = inst->srcCount > 2 ? inst->src[2] : nullptr;
        inst->resOpType = modifiedType(typeOfOpcode(inst->opcode), modifier);
    } else if (inst->opcode == NUR_OP_INTRINSIC) {
        const NUR_Parameters& arguments = *inst->src[1]->parameters;
        uint32_t type = typeOfIntrinsic(inst->src[0]->intrinsic, arguments);
        if (type == NUR_RESOP_UNKNOWN) return TZC_OK;
        inst->resOpType = modifiedType(type, arguments.count > 2 ? arguments.args[2] : nullptr);
    }
    return TZC_OK;
}
