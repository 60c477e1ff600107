#!/bin/bash
# Uses the library as another project would: PackageTest.sh SOURCE_FOLDER BUILD_FOLDER
# The host is the one that README.md shows.
set -euo pipefail
source=$1 build=$2 work=$(mktemp -d)
trap 'rm -rf "$work"' EXIT
cd "$work"

cmake --install "$build" --prefix prefix >/dev/null
sed -n '/^```cpp$/,/^```$/{/^```/!p}' "$source/README.md" >host.cpp
cat >CMakeLists.txt <<'END'
cmake_minimum_required(VERSION 3.25)
project(Host CXX)
if(CHECKOUT)
  add_subdirectory(${CHECKOUT} Ostrakit)
else()
  find_package(Ostrakit 1.0 REQUIRED)
endif()
add_executable(host host.cpp)
target_link_libraries(host PRIVATE Ostrakit::Ostrakit)
END
run() { [ "$(cd "$source" && "$work/$1" | wc -l)" = 10 ]; }

echo "With find_package"
cmake -S . -B installed -G Ninja -DCMAKE_PREFIX_PATH="$work/prefix" >/dev/null
cmake --build installed
run installed/host

echo "With pkg-config"
export PKG_CONFIG_PATH=$(dirname "$(find "$work/prefix" -name ostrakit.pc)")
g++ -std=c++20 host.cpp -o plain-host $(pkg-config --cflags --libs ostrakit) \
    -Wl,-rpath,"$(pkg-config --variable=libdir ostrakit)"
run plain-host

echo "The links of the installed pages"
(
    cd "$work/prefix/share/doc/ostrakit"
    grep -rnoE --include=*.md '\]\([a-zA-Z./][^):# ]*[)#]' . | while IFS=: read -r page _ link; do
        link=${link#']('} link=${link%[)#]}
        [ -e "$(dirname "$page")/$link" ] || { echo "$page: $link"; exit 1; }
    done
)

echo "With the old string ABI, which the headers must refuse"
if g++ -std=c++20 -fsyntax-only -D_GLIBCXX_USE_CXX11_ABI=0 host.cpp $(pkg-config --cflags ostrakit) 2>refusal; then
    exit 1
fi
grep -q '#error.*_GLIBCXX_USE_CXX11_ABI' refusal

echo "With add_subdirectory; the library has been compiled once already, so only the host is"
cmake -S . -B nested -G Ninja -DCHECKOUT="$source" -DCMAKE_DISABLE_FIND_PACKAGE_GTest=ON --no-warn-unused-cli >/dev/null
cmake --build nested --target CMakeFiles/host.dir/host.cpp.o
