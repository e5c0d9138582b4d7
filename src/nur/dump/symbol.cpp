// Prints symbols, uniforms and blocks.
#include "tzc/nur/symbol.h"
#include "nur/dump/text.h"
#include "nur/type/table.h"
#include "support/try.h"
#include "tzc/nur/dump.h"
#include "tzc/nur/shader.h"
#include "tzc/nur/type.h"

using namespace tzc;

namespace {

// Most of these end in a blank of their own; another one follows every name.
constexpr const char* kStorageClassNames[] = {
    nullptr,   "in ",       "out ",    "patch in ", "patch out ", "patch in out ", "inout ",
    "local ",  "global ",   "inparm ", "outparm ",  "ioparm ",    "func_static ",  "file_static ",
    "extern ", "register ", nullptr,   "addr_reg ", "shared",
};
// The storage class is the index, so the names must stand in the order of the enumeration. The
// check notices a missing or surplus name, but not two that were swapped.
static_assert(std::size(kStorageClassNames) == NUR_STORAGE_SHARED + 1);

// Indexed by uniform kind, in the order of its enumeration. For uniform-like symbols the kind is
// stored in storageClass, see roleName.
constexpr const char* kUniformKindNames[] = {
    "uniform ",
    "kernel_arg ",
    "kernel_arg_local ",
    "kernel_arg_sampler ",
    "kernel_arg_const ",
    "kernel_arg_local_mem_size ",
    "kernel_arg_private ",
    "local_addr_space ",
    "private_addr_space ",
    "const_addr_space ",
    "global_size ",
    "local_size ",
    "num_groups ",
    "num_groups_for_single_gpu ",
    "global_offset ",
    "work_dim ",
    "trans_feedback_buffer ",
    "trans_feedback_state ",
    "printf_address",
    "workitem_printf_buffer_size",
    "uniform block_member ",
    "uniform block_addr ",
    "lod_min_max ",
    "level_base_size ",
    "levels_samples ",
    "uniform_struct",
    "storage block_addr ",
    "sample location",
    "multiSample buffers",
    "uniform_temp_reg_spill_mem_address",
    "const_border_value",
    "push_constant",
    "sampled_image",
    "extra_layer",
    "base_instance",
    "gl_sampler_for_image_t",
    "gl_image_for_image_t",
    "workThreadCount",
    "workGroupCount",
    "localtime_const ",
    "general_patch",
    "workGroupIdOffset",
    "globalInvocationIdOffset",
    "texelBufferToImage",
    "global_work_scale",
    "viewIndex",
};
// A new kind without a name stops the build here instead of shifting or overrunning the table. Its
// position still has to be checked by hand.
static_assert(std::size(kUniformKindNames) == NUR_UNIFORM_KIND_COUNT);

// Kept apart from kSymbolFlags because the interpolation, flat or noperspective, is printed
// between the two groups. It cannot be a table entry, since noperspective lives in flags2 and
// shows only when flat is not set.
constexpr FlagText kSymbolFlagsBeforeFlat[] = {
    {NUR_SYMFLAG_ENABLED, " enabled"},
    {NUR_SYMFLAG_INACTIVE, " inactive"},
};
constexpr FlagText kSymbolFlags[] = {
    {NUR_SYMFLAG_INVARIANT, " invariant"},
    {NUR_SYMFLAG_FIELD, " is_field"},
    {NUR_SYMFLAG_COMPILER_GEN, " compiler_gen"},
    {NUR_SYMFLAG_BUILTIN, " builtin"},
    {NUR_SYMFLAG_ARRAYED_PER_VERTEX, " arrayed_per_vertex"},
    {NUR_SYMFLAG_PRECISE, " precise"},
    {NUR_SYMFLAG_LD_ST_ATTR, " ld_st_attr"},
    {NUR_SYMFLAG_STATICALLY_USED, " statically_used"},
    {NUR_SYMFLAG_VECTORIZED_OUT, " vectorized_out"},
    {NUR_SYMFLAG_IOBLOCK_MEMBER, " is_ioblock_member"},
    {NUR_SYMFLAG_INSTANCE_MEMBER, " is_instance_member"},
    {NUR_SYMFLAG_UNUSED, " unused"},
    {NUR_SYMFLAG_UNDEFINED, " unDef"},
    {NUR_SYMFLAG_PASS_BY_REF, " passByRef"},
};

// These bits are read from symbol->flags and not from the uniform record. They have this meaning
// only on uniform-like symbols, so NUR_Uniform_Dump tests for that before it uses the table.
constexpr FlagText kUniformFlags[] = {
    {NUR_UNIFLAG_LOAD_TIME_CONST, " load_time_const"},
    {NUR_UNIFLAG_INITIALIZED, " compile_time_initialized"},
    {NUR_UNIFLAG_USED, " used_in_shader"},
    {NUR_UNIFLAG_USED_IN_LTC, " used_in_LTC"},
    {NUR_UNIFLAG_MOVED_TO_DUB, " moved_to_DUB"},
    {NUR_UNIFLAG_USED_IN_TEXTURE_SIZE, " used_in_texture_size"},
    {NUR_UNIFLAG_IMPLICITLY_USED, " implicitly_used"},
    {NUR_UNIFLAG_FORCED_ACTIVE, " forced_to_active"},
    {NUR_UNIFLAG_MOVING_TO_DUBO, " moving_to_DUBO"},
    {NUR_UNIFLAG_ALWAYS_IN_DUB, " always_in_DUB"},
    {NUR_UNIFLAG_MOVED_TO_DUBO, " moved_to_DUBO"},
    {NUR_UNIFLAG_MOVED_TO_CUBO, " moved_to_CUBO"},
    {NUR_UNIFLAG_ATOMIC_COUNTER, " atomic_counter"},
    {NUR_UNIFLAG_SAMPLER_AS_CONST, " Treat_sampler_as_const"},
};

// Never null: an OpenCL kernel, or a precision beyond the table, gives an empty string, which
// callers can print or test by its first character.
const char* precisionPrefix(const TZC_DUMPER* dumper, const NUR_Symbol* symbol) {
    constexpr const char* kPrefixes[] = {"", "lp ", "mp ", "hp ", "anyp "};
    if (isOpenClKernel(dumper->shader) || symbol->precision >= std::size(kPrefixes)) return "";
    return kPrefixes[symbol->precision];
}

// What a variable or uniform is to its shader; null for other kinds of symbols.
const char* roleName(const NUR_Symbol* symbol) {
    // One bit per symbol kind, so each kind listed must be below 32.
    constexpr uint32_t kVariableLike =
        1 << NUR_SYM_VARIABLE | 1 << NUR_SYM_BUFFER | 1 << NUR_SYM_FUNCTION | 1 << NUR_SYM_TEXTURE |
        1 << NUR_SYM_CONST | 1 << NUR_SYM_VIRREG | 1 << NUR_SYM_TYPE | 1 << NUR_SYM_IOBLOCK;
    // The same field, storageClass, holds a uniform kind on these symbols and a storage class on
    // the others. Asking the wrong table would give a valid but false name, so this test has to
    // come first.
    if (isUniformLike(symbol)) return uniformKindName(symbol->storageClass);
    return kVariableLike >> symbol->kind & 1 ? storageClassName(symbol->storageClass) : nullptr;
}

// Writes the qualifiers in a fixed order, each with its own trailing blank: per-vertex array,
// address space, general qualifiers, precision, precise, interpolation, role. Nothing is written
// for those that do not apply.
void dumpQualifiers(TZC_DUMPER* dumper, const NUR_Symbol* symbol) {
    if (symbol->flags & NUR_SYMFLAG_ARRAYED_PER_VERTEX) printText(dumper, "(ArrayedPerVertex) ");
    printText(dumper, addressSpacePrefix(symbol->addressSpace));
    printQualifiers(dumper, symbol->qualifier);
    printText(dumper, precisionPrefix(dumper, symbol));
    if (symbol->flags & NUR_SYMFLAG_PRECISE) printText(dumper, "precise ");
    // Flat wins if both are set; NUR_Symbol_Dump uses the same order for its flags.
    if (symbol->flags & NUR_SYMFLAG_FLAT) {
        printText(dumper, "flat ");
    } else if (symbol->flags2 & NUR_SYMFLAG2_NOPERSPECTIVE) {
        printText(dumper, "noperspective ");
    }
    // Null stands for a symbol kind without a role, or for a storage class without a name, and
    // prints nothing.
    if (const char* role = roleName(symbol)) tzcDumper_PrintStrSafe(dumper, "%s ", role);
}

void dumpLayout(TZC_DUMPER* dumper, const NUR_Symbol* symbol) {
    // Any one of these is enough to open a layout. NUR_LAYOUT_HAS_LOCATION is missing because a
    // location counts only when it is not 0, which is tested separately.
    constexpr uint32_t kShown = NUR_LAYOUT_PACKED | NUR_LAYOUT_SHARED | NUR_LAYOUT_STD140 |
                                NUR_LAYOUT_ROW_MAJOR | NUR_LAYOUT_COLUMN_MAJOR | NUR_LAYOUT_STD430 |
                                NUR_LAYOUT_HAS_BINDING | NUR_LAYOUT_HAS_OFFSET |
                                NUR_LAYOUT_HAS_BLEND | NUR_LAYOUT_HAS_IMAGE_FORMAT;
    constexpr FlagText kArrangements[] = {
        {NUR_LAYOUT_PACKED, "packed "},       {NUR_LAYOUT_SHARED, "shared "},
        {NUR_LAYOUT_STD140, "std140 "},       {NUR_LAYOUT_STD430, "std430 "},
        {NUR_LAYOUT_ROW_MAJOR, "row_major "}, {NUR_LAYOUT_COLUMN_MAJOR, "column_major "},
    };
    const uint32_t flags = symbol->layoutFlags;
    // -1 means that no set was given; set 0 is a real one and is shown.
    const bool hasSet = symbol->descriptorSet != -1;
    // A location of 0 is only shown beside something else.
    const bool hasFurtherLocation = flags & NUR_LAYOUT_HAS_LOCATION && symbol->location;
    // Without this an ordinary symbol would print an empty layout(). A lone location of 3 gives
    // layout(location=3 ), a lone location of 0 gives nothing, and location 0 with binding 2 shows
    // both.
    if (!(flags & kShown) && !hasFurtherLocation && !hasSet) return;

    printText(dumper, "layout(");
    printFlags(dumper, flags, kArrangements);
    // Prints a number only if its flag is set, as the field has no meaning otherwise.
    const auto number = [&](uint32_t flag, const char* format, uint32_t value) {
        if (flags & flag) tzcDumper_PrintStrSafe(dumper, format, value);
    };
    number(NUR_LAYOUT_HAS_LOCATION, "location=%d ", symbol->location);
    number(NUR_LAYOUT_HAS_BINDING, "binding=%d ", symbol->binding);
    number(NUR_LAYOUT_HAS_OFFSET, "offset=%d ", symbol->offset);
    // The blend bits are part of the flags word and are printed where they stand, not shifted down
    // to 0.
    number(NUR_LAYOUT_HAS_BLEND, "blend=%x ",
           flags & NUR_LAYOUT_BLEND_MASK << NUR_LAYOUT_BLEND_SHIFT);
    number(NUR_LAYOUT_HAS_IMAGE_FORMAT, "image_format=%x ", symbol->imageFormat);
    if (hasSet) tzcDumper_PrintStrSafe(dumper, "set=%d ", symbol->descriptorSet);
    printText(dumper, ") ");
}

// Prints the bare name in the form its kind calls for. Constants show their value, virtual
// registers their number, and fields the struct they belong to. Only a constant that cannot be
// found, or a struct type that fails to print, makes it fail.
TZC_ERR dumpName(TZC_DUMPER* dumper, const NUR_Symbol* symbol) {
    const NUR_Shader* shader = dumper->shader;
    const char* name = NUR_Symbol_GetNameString(shader, symbol);
    switch (symbol->kind) {
        case NUR_SYM_UNKNOWN:
            return TZC_OK;
        case NUR_SYM_FIELD:
            if (const NUR_Type* type = typeAt(shader, symbol->structTypeId)) {
                TZC_TRY(NUR_Type_Dump(dumper, type, /*doIt=*/true, /*flags=*/0));
            } else {
                printText(dumper, "??");
            }
            tzcDumper_PrintStrSafe(dumper, "::%s", name);
            return TZC_OK;
        case NUR_SYM_FUNCTION:
            tzcDumper_PrintStrSafe(dumper, "@%s", name);
            return TZC_OK;
        case NUR_SYM_CONST: {
            const NUR_Const* constant = constantAt(shader, symbol->constId);
            return constant ? NUR_Const_Dump(dumper, constant) : TZC_ERR_FAILURE;
        }
        case NUR_SYM_VIRREG:
            tzcDumper_PrintStrSafe(dumper, "temp(%u)", symbol->regNumber);
            return TZC_OK;
        default:
            printText(dumper, name);
            return TZC_OK;
    }
}

// That of a kernel's argument may stand in its uniform record alone.
const NUR_Type* typeOf(const NUR_Symbol* symbol) {
    const NUR_Shader* shader = shaderOf(symbol);
    const NUR_Type* type = typeAt(shader, symbol->typeId);
    // The symbol's own type takes precedence. Only a uniform that has a record goes on to the
    // fallback; for the rest a missing type stays null, which makes NUR_Symbol_Dump fail.
    if (type || symbol->kind != NUR_SYM_UNIFORM || !symbol->uniform) return type;
    const NUR_Uniform* uniform = symbol->uniform;
    // Both are needed: the key says that the uniform is an argument at all, and a type id of 0
    // says that no type was recorded.
    const bool isTypedArgument = uniform->bindingKey != kNoArgument && uniform->typeId;
    return isTypedArgument ? typeAt(shader, uniform->typeId) : nullptr;
}

// Prints the value a uniform was initialized with. An array has one constant id per element in
// constIds, any other type a single one in constId, so the type must be the symbol's own.
void dumpInitializer(TZC_DUMPER* dumper, const NUR_Uniform* uniform, const NUR_Type* type) {
    const auto dumpConstant = [dumper](uint32_t id) {
        // An id without a constant prints nothing. In an array its place stays empty between the
        // commas, so the later values keep their positions.
        if (const NUR_Const* constant = constantAt(dumper->shader, id)) {
            (void)NUR_Const_Dump(dumper, constant);
        }
    };
    if (type->kind != NUR_TYPEKIND_ARRAY) {
        printText(dumper, " = ");
        dumpConstant(uniform->constId);
        return;
    }
    printText(dumper, " = {");
    // Without a list of ids the array prints as empty braces.
    for (uint32_t i = 0; uniform->constIds && i < arrayLengthOf(type); ++i) {
        if (i) printText(dumper, ", ");
        dumpConstant(uniform->constIds[i]);
    }
    printText(dumper, "}");
}

void dumpUniformPlace(TZC_DUMPER* dumper, const NUR_Symbol* symbol, const NUR_Type* type) {
    const NUR_Uniform* uniform = symbol->uniform;
    if (!uniform) return;
    tzcDumper_PrintStrSafe(dumper, " ==> uniform(%u)", uniform->index);
    // -1 means that no hardware register has been assigned, so neither the register nor its
    // swizzle is shown.
    if (uniform->hwReg != -1) {
        // Samplers are numbered apart from constants, hence :s(3) against :c(3). A sampler that is
        // treated as a constant is shown with c.
        const bool isSampler =
            symbol->kind == NUR_SYM_SAMPLER && !(symbol->flags & NUR_UNIFLAG_SAMPLER_AS_CONST);
        tzcDumper_PrintStrSafe(dumper, isSampler ? " :s(%d)" : " :c(%d)", uniform->hwReg);
        (void)NUR_Swizzle_Dump(dumper, uniform->swizzle);
    }
    if (symbol->flags & NUR_UNIFLAG_INITIALIZED) dumpInitializer(dumper, uniform, type);
}

// Says where the symbol lives: its uniform, its virtual registers or its offset in a struct.
// Symbols of other kinds, and fields without a fieldInfo, add nothing.
void dumpPlace(TZC_DUMPER* dumper, const NUR_Symbol* symbol, const NUR_Type* type) {
    // Comes before the tests by kind, so a symbol that has a uniform is described by it and not by
    // registers.
    if (hasUniform(symbol)) {
        dumpUniformPlace(dumper, symbol, type);
    } else if (symbol->kind == NUR_SYM_VARIABLE || symbol->kind == NUR_SYM_TEXTURE) {
        const uint32_t count = NUR_Type_GetVirRegCount(shaderOf(symbol), type, kOwnLength);
        const uint32_t first = symbol->firstVirReg;
        // The range includes both ends: first 12 with a count of 3 prints temp(12 - 14). With a
        // count of 1 or less only the first register is shown.
        tzcDumper_PrintStrSafe(dumper, " ==> temp(%u", first);
        if (count >= 2) tzcDumper_PrintStrSafe(dumper, " - %u", first + count - 1);
        printText(dumper, ")");
    } else if (symbol->kind == NUR_SYM_FIELD && symbol->fieldInfo) {
        const NUR_FieldInfo* info = symbol->fieldInfo;
        tzcDumper_PrintStrSafe(dumper, " ==> fieldInfo(offset:%d, ", info->offset);
        // Bit positions are given for bit fields only: offset:8, startBit:3, bits:5, tempOffset:2.
        if (info->isBitField) {
            tzcDumper_PrintStrSafe(dumper, "startBit:%d, bits:%d,", info->startBit, info->bitCount);
        }
        tzcDumper_PrintStrSafe(dumper, " tempOffset:%d)", info->regOffset);
    }
}

}  // namespace

