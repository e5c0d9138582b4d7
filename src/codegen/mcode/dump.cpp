// Machine instructions as text, one line each.
#include <bit>

#include "codegen/mcode/fields.h"
#include "codegen/mcode/immediates.h"
#include "nur/dump/text.h"
#include "support/dumper.h"
#include "tzc/nur/swizzle.h"

// Where the parts of a line start, unless what stands before them is longer.
static constexpr uint32_t kDestColumn = 34;
// Source i starts at column 43 + 9 * i, so three sources stand at 43, 52 and 61, and the raw words
// follow at 79.
static constexpr uint32_t kSourceColumn = 43;
static constexpr uint32_t kSourceWidth = 9;
static constexpr uint32_t kWordsColumn = 79;

// Indexed without a bounds check when the modifiers are printed. The thread is decoded from two
// one-bit fields, so it is at most 3; the values 0 and 3 print nothing.
static constexpr const char* kThreadNames[4] = {"", ".t0", ".t1", ""};
static constexpr const char* kConditionNames[MC_COND_COUNT] = {
    "",     ".gt",  ".lt",     ".ge",     ".le",     ".eq",  ".ne",  ".and",   ".or",
    ".xor", ".not", ".nz",     ".gez",    ".gz",     ".lez", ".lz",  ".fin",   ".inf",
    ".nan", ".nml", ".anymsb", ".allmsb", ".selmsb", ".uc",  ".hlp", ".nothlp"};
static constexpr const char* kRoundingNames[4] = {"", ".rtz", ".rtne", ""};
static constexpr const char* kTypeNames[16] = {
    ".f32", ".f16", ".s32", ".s16",     ".s8",     ".u32", ".u16",     ".u8",
    "",     "",     ".s64", ".snorm16", ".snorm8", ".u64", ".unorm16", ".unorm8"};
static constexpr const char* kStageNames[4] = {"", ".TCS", ".TES", ".GS"};
static constexpr const char* kRelativeNames[8] = {"",       "[a0.x]", "[a0.y]",       "[a0.z]",
                                                  "[a0.w]", "[aL]",   "[InstanceId]", "[b0]"};
// By McSourceType.
static constexpr const char* kRegisterPrefixes[8] = {"r", "vFace", "c", "c", "r", "Ext", "L", "I"};
static constexpr const char* kComplexNames[3] = {"cmul", "cmad", "cadd"};

// A value past the end of the table becomes an empty string, which print skips, so an unexpected
// field value reads nothing outside the table.
template <size_t N>
static const char* nameOf(const char* const (&names)[N], uint32_t value) {
    return value < N ? names[value] : "";
}

// The sub-opcode counts for EXTENDED, CMPLX and ZEMI, which are settled before the main switch. A
// number without a name gives null. Each inclusion of opcodes.inc turns the entries of the macros
// defined just before it into case labels, so a new entry of such a kind gets its name here too.
const char* mcOpcodeName(uint32_t opcode, uint32_t subOpcode) {
    if (opcode == MC_OP_EXTENDED) {
        switch (subOpcode) {
#define MC_EXTENDED(number, id, name, category) \
    case number:                                \
        return name;
#include "codegen/mcode/opcodes.inc"
            default:
                return nullptr;
        }
    }
    if (opcode == MC_OP_CMPLX) return subOpcode < 3 ? kComplexNames[subOpcode] : nullptr;
    if (opcode == MC_OP_ZEMI) {
        switch (subOpcode) {
#define MC_ZEMI(number, id, name, category) \
    case number:                            \
        return name;
#include "codegen/mcode/opcodes.inc"
            // Written out by hand, since it does not come from the MC_ZEMI entries. An entry with
            // the same number would be a duplicate label and would not compile.
            case MC_PSEUDO_VX_SCATTER:
                return "vx_scatter";
            default:
                return nullptr;
        }
    }
    switch (opcode) {
#define MC_OPCODE(number, id, name, category) \
    case number:                              \
        return name;
// The label is the MC_PSEUDO_ constant, and both the number and the encoded argument are ignored.
// A variant must therefore still carry its own opcode here to be found under its own name.
#define MC_PSEUDO(number, id, name, category, encoded) \
    case MC_PSEUDO_##id:                               \
        return name;
#include "codegen/mcode/opcodes.inc"
        default:
            return nullptr;
    }
}

