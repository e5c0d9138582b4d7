// Reads operands and the values in them.
#include <algorithm>
#include <bit>
#include <limits>

#include "bed/half.h"
#include "bed/nur/text/reader.h"
#include "nur/type/table.h"
#include "nur/views.h"

using namespace tzc;

namespace {

// One to four letters out of xyzw, repeated or in any order: "wzyx" and "xx" pass, while "x3"
// fails on its digit and stays free for the modifier of that name. Whether an order fits a
// destination is decided later, in setChannels.
bool isChannels(const std::string& word) {
    return !word.empty() && word.size() <= NUR_CHANNEL_COUNT &&
           word.find_first_not_of("xyzw") == word.npos;
}
// The place of the letter, x being 0 and w being 3. The letter must have passed isChannels:
// another one would give the cast npos, which setChannels would then use as a shift count.
uint32_t channelOf(char letter) {
    return static_cast<uint32_t>(std::string_view("xyzw").find(letter));
}

// The id is tested first, so that builtinType is asked about built-in types alone; arrays and
// structs answer false.
bool isScalarOrVector(uint32_t typeId) {
    return isBuiltinType(typeId) && (builtinType(typeId).kind == NUR_TYPEKIND_SCALAR ||
                                     builtinType(typeId).kind == NUR_TYPEKIND_VECTOR);
}

}  // namespace

// Makes an operand in the function whose body is being read, so function_ must be set. A failure
// ends the reading through check.
NUR_Operand* ShaderReader::newOperand() {
    NUR_Operand* operand;
    check(NUR_Function_NewOperand(function_->record, &operand), "making an operand");
    return operand;
}

// Picks the form by what stands first and fills the operand in place. The fixed marks are tried
// before a type, and a type before a value or a name. isDest must be settled beforehand, since the
// suffixes and channels are read differently for a destination.
void ShaderReader::readOperand(NUR_Operand* operand) {
    if (scan_.accept("@")) {
        const std::string name = scan_.dottedName();
        // All heads are in functions_ before the first body is read, so a call may name a function
        // that stands further down in the text.
        for (const Function& function : functions_) {
            const NUR_Symbol* symbol = symbolAt(shader_.get(), function.record->symbolId);
            if (name == textAt(shader_.get(), symbol->nameId)) {
                NUR_Operand_SetFunction(operand, function.record);
                return;
            }
        }
        scan_.fail("no function '" + name + "'");
    }
    if (scan_.peek() == '[') return readBrackets(operand);
    if (scan_.accept("offset: <")) return readPackedOffsets(operand);
    if (scan_.accept("<ZemiModifier>")) {
        operand->kind = NUR_OPND_VX_MODIFIER;
        operand->payload = scan_.number().integer;
        return;
    }
    if (scan_.accept("__undef")) {
        // The channels that readSuffixes returns are dropped here; precision and the other
        // suffixes still land in the operand.
        readSuffixes(operand);
        return;
    }
    // The type is optional, and readType puts the position back when there is none. With "(" right
    // behind it, it opens a constant; otherwise it is handed on and overrides the type that would
    // be inferred.
    const std::optional<uint32_t> typeId = readType();
    if (typeId && scan_.peekHere() == '(') {
        NUR_Operand_SetConst(operand, *typeId, readConstant(*typeId));
        setChannels(operand, readSuffixes(operand));
        return;
    }
    const std::string word = scan_.peekWord();
    // The minus sign is tested by itself for "-inf" and "-nan". The four words are values wherever
    // an operand may stand, so a symbol of such a name is not reached from here.
    const bool isValue = scan_.atNumber() || scan_.peek() == '-' || word == "true" ||
                         word == "false" || word == "inf" || word == "nan";
    if (isValue) {
        readImmediate(operand, typeId);
    } else {
        readSymbolOperand(operand, typeId);
    }
}