// Null for a class past the table and also for the two entries without a name, so the result must
// be tested before it is printed.
const char* tzc::storageClassName(uint32_t storageClass) {
    return storageClass < std::size(kStorageClassNames) ? kStorageClassNames[storageClass]
                                                        : nullptr;
}

// The table has no gaps, so null means only that the number is out of range.
const char* tzc::uniformKindName(uint32_t uniformKind) {
    return uniformKind < std::size(kUniformKindNames) ? kUniformKindNames[uniformKind] : nullptr;
}

// Writes qualifiers, layout and name, in that order, without the type or the place. Other dumps
// use it wherever a symbol is mentioned; NUR_Symbol_Dump adds the rest.
TZC_ERR NUR_Symbol_DumpDecl(TZC_DUMPER* dumper, const NUR_Symbol* symbol, uint32_t withQualifiers,
                            uint32_t withLayout) {
    if (withQualifiers) {
        dumpQualifiers(dumper, symbol);
    } else if (const char* precision = precisionPrefix(dumper, symbol); *precision) {
        // Even without qualifiers the precision is kept. The prefix ends in a blank and the format
        // adds another, so two of them stand before the name.
        tzcDumper_PrintStrSafe(dumper, "%s ", precision);
    }
    // The layout needs both the caller's wish and a verbose dumper.
    if (withLayout && dumper->verbose) dumpLayout(dumper, symbol);
    return dumpName(dumper, symbol);
}

