import { linuxStartIdentity } from './identity.ts'
import type { ProcessIdentity } from './identity.ts'
import { parseProcStat } from './process-table.ts'

/** A program that a back end inside a Flatpak sandbox starts on the host. */
export interface HostLaunch {
  /** The command; `argv[0]` is the program. */
  argv: string[]
  env: Record<string, string>
  /** Indexes of the arguments that carry free text. */
  freeTextArgv?: number[]
}

export interface HostScope {
  /** A folder on the host. */
  dir: string
  /** The name of the systemd scope to run in. */
  base?: string
  /** How long systemd lets the scope's programs end by themselves; needed with `base`. */
  graceSeconds?: number
}

const hostSpawn = '/app/bin/host-spawn'
const forwardPrefix = '-env='
const markerName = 'process'

/** Runs the program directly when the host finds it, else with the search path of the user's login shell. */
const hostWrapperScript =
  'if command -v "$1" >/dev/null 2>&1; then exec "$@"; fi; exec "${SHELL:-/bin/sh}" -ilc \'exec "$@"\' orvane-host-tool "$@";'

/**
 * Runs the program as `hostWrapperScript` does, but first notes its own process for `parseHostScopeMarker`. The program
 * keeps that process, because each step replaces the one before by `exec`.
 */
const scopedWrapperScript =
  '{ cat /proc/sys/kernel/random/boot_id "/proc/$$/stat" "/proc/$$/cgroup" >"$ORVANE_HOST_SCOPE_MARKER.new" && ' +
  'mv -f "$ORVANE_HOST_SCOPE_MARKER.new" "$ORVANE_HOST_SCOPE_MARKER"; } 2>/dev/null; ' +
  hostWrapperScript

/** Makes a command run on the host, with the named variables of ours; outside a sandbox it stays as it is. */
export function wrapHostLaunch(
  command: string,
  args: readonly string[],
  { forwardEnv, flatpak }: { forwardEnv: readonly string[]; flatpak: boolean },
): { command: string; args: string[] } {
  if (!flatpak) return { command, args: [...args] }
  const forward = forwardEnv.length > 0 ? [forwardPrefix + forwardEnv.join(',')] : []
  return {
    command: hostSpawn,
    args: [...forward, '/bin/sh', '-c', hostWrapperScript, 'orvane-host-tool', command, ...args],
  }
}

/**
 * Makes a host launch findable after a restart: its process is noted in the scope's folder and, with a `base`, runs
 * in a systemd scope of that name.
 */
export function hostScopeCommand(launch: HostLaunch, scope: HostScope): HostLaunch {
  const { argv } = launch
  if (scope.base !== undefined) {
    if (!/^[A-Za-z0-9_][A-Za-z0-9_:.-]{0,200}$/.test(scope.base)) throw new Error('Invalid host scope base')
    if (!Number.isSafeInteger(scope.graceSeconds) || Number(scope.graceSeconds) < 1) {
      throw new Error('Invalid host scope grace period')
    }
  }
  const script = argv.indexOf(hostWrapperScript)
  const shell = script - 2
  const isHostLaunch =
    argv[0] === hostSpawn &&
    script === argv.lastIndexOf(hostWrapperScript) &&
    argv[shell] === '/bin/sh' &&
    argv[script - 1] === '-c'
  if (!isHostLaunch) throw new Error('Unrecognised host launch; cannot scope it')

  const before = argv.slice(0, shell)
  const forward = before.findIndex((arg, index) => index > 0 && arg.startsWith(forwardPrefix))
  const names = forward === -1 ? ['TERM'] : (before[forward] ?? '').slice(forwardPrefix.length).split(',')
  const allNames = new Set([...names, 'ORVANE_HOST_SCOPE_DIR', 'ORVANE_HOST_SCOPE_MARKER'].filter(Boolean))
  before[forward === -1 ? shell : forward] = forwardPrefix + [...allNames].join(',')
  if (scope.base !== undefined) {
    before.push('systemd-run', '--user', '--scope', '--quiet', '--collect', `--unit=${scope.base}`)
    before.push('-p', `TimeoutStopSec=${scope.graceSeconds}`)
  }

  const inserted = before.length - shell
  return {
    ...launch,
    argv: [...before, '/bin/sh', '-c', scopedWrapperScript, ...argv.slice(script + 1)],
    env: {
      ...launch.env,
      ORVANE_HOST_SCOPE_DIR: scope.dir,
      ORVANE_HOST_SCOPE_MARKER: hostScopeMarker(scope.dir),
    },
    ...(launch.freeTextArgv && {
      freeTextArgv: launch.freeTextArgv.map((index) => (index >= shell ? index + inserted : index)),
    }),
  }
}

export const hostScopeMarker = (dir: string) => `${dir}/${markerName}`

/** Who the scope's first process is on the host, and the control group it was started in. */
export function parseHostScopeMarker(text: string): { identity: ProcessIdentity; cgroup: string | null } | null {
  const [bootId = '', statLine = '', ...cgroups] = text.split('\n')
  const stat = parseProcStat(statLine)
  const startIdentity = stat && linuxStartIdentity(bootId.trim().toLowerCase(), stat.startTicks)
  if (!startIdentity) return null
  const cgroup = cgroups.find((line) => line.startsWith('0::'))?.slice('0::'.length)
  return { identity: { pid: parseInt(statLine), startIdentity }, cgroup: cgroup ?? null }
}
