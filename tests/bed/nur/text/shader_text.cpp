/*
 * Turns text into a shader and helps tests to dump it and to look things up in it. readShader runs
 * a ShaderReader and turns a TextError into a message or an abort. The reader goes over the text
 * twice: first settings, structs, symbols and the heads of functions, whose bodies it skips, then
 * the bodies, when all names are known. Flags that follow from the contents come last. The shader
 * sits in a smart pointer from its construction on, so a failure halfway gives it back.
 */
#include "bed/nur/text/shader_text.h"

#include <cstdio>
#include <cstdlib>
#include <unordered_map>

#include "bed/nur/text/reader.h"
#include "hep_test.h"
#include "nur/dump/text.h"
#include "nur/type/table.h"
#include "nur/views.h"

using namespace tzc;

namespace {

// The number whose name the word is; 0 when it is none's.
uint32_t placeOf(const std::string& word, const char* (*nameOf)(uint32_t), uint32_t count) {
    // Counting starts at 1 because 0 is the answer for an unknown word.
    for (uint32_t i = 1; i < count; ++i) {
        if (word == nameOf(i)) return i;
    }
    return 0;
}

// The map from names to ids is built at the first call and kept. Should two types share a name,
// emplace keeps the lower id.
std::optional<uint32_t> findBuiltinType(const std::string& name) {
    static const std::unordered_map<std::string, uint32_t> types = [] {
        std::unordered_map<std::string, uint32_t> names;
        for (uint32_t i = NUR_TYPE_VOID; i < NUR_TYPE_BUILTIN_COUNT; ++i) {
            names.emplace(builtinType(i).name, i);
        }
        return names;
    }();
    const auto found = types.find(name);
    return found == types.end() ? std::nullopt : std::optional(found->second);
}

}  // namespace

// Counterpart of readHeader, which gets the record from malloc. Destroy has to come first, as it
// still needs the record that free gives back.
void ShaderDeleter::operator()(NUR_Shader* shader) const {
    (void)NUR_Shader_Destroy(shader);
    std::free(shader);  // as the platform does, so that a copy may end here too
}

// Null with a message in *error when the text is wrong. Without a place for the message the
// process aborts, so a test whose text must be right need not look at the result.
ShaderPtr readShader(std::string_view text, std::string* error) {
    try {
        return ShaderReader(text).read();
    } catch (const TextError& wrong) {
        const std::string message = "line " + std::to_string(wrong.line) + ": " + wrong.what;
        if (!error) {
            std::fprintf(stderr, "%s\n", message.c_str());
            std::abort();
        }
        *error = message;
        return nullptr;
    }
}

std::string dumpShader(NUR_Shader* shader) {
    TZC_ERR err;
    // The dump is printed rather than returned, so the output is caught while it runs. An error is
    // added to the text, where a comparison with the expected dump will show it.
    std::string text = hepTestPrintedBy([&] { err = NUR_Shader_Dump(nullptr, "", shader, false); });
    if (err) text += "\nthe dump ends with error " + std::to_string(err) + "\n";
    return text;
}

NUR_Function* findFunction(const NUR_Shader* shader, const char* name) {
    // Stays null when the name is not found, which is why the returned code can be dropped.
    NUR_Function* function = nullptr;
    (void)NUR_Shader_FindFunctionByName(shader, name, &function);
    return function;
}

NUR_Symbol* findSymbol(NUR_Shader* shader, const char* name) {
    // Goes through the kinds from the lowest up, so of two symbols with one name the lower kind
    // wins. A name that belongs just to a member, constant or register gives null.
    for (uint32_t kind = NUR_SYM_UNIFORM; kind < NUR_SYM_KIND_COUNT; ++kind) {
        if (kind == NUR_SYM_FIELD || kind == NUR_SYM_CONST || kind == NUR_SYM_VIRREG) continue;
        if (NUR_Symbol* symbol = NUR_Shader_FindSymbolByName(shader, kind, name)) return symbol;
    }
    return nullptr;
}

// ---------------------------------------------------------------- the whole text

