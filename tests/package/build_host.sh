#!/bin/sh
# build_host.sh BUILD WAY...: builds the host that the README shows in an empty folder, as a newcomer would, and has it
# decode a stream. BUILD is where the library was built.
set -eu
source=$(cd "$(dirname "$0")/../.." && pwd) build=$1
shift
work=$(mktemp -d)
trap 'rm -rf "$work"' EXIT
cd "$work"
sed -n '/^```c$/,/^```$/{/^```/d;p}' "$source/README.md" > host.c
cmake --install "$build" --prefix "$work/installed" > install.log

cmake_host() { # LINE-THAT-BRINGS-THE-LIBRARY
    cat > CMakeLists.txt << END
cmake_minimum_required(VERSION 3.22)
project(host LANGUAGES C)
$1
add_executable(host host.c)
target_link_libraries(host hevcin::hevcin)
END
    cmake -B build -D CMAKE_PREFIX_PATH="$work/installed" > cmake.log
    cmake --build build --parallel "$(nproc)" > cmake.log
    mv build/host host
}

for way in "$@"; do
    rm -rf build host
    case $way in
    installed) # the system's own folders, without writing to them
        CPATH=$work/installed/include LIBRARY_PATH=$work/installed/lib cc ${CFLAGS-} host.c -lhevcin -o host ;;
    pkg-config)
        cc ${CFLAGS-} host.c $(PKG_CONFIG_PATH=$work/installed/lib/pkgconfig pkg-config --cflags --libs hevcin) -o host ;;
    find_package)
        cmake_host 'find_package(hevcin REQUIRED)' ;;
    add_subdirectory)
        ln -s "$source" hevcin
        cmake_host 'add_subdirectory(hevcin)' ;;
    esac
    pictures=$(LD_LIBRARY_PATH=$work/installed/lib ./host "$source/tests/streams/landscape.hevc" | grep -c '^640x360, ')
    echo "$way: $pictures pictures"
    [ "$pictures" = 75 ]
done
