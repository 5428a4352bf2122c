import { access, mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { once } from '#common/collections/once.ts'
import { hasExited } from '#backend/foundation/processes/kill.ts'
import { abortError, sleep } from '#backend/foundation/processes/sleep.ts'
import { startTimeLimit } from '#backend/foundation/processes/time-limit.ts'
import { redactCutPassword, redactPassword, withDetails } from '../command-errors.ts'
import type { AskpassHandle } from './askpass/askpass-handle.ts'
import { buildControlArgs, buildMasterArgs, buildSshCommandArgs } from './command-line.ts'
import { sshDestination, type DialConfig } from './dial-config.ts'
import { runSsh, startFailure, startSsh } from './run-ssh.ts'

/** An SSH connection that has signed in, and through which further clients run without signing in again. */
export interface MasterConnection {
  /** The path of its socket; absent where clients can't share a connection. */
  readonly controlPath?: string
  cleanup(): Promise<void>
}

export const nullMaster: MasterConnection = { cleanup: async () => {} }

export interface MasterStartOptions {
  connectTimeoutSeconds?: number
  readyTimeoutMs?: number
}

const standardReadyMs = 30_000
const connectSeconds = { direct: 15, proxied: 30 }
const pollMs = 25
const controlLimitMs = 3_000
/** How long the host may take to answer: it may be busy, and its login shell slow. */
const answerLimitMs = 10_000
/** When the held error output grows beyond the first length, only its end of the second length is kept. */
const [errorCap, keptErrorLength] = [16_384, 8192]

/** Whether SSH clients can share a connection. On Windows they have no sockets for that. */
export const hasMasterSupport = (): boolean => process.platform !== 'win32'

export async function startMasterConnection(
  config: DialConfig,
  askpass: AskpassHandle | undefined,
  signal: AbortSignal | undefined,
  {
    connectTimeoutSeconds = config.sshDialProxied ? connectSeconds.proxied : connectSeconds.direct,
    readyTimeoutMs = standardReadyMs,
  }: MasterStartOptions = {},
): Promise<MasterConnection> {
  if (!hasMasterSupport()) return nullMaster
  if (signal?.aborted) throw abortError(signal)
  const destination = sshDestination(config)
  const folder = await mkdtemp(join(tmpdir(), 'orvane-ssh-'))
  const controlPath = join(folder, 'cm')
  const args = buildMasterArgs(config, controlPath, { askpass, connectTimeoutSeconds })
  console.error(`[ssh:master] spawning: ssh ${args.join(' ')} -- ${destination} (askpass=${askpass ? 'yes' : 'no'})`)

  // The master goes on under another process id, and would keep our end of any further pipe open.
  const child = startSsh([...args, '--', destination], {
    askpass,
    signal,
    stdio: ['ignore', 'ignore', 'pipe'],
    errorOutput: () => errorOutput.read(),
  })
  const errorOutput = collectErrors(child.stderr!, askpass?.password ?? '')
  let earlyExit: Error | undefined
  child.on('error', (err) => (earlyExit ??= startFailure('ssh', err)))
  child.on('close', (code, exitSignal) => {
    if (code === 0) return
    const how = exitSignal ? ` (${exitSignal})` : ''
    earlyExit ??= new Error(withDetails(`ssh ControlMaster exited with code ${code}${how}`, errorOutput.read()))
  })

  const cleanup = once(async () => {
    if (await exists(controlPath)) {
      const exit = buildControlArgs(config, controlPath, 'exit')
      await runSsh('ssh', exit, { timeoutMs: controlLimitMs }).catch(() => {})
    }
    if (!hasExited(child) && !child.killed) child.kill('SIGTERM')
    await rm(folder, { recursive: true, force: true }).catch(() => {})
  })

  try {
    await waitForSocket()
  } catch (err) {
    await cleanup()
    throw askpass?.prompts.abortReason() ?? err
  }
  child.stderr!.destroy()
  return { controlPath, cleanup }

  /** Waits for the client's socket, which appears once it has signed in. */
  async function waitForSocket() {
    let isOver = false
    const cancel = startTimeLimit(readyTimeoutMs, () => (isOver = true), askpass?.prompts)
    try {
      for (;;) {
        if (signal?.aborted) throw abortError(signal)
        if (earlyExit) throw earlyExit
        if (await exists(controlPath)) return
        if (isOver) throw new Error(`ssh ControlMaster not ready within ${readyTimeoutMs}ms`)
        await sleep(pollMs, signal && { signal })
      }
    } finally {
      cancel()
    }
  }
}

export async function isMasterAlive(config: DialConfig, { controlPath }: MasterConnection): Promise<boolean> {
  if (controlPath === undefined || !(await exists(controlPath))) return false
  const check = buildControlArgs(config, controlPath, 'check')
  const { exitCode } = await runSsh('ssh', check, { timeoutMs: controlLimitMs })
  return exitCode === 0
}

/**
 * Whether the host answers through the master connection. The client itself notices a dead line, such as after a sleep,
 * only after a minute.
 */
export async function isMasterAnswering(config: DialConfig, { controlPath }: MasterConnection): Promise<boolean> {
  const args = buildSshCommandArgs(config, 'true', [], { controlPath })
  const { timedOut } = await runSsh('ssh', args, { timeoutMs: answerLimitMs })
  return !timedOut
}

const exists = (path: string) =>
  access(path).then(
    () => true,
    () => false,
  )

function collectErrors(stream: NodeJS.ReadableStream, password: string) {
  let text = ''
  let isCut = false
  stream.setEncoding('utf8')
  stream.on('data', (chunk: string) => {
    text += chunk
    if (text.length <= errorCap) return
    isCut = true
    text = text.slice(-keptErrorLength)
  })
  return {
    read: () =>
      isCut
        ? `… [truncated] ${password.length >= 5 ? redactCutPassword(text.trim(), password) : redactPassword(text.trim(), password)}`
        : redactPassword(text.trim(), password),
  }
}