// The arguments of a call, or the modifiers of a texture load.
void ShaderReader::readBrackets(NUR_Operand* operand) {
    // Modifiers are tried first, because both forms open with a bracket. One match makes the whole
    // operand a chain of modifiers, and each further bracket in the line must then be one too.
    if (readTexldModifier(operand)) {
        while (scan_.moreInLine() && scan_.peekHere() == '[') {
            if (!readTexldModifier(operand)) scan_.fail("expected a modifier of the texture load");
        }
        return;
    }
    // The arguments are collected before the list is made, as the list needs their number. Each
    // one goes through readOperand again, so it may take any form of an operand; "[]" gives an
    // empty list.
    std::vector<NUR_Operand*> args;
    scan_.expect("[");
    while (!scan_.accept("]")) {
        if (!args.empty()) scan_.expect(",");
        args.push_back(newOperand());
        readOperand(args.back());
    }
    NUR_Parameters* list;
    check(NUR_Function_NewParameters(function_->record, static_cast<uint32_t>(args.size()), &list),
          "making the arguments");
    // The new list comes with operands of its own. Each is given back to the function before the
    // one that was read takes its slot.
    for (size_t i = 0; i < args.size(); ++i) {
        (void)NUR_Function_FreeOperand(function_->record, list->args[i]);
        list->args[i] = args[i];
    }
    NUR_Operand_SetParameters(operand, list);
}

// Takes one "[name, value]" and hands the value to the setter of that name. Without a match it
// returns false with the position back at the bracket, so that readBrackets can read the same text
// as arguments.
bool ShaderReader::readTexldModifier(NUR_Operand* operand) {
    constexpr struct {
        const char* name;
        void (*set)(NUR_Operand*, NUR_Operand*);
    } kModifiers[] = {
        {"bias", NUR_Operand_SetTexldBias},
        {"lod", NUR_Operand_SetTexldLod},
        {"fetchms", NUR_Operand_SetTexldFetchMS},
        {"dpdx", NUR_Operand_SetTexldGradientDx},
        {"dpdy", NUR_Operand_SetTexldGradientDy},
        {"gather_comp", NUR_Operand_SetTexldGatherComp},
        {"gather_refZ", NUR_Operand_SetTexldGatherRefZ},
        {"offset", NUR_Operand_SetTexldOffset},
    };
    const size_t start = scan_.position();
    scan_.expect("[");
    for (const auto& [name, set] : kModifiers) {
        // The comma is part of the test: "[lod]" is an argument list with the symbol lod. A failed
        // try may have taken the name already, hence the way back to this position before the next
        // entry.
        const size_t word = scan_.position();
        if (scan_.accept(name) && scan_.accept(",")) {
            NUR_Operand* value = newOperand();
            readOperand(value);
            scan_.expect("]");
            set(operand, value);
            return true;
        }
        scan_.moveTo(word);
    }
    scan_.moveTo(start);
    return false;
}

// Looks in the function first, so a parameter or local variable hides a symbol of the shader with
// the same name. Null when neither knows it; function_ must be set.
NUR_Symbol* ShaderReader::find(std::string_view name) {
    if (const auto local = function_->symbols.find(name); local != function_->symbols.end()) {
        return NUR_Function_GetSymFromId(function_->record, local->second);
    }
    auto global = symbols_.find(name);
    // Dumps leave out the block of the built-in inputs.
    if (global == symbols_.end()) global = symbols_.find("gl_in." + std::string(name));
    return global == symbols_.end() ? nullptr : symbolAt(shader_.get(), global->second);
}

// A name may have dots in it, and channels and modifiers may follow: the longest one that is known.
NUR_Symbol* ShaderReader::readSymbolName() {
    const bool isQuoted = scan_.peek() == '"';
    // The end of a shortened name is counted from here, so this must be the position of its first
    // letter.
    const size_t start = scan_.position();
    const std::string text = scan_.dottedName();
    // Cuts the last part off until a name is known. For "a.b.x" with a known "a.b", the second
    // round finds it and moves to three letters behind the start, which leaves ".x" to
    // readSuffixes.
    for (std::string name = text;; name.resize(name.rfind('.'))) {
        if (NUR_Symbol* symbol = find(name)) {
            if (!isQuoted) scan_.moveTo(start + name.size());
            return symbol;
        }
        // The dots in a quoted name belong to it, so such a name is tried once, as a whole.
        if (isQuoted || name.find('.') == name.npos) break;
    }
    // For a plain name the message gives the part before the first dot, since the rest may have
    // been meant as channels or modifiers.
    scan_.fail("no symbol '" + text.substr(0, isQuoted ? text.npos : text.find('.')) + "'");
}

