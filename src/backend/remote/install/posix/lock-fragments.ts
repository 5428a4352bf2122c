import { buildHeartbeatStopFragment, stageMarker } from '../stage-markers.ts'

/** An update lock whose holder hasn't renewed it for this long is abandoned. */
export const updateLockStaleSeconds = 120

/** Prints a file's age in whole seconds, or nothing when the host can't tell. */
export const ageFunction = `
lock_age() {
  lock_changed=$(stat -c %Y "$1" 2>/dev/null) || lock_changed=$(stat -f %m "$1" 2>/dev/null) || lock_changed=
  lock_now=$(date +%s 2>/dev/null) || lock_now=
  case "$lock_changed" in '' | *[!0-9]*) return 0 ;; esac
  case "$lock_now" in '' | *[!0-9]*) return 0 ;; esac
  if [ "$lock_now" -gt "$lock_changed" ]; then echo $((lock_now - lock_changed)); else echo 0; fi
}
`

/**
 * Removes the lock when `is_stale` says so. Several scripts may find the same abandoned lock. Only the one that holds
 * the guard looks again and removes it, so that nobody removes the lock of whoever came after.
 */
export const breakStaleFunction = `
break_stale() {
  is_stale "$1" || return 0
  if mkdir "$1.break" 2>/dev/null; then
    if is_stale "$1"; then rm -f "$1"; fi
    rmdir "$1.break" 2>/dev/null || :
    return 0
  fi
  # Another is at it, or was cut off in the middle of it.
  lock_guard_age=$(lock_age "$1.break")
  if [ -n "$lock_guard_age" ] && [ "$lock_guard_age" -gt 60 ]; then rmdir "$1.break" 2>/dev/null || :; fi
  sleep 1
}
`

/**
 * An install lock that is older than this is abandoned, since no install takes so long. The process id of a dead holder
 * may belong to another process by now.
 */
const installStaleSeconds = 30 * 60

/**
 * Takes the install lock, so that only one script at a time changes what is installed or starts a server. The lock ends
 * with the script, after `cleanUp`.
 */
export const buildInstallLockFragment = (lockFile: string, cleanUp: string): string => `
${ageFunction}
is_stale() {
  [ -f "$1" ] || return 1
  lock_holder=$(cat "$1" 2>/dev/null) || return 1
  case "$lock_holder" in '' | *[!0-9]*) return 0 ;; esac
  kill -0 "$lock_holder" 2>/dev/null || return 0
  lock_held=$(lock_age "$1")
  [ -n "$lock_held" ] && [ "$lock_held" -gt ${installStaleSeconds} ]
}
${breakStaleFunction}
install_lock=${lockFile}
heartbeat=
end_script() {
  # It would keep the connection open.
  if [ -n "$heartbeat" ]; then ${buildHeartbeatStopFragment('heartbeat')}  fi
  ${cleanUp}
  rm -f "$install_lock.$$" "$@"
}
trap end_script EXIT
trap 'exit 1' HUP INT TERM
if ! echo $$ >"$install_lock.$$"; then
  echo 'ERROR: Nothing can be written into the home folder on the host. If its disk is full, make room there, then try again.' >&2
  exit 1
fi
until ln "$install_lock.$$" "$install_lock" 2>/dev/null; do
  break_stale "$install_lock"
  [ -f "$install_lock" ] || continue
  echo '${stageMarker('waiting-lock')}'
  sleep 1
done
trap 'end_script "$install_lock"' EXIT
`
