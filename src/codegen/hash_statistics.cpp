// Prints how well a hash table does, for whoever chooses bucket counts and hash functions.
#include <algorithm>
#include <span>

#include "codegen/mcode/gen.h"
#include "hep.h"
#include "support/dumper.h"
#include "support/hash_table.h"

static void printBuckets(TZC_DUMPER* dumper, const TZC_HASH_TABLE* table) {
    uint32_t emptyCount = 0, longest = 0, longestCount = 0;
    for (const TZC_UNI_LIST& bucket :
         std::span(table->buckets, static_cast<size_t>(table->bucketCount))) {
        const uint32_t length = tzcUNILST_GetNodeCount(&bucket);
        emptyCount += length == 0;
        if (length > longest) longestCount = 0;
        longest = std::max(longest, length);
        longestCount += length == longest;
    }
    tzcDumper_PrintStrSafe(dumper, "Table size is : %d\nTotal number of nodes is : %d\n",
                           table->bucketCount, table->entryCount);
    tzcDumper_PrintStrSafe(dumper, "Number of empty list is : %d\n", emptyCount);
    tzcDumper_PrintStrSafe(
        dumper, "Number of longest list is : %d\nNumber of nodes in longest list is : %d\n",
        longestCount, longest);
}

// The "time" of the texts is no time: all searches together are given by the nodes that they looked
// at, successful and failed ones by their number.
static void printSearches(TZC_DUMPER* dumper, const TZC_HASH_STATISTICS& statistics) {
    const uint32_t searches = statistics.successfulSearches + statistics.failedSearches;
    tzcDumper_PrintStrSafe(dumper, "Total search time is : %d\nAverage search time is : %d\n",
                           statistics.totalProbes,
                           searches ? statistics.totalProbes / searches : 0);
    tzcDumper_PrintStrSafe(dumper, "Succeed search time is : %d\nFailed search time is : %d\n",
                           statistics.successfulSearches, statistics.failedSearches);
    tzcDumper_PrintStrSafe(dumper, "Most search time is : %d\n", statistics.mostFrequentProbes);
    tzcDumper_PrintStrSafe(dumper, "Number of most search time is : %d\n\n",
                           statistics.mostFrequentCount);
    tzcDumper_PrintStrSafe(dumper, "Search array times as follows:\n");
    for (int32_t i = 1; i < statistics.maxIndex; ++i) {
        if (!statistics.histogram[i]) continue;
        tzcDumper_PrintStrSafe(dumper, "Number of search %d times is %d\n", i,
                               statistics.histogram[i]);
        tzcDumper_DumpBuffer(dumper);
    }
    tzcDumper_PrintStrSafe(dumper, "Over max search times(%d) has %d search times\n",
                           statistics.maxIndex, statistics.histogram[statistics.maxIndex]);
    tzcDumper_PrintStrSafe(dumper, "Other search array times is 0\n");
}

void _tzcGEN_DumpHashTablePerf(TZC_DUMPER* dumper, const char* name, const TZC_HASH_TABLE* table) {
    ztoOS_Print("Name : %s\n", name);  // on purpose not to the dumper
    if (!table->entryCount) {
        tzcDumper_PrintStrSafe(dumper, "This hash table no node.\n");
    } else {
        printBuckets(dumper, table);
        if (table->statistics && table->statistics->totalProbes) {
            printSearches(dumper, *table->statistics);
        } else {
            tzcDumper_PrintStrSafe(dumper, "This hash table NO search !\n");
        }
    }
    tzcDumper_PrintStrSafe(dumper, "\n********************************************************\n");
    tzcDumper_DumpBuffer(dumper);
}
