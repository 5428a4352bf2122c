import type { ChildProcess } from 'node:child_process'
import { hasExited } from '#backend/foundation/processes/kill.ts'
import { abortError } from '#backend/foundation/processes/sleep.ts'
import { toError } from '#common/async/cancellation.ts'
import { withDetails } from '#backend/remote/command-errors.ts'
import { HttpReadyTimeoutError, type HealthAnswer, type WaitForRemoteHealth } from '#backend/remote/server-health.ts'
import type { AskpassHandle } from '../askpass/askpass-handle.ts'
import { buildControlArgs, buildTunnelBaseArgs, forwardSpec, type ForwardTarget } from '../command-line.ts'
import { requireSshHost, sshDestination, type DialConfig } from '../dial-config.ts'
import { runSsh, startSsh } from '../run-ssh.ts'
import { isSignInEnded } from '../ssh-errors.ts'
import { startProbingSession, type Probe, type ProbingSession, type RemoteOs } from '../session/probing-session.ts'
import { findFreePort, waitForTunnelPort } from './wait-for-port.ts'

/** Forwards a port of this machine to a server that listens on the host's own loopback interface. */
export interface SshTunnel {
  readonly localPort: number
  readonly daemonPort: number
  /** The socket of the master connection that carries the tunnel. */
  readonly controlPath?: string
  readonly health: HealthAnswer
  /** Whether the tunnel's process has ended. A tunnel of a master connection doesn't know. */
  isDead(): boolean
  /** Closes the tunnel. Without `cancelForward`, the master connection keeps the port until it ends itself. */
  close(options?: { cancelForward?: boolean }): void
}

/** How a tunnel without a master connection stays open. Some hosts end a connection that runs no command. */
export type HoldMode = 'no-command' | { command: string }

const readyMs = 20_000
const healthAttemptMs = 5_000
const cancelLimitMs = 5_000
const keptErrorLength = 4096
const maxAttempts = 2

export async function openSshTunnel(
  config: DialConfig,
  daemonPort: number,
  askpass: AskpassHandle | undefined,
  controlPath: string | undefined,
  holdMode: HoldMode,
  signal: AbortSignal | undefined,
  waitForHealth: WaitForRemoteHealth,
): Promise<SshTunnel> {
  requireSshHost(config)
  const baseArgs = buildTunnelBaseArgs(config, { askpass, controlPath })

  for (let attempt = 1; ; attempt++) {
    const localPort = await findFreePort()
    if (signal?.aborted) throw abortError(signal)
    const forward = { localPort, remoteHost: '127.0.0.1', remotePort: daemonPort }
    const args = [...baseArgs, ...forwardRequest(config, forward, controlPath, holdMode)]
    const stdio = ['pipe', 'ignore', 'pipe'] as const
    const child = startSsh(args, { askpass, signal, stdio: [...stdio], errorOutput: () => errors.peek() })
    child.stdin!.on('error', () => {})
    const errors = collectTail(child)

    let isClosed = false
    const close: SshTunnel['close'] = ({ cancelForward = true } = {}) => {
      if (isClosed) return
      isClosed = true
      if (controlPath !== undefined && cancelForward) void cancelMasterForward(config, controlPath, forward)
      child.stdin!.end()
      if (!child.killed) child.kill('SIGTERM')
    }

    try {
      const muxHandoff = controlPath !== undefined
      await waitForTunnelPort(localPort, readyMs, signal, child, { muxHandoff, hold: askpass?.prompts })
      const health = await waitForHealth(`http://127.0.0.1:${localPort}`, healthOptions(signal))
      return {
        localPort,
        daemonPort,
        ...(controlPath !== undefined && { controlPath }),
        health,
        isDead: () => controlPath === undefined && (hasExited(child) || child.killed),
        close,
      }
    } catch (err) {
      const [isOver, hasFailed] = [hasExited(child), child.exitCode !== null && child.exitCode !== 0]
      const isAborted = signal?.aborted === true
      close()
      if (!isOver && !isAborted && err instanceof HttpReadyTimeoutError) throw withStderr(err, errors.peek(), false)
      const tail = isAborted || !isOver ? '' : await errors.whole()
      if (attempt === maxAttempts || isAborted || !hasFailed || isSignInEnded(tail))
        throw askpass?.prompts.abortReason() ?? withStderr(err, tail, true)
    }
  }
}

