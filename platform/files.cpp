/* Files with locks between processes, the environment and the clock. */
#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <cerrno>
#include <chrono>
#include <cstdlib>

#include "hep.h"

namespace {
// Behind each opaque file handle is one of these records: ztoOS_Open allocates it, the other calls
// reach the descriptor through fileOf, and ztoOS_Close frees it. Opening for writing truncates
// nothing; it only marks the record, and ztoOS_Write empties the file when it first runs. So a
// caller can open, lock, write, unlock and close without another lock holder seeing a
// half-replaced file.
struct File {
    int descriptor;
    bool dropsOldContent; /* at the first write */
};
}  // namespace

static File& fileOf(void* file) {
    return *static_cast<File*>(file);
}

static ztSTATUS statusOf(bool isDone) {
    return isDone ? ztSTATUS_OK : ztSTATUS_FAILED;
}

/* The old content of a file opened for writing stays until the first write: callers take the lock
 * in between, and a reader that holds it must not see an empty file. */
ztSTATUS ztoOS_Open(void*, const char* path, uint32_t mode, void** file) {
    *file = nullptr;
    int flags;
    switch (mode) {
        case HEP_OPEN_WRITE:
            flags = O_RDWR | O_CREAT;
            break;
        case HEP_OPEN_APPEND:
            flags = O_RDWR | O_CREAT | O_APPEND;
            break;
        case HEP_OPEN_READ:
            flags = O_RDONLY;
            break;
        default:
            return ztSTATUS_INVALID_ARGUMENT;
    }
    // The mode 0644, less the umask, counts only when O_CREAT makes the file. O_CLOEXEC keeps the
    // descriptor out of programs that this process starts.
    const int descriptor = open(path, flags | O_CLOEXEC, 0644);
    if (descriptor < 0) return ztSTATUS_FAILED;
    File* made = hepAllocate<File>();
    if (!made) {
        close(descriptor);
        return ztSTATUS_OUT_OF_MEMORY;
    }
    *made = {descriptor, mode == HEP_OPEN_WRITE};
    *file = made;
    return ztSTATUS_OK;
}

// The record is freed even when close reports a failure, so the handle must not be used again
// after either result.
ztSTATUS ztoOS_Close(void*, void* file) {
    const bool isClosed = close(fileOf(file).descriptor) == 0;
    (void)ztoOS_Free(nullptr, file);
    return statusOf(isClosed);
}

// Short reads are repeated until the buffer is full or the file ends. The end is no failure:
// asking for 10 bytes where 4 remain gives success with *bytesRead at 4, so callers must compare
// the count.
ztSTATUS ztoOS_Read(void*, void* file, size_t size, void* data, size_t* bytesRead) {
    size_t done = 0;
    ssize_t count = 1;
    while (done < size && count > 0) {
        count = read(fileOf(file).descriptor, static_cast<char*>(data) + done, size - done);
        if (count > 0) done += count;
        // A signal is no error; the 1 only keeps the loop going.
        if (count < 0 && errno == EINTR) count = 1;
    }
    if (bytesRead) *bytesRead = done;
    return statusOf(count >= 0);
}

ztSTATUS ztoOS_Write(void*, void* file, size_t size, const void* data) {
    File& target = fileOf(file);
    // ftruncate leaves the file position alone. When it fails the mark stays set, so the next
    // write tries again.
    if (target.dropsOldContent && ftruncate(target.descriptor, 0) != 0) return ztSTATUS_FAILED;
    target.dropsOldContent = false;
    for (size_t done = 0; done < size;) {
        const ssize_t count =
            write(target.descriptor, static_cast<const char*>(data) + done, size - done);
        if (count > 0)
            done += count;
        else if (errno != EINTR)
            return ztSTATUS_FAILED;
    }
    return ztSTATUS_OK;
}

/* Nothing is kept back, so there is nothing to do. */
ztSTATUS ztoOS_Flush(void*, void*) {
    return ztSTATUS_OK;
}

ztSTATUS ztoOS_Seek(void*, void* file, int64_t offset, uint32_t origin) {
    // Indexed by the HEP_SEEK_ values, so the order must match theirs.
    static constexpr int kOrigins[] = {SEEK_SET, SEEK_CUR, SEEK_END};
    if (origin >= std::size(kOrigins)) return ztSTATUS_INVALID_ARGUMENT;
    return statusOf(lseek(fileOf(file).descriptor, offset, kOrigins[origin]) >= 0);
}

ztSTATUS ztoOS_SetPos(void* os, void* file, size_t position) {
    return ztoOS_Seek(os, file, static_cast<int64_t>(position), HEP_SEEK_SET);
}

ztSTATUS ztoOS_GetPos(void*, void* file, size_t* position) {
    const off_t at = lseek(fileOf(file).descriptor, 0, SEEK_CUR);
    *position = at < 0 ? 0 : at;
    return statusOf(at >= 0);
}

static ztSTATUS changeLock(void* file, int operation) {
    int result;
    // A signal can interrupt the wait for a lock, which is then started again.
    do result = flock(fileOf(file).descriptor, operation);
    while (result != 0 && errno == EINTR);
    return statusOf(result == 0);
}

ztSTATUS ztoOS_LockFile(void*, void* file, uint32_t shared) {
    return changeLock(file, shared ? LOCK_SH : LOCK_EX);
}

ztSTATUS ztoOS_UnlockFile(void*, void* file) {
    return changeLock(file, LOCK_UN);
}

// The text belongs to the environment; the caller must not free it.
ztSTATUS ztoOS_GetEnv(void*, const char* name, char** value) {
    *value = std::getenv(name);
    return ztSTATUS_OK;
}

ztSTATUS ztoOS_GetTime(uint64_t* microseconds) {
    // This is wall-clock time, which can jump when the clock is set.
    const auto now = std::chrono::system_clock::now().time_since_epoch();
    *microseconds = std::chrono::duration_cast<std::chrono::microseconds>(now).count();
    return ztSTATUS_OK;
}