TZC_ERR NUR_Symbol_Dump(TZC_DUMPER* dumper, const NUR_Symbol* symbol, uint32_t flags) {
    // The type is found before anything is written, so a symbol without one fails and leaves no
    // partial line.
    const NUR_Type* type = typeOf(symbol);
    if (!type) return TZC_ERR_FAILURE;
    // Only the NUR_TYPEDUMP_FIELDS bit reaches the type, whereas any nonzero flags ask for the
    // layout on the next line.
    TZC_TRY(NUR_Type_DumpPrefix(dumper, type, /*doIt=*/true, flags & NUR_TYPEDUMP_FIELDS));
    TZC_TRY(NUR_Symbol_DumpDecl(dumper, symbol, /*withQualifiers=*/true, /*withLayout=*/flags));
    dumpPlace(dumper, symbol, type);

    if (dumper->verbose) {
        printText(dumper, " common_flags:<");
        printFlags(dumper, symbol->flags, kSymbolFlagsBeforeFlat);
        if (symbol->flags & NUR_SYMFLAG_FLAT) {
            printText(dumper, " flat");
        } else if (symbol->flags2 & NUR_SYMFLAG2_NOPERSPECTIVE) {
            printText(dumper, " noperspective");
        }
        // Of a uniform too, whose upper flags have other meanings (kUniformFlags). The established
        // form of the dump has it so.
        printFlags(dumper, symbol->flags, kSymbolFlags);
        printText(dumper, " >");
    }
    return TZC_OK;
}

