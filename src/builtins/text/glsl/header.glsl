// What every GLSL library begins with. The text keeps to what both versions of the language have.
// What //@ and $ mean is said in builtins/library/template.h.
//@if $DESKTOP
#version 400
//@else
#version 310 es
//@end
#extension GL_KEX_asm : require
//@if !$DESKTOP
//@if $MSARRAYS
#extension GL_OES_texture_storage_multisample_2d_array : enable
//@end
//@if $CUBEARRAYS
#extension GL_EXT_texture_cube_map_array : enable
//@end
//@if $BUFFERS
#extension GL_EXT_texture_buffer : enable
//@end
//@if $INTERPOLATION
#extension GL_OES_shader_multisample_interpolation : enable
//@end
//@end

precision highp float;
precision highp int;
