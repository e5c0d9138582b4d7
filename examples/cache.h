/* How a driver keeps what it has compiled. Nothing in the library's bytes says whether they are for
 * this chip and this library, or whether one has changed on the disk. So a record that says it goes
 * in front of them.
 *
 * dladdr needs _GNU_SOURCE, before the first include. */
#ifndef CACHE_H
#define CACHE_H

#include <dlfcn.h>
#include <stdbool.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <sys/stat.h>
#include <unistd.h>

#include "tzc/tzc.h"

typedef struct CacheRecord {
    char magic[8];
    uint64_t key;      /* what the bytes were made of, and by what */
    uint64_t checksum; /* of the bytes */
    uint64_t size;
} CacheRecord;

#define CACHE_MAGIC "program"
#define CACHE_START 0xcbf29ce484222325u

static inline uint64_t hashBytes(uint64_t hash, const void* bytes, size_t size) {
    for (size_t i = 0; i < size; ++i) hash = (hash ^ ((const uint8_t*)bytes)[i]) * 0x100000001b3u;
    return hash;
}

/* `what` is all that the driver has compiled: the sources, and what the application binds. */
static inline uint64_t cacheKey(const ztHW_CAPS* chip, const void* what, size_t size) {
    uint64_t key = hashBytes(CACHE_START, what, size);
    key = hashBytes(key, chip, sizeof *chip);
    /* The file of the library tells one build from another. */
    Dl_info library;
    struct stat file;
    if (dladdr((const void*)(uintptr_t)ztGetHWCaps, &library) && !stat(library.dli_fname, &file)) {
        key = hashBytes(key, &file.st_size, sizeof file.st_size);
        key = hashBytes(key, &file.st_mtim, sizeof file.st_mtim);
    }
    /* These change the code too. */
    static const char* const kSettings[] = {"KD_OPTION", "TZC_OPTION"};
    for (size_t i = 0; i < sizeof kSettings / sizeof *kSettings; ++i) {
        const char* value = getenv(kSettings[i]);
        if (!value) continue;
        key = hashBytes(key, kSettings[i], strlen(kSettings[i]));
        key = hashBytes(key, value, strlen(value) + 1);
    }
    return key;
}

/* The bytes, which the caller frees with free; null when there are none for this key. */
static inline uint8_t* readCache(const char* path, uint64_t key, uint32_t* size) {
    FILE* file = fopen(path, "rb");
    if (!file) return NULL;
    CacheRecord record;
    uint8_t* bytes = NULL;
    const bool isOurs = fread(&record, sizeof record, 1, file) == 1 &&
                        !memcmp(record.magic, CACHE_MAGIC, sizeof record.magic) &&
                        record.key == key && record.size && record.size <= UINT32_MAX;
    if (isOurs) bytes = (uint8_t*)malloc(record.size);
    if (bytes && (fread(bytes, record.size, 1, file) != 1 ||
                  hashBytes(CACHE_START, bytes, record.size) != record.checksum)) {
        free(bytes);
        bytes = NULL;
    }
    fclose(file);
    if (bytes) *size = (uint32_t)record.size;
    return bytes;
}

/* Another process sees the whole file or none. If it cannot be written, the next one compiles. */
static inline void writeCache(const char* path, uint64_t key, const void* bytes, uint32_t size) {
    char part[4096];
    if (snprintf(part, sizeof part, "%s.%ld", path, (long)getpid()) >= (int)sizeof part) return;
    FILE* file = fopen(part, "wb");
    if (!file) return;
    const CacheRecord record = {CACHE_MAGIC, key, hashBytes(CACHE_START, bytes, size), size};
    const bool isWritten =
        fwrite(&record, sizeof record, 1, file) == 1 && fwrite(bytes, size, 1, file) == 1;
    if (fclose(file) || !isWritten || rename(part, path)) remove(part);
}

#endif