// Prints one uniform as a declaration ending in a semicolon. The symbol does most of the work;
// offset and block index come from the uniform record, where -1 stands for none.
TZC_ERR NUR_Uniform_Dump(TZC_DUMPER* dumper, const NUR_Uniform* uniform) {
    const NUR_Symbol* symbol = symbolAt(dumper->shader, uniform->symbolId);
    if (!symbol) return TZC_ERR_FAILURE;
    // NUR_TYPEDUMP_FIELDS is not 0, so besides the fields it also switches on the layout in a
    // verbose dump.
    TZC_TRY(NUR_Symbol_Dump(dumper, symbol, NUR_TYPEDUMP_FIELDS));
    if (uniform->offset != -1) tzcDumper_PrintStrSafe(dumper, " offset %d", uniform->offset);
    if (uniform->blockIndex != -1) {
        tzcDumper_PrintStrSafe(dumper, " ubIndex %d", uniform->blockIndex);
    }
    if (dumper->verbose) {
        printText(dumper, " uniform_flags:<");
        // The brackets are printed in any case, but the names only where the flag bits have their
        // uniform meaning.
        if (isUniformLike(symbol)) printFlags(dumper, symbol->flags, kUniformFlags);
        printText(dumper, " >");
    }
    printText(dumper, ";");
    tzcDumper_DumpBuffer(dumper);
    return TZC_OK;
}

