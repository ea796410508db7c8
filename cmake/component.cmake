# What every target of the project is compiled with.
add_library(hevcin_options INTERFACE)
target_compile_features(hevcin_options INTERFACE cxx_std_20)
target_compile_options(hevcin_options INTERFACE -Wall -Wextra)
target_include_directories(hevcin_options INTERFACE ${PROJECT_SOURCE_DIR}/src ${PROJECT_SOURCE_DIR}/include)
if(NOT HEVCIN_FAULT_HANDLERS)
    target_compile_definitions(hevcin_options INTERFACE HEVCIN_NO_FAULT_HANDLERS)
endif()

find_program(HEVCIN_CCACHE ccache)
if(HEVCIN_CCACHE)
    set(CMAKE_CXX_COMPILER_LAUNCHER ${HEVCIN_CCACHE})
endif()

# hevcin_component(NAME SOURCE...): one folder of the library. A file's name says which instructions it may use.
function(hevcin_component name)
    add_library(hevcin_${name} OBJECT ${ARGN})
    target_link_libraries(hevcin_${name} PRIVATE hevcin_options)
    set_target_properties(hevcin_${name} PROPERTIES
        POSITION_INDEPENDENT_CODE ON CXX_VISIBILITY_PRESET hidden VISIBILITY_INLINES_HIDDEN ON)
    foreach(source IN LISTS ARGN)
        if(source MATCHES "_ssse3\\.cpp$")
            set_source_files_properties(${source} PROPERTIES COMPILE_OPTIONS -mssse3)
        elseif(source MATCHES "_avx2\\.cpp$")
            set_source_files_properties(${source} PROPERTIES COMPILE_OPTIONS -mavx2)
        endif()
    endforeach()
    set_property(GLOBAL APPEND PROPERTY HEVCIN_COMPONENTS hevcin_${name})
endfunction()
