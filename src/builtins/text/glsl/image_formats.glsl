// Images through loads and stores at the texel's address, with a pair of functions for each format.
// What //@ and $ mean is said in builtins/library/template.h.

// The N channels of a texel have so many BITS, from these STARTS on. FOR says whether legacy
// shaders can name the format too.
//@table formats  FORMAT                    SUFFIX                     G  KIND   BYTES  N  BITS         STARTS      FOR
//@               rgba32f                   _rgba32f                   -  word   16     4  32,32,32,32  0,32,64,96  both
//@               rg32f                     _rg32f                     -  word   8      2  32,32,0,0    0,32,0,0    nur
//@               r32f                      _r32f                      -  word   4      1  32,0,0,0     0,0,0,0     both
//@               rgba32i                   _rgba32i                   i  word   16     4  32,32,32,32  0,32,64,96  both
//@               rg32i                     _rg32i                     i  word   8      2  32,32,0,0    0,32,0,0    nur
//@               r32i                      _r32i                      i  word   4      1  32,0,0,0     0,0,0,0     both
//@               rgba32ui                  _rgba32ui                  u  word   16     4  32,32,32,32  0,32,64,96  both
//@               rg32ui                    _rg32ui                    u  word   8      2  32,32,0,0    0,32,0,0    nur
//@               r32ui                     _r32ui                     u  word   4      1  32,0,0,0     0,0,0,0     both
//@               rgba16f                   -                          -  half   8      4  16,16,16,16  0,16,32,48  both
//@               rg16f                     _rg16f                     -  half   4      2  16,16,0,0    0,16,0,0    nur
//@               r16f                      _r16f                      -  half   2      1  16,0,0,0     0,0,0,0     nur
//@               rgba16i                   -                          i  int    8      4  16,16,16,16  0,16,32,48  both
//@               rg16i                     _rg16i                     i  int    4      2  16,16,0,0    0,16,0,0    nur
//@               r16i                      _r16i                      i  int    2      1  16,0,0,0     0,0,0,0     nur
//@               rgba16ui                  -                          u  uint   8      4  16,16,16,16  0,16,32,48  both
//@               rg16ui                    _rg16ui                    u  uint   4      2  16,16,0,0    0,16,0,0    nur
//@               r16ui                     _r16ui                     u  uint   2      1  16,0,0,0     0,0,0,0     nur
//@               rgba16                    _rgba16                    -  unorm  8      4  16,16,16,16  0,16,32,48  nur
//@               rg16                      _rg16                      -  unorm  4      2  16,16,0,0    0,16,0,0    nur
//@               r16                       _r16                       -  unorm  2      1  16,0,0,0     0,0,0,0     nur
//@               rgba16_snorm              _rgba16_snorm              -  snorm  8      4  16,16,16,16  0,16,32,48  nur
//@               rg16_snorm                _rg16_snorm                -  snorm  4      2  16,16,0,0    0,16,0,0    nur
//@               r16_snorm                 _r16_snorm                 -  snorm  2      1  16,0,0,0     0,0,0,0     nur
//@               rgba8                     _rgba8                     -  unorm  4      4  8,8,8,8      0,8,16,24   both
//@               rg8                       _rg8                       -  unorm  2      2  8,8,0,0      0,8,0,0     nur
//@               r8                        _r8                        -  unorm  1      1  8,0,0,0      0,0,0,0     nur
//@               rgba8_snorm               _rgba8_snorm               -  snorm  4      4  8,8,8,8      0,8,16,24   both
//@               rg8_snorm                 _rg8_snorm                 -  snorm  2      2  8,8,0,0      0,8,0,0     nur
//@               r8_snorm                  _r8_snorm                  -  snorm  1      1  8,0,0,0      0,0,0,0     nur
//@               rgba8i                    _rgba8i                    i  int    4      4  8,8,8,8      0,8,16,24   both
//@               rg8i                      _rg8i                      i  int    2      2  8,8,0,0      0,8,0,0     nur
//@               r8i                       _r8i                       i  int    1      1  8,0,0,0      0,0,0,0     nur
//@               rgba8ui                   _rgba8ui                   u  uint   4      4  8,8,8,8      0,8,16,24   both
//@               rg8ui                     _rg8ui                     u  uint   2      2  8,8,0,0      0,8,0,0     nur
//@               r8ui                      _r8ui                      u  uint   1      1  8,0,0,0      0,0,0,0     nur
//@               bgra8                     _bgra8                     -  unorm  4      4  8,8,8,8      16,8,0,24   nur
//@               r5g6b5_unorm_pack16       _r5g6b5_unorm_pack16       -  unorm  2      3  5,6,5,0      11,5,0,0    nur
//@               abgr8_unorm_pack32        _abgr8_unorm_pack32        -  unorm  4      4  8,8,8,8      0,8,16,24   nur
//@               abgr8i_pack32             _abgr8i_pack32             i  int    4      4  8,8,8,8      0,8,16,24   nur
//@               abgr8ui_pack32            _abgr8ui_pack32            u  uint   4      4  8,8,8,8      0,8,16,24   nur
//@               a2r10g10b10_unorm_pack32  _a2r10g10b10_unorm_pack32  -  unorm  4      4  10,10,10,2   20,10,0,30  nur
//@               a2b10g10r10_unorm_pack32  _a2b10g10r10_unorm_pack32  -  unorm  4      4  10,10,10,2   0,10,20,30  nur
//@               a2b10g10r10ui_pack32      _a2b10g10r10ui_pack32      u  uint   4      4  10,10,10,2   0,10,20,30  nur
//@end

