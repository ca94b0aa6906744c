#include "api/slots.h"

void builtin::fillFrontEnd(FrontEndLoader&) {}
