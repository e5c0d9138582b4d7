// One instruction as a line of text.
#include <cinttypes>

#include "legacy/shader/dump/dump.h"
#include "legacy/shader/opcodes.h"
#include "legacy/shader/operand.h"
#include "nur/code/intrinsics.h"
#include "tzc/options.h"

namespace tzc::sl {

namespace {

// Builds one instruction as one line: an optional index, the opcode with its suffixes, padding up
// to this column, then the target and two sources. dumpInstruction leads, and the helpers append
// to the one DumpLine that it hands them. The length of that line is their shared state, as it
// decides both the padding and the commas. Nothing is written until the newline has been added.
constexpr uint32_t kOperandColumn = 24;
constexpr char kComponents[] = "xyzw";

// The position is the number of the format, so the order must not change. addOperand indexes it
// directly, while the conversion in dumpInstruction goes through nameIn.
constexpr const char* kFormats[] = {"float", "int",    "bool",    "uint",    "char",   "uchar",
                                    "short", "ushort", "long",    "ulong",   "snorm8", "unorm8",
                                    "half",  "double", "snorm16", "unorm16", "invalid"};
constexpr const char* kConditions[] = {"",     ".NE", ".LE",     ".L",      ".EQ",    ".G",   ".GE",
                                       ".AND", ".OR", ".XOR",    ".NZ",     ".Z",     ".GEZ", ".GZ",
                                       ".LEZ", ".LZ", ".ALLMSB", ".ANYMSB", ".SELMSB"};
// Indexed directly by the rounding field, so the empty entries must stay to keep the others in
// place.
constexpr const char* kRoundings[] = {"", ".RTZ", ".RTNE", ".RTP", ".RTN", "", ".SAT", ""};
constexpr const char* kPrecisions[] = {".dp", ".lp", ".mp", ".hp", ".anyp"};

// Serves targets and sources alike. An attribute of format int, number 3, indexed by the y of temp
// 7, becomes "attribute.int(3+temp(7).y)". Float is the default and is not named, and a packed
// count shows only above 1.
template <class Operand>
void addOperand(DumpLine& line, uint32_t kind, const Operand& operand) {
    line.add("%s", kindName(kind));
    if (operand.format != ztSL_FLOAT) line.add(".%s", kFormats[operand.format]);
    if (operand.packedCount > 1) line.add("_P%d", operand.packedCount);
    line.add("(%d", operand.number());
    // The index word holds a small offset above the bits of the number. The shift binds before the
    // mask, so the mask applies to the shifted value.
    if (const uint32_t low = operand.index >> ztSL_NUMBER_BITS & ztSL_LOW_OFFSET_MASK)
        line.add("+%d", low);
    // indexReg has two meanings: the number of a temp if the operand is indexed, and otherwise a
    // constant offset, shown unless it is zero. The string has eight places, so modes 0 and 5 to 7
    // give "?".
    if (operand.isIndexed())
        line.add("+temp(%d).%c", operand.indexReg, "?xyzw???"[operand.indexMode]);
    else if (operand.indexReg)
        line.add("+%d", operand.indexReg);
    line.add(")");
}

// A target is always shown as a temp. Bit 0 of the mask is x, so enable 5 gives ".xz"; the full
// mask is left out.
void addTarget(DumpLine& line, const Target& target) {
    addOperand(line, ztSL_KIND_TEMP, target);
    line.add("%s", nameIn(kPrecisions, target.precision));
    if (target.enable == ztSL_ENABLE_XYZW) return;
    line.add(".");
    for (uint32_t component = 0; component < 4; ++component)
        if (target.enable >> component & 1) line.add("%c", kComponents[component]);
}

// The format alone decides how the bits read: 0x3f800000 is 1.000000 as a float and 1065353216 as
// an int. The 16-bit formats are read from the same 32 bits as their wider kin. A format without a
// case prints nothing.
void addConstant(DumpLine& line, const Source& source) {
    const uint32_t bits = source.bits();
    switch (source.format) {
        case ztSL_FLOAT:
        case ztSL_FLOAT16:
            line.add("%f", std::bit_cast<float>(bits));
            break;
        case ztSL_INT:
        case ztSL_INT16:
            line.add("%d", bits);
            break;
        case ztSL_BOOL:
            // The sign does not count: a float's -0 is false too.
            line.add("%s", bits << 1 ? "true" : "false");
            break;
        case ztSL_UINT:
        case ztSL_UINT16:
            line.add("%u", bits);
            break;
        case ztSL_INT8:
        case ztSL_UINT8:
            // A zero would end the line on the console.
            line.add(bits & 0xff ? "'%c'" : "'\\%d'", bits & 0xff);
            break;
        case ztSL_INT64:
            line.add("%" PRId64, static_cast<int64_t>(source.longBits()));
            break;
        case ztSL_UINT64:
            line.add("%" PRIu64, source.longBits());
            break;
        default:
            break;
    }
}

// Leaves out the identity, and drops repeats at the end: x, y, y, y becomes ".xy", and four times
// x becomes ".x". A reader has to repeat the last letter up to four.
void addSwizzle(DumpLine& line, uint32_t swizzle) {
    if (swizzle == ztSL_SWIZZLE_XYZW) return;
    uint32_t last = 3;
    while (last && componentAt(swizzle, last) == componentAt(swizzle, last - 1)) --last;
    line.add(".");
    for (uint32_t position = 0; position <= last; ++position)
        line.add("%c", kComponents[componentAt(swizzle, position)]);
}

// A line just padded to the column has no operand yet and gets no comma; once a target or source
// is there, the length has passed the column.
DumpLine& addComma(DumpLine& line) {
    return line.length() > kOperandColumn ? line.add(", ") : line;
}

// An absent source leaves no trace, not even a comma. A constant ends early, without precision,
// modifiers or swizzle, and a sampler has no precision to show.
void addSource(DumpLine& line, const Source& source) {
    if (source.kind == ztSL_KIND_NONE) return;
    addComma(line);
    if (source.isConstant()) return addConstant(line, source);
    addOperand(line, source.kind, source);
    line.add("%s%s%s",
             source.kind == ztSL_KIND_SAMPLER ? "" : nameIn(kPrecisions, source.precision),
             source.negate ? ".neg" : "", source.absolute ? ".abs" : "");
    addSwizzle(line, source.swizzle);
}

}  // namespace

const char* kindName(uint32_t kind) {
    static constexpr const char* kNames[] = {"instruction", "temp",     "attribute", "uniform",
                                             "sampler",     "constant", "output"};
    return nameIn(kNames, kind);
}

void dumpInstruction(void* file, const ztSL_INSTRUCTION& inst, int32_t index) {
    const OpcodeInfo& info = opcodeInfo(inst.opcode);
    DumpLine line(file, DumpLine::kShortSize);
    if (index != -1) line.add("  %4d: ", index);
    line.add("%s%s%s%s ", info.dumpName, nameIn(kConditions, inst.target.condition),
             inst.saturate ? ".SAT" : "", kRoundings[inst.rounding]);
    // The test also keeps the unsigned difference from wrapping. A head of 15 characters gets 9
    // spaces.
    if (line.length() < kOperandColumn) line.add("%*s", kOperandColumn - line.length(), "");

    // For a jump, the target's index is not a register but the instruction to go to, so it is
    // printed as a bare number.
    if (info.dumpShowsTarget)
        addTarget(line, targetOf(inst));
    else if (info.role == Role::Jump)
        line.add("%d", inst.target.index);
    // The first source of an intrinsic holds its kind as a plain number, which is shown by name.
    if (inst.opcode == ztSL_INTRINSIC || inst.opcode == ztSL_INTRINSIC_ST)
        line.add(", %s", nameIn(NUR_IntrinsicKindNames, sourceOf(inst, 0).bits()));
    else
        addSource(line, sourceOf(inst, 0));
    // The second source of a conversion is a format number: 1 prints as "int".
    if (inst.opcode == ztSL_CONV)
        addComma(line).add("%s", nameIn(kFormats, sourceOf(inst, 1).bits()));
    else
        addSource(line, sourceOf(inst, 1));

    if (ztGetOptimizerOption()[ztOPTION_DEBUG_LEVEL])
        line.add(", srcLoc(line = %d, col = %d)", inst.srcLoc >> 16, inst.srcLoc & 0xffff);
    line.add("\n").write();
}

}  // namespace tzc::sl
