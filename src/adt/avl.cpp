#include "adt/types.h"