// Reads the "(5)" behind "temp". The register belongs to the shader, not to the function, so the
// same number in two functions gives one symbol.
NUR_Symbol* ShaderReader::readRegister(uint32_t typeId) {
    scan_.expect("(");
    const uint32_t number = readInt();
    scan_.expect(")");
    // The type counts at the first mention alone: a register that exists is returned as it is,
    // whatever type stands before it this time.
    if (NUR_Symbol* reg = NUR_Shader_FindVirRegSymbol(shader_.get(), number)) return reg;
    uint32_t id;
    check(NUR_Shader_AddSymbol(shader_.get(), NUR_SYM_VIRREG, number, &type(typeId),
                               NUR_STORAGE_NONE, &id),
          "adding the register");
    symbolAt(shader_.get(), id)->precision = NUR_PRECISION_HIGH;
    return symbolAt(shader_.get(), id);
}

// Reads a variable or register with its index and suffixes. The order matters: the index and the
// channels narrow the type, setChannels needs the final type, and nameRegister needs the index.
void ShaderReader::readSymbolOperand(NUR_Operand* operand, std::optional<uint32_t> typeId) {
    // Qualifiers before the name are taken so that the name can be reached; they have no effect on
    // the operand.
    for (Declaration ignored; readQualifier(ignored);) continue;
    const size_t start = scan_.position();
    // "temp" means a register just when a parenthesis follows. Otherwise the position goes back,
    // and a variable called temp is read by its name.
    const bool isRegister = scan_.accept("temp") && scan_.peekHere() == '(';
    if (!isRegister) scan_.moveTo(start);
    const NUR_Symbol* symbol =
        isRegister ? readRegister(typeId.value_or(NUR_TYPE_FLOAT)) : readSymbolName();

    uint32_t partId = symbol->typeId;
    NUR_Operand_SetSymbolWithType(operand, function_->record, symbol->id, partId);
    // An index removes one level when the text gives no type: an array becomes its element, a
    // matrix its row. Both tests look at the whole type, so an array of matrices gives a matrix
    // and not a row.
    if (readIndex(operand) && !typeId) {
        const NUR_Type& whole = type(partId);
        if (whole.kind == NUR_TYPEKIND_ARRAY) partId = whole.baseTypeId;
        if (whole.kind == NUR_TYPEKIND_MATRIX) partId = builtinType(partId).rowTypeId;
        if (whole.kind == NUR_TYPEKIND_STRUCT) scan_.fail("the part of a struct needs its type");
    }
    const std::string channels = readSuffixes(operand);
    // Channels narrow the inferred type to their number: ".xy" on four components gives a type of
    // two. With as many channels as components, as in ".wzyx" on four, the type stays as it is.
    if (!channels.empty() && !typeId && isScalarOrVector(partId)) {
        const auto count = static_cast<uint32_t>(channels.size());
        const NUR_BuiltinTypeInfo& info = builtinType(partId);
        if (count != info.componentCount) {
            partId = NUR_TypeId_ComposeNonOpaqueType(info.componentTypeId, count, 1);
        }
    }
    operand->typeId = typeId.value_or(partId);
    setChannels(operand, channels);
    if (isExpanded()) nameRegister(operand);
}

// Once variables have registers, operands name these.
void ShaderReader::nameRegister(NUR_Operand* operand) {
    // Symbols that are no variables, have no registers or are flagged to have none keep their
    // name.
    const NUR_Symbol* variable = operand->symbol;
    if (variable->kind != NUR_SYM_VARIABLE || !variable->endVirReg ||
        variable->flags & NUR_SYMFLAG_NO_VIRREG) {
        return;
    }
    uint32_t number = variable->firstVirReg;
    // A fixed index is added to the register's number and then cleared, or it would count twice.
    // With registers 8 to 11, so an endVirReg of 12, index 3 gives register 11 and index 4 fails
    // below.
    if (operand->isImmediateIndex) {
        number += operand->index;
        NUR_Operand_SetRelIndexingImmed(operand, 0);
        operand->isImmediateIndex = 0;
    }
    if (number >= variable->endVirReg) scan_.fail("the index is behind the variable");
    operand->symbol = NUR_Shader_FindVirRegSymbol(shader_.get(), number);
}

