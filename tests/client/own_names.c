/* An application may have functions of the library's names. The library mustn't run them. */

#include <stdlib.h>

void as_time(void) {
    abort();
}
