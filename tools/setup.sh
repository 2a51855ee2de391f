# Sourced by ./play, ./check and CI: installs what is missing, configures, builds. Quiet when there is nothing to do.
# A list of packages rather than a container: players have a Debian, not a registry.
packages="build-essential ccache cmake ninja-build mold pkg-config python3
  libbullet-dev liblua5.4-dev libsqlite3-dev libglm-dev nlohmann-json3-dev libcurl4-openssl-dev libssl-dev
  libminizip-dev libsdl2-dev libegl-dev libegl1-mesa-dev libgles-dev libgl1-mesa-dri libopenal-dev libsoundtouch-dev
  libsndfile1-dev libfreetype-dev libjpeg-dev libstb-dev libtinygltf-dev libcpp-httplib-dev libgtest-dev libbenchmark-dev fonts-wqy-microhei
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
    echo "Installing" $missing
    $root env DEBIAN_FRONTEND=noninteractive apt-get update -q >/dev/null
    $root env DEBIAN_FRONTEND=noninteractive apt-get install -y -q --no-install-recommends $missing >/dev/null
}

# build PRESET [TARGET…]
build() {
    local preset=$1
    shift
    [ -f "build/$preset/build.ninja" ] || cmake --preset "$preset" >/dev/null
    cmake --build "build/$preset" --target "$@"
}

# Asking dpkg for thirty packages takes longer than all else: once is enough for a list.
stamp=build/.packages-$(echo "$packages" | cksum | cut -d' ' -f1)
if [ ! -f "$stamp" ]; then
    install_missing
    mkdir -p build && touch "$stamp"
fi
