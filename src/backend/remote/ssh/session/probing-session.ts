import { randomBytes } from 'node:crypto'
import type { ChildProcess } from 'node:child_process'
import { StringDecoder } from 'node:string_decoder'
import type { StageProgress } from '#common/remote/connect-progress.ts'
import { serverFiles } from '#common/remote/server-files.ts'
import { shellQuote } from '#common/text/shell-quote.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { hasExited } from '#backend/foundation/processes/kill.ts'
import { abortError } from '#backend/foundation/processes/sleep.ts'
import type { AskpassHandle } from '../askpass/askpass-handle.ts'
import { buildTunnelBaseArgs, remoteCommandLine, withoutForwards } from '../command-line.ts'
import { requireSshHost, sshDestination, type DialConfig } from '../dial-config.ts'
import { startFailure, startSsh } from '../run-ssh.ts'
import { SpawnServerUnavailableError } from './session-errors.ts'
import { RemoteSpawnSession } from './spawn-session.ts'

export type RemoteOs = 'posix' | 'windows'

/** Marks in a session's output. Each is one word that a shell prints as it is. */
export interface ProbeMarkers {
  begin: string
  end: string
  spawnReady: string
  spawnUnavailable: string
}

export interface ProbeAnswer {
  output: string
  exitCode: number
}

export interface Probe {
  /** The script; for Windows hosts, the whole command line that runs it. */
  script: string
  /** The folder of the server, below the home folder. With it, the session can start processes after the probe. */
  remoteDirName?: string
  /** Removes the stage markers from the output. */
  takeStages: (text: string) => { stages: readonly StageProgress[]; rest: string }
  onStage: (progress: StageProgress) => void
  log: Pick<ScopedLogger, 'warn'>
}

/** An SSH session that first answers a probe, and then stays open for further use. */
export interface ProbingSession {
  readonly child: ChildProcess
  readonly answer: Promise<ProbeAnswer>
  close: () => void
  isDead: () => boolean
  /** What the client has printed so far. */
  peekStderr: () => string
  openSpawnSession?: () => Promise<RemoteSpawnSession>
}

const handOverLine = 'ORVANE_SPAWN'
const keptErrorLength = 4096
const endGraceMs = 2_000
/**
 * How long the server may be silent. The sessions here carry an install, whose answers may have to wait behind much
 * other output.
 */
const sessionStaleMs = 30_000

export const createProbeMarkers = (): ProbeMarkers => {
  const mark = (name: string) => `ORVANE_${name}_${randomBytes(8).toString('hex')}`
  return { begin: mark('BEGIN'), end: mark('END'), spawnReady: mark('READY'), spawnUnavailable: mark('NONE') }
}

/** The command that a probing session runs on the host. */
export function buildProbeCommand(
  os: RemoteOs,
  probeScript: string,
  { begin, end, spawnReady, spawnUnavailable }: ProbeMarkers,
  remoteDirName?: string,
): string {
  if (os === 'windows')
    return `cmd /d /c "(echo ${begin}) & (${probeScript} <nul && (echo ${end} 0) || (echo ${end} 1)) & more >nul"`
  const handOver =
    remoteDirName === undefined
      ? []
      : [
          `orbiter="$HOME"/${shellQuote(`${remoteDirName}/${serverFiles.orbiter}`)}`,
          `if IFS= read -r line && [ "$line" = ${handOverLine} ]; then`,
          `  if [ -f "$orbiter" ] && [ -x "$orbiter" ]; then echo ${spawnReady}; exec "$orbiter" --spawn-server; fi`,
          `  echo ${spawnUnavailable}`,
          'fi',
        ]
  const script = [
    `echo ${begin}`,
    '(',
    probeScript,
    ') </dev/null',
    `echo ${end} $?`,
    ...handOver,
    // The session may carry a tunnel, and lasts until its client ends it.
    'cat >/dev/null',
    '',
  ].join('\n')
  return remoteCommandLine(['sh', '-c', script])
}

