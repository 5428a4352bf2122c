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
  /** The last of what the shell printed before its environment. */
  stdout: string
  stderr: string
  error: string | null
  /** How long the shell took, if it was slow to start. */
  slowMs?: number
  envNoisy?: true
}

/** What is known of the environment that the person's shell exports. `waived`: the person has said to go on without it. */
export type ShellEnvironment = { is: 'told' } | { is: 'pending' } | { is: 'failed'; reason: string } | { is: 'waived' }

export interface LoginShell {
  /**
   * The search path of the user's own shell, which a program started from a dock or a start menu doesn't inherit.
   * The first call runs the shell and later ones share its answer; `again` runs it anew and keeps the earlier answer if
   * the shell gives none. It waits for a few seconds and then answers what is known: for whoever must not wait, and
   * starts no agent.
   */
  captureLoginShellPath(options?: { again?: boolean }): Promise<readonly string[]>
  /** Resolves once the shell has told its environment, however slow it is; never when it tells none. */
  told: Promise<void>
  environment(): ShellEnvironment
  /** Resolves as soon as `environment` is no longer pending. */
  settled(): Promise<void>
  /** Goes on without the shell's environment: now, and in later runs for as long as the shell stays slow or fails. */
  goOnWithout(): void
  /** The search path as far as it is known: our own, until the shell has answered. */
  searchPath(): readonly string[]
  /** The search path and environment of a shell on the host of a Flatpak sandbox. Each shell and flag is asked once. */
  captureHostShell(shell: string, flag: string): Promise<{ path: string[]; env: EnvironmentDump['env'] }>
  diagnostics(): Readonly<Record<string, CaptureDiagnostics>>
}

export interface LoginShellOptions {
  logger: ScopedLogger
  environment: CapturedEnvironment
  env?: NodeJS.ProcessEnv
  /** The user's log-in shell. */
  shell?: string
  /** Asks no shell: there is none of this kind, or we were started from one. */
  skip?: boolean
  onPath?: (entries: readonly string[]) => void
  onEnvironment?: (changes: EnvironmentChanges) => void
  /** Called when `environment` answers something new. */
  onSettled?: () => void
  /** Remembers whether the person goes on without a slow or broken shell. */
  waiver?: { isGiven(): boolean; store(isGiven: boolean): void }
  patienceMs?: number
  timeoutMs?: number
}

const standardPatienceMs = 5000
/** Agents wait for a slow shell, which may have to reach a network drive; their person can go on without it meanwhile. */
const captureTimeoutMs = 5 * 60_000
const slowCaptureMs = 2000
const keptOutputLength = 512

const pathMark = '__orvane_path__'
const envMark = '__orvane_env__'
/**
 * Prints the search path and the environment. Whatever shell the user has hands it to `sh`, so that one script does for
 * all; `exec` keeps that shell from printing anything after it.
 */
const script = `printf "%s" "${pathMark}\${PATH}${pathMark}${envMark}"; env -0 2>/dev/null || env`
const shellCommand = `exec /bin/sh -c '${script}'`
/** The flags of a login shell. C shells take no `-l` beside another flag. */
const shellArgs = (shell: string) => (shell.endsWith('csh') ? ['-i', '-c'] : ['-i', '-l', '-c'])
/** Variables that keep start-up files from drawing or updating themselves. */
const captureEnv = { TERM: 'dumb', DISABLE_AUTO_UPDATE: 'true', ORVANE_READS_ENVIRONMENT: '1' }
/**
 * Variables that keep start-up files from opening a multiplexer. They are set only for a second try, because inside of
 * a multiplexer some start-up files leave the search path as it is.
 */
const multiplexerEnv = { TMUX: 'none', ZELLIJ: 'none' }

export function createLoginShell({
  logger,
  environment,
  env = process.env,
  shell = findUserShell(env),
  skip = process.platform === 'win32' || isatty(0) || /\/(nologin|false)$/.test(shell),
  onPath,
  onEnvironment,
  onSettled,
  waiver = inMemory(),
  patienceMs = standardPatienceMs,
  timeoutMs = captureTimeoutMs,
}: LoginShellOptions): LoginShell {
  const diagnostics: Record<string, CaptureDiagnostics> = {}
  const hostCaptures = new Map<string, ReturnType<LoginShell['captureHostShell']>>()
  let capturing: Promise<readonly string[]> | undefined
  let captured: readonly string[] = []
  let hasLostPatience = false
  const told = Promise.withResolvers<void>()
  let known: Exclude<ShellEnvironment, { is: 'waived' }> = { is: skip ? 'told' : 'pending' }
  let settling = Promise.withResolvers<void>()
  if (skip) {
    told.resolve()
    settling.resolve()
  }

  function settle(next: typeof known): void {
    // What it told once still holds when it fails later.
    if (known.is === 'told') return
    known = next
    if (known.is === 'told') told.resolve()
    settling.resolve()
    onSettled?.()
  }

  /**
   * Makes the environment pending again after a failure. Otherwise, the last answer holds until the shell has given
   * another one.
   */
  function askAnew(): void {
    if (known.is !== 'failed') return
    known = { is: 'pending' }
    settling = Promise.withResolvers()
    onSettled?.()
  }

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
      settle({ is: 'failed', reason: describeFailure(shell, { status, stderr, error }) })
      return fallbackPath()
    }
    captured = output.path
    onPath?.(captured)
    if (ms < patienceMs && waiver.isGiven()) waiver.store(false)
    settle({ is: 'told' })
    return captured
  }
  const fallbackPath = () => splitPath(env.PATH ?? '')
  const searchPath = () => (captured.length > 0 ? captured : fallbackPath())

  async function captureWithPatience(again: boolean): Promise<readonly string[]> {
    askAnew()
    const path = await waitWithTimeout(capture(again), patienceMs)
    if (path) return path
    hasLostPatience = true
    if (waiver.isGiven()) passWaiver()
    return searchPath()
  }
  function passWaiver(): void {
    if (known.is === 'told') return
    settling.resolve()
    onSettled?.()
  }

  return {
    captureLoginShellPath({ again = false } = {}) {
      if (skip) return Promise.resolve(fallbackPath())
      if (!capturing || again) capturing = captureWithPatience(again)
      return capturing
    },
    told: told.promise,
    environment() {
      const isWaived = known.is === 'failed' || (known.is === 'pending' && hasLostPatience)
      return isWaived && waiver.isGiven() ? { is: 'waived' } : known
    },
    settled: () => settling.promise,
    goOnWithout() {
      waiver.store(true)
      hasLostPatience = true
      passWaiver()
    },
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

function inMemory(): NonNullable<LoginShellOptions['waiver']> {
  let isGiven = false
  return { isGiven: () => isGiven, store: (given) => void (isGiven = given) }
}

/** Says what went wrong to the person, who may have just edited their start-up files. */
function describeFailure(
  shell: string,
  { status, stderr, error }: Pick<CaptureRun, 'status' | 'stderr' | 'error'>,
): string {
  const said = stderr.trim().split('\n').at(-1)?.slice(-keptOutputLength)
  const how = error ? `failed: ${error.message}` : `ended with code ${status}`
  return [`${shell} ${how}`, said].filter(Boolean).join('. ')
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
