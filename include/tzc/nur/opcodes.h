/* The operations of the NUR representation, with what each makes of its sources a, b, c and d;
 * their conditions, and what is known of an operation without looking at an instruction. One that
 * gives no result, such as KILL, BARRIER or RET, may have no `dest`; `srcCount` says how many
 * sources an instruction has. Whatever a front end writes has a comment; what has none belongs to
 * the library's own levels or, if it begins with VX, to the vision extension of OpenCL.
 *
 * What is not 0 is true, so NUR_COND_NZ tests a boolean. SET, ANY, ALL and LOGICAL_NOT make a 1 of
 * it, as NUR_Operand_SetImmediateBoolean has it, and only that becomes 1.0 by CONVERT. COMPARE
 * makes all ones, which are -1 and equal no such 1.
 *
 * Where ints and uints meet, one of them says whether there are signs: for a comparison, MIN, MAX,
 * ABS, SIGN, BITFIND_MSB and NUR_INTRIN_CLAMP the first source, for DIV, MOD, REM, RSHIFT, MULHI,
 * BITEXTRACT and what is kept in range the destination. */
#ifndef TZC_NUR_OPCODES_H
#define TZC_NUR_OPCODES_H

#include <stdbool.h>

#include "tzc/base.h"

typedef enum NUR_Opcode {
    NUR_OP_NOP = 0,  /* nothing */
    NUR_OP_MOV = 1,  /* the bits of a, whatever the types; CONVERT makes an int a float */
    NUR_OP_PARM = 2, /* the arguments a, for the function in its destination; a CALL follows */
    NUR_OP_CMOV = 3, /* c where the condition holds of a and b, else what was there */
    NUR_OP_MOVA = 4, /* a as an index of arrays */
    NUR_OP_MOVBIX = 5,
    NUR_OP_SWIZZLE = 6, /* the bytes of the packed a in the order b, where c has a bit */
    NUR_OP_SHUFFLE = 7,
    NUR_OP_SHUFFLE2 = 8,
    NUR_OP_SETP = 9,
    NUR_OP_COMPARE = 10, /* all ones (float: 1.0) where the condition holds of a and b, else 0 */
    NUR_OP_CMP = 11,     /* c where the condition holds of a and b, else 0 */
    NUR_OP_SET = 12,     /* 1 where the condition holds of a and b, else 0 */
    NUR_OP_PACK = 13,
    NUR_OP_MOV_LONG = 14, /* 64 bits, a the low half and b the high one */
    NUR_OP_COPY = 15,     /* as many bytes of a as b says, in whole registers */
    NUR_OP_CONVERT = 16,  /* a as another type; a bool is false only for 0 */
    NUR_OP_CONV0 = 17,
    NUR_OP_CONV = 18,     /* CONVERT as the chip has it: b is its number of a's type */
    NUR_OP_I2I = 19,      /* the same between integers, by the type that comes out */
    NUR_OP_I2F = 20,      /* the integer a as a float */
    NUR_OP_F2I = 21,      /* the float a as an integer, cut off */
    NUR_OP_F2IRND = 22,   /* the float a as an integer, rounded */
    NUR_OP_BITCAST = 23,  /* the bits of a as another type */
    NUR_OP_SAT = 24,      /* a between 0 and 1 */
    NUR_OP_ABS = 25,      /* |a| */
    NUR_OP_NEG = 26,      /* -a */
    NUR_OP_FLOOR = 27,    /* a rounded down */
    NUR_OP_FIX = 28,      /* a rounded toward 0 */
    NUR_OP_CEIL = 29,     /* a rounded up */
    NUR_OP_LOG2 = 30,     /* log2(a) */
    NUR_OP_PRE_LOG2 = 31, /* log2(a), or two factors of it in x and y, as the chip gives it */
    NUR_OP_EXP2 = 32,     /* 2 to the a */
    NUR_OP_SIGN = 33,     /* -1, 0 or 1 as a is */
    NUR_OP_FRAC = 34,     /* a - floor(a) */
    NUR_OP_RCP = 35,      /* 1 / a */
    NUR_OP_RSQ = 36,      /* 1 / sqrt(a) */
    NUR_OP_SQRT = 37,     /* sqrt(a) */
    NUR_OP_NORM = 38,     /* a / |a|, where a is what the written channels read */
    NUR_OP_DSX = 39,      /* how a changes to the right; only fragments and compute have it */
    NUR_OP_DSY = 40,      /* how a changes downwards; the same */
    NUR_OP_FWIDTH = 41,   /* |DSX a| + |DSY a|; the same */
    NUR_OP_LONGLO = 42,   /* the low half of a */
    NUR_OP_LONGHI = 43,   /* the high half of a */
    NUR_OP_ANY = 44,      /* whether a component of a is true */
    NUR_OP_ALL = 45,      /* whether all components of a are true */
    NUR_OP_SIN = 46,      /* sin(a) */
    NUR_OP_COS = 47,      /* cos(a) */
    NUR_OP_TAN = 48,      /* tan(a) */
    NUR_OP_ACOS = 49,     /* acos(a) */
    NUR_OP_ASIN = 50,     /* asin(a) */
    NUR_OP_ATAN = 51,     /* atan(a) */
    NUR_OP_TANPI = 52,
    NUR_OP_SINPI = 53,    /* sin(a), where a counts half turns or, on older chips, quarter turns */
    NUR_OP_COSPI = 54,    /* cos(a), where a counts as for SINPI */
    NUR_OP_ARCTRIG = 55,  /* a step on the way to an angle; c says which */
    NUR_OP_ADD = 56,      /* a + b */
    NUR_OP_SUB = 57,      /* a - b */
    NUR_OP_MUL = 58,      /* a * b, of matrices too */
    NUR_OP_MUL_Z = 59,    /* a * b, 0 for infinity times 0 */
    NUR_OP_ADDSAT = 60,   /* a + b, kept in range */
    NUR_OP_SUBSAT = 61,   /* a - b, kept in range */
    NUR_OP_MULSAT = 62,   /* a * b, kept in range */
    NUR_OP_NORM_MUL = 63, /* MUL_Z, as a step of NORM */
    NUR_OP_DIV = 64,      /* a / b */
    NUR_OP_PRE_DIV = 65,  /* two factors of a / b, in x and y */
    NUR_OP_MOD = 66,      /* a - b * floor(a / b), a % b of integers */
    NUR_OP_REM = 67,      /* a - b * trunc(a / b) */
    NUR_OP_IMOD = 68,     /* a % b of integers, as the chip has it */
    NUR_OP_MAX = 69,      /* the larger of a and b */
    NUR_OP_MIN = 70,      /* the smaller of a and b */
    NUR_OP_ADDLO = 71,    /* what the float sum a + b has lost by rounding */
    NUR_OP_MULLO = 72,    /* the low half of a * b; of floats, what rounding has lost */
    NUR_OP_MULHI = 73,    /* the high half of a * b */
    NUR_OP_POW = 74,      /* a to the b */
    NUR_OP_DOT = 75,      /* the dot product of a and b */
    NUR_OP_DP2 = 76,      /* the same of two components of a and b */
    NUR_OP_DP3 = 77,      /* of three, a and b */
    NUR_OP_DP4 = 78,      /* of four, a and b */
    NUR_OP_NORM_DP2 = 79, /* the dot product of a with itself */
    NUR_OP_NORM_DP3 = 80, /* the dot product of a with itself */
    NUR_OP_NORM_DP4 = 81, /* the dot product of a with itself */
    NUR_OP_CROSS = 82,    /* a x b */
    NUR_OP_STEP = 83,     /* 1 where a <= b, else 0 */
    NUR_OP_DST = 84,
    NUR_OP_LENGTH = 85,      /* |a|, of a vector */
    NUR_OP_AND_BITWISE = 86, /* a & b */
    NUR_OP_OR_BITWISE = 87,  /* a | b */
    NUR_OP_XOR_BITWISE = 88, /* a ^ b */
    NUR_OP_NOT_BITWISE = 89, /* ~a */
    NUR_OP_LSHIFT = 90,      /* a << b */
    NUR_OP_RSHIFT = 91,      /* a >> b, with the sign of signed types */
    NUR_OP_LOGICAL_RSHIFT = 92,
    NUR_OP_ROTATE = 93,      /* a turned left by b bits */
    NUR_OP_LOGICAL_NOT = 94, /* !a */
    NUR_OP_DETERMINANT_2 = 95,
    NUR_OP_DETERMINANT_3 = 96,
    NUR_OP_MAD = 97,      /* a * b + c */
    NUR_OP_MADSAT = 98,   /* a * b, kept in range, and c added, kept in range */
    NUR_OP_FMA = 99,      /* a * b + c, rounded once where the chip has TZC_HW_FMA */
    NUR_OP_IMADLO0 = 100, /* a * b + c of integers */
    NUR_OP_IMADLO1 = 101, /* the same for the channels z and w */
    NUR_OP_IMADHI0 = 102, /* the high half of a * b, and c added to that */
    NUR_OP_IMADHI1 = 103, /* the same for the channels z and w */
    NUR_OP_CSELECT = 104, /* b where the condition holds of a, or of a and b, else c */
    NUR_OP_SELECT = 105,  /* the same as the chip has it */
    NUR_OP_SAD = 106,
    NUR_OP_MIX = 107,
    NUR_OP_LITP = 108,
    NUR_OP_SMOOTH = 109,
    NUR_OP_HALFMIX = 110,
    NUR_OP_LOAD = 111,  /* memory at a + b; a matrix needs nurOperandSetMatrixLayout on a */
    NUR_OP_STORE = 112, /* writes c to a + b; the destination says its type and components */
    NUR_OP_LDA = 113,
    NUR_OP_ILOAD = 114,
    NUR_OP_ISTORE = 115,
    NUR_OP_LOAD_S = 116,        /* LOAD from the memory of spilled registers */
    NUR_OP_STORE_S = 117,       /* STORE to the memory of spilled registers */
    NUR_OP_ATOMADD_S = 118,     /* ATOMADD in the memory of spilled registers */
    NUR_OP_LOAD_L = 119,        /* LOAD from the local memory of the chip */
    NUR_OP_STORE_L = 120,       /* STORE to the local memory of the chip */
    NUR_OP_ATOMADD_L = 121,     /* from here to ATOMXOR_L: ATOMADD and so on, in local memory */
    NUR_OP_ATOMSUB_L = 122,     /* ATOMSUB there */
    NUR_OP_ATOMXCHG_L = 123,    /* ATOMXCHG there */
    NUR_OP_ATOMCMPXCHG_L = 124, /* ATOMCMPXCHG there */
    NUR_OP_ATOMMIN_L = 125,     /* ATOMMIN there */
    NUR_OP_ATOMMAX_L = 126,     /* ATOMMAX there */
    NUR_OP_ATOMOR_L = 127,      /* ATOMOR there */
    NUR_OP_ATOMAND_L = 128,     /* ATOMAND there */
    NUR_OP_ATOMXOR_L = 129,     /* ATOMXOR there */
    NUR_OP_IMG_SAMPLER = 130, /* of legacy shaders: the sampler b, for the image access behind it */
    NUR_OP_IMG_READ = 131,    /* the texel of image a at b, with sampler c */
    NUR_OP_IMG_READ_3D = 132, /* the same of a kernel's image in 3D, or with layers */
    NUR_OP_IMG_LOAD = 133,    /* the texel of image a at b, and c texels further */
    NUR_OP_IMG_LOAD_3D = 134, /* the same, with the address of the slice in z of b */
    NUR_OP_IMG_WRITE = 135,   /* writes c to texel b of image a; the destination as in STORE */
    NUR_OP_IMG_WRITE_3D = 136,   /* the same to a kernel's image in 3D, or with layers */
    NUR_OP_IMG_STORE = 137,      /* the chip's IMG_WRITE: only to an image in 2D */
    NUR_OP_IMG_STORE_3D = 138,   /* the same, with the address of the slice in z of b */
    NUR_OP_IMG_ADDR = 139,       /* the address of the texel of image a at b */
    NUR_OP_IMG_ADDR_3D = 140,    /* the same, with the address of the slice in z of b */
    NUR_OP_IMG_QUERY = 141,      /* nothing translates it; the next ones ask an image */
    NUR_OP_IMG_WIDTH = 142,      /* the width of image a */
    NUR_OP_IMG_HEIGHT = 143,     /* the height of image a */
    NUR_OP_IMG_DEPTH = 144,      /* the depth of image a */
    NUR_OP_IMG_DIM = 145,        /* width, height and depth of image a */
    NUR_OP_IMG_FORMAT = 146,     /* the type of the channels of image a, as OpenCL numbers it */
    NUR_OP_IMG_ORDER = 147,      /* the order of the channels of image a, as OpenCL numbers it */
    NUR_OP_IMG_ARRAY_SIZE = 148, /* the layers of image a */
    NUR_OP_IMG_TYPE = 149,       /* which NUR_TYPE_IMAGE* image a has, counted from the first */
    NUR_OP_CLAMP0MAX = 150,      /* a between 0 and b; c is 0 */
    NUR_OP_CLAMPCOORD = 151,     /* of legacy shaders alone; no chip has it */
    NUR_OP_LDARR = 152,   /* element at register b of array a, no block; b may be a whole float */
    NUR_OP_STARR = 153,   /* writes b to the element at register a of the destination's array */
    NUR_OP_KILL = 154,    /* ends the fragment, or only if a condition of a, b holds in a channel */
    NUR_OP_TEXLD = 155,   /* texture a at b; c from NUR_Operand_SetTexldLod and its like */
    NUR_OP_TEXLD_U = 156, /* texel of a at the whole numbers b; a level in c is an int */
    NUR_OP_TEXLD_U_F_L = 157,
    NUR_OP_TEXLD_U_F_B = 158,
    NUR_OP_TEXLD_U_S_L = 159,
    NUR_OP_TEXLD_U_U_L = 160,
    NUR_OP_TEXLDPROJ = 161,    /* TEXLD, where the last of b divides the others */
    NUR_OP_TEXLDPCF = 162,     /* texture a at b compared with the last of b, with c as above */
    NUR_OP_TEXLDPCFPROJ = 163, /* TEXLDPCF, where the last of b divides the others */
    /* From here to TEXLD_FETCH_MS: the chip's own reads. A front end writes one of those above, of
     * which the library makes them: a gather is a TEXLD with NUR_Operand_SetTexldGatherComp. */
    NUR_OP_TEXLD_BIAS = 164,     /* with a bias */
    NUR_OP_TEXLD_BIAS_PCF = 165, /* the same, compared */
    NUR_OP_TEXLD_PLAIN = 166,    /* a TEXLD without a modifier */
    NUR_OP_TEXLD_PCF = 167,      /* the same, compared */
    NUR_OP_TEXLDB = 168,         /* an older chip has the bias in w of b */
    NUR_OP_TEXLDD = 169,         /* not used */
    NUR_OP_TEXLD_G = 170,        /* with gradients */
    NUR_OP_TEXLDL = 171,         /* an older chip has the level in w of b */
    NUR_OP_TEXLDP = 172,         /* not used */
    NUR_OP_TEXLD_LOD = 173,      /* with a level */
    NUR_OP_TEXLD_LOD_PCF = 174,  /* the same, compared */
    NUR_OP_TEXLD_G_PCF = 175,    /* with gradients, compared */
    NUR_OP_TEXLD_U_PLAIN = 176,
    NUR_OP_TEXLD_U_LOD = 177,
    NUR_OP_TEXLD_U_BIAS = 178,
    NUR_OP_TEXLD_GATHER = 179,     /* one channel of the four texels around b */
    NUR_OP_TEXLD_GATHER_PCF = 180, /* the same, compared */
    NUR_OP_TEXLD_FETCH_MS = 181,   /* one sample of a texel */
    NUR_OP_GETLOD = 182,   /* nothing translates it; NUR_INTRIN_IMAGE_QUERY_LOD gives the level */
    NUR_OP_TEXQUERY = 183, /* not used */
    NUR_OP_LODQ = 184,     /* the level that a TEXLD would read */
    NUR_OP_LODQ_G = 185,
    NUR_OP_GET_SAMPLER_IDX = 186,   /* the slot of texture a, element b */
    NUR_OP_GET_SAMPLER_LMM = 187,   /* lowest and highest level of texture a, element b */
    NUR_OP_GET_SAMPLER_LBS = 188,   /* width, height and depth of texture a, element b */
    NUR_OP_GET_SAMPLER_LS = 189,    /* levels and samples of texture a, element b */
    NUR_OP_COMBINE_TEX_SAMPL = 190, /* nothing translates it; see nurSymbolSetSampledImage */
    NUR_OP_SURLD = 191,
    NUR_OP_SURSTORE = 192,
    NUR_OP_SURRED = 193,
    NUR_OP_SURQUERY = 194,
    NUR_OP_BARRIER = 195,     /* waits for the work group */
    NUR_OP_MEM_BARRIER = 196, /* no access to memory crosses it; waits for no other thread */
    NUR_OP_FENCE = 197,       /* the same */
    NUR_OP_FLUSH = 198,       /* empties the caches of the chip */
    NUR_OP_ATOMADD = 199,     /* adds the integer c at a + b; all of these give what was there */
    NUR_OP_ATOMSUB = 200,     /* subtracts c from memory at a + b */
    NUR_OP_ATOMXCHG = 201,    /* stores c at a + b */
    NUR_OP_ATOMCMPXCHG = 202, /* stores the second of c at a + b, where the first is */
    NUR_OP_ATOMMIN = 203,     /* stores c at a + b, if it is less */
    NUR_OP_ATOMMAX = 204,     /* stores c at a + b, if it is more */
    NUR_OP_ATOMOR = 205,      /* or of c and memory at a + b */
    NUR_OP_ATOMAND = 206,     /* and of c and memory at a + b */
    NUR_OP_ATOMXOR = 207,     /* exclusive or of c and memory at a + b */
    NUR_OP_ADDC = 208,
    NUR_OP_ADD_CC = 209,
    NUR_OP_SUBC = 210,
    NUR_OP_SUB_CC = 211,
    NUR_OP_MADC = 212,
    NUR_OP_MAD_CC = 213,
    NUR_OP_BITFIND_MSB = 214, /* number of the highest 1 in a, in negative ints 0, or -1 */
    NUR_OP_BITFIND_LSB = 215, /* number of the lowest bit of a, or -1 */
    NUR_OP_CTZ = 216,
    NUR_OP_BITSEL = 217,
    NUR_OP_BITREV = 218,     /* the bits of a from last to first */
    NUR_OP_BITINSERT = 219,  /* a with d bits of b from bit c on */
    NUR_OP_BITINSERT1 = 220, /* the same, with the number c | d << 8 for both */
    NUR_OP_BITINSERT2 = 221, /* the same, with both in x and y of one source */
    NUR_OP_LEADZERO = 222,   /* how many bits of a are 0 from the top */
    NUR_OP_POPCOUNT = 223,   /* how many bits of a are 1 */
    NUR_OP_BYTEREV = 224,    /* the bytes of a from last to first */
    NUR_OP_BITEXTRACT = 225, /* c bits of a from bit b on */
    NUR_OP_BITRANGE = 226,
    NUR_OP_BITRANGE1 = 227,
    NUR_OP_UCARRY = 228, /* what a + b carries over */
    NUR_OP_VX_ICASTP = 229,
    NUR_OP_VX_ICASTD = 230,
    NUR_OP_VX_IMG_READ = 231,
    NUR_OP_VX_IMG_READ_3D = 232,
    NUR_OP_VX_IMG_LOAD = 233,
    NUR_OP_VX_IMG_LOAD_3D = 234,
    NUR_OP_VX_IMG_WRITE = 235,
    NUR_OP_VX_IMG_WRITE_3D = 236,
    NUR_OP_VX_IMG_STORE = 237,
    NUR_OP_VX_IMG_STORE_3D = 238,
    NUR_OP_VX_ABSDIFF = 239,
    NUR_OP_VX_IADD = 240,
    NUR_OP_VX_IACCSQ = 241,
    NUR_OP_VX_LERP = 242,
    NUR_OP_VX_FILTER = 243,
    NUR_OP_VX_MAGPHASE = 244,
    NUR_OP_VX_MULSHIFT = 245,
    NUR_OP_VX_DP16X1 = 246,
    NUR_OP_VX_DP8X2 = 247,
    NUR_OP_VX_DP4X4 = 248,
    NUR_OP_VX_DP2X8 = 249,
    NUR_OP_VX_DP16X1_B = 250,
    NUR_OP_VX_DP8X2_B = 251,
    NUR_OP_VX_DP4X4_B = 252,
    NUR_OP_VX_DP2X8_B = 253,
    NUR_OP_VX_DP32X1 = 254,
    NUR_OP_VX_DP16X2 = 255,
    NUR_OP_VX_DP8X4 = 256,
    NUR_OP_VX_DP4X8 = 257,
    NUR_OP_VX_DP2X16 = 258,
    NUR_OP_VX_DP32X1_B = 259,
    NUR_OP_VX_DP16X2_B = 260,
    NUR_OP_VX_DP8X4_B = 261,
    NUR_OP_VX_DP4X8_B = 262,
    NUR_OP_VX_DP2X16_B = 263,
    NUR_OP_VX_CLAMP = 264,
    NUR_OP_VX_BILINEAR = 265,
    NUR_OP_VX_SELECTADD = 266,
    NUR_OP_VX_ATOMICADD = 267,
    NUR_OP_VX_BITEXTRACT = 268,
    NUR_OP_VX_BITREPLACE = 269,
    NUR_OP_VX_INDEXADD = 270,
    NUR_OP_VX_VERTMIN3 = 271,
    NUR_OP_VX_VERTMAX3 = 272,
    NUR_OP_VX_VERTMED3 = 273,
    NUR_OP_VX_HORZMIN3 = 274,
    NUR_OP_VX_HORZMAX3 = 275,
    NUR_OP_VX_HORZMED3 = 276,
    NUR_OP_VX_GATHER = 277,
    NUR_OP_VX_GATHER_B = 278,
    NUR_OP_VX_SCATTER = 279,
    NUR_OP_VX_SCATTER_B = 280,
    NUR_OP_VX_ATOMIC_S = 281,
    NUR_OP_VX_ATOMIC_S_B = 282,
    NUR_OP_COPYSIGN = 283,
    NUR_OP_NAN = 284,
    NUR_OP_NEXTAFTER = 285,
    NUR_OP_ROUNDEVEN = 286,
    NUR_OP_ROUNDAWAY = 287,
    NUR_OP_TRUNC = 288,
    NUR_OP_GETEXP = 289,  /* the exponent of a, as an int */
    NUR_OP_GETMANT = 290, /* the mantissa of a, as an int */
    NUR_OP_SETEXP = 291,
    NUR_OP_SETMANT = 292,
    NUR_OP_LDEXP = 293,
    NUR_OP_JMP = 294,     /* to the label in the destination */
    NUR_OP_JMPC = 295,    /* there where the condition holds of a and b, or by NUR_COND_NZ of a */
    NUR_OP_JMP_ANY = 296, /* the same in any channel; JMPC needs all, but for NE */
    NUR_OP_IJMP = 297,
    NUR_OP_CALL = 298,    /* of the function in the destination, behind a PARM */
    NUR_OP_EXTCALL = 299, /* the library function with the name a, of the arguments b */
    NUR_OP_INTRINSIC =
        300, /* the function a, a NUR_IntrinsicKind such as clamp, of the arguments b */
    NUR_OP_ICALL = 301,
    NUR_OP_RET = 302,     /* from the function */
    NUR_OP_PHI = 303,     /* the compiler's own, which no front end writes */
    NUR_OP_SPV_PHI = 304, /* the value that belongs to the block from which control came */
    NUR_OP_EXIT = 305,
    NUR_OP_THREADEXIT = 306,
    NUR_OP_GETPC = 307,
    NUR_OP_LOOP = 308,
    NUR_OP_ENDLOOP = 309,
    NUR_OP_REP = 310,
    NUR_OP_ENDREP = 311,
    NUR_OP_BLOCK = 312,  /* nothing translates it */
    NUR_OP_ENTRY = 313,  /* nothing translates it */
    NUR_OP_LABEL = 314,  /* marks the place of the label in its destination */
    NUR_OP_ASSERT = 315, /* nothing translates it */
    NUR_OP_TRAP = 316,
    NUR_OP_BREAK = 317,
    NUR_OP_COMMENT = 318,     /* nothing translates it */
    NUR_OP_UNREACHABLE = 319, /* control never comes here, so what only leads here may go */
    NUR_OP_ERROR = 320,       /* a function of OpenCL that the chip lacks */
    NUR_OP_STORE_ATTR = 321,
    NUR_OP_LOAD_ATTR = 322,
    NUR_OP_LOAD_ATTR_O = 323,
    NUR_OP_ATTR_ST =
        324, /* writes c to the output in the destination, of vertex a, b registers further */
    NUR_OP_ATTR_LD = 325, /* the input a of vertex b, c registers further */
    NUR_OP_SELECT_MAP = 326,
    NUR_OP_EMIT0 = 327,    /* a vertex of what the outputs hold, which are undefined behind it */
    NUR_OP_RESTART0 = 328, /* the next primitive */
    NUR_OP_EMIT = 329,
    NUR_OP_RESTART = 330,
    NUR_OP_ALLOCA = 331,
    NUR_OP_QAS = 332,
    NUR_OP_CVTA = 333,
    NUR_OP_PREFETCH = 334,
    NUR_OP_PRAGMA = 335,
    NUR_OP_RGB2YUV = 336,
    NUR_OP_PARAM_CHAIN = 337, /* the arguments a and one more, b, for an INTRINSIC of a kernel */
    NUR_OP_CMAD = 338,        /* a * b + c of complex numbers */
    NUR_OP_CONJ = 339,        /* the conjugate of the complex number a */
    NUR_OP_CMUL = 340,        /* a * b of complex numbers */
    NUR_OP_CADD = 341,        /* a + b of complex numbers */
    NUR_OP_CMADCJ = 342,      /* a * b + c, with the conjugate of b */
    NUR_OP_CMULCJ = 343,      /* a * b, with the conjugate of b */
    NUR_OP_CADDCJ = 344,      /* a + b, with the conjugate of b */
    NUR_OP_CSUBCJ = 345,      /* a - b, with the conjugate of b */
    NUR_OP_NONUNIFORM_ELECT = 346, /* whether this invocation speaks for its subgroup */
    NUR_OP_MAXOPCODE = 347,        /* ends the tables; never an instruction */
} NUR_Opcode;

