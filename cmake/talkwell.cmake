# How every folder of the project is built.

# Rounding is part of the behaviour: a product and a sum are fused only where
# the code says std::fma. Nobody reads floating-point exceptions or errno after a
# root: saying so changes no result, and lets loops with choices become vector code.
add_compile_options(-ffp-contract=off -fno-trapping-math -fno-math-errno -Wall -Wextra -Wshadow)
if(TALKWELL_WERROR)
  add_compile_options(-Werror)
endif()
if(CMAKE_SYSTEM_PROCESSOR MATCHES "x86_64|AMD64")
  # What every Arm core has must be asked for here: fused and four-lane instructions,
  # and the count of leading zeros with which each fixed-point division begins.
  # scripts/build turns down a processor that lacks one of them.
  add_compile_options(-mfma -mavx2 -mlzcnt -mbmi2)
endif()
if(TALKWELL_SANITIZE)
  add_compile_options(-fsanitize=${TALKWELL_SANITIZE} -fno-sanitize-recover=all -fno-omit-frame-pointer -g)
  add_link_options(-fsanitize=${TALKWELL_SANITIZE})
endif()
include_directories(${PROJECT_SOURCE_DIR} ${PROJECT_SOURCE_DIR}/include)

if(TALKWELL_TESTS)
  find_package(GTest REQUIRED)
  include(GoogleTest)
endif()

# The files of this folder and its wings. A subfolder with a CMakeLists.txt of its
# own is no wing.
function(talkwell_files result pattern)
  file(GLOB files CONFIGURE_DEPENDS ${pattern})
  file(GLOB in_subfolders CONFIGURE_DEPENDS */${pattern})
  foreach(file ${in_subfolders})
    get_filename_component(folder ${file} DIRECTORY)
    if(NOT EXISTS ${folder}/CMakeLists.txt)
      list(APPEND files ${file})
    endif()
  endforeach()
  set(${result} ${files} PARENT_SCOPE)
endfunction()

# Makes this folder a part of the library: each *.cpp in it and its wings goes into
# libtalkwell, and the *_test.cpp files become one test program, <name>_test.
function(talkwell_folder name)
  talkwell_files(sources *.cpp)
  list(FILTER sources EXCLUDE REGEX "_test\\.cpp$")
  if(sources)
    add_library(${name} OBJECT ${sources})
    target_compile_options(${name} PRIVATE -fvisibility=hidden -fno-semantic-interposition)
    set_property(GLOBAL APPEND PROPERTY talkwell_objects $<TARGET_OBJECTS:${name}>)
  endif()
  talkwell_tests(${name}_test)
endfunction()

# The *_test.cpp files of this folder as one program; its tests reach the
# library's hidden names through libtalkwell_all.a.
function(talkwell_tests name)
  talkwell_files(tests *_test.cpp)
  if(tests AND TALKWELL_TESTS)
    add_executable(${name} ${tests})
    target_link_libraries(${name} PRIVATE
      example_phone talkwell_all phone GTest::gmock GTest::gtest GTest::gtest_main ${CMAKE_DL_LIBS})
    add_dependencies(${name} audio_xml_parser audio_vqm_arm ai_client)  # opened at run time
    gtest_discover_tests(${name} DISCOVERY_MODE PRE_TEST DISCOVERY_TIMEOUT 60 PROPERTIES TIMEOUT 600)
  endif()
endfunction()

# The two forms of the library, made of the objects of all folders:
# libtalkwell.so for the phone, libtalkwell_all.a for tests and tools.
function(talkwell_libraries)
  get_property(objects GLOBAL PROPERTY talkwell_objects)
  add_library(talkwell SHARED ${objects})
  target_link_options(talkwell PRIVATE
    -Wl,-Bsymbolic-functions -Wl,--version-script=${PROJECT_SOURCE_DIR}/cmake/exports.map)
  if(NOT TALKWELL_FUZZ)  # there the fuzz programs bring the sanitizers' runtime
    target_link_options(talkwell PRIVATE -Wl,--no-undefined)
  endif()
  target_link_libraries(talkwell PRIVATE ${TALKWELL_ALGORITHMS} phone ${CMAKE_DL_LIBS})
  set_target_properties(talkwell PROPERTIES LINKER_LANGUAGE CXX LINK_DEPENDS ${PROJECT_SOURCE_DIR}/cmake/exports.map)
  add_library(talkwell_all STATIC ${objects})
  target_link_libraries(talkwell_all PUBLIC ${TALKWELL_ALGORITHMS} phone ${CMAKE_DL_LIBS})
  set_target_properties(talkwell_all PROPERTIES LINKER_LANGUAGE CXX)
endfunction()
