// Reads the declarations of symbols.
#include <algorithm>

#include "bed/nur/text/reader.h"
#include "nur/dump/text.h"
#include "nur/type/table.h"
#include "nur/views.h"

using namespace tzc;

namespace {

// Turns the text of a symbol into its record in the shader. readDeclaration gathers the type and
// qualifiers in a Declaration; readSymbol derives kind and role from it, adds the symbol and calls
// fillSymbol, which local variables use too. fillSymbol copies the Declaration, then has
// readDetails read what stands behind the name, and finishes blocks last, since their size may
// stand there. Names go into symbols_ as they are read, so a symbol must stand before another that
// refers to it.
constexpr uint32_t kUserIoFlags = NUR_SYMFLAG_ENABLED | NUR_SYMFLAG_NEEDS_EXPANSION |
                                  NUR_SYMFLAG_STATICALLY_USED | NUR_SYMFLAG_MATCH_BY_LOCATION;

// The first two words are two spellings of one flag. `noperspective` is missing here because its
// bit belongs to flags2, which readQualifier sets itself.
constexpr FlagWord kFlagWords[] = {
    {"(ArrayedPerVertex)", NUR_SYMFLAG_ARRAYED_PER_VERTEX},
    {"per_vertex", NUR_SYMFLAG_ARRAYED_PER_VERTEX},
    {"precise", NUR_SYMFLAG_PRECISE},
    {"invariant", NUR_SYMFLAG_INVARIANT},
    {"flat", NUR_SYMFLAG_FLAT},
    {"centroid", NUR_IOFLAG_CENTROID},
    {"sample", NUR_IOFLAG_SAMPLE},
};
constexpr FlagWord kQualifierWords[] = {
    {"const", NUR_QUALIFIER_CONST},           {"volatile", NUR_QUALIFIER_VOLATILE},
    {"restrict", NUR_QUALIFIER_RESTRICT},     {"read_only", NUR_QUALIFIER_READ_ONLY},
    {"write_only", NUR_QUALIFIER_WRITE_ONLY},
};
constexpr FlagWord kPrecisionWords[] = {
    {"lp", NUR_PRECISION_LOW},
    {"mp", NUR_PRECISION_MEDIUM},
    {"hp", NUR_PRECISION_HIGH},
    {"anyp", NUR_PRECISION_ANY},
};
constexpr FlagWord kAddressSpaceWords[] = {
    {"global_space", NUR_ADDRSPACE_GLOBAL},
    {"const_space", NUR_ADDRSPACE_CONSTANT},
    {"local_space", NUR_ADDRSPACE_LOCAL},
};
// These are bits that add up, so `std140` and `row_major` can stand in one layout.
constexpr FlagWord kLayoutWords[] = {
    {"packed", NUR_LAYOUT_PACKED},       {"shared", NUR_LAYOUT_SHARED},
    {"std140", NUR_LAYOUT_STD140},       {"std430", NUR_LAYOUT_STD430},
    {"row_major", NUR_LAYOUT_ROW_MAJOR}, {"column_major", NUR_LAYOUT_COLUMN_MAJOR},
};

// The longest name that stands in the text: "patch in out" is one.
std::optional<uint32_t> acceptRole(TextScanner& scan, const char* (*nameOf)(uint32_t),
                                   uint32_t count) {
    std::optional<uint32_t> found;
    size_t foundLength = 0;
    const char first = scan.peek();
    for (uint32_t role = 0; role < count; ++role) {
        const char* printed = nameOf(role);
        // A role without a printed name is skipped, and comparing the first letter spares most of
        // the attempts to match.
        if (!printed || *printed != first) continue;
        std::string name = printed;
        // The printed name may end in a blank that the text need not have, so it is cut off before
        // matching.
        if (name.ends_with(' ')) name.pop_back();
        const size_t start = scan.position();
        if (name.size() > foundLength && scan.accept(name)) {
            found = role;
            foundLength = name.size();
        }
        // Goes back after every attempt, so that each name is tried from the same place.
        scan.moveTo(start);
    }
    // Steps over the longest match only now. With no match the length is 0 and the scanner stays
    // where it was.
    scan.moveTo(scan.position() + foundLength);
    return found;
}

// Links both ways: the block remembers the id of its address uniform, and the uniform takes over
// the block's set and binding. Symbols other than blocks are left alone.
void tieAddressToBlock(NUR_Symbol* address, NUR_Symbol* block) {
    if (block->kind != NUR_SYM_UBO && block->kind != NUR_SYM_BUFFER) return;
    (block->kind == NUR_SYM_UBO ? block->uniformBlock->uniformId : block->storageBlock->uniformId) =
        address->id;
    address->descriptorSet = block->descriptorSet;
    address->binding = block->binding;
}

}  // namespace

