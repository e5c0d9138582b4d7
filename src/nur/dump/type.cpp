// Prints types.
#include <cstring>

#include "nur/dump/text.h"
#include "nur/type/table.h"
#include "support/try.h"
#include "tzc/nur/dump.h"

using namespace tzc;

namespace {

// The order of the rows is the order of printing. Each text brings its own blank, so const and
// volatile together give "const volatile " and the type name can follow directly.
constexpr FlagText kQualifiers[] = {
    {NUR_QUALIFIER_CONST, "const "},           {NUR_QUALIFIER_VOLATILE, "volatile "},
    {NUR_QUALIFIER_RESTRICT, "restrict "},     {NUR_QUALIFIER_READ_ONLY, "read_only "},
    {NUR_QUALIFIER_WRITE_ONLY, "write_only "},
};

// Prints the field list of a struct, one field to a column step. The depth sits in the flag bits
// from NUR_TYPEDUMP_DEPTH_SHIFT upwards: at depth 0 fields start at column 4 and the closing brace
// at 0, at depth 1 they start at 8 and the brace at 4.
TZC_ERR dumpFields(TZC_DUMPER* dumper, const NUR_Type* type, uint64_t flags) {
    // Adding one at the shift raises the depth and leaves the option bits below it alone.
    const uint64_t deeper = flags + (uint64_t{1} << NUR_TYPEDUMP_DEPTH_SHIFT);
    const auto depth = static_cast<uint32_t>(flags >> NUR_TYPEDUMP_DEPTH_SHIFT);
    printText(dumper, " {");
    tzcDumper_DumpBuffer(dumper);
    for (uint32_t id : fieldsOf(type)) {
        const NUR_Symbol* field = symbolAt(dumper->shader, id);
        // An id without a symbol ends the dump, with the opening brace and earlier fields already
        // printed.
        if (!field) return TZC_ERR_FAILURE;
        padToColumn(dumper, (depth + 1) * kTabStop);
        if (const NUR_Type* fieldType = typeAt(dumper->shader, field->typeId)) {
            TZC_TRY(NUR_Type_DumpPrefix(dumper, fieldType, /*doIt=*/true, deeper));
        }
        // Only the fields option is handed on; the depth and the other options stay behind.
        TZC_TRY(NUR_Symbol_DumpDecl(dumper, field, /*withQualifiers=*/false,
                                    flags & NUR_TYPEDUMP_FIELDS));
        printText(dumper, ";");
        if (dumper->verbose && field->fieldInfo) {
            tzcDumper_PrintStrSafe(dumper, "/* offset:%d, virRegOffset:%d */",
                                   field->fieldInfo->offset, field->fieldInfo->regOffset);
        }
        tzcDumper_DumpBuffer(dumper);
    }
    padToColumn(dumper, depth * kTabStop);
    printText(dumper, "}");
    return TZC_OK;
}

}  // namespace

const char* tzc::addressSpacePrefix(uint32_t addressSpace) {
    // The mask keeps the index inside the four entries, so higher bits are ignored: 5 reads entry
    // 1.
    constexpr const char* kPrefixes[] = {"", "global_space ", "const_space ", "local_space "};
    return kPrefixes[addressSpace & 3];
}

void tzc::printQualifiers(TZC_DUMPER* dumper, uint32_t qualifier) {
    printFlags(dumper, qualifier, kQualifiers);
}

