// The first line of a legacy shader in text, and its declarations.
#include <algorithm>
#include <cstring>
#include <stdexcept>

#include "bed/legacy/text/reader.h"
#include "hep_test.h"
#include "legacy/shader/dump/dump.h"
#include "legacy/shader/views.h"

using namespace tzc;

namespace {

// The first word of the text is looked up here, and any other word is refused by header().
const std::map<std::string, uint32_t> kShaderTypes = {
    {"vertex", ztSHADER_TYPE_VERTEX},   {"fragment", ztSHADER_TYPE_FRAGMENT},
    {"compute", ztSHADER_TYPE_COMPUTE}, {"kernels", ztSHADER_TYPE_CL},
    {"library", ztSHADER_TYPE_LIBRARY}, {"tcs", ztSHADER_TYPE_TCS},
    {"tes", ztSHADER_TYPE_TES},         {"geometry", ztSHADER_TYPE_GEOMETRY},
};

// Gives the record of one array element its name, such as "s[1]", to which the members add theirs:
// "s[1].a".
std::string elementName(const std::string& name, uint32_t element) {
    return name + "[" + std::to_string(element) + "]";
}

}  // namespace

// A TextError holds line and message apart; here they are joined for callers that know only
// standard exceptions. Exceptions of other types pass through unchanged.
LegacyShaderPtr parseLegacy(std::string_view text) {
    try {
        return LegacyReader(text).read();
    } catch (const TextError& error) {
        throw std::runtime_error("line " + std::to_string(error.line) + ": " + error.what);
    }
}

std::string dumpShader(const ztSHADER* shader) {
    // The dump prints to the console, so capturing must begin before it and the text be taken
    // after it.
    hepTestCaptureConsole();
    sl::dumpBody(nullptr, shader);
    return hepTestTakeConsole();
}

std::string dumpCode(const ztSHADER* shader) {
    hepTestCaptureConsole();
    for (const ztSL_INSTRUCTION& inst : codeOf(shader)) sl::dumpInstruction(nullptr, inst, -1);
    std::string text;
    // A trailing blank is dropped before a further blank, a line end or a comma is added. So "MOV
    // t1 , t2" becomes "MOV t1, t2". One pop is enough, as the text can never end with two blanks.
    for (const char letter : hepTestTakeConsole()) {
        if (text.ends_with(' ') && (letter == ' ' || letter == '\n' || letter == ','))
            text.pop_back();
        text += letter;
    }
    return text;
}

// Only negative answers are errors; zero and positive ones go on. The message gets the line where
// the reader stands, so calls should follow closely on the text they belong to.
void LegacyReader::require(ztSTATUS status) {
    if (status < 0) in_.fail("the library answers " + std::to_string(status));
}

// The order matters: the header creates the shader that the statements fill, calls are resolved
// once the functions are known, and temps are given out once their users are. Packing comes last,
// when nothing needs the indices into the code any more.
LegacyShaderPtr LegacyReader::read() {
    header();
    statements(nullptr);
    // Statements also end at a '}', and outside of a routine there is none to close.
    if (!in_.atEnd()) in_.fail("a '}' too many");
    // Labels are checked at the end, since a jump may stand before its label. A name that was only
    // jumped to has a number but no definition.
    for (const auto& [name, id] : labels_) {
        ztLABEL* label;
        if (!ztSHADER_FindLabel(shader_.get(), id, &label) || label->defined == ztLABEL_UNDEFINED)
            in_.fail("no label '" + name + "'");
    }
    resolveCalls();
    giveOutTemps();
    if (isPacked_) require(ztSHADER_Pack(shader_.get()));
    // A member is not moved by a plain return, and the pointer cannot be copied. The reader is
    // empty afterwards.
    return std::move(shader_);
}

