# Shared by ./play, ./check and ./measure, which source it from the root of the tree.
set -euo pipefail

# Caches work across checkouts: paths below this folder count as relative.
export CCACHE_BASEDIR=$PWD CCACHE_NOHASHDIR=1 CCACHE_SLOPPINESS=pch_defines,time_macros
# The cache must hold all three builds, or each pushes the others out.
export CCACHE_MAXSIZE=${CCACHE_MAXSIZE:-20G}

# install_packages LIST...: installs what is missing of the packages that the lists name.
install_packages() {
    local wanted missing
    mapfile -t wanted < <(sed 's/#.*//' "$@" | xargs -n 1 | sort -u)
    mapfile -t missing < <(comm -23 <(printf '%s\n' "${wanted[@]}") \
        <(dpkg-query -W -f '${Package} ${db:Status-Status}\n' "${wanted[@]}" 2>/dev/null | sed -n 's/ installed$//p' | sort))
    [ ${#missing[@]} -gt 0 ] || return 0
    echo "Installing ${missing[*]}"
    local as_root=()
    [ "$(id -u)" = 0 ] || as_root=(sudo)
    "${as_root[@]}" apt-get -qq update
    "${as_root[@]}" env DEBIAN_FRONTEND=noninteractive apt-get -qq install -y --no-install-recommends -o DPkg::Lock::Timeout=600 "${missing[@]}" >/dev/null
}

# configure FOLDER [OPTION...]: makes the build folder, or brings it up to date.
configure() {
    local folder=$1
    shift
    cmake -S . -B "$folder" -G Ninja -DCMAKE_BUILD_TYPE=Release -DCMAKE_CXX_FLAGS_RELEASE=-O2 \
        -DCMAKE_EXE_LINKER_FLAGS=-fuse-ld=mold \
        -DCMAKE_C_COMPILER_LAUNCHER=ccache -DCMAKE_CXX_COMPILER_LAUNCHER=ccache "$@" >"$folder.log" 2>&1 ||
        { cat "$folder.log"; return 1; }
    rm -f "$folder.log"
}

# print_usage: prints the comment at the top of the calling script.
print_usage() {
    sed -n '2,/^cd /{/^#/s/^# \{0,1\}//p}' "${0##*/}"
}

# list_sources: prints the C and C++ files of the tree, one a line.
list_sources() {
    find . -path './build*' -prune -o -type f \( -name '*.cpp' -o -name '*.c' -o -name '*.h' \) -print
}
