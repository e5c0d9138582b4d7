// Result codes of the compiler as the platform's status values, and back.
#include "support/dumper.h"

namespace {

struct CodeAndStatus {
    TZC_ERR code;
    ztSTATUS status;
};

constexpr CodeAndStatus kBothWays[] = {
    {TZC_OK, ztSTATUS_OK},
    {TZC_ERR_FAILURE, ztSTATUS_FAILED},
    {TZC_ERR_INVALID_ARGUMENT, ztSTATUS_INVALID_ARGUMENT},
    {TZC_ERR_INVALID_DATA, ztSTATUS_INVALID_DATA},
    {TZC_ERR_OUT_OF_MEMORY, ztSTATUS_OUT_OF_MEMORY},
    {TZC_ERR_NOT_FOUND, ztSTATUS_NOT_FOUND},
    {TZC_ERR_VERSION_MISMATCH, ztSTATUS_VERSION_MISMATCH},
    {TZC_ERR_OUT_OF_RESOURCES, ztSTATUS_OUT_OF_RESOURCES},
    {TZC_ERR_NOT_A_SAMPLER, ztSTATUS_NOT_A_SAMPLER},
    {TZC_ERR_TOO_MANY_INPUTS, ztSTATUS_TOO_MANY_INPUTS},
    {TZC_ERR_VERTEX_BUFFER_FULL, ztSTATUS_VERTEX_BUFFER_FULL},
    {TZC_ERR_TOO_MANY_OUTPUTS, ztSTATUS_TOO_MANY_OUTPUTS},
    {TZC_ERR_NO_MATCHING_OUTPUT, ztSTATUS_NO_MATCHING_OUTPUT},
    {TZC_ERR_INTERFACE_MISMATCH, ztSTATUS_INTERFACE_MISMATCH},
    {TZC_ERR_OUTPUT_NOT_FOUND, ztSTATUS_OUTPUT_NOT_FOUND},
    {TZC_ERR_BLOCK_MEMBER_MISMATCH, ztSTATUS_INDEX_OUT_OF_RANGE},  // one number for both
    {TZC_ERR_INVALID_INDEX, ztSTATUS_INVALID_INDEX},
    {TZC_ERR_LIMIT_EXCEEDED, ztSTATUS_LIMIT_EXCEEDED},
    {TZC_ERR_DECLARATION_MISMATCH, ztSTATUS_DECLARATION_MISMATCH},
    {TZC_ERR_LOCATION_USED_TWICE, ztSTATUS_LOCATION_USED_TWICE},
};

// These come back as a plain failure, or as what their status stands for. A code without a row is
// negated, and the platform may have another meaning for that status.
constexpr CodeAndStatus kOneWay[] = {
    {TZC_ERR_ALREADY_PRESENT, ztSTATUS_FAILED},
    {TZC_ERR_NO_CALL_GRAPH_NODE, ztSTATUS_FAILED},
    {TZC_ERR_TOO_SHORT, ztSTATUS_TOO_SHORT},
    {TZC_ERR_SYMBOL_NOT_FOUND, ztSTATUS_INVALID_DATA},
    {TZC_ERR_NO_TYPE, ztSTATUS_INVALID_DATA},
    {TZC_ERR_NO_REGISTER, ztSTATUS_NOT_FOUND},
    {TZC_ERR_REGISTERS_SHORT, ztSTATUS_NOT_FOUND},
    {TZC_ERR_LOCATION_MISMATCH, ztSTATUS_FAILED},
    {TZC_ERR_LIBRARY_UNAVAILABLE, ztSTATUS_LIBRARY_UNAVAILABLE},
};

}  // namespace

ztSTATUS tzcERR_ErrToStatus(TZC_ERR code) {
    for (const CodeAndStatus& row : kBothWays)
        if (row.code == code) return row.status;
    for (const CodeAndStatus& row : kOneWay)
        if (row.code == code) return row.status;
    return static_cast<ztSTATUS>(0u - code);
}

TZC_ERR tzcERR_StatusToErr(ztSTATUS status) {
    for (const CodeAndStatus& row : kBothWays)
        if (row.status == status) return row.code;
    return TZC_ERR_FAILURE;
}