void LegacyReader::header() {
    const auto type = kShaderTypes.find(in_.word());
    if (type == kShaderTypes.end()) in_.fail("expected the type of the shader");
    ztSHADER* shader;
    require(ztSHADER_Construct(type->second, &shader));
    // The shader gets its owner right after construction, so that it is destroyed if a later step
    // fails.
    shader_.reset(shader);

    const bool isKernels = shader->type == ztSHADER_TYPE_CL;
    const Qualities given = qualities();
    // Without qualities, kernels are CL 1.1 and the others ES 3.1. The two halves of the version
    // are the first and second number in the brackets, each with its own default.
    const uint32_t compiler[] = {
        ztCOMPILER_TYPE(given.number("language", isKernels ? ztLANGUAGE_CL : ztLANGUAGE_ES),
                        shader->type),
        ztCOMPILER_VERSION(given.number("version", isKernels ? 1 : 3),
                           given.number("version", 1, 1))};
    require(ztSHADER_SetCompilerVersion(shader, compiler));
    require(ztSHADER_SetClientApiVersion(
        shader, given.number("client", isKernels ? ztCLIENT_CL : ztCLIENT_ES31)));
    require(ztSHADER_SetFlag(shader, given.number("flags", 0)));
    require(ztSHADER_SetMaxKernelFunctionArgs(shader, given.number("args", isKernels ? 4 : 0)));
    require(ztSHADER_SetPrivateMemorySize(shader, given.number("private", 0)));
    shader->sharedTempCount = given.number("shared", 0);
    // Shared temps exist even if the text names none of them.
    shader->tempRegCount = std::max(shader->tempRegCount, shader->sharedTempCount);
    if (given.has("constants")) {
        const std::vector<uint32_t>& words = given.numbers.at("constants");
        // The library wants the size in bytes: three words make 12.
        require(ztSHADER_SetConstantMemorySize(shader, 4 * words.size(), words.data()));
    }
    // A compute shader starts with groups of one invocation. This must precede the layout below,
    // which may overwrite it.
    if (shader->type == ztSHADER_TYPE_COMPUTE)
        std::ranges::fill(shader->layout.compute.localSize, 1);
    if (given.has("layout")) {
        const std::vector<uint32_t>& words = given.numbers.at("layout");
        // The words are laid over the start of the layout as they are, at most four of them. With
        // fewer, the rest keeps its value: two words replace 8 bytes.
        std::memcpy(&shader->layout, words.data(), 4 * std::min<size_t>(words.size(), 4));
    }
    // Packing is the default, and is put off until read() is done.
    isPacked_ = !given.has("unpacked");
}

// Returns false with nothing taken from the text if no keyword matches; statements() relies on
// this to try the same word as a routine, a label or an opcode.
bool LegacyReader::declaration() {
    if (in_.accept("attribute")) {
        attribute();
    } else if (in_.accept("output")) {
        output();
    } else if (in_.accept("uniform")) {
        uniform();
    } else if (in_.accept("variable")) {
        const Declarator what = declarator();
        in_.expect("=");
        // addVariable() moves this on by the registers it places and so leaves it one past the
        // last. For four registers from t7 it ends at 11, which is just the number of temps
        // needed.
        uint32_t temp = target().index;
        addVariable(what, what.name, {}, &temp);
        shader_->tempRegCount = std::max(shader_->tempRegCount, temp);
    } else if (in_.accept("uniformblock")) {
        block(false);
    } else if (in_.accept("storageblock")) {
        block(true);
    } else {
        return false;
    }
    return true;
}

// Numbers in brackets; two letters count as one.
std::vector<uint32_t> LegacyReader::words() {
    // The caller has taken the opening bracket; the closing one is taken here.
    std::vector<uint32_t> result;
    do {
        if (in_.atNumber()) {
            const TextNumber number = in_.number();
            // Floats are kept as their bits, so that one list can hold both kinds: 1.0 becomes
            // 0x3f800000.
            result.push_back(number.isFloat ? std::bit_cast<uint32_t>(float(number.value))
                                            : uint32_t(number.integer));
        } else {
            const std::string letters = in_.word();
            if (letters.size() != 2) in_.fail("expected a number");
            // The first letter goes into the low byte: GL is 0x47 | 0x4c << 8 = 0x4c47.
            result.push_back(letters[0] | letters[1] << 8);
        }
    } while (in_.accept(","));
    in_.expect(")");
    return result;
}

