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
#include "tzc/image.h"
#include "tzc/legacy/dump.h"
#include "tzc/legacy/merge.h"
#include "tzc/legacy/shader.h"
#include "tzc/link.h"
#include "tzc/list.h"
#include "tzc/mcode.h"
#include "tzc/memory.h"
#include "tzc/nur/api.h"
#include "tzc/nur/intrinsics.h"
#include "tzc/nur/nur.h"
#include "tzc/nur/opcodes.h"
#include "tzc/nur/swizzle.h"
#include "tzc/nur/types.h"
#include "tzc/options.h"
#include "tzc/profile.h"
#include "tzc/program_profile.h"
#include "tzc/shader_api.h"
#include "tzc/tables.h"

#endif