static void print(TZC_DUMPER* dumper, const char* text) {
    if (*text) tzcDumper_PrintStrSafe(dumper, "%s", text);
}

// Bit 0 is x and bit 3 is w, so mask 5 prints ".xz". The full mask prints nothing, while an empty
// one leaves a lone dot. The buffer holds the dot, four letters and the closing zero.
static void printWriteMask(TZC_DUMPER* dumper, uint32_t mask) {
    if (mask == NUR_ENABLE_XYZW) return;
    char text[6] = ".";
    uint32_t length = 1;
    for (uint32_t channel = 0; channel < 4; ++channel) {
        if (mask >> channel & 1) text[length++] = "xyzw"[channel];
    }
    print(dumper, text);
}

// The last letter stands for all that follow.
static void printSwizzle(TZC_DUMPER* dumper, uint32_t swizzle) {
    if (swizzle == kMcSwizzleXyzw) return;
    char text[6] = ".";
    for (uint32_t channel = 0; channel < 4; ++channel) {
        text[channel + 1] = "xyzw"[swizzle >> 2 * channel & 3];
    }
    // Swizzle 0x54 is first ".xyyy"; the loop cuts the last two letters and stops where y meets x,
    // which leaves ".xy". One letter stays in any case, so swizzle 0 gives ".x".
    for (uint32_t last = 4; last > 1 && text[last] == text[last - 1]; --last) text[last] = 0;
    print(dumper, text);
}

// MOVBIX is not among the operations of mcIsMemoryAccess, yet its offset shift and factor are
// printed as theirs are, and its destination has a prefix of its own.
static bool isMovbix(const TZC_MC_DECODED_INST* decoded) {
    return decoded->opcode == MC_OP_EXTENDED && decoded->subOpcode == MC_EXT_MOVBIX;
}

// Decides for destination and sources alike whether components appear as a range and register
// groups by their first and last numbers. Outside ZEMI the flag counts in memory accesses alone.
static bool hasRangeForm(const TZC_MC_DECODED_INST* decoded) {
    return decoded->opcode == MC_OP_ZEMI ||
           (mcIsMemoryAccess(decoded->opcode) && (decoded->control.memoryFlags & MC_MEM_ZEMI_MASK));
}

static void printMemoryModifiers(TZC_DUMPER* dumper, const TZC_MC_DECODED_INST* decoded) {
    const TZC_MC_INST_CONTROL& control = decoded->control;
    // MOVBIX comes through here too, hence the test. In the first word these two flags lie in bits
    // 6 and 7, which belong to the condition in instructions that have one.
    if (mcIsMemoryAccess(decoded->opcode)) {
        if (control.memoryFlags & MC_MEM_UNALIGNED_MASK) print(dumper, ".UA");
        if (control.memoryFlags & MC_MEM_BIG_ENDIAN_MASK) print(dumper, ".BE");
    }
    if (control.memoryFlags & MC_MEM_LOCAL_MASK) print(dumper, ".local");
    if (control.memoryFlags & MC_MEM_ZEMI_MASK) print(dumper, ".zemi");
    // Image accesses are left out, because in them kImageForm covers the bits of word 1 that hold
    // the shift and the factor elsewhere.
    if (isMovbix(decoded) || mcIsAny(decoded->opcode, MC_OP_LOAD, MC_OP_STORE, MC_OP_LOADP,
                                     MC_OP_STOREP, MC_PSEUDO_STORE, MC_PSEUDO_STOREP)) {
        if (control.offsetShift) tzcDumper_PrintStrSafe(dumper, ".ls%d", control.offsetShift);
        if (control.offsetTimes3) print(dumper, ".x3");
    }
}