LegacyReader::Qualities LegacyReader::qualities() {
    // One list serves the header and all declarations, so a known word is accepted even where its
    // declaration makes no use of it.
    static const std::set<std::string> kKnown = {
        "client",   "language",  "version",  "flags", "layout",        "args",  "shared",
        "private",  "constants", "unpacked", "flat",  "noperspective", "patch", "pervertex",
        "location", "offset",    "size",     "hint",  "unsized",       "kind"};
    Qualities result;
    // Ends at the first unknown word and leaves it unread. In "{ float4 a  int b }" that is how
    // the type of b ends the qualities of a. Staying within the line keeps the next statement from
    // being taken.
    while (in_.moreInLine() && kKnown.count(in_.peekWord())) {
        // The insertion gives the stored word whether it is new or repeated. Repeated numbers
        // replace the earlier ones.
        const std::string word = *result.words.insert(in_.word()).first;
        if (in_.acceptHere("(")) result.numbers[word] = words();
    }
    return result;
}

// Reads precision, type, name, lengths, qualities and members in this order. Nothing is added to
// the shader yet, so the same result serves uniforms, variables, attributes, outputs and
// arguments.
LegacyReader::Declarator LegacyReader::declarator() {
    Declarator what;
    if (in_.accept("defaultp")) what.precision = ztPRECISION_DEFAULT;
    if (in_.accept("lowp")) what.precision = ztPRECISION_LOW;
    if (in_.accept("mediump")) what.precision = ztPRECISION_MEDIUM;
    const std::string type = in_.word();
    for (const ztSHADER_TYPE_INFO& info : ztvShaderTypeInfo)
        if (type == info.name) what.type = info.type;
    // A structure keeps the unknown type; it is later recognized by having members.
    if (what.type == ztTYPE_UNKNOWN && type != "struct") in_.fail("no type '" + type + "'");
    what.name = in_.dottedName();
    // Empty brackets give the length -1. Several pairs make an array of arrays.
    for (; in_.acceptHere("["); in_.expect("]"))
        what.lengths.push_back(in_.atNumber() ? static_cast<int32_t>(in_.number().integer) : -1);
    what.qualities = qualities();
    if (type == "struct") what.members = members();
    return what;
}

// Takes both braces. Members need no separator, and since each is a full declarator, structures
// may nest.
std::vector<LegacyReader::Declarator> LegacyReader::members() {
    std::vector<Declarator> result;
    in_.expect("{");
    while (!in_.accept("}")) result.push_back(declarator());
    return result;
}

static uint32_t interpolation(const std::set<std::string>& words) {
    // Flat wins if both words are given, and smooth is what remains without either.
    if (words.count("flat")) return ztINTERPOLATE_FLAT;
    return words.count("noperspective") ? ztINTERPOLATE_NO_PERSPECTIVE : ztINTERPOLATE_SMOOTH;
}

void LegacyReader::attribute() {
    const Declarator what = declarator();
    const Qualities& given = what.qualities;
    ztATTRIBUTE* added;
    require(ztSHADER_AddAttributeWithLocation(
        shader_.get(), what.name.c_str(), what.type, what.precision, what.length(),
        !what.lengths.empty(), false, interpolation(given.words), given.number("location", -1), -1,
        false, false, &added));
    // Flags are added to those the library has set, not put in their place.
    added->flags |= given.number("flags", 0);
    if (given.has("patch")) added->flags |= ztATTRIBUTE_FLAG_PER_PATCH;
    if (given.has("pervertex")) added->flags |= ztATTRIBUTE_FLAG_PER_VERTEX_ARRAY;
}