// The type must come first; qualifiers follow in any order. The first word that is none of them
// ends the loop and is left for the caller to read as the name.
ShaderReader::Declaration ShaderReader::readDeclaration() {
    Declaration declaration;
    const std::optional<uint32_t> typeId = readType();
    if (!typeId) scan_.fail("expected a type, not '" + scan_.peekWord() + "'");
    declaration.typeId = *typeId;
    while (readQualifier(declaration)) continue;
    return declaration;
}

// Reads one qualifier and returns true, or returns false when none stands here. Flags and
// qualifier bits add up over several calls, while a later precision or address space replaces an
// earlier one.
bool ShaderReader::readQualifier(Declaration& declaration) {
    if (scan_.accept("layout")) {
        readLayout(declaration);
    } else if (scan_.accept("sampled")) {
        scan_.expect("(");
        declaration.image = readHalf();
        scan_.expect(",");
        declaration.sampler = readHalf();
        scan_.expect(")");
    } else if (readRole(declaration)) {
        return true;
    } else if (const FlagWord* flag = acceptWord(scan_, kFlagWords)) {
        declaration.flags |= flag->flag;
    } else if (scan_.accept("noperspective")) {
        declaration.flags2 |= NUR_SYMFLAG2_NOPERSPECTIVE;
    } else if (const FlagWord* qualifier = acceptWord(scan_, kQualifierWords)) {
        declaration.qualifier |= qualifier->flag;
    } else if (const FlagWord* precision = acceptWord(scan_, kPrecisionWords)) {
        declaration.precision = precision->flag;
    } else if (const FlagWord* space = acceptWord(scan_, kAddressSpaceWords)) {
        declaration.addressSpace = space->flag;
    } else {
        return false;
    }
    return true;
}

// `buffer` is kept apart from the storage class, so a declaration can have both: a buffer that is
// also `shared` gets its storage class in another round of readQualifier.
bool ShaderReader::readRole(Declaration& declaration) {
    if (scan_.accept("buffer")) {
        declaration.isBuffer = true;
        return true;
    }
    if (const auto kind = acceptRole(scan_, uniformKindName, NUR_UNIFORM_KIND_COUNT)) {
        declaration.uniformKind = kind;
        return true;
    }
    // The count is one past NUR_STORAGE_SHARED, which makes that the last class tried.
    const auto storageClass = acceptRole(scan_, storageClassName, NUR_STORAGE_SHARED + 1);
    if (storageClass) declaration.storageClass = storageClass;
    return storageClass.has_value();
}

