// Machine instructions for tests in short notation:
//   McInst(MC_OP_ADD).type(MC_TYPE_S32).to(3, 0b0011).from(mcTemp(1), mcInt(-5))
#pragma once

#include <bit>
#include <string>

#include "codegen/mcode/inst.h"

// Builds shader sources and decoded instructions as plain values. A source starts zeroed and gets
// just the fields of its kind; the modifiers take it by value and return the changed copy, so they
// nest, as in mcNegated(mcAbsolute(mcTemp(1))). McInst then gathers the operation, destination and
// sources through calls that each return the same object.
inline TZC_MC_SRC mcRegister(uint32_t type, uint32_t reg, uint32_t swizzle = kMcSwizzleXyzw) {
    TZC_MC_SRC src = {};
    src.type = type;
    src.reg = reg;
    src.swizzle = swizzle;
    src.readsConstant = type == MC_SRC_UNIFORM;
    return src;
}
inline TZC_MC_SRC mcTemp(uint32_t reg, uint32_t swizzle = kMcSwizzleXyzw) {
    return mcRegister(MC_SRC_TEMP, reg, swizzle);
}
inline TZC_MC_SRC mcUniform(uint32_t reg, uint32_t swizzle = kMcSwizzleXyzw) {
    return mcRegister(MC_SRC_UNIFORM, reg, swizzle);
}
inline TZC_MC_SRC mcSampler(uint32_t number) {
    return mcRegister(MC_SRC_SAMPLER, number);
}

// `kind` says how the bits in `value` are to be read, so mcInt(-5) stores 0xFFFFFFFB as signed.
// The swizzle stays 0.
inline TZC_MC_SRC mcImmediate(uint32_t kind, uint32_t value) {
    TZC_MC_SRC src = {};
    src.type = MC_SRC_IMMEDIATE;
    src.immediateKind = kind;
    src.value = value;
    return src;
}
inline TZC_MC_SRC mcFloat(float value) {
    return mcImmediate(MC_IMM_FLOAT, std::bit_cast<uint32_t>(value));
}
inline TZC_MC_SRC mcInt(int32_t value) {
    return mcImmediate(MC_IMM_SIGNED, static_cast<uint32_t>(value));
}
inline TZC_MC_SRC mcUint(uint32_t value) {
    return mcImmediate(MC_IMM_UNSIGNED, value);
}

inline TZC_MC_SRC mcNegated(TZC_MC_SRC src) {
    src.negate = 1;
    return src;
}
inline TZC_MC_SRC mcAbsolute(TZC_MC_SRC src) {
    src.absolute = 1;
    return src;
}
inline TZC_MC_SRC mcIndexed(TZC_MC_SRC src, uint32_t relative) {
    src.relative = relative;
    return src;
}

// A decoded instruction that is written by chained calls.
struct McInst : TZC_MC_DECODED_INST {
    // The base is zeroed first, so without further calls there is neither a destination nor a
    // source. Only `pack` needs a value other than 0 here.
    explicit McInst(uint32_t operation, uint32_t sub = MC_NO_SUB_OPCODE) : TZC_MC_DECODED_INST{} {
        opcode = operation;
        subOpcode = sub;
        control.pack = 1;
    }
    McInst& type(uint32_t dataType) {
        control.dataType = dataType;
        return *this;
    }
    McInst& when(uint32_t condition) {
        control.condition = condition;
        return *this;
    }
    // Replaces the whole destination, so a mask that channels() set earlier is lost.
    McInst& to(uint32_t reg, uint32_t writeMask = 0xF, uint32_t relative = MC_REL_NONE) {
        hasDest = 1;
        dest = {.reg = reg, .writeMask = writeMask, .relative = relative};
        return *this;
    }
    // The channels that an instruction without a destination writes.
    McInst& channels(uint32_t writeMask) {
        dest.writeMask = writeMask;
        return *this;
    }
    template <class... Sources>
    McInst& from(Sources... operands) {
        static_assert(sizeof...(operands) <= kMcMaxSources);
        // Counting restarts, so a second call replaces the first list instead of adding to it.
        sourceCount = 0;
        ((sources[sourceCount++] = operands), ...);
        return *this;
    }
    // Anything else: .with([](auto& c) { c.saturate = 1; })
    template <class Change>
    McInst& with(Change change) {
        change(control);
        return *this;
    }
};
