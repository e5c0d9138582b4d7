// The intrinsics of NUR that take a sampler. The parts of their modifier come as arguments.
// What //@ and $ mean is said in builtins/library/template.h.

// ---- texelFetch; the link has made a line the row 0 of a plane

// Without the instruction the texel is sampled at its middle. SCALED are the channels of a coordinate
// that count from 0 to 1 then.
//@table fetched  SHAPE      COORDINATE  AT           OFFSET  SCALED
//@               2D         ivec2       ivec3(at,0)  ivec2   xy
//@               _2d_array  ivec3       at           ivec2   xy
//@               3D         ivec3       at           ivec3   xyz
//@end

//@for classes
//@for fetched
$Gvec4 _kex_image_fetch_for_sampler_$Gsampler$SHAPE($Gsampler2D tex, $COORDINATE at, int lod) {
//@if $TEXLDU$TEXLDUFETCH == 11
    return kex_asm_texld_u(tex, $AT.xyzz, lod);
//@else
    vec3 middle = vec3($AT);
    middle.$SCALED = (middle.$SCALED + 0.5) / vec3(max(kex_asm_get_sampler_lbs(tex).xyz >> lod, 1)).$SCALED;
    return kex_asm_texld_lod(tex, middle.xyzz, float(lod));
//@end
}

$Gvec4 _kex_image_fetch_for_sampler_$Gsampler$SHAPE_offset($Gsampler2D tex, $COORDINATE at, int lod, $OFFSET offset) {
    $COORDINATE moved = at;
    moved.$SCALED += offset;
    return _kex_image_fetch_for_sampler_$Gsampler$SHAPE(tex, moved, lod);
}
//@end

//@if $BUFFERS
$Gvec4 _kex_image_fetch_for_sampler_$GsamplerBuffer($Gsampler2D tex, int at) {
    return _kex_image_fetch_for_sampler_$Gsampler2D(tex, ivec2(at, 0), 0);
}
//@end

$Gvec4 _kex_image_fetch_for_sampler_$Gsampler_2d_ms($Gsampler2D tex, ivec2 at, int number) {
    return _kex_fetch_sample_$CLASS(tex, kex_asm_get_sampler_lbs(tex).xy, ivec3(at, 0), number);
}

//@if $MSARRAYS
$Gvec4 _kex_image_fetch_for_sampler_$Gsampler_2d_ms_array($Gsampler2D tex, ivec3 at, int number) {
    return _kex_fetch_sample_$CLASS(tex, kex_asm_get_sampler_lbs(tex).xy, at, number);
}
//@end
//@end

// ---- texture

//@table sampled  SHAPE      COORDINATE  AT
//@               1D         float       vec4(at,0.0,0.0,0.0)
//@               _1d_array  vec2        vec4(at.x,0.0,vec2(LAYER(at.y)))
//@               2D         vec2        at.xyyy
//@               _2d_array  vec3        vec4(at.xy,vec2(LAYER(at.z)))
//@               3D         vec3        at.xyzz
//@               Cube       vec3        at.xyzz
//@end

//@for classes
//@for sampled
$Gvec4 _kex_texld_$Gsampler$SHAPE($Gsampler2D tex, $COORDINATE at) {
    return kex_asm_texld(tex, $AT);
}

//@for HOW in bias lod
$Gvec4 _kex_texld_$Gsampler$SHAPE_$HOW($Gsampler2D tex, $COORDINATE at, float $HOW) {
    return kex_asm_texld_$HOW(tex, $AT, $HOW);
}
//@end
//@end
//@end

// ---- textureQueryLod

// From the steps to the next pixels, in texels: the level that is read, and the one that was computed.
vec2 _kex_calculate_lod(sampler2D tex, vec3 right, vec3 down) {
    float lod = 0.5 * log2(max(max(dot(right, right), dot(down, down)), 1e-30));
    vec2 range = vec2(kex_asm_get_sampler_lmm(tex).xy);
    return vec2(floor(clamp(lod, range.x, range.y) + 0.5), lod);
}

//@table directions  SHAPE  COORDINATE  AT
//@                  1d     float       vec3(at,0.0,0.0)
//@                  2d     vec2        vec3(at,0.0)
//@                  3d     vec3        at
//@end

//@for directions
vec2 _kex_image_query_lod_$SHAPE(sampler2D tex, $COORDINATE at) {
    vec3 texel = $AT * vec3(kex_asm_get_sampler_lbs(tex).xyz);
    return _kex_calculate_lod(tex, dFdx(texel), dFdy(texel));
}
//@end

// The neighbours are put on this pixel's face, whichever they meet themselves.
vec2 _kex_image_query_lod_cube(sampler2D tex, vec3 at) {
    vec3 middle, s, t;
    _kex_evaluate_UV(at, middle, s, t);
    float distance = dot(at, middle);
    float texels = 0.5 * float(kex_asm_get_sampler_lbs(tex).x) / distance;
    vec3 right = dFdx(at), down = dFdy(at);
    right -= at * (dot(right, middle) / distance);
    down -= at * (dot(down, middle) / distance);
    return _kex_calculate_lod(tex, right * texels, down * texels);
}
