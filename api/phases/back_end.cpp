#include "api/slots.h"

void builtin::fillBackEnd(BackEndLoader&) {}