/* How a conditional operation compares its sources a and b. */
typedef enum NUR_ConditionOp {
    NUR_COND_NONE = 0, /* always true */
    NUR_COND_GT = 1,
    NUR_COND_LT = 2,
    NUR_COND_GE = 3,
    NUR_COND_LE = 4,
    NUR_COND_EQ = 5,
    NUR_COND_NE = 6,
    NUR_COND_AND = 7,
    NUR_COND_OR = 8,
    NUR_COND_XOR = 9,
    NUR_COND_NOT = 10, /* a == 0; from here to SELMSB a alone is looked at */
    NUR_COND_NZ = 11,  /* a != 0 */
    NUR_COND_GEZ = 12,
    NUR_COND_GZ = 13,
    NUR_COND_LEZ = 14,
    NUR_COND_LZ = 15,
    NUR_COND_FIN = 16,
    NUR_COND_INFIN = 17,
    NUR_COND_NAN = 18,
    NUR_COND_NORMAL = 19,
    NUR_COND_ANYMSB = 20,
    NUR_COND_ALLMSB = 21,
    NUR_COND_SELMSB = 22, /* the top bit of a */
    NUR_COND_UCARRY = 23,
    NUR_COND_HELPER = 24,
    NUR_COND_NOTHELPER = 25,
    NUR_COND_EQ_UQ = 26, /* this and the rest also hold if a or b is not a number */
    NUR_COND_NE_UQ = 27,
    NUR_COND_LT_UQ = 28,
    NUR_COND_GT_UQ = 29,
    NUR_COND_LE_UQ = 30,
    NUR_COND_GE_UQ = 31,
    NUR_COND_COUNT = 32,
} NUR_ConditionOp;

