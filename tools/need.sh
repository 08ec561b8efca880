# Read by ./run, ./test and .ci/run: the Debian packages that each of them needs, and what sets up
# their builds.
build_packages="g++ cmake ninja-build ccache mold pkg-config libssl-dev zlib1g-dev libminizip-dev \
libcjson-dev libpaho-mqtt-dev libcurl4-openssl-dev libpugixml-dev gsoap libgsoap-dev \
libgtest-dev libgmock-dev libbenchmark-dev \
libprotobuf-dev protobuf-compiler"
site_packages="python3 util-linux netcat-openbsd"
test_packages="$site_packages libmodbus-dev iproute2 unzip python3-pymodbus python3-pyftpdlib \
python3-protobuf curl python3-serial-asyncio mbpoll mosquitto mosquitto-clients openssh-server openssl tshark"
board_packages="crossbuild-essential-arm64 libprotobuf-dev:arm64 libssl-dev:arm64 zlib1g-dev:arm64 libminizip-dev:arm64 \
libcjson-dev:arm64 libpaho-mqtt-dev:arm64 libgsoap-dev:arm64 libpugixml-dev:arm64 libcurl4-openssl-dev:arm64"
board_test_packages="qemu-user libstdc++6:arm64 libgtest-dev:arm64 libgmock-dev:arm64 \
libbenchmark-dev:arm64"
lint_packages="clang-format-14 clang-tidy"

# need PACKAGE...: installs those that are missing, and says nothing when all are there.
need() {
  missing=
  for package; do
    case " $(dpkg-query -W -f '${db:Status-Status} ' "$package" 2>/dev/null)" in
      *\ installed\ *) ;;
      *) missing="$missing $package" ;;
    esac
  done
  [ -n "$missing" ] || return 0
  as_root=
  if [ "$(id -u)" != 0 ]; then
    as_root=sudo
    if ! command -v sudo >/dev/null; then
      echo "These packages are missing, and only root can install them:$missing" >&2
      return 1
    fi
  fi
  echo "Installing$missing"
  case $missing in
    *:arm64* | *-arm64*) $as_root dpkg --add-architecture arm64 ;;
  esac
  { $as_root apt-get -qq update && $as_root env DEBIAN_FRONTEND=noninteractive \
    apt-get -qq -y --no-install-recommends install $missing; } >/dev/null
}

# need_peers: the npm packages of tests/peers, and Node.js where there is none. They are kept in
# the user's cache, where tests/peers/nodepeer.py finds them, until the lock file changes. After a
# change of package.json: npm install --package-lock-only --omit-lockfile-registry-resolved
need_peers() {
  command -v node >/dev/null || need nodejs
  peers=${XDG_CACHE_HOME:-$HOME/.cache}/velox/peers
  cmp -s tests/peers/package-lock.json "$peers/installed" && return 0
  command -v npm >/dev/null || need npm
  # node-snap7 is compiled, with the headers of the Node.js that runs it.
  prefix=$(dirname "$(dirname "$(readlink -f "$(command -v node)")")")
  [ -e "$prefix/include/node/node.h" ] || need libnode-dev
  need g++ make python3
  echo "Installing the peers of tests/peers/package.json"
  mkdir -p "$peers"
  rm -f "$peers/installed"
  cp tests/peers/package.json tests/peers/package-lock.json "$peers"
  (cd "$peers" && npm_config_build_from_source=true npm_config_nodedir=$prefix \
    npm ci --no-audit --no-fund --loglevel=error >/dev/null) &&
    cp tests/peers/package-lock.json "$peers/installed"
}

# configure PRESET: says nothing but errors. CMake refuses a cache that was made in another folder,
# so the build of a checkout that was copied or moved begins anew.
configure() {
  mkdir -p build
  made=$(sed -n 's/^CMAKE_HOME_DIRECTORY:INTERNAL=//p' "build/$1/CMakeCache.txt" 2>/dev/null) || made=
  fresh=
  [ -z "$made" ] || [ "$made" -ef . ] || fresh=--fresh
  cmake --preset "$1" $fresh >"build/$1.log" 2>&1 || {
    cat "build/$1.log" >&2
    return 1
  }
}
