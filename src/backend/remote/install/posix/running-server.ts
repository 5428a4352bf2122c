import { announceMarker, detachedServerVariable } from '#common/remote/server-files.ts'
import { shellQuote } from '#common/text/shell-quote.ts'
import type { RemoteServerLayout } from '../server-layout.ts'
import { stageMarker } from '../stage-markers.ts'

// Parts of scripts for `sh`, with and without `set -e`. Names of their variables begin with `server_`.

/**
 * Reads a file of one line into a variable, without the white space around it; empty when there is no file. It starts
 * no process, because those would make up most of the time that a look at the host takes.
 */
export const readStamp = (variable: string, path: string): string =>
  `${variable}=; if [ -f ${path} ]; then IFS=' \t' read -r ${variable} 2>/dev/null <${path} || :; fi`

/**
 * Sets the flag to 1 when the process is the server of this folder, else to 0. The process id may come from a stamp
 * that a crash left behind, and belong to any process by now.
 */
export const confirmOwnServerFragment = (
  pidVariable: string,
  flagVariable: string,
  { serverEntry }: Pick<RemoteServerLayout, 'serverEntry'>,
): string => `
${flagVariable}=0
case "$${pidVariable}" in
  '' | 0* | *[!0-9]*) ;;
  *)
    server_looks=0
    # While a process becomes another program, its command is empty or cut off.
    while [ "$${flagVariable}" = 0 ] && [ "$server_looks" -lt 4 ] && kill -0 "$${pidVariable}" 2>/dev/null; do
      [ "$server_looks" = 0 ] || sleep 0.1
      server_looks=$((server_looks + 1))
      # The shell drops the NUL characters between the words.
      server_command=
      if [ -f "/proc/$${pidVariable}/cmdline" ]; then
        IFS= read -r server_command 2>/dev/null <"/proc/$${pidVariable}/cmdline" || :
      fi
      [ -n "$server_command" ] || server_command=$(ps -ww -p "$${pidVariable}" -o command= 2>/dev/null) ||
        server_command=$(ps -ww -p "$${pidVariable}" -o args= 2>/dev/null) || server_command=
      case "$server_command" in *${serverEntry}*) ${flagVariable}=1 ;; esac
    done
    ;;
esac
`

/** Deletes the files that tell where the server answers, unless the server is alive. */
export const buildClearStaleStampsFragment = (layout: RemoteServerLayout): string => `
${readStamp('server_pid', layout.pidFile)}
${confirmOwnServerFragment('server_pid', 'server_owned', layout)}
if [ "$server_owned" = 0 ]; then rm -f ${layout.portFile} ${layout.tokenFile} ${layout.hostFile}; fi
`

/**
 * Sets `found_pid`, `found_port`, `found_token` and `found_host` of a running server, or `booting` to 1 for one that is
 * starting.
 */
export const buildDaemonDiscoveryFragment = (layout: RemoteServerLayout): string => `
found_pid= found_port= found_token= found_host= booting=
${readStamp('server_pid', layout.pidFile)}
${confirmOwnServerFragment('server_pid', 'server_owned', layout)}
if [ "$server_owned" = 1 ]; then
  ${readStamp('server_port', layout.portFile)}
  ${readStamp('server_token', layout.tokenFile)}
  if [ -n "$server_port" ] && [ -n "$server_token" ]; then
    found_pid=$server_pid found_port=$server_port found_token=$server_token
    ${readStamp('found_host', layout.hostFile)}
  else
    booting=1
  fi
fi
`

export interface StopOptions {
  /** Ends the agents, too; otherwise they work on. */
  endSessions?: boolean
  /** Another build takes the server's place, so it doesn't count as stopped by a person. */
  replace?: boolean
}

/**
 * How long to wait for the server to stop, in quarters of a second: a little longer than the server's own limits,
 * within which it lets commits and their hooks finish. If it were killed, those would stay half done.
 */
export const stopPatience = { detach: 160, end: 200 }