// Reads terms joined by "+": numbers, a loop or vertex mode, or a symbol with a channel. False,
// with nothing taken, when no bracket stands here.
bool ShaderReader::readIndex(NUR_Operand* operand) {
    if (!scan_.acceptHere("[")) return false;
    std::vector<int32_t> numbers;
    do {
        if (scan_.atNumber()) {
            numbers.push_back(readInt());
        } else if (scan_.accept("al")) {
            operand->indexMode = NUR_INDEX_LOOP;
        } else if (scan_.accept("vertexId")) {
            operand->indexMode = NUR_INDEX_VERTEX;
        } else {
            // This operand is a scratch one, of which the symbol's id and the first channel are
            // kept. It must start out zeroed, as readSuffixes adds to the fields it finds and a
            // set isDest would give no swizzle.
            NUR_Operand index = {};
            readSymbolOperand(&index, std::nullopt);
            if (index.symbol->id & NUR_ID_LOCAL) {
                scan_.fail("an index must be a variable or register of the shader");
            }
            NUR_Operand_SetRelIndexing(operand, index.symbol->id);
            // The modes of the four channels follow each other: "i.z" has channel 2 first and
            // gives NUR_INDEX_X + 2.
            operand->indexMode = NUR_INDEX_X + nurSwizzleChannel(index.swizzle, 0);
        }
    } while (scan_.accept("+"));
    scan_.expect("]");

    // The register inside the element comes first; alone it stands only beside a mode.
    if (numbers.size() > 2) scan_.fail("an index has two numbers at most");
    // "[2 + 5]" gives subIndex 2 and index 5. "[3 + i.x]" has a mode, so 3 is the subIndex, while
    // "[3]" alone is the index. This needs indexMode to be 0 before readIndex starts.
    if (numbers.size() == 2 || (numbers.size() == 1 && operand->indexMode)) {
        operand->subIndex = numbers.front();
        numbers.erase(numbers.begin());
    }
    if (!numbers.empty()) NUR_Operand_SetRelIndexingImmed(operand, numbers.front());
    return true;
}

std::string ShaderReader::readSuffixes(NUR_Operand* operand) {
    struct Entry {
        const char* word;
        uint32_t value;
    };
    // Each value in these tables must differ from 0, because valueOf returns 0 for a word that is
    // not in the table.
    constexpr Entry kPrecisions[] = {{"lp", NUR_PRECISION_LOW},
                                     {"mp", NUR_PRECISION_MEDIUM},
                                     {"hp", NUR_PRECISION_HIGH},
                                     {"anyp", NUR_PRECISION_ANY}};
    constexpr Entry kRoundings[] = {{"rte", NUR_ROUND_RTE}, {"rtz", NUR_ROUND_RTZ},
                                    {"rtp", NUR_ROUND_RTP}, {"rtn", NUR_ROUND_RTN},
                                    {"gt", NUR_ROUND_GT},   {"lt", NUR_ROUND_LT}};
    // "conj" shares its value with "abs", so the two set the same bit and count alike for the
    // order.
    constexpr Entry kSourceModifiers[] = {{"neg", NUR_SRCMOD_NEG},
                                          {"abs", NUR_SRCMOD_ABS},
                                          {"conj", NUR_SRCMOD_ABS},
                                          {"x3", NUR_SRCMOD_X3}};
    constexpr Entry kDestModifiers[] = {{"sat", NUR_DSTMOD_SAT},
                                        {"sat0", NUR_DSTMOD_SAT0},
                                        {"sat1", NUR_DSTMOD_SAT1},
                                        {"isat", NUR_DSTMOD_INT_SAT}};
    const auto valueOf = [](const auto& entries, const std::string& word) {
        const auto found = std::find_if(std::begin(entries), std::end(entries),
                                        [&](const Entry& entry) { return word == entry.word; });
        return found == std::end(entries) ? 0 : found->value;
    };

    std::string channels;
    // The suffixes may come in any order. A second set of channels, precision or rounding replaces
    // the first.
    while (scan_.acceptHere(".")) {
        const std::string word = scan_.word();
        if (isChannels(word)) {
            channels = word;
        } else if (const uint32_t precision = valueOf(kPrecisions, word)) {
            operand->precision = precision;
        } else if (const uint32_t rounding = valueOf(kRoundings, word)) {
            operand->rounding = rounding;
        } else if (word.size() == 3 && word.starts_with("ls")) {
            // The digit is turned into its number: "ls3" gives '3' - '0', which is 3.
            operand->leftShift = word[2] - '0';
        } else if (operand->isDest && valueOf(kDestModifiers, word)) {
            // A destination holds one modifier, so a later one replaces it; those of a source are
            // joined below.
            operand->modifier = valueOf(kDestModifiers, word);
        } else if (!operand->isDest && valueOf(kSourceModifiers, word)) {
            const uint32_t modifier = valueOf(kSourceModifiers, word);
            // The first of neg and abs fixes the order. ".neg.abs" gives NEG_FIRST and both bits;
            // x3 is left out, so ".x3.abs.neg" still gives ABS_FIRST. Whether an order remains is
            // settled after the loop.
            if (!operand->modifierOrder && modifier != NUR_SRCMOD_X3) {
                operand->modifierOrder =
                    modifier == NUR_SRCMOD_ABS ? NUR_MODORDER_ABS_FIRST : NUR_MODORDER_NEG_FIRST;
            }
            operand->modifier |= modifier;
        } else {
            scan_.fail("no modifier '" + word + "' here");
        }
    }
    // The order matters only between the two.
    constexpr uint32_t kBoth = NUR_SRCMOD_NEG | NUR_SRCMOD_ABS;
    if ((operand->modifier & kBoth) != kBoth) operand->modifierOrder = NUR_MODORDER_NONE;
    if (scan_.acceptHere("{")) readBraces(operand);
    if (scan_.moreInLine() && scan_.acceptHere("<")) readOperandFlags(operand);
    return channels;
}

