// What the image directives of a kernel call, for the channel order $ORDER. An image comes as the
// first register of its descriptor, and to a write without image instructions as both.
// What //@ and $ mean is said in builtins/library/template.h.
//@include cl/header.cl
//@include cl/texels.cl
//@include cl/loads.cl

//@table orders  NAME  SUFFIX
//@              RGBA  -
//@              BGRA  _BGRA
//@              R     _R
//@end
//@table spellings  OF        AS
//@                 1d        1d
//@                 1dbuffer  1dbuffer
//@                 1darray   1darray
//@                 2d        2d
//@                 2darray   2DARRAY
//@                 3d        3d
//@end

//@for orders
//@if $NAME == $ORDER
//@for shapes
//@for spellings
//@if $OF == $SHAPE
//@for formats
$T4 _read_image_nearest_unnorm_none_intcoord_$RET_$FORMAT_$AS$SUFFIX(uint4 image, uint4 sampler,
                                                                     int$N at) {
    return _kex_fetch_$FORMAT_$ORDER(image, _kex_second_register(image), (int4)($PLACE));
}
void _write_image_$T4_$E4$SUFFIX_$AS(uint4 image, uint4 more, int$N at, $T4 texel) {
    _kex_store_$FORMAT_$ORDER(image, more, (int4)($PLACE), texel);
}
//@end
// A texel of another kind than the image has: what that does is not defined.
void _write_image_null$SUFFIX_$AS(uint4 image, uint4 more, int$N at, uint4 texel) {}
//@end
//@end
//@end
//@end
//@end

//@if $ORDER == RGBA
//@include cl/instructions.cl
//@for results
//@for SOURCE in $T
//@include cl/sampling.cl
//@end

//@for shapes
//@if $SHAPE != 1dbuffer
//@for C in float int
$T4 _read_image_with_imgld_$T4_$SHAPE_$C3(uint4 image, uint sampler, $C$N at) {
    return _kex_sample_$T(image, _kex_second_register(image), convert_float4(($C4)($PLACE)), $AXES,
                          sampler);
}
//@end
//@end
//@end

void _write_image_with_imgst_1d_$T4(uint4 image, int at, $T4 texel) {
    kex_asm_image_wr_$RET(image, (int2)(at, 0), texel);
}
void _write_image_with_imgst_2d_$T4(uint4 image, int2 at, $T4 texel) {
    kex_asm_image_wr_$RET(image, at, texel);
}
void _write_image_with_imgst_3d_$T4(uint4 image, int3 at, $T4 texel) {
    const uint4 more = _kex_second_register(image);
    if ((uint)at.z >= more.y) return;
    kex_asm_image_wr_3d_$RET(image, (int3)(at.xy, image.x + at.z * more.x), texel);
}
//@end
//@end
