#!/bin/sh
# Starts the gateway's process, and again after every end but an orderly stop (exit code 0):
#
#     tools/launch.sh /opt/velox
#
# Before each start it raises the start counter in the parameter store. The process sets
# that back once it has run for five minutes; after ten starts that didn't last it comes up
# in its simplest mode. After each end it says so, with the last line of the log.
store=/opt/data/eeprom.bin
counter=852 # two bytes, the high one first

raise_counter() {
  set -- $(od -An -tu1 -j$counter -N2 "$store" 2>/dev/null)
  [ $# = 2 ] || return # no store: the process says so itself
  starts=$(($1 * 256 + $2 + 1))
  [ $starts -lt 65536 ] || return
  printf "\\$(printf %03o $((starts / 256)))\\$(printf %03o $((starts % 256)))" |
    dd of="$store" bs=1 seek=$counter conv=notrunc 2>/dev/null
}

process=
stopped=
trap 'stopped=1; [ -z "$process" ] || kill -TERM $process 2>/dev/null' TERM INT HUP
while [ -z "$stopped" ]; do
  raise_counter
  # In a session of its own, Ctrl-C reaches it once, from here. A second signal would cut the
  # orderly stop short.
  setsid "$@" &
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
  [ $code != 0 ] && [ -z "$stopped" ] || exit $code
  echo "The gateway ended with $code and is started again. Its log ends with:" >&2
  tail -n 1 /opt/app/veloxrunning.log >&2 2>/dev/null
  sleep 1
done