// 0 outside the image.
uint _kex_image_computeImgAddr3D(uvec4 image, ivec3 at, uint bytes) {
    uvec3 texel = uvec3(at);
    uvec3 extent = EXTENT(image);
    uint address = image.x + (texel.z * extent.y + texel.y) * image.y + texel.x * bytes;
    return address & 0u - uint(all(lessThan(texel, extent + uvec3(0u, 0u, 1u))));
}

// ---- the bytes of a texel, as up to four words

//@table texelSizes  BYTES  LOAD    STORE         WORDS
//@                  1      uint8   store_uint8   x
//@                  2      uint16  store_uint16  x
//@                  4      uint    store         x
//@                  8      uvec2   store         xy
//@                  16     uvec4   store         xyzw
//@end

//@for texelSizes
uvec4 _kex_image_read_$BYTES(uvec4 image, ivec3 at) {
    uvec4 words = uvec4(0u);
    uint address = _kex_image_computeImgAddr3D(image, at, $BYTESu);
    if (address != 0u) words.$WORDS = kex_asm_load_$LOAD(address, 0u);
    return words;
}

void _kex_image_write_$BYTES(uvec4 image, ivec3 at, uvec4 words) {
    uint address = _kex_image_computeImgAddr3D(image, at, $BYTESu);
    if (address != 0u) kex_asm_$STORE(address, words.$WORDS);
}
//@end

//@for formats
//@if $FOR == both $ROAD

// ---- $FORMAT

#define BITS ivec4($BITS)
#define STARTS (ivec4($STARTS) & 31)
//@if $KIND == snorm int
#define LARGEST ((ivec4(1) << max(BITS - 1, 0)) - 1)
//@else
#define LARGEST ((ivec4(1) << BITS) - 1)
//@end

