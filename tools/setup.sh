# Sourced by ./play, ./check and CI. Installs missing packages, configures and builds. Prints nothing if all is up to date.
# Packages instead of a container, because players have Debian, but no container registry.
packages="build-essential ccache cmake ninja-build mold pkg-config python3
  libbullet-dev liblua5.4-dev libsqlite3-dev libglm-dev nlohmann-json3-dev libcurl4-openssl-dev libssl-dev openssl
  libminizip-dev libsdl2-dev libegl-dev libgles-dev libgl-dev libx11-dev libgl1-mesa-dri libopenxr-dev libopenal-dev libsoundtouch-dev
  libsndfile1-dev libfreetype-dev libjpeg-dev libstb-dev libcpp-httplib-dev libgtest-dev libbenchmark-dev fonts-wqy-microhei
  fonts-dejavu-core"

install_missing() {
    local missing
    missing=$(for p in $packages; do
        dpkg-query -W -f='${Status}' "$p" 2>/dev/null | grep -q 'ok installed' || echo "$p"
    done)
    [ -z "$missing" ] && return
    local root=""
    if [ "$(id -u)" -ne 0 ]; then
        command -v sudo >/dev/null || { echo "These packages are missing, and there is no sudo to install them:" $missing >&2; exit 1; }
        root="sudo"
    fi
    echo "Installing these packages, which takes a minute or more:" $missing
    # This fails if any of the computer's package sources is broken, even one that isn't needed here.
    $root env DEBIAN_FRONTEND=noninteractive apt-get update -q >/dev/null || true
    # Without input, apt downloads packages instead of waiting for the installation DVD.
    local output
    output=$($root env DEBIAN_FRONTEND=noninteractive apt-get install -y -q --no-install-recommends $missing </dev/null) || {
        echo "$output" | tail -n 20 >&2 # names the packages that conflict
        exit 1
    }
}

# alone ACTIVITY: waits until no other run does the same in this folder, because both would write the same files. The lock lasts
# until `exec 9>&-` or the end of the process.
alone() {
    exec 9>"build/.$1"
    flock -n 9 && return
    echo "Waiting for another run, which is $1 in this folder"
    flock 9
}

# build PRESET [TARGET…]
build() {
    local preset=$1
    shift
    alone building
    # CMake stores absolute paths, so a folder that was moved or copied is built again.
    if [ ! "$(sed -n 's/^CMAKE_HOME_DIRECTORY:INTERNAL=//p' "build/$preset/CMakeCache.txt" 2>/dev/null)" -ef . ]; then
        rm -rf "build/$preset"
    fi
    if [ ! -f "build/$preset/build.ninja" ]; then
        echo "Building, which takes some minutes the first time"
        cmake --preset "$preset" >/dev/null
    fi
    cmake --build "build/$preset" --target "$@"
    exec 9>&-
}

# Check the packages only once for each list, because dpkg is slow.
stamp=build/.packages-$(echo "$packages" | cksum | cut -d' ' -f1)
if [ ! -f "$stamp" ]; then
    install_missing
    mkdir -p build && touch "$stamp"
fi
