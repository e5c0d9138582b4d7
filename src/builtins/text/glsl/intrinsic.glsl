// The library of NUR shaders: a function for each intrinsic that is not lowered to instructions. It
// takes the intrinsic's arguments; a matrix comes and goes as its columns.
// What //@ and $ mean is said in builtins/library/template.h.
//@include glsl/header.glsl
//@for ROAD in nur
//@include glsl/types.glsl
//@include glsl/math.glsl
//@include glsl/bits.glsl
//@include glsl/packing.glsl
//@include glsl/matrices.glsl
//@include glsl/texels.glsl
//@include glsl/samplers.glsl
//@include glsl/images.glsl
//@include glsl/image_queries.glsl
//@if $INTERPOLATION
//@include glsl/interpolation.glsl
//@end
//@if $ATOMICS
//@include glsl/atomics.glsl
//@end
//@end
