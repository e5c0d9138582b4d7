// Operands of ztSL in text: as the dump has them, and their short forms.
#include <algorithm>
#include <optional>

#include "bed/legacy/text/reader.h"
#include "legacy/shader/members/records.h"

using namespace tzc;
using sl::Source;

namespace {

// The position of a name is used directly as the number of the format, so the order must match the
// ztSL values: "uint" is at position 3 and gives format 3. Moving an entry changes what a text
// means.
const std::vector<std::string> kFormats = {
    "float", "int",   "bool",   "uint",   "char", "uchar",  "short",   "ushort",
    "long",  "ulong", "snorm8", "unorm8", "half", "double", "snorm16", "unorm16"};
const std::vector<std::string> kPrecisions = {"dp", "lp", "mp", "hp", "anyp"};
// Positions are the numbers of the kinds. The empty entries only hold a place, so that "sampler"
// stays 4 and "output" stays 6.
const std::vector<std::string> kKinds = {"",        "temp", "attribute", "uniform",
                                         "sampler", "",     "output"};
// In the order of the formats.
constexpr std::string_view kTempLetters = "tibu";
constexpr std::string_view kComponents = "xyzw";

// An empty name is refused before the result of the search counts, because kKinds has empty
// entries that it would otherwise match.
std::optional<uint32_t> positionIn(const std::vector<std::string>& names, const std::string& name) {
    const auto found = std::ranges::find(names, name);
    if (name.empty() || found == names.end()) return std::nullopt;
    return found - names.begin();
}

// Accepts "t12" but neither "t" nor "t1x". operand() asks this before it looks up names, so a
// declared name such as u3 is read as a temp.
bool isShortTemp(const std::string& word) {
    return word.size() > 1 && kTempLetters.find(word[0]) != word.npos &&
           word.find_first_not_of("0123456789", 1) == word.npos;
}

}  // namespace

uint32_t LegacyReader::format() {
    const auto found = positionIn(kFormats, in_.word());
    if (!found) in_.fail("expected a format");
    return *found;
}

// Without an explicit type the way the number is written outranks the wanted format: 1.5 where an
// int is wanted becomes a float, 2 where a float is wanted becomes an int, and an unsigned number
// is a uint. A typed constant keeps its format, so float(2) holds the bits of 2.0f.
Source LegacyReader::constant(uint32_t format, bool isTyped) {
    const TextNumber number = in_.number();
    if (!isTyped && number.isFloat && !sl::isFloat(format)) format = ztSL_FLOAT;
    if (!isTyped && !number.isFloat && sl::isFloat(format)) format = ztSL_INT;
    if (!isTyped && number.isUnsigned) format = ztSL_UINT;
    // An unsigned number in a float format is taken as the raw bits of the float, not as a value
    // to convert.
    const bool isValue = sl::isFloat(format) && !number.isUnsigned;
    return sl::constant(isValue ? std::bit_cast<uint32_t>(float(number.value)) : number.integer,
                        format);
}

// The first list with a match wins, in the order attributes, uniforms, outputs, variables. A name
// that occurs in two of them can only reach the earlier one.
Source LegacyReader::named(const std::string& name) {
    const ztSHADER* shader = shader_.get();
    const int32_t id = ztSHADER_GetBuiltinId(name.c_str());
    // For a builtin the id takes the place of the length in the search. Uniforms are searched with
    // the plain length even then.
    const int32_t length = id ? id : static_cast<int32_t>(name.size());
    if (const auto* found = sl::findByName(attributesOf(shader), name.c_str(), length))
        return sl::read(found);
    if (const auto* found = sl::findByName(uniformsOf(shader), name.c_str(), name.size()))
        return sl::read(found);
    if (const auto* found = sl::findByName(outputsOf(shader), name.c_str(), length))
        return sl::read(found);
    const ztVARIABLE* found = sl::findByName(variablesOf(shader), name.c_str(), length);
    if (!found) in_.fail("nothing is called '" + name + "'");
    // A variable is no kind of operand itself, so it is read through the temp that holds it, with
    // the format of its type.
    return sl::temp(found->tempIndex, ztTYPE_GetFormat(sl::typeInfoOf(found).type),
                    found->precision);
}

