/* The parts of KD_OPTION that are names or files. `words` are those of the option record, which
 * keeps most of them in lists. */
#ifndef CONFIG_OPTION_FILES_H
#define CONFIG_OPTION_FILES_H

#include <cstdint>

void readOptionNames(uint32_t* words, const char* text); /* -D -U -FORCEINLINE: -NOTINLINE: -LOG: */
void readShaderFiles(uint32_t* words, const char* text); /* -SHADER: */

#endif