void ShaderReader::readLayout(Declaration& declaration) {
    // Also records in layoutFlags that the value was given. The callers that pass 0 have no such
    // bit, so only the number itself is kept for them.
    const auto number = [&](uint32_t flag) {
        scan_.expect("=");
        declaration.layoutFlags |= flag;
        return readInt();
    };
    scan_.expect("(");
    while (!scan_.accept(")")) {
        if (const FlagWord* entry = acceptWord(scan_, kLayoutWords)) {
            declaration.layoutFlags |= entry->flag;
        } else if (scan_.accept("location")) {
            declaration.location = number(NUR_LAYOUT_HAS_LOCATION);
        } else if (scan_.accept("component")) {
            declaration.component = number(NUR_LAYOUT_HAS_COMPONENT);
        } else if (scan_.accept("binding")) {
            declaration.binding = number(NUR_LAYOUT_HAS_BINDING);
        } else if (scan_.accept("offset")) {
            declaration.offset = number(NUR_LAYOUT_HAS_OFFSET);
        } else if (scan_.accept("set")) {
            declaration.descriptorSet = number(0);
        } else if (scan_.accept("matrix_stride")) {
            declaration.matrixStride = number(0);
        } else if (scan_.accept("array_stride")) {
            declaration.arrayStride = number(0);
        } else if (scan_.accept("image_format")) {
            scan_.expect("=");
            declaration.layoutFlags |= NUR_LAYOUT_HAS_IMAGE_FORMAT;
            // Read as hexadecimal without a prefix: `image_format=1f` gives 31.
            declaration.imageFormat = scan_.hexDigits();
        } else if (scan_.accept("blend")) {
            scan_.expect("=");
            // The digits are themselves layout bits and are merged with the others, not kept in a
            // field of their own.
            declaration.layoutFlags |= NUR_LAYOUT_HAS_BLEND | scan_.hexDigits();
        } else {
            scan_.fail("no such word of a layout: '" + scan_.peekWord() + "'");
        }
        // The comma is optional, so `layout(set=0 binding=1)` reads the same as with one.
        scan_.accept(",");
    }
}

// Reads one side of `sampled(image, sampler)`. The symbol must have been read before; without
// brackets the element is 0.
ShaderReader::Declaration::Half ShaderReader::readHalf() {
    // Stands for brackets with no number in them. It is the largest value that survives the cast
    // to uint16_t in fillSymbol.
    constexpr uint32_t kByRegister = 0xffff;
    const std::string name = scan_.dottedName();
    const auto found = symbols_.find(name);
    if (found == symbols_.end()) scan_.fail("no symbol '" + name + "'");
    Declaration::Half half = {found->second, 0};
    if (scan_.acceptHere("[")) {
        half.element = scan_.atNumber() ? readInt() : kByRegister;
        scan_.expect("]");
    }
    return half;
}

// `buffer` decides first, and without a uniform kind it is a variable. After that the type inside
// any arrays decides: `sampler2D[4] uniform` is a sampler and `struct Light[2] uniform` a UBO.
uint32_t ShaderReader::symbolKind(const Declaration& declaration) const {
    if (declaration.isBuffer) return NUR_SYM_BUFFER;
    if (!declaration.uniformKind) return NUR_SYM_VARIABLE;
    const NUR_Type& inner = innermostType(declaration.typeId);
    switch (inner.kind) {
        case NUR_TYPEKIND_SAMPLER:
            return inner.typeId == NUR_TYPE_SAMPLER_T ? NUR_SYM_SAMPLER_T : NUR_SYM_SAMPLER;
        case NUR_TYPEKIND_IMAGE:
            return NUR_SYM_IMAGE;
        case NUR_TYPEKIND_IMAGE_T:
            return NUR_SYM_IMAGE_T;
        case NUR_TYPEKIND_STRUCT:
            return NUR_SYM_UBO;
        default:
            return NUR_SYM_UNIFORM;
    }
}