// The hardware register, one for each thread of a dual-16 shader, or how a matrix lies in memory.
void ShaderReader::readBraces(NUR_Operand* operand) {
    // The place in this list is added to NUR_HWREG_FIRST_SPECIAL, so the list must keep the order
    // of the register numbers: "face" is the third and gives the first special number plus 2.
    constexpr const char* kSpecial[] = {"insId", "vxId",    "face", "a0",  "b0",     "al",
                                        "nxpc",  "msdepth", "sPos", "sId", "smaskIn"};
    if (scan_.accept("matrix")) {
        const int32_t stride = readInt();
        const bool isRowMajor = scan_.accept("row_major");
        // Column-major is what holds without a word; the word is merely taken when it stands
        // there.
        if (!isRowMajor) scan_.accept("column_major");
        nurOperandSetMatrixLayout(operand, stride,
                                  isRowMajor ? NUR_LAYOUT_ROW_MAJOR : NUR_LAYOUT_COLUMN_MAJOR);
        scan_.expect("}");
        return;
    }
    // Reads one place: "r3.<0" gives register 3 and channel 0. The special names are looked up
    // before the form of an r with digits.
    const auto readPlace = [&](uint32_t& reg, uint32_t& channel) {
        const std::string name = scan_.word();
        const auto special = std::find(std::begin(kSpecial), std::end(kSpecial), name);
        if (special != std::end(kSpecial)) {
            reg = NUR_HWREG_FIRST_SPECIAL + static_cast<uint32_t>(special - kSpecial);
        } else if (name.size() > 1 && name[0] == 'r' &&
                   name.find_first_not_of("0123456789", 1) == name.npos) {
            reg = std::stoul(name.substr(1));
        } else {
            scan_.fail("expected a hardware register, as in r3.<0");
        }
        scan_.expect(".<");
        channel = readInt();
    };
    uint32_t reg, channel;
    readPlace(reg, channel);
    operand->hwRegister = reg;
    operand->hwChannel = channel;
    operand->flags |= NUR_OPNDFLAG_HAS_HW_REG;
    // A second place is optional and fills the high fields; without it they stay as they were.
    if (!scan_.accept("}")) {
        readPlace(reg, channel);
        operand->hwHighRegister = reg;
        operand->hwHighChannel = channel;
        scan_.expect("}");
    }
}

// The opening "<" has been taken by readSuffixes. The words add up in any order until ">", and
// "<>" sets nothing.
void ShaderReader::readOperandFlags(NUR_Operand* operand) {
    while (!scan_.accept(">")) {
        const std::string word = scan_.word();
        if (word == "T256Hi") {
            operand->flags |= NUR_OPNDFLAG_T256_HI;
        } else if (word == "T256Lo") {
            operand->flags |= NUR_OPNDFLAG_T256_LO;
        } else if (word == "Uniform_Index") {
            operand->flags |= NUR_OPNDFLAG_UNIFORM_INDEX;
        } else {
            scan_.fail("no operand flag '" + word + "'");
        }
    }
}

