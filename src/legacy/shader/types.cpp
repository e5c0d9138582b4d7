// The type table, and the way back from a format and a shape to a type.
#include "tzc/legacy/types.h"

#include "legacy/shader/views.h"

using namespace tzc;

// Builds two tables from one list and answers lookups on them: by type id for shape, name, packing
// and format, and by format and shape for a type id. Both tables are indexed by type id, so the
// entries of types.inc have to stand in the order of the ids. Lookups by type go through
// sl::typeInfo(), which turns an id beyond the table into the row of the unknown type. The way
// back computes an id from the scalar's id or from a small matrix table.
const ztSHADER_TYPE_INFO ztvShaderTypeInfo[ztTYPE_COUNT] = {
#define TYPE(id, components, logical, rows, rowType, componentType, category, name, packed, \
             format)                                                                        \
    {ztTYPE_##id,                                                                           \
     components,                                                                            \
     logical,                                                                               \
     rows,                                                                                  \
     ztTYPE_##rowType,                                                                      \
     ztTYPE_##componentType,                                                                \
     ztCATEGORY_##category,                                                                 \
     0,                                                                                     \
     name,                                                                                  \
     packed,                                                                                \
     0},
#include "legacy/shader/types.inc"
#undef TYPE
};

namespace {

// Expanded from the same list as the type table, so that one index fits both.
constexpr uint8_t kFormats[ztTYPE_COUNT] = {
#define TYPE(id, components, logical, rows, rowType, componentType, category, name, packed, \
             format)                                                                        \
    ztSL_##format,
#include "legacy/shader/types.inc"
#undef TYPE
};

// The vectors of two, three and four follow their scalar.
uint32_t vectorOf(uint32_t scalar, int32_t components) {
    // Any other count, 0 and negatives too, gives the vector of four: 3 components add 2 to the
    // scalar's id, 0 components add 3.
    return scalar + (components >= 1 && components <= 4 ? components - 1 : 3);
}

// A FLOAT_2X3 has two columns and three rows. In ztSHADER_TYPE_INFO its `rows` are 2, for there
// they count registers, of which each column takes one.
uint32_t matrixOf(int32_t columns, int32_t rows) {
    static constexpr uint32_t kMatrices[3][3] = {
        {ztTYPE_FLOAT_2X2, ztTYPE_FLOAT_2X3, ztTYPE_FLOAT_2X4},
        {ztTYPE_FLOAT_3X2, ztTYPE_FLOAT_3X3, ztTYPE_FLOAT_3X4},
        {ztTYPE_FLOAT_4X2, ztTYPE_FLOAT_4X3, ztTYPE_FLOAT_4X4},
    };
    // Without a usable row count the columns are ignored, even valid ones.
    if (rows < 2 || rows > 4) return ztTYPE_FLOAT_4X4;
    // Rows are known to be 2 to 4 here, so a bad column count gives a square matrix: 1 column and
    // 3 rows become FLOAT_3X3.
    if (columns < 2 || columns > 4) columns = rows;
    // Two columns and three rows read kMatrices[0][1], FLOAT_2X3.
    return kMatrices[columns - 2][rows - 2];
}

}  // namespace

// Each result pointer may be null. The name is not a copy, so the caller must not free it.
void ztTYPE_GetTypeInfo(uint32_t type, uint32_t* components, uint32_t* rows, const char** name) {
    const ztSHADER_TYPE_INFO& info = sl::typeInfo(type);
    if (components) *components = info.components;
    if (rows) *rows = info.rows;
    if (name) *name = info.name;
}

uint32_t ztTYPE_IsTypePacked(uint32_t type) {
    return sl::typeInfo(type).isPacked;
}

uint32_t ztTYPE_GetFormat(uint32_t type) {
    // Indexes with the type of the row found, not with the argument, which may lie beyond
    // kFormats.
    return kFormats[sl::typeInfo(type).type];
}

uint32_t ztTYPE_GetTypeFromFormat(uint32_t format, int32_t components, int32_t rows) {
    switch (format) {
        case ztSL_FLOAT:
            // Only this format looks at rows; 0 counts as 1, and a negative count ends as
            // FLOAT_4X4.
            return rows == 0 || rows == 1 ? vectorOf(ztTYPE_FLOAT, components)
                                          : matrixOf(components, rows);
        // The narrow integers share the 32-bit types, so the type no longer tells their width.
        case ztSL_INT:
        case ztSL_INT8:
        case ztSL_INT16:
            return vectorOf(ztTYPE_INT, components);
        case ztSL_BOOL:
            return vectorOf(ztTYPE_BOOL, components);
        case ztSL_UINT:
        case ztSL_UINT8:
        case ztSL_UINT16:
            return vectorOf(ztTYPE_UINT, components);
        case ztSL_INT64:
            return vectorOf(ztTYPE_LONG, components);
        case ztSL_UINT64:
            return vectorOf(ztTYPE_ULONG, components);
        case ztSL_FLOAT16:
            return vectorOf(ztTYPE_FLOAT, components);
        default:
            // Here the component count has no influence.
            return ztTYPE_FLOAT_X4;
    }
}

void ztTYPE_GetTypeAndRowsFromFormat(uint32_t format, int32_t components, uint32_t* rows,
                                     uint32_t* type) {
    const ztSHADER_TYPE_INFO& info =
        sl::typeInfo(ztTYPE_GetTypeFromFormat(format, components, /*rows=*/1));
    if (rows) *rows = info.rows;
    if (type) *type = info.type;
}