// Shared by uniform and storage blocks. Both lookups are done before the first output, so a
// missing symbol or type leaves no opened brace. On success the caller has to close the block with
// dumpBlockEnd.
static TZC_ERR dumpBlockHead(TZC_DUMPER* dumper, uint32_t symbolId, uint32_t dataSize) {
    const NUR_Symbol* symbol = symbolAt(dumper->shader, symbolId);
    const NUR_Type* type = symbol ? typeAt(dumper->shader, symbol->typeId) : nullptr;
    if (!type) return TZC_ERR_FAILURE;
    TZC_TRY(NUR_Type_DumpPrefix(dumper, type, /*doIt=*/true, NUR_TYPEDUMP_FIELDS));
    TZC_TRY(NUR_Symbol_DumpDecl(dumper, symbol, /*withQualifiers=*/true, /*withLayout=*/true));
    tzcDumper_PrintStrSafe(dumper, " size %d {\n", dataSize);
    return TZC_OK;
}

static void dumpBlockEnd(TZC_DUMPER* dumper) {
    printText(dumper, "};\n");
    tzcDumper_DumpBuffer(dumper);
}

TZC_ERR NUR_UniformBlock_Dump(TZC_DUMPER* dumper, const NUR_UniformBlock* block) {
    TZC_TRY(dumpBlockHead(dumper, block->symbolId, block->dataSize));
    for (uint32_t i = 0; i < block->memberCount; ++i) {
        // A member that fails ends the dump at once, and the closing brace is then not written.
        TZC_TRY(NUR_Uniform_Dump(dumper, block->members[i]));
        printText(dumper, ";\n");  // the second one is part of the form
    }
    dumpBlockEnd(dumper);
    return TZC_OK;
}

TZC_ERR NUR_StorageBlock_Dump(TZC_DUMPER* dumper, const NUR_StorageBlock* block) {
    // Only the head with its size is shown: the members of a storage block are not listed, so the
    // braces stay empty.
    TZC_TRY(dumpBlockHead(dumper, block->symbolId, block->dataSize));
    dumpBlockEnd(dumper);
    return TZC_OK;
}
