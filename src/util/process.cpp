#include "util/process.h"

#include <fcntl.h>
#include <malloc.h>
#include <unistd.h>

namespace vor::util {

void open_standard_streams() {
    int fd;
    do {
        fd = open("/dev/null", O_RDWR);  // always the lowest free number
    } while (fd >= 0 && fd <= STDERR_FILENO);
    if (fd >= 0) close(fd);
}

void keep_freed_memory() {
    mallopt(M_ARENA_MAX, 1);
    mallopt(M_MMAP_THRESHOLD, 1 << 30);
    mallopt(M_TRIM_THRESHOLD, 1 << 29);
}

}  // namespace vor::util
