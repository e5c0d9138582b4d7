// Prints operands.
#include "tzc/nur/operand.h"
#include "nur/code/intrinsics.h"
#include "nur/dump/text.h"
#include "nur/dump/value_format.h"
#include "nur/type/table.h"
#include "support/try.h"
#include "tzc/nur/dump.h"
#include "tzc/nur/function.h"

using namespace tzc;

namespace {

// Eight entries, with blanks where there is nothing to print, because suffixes() masks the
// precision with 7 before it looks here.
constexpr const char* kPrecisions[] = {"", ".lp", ".mp", ".hp", ".anyp", "", "", ""};
constexpr const char* kRoundings[] = {"", ".rte", ".rtz", ".rtp", ".rtn", "", ".gt", ".lt"};
// The modifier field has two readings. On a destination 1 means .sat, on a source it means .neg;
// modifier() picks the table by isDest.
constexpr const char* kDestModifiers[] = {"",      ".sat", ".sat0", ".sat1",
                                          ".isat", ".rte", ".rtz",  ".rtp"};
// The value works as three bits: 1 negates, 2 takes the absolute value, 4 multiplies by three. So
// 5 is .x3.neg and 6 is .x3.abs.
constexpr const char* kSourceModifiers[] = {"",    ".neg",    ".abs",    ".abs.neg",
                                            ".x3", ".x3.neg", ".x3.abs", ".x3.abs.neg"};
// Laid out like kSourceModifiers, but bit 2 conjugates instead of taking the absolute value: 3 is
// .conj.neg here and .abs.neg there.
constexpr const char* kComplexModifiers[] = {"",    ".neg",    ".conj",    ".conj.neg",
                                             ".x3", ".x3.neg", ".x3.conj", ".x3.conj.neg"};

// NUR_OPNDFLAG_HAS_HW_REG is left out on purpose, since suffixes() shows it as the register
// itself.
constexpr FlagText kOperandFlags[] = {
    {NUR_OPNDFLAG_T256_HI, "T256Hi "},
    {NUR_OPNDFLAG_T256_LO, "T256Lo "},
    {NUR_OPNDFLAG_5BIT_OFFSET, "5Bit_Offset "},
    {NUR_OPNDFLAG_UNIFORM_INDEX, "Uniform_Index "},
};

// Builds a set with one bit per operand kind, which is tested by shifting it right by the kind and
// taking the lowest bit. A kind of 32 or more does not fit in the word.
constexpr uint32_t kinds(std::initializer_list<uint32_t> list) {
    uint32_t set = 0;
    for (uint32_t kind : list) set |= 1u << kind;
    return set;
}

// These end with their text: no modifier, no channels.
constexpr uint32_t kPlainKinds = kinds({NUR_OPND_NONE, NUR_OPND_TEXLD, NUR_OPND_UNUSED});
// These may still carry a modifier, a rounding and a shift; only the precision and the swizzle or
// enable mask are left out.
constexpr uint32_t kKindsWithoutChannels =
    kinds({NUR_OPND_SAMPLER_INDEXING, NUR_OPND_PARAMETERS, NUR_OPND_LABEL, NUR_OPND_FUNCTION,
           NUR_OPND_INTRINSIC, NUR_OPND_IMMEDIATE, NUR_OPND_NAME});

// Prints one operand of one instruction.
class OperandPrinter {
  public:
    // Keeps the pointers without owning them, so the printer must not outlive the dumper, the
    // instruction or the operand. The instruction must be a real one, since functionOf needs it to
    // find the function in which symbol ids are looked up.
    OperandPrinter(TZC_DUMPER* dumper, const NUR_Inst* inst, const NUR_Operand* operand,
                   bool withQualifiers)
        : dumper_(dumper),
          inst_(inst),
          function_(functionOf(inst)),
          operand_(operand),
          withQualifiers_(withQualifiers) {}

