// The built-in library of legacy shaders. A front end declares the functions that it needs, and the
// link adds the arguments that only the driver can know, such as the size of a texture.
// What //@ and $ mean is said in builtins/library/template.h.
//@include glsl/header.glsl
//@for ROAD in legacy
//@include glsl/types.glsl
//@include glsl/math.glsl
//@include glsl/bits.glsl
//@include glsl/packing.glsl
//@include glsl/matrices.glsl
//@include glsl/texels.glsl
//@include glsl/texture_size.glsl
//@include glsl/gather.glsl
//@include glsl/images.glsl
//@include glsl/image_atomics.glsl
//@if $INTERPOLATION
//@include glsl/interpolation.glsl
//@end
//@end
