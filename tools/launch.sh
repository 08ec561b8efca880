#!/bin/sh
# Starts the gateway's process, and again after every end but an orderly stop (exit code 0):
#
#     tools/launch.sh /opt/velox
#
# Before each start it raises the start counter in the parameter store. The process sets
# that back once it has run for five minutes; after ten starts that didn't last it comes up
# in its simplest mode. What the board can't run is no start, and whoever ends the launcher
# begins anew. After each end it says so, with the last line of the log.
store=/opt/data/eeprom.bin
counter=852 # two bytes, the high one first

count() { # +1, -1, or *0
  set -- "$1" $(od -An -tu1 -j$counter -N2 "$store" 2>/dev/null)
  [ $# = 3 ] || return # no store: the process says so itself
  starts=$((($2 * 256 + $3) $1))
  [ $starts -ge 0 ] && [ $starts -lt 65536 ] || return
  printf "\\$(printf %03o $((starts / 256)))\\$(printf %03o $((starts % 256)))" |
    dd of="$store" bs=1 seek=$counter conv=notrunc 2>/dev/null
}

# Two gateways would both poll the devices.
exec 9</opt
if command -v flock >/dev/null && ! flock -n 9; then
  echo "Another launcher keeps the gateway running. End it first." >&2
  exit 1
fi

trap 'count "*0"' EXIT
process=
stopped=
trap 'stopped=1; [ -z "$process" ] || kill -TERM $process 2>/dev/null' TERM INT HUP
while [ -z "$stopped" ]; do
  count +1
  # In a session of its own, Ctrl-C reaches it once, from here. A second signal would cut the
  # orderly stop short.
  setsid "$@" 9<&- &
  process=$!
  [ -z "$stopped" ] || kill -TERM $process 2>/dev/null # told while it started
  wait $process
  code=$?
  # A signal ends the waiting, not the process.
  while kill -0 $process 2>/dev/null; do
    wait $process
    code=$?
  done
  process=
  if [ $code = 0 ] || [ -n "$stopped" ]; then exit $code; fi
  # A library is missing, the program is broken, or for another processor: that ends with 2.
  case $code in 2 | 126 | 127) count -1 ;; esac
  echo "The gateway ended with $code and is started again. Its log ends with:" >&2
  tail -n 1 /opt/app/veloxrunning.log >&2 2>/dev/null
  sleep 1
done
