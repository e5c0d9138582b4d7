// Sizes of textures and images, and samples, for legacy shaders. The link passes the size of the
// base level behind the sampler, and to textureSize the range of levels too.
// What //@ and $ mean is said in builtins/library/template.h.

#define LEVEL(channels) max(size.channels >> lod, 1)

// A shadow sampler has the function of its shape.
//@table sizes  SHAPE      RESULT  LOD       SIZE
//@             1D         int     1         LEVEL(x)
//@             1DArray    ivec2   1         LEVEL(x),size.z
//@             2D         ivec2   1         LEVEL(xy)
//@             2DArray    ivec3   1         LEVEL(xy),size.z
//@             3D         ivec3   1         LEVEL(xyz)
//@             Cube       ivec2   1         LEVEL(xy)
//@             CubeArray  ivec3   1         LEVEL(xy),size.z
//@             2DRect     ivec2   0         size.xy
//@             MS         ivec2   0         size.xy
//@             MSArray    ivec3   0         size
//@             buffer     int     0         size.x
//@end

//@for classes
//@for sizes
//@if $LOD
$RESULT _kex_textureSize_$CLASS_$SHAPE($Gsampler2D tex, ivec3 size, ivec4 levels, int lod) {
//@else
$RESULT _kex_textureSize_$CLASS_$SHAPE($Gsampler2D tex, ivec3 size, ivec4 levels) {
//@end
    return $RESULT($SIZE);
}
//@end

$Gvec4 _kex_texelFetch_$CLASS($Gsampler2D tex, ivec3 size, ivec2 at, int number) {
    return _kex_fetch_sample_$CLASS(tex, size.xy, ivec3(at, 0), number);
}

//@if $MSARRAYS
$Gvec4 _kex_texelFetch_$CLASS_array($Gsampler2D tex, ivec3 size, ivec3 at, int number) {
    return _kex_fetch_sample_$CLASS(tex, size.xy, at, number);
}
//@end
//@end

// The link passes the size in place of the image.
//@table imageSizes  SHAPE        RESULT  CHANNELS
//@                  -            ivec2   xy
//@                  _1d          int     x
//@                  _1d_array    ivec2   xz
//@                  _2d          ivec2   xy
//@                  _2d_array    ivec3   xyz
//@                  _3d          ivec3   xyz
//@                  _cube        ivec2   xy
//@                  _cube_array  ivec3   xyz
//@                  _buffer      int     x
//@end

//@for imageSizes
$RESULT _kex_image_size$SHAPE(ivec4 size) {
    return size.$CHANNELS;
}
//@end