export function startProbingSession(
  config: DialConfig,
  askpass: AskpassHandle | undefined,
  os: RemoteOs,
  probe: Probe,
  signal: AbortSignal | undefined,
  forwardArgs: readonly string[] = withoutForwards,
): ProbingSession {
  const markers = createProbeMarkers()
  const command = buildProbeCommand(os, probe.script, markers, probe.remoteDirName)
  const args = [
    ...buildTunnelBaseArgs(config, { askpass }),
    '-T',
    ...forwardArgs,
    '--',
    sshDestination(config),
    command,
  ]
  let stderr = ''
  const child = startSsh(args, { askpass, signal, stdio: ['pipe', 'pipe', 'pipe'], errorOutput: () => stderr })
  const [stdin, stdout] = [child.stdin!, child.stdout!]
  child.stderr!.setEncoding('utf8').on('data', (text: string) => (stderr = (stderr + text).slice(-keptErrorLength)))
  stdin.on('error', () => {})

  const reader = readAnswer(child, markers, probe)
  let hasAnswered = false
  let isClosed = false
  let isHandedOver = false
  const answer = reader.answer.then((given) => {
    hasAnswered = true
    return given
  })
  // Who only wants the tunnel of the session never asks for the answer.
  answer.catch(() => {})
  const isDead = () => hasExited(child) || child.killed

  async function openSpawnSession(): Promise<RemoteSpawnSession> {
    if (isHandedOver) throw new Error('the probing session already ran its spawn server')
    if (!hasAnswered) throw new Error('the probing session has not answered its probe')
    if (isClosed || isDead() || stdin.writableEnded)
      throw new SpawnServerUnavailableError('ended', 'the probing session has ended')
    isHandedOver = true
    reader.letGo()
    const connected = RemoteSpawnSession.connect(stdin, stdout, {
      markers,
      log: probe.log,
      staleAfterMs: sessionStaleMs,
    })
    stdin.write(`${handOverLine}\n`)
    return connected.catch((err: unknown) => {
      if (err instanceof SpawnServerUnavailableError && err.reason === 'unavailable') stdout.resume()
      throw err
    })
  }

  return {
    child,
    answer,
    isDead,
    peekStderr: () => stderr,
    close() {
      if (isClosed) return
      isClosed = true
      stdin.end()
      if (!child.killed) child.kill('SIGTERM')
    },
    ...(os === 'posix' && probe.remoteDirName !== undefined && { openSpawnSession }),
  }

  /** Reads the probe's answer, which stands between the markers. */
  function readAnswer(from: ChildProcess, { begin, end }: ProbeMarkers, { takeStages, onStage }: Probe) {
    const { promise, resolve, reject } = Promise.withResolvers<ProbeAnswer>()
    const whole = new RegExp(`(?:^|\\n)${begin}\\r?\\n([^]*?)\\r?\\n?${end} (\\d+)\\r?\\n`)
    const decoder = new StringDecoder('utf8')
    let text = ''
    const take = (chunk: Buffer) => {
      const { stages, rest } = takeStages(text + decoder.write(chunk))
      stages.forEach(onStage)
      text = rest
      const [, output, exitCode] = whole.exec(text) ?? []
      if (output !== undefined) resolve({ output, exitCode: Number(exitCode) })
    }
    from.stdout!.on('data', take)
    from.once('error', (err) => reject(startFailure('ssh', err)))
    from.once('close', (code) =>
      reject(
        askpass?.prompts.abortReason() ??
          new Error(stderr.trim() || `ssh exited with code ${code} before its probe answered`),
      ),
    )
    return { answer: promise, letGo: () => void from.stdout!.off('data', take) }
  }
}

export interface OpenedProbingSession {
  answer: Promise<ProbeAnswer>
  openSpawnSession(): Promise<RemoteSpawnSession>
  close(): void
  /** Asks the session to end, and ends the client if it doesn't. */
  end(): Promise<void>
}

/** Opens a probing session on a POSIX host. */
export function openProbingSession(
  config: DialConfig,
  askpass: AskpassHandle | undefined,
  probe: Probe & { remoteDirName: string },
  signal: AbortSignal | undefined,
): OpenedProbingSession {
  requireSshHost(config)
  if (signal?.aborted) throw abortError(signal)
  const session = startProbingSession(config, askpass, 'posix', probe, signal)
  const { child, answer, openSpawnSession } = session
  if (!openSpawnSession) throw new Error('a POSIX probing session always offers a spawn server')

  let ending: Promise<void> | undefined
  async function end() {
    child.stdin!.end()
    if (!session.isDead()) {
      await new Promise<void>((resolve) => {
        const timer = setTimeout(resolve, endGraceMs).unref()
        const settle = () => {
          clearTimeout(timer)
          resolve()
        }
        child.once('exit', settle).once('error', settle)
      })
    }
    if (!session.isDead()) session.close()
  }
  return { answer, openSpawnSession, close: () => session.close(), end: () => (ending ??= end()) }
}
