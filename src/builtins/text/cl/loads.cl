// Texels of the channel order $ORDER by loads and stores. Outside the image a read gives the
// colour of the border, and a write does nothing.
// What //@ and $ mean is said in builtins/library/template.h.
//@for formats

$T4 _kex_fetch_$FORMAT_$ORDER(uint4 image, uint4 more, int4 at) {
    //@if $ORDER == R
    if (_kex_is_outside(image, more, at)) return ($T4)(0, 0, 0, 1);
    global const $E* place = (global const $E*)_kex_getImageAddr(image, more, at, sizeof($E));
    //@if $E == half
    $T texel = vload_half(0, place);
    //@else
    $T texel = *place;
    //@end
    //@else
    if (_kex_is_outside(image, more, at)) return 0;
    global const $E* place = (global const $E*)_kex_getImageAddr(image, more, at, 4 * sizeof($E));
    //@if $E == half
    $T4 texel = vload_half4(0, place);
    //@else
    $T4 texel = convert_$T4(vload4(0, place));
    //@end
    //@end
    //@if $SCALE
    texel = fmax(texel * (1.0f / $SCALE), -1.0f);
    //@end
    //@if $ORDER == R
    return ($T4)(texel, 0, 0, 1);
    //@end
    //@if $ORDER == BGRA
    return texel.zyxw;
    //@end
    //@if $ORDER == RGBA
    return texel;
    //@end
}

void _kex_store_$FORMAT_$ORDER(uint4 image, uint4 more, int4 at, $T4 texel) {
    if (_kex_is_outside(image, more, at)) return;
    //@if $ORDER == BGRA
    texel = texel.zyxw;
    //@end
    //@if $SCALE
    texel = select(texel, (float4)0.0f, isnan(texel));
    const $E4 stored = convert_$E4_sat(convert_int4_rte(clamp(texel, -1.0f, 1.0f) * $SCALE));
    //@end
    //@if $T != float
    const $E4 stored = convert_$E4_sat(texel);
    //@end
    //@if $E == float half
    const float4 stored = texel;
    //@end
    //@if $ORDER == R
    global $E* place = (global $E*)_kex_getImageAddr(image, more, at, sizeof($E));
    //@if $E == half
    vstore_half(stored.x, 0, place);
    //@else
    *place = stored.x;
    //@end
    //@else
    global $E* place = (global $E*)_kex_getImageAddr(image, more, at, 4 * sizeof($E));
    //@if $E == half
    vstore_half4(stored, 0, place);
    //@else
    vstore4(stored, 0, place);
    //@end
    //@end
}
//@end
