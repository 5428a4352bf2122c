import type { ChildProcess } from 'node:child_process'
import { connect, createServer, type AddressInfo } from 'node:net'
import { abortError, sleep } from '#backend/foundation/processes/sleep.ts'
import { startTimeLimit, type TimeoutHold } from '#backend/foundation/processes/time-limit.ts'
import { startFailure } from '../run-ssh.ts'

const pollMs = 100

export async function findFreePort(): Promise<number> {
  const server = createServer()
  await new Promise<void>((resolve, reject) => server.once('error', reject).listen(0, '127.0.0.1', resolve))
  const { port } = server.address() as AddressInfo
  await new Promise((resolve) => server.close(resolve))
  return port
}

/**
 * Waits until the client accepts connections on the port. With `muxHandoff`, a client that ends without a failure has
 * handed the port to its master connection. The limit stands still while `hold` is open.
 */
export async function waitForTunnelPort(
  localPort: number,
  timeoutMs: number,
  signal: AbortSignal | undefined,
  child: ChildProcess,
  { muxHandoff, hold }: { muxHandoff: boolean; hold?: TimeoutHold | undefined },
): Promise<void> {
  const before = `before the tunnel on local port ${localPort} was ready`
  let isOver = false
  let earlyError: Error | undefined
  const onExit = (code: number | null) => {
    if (code !== 0 || !muxHandoff) earlyError ??= new Error(`ssh exited ${before} (code ${code})`)
  }
  const onError = (err: Error) => (earlyError ??= startFailure('ssh', err))
  if (child.signalCode) earlyError = new Error(`ssh was killed (${child.signalCode}) ${before}`)
  else if (child.exitCode !== null) onExit(child.exitCode)
  child.on('exit', onExit).on('error', onError)
  const cancelLimit = startTimeLimit(timeoutMs, () => (isOver = true), hold)

  try {
    while (!isOver) {
      if (signal?.aborted) throw abortError(signal)
      if (earlyError) throw earlyError
      const accepts = await acceptsConnections(localPort)
      if (earlyError) throw earlyError
      if (accepts) return
      await sleep(pollMs, signal && { signal })
    }
    throw new Error(`SSH tunnel on local port ${localPort} not ready within ${timeoutMs}ms`)
  } finally {
    cancelLimit()
    child.off('exit', onExit).off('error', onError)
  }
}

const acceptsConnections = (port: number): Promise<boolean> =>
  new Promise((resolve) => {
    const socket = connect(port, '127.0.0.1')
    const settle = (accepts: boolean) => {
      socket.destroy()
      resolve(accepts)
    }
    socket.once('connect', () => settle(true)).once('error', () => settle(false))
  })