    // Prints what the operand refers to, without modifiers or channels. Operands inside this one
    // go back through NUR_Operand_Dump with a printer of their own, so nesting must end somewhere.
    // An error may leave the text half written.
    TZC_ERR contents() const {
        switch (operand_->kind) {
            case NUR_OPND_NONE:
                printText(dumper_, "__none");
                return TZC_OK;
            case NUR_OPND_UNDEF:
                printText(dumper_, "__undef");
                return TZC_OK;
            case NUR_OPND_SYMBOL:
            case NUR_OPND_VIRREG:
            case NUR_OPND_SAMPLER_INDEXING:
                TZC_TRY(typeAndSymbol());
                return relativeIndex();
            case NUR_OPND_PARAMETERS:
                return arguments();
            case NUR_OPND_TEXLD:
                return texldModifiers();
            case NUR_OPND_ARRAY:
                return arrayAccess();
            case NUR_OPND_FIELD:
                return fieldAccess();
            case NUR_OPND_LABEL:
                // Labels and functions hold a record and not a name; the name comes from the
                // record's symbol id, looked up in the current function.
                return operand_->label ? symbol(operand_->label->symbolId) : TZC_ERR_FAILURE;
            case NUR_OPND_FUNCTION:
                return operand_->function ? symbol(operand_->function->symbolId) : TZC_ERR_FAILURE;
            case NUR_OPND_INTRINSIC:
                // The kind indexes the name table directly, so anything past the last intrinsic is
                // turned away first.
                if (operand_->intrinsic > NUR_INTRIN_LAST) return TZC_ERR_FAILURE;
                printText(dumper_, NUR_IntrinsicKindNames[operand_->intrinsic]);
                return TZC_OK;
            case NUR_OPND_IMMEDIATE:
                return immediate();
            case NUR_OPND_CONST: {
                // Looked up in the dumper's shader, not through the function as symbol ids are, so
                // dumper and instruction must belong to the same shader.
                const NUR_Const* constant = constantAt(dumper_->shader, operand_->constId);
                return constant ? NUR_Const_Dump(dumper_, constant) : TZC_ERR_FAILURE;
            }
            case NUR_OPND_UNUSED:
                printText(dumper_, "__unused");
                return TZC_OK;
            case NUR_OPND_VX_MODIFIER:
                tzcDumper_PrintStrSafe(dumper_, "<ZemiModifier>%#x", operand_->vxModifier);
                return TZC_OK;
            case NUR_OPND_SIZEOF:
            case NUR_OPND_OFFSETOF:
                printText(dumper_, operand_->kind == NUR_OPND_SIZEOF ? "SizeOf[" : "OffsetOf[");
                TZC_TRY(typeAndSymbol());
                printText(dumper_, "]");
                return TZC_OK;
            case NUR_OPND_NAME:
                printText(dumper_, textAt(dumper_->shader, operand_->nameId));
                return TZC_OK;
            // An unknown kind prints no text but counts as success, so the dump goes on to its
            // suffixes.
            default:
                return TZC_OK;
        }
    }

    // Follows contents() and is not called for kPlainKinds. The order is part of the text:
    // modifier, rounding, precision, channels, shift, and then, in a verbose dump only, the
    // register and the flags.
    void suffixes() const {
        printText(dumper_, modifier());
        printText(dumper_, kRoundings[operand_->rounding]);
        if (!(kKindsWithoutChannels >> operand_->kind & 1)) {
            if (!isOpenClKernel(dumper_->shader)) {
                printText(dumper_, kPrecisions[NUR_Operand_GetPrecision(operand_) & 7]);
            }
            // The swizzle field is an enable mask on a destination, where it says which channels
            // are written, and a channel selection on a source. The same bits therefore need
            // different printers.
            if (operand_->isDest) {
                (void)NUR_Enable_Dump(dumper_, operand_->swizzle);
            } else {
                (void)NUR_Swizzle_Dump(dumper_, operand_->swizzle);
            }
        }
        if (operand_->leftShift) tzcDumper_PrintStrSafe(dumper_, ".ls%d", operand_->leftShift);
        if (!dumper_->verbose) return;
        if (operand_->flags & NUR_OPNDFLAG_HAS_HW_REG) hwRegister();
        // Any flag besides HAS_HW_REG opens the brackets, even one that has no entry in
        // kOperandFlags.
        if (operand_->flags & ~uint32_t{NUR_OPNDFLAG_HAS_HW_REG}) {
            printText(dumper_, "< ");
            printFlags(dumper_, operand_->flags, kOperandFlags);
            printText(dumper_, ">");
        }
    }

  private:
    TZC_ERR type(uint64_t flags) const {
        const NUR_Type* type = typeAt(dumper_->shader, operand_->typeId);
        return type ? NUR_Type_DumpPrefix(dumper_, type, /*doIt=*/true, flags) : TZC_ERR_FAILURE;
    }

    TZC_ERR symbol(uint32_t id) const {
        const NUR_Symbol* symbol = NUR_Function_GetSymFromId(function_, id);
        return symbol ? NUR_Symbol_DumpDecl(dumper_, symbol, withQualifiers_, /*withLayout=*/false)
                      : TZC_ERR_FAILURE;
    }

    // The symbol is tested before the type is printed, so a missing one fails without leaving a
    // type behind.
    TZC_ERR typeAndSymbol() const {
        if (!operand_->symbol) return TZC_ERR_FAILURE;
        TZC_TRY(type(NUR_TYPEDUMP_OMIT_FLOAT));
        return NUR_Symbol_DumpDecl(dumper_, operand_->symbol, withQualifiers_,
                                   /*withLayout=*/false);
    }

