// Makes the text of a shader that shows a fault as short as it can.
#pragma once

#include <functional>
#include <string>

// `complain` says what is wrong with a valid text, or nothing. Lines are taken out for as long as
// the first line of the complaint stays the same but for its numbers.
std::string shrinkShader(const std::string& text,
                         const std::function<std::string(const std::string&)>& complain);
