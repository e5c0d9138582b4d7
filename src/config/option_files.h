/* The parts of KD_OPTION that the option record keeps as lists: names and shader files. */
#ifndef CONFIG_OPTION_FILES_H
#define CONFIG_OPTION_FILES_H

#include <cstdint>

void readOptionNames(uint32_t* words, const char* text);
void readShaderFiles(uint32_t* words, const char* text);

#endif