/* What a texture operation does with its resource; 0 until known. */
typedef enum NUR_ResOpType {
    NUR_RESOP_UNKNOWN = 0,
    NUR_RESOP_SAMPLE = 1,
    NUR_RESOP_SAMPLE_BIAS = 2,
    NUR_RESOP_SAMPLE_LOD = 3,
    NUR_RESOP_SAMPLE_GRAD = 4,
    NUR_RESOP_SAMPLE_PROJ = 5,
    NUR_RESOP_SAMPLE_PROJ_GRAD = 6,
    NUR_RESOP_SAMPLE_PROJ_BIAS = 7,
    NUR_RESOP_SAMPLE_PROJ_LOD = 8,
    NUR_RESOP_FETCH = 9,
    NUR_RESOP_FETCH_MS = 10,
    NUR_RESOP_GATHER = 11,
    NUR_RESOP_GATHER_PCF = 12,
    NUR_RESOP_LOD_QUERY = 13,
    NUR_RESOP_SAMPLE_PCF = 14,
    NUR_RESOP_SAMPLE_PCF_BIAS = 15,
    NUR_RESOP_SAMPLE_PCF_LOD = 16,
    NUR_RESOP_LOAD_STORE = 17, /* of an image, by its address */
    NUR_RESOP_IMAGE_ACCESS = 18,
} NUR_ResOpType;

