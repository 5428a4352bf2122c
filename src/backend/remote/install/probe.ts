/*
 * Asks a POSIX host what is installed there and whether its server runs. One shell script waits
 * for the update lock, then prints `KEY=value` lines, and `parseProbeOutput` turns those lines
 * into a `RemoteProbeResult`. The script reaches the host either as an argument of `sh -c` or
 * through standard input. Both ways parse the output only after exit code 0, and otherwise throw
 * an error with the end of what the command printed.
 */
import { isPort } from '#common/remote/connection-config.ts'
import { withDetails } from '../command-errors.ts'
import type { RemoteExecutor } from '../remote-executor.ts'
import { buildDaemonDiscoveryFragment, readStamp } from './posix/running-server.ts'
import { remoteServerLayout, rootWord, type RemoteServerLayout } from './server-layout.ts'
import { runStagedCommand, type OnProgress } from './staged-command.ts'
import { buildUpdateLockPrelude, type LockWaitOptions } from './update-lock.ts'

/** How a running server is reached on its host. */
export interface DaemonStamps {
  pid: number
  port: number
  token: string
  host: string
}

/** What a probe found out about a host and its server. */
export interface RemoteProbeResult {
  os: string
  arch: string
  installedVersion: string | undefined
  daemon: DaemonStamps | undefined
  daemonBooting: boolean
  stoppedOnPurpose: boolean
  /** The path of PowerShell 7, on Windows hosts that have it. */
  pwshPath: string | undefined
  /** The keys of the installed layers, by layer id. */
  layerStamps: Readonly<Record<string, string>>
}

/**
 * Keeps the exit code apart from the message, so that a caller can branch on it without parsing
 * text. `runProbe` throws it, while `probeOverStdin` throws a plain `Error`.
 */
export class ProbeExitError extends Error {
  override readonly name = 'ProbeExitError'
  readonly code: number | null

  constructor(message: string, code: number | null) {
    super(message)
    this.code = code
  }
}

/** The limits of a probe. It may wait for another desktop that is updating the host, which shows as life. */
export const probeBudget = { stallMs: 45_000, ceilingMs: 30 * 60_000 }
const stdinStallMs = 60_000
const localHost = '127.0.0.1'

/**
 * The lock comes first, so that the stamps aren't read while another desktop is changing them.
 * With no layers the glob stays a literal `*`, which the `-f` test drops. The last `if` prints at
 * most one state: the `DAEMON_` lines, `DAEMON_BOOTING` or `STOPPED`. The token is part of the
 * output, so the raw text must not end up in messages.
 */
export const buildPosixProbeScript = (layout: RemoteServerLayout, options: LockWaitOptions = {}): string => `
set -e
${buildUpdateLockPrelude(layout.updateLockFile, options)}
wait_update_lock
set -- $(uname -s -m)
# What the account's shell printed at its start may lack an end.
echo
echo "OS=$1"
echo "ARCH=$2"
${readStamp('probe_version', layout.versionFile)}
echo "VERSION=$probe_version"
for probe_layer in ${layout.layersDir}/*; do
  ${readStamp('probe_key', '"$probe_layer"')}
  if [ -f "$probe_layer" ]; then echo "LAYER_\${probe_layer##*/}=$probe_key"; fi
done
${buildDaemonDiscoveryFragment(layout)}
if [ -n "$found_port" ]; then
  echo "DAEMON_PID=$found_pid"
  echo "DAEMON_PORT=$found_port"
  echo "DAEMON_TOKEN=$found_token"
  echo "DAEMON_HOST=$found_host"
elif [ -n "$booting" ]; then echo DAEMON_BOOTING=1
elif [ -f ${layout.stoppedFile} ]; then echo STOPPED=1
fi
`

