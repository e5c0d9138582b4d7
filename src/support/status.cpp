// Result codes of the compiler as the platform's status values, and back.
#include "support/dumper.h"

namespace {

struct CodeAndStatus {
    TZC_ERR code;
    ztSTATUS status;
};

constexpr CodeAndStatus kBothWays[] = {
    {TZC_OK, 0},
    {TZC_ERR_FAILURE, -1},
    {TZC_ERR_INVALID_ARGUMENT, -13},
    {TZC_ERR_INVALID_DATA, -17},
    {TZC_ERR_OUT_OF_MEMORY, -3},
    {TZC_ERR_NOT_FOUND, -16},
    {6, -24},
    {TZC_ERR_OUT_OF_RESOURCES, -29},
    {1000, -1000},
    {1001, -1001},
    {1002, -1003},
    {1003, -1018},
    {1004, -1004},
    {1005, -1005},
    {1006, -1006},
    {1007, -1007},
    {1008, -1008},
    {1009, -1002},
    {1010, -1022},
    {1012, -1028},
};

// These come back as a plain failure.
constexpr CodeAndStatus kOneWay[] = {
    {TZC_ERR_ALREADY_PRESENT, -1},
    {TZC_ERR_NO_CALL_GRAPH_NODE, -1},
    {1011, -1},
    {1013, -1014},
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
