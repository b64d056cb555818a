#include "util/process.h"

#include <fcntl.h>
#include <unistd.h>

namespace vor::util {

void open_standard_streams() {
    int fd;
    do {
        fd = open("/dev/null", O_RDWR);  // always the lowest free number
    } while (fd >= 0 && fd <= STDERR_FILENO);
    if (fd >= 0) close(fd);
}

}  // namespace vor::util
