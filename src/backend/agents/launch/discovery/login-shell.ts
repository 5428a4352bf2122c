import { delimiter } from 'node:path'
import { isatty } from 'node:tty'
import { waitWithTimeout } from '#common/async/cancellation.ts'
import { findUserShell } from '#backend/foundation/processes/user-shell.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { CapturedEnvironment, EnvironmentChanges } from './captured-environment.ts'
import { parseEnvDump, type EnvironmentDump } from './environment-dump.ts'
import { runProbe } from './probe.ts'

/** What support needs when a user's programs are not found. */
export interface CaptureDiagnostics {
  shell: string
  exitStatus: number | null
  /** The end of what the shell printed before its environment. */
  stdout: string
  stderr: string
  error: string | null
  /** Present when the shell was slow to start. */
  slowMs?: number
  envNoisy?: true
}

export interface LoginShell {
  /**
   * The search path of the user's own shell, which a program started from a dock or a start menu doesn't inherit.
   * The first call runs the shell and later ones share its answer; `again` runs it anew and keeps the earlier answer if
   * the shell gives none. Whoever starts a program waits for it first, but not for long: a slow shell's answer is taken
   * over when it comes.
   */
  captureLoginShellPath(options?: { again?: boolean }): Promise<readonly string[]>
  /** Settles once the shell has told it, however slow it is, and never where it tells none. */
  told: Promise<void>
  /** What is known of it by now: our own, until the shell has answered. */
  searchPath(): readonly string[]
  /** The same on the host of a Flatpak sandbox, once for each shell and flag. */
  captureHostShell(shell: string, flag: string): Promise<{ path: string[]; env: EnvironmentDump['env'] }>
  diagnostics(): Readonly<Record<string, CaptureDiagnostics>>
}

export interface LoginShellOptions {
  logger: ScopedLogger
  environment: CapturedEnvironment
  env?: NodeJS.ProcessEnv
  /** The user's log-in shell. */
  shell?: string
  /** Where there is no such shell, or where we were started from one. */
  skip?: boolean
  onPath?: (entries: readonly string[]) => void
  onEnvironment?: (changes: EnvironmentChanges) => void
  /** The shell has told its search path after others had stopped waiting for it. */
  onLatePath?: () => void
  patienceMs?: number
  timeoutMs?: number
}

const standardPatienceMs = 5000
const captureTimeoutMs = 30_000
const slowCaptureMs = 2000
const keptOutputLength = 512

const pathMark = '__orvane_path__'
const envMark = '__orvane_env__'
/**
 * Handed to `sh` by whatever shell the user has, so that one script does for all. `exec` keeps the shell from printing
 * anything after it.
 */
const script = `printf "%s" "${pathMark}\${PATH}${pathMark}${envMark}"; env -0 2>/dev/null || env`
const shellCommand = `exec /bin/sh -c '${script}'`
/** The C shells take no `-l` beside another flag. */
const shellArgs = (shell: string) => (shell.endsWith('csh') ? ['-i', '-c'] : ['-i', '-l', '-c'])
/** Keeps start-up files from drawing or updating themselves. */
const captureEnv = { TERM: 'dumb', DISABLE_AUTO_UPDATE: 'true', ORVANE_READS_ENVIRONMENT: '1' }
/** Keeps start-up files from opening a multiplexer. But inside of one, some leave the search path as it is. */
const multiplexerEnv = { TMUX: 'none', ZELLIJ: 'none' }

