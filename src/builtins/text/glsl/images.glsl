// Loads and stores of images. An image is its descriptor:
//
//     x  the address      z  width | height << 16
//     y  bytes of a row   w  format | slices << 16, where 0 slices is "not told"
//
// Layers and the faces of a cube are slices, and these lie one behind the other. Outside the image a
// load gives zeros and a store does nothing.
// What //@ and $ mean is said in builtins/library/template.h.

//@table imageShapes  SHAPE        COORDINATE  AT
//@                   _1d          int         ivec3(at,0,0)
//@                   _1d_array    ivec2       ivec3(at.x,0,at.y)
//@                   _2d          ivec2       ivec3(at,0)
//@                   _2d_array    ivec3       at
//@                   _3d          ivec3       at
//@                   _cube        ivec3       at
//@                   _cube_array  ivec3       at
//@                   Buffer       int         ivec3(at,0,0)
//@end

// Width, height, and the last slice.
#define EXTENT(image) uvec3(image.z & 0xffffu, image.z >> 16, (image.w >> 16) - 1u & 0xffffu)
#define SLICE_OFFSET(image, slice) (uint(slice) * (image.z >> 16) * image.y)
#define SLICE_ADDRESS(image, slice) (image.x + SLICE_OFFSET(image, slice))

// An atomic needs an address in any case, so it gets that of the nearest texel.
uint _kex_image_atomic_address(uvec4 image, ivec3 at) {
    ivec3 inside = clamp(at, ivec3(0), ivec3(EXTENT(image)) - ivec3(1, 1, 0));
//@if $IMAGES
//@if $BITINSTS
    return kex_asm_image_addr_3d(image, ivec3(inside.xy, SLICE_ADDRESS(image, inside.z)));
//@else
    return kex_asm_image_addr(image, inside.xy) + SLICE_OFFSET(image, inside.z);
//@end
//@else
    return SLICE_ADDRESS(image, inside.z) + uint(inside.y) * image.y + 4u * uint(inside.x);
//@end
}

//@if $IMAGES
//@include glsl/image_instructions.glsl
//@else
//@include glsl/image_formats.glsl
//@end