typedef enum NUR_OpcodeFlag {
    NUR_OPF_HAS_DEST = 0x1,   /* for jumps and calls: the label or function */
    NUR_OPF_SCALAR = 0x2,     /* never merged with another instruction into a vector */
    NUR_OPF_CONTROL = 0x4,    /* control flow, calls and phis */
    NUR_OPF_VX_FIRST = 0x8,   /* in the first vision extension */
    NUR_OPF_VX_SECOND = 0x10, /* in the second one */
    NUR_OPF_VX = NUR_OPF_VX_FIRST | NUR_OPF_VX_SECOND,
    NUR_OPF_COMPONENTWISE = 0x20, /* a channel depends on the same channel of the sources only */
    /* the source's swizzle follows the channel shift of the destination */
    NUR_OPF_SRC0_FOLLOWS_DEST = 0x40,
    NUR_OPF_SRC1_FOLLOWS_DEST = 0x80,
    NUR_OPF_SRC2_FOLLOWS_DEST = 0x100,
    NUR_OPF_SRC3_FOLLOWS_DEST = 0x200, /* and source 4 */
    NUR_OPF_PARTIAL_WRITE = 0x400,     /* never kills earlier definitions of its destination */
    NUR_OPF_READS_MEMORY = 0x800,      /* memory, images and textures */
    NUR_OPF_WRITES_MEMORY = 0x1000,
    /* an identical instruction gives the same result, unless it also writes memory */
    NUR_OPF_SHAREABLE = 0x2000,
    NUR_OPF_HAS_CONDITION = 0x4000,
    NUR_OPF_PRECISION_MASK = 0x70000,      /* NUR_PrecisionClass */
    NUR_OPF_VX_MODIFIER_MASK = 0x700000,   /* source that holds the vision modifier; 0 none */
    NUR_OPF_WIDE_UNIFORM_MASK = 0x3800000, /* source that must be a wide uniform; 0 none */
} NUR_OpcodeFlag;
#define NUR_OPF_PRECISION_SHIFT 16
#define NUR_OPF_VX_MODIFIER_SHIFT 20
#define NUR_OPF_WIDE_UNIFORM_SHIFT 23