// Turns the named channels into the mask of a destination or the swizzle of a source. Without
// names the type decides, so typeId, isDest and the symbol must be set before the call.
void ShaderReader::setChannels(NUR_Operand* operand, const std::string& channels) {
    const bool isBlock =
        operand->kind == NUR_OPND_SYMBOL &&
        (operand->symbol->kind == NUR_SYM_UBO || operand->symbol->kind == NUR_SYM_BUFFER);
    // This relies on the order of the type kinds, where scalars, vectors and matrices come no
    // later than NUR_TYPEKIND_MATRIX.
    const bool isPlain =
        isBuiltinType(operand->typeId) && builtinType(operand->typeId).kind <= NUR_TYPEKIND_MATRIX;
    if (operand->isDest) {
        uint32_t enable = NUR_ENABLE_XYZW;
        if (isPlain) enable = NUR_TypeId_Conv2Enable(operand->typeId);
        if (!channels.empty()) enable = 0;
        for (char letter : channels) {
            const uint32_t bit = 1u << channelOf(letter);
            // ".xz" sets bit 1, then 4, and gives 5. In ".zx" the mask is 4 when bit 1 comes, so
            // it fails; a repeated letter fails as well, because its bit equals the mask or lies
            // below it.
            if (enable >= bit) scan_.fail("a destination names its channels in order");
            enable |= bit;
        }
        NUR_Operand_SetEnable(operand, enable);
        return;
    }
    uint32_t swizzle = NUR_SWIZZLE_XYZW;
    if (isPlain) swizzle = NUR_TypeId_Conv2Swizzle(operand->typeId);
    if (isBlock) swizzle = NUR_SWIZZLE_XXXX;
    for (uint32_t i = 0; i < NUR_CHANNEL_COUNT && !channels.empty(); ++i) {
        // The last named channel fills the rest: ".xy" becomes x, y, y, y and ".x" becomes four
        // times x.
        const char letter = channels[std::min<size_t>(i, channels.size() - 1)];
        swizzle = nurSwizzleSetChannel(swizzle, i, channelOf(letter));
    }
    NUR_Operand_SetSwizzle(operand, swizzle);
}

// ---------------------------------------------------------------- values

void ShaderReader::readValue(uint32_t scalarTypeId, uint32_t* words) {
    // The second word is written for whole numbers of eight bytes alone, so callers hand in zeroed
    // words with room for two where those may occur.
    if (scalarTypeId == NUR_TYPE_BOOL) {
        words[0] = scan_.accept("true");
        if (!words[0] && !scan_.accept("false")) scan_.fail("expected true or false");
        return;
    }
    if (!(builtinType(scalarTypeId).flags & NUR_BUILTIN_FLOAT)) {
        const TextNumber number = scan_.number();
        if (number.isFloat) scan_.fail("expected a whole number");
        words[0] = static_cast<uint32_t>(number.integer);
        // The low half comes first: 4294967298 gives the words 2 and 1. Narrower types keep the
        // low 32 bits, so -1 is stored as all ones.
        if (builtinType(scalarTypeId).byteSize == 8) {
            words[1] = static_cast<uint32_t>(number.integer >> 32);
        }
        return;
    }
    double value;
    if (scan_.atNumber()) {
        value = scan_.number().value;
    } else {
        // A sign before digits is part of the number; this one belongs to "inf" or "nan".
        const double sign = scan_.accept("-") ? -1 : 1;
        if (scan_.accept("inf")) {
            value = sign * std::numeric_limits<double>::infinity();
        } else if (scan_.accept("nan")) {
            value = sign * std::numeric_limits<double>::quiet_NaN();
        } else {
            scan_.fail("expected a number");
        }
    }
    words[0] = std::bit_cast<uint32_t>(static_cast<float>(value));
    // Bits in brackets replace the value, because a printed decimal may be rounded and a nan has
    // many bit patterns.
    if (scan_.acceptHere("[")) {
        words[0] = scan_.hexDigits();
        scan_.expect("]");
    }
}