void LegacyReader::output() {
    const Declarator what = declarator();
    in_.expect("=");
    const uint32_t temp = target().index;
    // Qualities may stand before or behind "= t5". Inserting does not overwrite, so where both
    // give numbers for one word, those behind count.
    Qualities given = qualities();
    given.words.insert(what.qualities.words.begin(), what.qualities.words.end());
    given.numbers.insert(what.qualities.numbers.begin(), what.qualities.numbers.end());
    ztOUTPUT* first;
    // This call adds the first element and tells the length; the loop below adds the others.
    require(ztSHADER_AddOutputWithLocation(
        shader_.get(), what.name.c_str(), what.type, what.precision, !what.lengths.empty(),
        what.length(), temp, interpolation(given.words),
        given.number("location", ztSHADER_GetOutputDefaultLocation(shader_.get())), -1, false, 0,
        &first));
    // An element takes one temp for each row: with 4 rows and the first temp 5, element 1 begins
    // at 5 + 1 * 4 = 9.
    const uint32_t rows = sl::typeInfo(what.type).rows;
    for (uint32_t element = 0; element < what.length(); ++element) {
        if (element)
            require(ztSHADER_AddOutputIndexed(shader_.get(), what.name.c_str(), element,
                                              temp + element * rows));
        // The elements lie one behind another from the first, and each has flags of its own.
        uint32_t& flags = shader_->outputs[first->index + element]->flags;
        flags |= given.number("flags", 0);
        if (given.has("patch")) flags |= ztOUTPUT_FLAG_PER_PATCH;
        if (given.has("pervertex")) flags |= ztOUTPUT_FLAG_PER_VERTEX_ARRAY;
    }
    // Outputs count as used by the main code. A function that writes one is then its second user
    // and does not get the temp for its own range.
    for (uint32_t i = 0; i < what.length() * rows; ++i) tempUsers_[temp + i].insert(nullptr);
    shader_->tempRegCount = std::max(shader_->tempRegCount, temp + what.length() * rows);
}

void LegacyReader::uniform() {
    const Declarator what = declarator();
    const int16_t position = addUniform(what, what.name, {}, -1);
    // An initial value must begin on the same line.
    if (!in_.moreInLine() || !in_.accept("=")) return;
    in_.expect("(");
    std::vector<uint32_t> value = words();
    // Missing words are filled with zeros and surplus ones cut off, so exactly the whole
    // initializer is written.
    value.resize(ztUNIFORM_INITIALIZER_WORDS);
    std::ranges::copy(value, shader_->uniforms[position]->initializer);
    shader_->uniforms[position]->flags |= ztUNIFORM_CONSTANT_VECTOR;
}

// An array of structures is a record with one structure below it for each element.
int16_t LegacyReader::addUniform(const Declarator& what, const std::string& name, Link link,
                                 int16_t block) {
    // Having members decides first, so a structure inside a block is still a structure.
    const uint32_t category = !what.members.empty() ? ztUNIFORM_STRUCT
                              : block == -1         ? ztUNIFORM_NORMAL
                                                    : ztUNIFORM_BLOCK_MEMBER;
    // The count before adding is the index of the new uniform. The short way below does not report
    // an index, so it must be taken here.
    int16_t position = static_cast<int16_t>(shader_->uniformCount);
    ztUNIFORM* added;
    // Front ends have a short way for what is only a name, a type and a precision.
    const bool isPlain = category == ztUNIFORM_NORMAL && link.parent == -1 && what.lengths.empty();
    // The short call has no parameter for lengths, links, location or offset, so whatever has one
    // of these goes the long way.
    if (isPlain && !what.qualities.has("location") && !what.qualities.has("offset")) {
        require(
            ztSHADER_AddUniform(shader_.get(), name.c_str(), what.type, 1, what.precision, &added));
    } else {
        require(ztSHADER_AddUniformEx1(shader_.get(), name.c_str(), what.type, what.precision,
                                       what.qualities.number("location", -1), -1,
                                       what.qualities.number("offset", -1), what.lengths.size(),
                                       what.lengths.data(), category, 0, link.parent, link.previous,
                                       ztIMAGE_DEFAULT, &position, &added));
    }
    added->flags |= what.qualities.number("flags", 0);
    added->blockIndex = block;
    added->imageFormat = ztTYPE_GetFormat(what.type);

    // Children point to this record as parent and to the sibling before them; the first has -1.
    // Each call returns the position that the next sibling needs.
    Link below = {position, -1};
    Declarator element = what;
    // The copy without lengths is what ends the recursion: as an element it goes on to the
    // members, not to elements again.
    element.lengths.clear();
    // For s[2] with a and b the order is s, s[0], s[0].a, s[0].b, s[1], s[1].a, s[1].b. The
    // array's own record gets no members, which is why the loop below tests the lengths.
    for (uint32_t i = 0; !what.members.empty() && !what.lengths.empty() && i < what.length(); ++i)
        below.previous = addUniform(element, elementName(name, i), below, block);
    for (const Declarator& member : what.members)
        if (what.lengths.empty())
            below.previous = addUniform(member, name + "." + member.name, below, block);
    return position;
}