/* Where the precision of a result comes from. */
typedef enum NUR_PrecisionClass {
    NUR_PRECCLASS_NONE = 0,
    NUR_PRECCLASS_HIGHEST_SOURCE = 1,
    NUR_PRECCLASS_SOURCE0 = 2,
    NUR_PRECCLASS_SOURCE1_OR_2 = 3, /* the higher one */
    NUR_PRECCLASS_SOURCE2 = 4,
    NUR_PRECCLASS_HIGH = 5,
    NUR_PRECCLASS_MEDIUM = 6,
} NUR_PrecisionClass;

typedef struct NUR_OpcodeInfo {
    uint32_t opcode : 10;
    uint32_t sourceCount : 4;  /* of a new instruction */
    uint32_t definesValue : 1; /* in the registers that its destination names */
    /* the levels at which code may use the operation */
    uint32_t inHighLevel : 1;
    uint32_t inMiddleLevel : 1;
    uint32_t inLowLevel : 1;
    uint32_t inMachineLevel : 1; /* it has a machine form */
    uint32_t reserved : 13;
    uint32_t flags; /* NUR_OpcodeFlag */
} NUR_OpcodeInfo;

/* NUR_PrecisionClass */
static inline uint32_t nurOpcodePrecisionClass(const NUR_OpcodeInfo* info) {
    return (info->flags & NUR_OPF_PRECISION_MASK) >> NUR_OPF_PRECISION_SHIFT;
}

