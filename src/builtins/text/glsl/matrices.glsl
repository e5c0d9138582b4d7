// Determinants and inverses, by cofactors.
//
// NUR has taken a matrix apart before it names the function, so there the name has the type of a
// column. A transpose is named after its result.
// What //@ and $ mean is said in builtins/library/template.h.

//@if $ROAD == nur
//@table squares  INVERSE        TWO   THREE  FOUR
//@               matrixinverse  vec2  vec3   vec4
//@end
//@else
//@table squares  INVERSE        TWO   THREE  FOUR
//@               inverse        mat2  mat3   mat4
//@end
//@end

//@for squares
float _kex_determinant_$TWO(mat2 m) {
    return m[0].x * m[1].y - m[1].x * m[0].y;
}

mat2 _kex_$INVERSE_$TWO(mat2 m) {
    return mat2(m[1].y, -m[0].y, -m[1].x, m[0].x) * (1.0 / _kex_determinant_$TWO(m));
}

float _kex_determinant_$THREE(mat3 m) {
    return dot(m[0], cross(m[1], m[2]));
}

mat3 _kex_$INVERSE_$THREE(mat3 m) {
    mat3 rows = mat3(cross(m[1], m[2]), cross(m[2], m[0]), cross(m[0], m[1]));
    return transpose(rows) * (1.0 / dot(m[0], rows[0]));
}

// The six minors of the first two columns are s and u, those of the last two t and v.
//@for F in determinant $INVERSE
//@if $F == determinant
float _kex_$F_$FOUR(mat4 m) {
//@else
mat4 _kex_$F_$FOUR(mat4 m) {
//@end
    vec3 s = cross(m[0].xyz, m[1].xyz);
    vec3 t = cross(m[2].xyz, m[3].xyz);
    vec3 u = m[0].xyz * m[1].w - m[1].xyz * m[0].w;
    vec3 v = m[2].xyz * m[3].w - m[3].xyz * m[2].w;
    float volume = dot(s, v) + dot(t, u);
//@if $F == determinant
    return volume;
//@else
    mat4 rows = mat4(cross(m[1].xyz, v) + t * m[1].w, -dot(m[1].xyz, t),
                     cross(v, m[0].xyz) - t * m[0].w, dot(m[0].xyz, t),
                     cross(m[3].xyz, u) + s * m[3].w, -dot(m[3].xyz, s),
                     cross(u, m[2].xyz) - s * m[2].w, dot(m[2].xyz, s));
    return transpose(rows) * (1.0 / volume);
//@end
}
//@end
//@end

//@if $ROAD == nur
//@for COLUMNS in 2 3 4
//@for ROWS in 2 3 4
//@if $COLUMNS == $ROWS
mat$COLUMNS _kex_transpose_mat$COLUMNS(mat$COLUMNS m) {
//@else
mat$COLUMNSx$ROWS _kex_transpose_mat${COLUMNS}X$ROWS(mat$ROWSx$COLUMNS m) {
//@end
    return transpose(m);
}
//@end
//@end
//@end