static void printSpecificModifiers(TZC_DUMPER* dumper, const TZC_MC_DECODED_INST* decoded) {
    const TZC_MC_INST_CONTROL& control = decoded->control;
    switch (decoded->opcode) {
        case MC_OP_SELECT_MAP:
            tzcDumper_PrintStrSafe(dumper, ".rg%d", control.word1);
            if (control.word2) print(dumper, ".compSel");
            return;
        case MC_OP_ZEMI:
            // The width of 3 pads with blanks, not zeros: state 0x1F prints ".es 1F". The field
            // has nine bits and reaches 0x1FF, so three digits are enough.
            tzcDumper_PrintStrSafe(dumper, ".es%3X", control.zemiState);
            tzcDumper_PrintStrSafe(dumper, ".srcbin%d", control.sourceBin);
            return;
        case MC_OP_LOAD_ATTR:
        case MC_OP_STORE_ATTR:
        case MC_PSEUDO_STORE_ATTR:
            print(dumper, nameOf(kStageNames, control.stage));
            if (control.linear == 1) print(dumper, ".lnr");
            return;
        case MC_OP_PACK:
            if (control.word1) tzcDumper_PrintStrSafe(dumper, ".ss%d", control.word1);
            return;
        case MC_OP_EXTENDED:
            // MOVBIX, though EXTENDED, does not get here, since _tzcMC_DumpModifiers sends it to
            // printMemoryModifiers.
            if (decoded->subOpcode != MC_EXT_EMIT) return;
            if (control.restart) print(dumper, ".restart");
            if (!control.word2) print(dumper, ".JmpToEnd");
            return;
        default:
            // The opcode has to be asked as well, because bit 27 of the first word, where this
            // flag lies, is also the lowest bit of kSampler and of kRangeLast.
            if (mcHasInfX0To0(decoded->opcode) && control.infX0To0) print(dumper, ".infX0To0");
    }
}