static inline uint32_t nurOpcodeVxModifierSource(const NUR_OpcodeInfo* info) {
    return (info->flags & NUR_OPF_VX_MODIFIER_MASK) >> NUR_OPF_VX_MODIFIER_SHIFT;
}

static inline uint32_t nurOpcodeWideUniformSource(const NUR_OpcodeInfo* info) {
    return (info->flags & NUR_OPF_WIDE_UNIFORM_MASK) >> NUR_OPF_WIDE_UNIFORM_SHIFT;
}

static inline bool nurOpcodeSourceFollowsDest(const NUR_OpcodeInfo* info, uint32_t source) {
    return (info->flags & (NUR_OPF_SRC0_FOLLOWS_DEST << (source < 3 ? source : 3))) != 0;
}

static inline bool nurOpcodeIsTextureSample(uint32_t opcode) {
    return (opcode >= NUR_OP_TEXLD && opcode <= NUR_OP_TEXLD_FETCH_MS) || opcode == NUR_OP_LODQ;
}

static inline bool nurOpcodeIsVisionExtension(uint32_t opcode) {
    return opcode >= NUR_OP_VX_ICASTP && opcode <= NUR_OP_VX_ATOMIC_S_B;
}

static inline bool nurOpcodeIsComplex(uint32_t opcode) {
    return opcode >= NUR_OP_CMAD && opcode <= NUR_OP_CSUBCJ;
}