// Pointers and arrays recurse into their base first and add their own mark afterwards, so the text
// grows from the inside out. With the tight and plain pointer options, a pointer to an array of 4
// prints the element type, then "[4]", then "*". Where a needed base type is not found, the dump
// fails.
TZC_ERR NUR_Type_Dump(TZC_DUMPER* dumper, const NUR_Type* type, uint32_t doIt, uint64_t flags) {
    if (!doIt) return TZC_OK;
    const NUR_Shader* shader = dumper->shader;
    const bool isTight = flags & NUR_TYPEDUMP_TIGHT;
    const NUR_Type* base = typeAt(shader, type->baseTypeId);
    const char* name = textAt(shader, type->nameId);
    // The name is looked into only when the name id is not zero; an empty name counts as none.
    const bool isNameless = type->flags & NUR_TYPEFLAG_ANONYMOUS || !type->nameId || !*name;

    switch (type->kind) {
        case NUR_TYPEKIND_POINTER:
            if (!base) return TZC_ERR_FAILURE;
            if (!(flags & NUR_TYPEDUMP_PLAIN_POINTER)) {
                printText(dumper, addressSpacePrefix(type->addressSpace));
                printQualifiers(dumper, type->qualifier);
            }
            // A struct may point to itself: inside of one, no other is opened through a pointer.
            if (flags >> NUR_TYPEDUMP_DEPTH_SHIFT) flags &= ~uint64_t{NUR_TYPEDUMP_FIELDS};
            TZC_TRY(NUR_Type_Dump(dumper, base, /*doIt=*/true, flags));
            printText(dumper, isTight ? "*" : " *");
            return TZC_OK;

        case NUR_TYPEKIND_ARRAY: {
            if (!base) return TZC_ERR_FAILURE;
            // The float omission must not reach the elements, or an array of floats would show
            // nothing but its length.
            const uint64_t elementFlags = flags & ~uint64_t{NUR_TYPEDUMP_OMIT_FLOAT};
            TZC_TRY(NUR_Type_Dump(dumper, base, /*doIt=*/true, elementFlags));
            tzcDumper_PrintStrSafe(dumper, isTight ? "[%d]" : "[%d] ", arrayLengthOf(type));
            return TZC_OK;
        }
        case NUR_TYPEKIND_STRUCT:
            if (isNameless) {
                printText(dumper, "__anonymous ");
            } else {
                tzcDumper_PrintStrSafe(dumper, "%s %s",
                                       type->flags & NUR_TYPEFLAG_UNION ? "union" : "struct", name);
            }
            // Nested structs come back here through NUR_Type_DumpPrefix, one level deeper each
            // time.
            if (flags & NUR_TYPEDUMP_FIELDS && type->fields) return dumpFields(dumper, type, flags);
            return TZC_OK;

        case NUR_TYPEKIND_FUNCTION:
            // Only the base type is shown, with a blank after it; parameters are not printed here.
            return base ? NUR_Type_DumpPrefix(dumper, base, /*doIt=*/true, flags) : TZC_ERR_FAILURE;
        case NUR_TYPEKIND_TYPEDEF:
            // The name stands for the type, so the base is not followed.
            printText(dumper, isNameless ? "__anonymous " : name);
            return TZC_OK;
        case NUR_TYPEKIND_ENUM:
            if (isNameless) {
                printText(dumper, "__anonymous ");
            } else {
                tzcDumper_PrintStrSafe(dumper, "enum %s", name);
            }
            return TZC_OK;

        default:
            // Kinds without a case of their own print nothing unless the id is built in, and that
            // is no error.
            if (!isBuiltinType(type->typeId)) return TZC_OK;
            // Kernels prefer the alternative name where the row has one, and the option to omit
            // float has no effect on them.
            if (isOpenClKernel(shader)) {
                const NUR_BuiltinTypeInfo& row = builtinType(type->typeId);
                printText(dumper, row.altName ? row.altName : row.name);
            } else if (type->typeId != NUR_TYPE_FLOAT || !(flags & NUR_TYPEDUMP_OMIT_FLOAT)) {
                printText(dumper, builtinType(type->typeId).name);
            }
            return TZC_OK;
    }
}

TZC_ERR NUR_Type_DumpPrefix(TZC_DUMPER* dumper, const NUR_Type* type, uint32_t doIt,
                            uint64_t flags) {
    if (!doIt) return TZC_OK;
    TZC_TRY(NUR_Type_Dump(dumper, type, /*doIt=*/true, flags));
    // The blank goes with the name: where NUR_Type_Dump left out float, the blank is left out too.
    // The test is on the outermost type, so a pointer to float still gets its blank.
    const bool isOmitted = type->typeId == NUR_TYPE_FLOAT && flags & NUR_TYPEDUMP_OMIT_FLOAT;
    if (!isOmitted || isOpenClKernel(dumper->shader)) printText(dumper, " ");
    return TZC_OK;
}

// Builds the text in a local buffer behind a one-byte mark and copies it out only when it is
// complete, so the caller's buffer stays untouched on failure.
TZC_ERR NUR_Type_DumpToString(NUR_Shader* shader, uint32_t typeId, char* buffer, uint32_t size) {
    const NUR_Type* type = typeAt(shader, typeId);
    if (!type) return TZC_ERR_FAILURE;
    // What does not fit the dumper is lost with all before it, and so with the mark.
    constexpr char kMark = 1;
    char text[1024] = {kMark};
    TZC_DUMPER dumper;
    tzcDumper_Initialize(&dumper, nullptr, nullptr, text, sizeof text);
    // The text starts behind the mark, so the position counts one more than its length.
    dumper.position = 1;
    dumper.shader = shader;
    TZC_TRY(NUR_Type_Dump(&dumper, type, /*doIt=*/true,
                          NUR_TYPEDUMP_PLAIN_POINTER | NUR_TYPEDUMP_TIGHT));
    // That extra one equals the room for the final zero: a text of 3 letters ends at position 4,
    // needs a size of at least 4, and 4 bytes are copied.
    if (text[0] != kMark || size < dumper.position) return TZC_ERR_TOO_SHORT;
    std::memcpy(buffer, text + 1, dumper.position);  // with the zero at its end
    return TZC_OK;
}