// The flags that a front end gives such a symbol.
uint32_t ShaderReader::usualFlags(const Declaration& declaration, uint32_t kind,
                                  const char* name) const {
    uint32_t flags = NUR_SYMFLAG_ENABLED | NUR_SYMFLAG_NEEDS_EXPANSION;
    switch (kind) {
        case NUR_SYM_UNIFORM:
        case NUR_SYM_SAMPLER:
        case NUR_SYM_SAMPLER_T:
        case NUR_SYM_IMAGE:
        case NUR_SYM_IMAGE_T:
            // Unlike blocks, these do not wait for expansion, so that bit is taken out of the
            // common set.
            flags = (kUserIoFlags & ~NUR_SYMFLAG_NEEDS_EXPANSION) | NUR_UNIFLAG_USED;
            break;
        case NUR_SYM_UBO:
            flags = kUserIoFlags | NUR_UNIFLAG_USED;
            break;
        case NUR_SYM_BUFFER:
            flags = declaration.storageClass == NUR_STORAGE_SHARED
                        ? NUR_SYMFLAG_ENABLED | NUR_SYMFLAG_NEEDS_EXPANSION |
                              NUR_SYMFLAG_COMPILER_GEN | NUR_SYMFLAG_STATICALLY_USED
                        : kUserIoFlags;
            break;
        default:
            if (declaration.image) flags = NUR_SYMFLAG_ENABLED | NUR_SYMFLAG_NO_VIRREG;
            // An empty optional compares less than any value, so a declaration without a storage
            // class fails both range checks and keeps the flags set above.
            if (declaration.storageClass >= NUR_STORAGE_IN &&
                declaration.storageClass <= NUR_STORAGE_INOUT) {
                flags = kUserIoFlags;
            }
            if (declaration.storageClass >= NUR_STORAGE_INPARM &&
                declaration.storageClass <= NUR_STORAGE_IOPARM) {
                // Parameters get this flag alone, without even NUR_SYMFLAG_ENABLED.
                flags = NUR_SYMFLAG_NEEDS_EXPANSION;
            }
    }
    // Built-in variables are not matched by location. This and the next line come after the switch
    // so that they hold for every kind.
    if (std::string_view(name).starts_with("gl_")) flags &= ~NUR_SYMFLAG_MATCH_BY_LOCATION;
    if (isExpanded()) flags &= ~NUR_SYMFLAG_NEEDS_EXPANSION;
    return flags;
}

// Expects a symbol that already has its kind, name and type. Flags are added to those it got when
// it was made; most other fields are overwritten.
void ShaderReader::fillSymbol(NUR_Symbol* symbol, const Declaration& declaration) {
    const char* name = textAt(shader_.get(), symbol->nameId);
    symbol->flags |= declaration.flags | usualFlags(declaration, symbol->kind, name);
    symbol->flags2 = declaration.flags2;
    symbol->addressSpace = declaration.addressSpace;
    symbol->qualifier = declaration.qualifier;
    symbol->precision = declaration.precision.value_or(NUR_PRECISION_HIGH);
    symbol->layoutFlags = declaration.layoutFlags;
    symbol->imageFormat = declaration.imageFormat;
    symbol->location = declaration.location;
    symbol->component = declaration.component;
    symbol->descriptorSet = declaration.descriptorSet;
    symbol->binding = declaration.binding;
    // -1 means that no offset was given, and the symbol then keeps the one it has.
    if (declaration.offset != -1) symbol->offset = declaration.offset;
    if (declaration.image) {
        symbol->samplerId = declaration.sampler.id;
        symbol->samplerFunctionId = NUR_NONE;
        symbol->functionId = NUR_NONE;
        symbol->imageId = declaration.image->id;
        symbol->samplerIndex = static_cast<uint16_t>(declaration.sampler.element);
        symbol->imageIndex = static_cast<uint16_t>(declaration.image->element);
    }
    // Comes after the copying, because a `flags(...)` in the text replaces the flags set above and
    // giveRegisters passes the precision on to the registers.
    readDetails(symbol);
    if (symbol->kind == NUR_SYM_UBO || symbol->kind == NUR_SYM_BUFFER) finishBlock(symbol);
}

void ShaderReader::readSymbol() {
    const Declaration declaration = readDeclaration();
    const std::string name = scan_.dottedName();
    if (symbols_.count(name)) scan_.fail("there is a symbol '" + name + "' already");
    const uint32_t kind = symbolKind(declaration);
    // The uniform kind wins over the storage class, and a symbol with neither is global.
    uint32_t role =
        declaration.uniformKind.value_or(declaration.storageClass.value_or(NUR_STORAGE_GLOBAL));
    // Must be worked out before the next line, which sets the role of every block to 0 and so
    // loses the push constant.
    const bool isPushConstant = kind == NUR_SYM_UBO && role == NUR_UNIFORM_PUSH_CONSTANT;
    if (kind == NUR_SYM_BUFFER || kind == NUR_SYM_UBO) role = 0;
    uint32_t id;
    check(NUR_Shader_AddSymbolWithName(shader_.get(), kind, name.c_str(), &type(declaration.typeId),
                                       role, &id),
          "adding the symbol");
    symbols_[name] = id;
    NUR_Symbol* symbol = symbolAt(shader_.get(), id);
    if (isPushConstant) {
        symbol->uniformBlock->flags |= NUR_BLOCK_PUSH_CONSTANT;
    }
    // Set before fillSymbol, since finishBlock checks this flag to treat shared memory
    // differently.
    if (kind == NUR_SYM_BUFFER && declaration.storageClass == NUR_STORAGE_SHARED) {
        symbol->storageBlock->flags |= NUR_BLOCK_SHARED;
    }
    fillSymbol(symbol, declaration);
    // For `lights_BaseAddr` this looks up `lights`. A name without that ending is searched whole
    // and finds the symbol itself, which the comparison with id rules out. Tying comes after
    // fillSymbol, which would overwrite the copied set and binding.
    const auto block = symbols_.find(name.substr(0, name.find("_BaseAddr")));
    if (kind == NUR_SYM_UNIFORM && block != symbols_.end() && block->second != id) {
        tieAddressToBlock(symbol, symbolAt(shader_.get(), block->second));
    }
    scan_.expect(";");
}

