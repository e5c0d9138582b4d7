// The intrinsics of NUR that ask for a size or an address. The driver gives each sampler and image
// that is asked a uniform with its width, its height, and its depth or the number of its layers.
// What //@ and $ mean is said in builtins/library/template.h.

#define LEVEL(channels) max(size.channels >> lod, 1)

//@table queried  SHAPE          RESULT  SIZE
//@               1d             int     LEVEL(x)
//@               1d_array       ivec2   LEVEL(x),size.z
//@               2d             ivec2   LEVEL(xy)
//@               2d_array       ivec3   LEVEL(xy),size.z
//@               3d             ivec3   LEVEL(xyz)
//@               cube           ivec2   LEVEL(xy)
//@               cube_array     ivec3   LEVEL(xy),size.z
//@               samplerBuffer  int     size.x
//@end
//@table extents  EXTENT      CHANNEL
//@               width       x
//@               height      y
//@               depth       z
//@               array_size  z
//@end

//@for queried
$RESULT _kex_image_query_size_lod_$SHAPE(sampler2D tex, int lod) {
    ivec4 size = kex_asm_get_sampler_lbs(tex);
    return $RESULT($SIZE);
}

$RESULT _kex_image_query_size_$SHAPE(uvec4 image) {
    const int lod = 0;
    ivec4 size = kex_asm_get_image_size(image);
    return $RESULT($SIZE);
}

//@for extents
int _kex_image_query_$EXTENT_$SHAPE(uvec4 image) {
    return kex_asm_get_image_size(image).$CHANNEL;
}
//@end
//@end

// The samplers that have no levels.
//@table unlevelled  TYPE                 RESULT  CHANNELS
//@                  sampler_2d_rect      ivec2   xy
//@                  sampler_2d_ms        ivec2   xy
//@                  sampler_2d_ms_array  ivec3   xyz
//@                  samplerBuffer        int     x
//@end

//@for unlevelled
//@for classes
$RESULT _kex_image_query_size_for_sampler_$G$TYPE(sampler2D tex) {
    return kex_asm_get_sampler_lbs(tex).$CHANNELS;
}
//@end
//@end

ivec2 _kex_image_query_size_for_sampler_sampler_2d_rect_shadow(sampler2D tex) {
    return kex_asm_get_sampler_lbs(tex).xy;
}

int _kex_image_query_format(uvec4 image) {
    return int(image.w & 0xffffu);
}

//@for imageShapes
//@if $SHAPE == _1d _1d_array _2d _2d_array _3d
uint _kex_image_addr_image$SHAPE(uvec4 image, $COORDINATE at) {
    return _kex_image_atomic_address(image, $AT);
}
//@end
//@end