extern "C" {

// A null name has to be caught here, because print reads the first character of its text.
static void _tzcMC_DumpOpcode(const TZC_MC_DECODED_INST* decoded, TZC_DUMPER* dumper) {
    const char* name = mcOpcodeName(decoded->opcode, decoded->subOpcode);
    if (name) print(dumper, name);
}

static void _tzcMC_DumpModifiers(const TZC_MC_CODEC* codec, const TZC_MC_DECODED_INST* decoded,
                                 TZC_DUMPER* dumper) {
    const TZC_MC_INST_CONTROL& control = decoded->control;
    if (codec->dual16) print(dumper, kThreadNames[control.thread]);
    print(dumper, nameOf(kConditionNames, control.condition));
    print(dumper, nameOf(kRoundingNames, control.rounding));
    if (!control.pack) print(dumper, ".pack");  // 1 is the normal form
    if (control.saturate) print(dumper, ".sat");
    if (control.skpHp) print(dumper, ".skpHp");
    if (control.denorm) print(dumper, ".denorm");
    if (control.endOfBlock) print(dumper, ".ebb");

    if (mcIsMemoryAccess(decoded->opcode) || isMovbix(decoded)) {
        printMemoryModifiers(dumper, decoded);
    } else {
        printSpecificModifiers(dumper, decoded);
    }

    // Single precision goes without saying, except where the type is what the operation is about.
    if (control.dataType != MC_TYPE_F32 ||
        mcIsAny(decoded->opcode, MC_OP_MOVAR, MC_OP_MOVAF, MC_OP_MOVAI, MC_OP_I2I, MC_OP_CONV,
                MC_OP_STORE, MC_PSEUDO_STORE, MC_OP_IMG_LOAD, MC_OP_IMG_LOAD_3D)) {
        print(dumper, nameOf(kTypeNames, control.dataType));
    }
}

static void _tzcMC_DumpDest(const TZC_MC_CODEC* codec, const TZC_MC_DECODED_INST* decoded,
                            char prefix, bool rangeForm, TZC_DUMPER* dumper) {
    const TZC_MC_DEST& dest = decoded->dest;
    // The last component is inclusive: first 2 and count 3 give {2, 4}. Without a range both
    // fields may be 0 and the sum wraps around, but then it is not printed.
    const uint32_t rangeLast = dest.rangeFirst + dest.rangeCount - 1;
    // With no register to show, the range or mask goes straight behind the name and its modifiers,
    // before any padding. For a plain store the mask tells which channels are stored.
    if (!decoded->hasDest) {
        if (rangeForm) {
            tzcDumper_PrintStrSafe(dumper, ".{%d, %d} ", dest.rangeFirst, rangeLast);
        } else if (dest.writeMask) {
            printWriteMask(dumper, dest.writeMask);
            print(dumper, " ");
        }
        return;
    }
    // The blank keeps name and register apart when the name and its modifiers already reach past
    // the column and padding adds nothing.
    print(dumper, " ");
    tzc::padToColumn(dumper, kDestColumn);
    tzcDumper_PrintStrSafe(dumper, "%c%u", prefix, dest.reg);
    // A vision instruction has the lower three bits of its sub-opcode where the relative field
    // lies otherwise, so mcDecodeDest reads no relative in that form.
    if (!rangeForm) print(dumper, nameOf(kRelativeNames, dest.relative));
    if (codec->dual16 && dest.highPrecision) print(dumper, ".hp");
    if (rangeForm) {
        tzcDumper_PrintStrSafe(dumper, ".{%d, %d}", dest.rangeFirst, rangeLast);
    } else {
        printWriteMask(dumper, dest.writeMask);
    }
    if (decoded->sourceCount) print(dumper, ", ");
}

static void dumpImmediate(const TZC_MC_SRC& src, TZC_DUMPER* dumper) {
    switch (src.immediateKind) {
        case MC_IMM_FLOAT:
            tzcDumper_PrintStrSafe(dumper, "%f", double{std::bit_cast<float>(src.value)});
            return;
        case MC_IMM_SIGNED:
            // The decoder hands over the 20 raw bits without extending the sign: -1 arrives as
            // 0xFFFFF, which %d alone would print as 1048575.
            tzcDumper_PrintStrSafe(dumper, "%d", mcSignedImmediate(src.value));
            return;
        case MC_IMM_UNSIGNED:
            tzcDumper_PrintStrSafe(dumper, "%u", src.value);
            return;
        default:
            tzcDumper_PrintStrSafe(dumper, "0x%X", src.value);
            return;
    }
}

// Null for other source types and for numbers without a name; the caller then falls back to a
// prefix and the number.
static const char* specialRegisterName(const TZC_MC_SRC& src) {
    if (src.type != MC_SRC_SPECIAL) return nullptr;
    switch (src.reg) {
        case 1:
            return "in_primitiveId";
        case 2:
            return "out_primitiveId";
        case 16:
            return "sampleid";
        case 17:
            return "samplepos";
        case 18:
            return "in_samplemask";
        default:
            return nullptr;
    }
}

static void _tzcMC_DumpSrc(const TZC_MC_CODEC* codec, const TZC_MC_SRC& src, bool rangeForm,
                           TZC_DUMPER* dumper) {
    // An immediate has to leave first: its bits fill the negate, absolute and swizzle fields, so
    // these say nothing about it as modifiers.
    if (src.type == MC_SRC_IMMEDIATE) return dumpImmediate(src, dumper);
    if (src.negate) print(dumper, "-");
    if (src.absolute) print(dumper, "|");
    if (const char* name = specialRegisterName(src)) {
        print(dumper, name);
        const bool isOfSample = src.reg >= 16;  // the others are single numbers
        if (isOfSample) printSwizzle(dumper, src.swizzle);
    } else {
        // In the range form one source can stand for several registers in a row: a pair at 4
        // prints r4-5, a block of four at 8 prints c8-11. In other forms the first number appears
        // alone.
        if (rangeForm && src.type == MC_SRC_TEMP_PAIR) {
            tzcDumper_PrintStrSafe(dumper, "r%u-%u", src.reg, src.reg + 1);
        } else if (rangeForm && src.type == MC_SRC_FOUR_UNIFORMS) {
            tzcDumper_PrintStrSafe(dumper, "c%u-%u", src.reg, src.reg + 3);
        } else {
            const char* prefix =
                src.type == MC_SRC_SAMPLER ? "s" : nameOf(kRegisterPrefixes, src.type);
            tzcDumper_PrintStrSafe(dumper, "%s%u", prefix, src.reg);
        }
        print(dumper, nameOf(kRelativeNames, src.relative));
        if (codec->dual16 && src.type != MC_SRC_TEMP) print(dumper, ".hp");
        printSwizzle(dumper, src.swizzle);
    }
    // The bar closes after the swizzle, so a source with both modifiers reads -|r3.x|.
    if (src.absolute) print(dumper, "|");
}

}  // extern "C"

