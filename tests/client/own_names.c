/* An application may define functions with the library's names. The library mustn't call them. */

#include <stdlib.h>

void as_time(void) {
    abort();
}