void ShaderReader::readImmediate(NUR_Operand* operand, std::optional<uint32_t> typeId) {
    // Without a type the literal itself tells it. A number is read once to see its form, then the
    // position goes back for readValue. The float test comes last and wins over the unsigned one.
    if (!typeId) {
        const size_t start = scan_.position();
        if (scan_.atNumber()) {
            const TextNumber number = scan_.number();
            typeId = NUR_TYPE_INT;
            if (number.isUnsigned) typeId = NUR_TYPE_UINT;
            if (number.isFloat) typeId = NUR_TYPE_FLOAT;
            scan_.moveTo(start);
        } else {
            const char first = scan_.peek();
            typeId = NUR_TYPE_FLOAT;
            if (first == 't' || first == 'f') typeId = NUR_TYPE_BOOL;
        }
    }
    if (!isScalarOrVector(*typeId)) scan_.fail("no value has this type");
    // The second word stays 0 for types of up to four bytes, and so does immediateHigh.
    uint32_t words[2] = {};
    readValue(builtinType(*typeId).componentTypeId, words);
    NUR_Operand_SetImmediate(operand, *typeId, words[0]);
    operand->immediateHigh = words[1];
    // There is one value even for a vector, so each component reads the x channel. Channels named
    // behind the value are dropped.
    NUR_Operand_SetSwizzle(operand, NUR_SWIZZLE_XXXX);
    readSuffixes(operand);
}

void ShaderReader::readPackedOffsets(NUR_Operand* operand) {
    uint32_t bits = 0;
    for (uint32_t i = 0; !scan_.accept(">"); ++i) {
        if (i) scan_.expect(",");
        // Each offset takes five bits, the first one the lowest. 1 and -2 give 1 | 30 << 5, which
        // is 961; without the mask the sign bits of -2 would spill into the fields above.
        bits |= (static_cast<uint32_t>(readInt()) & 0x1f) << (5 * i);
    }
    NUR_Operand_SetImmediateInt(operand, static_cast<int32_t>(bits));
    operand->flags |= NUR_OPNDFLAG_5BIT_OFFSET;
}

// The components in brackets; the constant's id.
// The components of a packed constant lie side by side.
static void packComponents(const NUR_BuiltinTypeInfo& type, std::span<uint32_t, 32> words) {
    // The bits of one component: four halves in eight bytes give 16, and component 3 then lands in
    // word 1, shifted by 16. The width must be below 32 for the mask to work.
    const uint32_t width = 8 * type.byteSize / type.componentCount;
    // The parts are joined with OR, which needs zeroed words. Copying back also clears the words
    // behind the packed ones.
    uint32_t packed[32] = {};
    for (uint32_t i = 0; i < type.componentCount; ++i) {
        const bool isHalf = type.componentTypeId == NUR_TYPE_HALF;
        // readValue leaves a half as a 32-bit float, so it is converted here; whole numbers are
        // just cut to their width.
        const uint32_t bits = isHalf ? floatToHalf(std::bit_cast<float>(words[i])) : words[i];
        packed[i * width / 32] |= (bits & ((1u << width) - 1)) << i * width % 32;
    }
    std::ranges::copy(packed, words.begin());
}

uint32_t ShaderReader::readConstant(uint32_t typeId) {
    if (!isBuiltinType(typeId)) scan_.fail("no constant has this type");
    const NUR_BuiltinTypeInfo& info = builtinType(typeId);
    const uint32_t columns = info.kind == NUR_TYPEKIND_MATRIX ? info.regCount : 1;
    // A component of eight bytes takes two words, so component i starts at word i * width.
    const uint32_t width = builtinType(info.componentTypeId).byteSize == 8 ? 2 : 1;
    const uint32_t count = info.componentCount * columns;
    uint32_t words[32] = {};
    // Tested before reading, so that no component lands behind the array. Sixteen components of
    // two words fill it exactly, and a type without components is refused.
    if (!count || count * width > std::size(words)) scan_.fail("no constant has this type");
    scan_.expect("(");
    for (uint32_t i = 0; i < count; ++i) {
        if (i) scan_.expect(",");
        readValue(info.componentTypeId, words + i * width);
    }
    scan_.expect(")");
    if (info.flags & NUR_BUILTIN_PACKED) packComponents(info, words);
    uint32_t id;
    check(NUR_Shader_AddConstant(shader_.get(), typeId, words, &id), "adding the constant");
    return id;
}