ShaderPtr ShaderReader::read() {
    // The header makes the shader, so it must come before everything that writes into it.
    readHeader();
    while (!scan_.atEnd()) {
        const size_t start = scan_.position();
        // Settings are tried first; their words are therefore not available as the first word of a
        // declaration.
        if (readSetting()) continue;
        // "struct S {" defines a struct, while "struct S name" declares a symbol of that type.
        // Telling them apart takes a look as far as the brace, after which the position goes back
        // for the method that reads it.
        const bool isStruct =
            scan_.accept("struct") && !scan_.dottedName().empty() && scan_.accept("{");
        scan_.moveTo(start);
        if (isStruct) {
            readStruct();
        } else if (scan_.peekWord() == "function" || scan_.peekWord() == "kernel") {
            readFunctionHead();
        } else {
            readSymbol();
        }
    }
    // Bodies wait until the whole text has been seen, so they can use functions, symbols and
    // settings that stand behind them. inferFlags in turn needs the instructions.
    for (Function& function : functions_) readBody(function);
    inferFlags();
    return std::move(shader_);
}

// Turns an error code into a TextError at the present position; 0 means success and does nothing.
void ShaderReader::check(TZC_ERR err, const char* what) {
    if (err) scan_.fail(std::string(what) + " failed with error " + std::to_string(err));
}

void ShaderReader::readHeader() {
    // Both names are looked up through the functions that print them, so the text uses the same
    // words as these.
    const uint32_t client = placeOf(scan_.word(), clientKindName, NUR_CLIENT_KIND_COUNT);
    if (!client) scan_.fail("expected the client and the stage, as in VK:fragment");
    scan_.expect(":");
    const uint32_t stage = placeOf(scan_.word(), shaderKindName, NUR_SHADER_KIND_COUNT);
    if (!stage) scan_.fail("no such stage");

    auto* record = static_cast<NUR_Shader*>(std::malloc(sizeof(NUR_Shader)));
    const TZC_ERR err = NUR_Shader_Construct(nullptr, stage, record);
    // The pointer takes the record before the check, because check throws and the memory would be
    // lost otherwise.
    shader_.reset(record);
    check(err, "making the shader");
    record->clientKind = client;
    record->level = 1;
    // This relies on the ES clients lying next to each other. For clients outside these three
    // tests, clientApi stays as the construction left it.
    if (client >= NUR_CLIENT_ES11 && client <= NUR_CLIENT_ES32) record->clientApi = NUR_API_ES;
    if (client == NUR_CLIENT_CL) record->clientApi = NUR_API_CL;
    if (client == NUR_CLIENT_VG) record->clientApi = NUR_API_VG;
}

// Reads one setting. Any other word moves the position back and returns false, which lets read()
// try the remaining forms.
bool ShaderReader::readSetting() {
    const size_t start = scan_.position();
    const std::string word = scan_.word();
    if (word == "level") {
        shader_->level = readInt();
    } else if (word == "flags") {
        // Several such lines add up, and inferFlags adds its own flags later.
        shader_->flags |= readInt();
    } else if (word == "early_fragment_test") {
        shader_->isEarlyFragTest = 1;
    } else if (word == "group_size") {
        for (uint32_t& size : shader_->layout.compute.groupSize) size = readInt();
        shader_->layout.compute.isGroupSizeDeclared = 1;
    } else if (word == "output_vertices") {
        shader_->layout.tess.outputVertexCount = readInt();
    } else if (word == "input_vertices") {
        shader_->layout.tess.inputVertexCount = readInt();
    } else if (word == "tess" || word == "geometry") {
        readStageSetting(word);
    } else {
        scan_.moveTo(start);
        return false;
    }
    return true;
}

