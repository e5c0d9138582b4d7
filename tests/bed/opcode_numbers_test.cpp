// The numbers that chips and saved shaders know the operations by. Encoder, decoder and evaluators
// all go by the same enumerators, so nothing else would notice if two changed places.
#include <gtest/gtest.h>

#include <sstream>

#include "codegen/mcode/inst.h"
#include "nur/code/opcode_table.h"

namespace {

// The rows are pairs of number and name, split by blanks. Numbers may be left out: 69, 71 and 98
// have no row here, and 69 is the one under which kVision is looked up. A name may stand twice, as
// texldl does at 27 and 111, so a name alone does not tell the number. The pieces are joined into
// one string, so a blank has to part the last name of one from the first number of the next.
constexpr char kMachine[] =
    "0 nop 1 add 2 mad 3 mul 4 dst 5 dp3 6 dp4 7 dsx 8 dsy 9 mov 10 movar 11 movaf 12 rcp "
    "13 rsq 14 litp 15 select 16 set 17 exp 18 log 19 frc 20 call 21 ret 22 branch 23 texkill "
    "24 texld 25 texldb 26 texldd 27 texldl 28 texldpcf 29 rep 30 endrep 31 loop 32 endloop "
    "33 sqrt 34 sin 35 cos 36 branch_any 37 floor 38 ceil 39 sign 40 addlo 41 mullo 42 barrier "
    "43 swizzle 44 i2i 45 i2f 46 f2i 47 f2irnd 48 fma 49 cmp 50 load 51 store 52 img_load_3d "
    "53 img_store_3d 54 clamp0_max 55 img_addr 56 img_addr_3d 57 loadp 58 storep 59 iaddsat "
    "60 imullo0 61 imullo1 62 imullosat0 63 imullosat1 64 imulhi0 65 imulhi1 66 store_attr "
    "67 select_map 68 idiv0 70 img_atom 72 imod0 73 texld_u_s_l 74 texld_u_u_l 75 texld_u_f_l "
    "76 imadlo0 77 imadlo1 78 imadlosat0 79 imadlosat1 80 imadhi0 81 imadhi1 82 imadhisat0 "
    "83 imadhisat1 84 bit_insert1 85 bit_insert2 86 movai 87 iabs 88 leadzero 89 lshift "
    "90 rshift 91 rotate 92 or 93 and 94 xor 95 not 96 bit_extract 97 popcount 99 arc_trig "
    "100 div 101 atom_add 102 atom_xchg 103 atom_cmp_xchg 104 atom_min 105 atom_max 106 atom_or "
    "107 atom_and 108 atom_xor 109 bit_rev 110 byte_rev 111 texldl 112 texldgpcf 113 pack "
    "114 conv 115 dp2 116 norm_dp2 117 norm_dp3 118 norm_dp4 119 norm_mul 120 load_attr "
    "121 img_load 122 img_store 123 texld_u 124 lodqg 125 texld_gather ";
// These share the machine number 127 and differ by a second number, which is what the rows give.
// There are gaps from 5 to 10 and at 17 and 18, and nothing is asked about those.
constexpr char kExtended[] =
    "1 emit 2 restart 3 flush 4 lodq 11 bit_findlsb 12 bit_findmsb 13 texld_fetchMS "
    "14 texld_fetchMS_u 15 halfmix 16 ldexp 19 movbix ";
// The second numbers under machine number 69, from 1 to 32 without a gap.
constexpr char kVision[] =
    "1 vx_abs_diff 2 vx_iadd 3 vx_iacc_sq 4 vx_lerp 5 vx_filter 6 vx_mag_phase 7 vx_mul_shift "
    "8 vx_dp16x1 9 vx_dp8x2 10 vx_dp4x4 11 vx_dp2x8 12 vx_clamp 13 vx_bi_linear "
    "14 vx_select_add 15 vx_atomic_add 16 vx_bit_extract 17 vx_bit_replace 18 vx_dp32x1 "
    "19 vx_dp16x2 20 vx_dp8x4 21 vx_dp4x8 22 vx_dp2x16 23 vx_index_add 24 vx_vert_min3 "
    "25 vx_vert_max3 26 vx_vert_med3 27 vx_horz_min3 28 vx_horz_max3 29 vx_horz_med3 "
    "30 vx_gather 31 vx_scatter 32 vx_atomic_s ";
// These numbers index NUR_OpcodeNames directly. They run from 0 to 346 without a gap, so a name
// put into that array at 17 would move CONV0 to 18 and fail the rows from 17 on.
constexpr char kNur[] =
    "0 NOP 1 MOV 2 PARM 3 CMOV 4 MOVA 5 MOVBIX 6 SWIZZLE 7 SHUFFLE 8 SHUFFLE2 9 SETP 10 COMPARE "
    "11 CMP 12 SET 13 PACK 14 MOV_LONG 15 COPY 16 CONVERT 17 CONV0 18 CONV 19 I2I 20 I2F 21 F2I "
    "22 F2IRND 23 BITCAST 24 SAT 25 ABS 26 NEG 27 FLOOR 28 FIX 29 CEIL 30 LOG2 31 PRE_LOG2 "
    "32 EXP2 33 SIGN 34 FRAC 35 RCP 36 RSQ 37 SQRT 38 NORM 39 DSX 40 DSY 41 FWIDTH 42 LONGLO "
    "43 LONGHI 44 ANY 45 ALL 46 SIN 47 COS 48 TAN 49 ACOS 50 ASIN 51 ATAN 52 TANPI 53 SINPI "
    "54 COSPI 55 ARCTRIG 56 ADD 57 SUB 58 MUL 59 MUL_Z 60 ADDSAT 61 SUBSAT 62 MULSAT "
    "63 NORM_MUL 64 DIV 65 PRE_DIV 66 MOD 67 REM 68 IMOD 69 MAX 70 MIN 71 ADDLO 72 MULLO "
    "73 MULHI 74 POW 75 DOT 76 DP2 77 DP3 78 DP4 79 NORM_DP2 80 NORM_DP3 81 NORM_DP4 82 CROSS "
    "83 STEP 84 DST 85 LENGTH 86 AND_BITWISE 87 OR_BITWISE 88 XOR_BITWISE 89 NOT_BITWISE "
    "90 LSHIFT 91 RSHIFT 92 LOGICAL_RSHIFT 93 ROTATE 94 LOGICAL_NOT 95 DETERMINANT_2 "
    "96 DETERMINANT_3 97 MAD 98 MADSAT 99 FMA 100 IMADLO0 101 IMADLO1 102 IMADHI0 103 IMADHI1 "
    "104 CSELECT 105 SELECT 106 SAD 107 MIX 108 LITP 109 SMOOTH 110 HALFMIX 111 LOAD 112 STORE "
    "113 LDA 114 ILOAD 115 ISTORE 116 LOAD_S 117 STORE_S 118 ATOMADD_S 119 LOAD_L 120 STORE_L "
    "121 ATOMADD_L 122 ATOMSUB_L 123 ATOMXCHG_L 124 ATOMCMPXCHG_L 125 ATOMMIN_L 126 ATOMMAX_L "
    "127 ATOMOR_L 128 ATOMAND_L 129 ATOMXOR_L 130 IMG_SAMPLER 131 IMG_READ 132 IMG_READ_3D "
    "133 IMG_LOAD 134 IMG_LOAD_3D 135 IMG_WRITE 136 IMG_WRITE_3D 137 IMG_STORE 138 IMG_STORE_3D "
    "139 IMG_ADDR 140 IMG_ADDR_3D 141 IMG_QUERY 142 IMG_WIDTH 143 IMG_HEIGHT 144 IMG_DEPTH "
    "145 IMG_DIM 146 IMG_FORMAT 147 IMG_ORDER 148 IMG_ARRAY_SIZE 149 IMG_TYPE 150 CLAMP0MAX "
    "151 CLAMPCOORD 152 LDARR 153 STARR 154 KILL 155 TEXLD 156 TEXLD_U 157 TEXLD_U_F_L "
    "158 TEXLD_U_F_B 159 TEXLD_U_S_L 160 TEXLD_U_U_L 161 TEXLDPROJ 162 TEXLDPCF "
    "163 TEXLDPCFPROJ 164 TEXLD_BIAS 165 TEXLD_BIAS_PCF 166 TEXLD_PLAIN 167 TEXLD_PCF "
    "168 TEXLDB 169 TEXLDD 170 TEXLD_G 171 TEXLDL 172 TEXLDP 173 TEXLD_LOD 174 TEXLD_LOD_PCF "
    "175 TEXLD_G_PCF 176 TEXLD_U_PLAIN 177 TEXLD_U_LOD 178 TEXLD_U_BIAS 179 TEXLD_GATHER "
    "180 TEXLD_GATHER_PCF 181 TEXLD_FETCH_MS 182 GETLOD 183 TEXQUERY 184 LODQ 185 LODQ_G "
    "186 GET_SAMPLER_IDX 187 GET_SAMPLER_LMM 188 GET_SAMPLER_LBS 189 GET_SAMPLER_LS "
    "190 COMBINE_TEX_SAMPL 191 SURLD 192 SURSTORE 193 SURRED 194 SURQUERY 195 BARRIER "
    "196 MEM_BARRIER 197 FENCE 198 FLUSH 199 ATOMADD 200 ATOMSUB 201 ATOMXCHG 202 ATOMCMPXCHG "
    "203 ATOMMIN 204 ATOMMAX 205 ATOMOR 206 ATOMAND 207 ATOMXOR 208 ADDC 209 ADD_CC 210 SUBC "
    "211 SUB_CC 212 MADC 213 MAD_CC 214 BITFIND_MSB 215 BITFIND_LSB 216 CTZ 217 BITSEL "
    "218 BITREV 219 BITINSERT 220 BITINSERT1 221 BITINSERT2 222 LEADZERO 223 POPCOUNT "
    "224 BYTEREV 225 BITEXTRACT 226 BITRANGE 227 BITRANGE1 228 UCARRY 229 VX_ICASTP "
    "230 VX_ICASTD 231 VX_IMG_READ 232 VX_IMG_READ_3D 233 VX_IMG_LOAD 234 VX_IMG_LOAD_3D "
    "235 VX_IMG_WRITE 236 VX_IMG_WRITE_3D 237 VX_IMG_STORE 238 VX_IMG_STORE_3D 239 VX_ABSDIFF "
    "240 VX_IADD 241 VX_IACCSQ 242 VX_LERP 243 VX_FILTER 244 VX_MAGPHASE 245 VX_MULSHIFT "
    "246 VX_DP16X1 247 VX_DP8X2 248 VX_DP4X4 249 VX_DP2X8 250 VX_DP16X1_B 251 VX_DP8X2_B "
    "252 VX_DP4X4_B 253 VX_DP2X8_B 254 VX_DP32X1 255 VX_DP16X2 256 VX_DP8X4 257 VX_DP4X8 "
    "258 VX_DP2X16 259 VX_DP32X1_B 260 VX_DP16X2_B 261 VX_DP8X4_B 262 VX_DP4X8_B "
    "263 VX_DP2X16_B 264 VX_CLAMP 265 VX_BILINEAR 266 VX_SELECTADD 267 VX_ATOMICADD "
    "268 VX_BITEXTRACT 269 VX_BITREPLACE 270 VX_INDEXADD 271 VX_VERTMIN3 272 VX_VERTMAX3 "
    "273 VX_VERTMED3 274 VX_HORZMIN3 275 VX_HORZMAX3 276 VX_HORZMED3 277 VX_GATHER "
    "278 VX_GATHER_B 279 VX_SCATTER 280 VX_SCATTER_B 281 VX_ATOMIC_S 282 VX_ATOMIC_S_B "
    "283 COPYSIGN 284 NAN 285 NEXTAFTER 286 ROUNDEVEN 287 ROUNDAWAY 288 TRUNC 289 GETEXP "
    "290 GETMANT 291 SETEXP 292 SETMANT 293 LDEXP 294 JMP 295 JMPC 296 JMP_ANY 297 IJMP "
    "298 CALL 299 EXTCALL 300 INTRINSIC 301 ICALL 302 RET 303 PHI 304 SPV_PHI 305 EXIT "
    "306 THREADEXIT 307 GETPC 308 LOOP 309 ENDLOOP 310 REP 311 ENDREP 312 BLOCK 313 ENTRY "
    "314 LABEL 315 ASSERT 316 TRAP 317 BREAK 318 COMMENT 319 UNREACHABLE 320 ERROR "
    "321 STORE_ATTR 322 LOAD_ATTR 323 LOAD_ATTR_O 324 ATTR_ST 325 ATTR_LD 326 SELECT_MAP "
    "327 EMIT0 328 RESTART0 329 EMIT 330 RESTART 331 ALLOCA 332 QAS 333 CVTA 334 PREFETCH "
    "335 PRAGMA 336 RGB2YUV 337 PARAM_CHAIN 338 CMAD 339 CONJ 340 CMUL 341 CADD 342 CMADCJ "
    "343 CMULCJ 344 CADDCJ 345 CSUBCJ 346 NONUNIFORM_ELECT ";

// Goes through the rows and asks nameOf for each number, so it checks what is listed and not
// whether there is more. An operation added behind the last one passes until a row is written for
// it.
void expectNames(const char* table, const std::function<const char*(uint32_t)>& nameOf) {
    std::istringstream rows(table);
    std::string name;
    // Ends when a number or a name cannot be read, be it at the end of the text or at a mistake in
    // it. The check inside does not stop the test, so one run shows each number whose name
    // differs: if MAX and MIN changed places, both 69 and 70 would be reported. A null name is a
    // difference too, and not a crash.
    for (uint32_t number; rows >> number >> name;)
        EXPECT_STREQ(nameOf(number), name.c_str()) << number;
    // Tells a finished table from a broken one. If the blank between 12 rcp and 13 rsq were
    // missing, the name would be read as rcp13 and rsq would be tried as a number. The loop would
    // stop there, short of the end, and the later rows would go unchecked.
    EXPECT_TRUE(rows.eof());
}

// Each table goes with the lookup that knows its numbers. Number and spelling both have to match,
// so a mere renaming fails as well and needs its row changed.
TEST(OpcodeNumbers, StayAsTheyAre) {
    // The operations of this table are told by the first number alone, so the second is 0.
    expectNames(kMachine, [](uint32_t number) { return mcOpcodeName(number, 0); });
    expectNames(kExtended, [](uint32_t number) { return mcOpcodeName(127, number); });
    expectNames(kVision, [](uint32_t number) { return mcOpcodeName(69, number); });
    // The array is indexed without a check, so the rows must not go past its last name.
    expectNames(kNur, [](uint32_t number) { return NUR_OpcodeNames[number]; });
}

}  // namespace
