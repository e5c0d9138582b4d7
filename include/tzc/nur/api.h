/* Everything that a front end needs to build and read a NUR shader. */
#ifndef TZC_NUR_API_H
#define TZC_NUR_API_H

#include "tzc/nur/constant.h"
#include "tzc/nur/copy.h"
#include "tzc/nur/create.h"
#include "tzc/nur/dump.h"
#include "tzc/nur/function.h"
#include "tzc/nur/generate.h"
#include "tzc/nur/opcode_queries.h"
#include "tzc/nur/operand.h"
#include "tzc/nur/query.h"
#include "tzc/nur/setters.h"
#include "tzc/nur/shader.h"
#include "tzc/nur/symbol.h"
#include "tzc/nur/type.h"

#endif
