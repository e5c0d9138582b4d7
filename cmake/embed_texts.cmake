# Run as a script: writes the files below FOLDER into OUTPUT, as the table that
# src/builtins/library/template.h declares.
file(GLOB_RECURSE names RELATIVE ${FOLDER} ${FOLDER}/*.glsl ${FOLDER}/*.cl)
set(rows "")
foreach(name ${names})
  file(READ ${FOLDER}/${name} text)
  string(APPEND rows "{\"${name}\", R\"embedded(${text})embedded\"sv},\n")
endforeach()
file(WRITE ${OUTPUT} "#include \"builtins/library/template.h\"
using namespace std::literals;
static constexpr tzc::TextFile kFiles[] = {\n${rows}};
const std::span<const tzc::TextFile> tzc::kEmbeddedTexts = kFiles;\n")
