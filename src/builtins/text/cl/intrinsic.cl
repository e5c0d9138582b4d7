// What the passes of NUR call in a kernel. An image comes as both registers of its descriptor. The
// name of a read says its sampler, so the argument is not looked at.
// What //@ and $ mean is said in builtins/library/template.h.
//@include cl/header.cl
//@include cl/texels.cl

// All that OpenCL allows.
//@table samplers  STATE                                  C      WORD
//@                nearest_unnormCoord_none_intcoord      int    0x0
//@                nearest_unnormCoord_clamp_intcoord     int    CLAMP
//@                nearest_unnormCoord_border_intcoord    int    BORDER
//@                nearest_unnormCoord_none_floatcoord    float  0x0
//@                nearest_unnormCoord_clamp_floatcoord   float  CLAMP
//@                nearest_unnormCoord_border_floatcoord  float  BORDER
//@                linear_unnormCoord_none_floatcoord     float  LINEAR
//@                linear_unnormCoord_clamp_floatcoord    float  LINEAR|CLAMP
//@                linear_unnormCoord_border_floatcoord   float  LINEAR|BORDER
//@                nearest_normCoord_none_floatcoord      float  NORMALIZED
//@                nearest_normCoord_clamp_floatcoord     float  NORMALIZED|CLAMP
//@                nearest_normCoord_border_floatcoord    float  NORMALIZED|BORDER
//@                nearest_normCoord_wrap_floatcoord      float  NORMALIZED|WRAP
//@                nearest_normCoord_mirror_floatcoord    float  NORMALIZED|MIRROR
//@                linear_normCoord_none_floatcoord       float  LINEAR|NORMALIZED
//@                linear_normCoord_clamp_floatcoord      float  LINEAR|NORMALIZED|CLAMP
//@                linear_normCoord_border_floatcoord     float  LINEAR|NORMALIZED|BORDER
//@                linear_normCoord_wrap_floatcoord       float  LINEAR|NORMALIZED|WRAP
//@                linear_normCoord_mirror_floatcoord     float  LINEAR|NORMALIZED|MIRROR
//@end

//@if !$IMAGEINSTS
//@for ORDER in RGBA BGRA R
//@include cl/loads.cl
//@for formats
//@for shapes
void _write_image_with_store_ret$RET_$FORMAT_$SHAPE_$ORDER(uint4 image, uint4 more, int$N at,
                                                           $T4 texel) {
    _kex_store_$FORMAT_$ORDER(image, more, (int4)($PLACE), texel);
}
//@if !$IMAGEREADS
$T4 _read_image_with_load_nearest_unnormCoord_none_intcoord_ret$RET_$FORMAT_$SHAPE_$ORDER(
    uint4 image, uint4 more, int$N at, uint sampler) {
    return _kex_fetch_$FORMAT_$ORDER(image, more, (int4)($PLACE));
}
//@end
//@end
//@end
//@end
//@end

//@if !$IMAGEREADS
// The other samplers, for the formats that are assumed of an image of which nothing is known.
//@for formats
//@if $FORMAT == unorm8 int8 uint8
//@for SOURCE in $FORMAT_RGBA
//@include cl/sampling.cl
//@for samplers
//@if $STATE != nearest_unnormCoord_none_intcoord
//@for shapes
$T4 _read_image_with_load_$STATE_ret$RET_$FORMAT_$SHAPE_RGBA(uint4 image, uint4 more, $C$N at,
                                                             uint sampler) {
    return _kex_sample_$SOURCE(image, more, convert_float4(($C4)($PLACE)), $AXES, $WORD);
}
//@end
//@end
//@end
//@end
//@end
//@end

//@else
//@if $IMAGEINSTS
//@include cl/instructions.cl
//@else
// These names leave the format to the chip. One that cannot read images asks the descriptor.
//@for KIND in float int uint
$KIND4 _kex_fetch_$KIND(uint4 image, uint4 more, int4 at) {
    const uint order = more.z & 0xffff, format = more.z >> 16;
    //@for formats
    //@if $T == $KIND
    if (format == $NUMBER)
        return order == CLK_R      ? _kex_fetch_$FORMAT_R(image, more, at)
               : order == CLK_BGRA ? _kex_fetch_$FORMAT_BGRA(image, more, at)
                                   : _kex_fetch_$FORMAT_RGBA(image, more, at);
    //@end
    //@end
    return 0;
}
//@end
//@end

//@for results
//@for SOURCE in $T
//@include cl/sampling.cl
//@end
//@for samplers
//@for shapes
//@if $SHAPE != 1dbuffer
$T4 _read_image_width_imgread_$STATE_$T_$SHAPE(uint4 image, uint4 more, $C$N at, uint sampler) {
    //@if $STATE == nearest_unnormCoord_none_intcoord
    return _kex_fetch_$T(image, more, (int4)($PLACE));
    //@else
    return _kex_sample_$T(image, more, convert_float4(($C4)($PLACE)), $AXES, $WORD);
    //@end
}
//@end
//@end
//@end
//@end
//@end

//@if $ATOMICS
uint _kex_getLocalID() {
    return (get_local_id(2) * get_local_size(1) + get_local_id(1)) * get_local_size(0) +
           get_local_id(0);
}

// The work items that run in step, four on each core, take turns.
//@table atomics  OPERATION  N  VALUES
//@               add        -  value
//@               cmpxchg    2  value.x,value.y
//@end
//@if $CORES == 1 2 4 8
//@for atomics
//@for T in int uint
$T _atom$OPERATION_$T_uint_$T$N_core$CORES(uint address, $T$N value) {
    const uint own = _kex_getLocalID() & (4 * $CORES - 1);
    $T old = 0;
    for (uint turn = 0; turn < 4 * $CORES; ++turn)
        if (turn == own) old = atomic_$OPERATION((volatile global $T*)address, $VALUES);
    return old;
}
//@end
//@end
//@end
//@end