// Without a temp it is the member of a block.
int16_t LegacyReader::addVariable(const Declarator& what, const std::string& name, Link link,
                                  uint32_t* temp) {
    // A null temp is handed down, so everything below a block's member also goes without
    // registers.
    const uint32_t category = !what.members.empty() ? ztVARIABLE_STRUCT
                              : temp                ? ztVARIABLE_NORMAL
                                                    : ztVARIABLE_BLOCK_MEMBER;
    int16_t position;
    require(ztSHADER_AddVariableEx(shader_.get(), name.c_str(), what.type, what.lengths.size(),
                                   what.lengths.data(), temp ? *temp : ztNO_TEMP, category,
                                   what.precision, 0, link.parent, link.previous, &position));
    ztVARIABLE* added = shader_->variables[position];
    added->flags |= what.qualities.number("flags", 0);
    added->memoryOffset = what.qualities.number("offset", -1);
    // The whole recursion shares this counter, so a variable starts where the registers of the one
    // before it end.
    if (temp) *temp += sl::registerCountOf(added);

    Link below = {position, -1};
    Declarator element = what;
    element.lengths.clear();
    // Elements and members are linked in the same way as in addUniform().
    for (uint32_t i = 0; !what.members.empty() && !what.lengths.empty() && i < what.length(); ++i)
        below.previous = addVariable(element, elementName(name, i), below, temp);
    for (const Declarator& member : what.members)
        if (what.lengths.empty())
            below.previous = addVariable(member, name + "." + member.name, below, temp);
    return position;
}

void LegacyReader::block(bool isStorage) {
    const std::string name = in_.dottedName();
    const Qualities given = qualities();
    // The members are read completely before the block is added, and then entered with the block's
    // index at hand.
    const std::vector<Declarator> inside =
        in_.peek() == '{' ? members() : std::vector<Declarator>{};
    // Both kinds of block have these fields under the same names, so one generic function fills
    // either; the callback adds a member and returns its position.
    const auto fill = [&](auto* block, auto addMember) {
        block->byteSize = given.number("size", 0);
        if (given.has("shared")) block->blockFlags |= ztBLOCK_FLAG_SHARED_VARIABLES;
        if (given.has("unsized")) block->blockFlags |= ztBLOCK_FLAG_UNSIZED;
        // The members of a block form a chain through their predecessors, and the block points to
        // its start. They have no parent, as the block is not a record among them.
        Link link;
        for (const Declarator& member : inside) {
            link.previous = addMember(member, link);
            if (block->description.firstMember == -1)
                block->description.firstMember = link.previous;
        }
    };
    ztDESCRIPTION description{};
    description.descWord = ztVARIABLE_BLOCK;
    // -1 means that there is none, as in the links; 0 would be a valid position.
    description.prevBlock = -1;
    description.precision = ztPRECISION_HIGH;
    if (isStorage) {
        ztSTORAGE_BLOCK* added;
        require(ztSHADER_AddStorageBlock(shader_.get(), name.c_str(), &description,
                                         ztBLOCK_LAYOUT_STD430, &added));
        // Storage members are variables without a temp and uniform members are uniforms, which is
        // why the two kinds need callbacks of their own.
        fill(added, [&](const Declarator& member, Link link) {
            const int16_t position = addVariable(member, member.name, link, nullptr);
            shader_->variables[position]->ownerBlock = added->index;
            return position;
        });
    } else {
        ztUNIFORM_BLOCK* added;
        require(ztSHADER_AddUniformBlock(shader_.get(), name.c_str(), &description,
                                         ztBLOCK_LAYOUT_STD140, -1, 1, &added));
        fill(added, [&](const Declarator& member, Link link) {
            // The index goes along as an argument, and addUniform() hands it on to nested elements
            // and members.
            return addUniform(member, member.name, link, added->index);
        });
    }
}