// What the dump prints behind the name, as far as it is more than a number.
void ShaderReader::readDetails(NUR_Symbol* symbol) {
    // Kept until the loop ends, because a `flags(...)` further on can still decide whether the
    // variable gets registers at all.
    std::optional<uint32_t> firstReg;
    for (;;) {
        if (scan_.accept("==>")) {
            if (scan_.accept("temp")) {
                scan_.expect("(");
                firstReg = readInt();
                // The last register is read only to get past it; giveRegisters works out the count
                // from the type.
                if (scan_.accept("-")) readInt();
                scan_.expect(")");
            } else if (hasUniform(symbol)) {
                readUniformPlace(symbol->uniform);
            } else {
                scan_.fail("expected the register");
            }
        } else if (scan_.accept("=")) {
            readInitializer(symbol);
        } else if (scan_.accept("flags")) {
            scan_.expect("(");
            // The printed flags replace the usual ones, except that a local variable stays marked
            // as local.
            symbol->flags = readInt() | (symbol->flags & NUR_SYMFLAG_LOCAL);
            scan_.expect(")");
        } else if (scan_.accept("size")) {
            // A size other than 0 keeps finishBlock from calculating one.
            const uint32_t size = readInt();
            if (symbol->kind == NUR_SYM_UBO) symbol->uniformBlock->dataSize = size;
            if (symbol->kind == NUR_SYM_BUFFER) symbol->storageBlock->dataSize = size;
        } else {
            break;
        }
    }
    // Before the expansion variables have none, whatever the dump says.
    if (symbol->kind == NUR_SYM_VARIABLE && isExpanded() &&
        !(symbol->flags & NUR_SYMFLAG_NO_VIRREG)) {
        giveRegisters(symbol, firstReg);
    }
}

// Takes the register from `:c(5)` or `:s(5)` behind the skipped parentheses. If neither stands
// there, the uniform is left unchanged.
void ShaderReader::readUniformPlace(NUR_Uniform* uniform) {
    scan_.expect("uniform");
    scan_.skipBlock('(', ')');
    if (!scan_.accept(":c(") && !scan_.accept(":s(")) return;
    uniform->hwReg = readInt();
    scan_.expect(")");
    uniform->swizzle = NUR_SWIZZLE_XYZW;
    if (!scan_.acceptHere(".")) return;
    const std::string channels = scan_.word();
    for (uint32_t i = 0; i < NUR_CHANNEL_COUNT; ++i) {
        // A short swizzle repeats its last letter: `.xy` becomes x, y, y, y.
        const char letter = channels[std::min<size_t>(i, channels.size() - 1)];
        const size_t channel = std::string_view("xyzw").find(letter);
        if (channel == std::string_view::npos) scan_.fail("no such channel");
        uniform->swizzle =
            nurSwizzleSetChannel(uniform->swizzle, i, static_cast<uint32_t>(channel));
    }
}