export function parseProbeOutput(text: string): RemoteProbeResult {
  const values = new Map<string, string>()
  // A later line replaces an earlier one with the same key, so what a login shell printed before
  // the script can't override a key that the script prints itself.
  for (const line of text.replace(/^\uFEFF/, '').split(/\r\n|\r|\n/)) {
    const at = line.indexOf('=')
    // Splits at the first `=` only: `LAYER_app=k=1` gives the key `LAYER_app` and the value `k=1`.
    // Lines without `=` are dropped.
    if (at >= 0) values.set(line.slice(0, at), line.slice(at + 1).trim())
  }
  const valueOf = (key: string) => values.get(key) ?? ''
  const daemon = parseDaemonStamps({
    pid: valueOf('DAEMON_PID'),
    port: valueOf('DAEMON_PORT'),
    token: valueOf('DAEMON_TOKEN'),
    host: valueOf('DAEMON_HOST'),
  })
  // A usable daemon outranks a booting one, and either outranks the stopped mark, so at most one
  // of the three is reported.
  const daemonBooting = !daemon && valueOf('DAEMON_BOOTING') === '1'
  return {
    os: valueOf('OS'),
    arch: valueOf('ARCH'),
    installedVersion: valueOf('VERSION') || undefined,
    daemon,
    daemonBooting,
    stoppedOnPurpose: !daemon && !daemonBooting && valueOf('STOPPED') === '1',
    pwshPath: valueOf('PWSH') || undefined,
    layerStamps: Object.fromEntries(
      [...values].flatMap(([key, value]) => (key.startsWith('LAYER_') ? [[key.slice('LAYER_'.length), value]] : [])),
    ),
  }
}

/** How to reach the server; nothing when the stamps are incomplete or damaged. */
export function parseDaemonStamps(stamps: Readonly<Record<keyof DaemonStamps, string>>): DaemonStamps | undefined {
  // The digits are checked before `Number`, which would turn an empty string into 0 and `1e3` into
  // 1000. A process id of `0` or `012` is refused as well.
  const pid = /^[1-9]\d*$/.test(stamps.pid) ? Number(stamps.pid) : undefined
  const port = /^\d+$/.test(stamps.port) ? Number(stamps.port) : undefined
  if (!pid || !isPort(port) || !stamps.token) return undefined
  // An empty host means loopback, the address that `buildLaunchFragment` has the server listen on.
  return { pid, port, token: stamps.token, host: stamps.host || localHost }
}

export interface ProbeOptions extends LockWaitOptions {
  signal?: AbortSignal | undefined
  onProgress?: OnProgress | undefined
}

/** Probes a POSIX host. `folderName` lies below its home folder. */
export async function runProbe(
  executor: RemoteExecutor,
  folderName: string,
  { signal, onProgress, ...wait }: ProbeOptions = {},
): Promise<RemoteProbeResult> {
  // `wait` holds what is left of the options, which is how long and in what way the script waits
  // for the lock.
  const script = buildPosixProbeScript(remoteServerLayout(rootWord(folderName)), wait)
  const child = executor.spawn('sh', ['-c', script], { stdio: ['ignore', 'pipe', 'pipe'] })
  const { promptHold } = executor
  const run = await runStagedCommand(child, { ...probeBudget, label: 'Remote probe', promptHold, signal, onProgress })
  if (run.code === 0) return parseProbeOutput(run.stdout)
  const headline = `Failed to probe remote (exit=${run.code})`
  throw new ProbeExitError(withDetails(headline, run.stderrTail.trim().slice(-500)), run.code)
}

export interface StdinProbeOptions extends ProbeOptions {
  decodeOutput?: (bytes: Buffer) => string
}

/** `runProbe` for a connection that mangles long commands: the host's shell reads the script from standard input. */
export async function probeOverStdin(
  executor: Pick<RemoteExecutor, 'spawn' | 'promptHold'>,
  root: string,
  { signal, onProgress, decodeOutput, ...wait }: StdinProbeOptions = {},
): Promise<RemoteProbeResult> {
  // With `-s` the shell takes its program from standard input. A command in the script that read
  // standard input itself would swallow the rest of the script.
  const child = executor.spawn('sh', ['-s'], { stdio: ['pipe', 'pipe', 'pipe'] })
  const { code, stdout, stderrTail } = await runStagedCommand(child, {
    stallMs: stdinStallMs,
    label: 'Remote probe',
    promptHold: executor.promptHold,
    signal,
    onProgress,
    decodeOutput,
    input: buildPosixProbeScript(remoteServerLayout(rootWord(root)), wait),
  })
  if (code === 0) return parseProbeOutput(stdout)
  // The token's line has to go before the text is cut to 300 characters. A cut through that line
  // could remove its key and leave part of the token, which this pattern would no longer find.
  const withoutToken = stdout.replace(/^DAEMON_TOKEN=.*$/gm, '')
  const tail = (stderrTail.trim() || withoutToken.trim()).slice(-300)
  throw new Error(withDetails(`Failed to reach remote: exit ${code}`, tail))
}
