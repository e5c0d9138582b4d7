# Installed beside TZCConfig.cmake with the small platform library, for whoever calls its functions.
if(NOT TARGET TZC::HEP)
  add_library(TZC::HEP SHARED IMPORTED)
  set_target_properties(TZC::HEP PROPERTIES
    IMPORTED_LOCATION "${CMAKE_CURRENT_LIST_DIR}/../../libHEP.so"
    INTERFACE_LINK_LIBRARIES TZC::TZC)
endif()