void ShaderReader::readStageSetting(const std::string& word) {
    // Each group of words has its own bits: the shape from bit 0, the spacing from bit 4, the
    // winding from bit 7 and the points at bit 10. "quads odd ccw" gives 1 + 32 + 256, which is
    // 289.
    constexpr FlagWord kTessWords[] = {
        {"triangles", 0}, {"quads", 1},     {"isolines", 2},
        {"equal", 0},     {"even", 1 << 4}, {"odd", 2 << 4},
        {"cw", 1 << 7},   {"ccw", 2 << 7},  {"point_mode", 1 << 10},
    };
    if (word == "tess") {
        // Cleared first, so a second line replaces the one before instead of mixing with it.
        shader_->layout.tess.code = 0;
        while (scan_.moreInLine()) {
            const FlagWord* entry = acceptWord(scan_, kTessWords);
            if (!entry) scan_.fail("no such word of the tessellation");
            shader_->layout.tess.code |= static_cast<uint16_t>(entry->flag);
        }
        return;
    }
    auto& layout = shader_->layout.geometry;
    // Each word is followed by its number, in any order; what is not named keeps its value.
    while (scan_.moreInLine()) {
        if (scan_.accept("invocations")) {
            layout.invocations = readInt();
        } else if (scan_.accept("max_vertices")) {
            layout.maxVertices = readInt();
        } else if (scan_.accept("in")) {
            layout.inputPrimitive = readInt();
        } else if (scan_.accept("out")) {
            layout.outputPrimitive = readInt();
        } else {
            scan_.fail("no such word of the geometry stage");
        }
    }
}

// What a front end says of the shader because of what is in it.
void ShaderReader::inferFlags() {
    // Flags are added and none is taken away, so those from the text remain.
    for (const NUR_Function* function : functionsOf(shader_.get())) {
        for (const NUR_Inst* inst : instsOf(function)) {
            if (inst->opcode == NUR_OP_SPV_PHI) shader_->flags |= NUR_SHADERFLAG_FRONT_END_SSA;
            if (inst->opcode == NUR_OP_BARRIER) shader_->flags |= NUR_SHADERFLAG_BOUNDED_BY_GROUP;
        }
    }
    for (uint32_t id : idsOf(shader_->attributes)) {
        const NUR_Symbol* input = symbolAt(shader_.get(), id);
        const std::string_view name = textAt(shader_.get(), input->nameId);
        // A fragment shader runs per sample when an input is interpolated at the sample or when it
        // reads the number or position of the sample.
        if (shader_->kind == NUR_SHADER_FRAGMENT &&
            (input->flags & NUR_IOFLAG_SAMPLE || name == "gl_SampleID" ||
             name == "gl_SamplePosition")) {
            shader_->flags |= NUR_SHADERFLAG_SAMPLE_RATE;
        }
        if (shader_->kind == NUR_SHADER_GEOMETRY && name == "gl_InvocationID") {
            shader_->flags |= NUR_SHADERFLAG_READS_INVOCATION_ID;
        }
        if (shader_->kind == NUR_SHADER_GEOMETRY && name == "gl_PrimitiveIDIn") {
            shader_->flags |= NUR_SHADERFLAG_READS_PRIMITIVE_ID_IN;
        }
    }
}

// ---------------------------------------------------------------- types

const NUR_Type& ShaderReader::type(uint32_t typeId) const {
    // Gives a reference or fails, so callers need no test for null.
    const NUR_Type* found = typeAt(shader_.get(), typeId);
    if (!found) scan_.fail("a type is missing");
    return *found;
}

// Goes through arrays of arrays down to the first type that is no array; a struct ends the search
// even when it has arrays inside.
const NUR_Type& ShaderReader::innermostType(uint32_t typeId) const {
    const NUR_Type* inner = &type(typeId);
    while (inner->kind == NUR_TYPEKIND_ARRAY) inner = &type(inner->baseTypeId);
    return *inner;
}

std::optional<uint32_t> ShaderReader::readType() {
    const size_t start = scan_.position();
    std::optional<uint32_t> typeId;
    if (scan_.accept("struct")) {
        const std::string name = scan_.dottedName();
        const auto found = structs_.find(name);
        if (found == structs_.end()) scan_.fail("no struct '" + name + "'");
        typeId = found->second;
    } else {
        typeId = findBuiltinType(scan_.word());
    }
    // An unknown word is no error here, as it may be the name of a symbol.
    if (!typeId) {
        scan_.moveTo(start);
        return typeId;
    }
    // Each bracket wraps the type read so far: behind a type T, "[2][3]" makes three elements of
    // two T each. The position goes back when no bracket follows, so the blanks behind the type
    // are not lost.
    for (;;) {
        const size_t end = scan_.position();
        if (!scan_.moreInLine() || !scan_.acceptHere("[")) {
            scan_.moveTo(end);
            break;
        }
        const bool isSized = scan_.atNumber();
        // "[]" gets length 1 and is told from a real "[1]" by the flag set below.
        const uint32_t length = isSized ? readInt() : 1;
        const uint32_t stride = scan_.accept("stride") ? readInt() : 0;
        scan_.expect("]");
        check(NUR_Shader_AddArrayType(shader_.get(), *typeId, length, stride, &*typeId),
              "making an array type");
        if (!isSized) typeAt(shader_.get(), *typeId)->flags |= NUR_TYPEFLAG_UNSIZED_ARRAY;
    }
    return typeId;
}