$Gvec4 _kex_image_unpack_$FORMAT(uvec4 words) {
//@if $KIND == word
//@if $G
    $Gvec4 texel = $Gvec4(words);
//@else
    vec4 texel = uintBitsToFloat(words);
//@end
//@else
// Each field goes to the top of its word, and down again with its sign if it has one. What that
// gives for the channels beyond N is not looked at.
//@if $BYTES == 8
    uvec4 raised = words.xxyy << (32 - BITS - STARTS & 31);
//@else
    uvec4 raised = words.xxxx << (32 - BITS - STARTS & 31);
//@end
//@if $KIND == snorm int
    ivec4 fields = ivec4(raised) >> (32 - BITS & 31);
//@else
    ivec4 fields = ivec4(raised >> (32 - BITS & 31));
//@end
//@if $KIND == half
    vec4 texel = _kex_convF16ToF32_uvec4(uvec4(fields));
//@end
//@if $KIND == unorm snorm
    vec4 field = vec4(fields);
    vec4 texel = max(FRACTION(field, vec4(max(LARGEST, 1))), -1.0);
//@end
//@if $KIND == int uint
    $Gvec4 texel = $Gvec4(fields);
//@end
//@end
//@if $N == 1
    return $Gvec4(texel.x, 0, 0, 1);
//@end
//@if $N == 2
    return $Gvec4(texel.xy, 0, 1);
//@end
//@if $N == 3
    return $Gvec4(texel.xyz, 1);
//@end
//@if $N == 4
    return texel;
//@end
}

// What does not fit is clamped.
uvec4 _kex_image_pack_$FORMAT($Gvec4 texel) {
//@if $KIND == word
//@if $G
    return uvec4(texel);
//@else
    return floatBitsToUint(texel);
//@end
//@else
//@if $KIND == half
    ivec4 fields = ivec4(_kex_convF32ToF16_vec4(texel));
//@end
//@if $KIND == unorm
    ivec4 fields = ivec4(clamp(texel, 0.0, 1.0) * vec4(LARGEST) + 0.5);
//@end
//@if $KIND == snorm
    ivec4 fields = ivec4(round(clamp(texel, -1.0, 1.0) * vec4(LARGEST)));
//@end
//@if $KIND == int
    ivec4 fields = clamp(texel, ~LARGEST, LARGEST);
//@end
//@if $KIND == uint
    ivec4 fields = ivec4(min(texel, uvec4(LARGEST)));
//@end
    uvec4 placed = uvec4(fields & (ivec4(1) << BITS) - 1) << STARTS;
    uvec2 pairs = placed.xz | placed.yw;
//@if $BYTES == 8
    return pairs.xyyy;
//@else
    return uvec4(pairs.x | pairs.y);
//@end
//@end
}

#undef BITS
#undef STARTS
#undef LARGEST

// The second half of a texel of 16 bytes lies in a second image. Not so for a buffer, nor for NUR
// on a chip whose instructions take such texels whole.
//@for imageShapes
//@if $BYTES == 16 && $SHAPE != Buffer && $ROAD$WIDETEXELS != nur1
//@if $ROAD == nur
$Gvec4 _kex_image_load_$Gimage$SHAPE$SUFFIX(uvec4 image, $COORDINATE at, uvec4 layer) {
//@else
$Gvec4 _kex_image_load_$Gimage$SHAPE$SUFFIX(uvec4 image, uvec4 layer, $COORDINATE at) {
//@end
    return _kex_image_unpack_$FORMAT(uvec4(_kex_image_read_8(image, $AT).xy, _kex_image_read_8(layer, $AT).xy));
}

//@if $ROAD == nur
void _kex_image_store_$Gimage$SHAPE$SUFFIX(uvec4 image, $COORDINATE at, $Gvec4 texel, uvec4 layer) {
//@else
void _kex_image_store_$Gimage$SHAPE$SUFFIX(uvec4 image, uvec4 layer, $COORDINATE at, $Gvec4 texel) {
//@end
    uvec4 words = _kex_image_pack_$FORMAT(texel);
    _kex_image_write_8(image, $AT, words);
    _kex_image_write_8(layer, $AT, words.zwzw);
}
//@else
$Gvec4 _kex_image_load_$Gimage$SHAPE$SUFFIX(uvec4 image, $COORDINATE at) {
    return _kex_image_unpack_$FORMAT(_kex_image_read_$BYTES(image, $AT));
}

void _kex_image_store_$Gimage$SHAPE$SUFFIX(uvec4 image, $COORDINATE at, $Gvec4 texel) {
    _kex_image_write_$BYTES(image, $AT, _kex_image_pack_$FORMAT(texel));
}
//@end
//@end

//@end
//@end
