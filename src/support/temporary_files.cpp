// The platform library can only open a path, whatever lies there, so these ask the system.
#include "support/temporary_files.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstring>
#include <initializer_list>

#include "hep.h"

namespace tzc {
namespace {

// Whether nobody else can replace a file once it was checked: in a directory where everybody may
// write, only the sticky bit keeps them from it.
bool liesInSafeDirectory(const char* path) {
    char directory[TZC_TEMPORARY_DIR_SIZE + 1];
    if (ztoOS_StrCopySafe(directory, sizeof directory, path) < 0) return false;
    char* slash = std::strrchr(directory, '/');
    if (slash) slash[1] = 0;
    struct stat facts;
    return stat(slash ? directory : ".", &facts) == 0 &&
           (!(facts.st_mode & S_IWOTH) || facts.st_mode & S_ISVTX);
}

}  // namespace

bool isOwnFile(const char* path) {
    struct stat facts;
    return lstat(path, &facts) == 0 && S_ISREG(facts.st_mode) && facts.st_nlink == 1 &&
           facts.st_uid == geteuid() && !(facts.st_mode & (S_IWGRP | S_IWOTH)) &&
           liesInSafeDirectory(path);
}

bool makeOwnFile(const char* path) {
    if (!liesInSafeDirectory(path)) return false;
    const int file = open(path, O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, S_IRUSR | S_IWUSR);
    if (file >= 0) close(file);
    return isOwnFile(path);
}

bool isUpToDate(const char* path, const char* source) {
    struct stat own, other;
    if (lstat(path, &own) || lstat(source, &other)) return false;
    return own.st_mtim.tv_sec != other.st_mtim.tv_sec
               ? own.st_mtim.tv_sec > other.st_mtim.tv_sec
               : own.st_mtim.tv_nsec >= other.st_mtim.tv_nsec;
}

}  // namespace tzc

ztSTATUS tzcGetTemporaryDir(char* dest) {
    if (!dest) return ztSTATUS_INVALID_ARGUMENT;
    char* directory = nullptr;
    for (const char* name : {"TMPDIR", "TEMP", "TMP", "TEMPDIR"}) {
        (void)ztoOS_GetEnv(nullptr, name, &directory);
        if (directory) return ztoOS_StrCopySafe(dest, TZC_TEMPORARY_DIR_SIZE, directory);
    }
    const bool isUsable = access("/tmp", R_OK | W_OK) == 0;
    return ztoOS_StrCopySafe(dest, TZC_TEMPORARY_DIR_SIZE, isUsable ? "/tmp" : ".");
}