void ShaderReader::readStruct() {
    scan_.expect("struct");
    const std::string name = scan_.dottedName();
    if (structs_.count(name)) scan_.fail("there is a struct '" + name + "' already");
    uint32_t nameId, structId;
    check(NUR_Shader_AddString(shader_.get(), name.c_str(), &nameId), "adding a name");
    // The type is made before its members, since each field needs the struct it belongs to.
    check(NUR_Shader_AddStructType(shader_.get(), false, nameId, true, &structId),
          "making a struct");
    scan_.expect("{");
    // The register at which the next member starts. Members of 1, 4 and 1 registers start at 0, 1
    // and 5.
    uint32_t regOffset = 0;
    while (!scan_.accept("}")) {
        const Declaration member = readDeclaration();
        const std::string memberName = scan_.dottedName();
        scan_.expect(";");
        uint32_t id;
        check(NUR_Shader_AddString(shader_.get(), memberName.c_str(), &nameId), "adding a name");
        check(NUR_Shader_AddFieldSymbol(shader_.get(), nameId, &type(member.typeId),
                                        &type(structId), NUR_STORAGE_NONE, &id),
              "adding a member");
        check(NUR_Type_AddField(shader_.get(), typeAt(shader_.get(), structId), id),
              "adding a member");
        NUR_Symbol* field = symbolAt(shader_.get(), id);
        NUR_FieldInfo* info = NUR_Symbol_SetFieldOffsets(field, member.offset, regOffset);
        info->matrixStride = member.matrixStride;
        info->arrayStride = member.arrayStride;
        // Of the layout flags a member takes just the two that tell how a matrix lies.
        field->layoutFlags = member.layoutFlags & (NUR_LAYOUT_ROW_MAJOR | NUR_LAYOUT_COLUMN_MAJOR);
        field->precision = member.precision.value_or(NUR_PRECISION_HIGH);
        regOffset += NUR_Type_GetVirRegCount(shader_.get(), &type(member.typeId), UINT32_MAX);
    }
    scan_.accept(";");
    // Entered at the end, so a struct cannot have itself as a member: its name is still unknown
    // inside the braces.
    structs_[name] = structId;
}

void ShaderReader::readFunctionHead() {
    const bool isKernel = scan_.accept("kernel");
    scan_.expect("function");
    scan_.expect("@");
    const std::string name = scan_.dottedName();
    scan_.expect("(");
    // Empty parentheses mean that the function returns nothing.
    const uint32_t typeId = readType().value_or(NUR_TYPE_VOID);
    scan_.expect(")");
    Function function = {};
    check(NUR_Shader_AddFunction(shader_.get(), isKernel, name.c_str(), typeId, &function.record),
          "adding the function");
    scan_.expect("(");
    while (!scan_.accept(")")) {
        const Declaration declaration = readDeclaration();
        const std::string parameter = scan_.dottedName();
        if (!declaration.storageClass) scan_.fail("expected inparm, outparm or ioparm");
        uint32_t id;
        check(NUR_Function_AddParameter(function.record, parameter.c_str(), declaration.typeId,
                                        *declaration.storageClass, &id),
              "adding a parameter");
        // Entered under its name, so that find sees the parameter as a local symbol when the body
        // is read.
        function.symbols[parameter] = id;
        fillSymbol(NUR_Function_GetSymFromId(function.record, id), declaration);
        if (scan_.peek() != ')') scan_.expect(",");
    }
    scan_.peek();
    // Kept so that the body can be read later; for now its block is skipped as a whole, and names
    // in it are not looked up yet.
    function.body = scan_.position();
    scan_.skipBlock('{', '}');
    functions_.push_back(std::move(function));
}