    // An operand inside this one.
    TZC_ERR inner(const NUR_Operand* operand, bool withQualifiers) const {
        return operand ? NUR_Operand_Dump(dumper_, inst_, operand, withQualifiers)
                       : TZC_ERR_FAILURE;
    }

    // Prints the index as a sum in brackets and leaves it out altogether if there is nothing to
    // add. In loop mode with subIndex 2 and an immediate index of 3 the text is [al + 2 + 3].
    TZC_ERR relativeIndex() const {
        const bool isByRegister = isIndexedByRegister(operand_);
        // A constant index of 0 adds nothing and is not shown.
        const bool hasConstant = operand_->isImmediateIndex && operand_->index;
        const uint32_t mode = operand_->indexMode;
        if (!mode && !operand_->subIndex && !hasConstant) return TZC_OK;

        const char* separator = "";
        // Writes the separator of the previous round and sets the next one, so the first part gets
        // none, whichever part that is.
        const auto nextPart = [&] {
            printText(dumper_, separator);
            separator = " + ";
        };
        printText(dumper_, "[");
        if (mode == NUR_INDEX_LOOP || mode == NUR_INDEX_VERTEX) {
            nextPart();
            printText(dumper_, mode == NUR_INDEX_LOOP ? "al" : "vertexId");
        }
        if (operand_->subIndex) {
            nextPart();
            tzcDumper_PrintStrSafe(dumper_, "%u", operand_->subIndex);
        }
        if (hasConstant) {
            nextPart();
            tzcDumper_PrintStrSafe(dumper_, "%d", operand_->index);
        }
        if (isByRegister) {
            nextPart();
            const NUR_Symbol* index = symbolAt(dumper_->shader, indexSymbolId(operand_));
            if (!index) return TZC_ERR_FAILURE;
            TZC_TRY(NUR_Symbol_DumpDecl(dumper_, index, /*withQualifiers=*/false,
                                        /*withLayout=*/false));
            // The mode itself names the channel: NUR_INDEX_X gives x and NUR_INDEX_X + 2 gives z.
            // This needs the four register modes to be consecutive, in the order x, y, z, w.
            tzcDumper_PrintStrSafe(dumper_, ".%c", "xyzw"[mode - NUR_INDEX_X]);
        }
        printText(dumper_, "]");
        return TZC_OK;
    }

    TZC_ERR arguments() const {
        printText(dumper_, "[");
        // A null list prints as empty brackets, like a list with no arguments.
        if (NUR_Parameters* list = operand_->parameters) {
            for (uint32_t i = 0; i < list->count; ++i) {
                if (i) printText(dumper_, ", ");
                TZC_TRY(inner(list->args[i], withQualifiers_));
            }
        }
        printText(dumper_, "]");
        return TZC_OK;
    }

    TZC_ERR texldModifiers() const {
        const bool isLod = operand_->texldFlags & NUR_TEXLDFLAG_LOD;
        // The names follow the slot order of operand_->texld. The second slot has two uses, and
        // only the LOD flag tells them apart.
        const char* const names[NUR_TEXLD_SLOT_COUNT] = {
            "bias",  isLod ? "lod" : "fetchms", "dpdx", "dpdy", "gather_comp", "gather_refZ",
            "offset"};
        for (uint32_t slot = 0; slot < NUR_TEXLD_SLOT_COUNT; ++slot) {
            // An empty slot is normal and skipped, so each printed modifier carries its slot's
            // name, as in [bias, ...].
            if (!operand_->texld[slot]) continue;
            tzcDumper_PrintStrSafe(dumper_, "[%s, ", names[slot]);
            TZC_TRY(inner(operand_->texld[slot], /*withQualifiers=*/false));
            printText(dumper_, "] ");
        }
        return TZC_OK;
    }

    TZC_ERR arrayAccess() const {
        // The element type is shown only along with qualifiers. The base inherits them from this
        // operand, while the indexes ask for none.
        if (withQualifiers_) {
            TZC_TRY(type(/*flags=*/0));
        }
        TZC_TRY(inner(operand_->base, withQualifiers_));
        // One link per dimension, printed in list order, which gives base[i][j] for two links.
        for (const NUR_OperandLink* cell = operand_->indexList; cell; cell = cell->next) {
            printText(dumper_, "[");
            TZC_TRY(inner(cell->operand, /*withQualifiers=*/false));
            printText(dumper_, "]");
        }
        return TZC_OK;
    }