static char destPrefix(const TZC_MC_DECODED_INST* decoded) {
    if (mcIsAny(decoded->opcode, MC_OP_MOVAR, MC_OP_MOVAF, MC_OP_MOVAI)) return 'a';
    return isMovbix(decoded) ? 'b' : 'r';
}

// False, with nothing printed, for an unknown instruction.
static bool printInst(const TZC_MC_CODEC* codec, const TZC_MC_INST* inst, uint32_t pc,
                      TZC_DUMPER* dumper) {
    TZC_MC_DECODED_INST decoded;
    if (!tzcMC_DecodeInst(codec, inst, &decoded)) return false;
    const bool rangeForm = hasRangeForm(&decoded);

    tzcDumper_PrintStrSafe(dumper, "%04u: ", pc);
    _tzcMC_DumpOpcode(&decoded, dumper);
    _tzcMC_DumpModifiers(codec, &decoded, dumper);
    _tzcMC_DumpDest(codec, &decoded, destPrefix(&decoded), rangeForm, dumper);
    for (uint32_t i = 0; i < decoded.sourceCount; ++i) {
        tzc::padToColumn(dumper, kSourceColumn + kSourceWidth * i);
        _tzcMC_DumpSrc(codec, decoded.sources[i], rangeForm, dumper);
        if (i + 1 < decoded.sourceCount) print(dumper, ", ");
    }
    tzc::padToColumn(dumper, kWordsColumn);
    tzcDumper_PrintStrSafe(dumper, "# 0x%08x 0x%08x 0x%08x 0x%08x", inst->word[0], inst->word[1],
                           inst->word[2], inst->word[3]);
    return true;
}

// Leaves the text in the dumper's buffer. The result is 0 even for an unknown instruction, so a
// caller can tell that case just by the missing text.
uint32_t tzcMC_DisassembleInst(const TZC_MC_CODEC* codec, const TZC_MC_INST* inst, uint32_t pc,
                               TZC_DUMPER* dumper) {
    printInst(codec, inst, pc, dumper);
    return 0;
}

uint32_t tzcMC_DumpInst(const TZC_MC_CODEC* codec, const TZC_MC_INST* inst, uint32_t pc,
                        TZC_DUMPER* dumper) {
    // The buffer is dumped only after a line was printed, so an unknown instruction does not
    // produce an empty line.
    if (printInst(codec, inst, pc, dumper)) tzcDumper_DumpBuffer(dumper);
    return 0;
}

void tzcMC_DumpInsts(const TZC_MC_INST* insts, uint32_t count, const ztHW_CAPS* hwConfig,
                     uint32_t dual16, TZC_DUMPER* dumper) {
    if (!insts || !count) return;
    TZC_MC_CODEC codec;
    tzcMC_BeginCodec(&codec, hwConfig, dual16, 1);
    // The pc counts unknown instructions too, though they print no line, so a gap in the numbers
    // shows where one stands.
    for (uint32_t pc = 0; pc < count; ++pc) tzcMC_DumpInst(&codec, &insts[pc], pc, dumper);
    tzcMC_EndCodec(&codec);
}
