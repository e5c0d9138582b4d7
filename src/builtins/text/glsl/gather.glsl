// textureGather for legacy shaders. Without the instruction, the four texels are read one by one,
// each at its middle, where no filter mixes it with another.
// What //@ and $ mean is said in builtins/library/template.h.

// `which` is the component, or for a shadow sampler what to compare with.
//@table gathered  CLASS  G  SHADOW  WHICH
//@                float  -  -       int
//@                int    i  -       int
//@                uint   u  -       int
//@                float  -  Shadow  float
//@end

// AT is the coordinate as the chip takes it, and TEXELS the texels to one unit of that.
//@table shapes  SHAPE      COORDINATE  AT                           TEXELS
//@              2D         vec2        vec4(at,0.0,0.0)             vec2(size.xy)
//@              2DArray    vec3        vec4(at.xy,LAYER(at.z),0.0)  vec2(size.xy)
//@              2DRect     vec2        vec4(at,0.0,0.0)             vec2(1.0)
//@              Cube       vec3        vec4(at,0.0)                 -
//@              CubeArray  vec4        vec4(at.xyz,LAYER(at.w))     -
//@end

//@if !$GATHER
// Both give the middle of the first texel, and the steps from there to its neighbours.
void _kex_plane_footprint(vec4 at, vec2 texels, out vec4 first, out vec4 right, out vec4 down) {
    vec2 texel = 1.0 / texels;
    first = vec4((floor(at.xy * texels - 0.5) + 0.5) * texel, at.zw);
    right = vec4(texel.x, 0.0, 0.0, 0.0);
    down = vec4(0.0, texel.y, 0.0, 0.0);
}

// A step over the edge of the face leads to the next one.
void _kex_cube_footprint(vec4 at, float texels, out vec4 first, out vec4 right, out vec4 down) {
    vec3 middle, s, t;
    _kex_evaluate_UV(at.xyz, middle, s, t);
    vec2 onFace = vec2(dot(at.xyz, s), dot(at.xyz, t)) / dot(at.xyz, middle);
    float texel = 2.0 / texels;
    vec2 corner = (floor((onFace + 1.0) / texel - 0.5) + 0.5) * texel - 1.0;
    first = vec4(middle + corner.x * s + corner.y * t, at.w);
    right = vec4(texel * s, 0.0);
    down = vec4(texel * t, 0.0);
}
//@end

//@table corners  CHANNEL  CORNER
//@               x        first+down
//@               y        first+right+down
//@               z        first+right
//@               w        first
//@end

//@for gathered
//@for shapes
$Gvec4 _kex_textureGather_$CLASS_$SHAPE$SHADOW($Gsampler2D tex, ivec3 size, $COORDINATE at, $WHICH which) {
//@if $GATHER
//@if $SHADOW
    return kex_asm_texgather_pcf(tex, $AT, 0, which);
//@else
    return kex_asm_texgather(tex, $AT, which);
//@end
//@else
    vec4 first, right, down;
//@if $TEXELS
    _kex_plane_footprint($AT, $TEXELS, first, right, down);
//@else
    _kex_cube_footprint($AT, float(size.x), first, right, down);
//@end
    $Gvec4 texel, texels;
//@for corners
//@if !$SHADOW
    texel = kex_asm_texld_lod(tex, $CORNER, 0.0);
    texel.xy = which < 2 ? texel.xy : texel.zw;
    texels.$CHANNEL = (which & 1) == 0 ? texel.x : texel.y;
//@else
//@if $SHAPE == CubeArray
    // The coordinate has no channel left for the reference.
    texels.$CHANNEL = kex_asm_texldpcf_bias(tex, $CORNER, which).x;
//@else
    texels.$CHANNEL = kex_asm_texldpcf_lod(tex, vec4(($CORNER).xyz, which), 0.0).x;
//@end
//@end
//@end
    return texels;
//@end
}

//@if $TEXELS
$Gvec4 _kex_textureGatherOffset_$CLASS_$SHAPE$SHADOW($Gsampler2D tex, ivec3 size, $COORDINATE at, ivec2 offset, $WHICH which) {
    $COORDINATE moved = at;
    moved.xy += vec2(offset) / $TEXELS;
    return _kex_textureGather_$CLASS_$SHAPE$SHADOW(tex, size, moved, which);
}

// Of each footprint the texel at its corner.
$Gvec4 _kex_textureGatherOffsets_$CLASS_$SHAPE$SHADOW($Gsampler2D tex, ivec3 size, $COORDINATE at, ivec2 offsets[4], $WHICH which) {
    $Gvec4 texels;
//@for N in 0 1 2 3
    texels[$N] = _kex_textureGatherOffset_$CLASS_$SHAPE$SHADOW(tex, size, at, offsets[$N], which).w;
//@end
    return texels;
}
//@end
//@end
//@end