/** A script that stops the server. It always succeeds; the next probe tells what came of it. */
export const buildStopServerScript = (layout: RemoteServerLayout, { endSessions, replace }: StopOptions): string => `
${endSessions ? `{ mkdir -p ${layout.dataDir} && : >${layout.endSessionsFile}; } 2>/dev/null || :` : ''}
${readStamp('server_pid', layout.pidFile)}
case "$server_pid" in '' | 0* | *[!0-9]*) exit 0 ;; esac
${confirmOwnServerFragment('server_pid', 'server_owned', layout)}
[ "$server_owned" = 1 ] || exit 0
${
  replace && !endSessions
    ? `: >${layout.replaceFile} || :\nrm -f ${layout.stoppedFile}`
    : `: >${layout.stoppedFile} || :`
}
kill -TERM "$server_pid" 2>/dev/null || exit 0
server_tries=0
while [ "$server_tries" -lt ${endSessions ? stopPatience.end : stopPatience.detach} ]; do
  kill -0 "$server_pid" 2>/dev/null || exit 0
  sleep 0.25
  server_tries=$((server_tries + 1))
done
kill -KILL "$server_pid" 2>/dev/null || :
server_tries=0
while [ "$server_tries" -lt 8 ]; do
  kill -0 "$server_pid" 2>/dev/null || exit 0
  sleep 0.25
  server_tries=$((server_tries + 1))
done
exit 0
`

export interface DaemonStartOptions {
  /** The server shares nothing with other Orvanes of the account. */
  isolated?: boolean
  /** The profile that the server belongs to. */
  profile?: string
  idleShutdownMinutes?: number
}

function serverSwitches({ isolated, profile, idleShutdownMinutes }: DaemonStartOptions): string[] {
  const isWhole = Number.isInteger(idleShutdownMinutes) && idleShutdownMinutes! > 0
  return [
    '--adopt-login-path',
    ...(isolated ? ['--isolated'] : []),
    ...(profile ? ['--profile', shellQuote(profile)] : []),
    ...(isWhole ? ['--idle-shutdown', String(idleShutdownMinutes)] : []),
  ]
}

/** Notes the process id and then replaces the process by the server, so that a start never goes unnoticed. */
const becomeServer = 'printf %s "$$" >"$1"; shift; exec "$@"'
/** Starts a detached process on systems without `setsid`. */
const detachByNode = `const [, program, ...args] = process.argv
require("child_process").spawn(program, args, { detached: true, stdio: "inherit" }).unref()`

/** Starts the server in a session of its own, which outlives the connection. No other server may be running. */
export const buildLaunchFragment = (layout: RemoteServerLayout, options: DaemonStartOptions): string => `
mkdir -p ${layout.dataDir}
rm -f ${layout.pidFile} ${layout.portFile} ${layout.tokenFile} ${layout.hostFile}
mv -f ${layout.logFile} ${layout.oldLogFile} 2>/dev/null || :
set -- sh -c '${becomeServer}' sh ${layout.pidFile} ${layout.nodeBin} ${layout.serverEntry} \\
  --host 127.0.0.1 --port 0 --data-dir ${layout.dataDir} ${serverSwitches(options).join(' ')}
export ${detachedServerVariable}=1
if command -v setsid >/dev/null 2>&1; then
  setsid "$@" </dev/null >${layout.logFile} 2>&1 &
else
  ${layout.nodeBin} -e '${detachByNode}' "$@" </dev/null >${layout.logFile} 2>&1
fi
`

/** Prints the announce line of a running server, which `buildDaemonDiscoveryFragment` has found. */
const announceFound = (layout: RemoteServerLayout) => `
  ${readStamp('server_version', layout.versionFile)}
  printf '%s {"port":%s,"token":"%s","host":"%s","version":"%s"}\\n' ${announceMarker} \\
    "$found_port" "$found_token" "$found_host" "$server_version"`

/** How long to wait for the server's process and then for the server itself, in fifths of a second. */
const bootPatience = { process: 100, server: 900 }

/** Waits for a started server and prints its announce line, or says why it doesn't run. */
export const buildAnnounceFragment = (layout: RemoteServerLayout): string => `
server_waited=0
while :; do
  # Most looks cost no process.
  if [ -f ${layout.portFile} ] || [ $((server_waited % 10)) = 0 ]; then
  ${buildDaemonDiscoveryFragment(layout)}
  fi
  if [ -n "$found_port" ]; then
    ${announceFound(layout)}
    break
  fi
  # It has begun, and is gone; or it never came to that.
  if [ -z "$booting" ] && { [ -n "$server_pid" ] || [ "$server_waited" -ge ${bootPatience.process} ]; } ||
    [ "$server_waited" -ge ${bootPatience.server} ]; then
    echo 'ERROR: The server did not start. Its log on the host ends with:' >&2
    tail -n 20 ${layout.logFile} >&2 2>/dev/null || :
    exit 1
  fi
  [ $((server_waited % 25)) != 0 ] || echo '${stageMarker('starting')}'
  sleep 0.2
  server_waited=$((server_waited + 1))
done
`