    TZC_ERR fieldAccess() const {
        if (withQualifiers_) {
            TZC_TRY(type(NUR_TYPEDUMP_OMIT_FLOAT));
        }
        TZC_TRY(inner(operand_->base, withQualifiers_));
        printText(dumper_, "->");
        // The field is a symbol id and no operand, so it is looked up in the function and not
        // printed through inner().
        return symbol(operand_->fieldId);
    }

    TZC_ERR immediate() const {
        if (operand_->flags & NUR_OPNDFLAG_5BIT_OFFSET) {
            packedOffsets(operand_->immediate);
            return TZC_OK;
        }
        TZC_TRY(type(NUR_TYPEDUMP_OMIT_FLOAT));
        // For a type that is not built in there is no known component format, so only the type
        // prefix is printed.
        if (!isBuiltinType(operand_->typeId)) return TZC_OK;
        const uint32_t scalar = builtinType(operand_->typeId).componentTypeId;
        // Both halves are handed over, low word first; the format of the scalar type decides how
        // they are read.
        const uint32_t value[] = {operand_->immediate, operand_->immediateHigh};
        return NUR_Dump_Values(dumper_, value, valueFormat(scalar), builtinType(scalar).flags);
    }

    // Splits the word into signed fields of five bits, lowest first. The first two are always
    // shown, the third and fourth only while set bits remain. 0x3E1 gives 1 from the low five bits
    // and -1 from the next five, then nothing is left: offset: <1, -1>.
    void packedOffsets(uint32_t bits) const {
        constexpr uint32_t kWidth = 5;
        printText(dumper_, "offset: <");
        for (uint32_t i = 0; i < 4 && (i < 2 || bits); ++i, bits >>= kWidth) {
            // Moving the field to the top of the word and back copies its highest bit downwards,
            // so 31 becomes -1 and 16 becomes -16.
            const int32_t field = static_cast<int32_t>(bits << (32 - kWidth)) >> (32 - kWidth);
            tzcDumper_PrintStrSafe(dumper_, "%s%d", i ? ", " : "", field);
        }
        printText(dumper_, ">");
    }

    const char* modifier() const {
        if (operand_->isDest) return kDestModifiers[operand_->modifier];
        // A range test, so the complex opcodes must stay together between NUR_OP_CMAD and
        // NUR_OP_CSUBCJ.
        const bool isComplex = inst_->opcode >= NUR_OP_CMAD && inst_->opcode <= NUR_OP_CSUBCJ;
        return (isComplex ? kComplexModifiers : kSourceModifiers)[operand_->modifier];
    }

    void hwRegister() const {
        constexpr const char* kSpecial[] = {"insId", "vxId",    "face", "a0",  "b0",     "al",
                                            "nxpc",  "msdepth", "sPos", "sId", "smaskIn"};
        const uint32_t number = operand_->hwRegister;
        const uint32_t channel = operand_->hwChannel;
        printText(dumper_, "{");
        // Numbers below NUR_HWREG_FIRST_SPECIAL are general registers: 5 with channel 2 prints
        // {r5.<2}. From there on the distance to the first special one indexes kSpecial, and past
        // its end the braces stay empty.
        if (number < NUR_HWREG_FIRST_SPECIAL) {
            tzcDumper_PrintStrSafe(dumper_, "r%d.<%d", number, channel);
        } else if (number - NUR_HWREG_FIRST_SPECIAL < std::size(kSpecial)) {
            tzcDumper_PrintStrSafe(dumper_, "%s.<%d", kSpecial[number - NUR_HWREG_FIRST_SPECIAL],
                                   channel);
        }
        printText(dumper_, "} ");
    }

    TZC_DUMPER* dumper_;
    // Passed on to inner operands and read for its opcode, which decides between the plain and the
    // complex modifiers.
    const NUR_Inst* inst_;
    const NUR_Function* function_;
    const NUR_Operand* operand_;
    // True for a destination even if the caller asked for none; array, field and argument operands
    // hand it down.
    bool withQualifiers_;
};

}  // namespace

TZC_ERR NUR_Operand_Dump(TZC_DUMPER* dumper, const NUR_Inst* inst, const NUR_Operand* operand,
                         uint32_t withQualifiers) {
    // Nested operands come through here as well, so each of them shows its own id.
    if (dumper->printOperandIds) tzcDumper_PrintStrSafe(dumper, "[id:%d] ", operand->id);
    // The bit means something else on modifiers of a texture load, which are never a destination.
    const bool isDest = operand->kind != NUR_OPND_TEXLD && operand->isDest;
    const OperandPrinter printer(dumper, inst, operand, isDest || withQualifiers);
    TZC_TRY(printer.contents());
    // Must follow contents(), as the suffixes are attached to the text printed there.
    if (!(kPlainKinds >> operand->kind & 1)) printer.suffixes();
    return TZC_OK;
}