export function createLoginShell({
  logger,
  environment,
  env = process.env,
  shell = findUserShell(env),
  skip = process.platform === 'win32' || isatty(0),
  onPath,
  onEnvironment,
  onLatePath,
  patienceMs = standardPatienceMs,
  timeoutMs = captureTimeoutMs,
}: LoginShellOptions): LoginShell {
  const diagnostics: Record<string, CaptureDiagnostics> = {}
  const hostCaptures = new Map<string, ReturnType<LoginShell['captureHostShell']>>()
  let capturing: Promise<readonly string[]> | undefined
  let captured: readonly string[] = []
  const told = Promise.withResolvers<void>()
  if (skip) told.resolve()

  async function capture(keepEarlier: boolean): Promise<readonly string[]> {
    const startedAt = performance.now()
    const run = async (more?: NodeJS.ProcessEnv) => {
      const { status, stdout, stderr, error } = await runProbe(shell, [...shellArgs(shell), shellCommand], {
        env: { ...env, ...captureEnv, ...more },
        timeout: timeoutMs,
        // An interactive shell takes the terminal from whoever is in its group.
        detached: true,
      })
      return { status, stderr, error, output: readCapture(stdout, status) }
    }
    const first = await run()
    const hasGivenWay = !first.error && first.output.path.length === 0
    const { status, stderr, error, output } = hasGivenWay ? await run(multiplexerEnv) : first
    const ms = performance.now() - startedAt
    if (output.dump && Object.keys(output.dump.env).length > 0) {
      const changes = environment.apply(output.dump.env, output.dump)
      logger.debug('read the environment of the login shell', { ...changes, ms: Math.round(ms) })
      onEnvironment?.(changes)
    }
    if (output.path.length === 0 && keepEarlier && captured.length > 0) return captured

    diagnostics.shell = describeCapture({ shell, status, stderr, error, ms, output })
    if (output.path.length === 0) {
      logger.warn('the login shell told no search path', { shell, exitStatus: status, err: error })
      return fallbackPath()
    }
    captured = output.path
    onPath?.(captured)
    told.resolve()
    return captured
  }
  const fallbackPath = () => splitPath(env.PATH ?? '')
  const searchPath = () => (captured.length > 0 ? captured : fallbackPath())

  async function captureWithPatience(again: boolean): Promise<readonly string[]> {
    const capturing = capture(again)
    const path = await waitWithTimeout(capturing, patienceMs)
    if (path) return path
    const known = captured
    void capturing.then(() => captured !== known && onLatePath?.())
    return searchPath()
  }

  return {
    captureLoginShellPath({ again = false } = {}) {
      if (skip) return Promise.resolve(fallbackPath())
      if (!capturing || again) capturing = captureWithPatience(again)
      return capturing
    },
    told: told.promise,
    searchPath,
    captureHostShell(hostShell, flag) {
      const key = JSON.stringify([hostShell, flag])
      const known = hostCaptures.get(key)
      if (known) return known
      const capturing = captureOnHost()
      hostCaptures.set(key, capturing)
      return capturing

      async function captureOnHost() {
        const startedAt = performance.now()
        const { status, stdout, stderr, error } = await runProbe(
          'flatpak-spawn',
          ['--host', hostShell, flag, shellCommand],
          { env, timeout: timeoutMs },
        )
        const output = readCapture(stdout, status)
        const ms = performance.now() - startedAt
        diagnostics[`host ${hostShell} ${flag}`] = describeCapture({
          shell: 'flatpak-spawn --host',
          status,
          stderr,
          error,
          ms,
          output,
        })
        return { path: output.path, env: output.dump?.env ?? {} }
      }
    },
    diagnostics: () => diagnostics,
  }
}

interface Capture {
  /** What was printed before the environment. */
  before: string
  path: string[]
  dump: EnvironmentDump | undefined
}

function readCapture(stdout: string, status: number | null): Capture {
  const end = stdout.indexOf(envMark)
  const before = end === -1 ? stdout : stdout.slice(0, end)
  if (status !== 0) return { before, path: [], dump: undefined }
  return {
    before,
    path: splitPath(before.split(pathMark)[1] ?? ''),
    dump: end === -1 ? undefined : parseEnvDump(stdout.slice(end + envMark.length)),
  }
}

interface CaptureRun {
  shell: string
  status: number | null
  stderr: string
  error: Error | null
  ms: number
  output: Capture
}

function describeCapture({ shell, status, stderr, error, ms, output }: CaptureRun): CaptureDiagnostics {
  return {
    shell,
    exitStatus: status,
    stdout: output.before.slice(-keptOutputLength),
    stderr: stderr.slice(-keptOutputLength),
    error: error?.message ?? null,
    ...(ms > slowCaptureMs && { slowMs: Math.round(ms) }),
    ...(output.dump?.noisy && { envNoisy: true }),
  }
}

const splitPath = (path: string) => [...new Set(path.split(delimiter).filter(Boolean))]
