/* The linked lists that run through the compiler's records.
 *
 * A record is linked by beginning with a node's links; the list never owns its nodes. */
#ifndef TZC_LIST_H
#define TZC_LIST_H

#include "tzc/base.h"

typedef struct TZC_BI_LIST_NODE {
    struct TZC_BI_LIST_NODE* prev;
    struct TZC_BI_LIST_NODE* next;
} TZC_BI_LIST_NODE;

typedef struct TZC_BI_LIST {
    TZC_BI_LIST_NODE* head;
    TZC_BI_LIST_NODE* tail;
    uint32_t countWord; /* bit 0: circular; the rest: number of nodes */
} TZC_BI_LIST;

typedef struct TZC_UNI_LIST_NODE {
    struct TZC_UNI_LIST_NODE* next;
} TZC_UNI_LIST_NODE;

typedef struct TZC_UNI_LIST {
    TZC_UNI_LIST_NODE* head;
    TZC_UNI_LIST_NODE* tail;
    uint32_t countWord; /* as in TZC_BI_LIST */
} TZC_UNI_LIST;

/* Nodes that point at a record instead of being a part of it. */
typedef struct TZC_BI_LIST_DATA_NODE {
    TZC_BI_LIST_NODE links;
    void* userData;
} TZC_BI_LIST_DATA_NODE;

typedef struct TZC_UNI_LIST_DATA_NODE {
    TZC_UNI_LIST_NODE links;
    void* userData;
} TZC_UNI_LIST_DATA_NODE;

#endif
