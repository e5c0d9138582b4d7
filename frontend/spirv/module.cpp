// Reads a module in one walk. SPIRV-Tools takes the words apart, and judges files from outside.
#include "spirv/module.h"

#include <spirv/unified1/OpenCLDebugInfo100.h>

#include <spirv-tools/libspirv.h>

#include <glslang/SPIRV/GLSL.std.450.h>

#include <algorithm>
#include <bit>
#include <cstring>
#include <spirv-tools/libspirv.hpp>
#include <utility>

namespace frontend {

// Turns the bytes of a file into checked words, or throws. The rest of the reader relies on this
// check for the order of sections and the number of operands.
Spirv loadSpirv(std::string_view bytes) {
    if (bytes.empty() || bytes.size() % 4) spirv::damaged("its size is no number of words");
    Spirv words(bytes.size() / 4);
    std::memcpy(words.data(), bytes.data(), bytes.size());
    // A magic number that reads backwards means the file has the other byte order, so each word is
    // turned round before the validator sees it.
    if (words[0] == __builtin_bswap32(spv::MagicNumber)) {
        for (uint32_t& word : words) word = __builtin_bswap32(word);
    }
    std::string complaint;
    spvtools::SpirvTools tools(SPV_ENV_UNIVERSAL_1_6);
    tools.SetMessageConsumer(
        [&](spv_message_level_t, const char*, const spv_position_t&, const char* text) {
            // The first message is kept, since later ones would otherwise overwrite it.
            if (complaint.empty()) complaint = text;
        });
    if (!tools.Validate(words)) spirv::damaged(complaint);
    return words;
}

namespace spirv {
namespace {

constexpr uint64_t kMaxSize = 1u << 30;
// The layout of a pipeline gives so many to an array of resources that leaves its length open.
constexpr uint32_t kOpenArrayLength = 8;

std::vector<Instruction> parse(const Spirv& words) {
    const auto take = [](void* all, const spv_parsed_instruction_t* parsed) {
        // Skips the head word and, where present, the ids of type and result, so operand 0 is the
        // first real one. OpIAdd starts at word 3 and OpStore at word 1.
        const uint32_t* first =
            parsed->words + 1 + (parsed->type_id != 0) + (parsed->result_id != 0);
        static_cast<std::vector<Instruction>*>(all)->push_back(
            {static_cast<spv::Op>(parsed->opcode),
             parsed->type_id,
             parsed->result_id,
             {first, parsed->words + parsed->num_words}});
        return SPV_SUCCESS;
    };
    std::vector<Instruction> instructions;
    const spvtools::Context context(SPV_ENV_UNIVERSAL_1_6);
    spv_diagnostic diagnostic = nullptr;
    const bool isRead = spvBinaryParse(context.CContext(), &instructions, words.data(),
                                       words.size(), nullptr, take, &diagnostic) == SPV_SUCCESS;
    // The text is copied before the diagnostic that owns it is destroyed.
    const std::string complaint = diagnostic ? diagnostic->error : "";
    spvDiagnosticDestroy(diagnostic);
    if (!isRead) damaged(complaint);
    return instructions;
}

// Text ends with a zero byte and is padded to a whole word. The search for that byte stops at the
// end of the operands.
std::string textOf(std::span<const uint32_t> words) {
    const char* text = reinterpret_cast<const char*>(words.data());
    return words.empty() ? "" : std::string(text, strnlen(text, words.size_bytes()));
}

// The step must not be 0. For example, 13 with step 8 gives (13 + 7) / 8 * 8 = 16.
uint32_t roundUp(uint32_t value, uint32_t step) {
    return (value + step - 1) / step * step;
}

// Multiplies in 64 bits, so a product too large for 32 is caught before it wraps. With a count of
// 1 it serves as a plain limit on a sum.
uint32_t times(uint32_t count, uint32_t size) {
    if (uint64_t{count} * size > kMaxSize) notTranslated("a type of more than a gigabyte");
    return count * size;
}

// The chips have addresses of 32 bits.
void layOutPointer(Type& pointer) {
    pointer.width = 32;
    pointer.byteSize = pointer.alignment = 4;
}

// glslang takes a packed word to be as precise as what is in it.
bool packs(const Instruction& in) {
    return in.opcode == spv::OpExtInst && in[1] >= GLSLstd450PackSnorm4x8 &&
           in[1] <= GLSLstd450PackDouble2x32;
}

// Looks up an id that has to be there; a missing one ends the reading with an error such as "%12
// is no type".
template <class Table>
auto& entryOf(const Table& table, Id id, const char* what) {
    const auto found = table.find(id);
    if (found == table.end()) damaged("%" + std::to_string(id) + " is no " + what);
    return found->second;
}

}  // namespace

// For input that breaks the rules of SPIR-V. What is valid but beyond this translator goes to
// notTranslated, which throws another kind of error.
void damaged(const std::string& what) {
    throw Error(Error::BadSource, "damaged SPIR-V: " + what);
}
// One for each thread, so modules translated at the same time do not mix up their lines.
static thread_local uint32_t lineAtWork = 0;

void workOn(const Instruction& in) {
    lineAtWork = in.line;
}
void notTranslated(const std::string& what) {
    const uint32_t line = std::exchange(lineAtWork, 0);
    throw Error(Error::NotTranslated,
                "not translated: " + what + (line ? ", line " + std::to_string(line) : ""));
}

// ---- instructions and types

uint32_t Instruction::operator[](size_t index) const {
    // Optional operands may be absent, so an index past the end is reported and not read.
    if (index >= operands.size()) damaged(name() + " lacks an operand");
    return operands[index];
}
std::span<const uint32_t> Instruction::from(size_t index) const {
    // A start past the end gives an empty span, which lets callers loop over optional operands
    // without a test.
    return std::span(operands).subspan(std::min(index, operands.size()));
}
std::string Instruction::name() const {
    return std::string("Op") + spvOpcodeString(opcode);
}

bool Type::isOpaque() const {
    const spv::Op inner = withoutArrays().kind;
    return inner == spv::OpTypeImage || inner == spv::OpTypeSampler ||
           inner == spv::OpTypeSampledImage;
}

const Type& Type::part(uint32_t index) const {
    // The index is checked for structs alone, as the parts of other types share one element type.
    // A type without parts is an error.
    if (isStruct() ? index >= fields.size() : !element)
        damaged("a part that its type does not have");
    return isStruct() ? *fields[index].type : *element;
}

Shape Type::shape() const {
    // Rows come before columns: a matrix of 3 columns with 4 numbers each gives {Float, 4, 3}.
    if (isMatrix()) return {Shape::Float, element->count, count};
    if (isVector()) return {element->shape().scalar, count};
    if (kind == spv::OpTypePointer) return {Shape::Uint};
    if (kind == spv::OpTypeInt) return {isSigned ? Shape::Int : Shape::Uint};
    return {kind == spv::OpTypeBool ? Shape::Bool : Shape::Float};
}

// ---- reading

Module::Module(const Spirv& words) {
    for (Instruction& instruction : parse(words)) read(std::move(instruction));
    // An OpenCL module may be a library without kernels; a shader needs an entry point.
    if (!entry && !isOpenCl) damaged("it has no entry point");
}

// Sorts one instruction into the tables of the module. Names, decorations, constants and types
// come before the functions in SPIR-V, so what an instruction refers to is mostly known by the
// time it arrives. open_ is the function being read and null between functions.
void Module::read(Instruction instruction) {
    const spv::Op opcode = instruction.opcode;
    instruction.line = line_;
    if (instruction.type) typeIds_[instruction.result] = instruction.type;
    // Comes before the test for an open function, so that line marks and debug instructions inside
    // a body change the state here and do not end up in its code.
    if (readAnnotation(instruction)) return;
    if (opcode == spv::OpFunction) {
        open_ = &functions_[instruction.result];
        open_->result = &type(instruction.type);
        functionIds.push_back(instruction.result);
    } else if (opcode == spv::OpFunctionEnd) {
        open_ = nullptr;
        // A line mark holds no further than the end of its function.
        line_ = 0;
    } else if (open_) {
        noteScope();
        // Takes literal operands along with ids, so the set can hold numbers that no instruction
        // meant as an id.
        mentioned_.insert(instruction.operands.begin(), instruction.operands.end());
        // Has to come before the instruction is moved into the function, which takes its operands
        // away.
        if (movesRelaxed(instruction)) relaxedMoves_.insert(instruction.result);
        if (!isOpenCl && packs(instruction))
            decorations_[instruction.result].erase(spv::DecorationRelaxedPrecision);
        (opcode == spv::OpFunctionParameter ? open_->parameters : open_->code)
            .push_back(std::move(instruction));
    } else if (opcode == spv::OpVariable) {
        variables.push_back(std::move(instruction));
    } else if (instruction.type) {
        readConstant(std::move(instruction));
    } else if (instruction.result && opcode != spv::OpDecorationGroup) {
        // Outside functions, a result without a type of its own is a type. Decoration groups look
        // the same and are kept out.
        readType(instruction);
    }
}

bool Module::readAnnotation(const Instruction& in) {
    const auto decorate = [](Decorations& decorations, std::span<const uint32_t> words) {
        // Keeps the first operand of a decoration, or 0 if it has none; presence in the table is
        // what matters for those.
        decorations[static_cast<spv::Decoration>(words[0])] = words.size() > 1 ? words[1] : 0;
    };
    switch (in.opcode) {
        case spv::OpMemoryModel:
            // SPIR-V puts the memory model before the entry points, so isOpenCl is settled when
            // the first of these is read.
            isOpenCl = in[1] == spv::MemoryModelOpenCL;
            break;
        case spv::OpSource:
            language = static_cast<spv::SourceLanguage>(in[0]);
            languageVersion = in[1];
            break;
        case spv::OpString:
            strings.push_back(names_[in.result] = textOf(in.operands));
            break;
        case spv::OpTypeForwardPointer:
            // Stands in for a pointer that is declared later, so that a struct can hold it
            // already. Its size is known without the type it points to.
            types_[in[0]] = {.kind = spv::OpTypePointer, .id = in[0]};
            layOutPointer(types_[in[0]]);
            break;
        case spv::OpEntryPoint:
            if (isOpenCl) kernels.push_back({in[1], textOf(in.from(2))});
            // Kernels are listed one by one, but model, entry and interface describe the first
            // entry point alone.
            if (entry) break;
            model = static_cast<spv::ExecutionModel>(in[0]);
            entry = in[1];
            // The name starts at operand 2 and takes length / 4 + 1 words with its zero byte.
            // "main" fills two, so the interface begins at 3 + 4 / 4 = 4.
            for (Id id : in.from(3 + textOf(in.from(2)).size() / 4)) interface.push_back(id);
            break;
        case spv::OpExecutionMode:
        case spv::OpExecutionModeId:
            for (Kernel& kernel : kernels)
                if (kernel.function == in[0])
                    kernel.modes[static_cast<spv::ExecutionMode>(in[1])].assign(
                        in.operands.begin() + 2, in.operands.end());
            if (in[0] == entry)
                modes[static_cast<spv::ExecutionMode>(in[1])].assign(in.operands.begin() + 2,
                                                                     in.operands.end());
            break;
        case spv::OpExtInstImport:
            names_[in.result] = textOf(in.operands);
            break;
        case spv::OpExtInst:
            // Other extended instructions are real code, and returning false leaves them to read.
            if (!name(in[0]).starts_with("OpenCL.DebugInfo")) return false;
            readDebugInfo(in);
            break;
        case spv::OpName:
            names_[in[0]] = textOf(in.from(1));
            break;
        case spv::OpMemberName:
            fields_[{in[0], in[1]}].name = textOf(in.from(2));
            break;
        case spv::OpDecorate:
            decorate(decorations_[in[0]], in.from(1));
            break;
        case spv::OpMemberDecorate:
            decorate(fields_[{in[0], in[1]}].decorations, in.from(2));
            break;
        case spv::OpGroupDecorate:
            // merge moves entries out of its argument, so each target gets a fresh copy of the
            // group. Decorations that the target has already are kept.
            for (Id target : in.from(1))
                decorations_[target].merge(Decorations(decorations(in[0])));
            break;
        case spv::OpGroupMemberDecorate:
            // The operands after the group are pairs of a struct and a member index.
            for (size_t i = 1; i < in.operands.size(); i += 2) {
                fields_[{in[i], in[i + 1]}].decorations.merge(Decorations(decorations(in[0])));
            }
            break;
        case spv::OpLine:
            line_ = in[1];
            break;
        case spv::OpNoLine:
            line_ = 0;
            break;
        default:
            return false;
    }
    return true;
}

// ---- what speaks of the source

void Module::noteScope() {
    // Widens the range of lines of the current scope and of the blocks around it, up to the first
    // scope that is no lexical block. Code need not follow the order of lines: 12, 9 and 15 give
    // the range 9 to 15. Without a line nothing is noted.
    for (Id scope = line_ ? scope_ : 0; debugInfo_.contains(scope);) {
        auto& [first, last] = scopeLines_.try_emplace(scope, line_, line_).first->second;
        first = std::min(first, line_);
        last = std::max(last, line_);
        const Instruction& block = debugInfo_.at(scope);
        scope = block[1] == OpenCLDebugInfo100DebugLexicalBlock ? block[5] : 0;
    }
}

void Module::readDebugInfo(const Instruction& in) {
    switch (in[1]) {
        case OpenCLDebugInfo100DebugScope:
            scope_ = in[2];
            break;
        case OpenCLDebugInfo100DebugNoScope:
            scope_ = 0;
            break;
        case OpenCLDebugInfo100DebugDeclare: {
            // Joins the variable of the module with its description: operand 2 is the name in the
            // source, 3 its type and 7 the scope, whose lines declared looks up later.
            const auto variable = debugInfo_.find(in[2]);
            const Type& pointer = typeOf(in[3]);
            if (variable == debugInfo_.end() || !pointer.element) break;
            names_[in[3]] = name(variable->second[2]);
            declared_[in[3]] = {variable->second[7],
                                &typeInSource(*pointer.element, variable->second[3])};
            break;
        }
        default:
            // Other descriptions are kept under their result id until a declaration or a scope
            // refers to them.
            debugInfo_[in.result] = in;
    }
}

// Copies a type and corrects it by what the debug information says: signs, and names of fields.
// Where the two disagree or nothing is known, the module's type stays. Pointers are not followed,
// so a struct that points to its own kind does not recurse forever.
const Type& Module::typeInSource(const Type& type, Id said) {
    const auto found = debugInfo_.find(said);
    if (found == debugInfo_.end()) return type;
    const Instruction& in = found->second;
    // The reference is used after nested calls that append to the same container, so that
    // container must not move its elements when it grows.
    Type& made = typesInSource_.emplace_back(type);
    switch (in[1]) {
        case OpenCLDebugInfo100DebugTypedef:
            return typeInSource(type, in[3]);
        case OpenCLDebugInfo100DebugTypeQualifier:
            return typeInSource(type, in[2]);
        case OpenCLDebugInfo100DebugTypeBasic:
            made.isSigned =
                in[4] == OpenCLDebugInfo100Signed || in[4] == OpenCLDebugInfo100SignedChar;
            break;
        case OpenCLDebugInfo100DebugTypeVector:
            if (type.isVector()) made.element = &typeInSource(*type.element, in[2]);
            break;
        // One description covers a nested array as a whole. For int[2][3] the outer step passes
        // the same id on, and the inner one, whose element is no array, goes on to the element
        // type.
        case OpenCLDebugInfo100DebugTypeArray:
            // It has the lengths of all dimensions.
            if (type.isArray())
                made.element = &typeInSource(*type.element, type.element->isArray() ? said : in[2]);
            break;
        case OpenCLDebugInfo100DebugTypeComposite:
            for (const Id id : in.from(11)) {
                const auto member = debugInfo_.find(id);
                if (member == debugInfo_.end()) continue;
                // The offset is the id of a constant and counts bits: 96 becomes byte 12. Fields
                // are matched by offset, and a member without a counterpart is skipped.
                const uint32_t offset = number(member->second[8]).value_or(0) / 8;
                const auto field = std::ranges::find(made.fields, offset, &Field::offset);
                if (field == made.fields.end()) continue;
                field->name = name(member->second[2]);
                field->type = &typeInSource(*field->type, member->second[3]);
            }
            break;
        default:
            break;
    }
    return made;
}

// Gives nothing for a variable whose scope has no lines, since there would be no range to show it
// in.
std::optional<Module::Declared> Module::declared(Id variable) const {
    const auto found = declared_.find(variable);
    if (found == declared_.end()) return std::nullopt;
    const auto lines = scopeLines_.find(found->second.first);
    if (lines == scopeLines_.end()) return std::nullopt;
    return Declared{found->second.second, lines->second.first, lines->second.second};
}

void Module::readConstant(Instruction in) {
    // Specialization constants become plain ones with their default values, since both groups of
    // opcodes have the same order. OpSpecConstantOp lies outside the range and is evaluated by
    // computed when asked for.
    constexpr int kToPlain = int{spv::OpConstantTrue} - int{spv::OpSpecConstantTrue};
    if (in.opcode >= spv::OpSpecConstantTrue && in.opcode <= spv::OpSpecConstantComposite) {
        in.opcode = static_cast<spv::Op>(in.opcode + kToPlain);
    }
    if (in.opcode == spv::OpConstantComposite &&
        decorations(in.result).get(spv::DecorationBuiltIn, spv::BuiltInMax) ==
            spv::BuiltInWorkgroupSize) {
        // The parts of this constant are ids, just as the operands of LocalSizeId are, so
        // describeStage treats both alike.
        modes[spv::ExecutionModeLocalSizeId] = in.operands;
    }
    const Id id = in.result;
    constants_[id] = std::move(in);
}

// Works out sizes, alignment and slots from the inside out, as element types are declared first.
// Explicit strides and offsets from decorations take precedence over the computed ones.
void Module::readType(const Instruction& in) {
    Type made = {.kind = in.opcode, .id = in.result};
    switch (in.opcode) {
        case spv::OpTypeBool:
        case spv::OpTypeInt:
        case spv::OpTypeFloat:
            // A bool has no width in SPIR-V and is handled as 32 bits.
            made.width = in.opcode == spv::OpTypeBool ? 32 : in[0];
            made.isSigned = in.opcode == spv::OpTypeInt && in[1];
            made.slots = 1;
            made.byteSize = made.alignment = std::max(made.width / 8, 1u);
            break;
        case spv::OpTypeVector:
        case spv::OpTypeMatrix:
            made.element = &type(in[0]);
            made.count = in[1];
            made.width = made.element->width;
            made.slots = made.isMatrix() ? made.count : 1;
            // A vector of two aligns to 2 numbers and longer ones to 4, a matrix like its column.
            made.alignment = made.element->alignment * (made.isMatrix()   ? 1
                                                        : made.count == 2 ? 2
                                                                          : 4);
            // Three floats take 12 bytes but align to 16, so a matrix with three such columns
            // takes 3 * 16 = 48. OpenCL rounds the 12 up to 16.
            made.byteSize = times(made.count, made.element->alignment);
            if (isOpenCl) made.alignment = made.byteSize = std::bit_ceil(made.byteSize);
            break;
        case spv::OpTypeArray:
        case spv::OpTypeRuntimeArray:
            made.element = &type(in[0]);
            if (in.opcode == spv::OpTypeArray) {
                if (!number(in[1])) notTranslated("an array whose length is computed");
                made.count = *number(in[1]);
            } else if (made.element->isOpaque() ||
                       decorations(made.element->id).contains(spv::DecorationBlock) ||
                       decorations(made.element->id).contains(spv::DecorationBufferBlock)) {
                made.count = kOpenArrayLength;
            }
            made.alignment = made.element->alignment;
            // Without a decoration, elements are as far apart as their alignment demands: three
            // floats of 12 bytes get a stride of 16.
            made.stride = decorations(in.result).get(
                spv::DecorationArrayStride, roundUp(made.element->byteSize, made.alignment));
            made.slots = times(made.count, made.element->slots);
            // An open array adds no bytes, so a struct that ends in one has the size of its fixed
            // part.
            made.byteSize = in.opcode == spv::OpTypeArray ? times(made.count, made.stride) : 0;
            break;
        case spv::OpTypeStruct:
            for (uint32_t i = 0; i < in.operands.size(); ++i) {
                // Names and decorations of members were gathered under the id of the struct before
                // the struct itself came.
                made.fields.push_back(fields_[{in.result, i}]);
                made.fields.back().type = &type(in[i]);
            }
            layOutStruct(made);
            break;
        case spv::OpTypePointer:
            made.storage = static_cast<spv::StorageClass>(in[0]);
            if (!types_.contains(in[1])) notTranslated("a pointer to what is declared later");
            made.element = &type(in[1]);
            if (!isOpenCl &&
                (made.storage == spv::StorageClassInput || made.storage == spv::StorageClassOutput))
                made.element = &widened(*made.element);
            if (isOpenCl) layOutPointer(made);
            if (types_.contains(in.result)) types_[in.result] = made;
            break;
        case spv::OpTypeImage:
            made.image = {
                static_cast<spv::Dim>(in[1]),        in[2] == 1, in[3] != 0, in[4] != 0, in[5] == 2,
                static_cast<spv::ImageFormat>(in[6])};
            [[fallthrough]];
        case spv::OpTypeSampledImage:
            made.slots = 1;
            [[fallthrough]];
        case spv::OpTypeFunction:
            made.element = &type(in[0]);
            break;
        default:
            break;
    }
    types_.try_emplace(in.result, std::move(made));
}

// Between the stages each number has 32 bits, whatever the shader computes with: the type with such
// in the place of narrower ones.
const Type& Module::widened(const Type& type) {
    // The top bit marks the id of a widened copy: type 7 becomes 0x80000007. Ids in the module
    // have to stay below that bit.
    constexpr Id kWide = 1u << 31;
    Type made = type;
    made.id |= kWide;
    if (type.element) made.element = &widened(*type.element);
    const bool isNarrow = type.width && type.width < 32;
    bool isSame = made.element == type.element && !isNarrow;
    for (Field& field : made.fields) {
        const Type& own = *field.type;
        field.type = &widened(own);
        isSame = isSame && field.type == &own;
    }
    // A type with nothing narrow in it is returned as it is, and a copy made earlier is used
    // again, so equal types keep one address. The copy differs in widths and parts; its offsets
    // and sizes in bytes remain those of the original.
    if (isSame || types_.contains(made.id)) return isSame ? type : types_.at(made.id);
    if (isNarrow) made.width = 32;
    names_[made.id] = name(type.id);
    decorations_[made.id] = Decorations(decorations(type.id));
    return types_.emplace(made.id, std::move(made)).first->second;
}

// Places fields one after another unless an Offset says otherwise. A float, three floats and a
// float land at 0, 16 and 28, which makes 32 bytes; packed they land at 0, 4 and 16, which makes
// 20.
void Module::layOutStruct(Type& made) {
    const bool isPacked = decorations(made.id).contains(spv::DecorationCPacked);
    for (Field& field : made.fields) {
        const Type& inner = field.type->withoutArrays();
        uint32_t size = field.type->byteSize;
        // Asks the type inside arrays, so that an array of matrices gets its stride too.
        if (inner.isMatrix())
            field.matrixStride =
                field.decorations.get(spv::DecorationMatrixStride, inner.alignment);
        // The stride separates rows in a row-major matrix: 4 columns of 3 rows with stride 16 take
        // 48 bytes, and 64 if column-major.
        if (field.type->isMatrix())
            size = field.matrixStride * (field.isRowMajor() ? inner.element->count : inner.count);
        const uint32_t alignment = isPacked ? 1 : field.type->alignment;
        field.offset =
            field.decorations.get(spv::DecorationOffset, roundUp(made.byteSize, alignment));
        field.slot = made.slots;
        made.slots = times(1, made.slots + field.type->slots);
        // Offsets need not ascend, so the size reaches to the furthest end and not to that of the
        // last field.
        made.byteSize = times(1, std::max(made.byteSize, field.offset + size));
        made.alignment = std::max(made.alignment, alignment);
    }
    if (isOpenCl) made.byteSize = roundUp(made.byteSize, made.alignment);
}

// ---- questions

const Type& Module::type(Id id) const {
    return entryOf(types_, id, "type");
}
const Type& Module::typeOf(Id value) const {
    return type(entryOf(typeIds_, value, "value"));
}
const Function& Module::function(Id id) const {
    return entryOf(functions_, id, "function");
}

const Instruction* Module::constant(Id id) const {
    const auto found = constants_.find(id);
    return found == constants_.end() ? nullptr : &found->second;
}

// The value of a constant as 32 bits, of which a longer one gives its lowest word. Null and
// undefined values count as 0; what is no constant, or cannot be computed, gives nothing.
std::optional<uint32_t> Module::number(Id id) const {
    const Instruction* found = constant(id);
    switch (found ? found->opcode : spv::OpNop) {
        case spv::OpConstant:
            return (*found)[0];
        case spv::OpConstantTrue:
            return 1;
        case spv::OpConstantFalse:
        case spv::OpConstantNull:
        case spv::OpUndef:
            return 0;
        case spv::OpSpecConstantOp:
            return computed(*found);
        default:
            return std::nullopt;
    }
}

// Of integers and bools. Nothing where that takes a part of a vector, or divides by 0.
std::optional<uint32_t> Module::computed(const Instruction& in) const {
    if (in[0] == spv::OpCompositeExtract) {
        // Three operands mean a single index after the opcode and the vector, so deeper extraction
        // is not followed.
        const Instruction* whole = constant(in[1]);
        const bool isVector = whole && whole->opcode == spv::OpConstantComposite;
        return isVector && in.operands.size() == 3 ? number((*whole)[in[2]]) : std::nullopt;
    }
    uint32_t given[3] = {};
    // Operand 0 is the opcode to compute, so the values start at 1. Missing ones stay 0, and one
    // unknown operand makes the whole unknown.
    for (size_t i = 0; i < std::size(given) && i + 1 < in.operands.size(); ++i) {
        const std::optional<uint32_t> operand = number(in[i + 1]);
        if (!operand) return std::nullopt;
        given[i] = *operand;
    }
    const auto [a, b, c] = given;
    const auto x = static_cast<int32_t>(a), y = static_cast<int32_t>(b);
    switch (in[0]) {
        case spv::OpSConvert:
        case spv::OpUConvert:
            return a;
        case spv::OpSNegate:
            return -a;
        case spv::OpNot:
            return ~a;
        case spv::OpLogicalNot:
            return !a;
        case spv::OpIAdd:
            return a + b;
        case spv::OpISub:
            return a - b;
        case spv::OpIMul:
            return a * b;
        case spv::OpUDiv:
            return b ? std::optional(a / b) : std::nullopt;
        case spv::OpUMod:
            return b ? std::optional(a % b) : std::nullopt;
        case spv::OpSDiv:
            // Negative divisors are left out too, because INT32_MIN / -1 overflows.
            return y > 0 ? std::optional(x / y) : std::nullopt;
        case spv::OpSRem:
            return y > 0 ? std::optional(x % y) : std::nullopt;
        case spv::OpSMod:
            // The result has the sign of the divisor: -7 and 3 give (-1 + 3) % 3 = 2, where SRem
            // gives -1.
            return y > 0 ? std::optional((x % y + y) % y) : std::nullopt;
        case spv::OpShiftLeftLogical:
            // The modulo binds first and keeps the shift below 32, as C++ leaves longer ones
            // undefined.
            return a << b % 32;
        case spv::OpShiftRightLogical:
            return a >> b % 32;
        case spv::OpShiftRightArithmetic:
            return x >> b % 32;
        case spv::OpBitwiseAnd:
        case spv::OpLogicalAnd:
            return a & b;
        case spv::OpBitwiseOr:
        case spv::OpLogicalOr:
            return a | b;
        case spv::OpBitwiseXor:
        case spv::OpLogicalNotEqual:
            return a ^ b;
        case spv::OpIEqual:
        case spv::OpLogicalEqual:
            return a == b;
        case spv::OpINotEqual:
            return a != b;
        case spv::OpULessThan:
            return a < b;
        case spv::OpULessThanEqual:
            return a <= b;
        case spv::OpUGreaterThan:
            return a > b;
        case spv::OpUGreaterThanEqual:
            return a >= b;
        case spv::OpSLessThan:
            return x < y;
        case spv::OpSLessThanEqual:
            return x <= y;
        case spv::OpSGreaterThan:
            return x > y;
        case spv::OpSGreaterThanEqual:
            return x >= y;
        case spv::OpSelect:
            return a ? b : c;
        default:
            return std::nullopt;
    }
}

// A vector passes if each of its parts does. An unknown value fails, so false does not mean that
// the opposite holds.
bool Module::isKnown(Id id, bool (*test)(int32_t)) const {
    const Instruction* found = constant(id);
    if (found && found->opcode == spv::OpConstantComposite)
        return std::ranges::all_of(found->operands, [&](Id part) { return isKnown(part, test); });
    const std::optional<uint32_t> value = number(id);
    return value && test(static_cast<int32_t>(*value));
}

const Decorations& Module::decorations(Id id) const {
    // One shared empty table lets callers hold a reference even for an id without decorations.
    static const Decorations none;
    const auto found = decorations_.find(id);
    return found == decorations_.end() ? none : found->second;
}

// Bools count as relaxed, also inside vectors, arrays or pointers, since precision means nothing
// to them and they should not hold others back.
bool Module::isRelaxed(Id id) const {
    if (relaxedMoves_.contains(id) || decorations(id).contains(spv::DecorationRelaxedPrecision))
        return true;
    const Type* type = &typeOf(id);
    while (type->kind != spv::OpTypeBool && type->element) type = type->element;
    return type->kind == spv::OpTypeBool;
}

// glslang decorates what computes, and not all that puts values together or takes them apart.
bool Module::movesRelaxed(const Instruction& in) const {
    std::span<const Id> moved;
    switch (in.opcode) {
        case spv::OpCompositeConstruct:
            moved = in.operands;
            break;
        case spv::OpCompositeExtract: {
            const Type* whole = &typeOf(in[0]);
            const Field* field = nullptr;  // the innermost one on the way
            for (const uint32_t index : in.from(1)) {
                const Type& part = whole->part(index);
                // A struct's field has its own precision, so the last field passed decides,
                // whatever the struct as a whole is.
                if (whole->isStruct()) field = &whole->fields[index];
                whole = &part;
            }
            if (field) return field->isRelaxed();
            moved = in.from(0).first(1);
            break;
        }
        case spv::OpCopyObject:
        case spv::OpCopyLogical:
        case spv::OpTranspose:
        case spv::OpVectorExtractDynamic:
            moved = in.from(0).first(1);
            break;
        case spv::OpCompositeInsert:
        case spv::OpVectorInsertDynamic:
        case spv::OpVectorShuffle:
            // The first two operands are values; an index or the literals of a shuffle follow and
            // must not be looked up as ids.
            moved = in.from(0).first(2);
            break;
        case spv::OpSelect:
            // The condition is skipped, as it chooses between the values and does not enter the
            // result.
            moved = in.from(1);
            break;
        default:
            return false;
    }
    const auto isConstant = [&](Id id) { return constants_.contains(id); };
    // Constants fit either precision and do not decide, but at least one value has to be no
    // constant. Earlier results are in relaxedMoves_ already, so relaxed precision carries through
    // a chain of such moves.
    return !std::ranges::all_of(moved, isConstant) &&
           std::ranges::all_of(moved, [&](Id id) { return isConstant(id) || isRelaxed(id); });
}

std::string Module::name(Id id) const {
    const auto found = names_.find(id);
    return found == names_.end() ? "" : found->second;
}

}  // namespace spirv
}  // namespace frontend
