// Names and registers, and the attributes and outputs, which own runs of them. An index can reach
// every register of its owner, and no other.
#include <cstdio>
#include <cstring>

#include "legacy/convert/conversion.h"
#include "legacy/shader/members/variables.h"
#include "legacy/shader/refusal.h"
#include "legacy/shader/shader.h"
#include "nur/symbol/builtin_names.h"

namespace tzc::convert {
namespace {

// Flags that only converted inputs and outputs have. The library stores them with the shader, and
// does not read them.
enum : uint32_t {
    kIoTexture = 0x80000,
    // One bit can mean two things here, because inputs and outputs take their flags through
    // separate tables. Code that tests it has to know which side the symbol is on.
    kIoPackedAway = 0x100000,  // of an input
    kIoCaptured = 0x100000,    // of an output
    kIoPointSprite = 0x200000,
    kIoPosition = 0x400000,
    kIoDriverLocation = 0x10000000,
};

// Two flags tell of point coordinates. An attribute for which a front end has set bit 15 of the
// constructor's texture argument is one to the profile. ztATTRIBUTE_FLAG_POINT_COORD comes from
// packing, and speaks of z and w alone.
constexpr FlagPair kAttributeFlags[] = {
    {ztATTRIBUTE_FLAG_TEXTURE, kIoTexture},
    {ztATTRIBUTE_FLAG_PACKED_AWAY, kIoPackedAway},
    {ztATTRIBUTE_FLAG_ALWAYS_USED, NUR_SYMFLAG_ALLOCATE_IF_UNUSED},
    {ztATTRIBUTE_FLAG_TEXTURE_BIT_15, NUR_IOFLAG_POINT_COORD},
    {ztATTRIBUTE_FLAG_POINT_COORD, kIoPointSprite},
    {ztATTRIBUTE_FLAG_FEEDS_POSITION, kIoPosition},
    {ztATTRIBUTE_FLAG_INVARIANT, NUR_SYMFLAG_INVARIANT},
    {ztATTRIBUTE_FLAG_PER_VERTEX_ARRAY, NUR_SYMFLAG_ARRAYED_PER_VERTEX},
    {ztATTRIBUTE_FLAG_PRECISE, NUR_SYMFLAG_PRECISE},
    {ztATTRIBUTE_FLAG_BLOCK_MEMBER, NUR_SYMFLAG_IOBLOCK_MEMBER},
    {ztATTRIBUTE_FLAG_INSTANCE_MEMBER, NUR_SYMFLAG_INSTANCE_MEMBER},
    {ztATTRIBUTE_FLAG_CENTROID, NUR_IOFLAG_CENTROID},
    {ztATTRIBUTE_FLAG_SAMPLE, NUR_IOFLAG_SAMPLE},
    {ztATTRIBUTE_FLAG_STATICALLY_USED, NUR_SYMFLAG_STATICALLY_USED},
    {ztATTRIBUTE_FLAG_COMPILER_MADE, NUR_SYMFLAG_COMPILER_GEN},
    {ztATTRIBUTE_FLAG_DRIVER_LOCATION, kIoDriverLocation},
};

// Two properties are missing on purpose: whether an output is per patch is told by its storage
// class, and flat or unperspective interpolation comes from shaderMode in describeIo().
constexpr FlagPair kOutputFlags[] = {
    {ztOUTPUT_FLAG_ALWAYS_USED, NUR_SYMFLAG_ALLOCATE_IF_UNUSED},
    {ztOUTPUT_FLAG_CAPTURED, kIoCaptured},
    {ztOUTPUT_FLAG_PER_VERTEX_ARRAY, NUR_SYMFLAG_ARRAYED_PER_VERTEX},
    {ztOUTPUT_FLAG_POSITION, kIoPosition},
    {ztOUTPUT_FLAG_INVARIANT, NUR_SYMFLAG_INVARIANT},
    {ztOUTPUT_FLAG_PRECISE, NUR_SYMFLAG_PRECISE},
    {ztOUTPUT_FLAG_BLOCK_MEMBER, NUR_SYMFLAG_IOBLOCK_MEMBER},
    {ztOUTPUT_FLAG_INSTANCE_MEMBER, NUR_SYMFLAG_INSTANCE_MEMBER},
    {ztOUTPUT_FLAG_CENTROID, NUR_IOFLAG_CENTROID},
    {ztOUTPUT_FLAG_SAMPLE, NUR_IOFLAG_SAMPLE},
    {ztOUTPUT_FLAG_STATICALLY_USED, NUR_SYMFLAG_STATICALLY_USED},
};

// The buffer has room for the three parts and the final zero, so snprintf cuts nothing: "color",
// "$$" and "7" need 5 + 2 + 1 + 1 = 9 bytes.
TZC_ERR addJoinedName(Conversion& c, const char* a, const char* b, const char* d, uint32_t* outId) {
    Vector<char> text(c.mm);
    TZC_TRY(text.resize(std::strlen(a) + std::strlen(b) + std::strlen(d) + 1));
    std::snprintf(text.data(), text.size(), "%s%s%s", a, b, d);
    return NUR_Shader_AddString(c.nur, text.data(), outId);
}

// What attributes and outputs have in common.
template <class Record>
void describeIo(NUR_Symbol* symbol, const Record* record, uint32_t blockId, uint32_t firstReg) {
    // The record's own flags are not translated here, as each kind has its own table. Callers add
    // them afterwards with |=, which keeps the bits set below.
    symbol->precision = translatePrecision(record->precision);
    symbol->ioBlockId = blockId;
    symbol->location = record->location;
    // A location of -1 means that none was given. The number is copied all the same, so readers
    // have to go by the layout flag.
    symbol->layoutFlags = record->location == -1 ? 0 : NUR_LAYOUT_HAS_LOCATION;
    symbol->flags |= NUR_SYMFLAG_ENABLED;
    if (record->shaderMode == ztINTERPOLATE_FLAT) symbol->flags |= NUR_SYMFLAG_FLAT;
    if (record->shaderMode == ztINTERPOLATE_NO_PERSPECTIVE)
        symbol->flags2 |= NUR_SYMFLAG2_NOPERSPECTIVE;
    // The registers are a half-open run: a record of 3 registers that starts at 4 owns 4, 5 and 6,
    // and endVirReg is 7. Callers use endVirReg to bind the run, and for inputs to place the next
    // one.
    symbol->firstVirReg = firstReg;
    symbol->endVirReg = firstReg + sl::registerCountOf(record);
}

// Some inputs change how the whole shader is run, so they leave a mark on the shader as well. The
// test below reads flags of the symbol, which therefore have to be translated before this call.
void noteBuiltinInput(NUR_Shader* nur, const NUR_Symbol* input) {
    const uint32_t name = input->nameId;
    if (nur->kind == NUR_SHADER_GEOMETRY) {
        if (name == NUR_NAME_GL_PRIMITIVE_IDIN) nur->flags |= NUR_SHADERFLAG_READS_PRIMITIVE_ID_IN;
        if (name == NUR_NAME_GL_INVOCATION_ID) nur->flags |= NUR_SHADERFLAG_READS_INVOCATION_ID;
    }
    // An input that the compiler made itself, or that the source never uses, does not turn on
    // sample rate shading.
    const bool isAskedFor =
        input->flags & NUR_SYMFLAG_STATICALLY_USED && !(input->flags & NUR_SYMFLAG_COMPILER_GEN);
    if (isAskedFor && (name == NUR_NAME_GL_SAMPLE_ID || name == NUR_NAME_GL_SAMPLE_POSITION))
        nur->flags |= NUR_SHADERFLAG_SAMPLE_RATE;
}

// Adds one input as a variable and gives it the next free run of registers. NUR_NONE as blockId
// stands for an input outside any block. Inputs that are left out return TZC_OK, with no symbol
// entered in c.attributes and no register used up.
TZC_ERR _tzcConv_ConvertAttribute(Conversion& c, uint32_t position, uint32_t blockId) {
    const ztATTRIBUTE* attribute = c.shader->attributes[position];
    if (sl::isIdInTemp(c.shader, attribute)) return TZC_OK;
    IoNameRoom room;
    uint32_t nameId, typeId;
    // An input whose type is none that exists is left out, and the conversion fails only if code
    // reads it. An output of such a type always fails.
    if (translateType(attribute->type, &typeId)) return TZC_OK;
    // The name may lie in room, which is why room is declared in this function and lives until the
    // name has been added.
    TZC_TRY(
        addName(c.nur, sl::builtinIdOf(attribute), nameInNur(c.shader, attribute, room), &nameId));
    if (attribute->isArray || attribute->arrayLength > 1)
        TZC_TRY(
            NUR_Shader_AddArrayType(c.nur, typeId, attribute->arrayLength, /*stride=*/0, &typeId));
    const bool isPerPatch = attribute->flags & ztATTRIBUTE_FLAG_PER_PATCH;
    NUR_Symbol* input;
    // Two inputs may share a name. The later one then becomes "name$$position", where an output in
    // the same situation is refused.
    TZC_TRY(addNumberedSymbol(c, NUR_SYM_VARIABLE, nameId, position, typeId,
                              isPerPatch ? NUR_STORAGE_PATCH_IN : NUR_STORAGE_IN, &input));
    describeIo(input, attribute, blockId, c.nextAttributeReg);
    input->qualifier = NUR_QUALIFIER_CONST;
    input->flags |= translateFlags(attribute->flags, kAttributeFlags);
    // describeIo() marks every input as enabled, so this flag is what tells the idle ones apart.
    // They still get their registers.
    if (!(attribute->flags & (ztATTRIBUTE_FLAG_ENABLED | ztATTRIBUTE_FLAG_ALWAYS_USED)))
        input->flags |= NUR_SYMFLAG_UNUSED;
    noteBuiltinInput(c.nur, input);
    c.attributes[position] = input;
    // Runs follow each other without gaps, in the order of conversion. With the counter at 4, an
    // input of 3 registers takes 4 to 6 and leaves the counter at 7.
    c.nextAttributeReg = input->endVirReg;
    return bindRegisters(c, input, input->firstVirReg, input->endVirReg,
                         rowTypeOf(c, attribute->type), input->precision, NUR_STORAGE_NONE);
}

// An output without temps gets registers of its own, and so does one on the temps of another, or
// whose temps are not in a row. So far only outputs have entered temps in the list of registers.
// copySharedOutputs() fills those of the last two kinds.
TZC_ERR firstRegisterOf(Conversion& c, const ztOUTPUT* output, uint32_t* outFirst) {
    *outFirst = output->tempIndex;
    // The output keeps its temps only if it has some, no earlier owner has entered the first of
    // them, and they lie in a row. Failing any of these, it falls through to new registers.
    if (*outFirst != ztNO_TEMP && !symbolIn(c.registers, *outFirst) &&
        !sl::liesApart(c.shader, output))
        return TZC_OK;
    *outFirst = NUR_Shader_AllocVirRegs(c.nur, sl::registerCountOf(output));
    // The list has to grow along with the shader's count, since _tzcConv_GetTempVirReg() fails for
    // a number beyond its end instead of extending it.
    return c.registers.resize(NUR_Shader_GetVirRegCount(c.nur));
}

// The first element of an array stands for all of them.
TZC_ERR _tzcConv_ConvertOutput(Conversion& c, uint32_t position, uint32_t blockId) {
    // An earlier element of the same array has filled this slot already, so a second symbol would
    // clash with the first one's name.
    if (c.outputs[position]) return TZC_OK;
    const ztOUTPUT* output = c.shader->outputs[position];
    IoNameRoom room;
    uint32_t nameId, typeId, first;
    TZC_TRY(addName(c.nur, sl::builtinIdOf(output), nameInNur(c.shader, output, room), &nameId));
    TZC_TRY(translateType(output->type, &typeId));
    const bool isArray = output->flags & ztOUTPUT_FLAG_ARRAY || output->arrayLength > 1;
    if (isArray)
        TZC_TRY(NUR_Shader_AddArrayType(c.nur, typeId, output->arrayLength, /*stride=*/0, &typeId));
    const bool isPerPatch = output->flags & ztOUTPUT_FLAG_PER_PATCH;
    // These two are an input and an output at once.
    const bool isInOut = nameId == NUR_NAME_GL_SAMPLE_MASK || nameId == NUR_NAME_SUBSAMPLE_DEPTH;
    // Being both comes before being per patch. Only NUR_STORAGE_PATCH_OUT leads to the per-patch
    // list in listOutputRegisters(); an INOUT goes with the ordinary outputs.
    const uint32_t storage = isInOut      ? NUR_STORAGE_INOUT
                             : isPerPatch ? NUR_STORAGE_PATCH_OUT
                                          : NUR_STORAGE_OUT;
    NUR_Symbol* symbol;
    // addSymbol() is called directly, without the numbered second try that inputs get, so that a
    // name used twice comes back as an error and can be explained to the user.
    const TZC_ERR err = addSymbol(c.nur, NUR_SYM_VARIABLE, nameId, typeId, storage, &symbol);
    if (err == TZC_ERR_ALREADY_PRESENT) {
        // The clash may be with an input or with another output, and the message says which. An
        // input of the same name is looked for among the shader's records, not among the symbols.
        const bool isInput = attributesOf(c.shader).find(
            [&](const ztATTRIBUTE* input) { return sl::nameOf(input) == sl::nameOf(output); });
        const bool isColor = isInput && sl::isBuiltin(output, ztBUILTIN_COLOR);
        return TZC_REFUSE(err, "the %s shader has %s '%s'%s", sl::stageName(c.shader),
                          isInput ? "an input and an output" : "two outputs", sl::shownName(output),
                          isColor ? ": the input is called gl_FrontColor" : "");
    }
    // Errors other than a name clash leave here, before any register is allocated.
    TZC_TRY(err);
    TZC_TRY(firstRegisterOf(c, output, &first));
    describeIo(symbol, output, blockId, first);
    // The oldest language has no locations, and those that its outputs get by default may overlap.
    if (c.shader->type == ztSHADER_TYPE_VERTEX && ztSHADER_IsES11Compiler(c.shader)) {
        // This has to follow describeIo(), which has just filled in both fields from the record.
        symbol->location = -1;
        symbol->layoutFlags = 0;
    }
    symbol->flags |= translateFlags(output->flags, kOutputFlags);
    if (isArray && symbol->precision == NUR_PRECISION_HIGH)
        c.nur->flags |= NUR_SHADERFLAG_HIGHP_OUTPUT_ARRAY;

    // All elements point to the one symbol. A length of 0 counts as 1, and the fill stops at the
    // end of the list: an array of 4 at position 2 of 5 slots fills 3 of them, positions 2 to 4.
    const uint32_t elements = std::clamp(output->arrayLength, 1u, c.outputs.size() - position);
    std::fill_n(&c.outputs[position], elements, symbol);
    TZC_TRY(bindRegisters(c, symbol, first, symbol->endVirReg, rowTypeOf(c, output->type),
                          symbol->precision, storage));
    // Listing comes last because it reads the id of each register's symbol, which bindRegisters()
    // has just created where it was missing.
    return listOutputRegisters(c, symbol);
}

// Goes through the chain of members twice. The first pass builds the struct type that the block's
// symbol needs; the second converts the members, which need the id of that symbol. The caller
// pairs the record type with the function that converts it.
template <class Record>
TZC_ERR convertIoBlock(Conversion& c, const ztIO_BLOCK* block, Members<Record> all,
                       TZC_ERR (*convertMember)(Conversion&, uint32_t, uint32_t)) {
    uint32_t nameId, typeId;
    TZC_TRY(addName(c.nur, sl::builtinIdOf(block), block->names, &nameId));
    TZC_TRY(NUR_Shader_AddStructType(c.nur, /*isUnion=*/false, nameId, /*allowDuplicate=*/false,
                                     &typeId));
    const int32_t first = block->description.firstMember;
    for (const Record* member = all.at(first); member; member = all.at(member->memberLinks.next)) {
        // A member is named "instance.member", and its field "member".
        const int32_t prefix = block->instanceNameLength > 0 ? block->instanceNameLength + 1 : 0;
        // With the instance "v", the prefix is 2 and "v.color" gives "color". A name no longer
        // than the prefix is kept whole, so the pointer never passes the end of it.
        const char* name = member->name + (prefix < member->nameLength ? prefix : 0);
        uint32_t fieldName, fieldType;
        NUR_Symbol* field;
        TZC_TRY(addName(c.nur, sl::builtinIdOf(member), name, &fieldName));
        TZC_TRY(translateType(member->type, &fieldType));
        // A name that the struct already has is not an error: field is null then, and nothing here
        // uses it.
        TZC_TRY(addField(c.nur, typeId, fieldName, fieldType, &field));
    }
    if (block->description.arrayLength > 0)
        TZC_TRY(NUR_Shader_AddArrayType(c.nur, typeId, block->description.arrayLength, /*stride=*/0,
                                        &typeId));

    NUR_Symbol* symbol;
    TZC_TRY(addSymbol(c.nur, NUR_SYM_IOBLOCK, nameId, typeId, NUR_STORAGE_NONE, &symbol));
    symbol->location = block->location;
    symbol->layoutFlags = block->location == -1 ? 0 : NUR_LAYOUT_HAS_LOCATION;
    NUR_IoBlock* record = symbol->ioBlock;
    record->blockNameLength = block->blockNameLength;
    record->instanceNameLength = block->instanceNameLength;
    record->direction = block->description.isOutput ? NUR_STORAGE_OUT : NUR_STORAGE_IN;
    // These bits are copied without translation, so kSharedBlockFlags may hold only flags that
    // have the same value on both sides.
    record->flags |= block->blockFlags & kSharedBlockFlags;
    // The second pass walks by position instead of by record, since convertMember takes the
    // position and fills the slot there.
    for (int32_t at = first; all.at(at); at = all.at(at)->memberLinks.next)
        TZC_TRY(convertMember(c, at, symbol->id));
    return TZC_OK;
}

// Built-ins never count as twins, on either side, because addName() names them by their id and not
// by their text.
template <class Record, class Other>
bool hasTwin(const Record* record, Members<Other> others) {
    return !sl::isBuiltin(record) && others.find([&](const Other* other) {
        return !sl::isBuiltin(other) && sl::nameOf(other) == sl::nameOf(record);
    });
}

}  // namespace

// An input of a D3D vertex shader that shares its name with an output becomes "#input3", after its
// index; the output keeps its name. Otherwise the record's own name is returned. The result may
// point into room, so it is good only as long as room is.
const char* nameInNur(const ztSHADER* shader, const ztATTRIBUTE* input, IoNameRoom& room) {
    if (shader->clientApiVersion != ztCLIENT_D3D || shader->type != ztSHADER_TYPE_VERTEX ||
        !hasTwin(input, outputsOf(shader)))
        return input->name;
    std::snprintf(room, sizeof room, "#input%u", input->index);
    return room;
}

// The mirror image for fragment shaders: here the output gives way and the input keeps its name.
// Between the two functions, vertex outputs and fragment inputs are never renamed.
const char* nameInNur(const ztSHADER* shader, const ztOUTPUT* output, IoNameRoom& room) {
    if (shader->clientApiVersion != ztCLIENT_D3D || shader->type != ztSHADER_TYPE_FRAGMENT ||
        !hasTwin(output, attributesOf(shader)))
        return output->name;
    std::snprintf(room, sizeof room, "#output%u", output->index);
    return room;
}

// The id goes first, and name is used only when the id has no built-in name. For a built-in,
// whatever nameInNur() returned is thus ignored.
TZC_ERR addName(NUR_Shader* nur, int32_t builtinId, const char* name, uint32_t* outNameId) {
    if (!failed(_tzcConv_GetBuiltinNameId(builtinId, outNameId))) return TZC_OK;
    return NUR_Shader_AddString(nur, name, outNameId);
}

TZC_ERR _tzcConv_AddDecoratedName(Conversion& c, uint32_t nameId, const char* suffix,
                                  uint32_t number, uint32_t* outNameId) {
    // The largest 32-bit number has 10 digits, so 12 bytes hold it with its final zero.
    char digits[12];
    std::snprintf(digits, sizeof digits, "%u", number);
    return addJoinedName(c, textAt(c.nur, nameId), suffix, digits, outNameId);
}

// Joins the scope and the name as "scope::name", which keeps equal names from different scopes
// apart.
TZC_ERR _tzcConv_MakeScopedName(Conversion& c, const char* scope, const char* name,
                                uint32_t* outNameId) {
    return addJoinedName(c, scope, "::", name, outNameId);
}

// On failure outSymbol is left as it was. _tzcConv_GetTempVirReg() relies on this: its slot stays
// null, and so does not pass for a finished register.
TZC_ERR addSymbol(NUR_Shader* nur, uint32_t kind, uint32_t nameId, uint32_t typeId,
                  uint32_t storage, NUR_Symbol** outSymbol) {
    uint32_t id;
    TZC_TRY(NUR_Shader_AddSymbol(nur, kind, nameId, typeAt(nur, typeId), storage, &id));
    *outSymbol = symbolAt(nur, id);
    return TZC_OK;
}

// Tries the plain name first and adds the number only on a clash: a second "color" at position 2
// becomes "color$$2". If that is taken too, the caller gets TZC_ERR_ALREADY_PRESENT.
TZC_ERR addNumberedSymbol(Conversion& c, uint32_t kind, uint32_t nameId, uint32_t number,
                          uint32_t typeId, uint32_t storage, NUR_Symbol** outSymbol) {
    const TZC_ERR err = addSymbol(c.nur, kind, nameId, typeId, storage, outSymbol);
    if (err != TZC_ERR_ALREADY_PRESENT) return err;
    TZC_TRY(_tzcConv_AddDecoratedName(c, nameId, "$$", number, &nameId));
    return addSymbol(c.nur, kind, nameId, typeId, storage, outSymbol);
}

// A duplicate field gives TZC_OK with a null outField and leaves the struct unchanged. Whoever
// wants to use the field has to test the pointer, not just the error.
TZC_ERR addField(NUR_Shader* nur, uint32_t structId, uint32_t nameId, uint32_t typeId,
                 NUR_Symbol** outField) {
    uint32_t id = NUR_NONE;
    const TZC_ERR err = NUR_Shader_AddFieldSymbol(nur, nameId, typeAt(nur, typeId),
                                                  typeAt(nur, structId), NUR_STORAGE_NONE, &id);
    *outField = nullptr;
    if (err) return err == TZC_ERR_ALREADY_PRESENT ? TZC_OK : err;
    *outField = symbolAt(nur, id);
    return NUR_Type_AddField(nur, typeAt(nur, structId), id);
}

// Makes the symbol of a register when it is first asked for. Later calls return the same one, and
// their type and precision are ignored, so the first caller decides both. For a register, the
// number of the temp takes the place of a name.
TZC_ERR _tzcConv_GetTempVirReg(Conversion& c, uint32_t temp, uint32_t typeId, uint32_t precision,
                               NUR_Symbol** outReg) {
    if (temp >= c.registers.size()) return TZC_ERR_FAILURE;
    // A reference to the slot, so that addSymbol() below enters the new symbol straight into the
    // list.
    NUR_Symbol*& reg = c.registers[temp];
    if (!reg) {
        TZC_TRY(addSymbol(c.nur, NUR_SYM_VIRREG, temp, typeId, NUR_STORAGE_NONE, &reg));
        reg->precision = precision;
        // NUR_NONE marks a register without an owner, which is what bindRegisters() looks for.
        reg->variableId = NUR_NONE;
    }
    *outReg = reg;
    return TZC_OK;
}

// Gives the type of a single register of a value, so a matrix gives the type of one row. Packed
// types count their logical components, since several of them share one component of the register.
uint32_t rowTypeOf(const Conversion& c, uint32_t legacyType) {
    const ztSHADER_TYPE_INFO& info = sl::typeInfo(legacyType);
    const uint32_t components = info.isPacked ? info.logicalComponents : info.components;
    return c.typeOf(ztTYPE_GetFormat(legacyType), components, info.isPacked);
}

// Ties the registers from first up to, but not including, end to their owner. The owner's own run
// has to be set already, because offsets and the end are taken from it: with firstVirReg 8 and
// endVirReg 11, registers 8, 9 and 10 get the offsets 0, 1 and 2.
TZC_ERR bindRegisters(Conversion& c, const NUR_Symbol* owner, uint32_t first, uint32_t end,
                      uint32_t rowType, uint32_t precision, uint32_t storage) {
    for (uint32_t temp = first; temp < end; ++temp) {
        NUR_Symbol* reg;
        TZC_TRY(_tzcConv_GetTempVirReg(c, temp, rowType, precision, &reg));
        // The first owner keeps a register. A later one passes over it without an error, so the
        // order in which owners are bound matters.
        if (reg->variableId != NUR_NONE) continue;
        reg->variableId = owner->id;
        reg->regOffset = temp - owner->firstVirReg;
        reg->endVirReg = owner->endVirReg;
        reg->storageClass = storage;
        if (owner->flags & NUR_SYMFLAG_LOCAL) reg->functionId = owner->ownerFunction->symbolId;
    }
    return TZC_OK;
}

// Every register of the output must have its symbol by now, as the slots are read without a test
// for null.
TZC_ERR listOutputRegisters(Conversion& c, const NUR_Symbol* output) {
    const bool isPerPatch = output->storageClass == NUR_STORAGE_PATCH_OUT;
    NUR_IdList* list = isPerPatch ? &c.nur->perPatchOutputRegs : &c.nur->outputRegs;
    for (uint32_t temp = output->firstVirReg; temp < output->endVirReg; ++temp)
        TZC_TRY(NUR_IdList_Add(list, c.registers[temp]->id));
    return TZC_OK;
}

TZC_ERR convertAttributes(Conversion& c) {
    for (uint32_t position = 0; position < c.shader->attributeCount; ++position) {
        const ztATTRIBUTE* attribute = c.shader->attributes[position];
        // Slots may be empty. Members of blocks wait for convertIoBlocks(), which can pass the id
        // of their block.
        if (attribute && !(attribute->flags & ztATTRIBUTE_FLAG_BLOCK_MEMBER))
            TZC_TRY(_tzcConv_ConvertAttribute(c, position, NUR_NONE));
    }
    return TZC_OK;
}

TZC_ERR convertOutputs(Conversion& c) {
    for (uint32_t position = 0; position < c.shader->outputCount; ++position) {
        const ztOUTPUT* output = c.shader->outputs[position];
        // Members are left to convertIoBlocks() here as well. Converted now, they would fill their
        // slots without a block, and the later call would return at once.
        if (output && !(output->flags & ztOUTPUT_FLAG_BLOCK_MEMBER))
            TZC_TRY(_tzcConv_ConvertOutput(c, position, NUR_NONE));
    }
    return TZC_OK;
}

TZC_ERR convertIoBlocks(Conversion& c) {
    for (const ztIO_BLOCK* block : ioBlocksOf(c.shader)) {
        // The direction of the block picks both the list that the member positions refer to and
        // the function that converts them.
        TZC_TRY(block->description.isOutput
                    ? convertIoBlock(c, block, outputsOf(c.shader), _tzcConv_ConvertOutput)
                    : convertIoBlock(c, block, attributesOf(c.shader), _tzcConv_ConvertAttribute));
    }
    return TZC_OK;
}

// Where the chip does not capture them, the code has been made to store them itself.
TZC_ERR convertFeedback(Conversion& c) {
    const uint32_t count = c.shader->feedbackVaryingCount;
    if (!count || !ztHW_HasFeature(c.caps, TZC_HW_STREAM_OUT)) return TZC_OK;
    // Running out of memory is kept apart from other failures, all of which become
    // TZC_ERR_FAILURE.
    if (const ztSTATUS status = ztSHADER_InitTransformFeedbackVaryingInfo(c.shader); failed(status))
        return status == ztSTATUS_OUT_OF_MEMORY ? TZC_ERR_OUT_OF_MEMORY : TZC_ERR_FAILURE;
    NUR_TransformFeedbackInfo& feedback = c.nur->transformFeedback;
    TZC_MM* mm = &c.nur->pool.mm;
    // Both lists are made for count entries, but varyings that are skipped below add to neither.
    // They grow together, so an entry of one belongs to the entry at the same place in the other.
    TZC_TRY(NUR_IdList_Init(mm, count, &feedback.varyings));
    TZC_TRY(NUR_ValueList_Init(mm, count, sizeof(NUR_FeedbackRegInfo), &feedback.regInfos));
    for (uint32_t i = 0; i < count; ++i) {
        const ztFEEDBACK_VARYING& varying = c.shader->feedbackVaryings[i];
        const ztOUTPUT* output = varying.output;
        if (!output) continue;
        const ztFEEDBACK_INFO& info = c.shader->feedbackInfos[i];
        // This finds the symbol of the whole array, whichever element was recorded. For a single
        // element the register is then worked out: with firstVirReg 12, element 2 and 3 rows each,
        // it is 12 + 2 * 3 = 18.
        NUR_Symbol* symbol = symbolIn(c.outputs, output->index);
        // An element is captured by its register in the array, wherever the record says it lies.
        if (symbol && !varying.isWholeOutput)
            symbol = symbolIn(c.registers, symbol->firstVirReg + output->arrayIndex * info.rows);
        if (!symbol) continue;
        NUR_FeedbackRegInfo captured = {};
        captured.symbolId = symbol->id;
        captured.byteSize = info.byteSize;
        // Counts rows over all captured elements: an array of 4 with 3 rows each gives 12, while a
        // single element gives 3.
        captured.itemCount = info.rows * (varying.isArray ? output->arrayLength : 1);
        TZC_TRY(NUR_IdList_Add(feedback.varyings, symbol->id));
        TZC_TRY(NUR_ValueList_Add(feedback.regInfos, &captured));
        // For a single element, symbol is its register by now, so the flag lands there and not on
        // the array's variable.
        if (varying.endOfBuffer) symbol->flags2 |= NUR_SYMFLAG2_CLOSES_FEEDBACK_BUFFER;
    }
    // Any mode above ztFEEDBACK_SEPARATE is not passed on, and the field keeps the value it had.
    if (c.shader->feedbackBufferMode <= ztFEEDBACK_SEPARATE)
        feedback.bufferMode = c.shader->feedbackBufferMode;
    return TZC_OK;
}

}  // namespace tzc::convert