const healthOptions = (signal: AbortSignal | undefined) => ({
  perAttemptTimeoutMs: healthAttemptMs,
  ...(signal && { signal }),
})

function forwardRequest(
  config: DialConfig,
  forward: ForwardTarget,
  controlPath: string | undefined,
  holdMode: HoldMode,
): string[] {
  const [spec, destination] = [
    ['-L', forwardSpec(forward)],
    ['--', sshDestination(config)],
  ]
  if (controlPath !== undefined) return ['-O', 'forward', ...spec, ...destination]
  return holdMode === 'no-command' ? ['-N', ...spec, ...destination] : [...spec, ...destination, holdMode.command]
}

/** Tells the master connection to free the port. Never fails: a master that is gone has freed it already. */
export async function cancelMasterForward(
  config: DialConfig,
  controlPath: string,
  forward: ForwardTarget,
): Promise<void> {
  const args = buildControlArgs(config, controlPath, 'cancel', ['-L', forwardSpec(forward)])
  await runSsh('ssh', args, { timeoutMs: cancelLimitMs }).catch(() => {})
}

function collectTail(child: ChildProcess) {
  let text = ''
  const closed = new Promise((resolve) => child.once('close', resolve).once('error', resolve))
  child.stderr!.setEncoding('utf8').on('data', (chunk: string) => (text = (text + chunk).slice(-keptErrorLength)))
  return { peek: () => text.trim(), whole: () => closed.then(() => text.trim()) }
}

/** Adds what ssh printed to a failure, and to its message when ssh is the reason. */
function withStderr(thrown: unknown, tail: string, inMessage: boolean): Error {
  const err = toError(thrown)
  if (!tail) return err
  if (err instanceof HttpReadyTimeoutError) {
    err.sshStderr = tail
    if (inMessage) err.message = withDetails(err.message, tail)
    return err
  }
  return new SshTunnelError(inMessage ? withDetails(err.message, tail) : err.message, tail, err)
}

export class SshTunnelError extends Error {
  override readonly name = 'SshTunnelError'
  readonly sshStderr: string

  constructor(message: string, sshStderr: string, cause: Error) {
    super(message, { cause })
    this.sshStderr = sshStderr
  }
}

/** One SSH connection that answers a probe and then carries the tunnel, so that one sign-in is enough for both. */
export interface ProbeTunnel extends Pick<ProbingSession, 'answer' | 'close' | 'openSpawnSession'> {
  readonly daemonPort: number
  serve(signal: AbortSignal | undefined): Promise<SshTunnel>
}

/** Opens a probe and a tunnel over one connection, to a server whose port is known from an earlier connect. */
export async function openProbeTunnel(
  config: DialConfig,
  daemonPort: number,
  askpass: AskpassHandle | undefined,
  os: RemoteOs,
  probe: Probe,
  signal: AbortSignal | undefined,
  waitForHealth: WaitForRemoteHealth,
): Promise<ProbeTunnel> {
  requireSshHost(config)
  const localPort = await findFreePort()
  if (signal?.aborted) throw abortError(signal)
  const spec = forwardSpec({ localPort, remoteHost: '127.0.0.1', remotePort: daemonPort })
  const session = startProbingSession(config, askpass, os, probe, signal, ['-L', spec])
  const { answer, child, isDead, openSpawnSession, close } = session

  return {
    daemonPort,
    answer,
    close,
    ...(openSpawnSession && { openSpawnSession }),
    async serve(serveSignal) {
      try {
        const hold = askpass?.prompts
        await waitForTunnelPort(localPort, readyMs, serveSignal, child, { muxHandoff: false, hold })
        const health = await waitForHealth(`http://127.0.0.1:${localPort}`, healthOptions(serveSignal))
        return { localPort, daemonPort, health, isDead, close }
      } catch (err) {
        const isOver = hasExited(child)
        close()
        throw withStderr(err, session.peekStderr().trim(), isOver)
      }
    },
  }
}