// Numbers and at most one index register, with "+" between them.
void LegacyReader::index(Source& source, char close) {
    // Numbers add up and a register is applied at once: [2+t5.y+1] gives offset 3, indexed by
    // component y of temp 5.
    uint32_t offset = 0;
    for (; !in_.accept(std::string(1, close)); in_.accept("+")) {
        // In temp(3+t1.x) operand() has already taken the 3, so the first thing here is a "+".
        // Going on lets the loop's own step consume it.
        if (in_.peek() == '+') continue;
        if (in_.atNumber()) {
            offset += in_.number().integer;
            continue;
        }
        const Source reg = this->source(ztSL_INT);
        if (!reg.isTemp()) in_.fail("an index is a temp");
        source = source.indexedBy(reg.number(), sl::componentAt(reg.swizzle, 0));
    }
    // Only together with an index register does the offset have to fit into the low bits that the
    // mask covers.
    if (source.isIndexed() && offset > ztSL_LOW_OFFSET_MASK) in_.fail("the offset does not fit");
    // A sampler with a constant offset keeps it in indexReg, and its index stays as it was.
    if (source.kind == ztSL_KIND_SAMPLER && !source.isIndexed())
        source.indexReg = offset;
    else
        source = source.atOffset(offset);
}

// Without what follows the last bracket.
Source LegacyReader::operand() {
    const std::string word = in_.peek() == '"' ? in_.dottedName() : in_.word();
    if (word.empty()) in_.fail("expected an operand");
    // A word for a kind begins the long form, such as uniform.int(4+t1.x), and goes before short
    // temps and declared names.
    const auto kind = positionIn(kKinds, word);
    if (!kind) {
        Source source = isShortTemp(word)
                            ? sl::temp(std::stoul(word.substr(1)), kTempLetters.find(word[0]))
                            : named(word);
        if (in_.acceptHere("[")) index(source, ']');
        return source;
    }
    Source source = sl::makeSource(*kind, 0, ztSL_SWIZZLE_XYZW, ztSL_FLOAT, ztPRECISION_HIGH);
    if (in_.acceptHere(".")) source.format = format();
    in_.expect("(");
    source.index = in_.number().integer;
    index(source, ')');
    return source;
}

// Modifiers go straight into the source, but the letters are handed back, because source() makes a
// swizzle of them and target() a write mask.
std::string LegacyReader::suffixes(Source& source) {
    std::string letters;
    while (in_.acceptHere(".")) {
        const std::string word = in_.word();
        if (const auto precision = positionIn(kPrecisions, word)) {
            source.precision = *precision;
        } else if (const auto format = positionIn(kFormats, word)) {
            source.format = *format;
        } else if (word.size() > 1 && word[0] == 'p' && std::isdigit(word[1])) {
            source.packedCount = std::stoul(word.substr(1));  // t3.char.p16
        } else if (word == "neg") {
            source.negate = true;
        } else if (word == "abs") {
            source.absolute = true;
        } else if (word.size() <= 4 && word.find_first_not_of(kComponents) == word.npos) {
            letters = word;
        } else {
            in_.fail("what is '." + word + "'?");
        }
    }
    return letters;
}

// The wanted format matters for bare numbers alone. Signs and bars call this again on what they
// enclose, so -|t1.x| sets absolute on the inside and negate afterwards.
Source LegacyReader::source(uint32_t bareFormat) {
    if (in_.atNumber()) return constant(bareFormat, false);
    if (in_.accept("true")) return sl::constant(1, ztSL_BOOL);
    if (in_.accept("false")) return sl::constant(0, ztSL_BOOL);
    if (in_.accept("-")) {
        Source negated = source(bareFormat);
        negated.negate = true;
        return negated;
    }
    if (in_.accept("|")) {
        Source absolute = source(bareFormat);
        in_.expect("|");
        absolute.absolute = true;
        return absolute;
    }
    if (positionIn(kFormats, in_.peekWord())) {
        const uint32_t given = format();
        in_.expect("(");
        const Source typed = constant(given, true);
        in_.expect(")");
        return typed;
    }
    Source source = operand();
    const std::string letters = suffixes(source);
    if (letters.empty()) return source;
    source.swizzle = 0;
    // The last letter fills the remaining channels, two bits each: "xy" becomes x, y, y, y, which
    // is 0x54.
    for (size_t position = 0; position < 4; ++position)
        source.swizzle |= kComponents.find(letters[std::min(position, letters.size() - 1)])
                          << 2 * position;
    return source;
}

sl::Target LegacyReader::target() {
    Source source = operand();
    if (!source.isTemp()) in_.fail("a target is a temp");
    const std::string letters = suffixes(source);
    uint32_t enable = letters.empty() ? ztSL_ENABLE_XYZW : ztSL_ENABLE_NONE;
    // Here letters are a set of channels, not an order: "xz" and "zx" both give 5.
    for (const char letter : letters) enable |= 1u << kComponents.find(letter);
    sl::Target target = sl::target(source.index, enable, source.format, source.precision);
    // sl::target takes only the index, mask, format and precision, so indexing and packing have to
    // be carried over by hand.
    target.indexMode = source.indexMode;
    target.indexReg = source.indexReg;
    target.packedCount = source.packedCount;
    return target;
}