TZC_BEGIN_DECLS

/* The opcode is at most NUR_OP_MAXOPCODE. */
TZC_API const NUR_OpcodeInfo* NUR_Opcode_GetInfo(uint32_t opcode);

/* The condition that holds exactly when this one does not; 0 when there is none. */
TZC_API uint32_t NUR_ConditionOp_Reverse(uint32_t condition);
TZC_API uint32_t NUR_ConditionOp_IsReversible(uint32_t condition);
/* Greater, less, equal and their opposites; the other conditions are no comparison of a with b. */
TZC_API uint32_t NUR_ConditionOp_IsTwoOperandCompare(uint32_t condition);
/* The condition that compares a - b with zero as this one compares a with b; 0 when there is none.
 */
TZC_API uint32_t NUR_ConditionOp_ToCompareWithZero(uint32_t condition);
/* The condition that holds for (b, a) when this one holds for (a, b). Not of those from
 * NUR_COND_EQ_UQ on, which come back as they are. */
TZC_API uint32_t NUR_ConditionOp_SwapOperands(uint32_t condition);
/* Whether the condition holds for two 32-bit values of built-in types. Not zero is true: bitwise
 * conditions return the bits. A condition that the values alone do not decide returns 0. */
TZC_API uint64_t NUR_ConditionOp_Evaluate(uint32_t condition, uint32_t a, uint32_t typeA,
                                          uint32_t b, uint32_t typeB);

TZC_END_DECLS

#endif
