/* The whole interface of the shader compiler. */
#ifndef TZC_TZC_H
#define TZC_TZC_H

#include "tzc/base.h"
#include "tzc/bitvector.h"
#include "tzc/caps.h"
#include "tzc/compile.h"
#include "tzc/debuginfo.h"
#include "tzc/dumper.h"
#include "tzc/exe_hints.h"
#include "tzc/hints.h"
#include "tzc/hw_states.h"
#include "tzc/link.h"
#include "tzc/list.h"
#include "tzc/mcode.h"
#include "tzc/memory.h"
#include "tzc/nur.h"
#include "tzc/nur_api.h"
#include "tzc/nur_intrinsics.h"
#include "tzc/nur_opcodes.h"
#include "tzc/nur_swizzle.h"
#include "tzc/nur_types.h"
#include "tzc/options.h"
#include "tzc/profile.h"
#include "tzc/program_profile.h"
#include "tzc/shader.h"
#include "tzc/shader_api.h"
#include "tzc/tables.h"

#endif
