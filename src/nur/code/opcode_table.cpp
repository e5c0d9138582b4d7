// Builds the tables of opcodes from their rows.
#include "nur/code/opcode_table.h"

// Expands one list of opcodes into a table of names and a table of properties, both read by opcode
// number, so the rows must stand in the order of the opcodes. Each table ends with an entry for
// NUR_OP_MAXOPCODE, which brings it to the size that the header declares.
const char* const NUR_OpcodeNames[] = {
#define OPCODE(name, ...) #name,
#include "nur/code/opcodes.inc"
    "MAXOPCODE",
};

namespace {

// The flags as the rows call them.
enum : uint32_t {
    Dest = NUR_OPF_HAS_DEST,
    Scalar = NUR_OPF_SCALAR,
    Control = NUR_OPF_CONTROL,
    Vx1 = NUR_OPF_VX_FIRST,
    Vx2 = NUR_OPF_VX_SECOND,
    Componentwise = NUR_OPF_COMPONENTWISE,
    Src0 = NUR_OPF_SRC0_FOLLOWS_DEST,
    Src1 = NUR_OPF_SRC1_FOLLOWS_DEST,
    Src2 = NUR_OPF_SRC2_FOLLOWS_DEST,
    Partial = NUR_OPF_PARTIAL_WRITE,
    Reads = NUR_OPF_READS_MEMORY,
    Writes = NUR_OPF_WRITES_MEMORY,
    Shareable = NUR_OPF_SHAREABLE,
    Condition = NUR_OPF_HAS_CONDITION,

    // the precision of the result
    LikeHighest = NUR_PRECCLASS_HIGHEST_SOURCE << NUR_OPF_PRECISION_SHIFT,
    // These classes are numbers in a shifted field, not single bits, so a row may take only one of
    // them.
    LikeSrc0 = NUR_PRECCLASS_SOURCE0 << NUR_OPF_PRECISION_SHIFT,
    LikeSrc1Or2 = NUR_PRECCLASS_SOURCE1_OR_2 << NUR_OPF_PRECISION_SHIFT,
    LikeSrc2 = NUR_PRECCLASS_SOURCE2 << NUR_OPF_PRECISION_SHIFT,
    Highp = NUR_PRECCLASS_HIGH << NUR_OPF_PRECISION_SHIFT,
    Mediump = NUR_PRECCLASS_MEDIUM << NUR_OPF_PRECISION_SHIFT,
};

constexpr uint32_t vxModifier(uint32_t source) {
    return source << NUR_OPF_VX_MODIFIER_SHIFT;
}

// Source 0 cannot be marked, since 0 in this field means none.
constexpr uint32_t wideUniform(uint32_t source) {
    return source << NUR_OPF_WIDE_UNIFORM_SHIFT;
}

// Five letters and the terminator make six. Each letter counts only in its own place: "V-M--"
// defines a value and exists in the middle level alone.
constexpr NUR_OpcodeInfo row(uint32_t opcode, uint32_t sourceCount, const char (&levels)[6],
                             uint32_t flags) {
    return {
        .opcode = opcode,
        .sourceCount = sourceCount,
        .definesValue = levels[0] == 'V',
        .inHighLevel = levels[1] == 'H',
        .inMiddleLevel = levels[2] == 'M',
        .inLowLevel = levels[3] == 'L',
        .inMachineLevel = levels[4] == 'X',
        .reserved = 0,
        .flags = flags,
    };
}

}  // namespace

constexpr NUR_OpcodeInfo NUR_OpcodeInfoTable[] = {
#define OPCODE(name, sourceCount, levels, flags) row(NUR_OP_##name, sourceCount, levels, flags),
#include "nur/code/opcodes.inc"
    row(NUR_OP_MAXOPCODE, 0, "-----", 0),
};

const NUR_OpcodeInfo* NUR_Opcode_GetInfo(uint32_t opcode) {
    // There is no bounds check: the opcode must not exceed NUR_OP_MAXOPCODE.
    return &NUR_OpcodeInfoTable[opcode];
}
