// Images through the chip's instructions, which know the formats. A texel of 16 bytes is too wide
// for them: its z and w are the x and y of a second image, and its functions end in _1.
// What //@ and $ mean is said in builtins/library/template.h.

// The instructions take a slice by its address, and check only x and y.
ivec3 _kex_image_place(uvec4 image, ivec3 at) {
    return ivec3(at.x | -int(uint(at.z) > EXTENT(image).z), at.y, SLICE_ADDRESS(image, at.z));
}

//@for classes
//@for imageShapes
//@if $SHAPE == _1d _2d Buffer
#define READ(image) kex_asm_image_rd_$CLASS(image, $AT.xy)
#define WRITE(image, texel) kex_asm_image_wr(image, $AT.xy, texel)
//@else
#define READ(image) kex_asm_image_rd_3d_$CLASS(image, _kex_image_place(image, $AT))
#define WRITE(image, texel) kex_asm_image_wr_3d(image, _kex_image_place(image, $AT), texel)
//@end

$Gvec4 _kex_image_load_$Gimage$SHAPE(uvec4 image, $COORDINATE at) {
    return READ(image);
}

void _kex_image_store_$Gimage$SHAPE(uvec4 image, $COORDINATE at, $Gvec4 texel) {
    WRITE(image, texel);
}

//@if $SHAPE != Buffer
//@if $ROAD == nur
$Gvec4 _kex_image_load_$Gimage$SHAPE_1(uvec4 image, $COORDINATE at, uvec4 layer) {
//@else
$Gvec4 _kex_image_load_$Gimage$SHAPE_1(uvec4 image, uvec4 layer, $COORDINATE at) {
//@end
    return $Gvec4(READ(image).xy, READ(layer).xy);
}

//@if $ROAD == nur
void _kex_image_store_$Gimage$SHAPE_1(uvec4 image, $COORDINATE at, $Gvec4 texel, uvec4 layer) {
//@else
void _kex_image_store_$Gimage$SHAPE_1(uvec4 image, uvec4 layer, $COORDINATE at, $Gvec4 texel) {
//@end
    WRITE(image, texel.xyxy);
    WRITE(layer, texel.zwzw);
}
//@end
#undef READ
#undef WRITE
//@end
//@end