void ShaderReader::readInitializer(NUR_Symbol* symbol) {
    if (!hasUniform(symbol)) scan_.fail("only a uniform has a value from the start");
    symbol->flags |= NUR_UNIFLAG_INITIALIZED;
    const NUR_Type& valueType = type(symbol->typeId);
    // Every value repeats its type, as in `float(0.25)`, and it must be exactly the type expected
    // here.
    const auto constant = [&](uint32_t typeId) {
        if (readType() != typeId) scan_.fail("the value has another type");
        return readConstant(typeId);
    };
    if (valueType.kind != NUR_TYPEKIND_ARRAY) {
        symbol->uniform->constId = constant(symbol->typeId);
        return;
    }
    const uint32_t count = arrayLengthOf(&valueType);
    // The ids live in the shader's own pool, and the uniform keeps a pointer to them.
    auto* ids = static_cast<uint32_t*>(
        tzcMM_Alloc(&shader_->pool.mm, count * static_cast<uint32_t>(sizeof(uint32_t))));
    scan_.expect("{");
    // The list must have exactly as many values as the array: one too few fails at the comma, one
    // too many at the closing brace.
    for (uint32_t i = 0; i < count; ++i) {
        if (i) scan_.expect(",");
        ids[i] = constant(valueType.baseTypeId);
    }
    scan_.expect("}");
    symbol->uniform->constIds = ids;
}

// Uses the register printed in the dump if there is one and allocates otherwise, then adds a
// symbol for each register. endVirReg is one past the last: first 4 with 3 registers gives 4, 5, 6
// and an end of 7.
void ShaderReader::giveRegisters(NUR_Symbol* variable, std::optional<uint32_t> first) {
    const NUR_Type& variableType = type(variable->typeId);
    const uint32_t count = NUR_Type_GetVirRegCount(shader_.get(), &variableType, UINT32_MAX);
    variable->firstVirReg = first ? *first : NUR_Shader_AllocVirRegs(shader_.get(), count);
    variable->endVirReg = variable->firstVirReg + count;
    for (uint32_t i = 0; i < count; ++i) {
        uint32_t id;
        check(NUR_Shader_AddSymbol(shader_.get(), NUR_SYM_VIRREG, variable->firstVirReg + i,
                                   NUR_Type_GetVirRegType(shader_.get(), &variableType, i),
                                   variable->storageClass, &id),
              "giving the variable a register");
        NUR_Symbol* reg = symbolAt(shader_.get(), id);
        reg->variableId = variable->id;
        reg->regOffset = i;
        reg->precision = variable->precision;
        // This is the end of the whole variable, not of the single register.
        reg->endVirReg = variable->endVirReg;
        if (variable->flags & NUR_SYMFLAG_LOCAL) reg->functionId = variable->functionId;
    }
}

// Needs the size from the text and the shared flag already in place, so fillSymbol calls it last.
void ShaderReader::finishBlock(NUR_Symbol* block) {
    const NUR_Type& inner = innermostType(block->typeId);
    const bool isShared =
        block->kind == NUR_SYM_BUFFER && block->storageBlock->flags & NUR_BLOCK_SHARED;
    // Shared memory only passes its size on to the shader. It leaves before the check below, so it
    // need not be a struct.
    if (isShared) {
        shader_->localMemorySize = block->storageBlock->dataSize;
        return;
    }
    if (inner.kind != NUR_TYPEKIND_STRUCT) scan_.fail("a block needs a struct");
    const uint32_t givenSize =
        block->kind == NUR_SYM_UBO ? block->uniformBlock->dataSize : block->storageBlock->dataSize;
    // 0 means that the text gave no size, and the layout is calculated from the members.
    if (!givenSize) {
        check(NUR_InterfaceBlock_CalcDataByteSize(shader_.get(), block, true),
              "laying out the block");
    }
    const auto members = fieldsOf(&inner);
    // Only the last member is looked at; a struct without members has none, and the flag is then
    // not set.
    const NUR_Symbol* last = members.empty() ? nullptr : symbolAt(shader_.get(), members.back());
    if (last && type(last->typeId).flags & NUR_TYPEFLAG_UNSIZED_ARRAY &&
        block->kind == NUR_SYM_BUFFER) {
        block->storageBlock->flags |= NUR_BLOCK_UNSIZED;
    }
}
