import { createServer, type Socket } from 'node:net'
import { once } from '#common/collections/once.ts'
import type { RemoteChild } from '#backend/remote/remote-executor.ts'
import { HttpReadyTimeoutError, waitForRemoteHealth, type HealthAnswer } from '#backend/remote/server-health.ts'
import { WslRelayUnreachableError } from '../connect-errors.ts'

/** A process whose standard streams lead to a port inside the distribution. */
export type StartRelay = (daemonPort: number) => RemoteChild

/** Leads from a port of this machine into a distribution. */
export interface WslBridge {
  readonly port: number
  readonly daemonPort: number
  close(): Promise<void>
}

export async function startWslBridge(daemonPort: number, startRelay: StartRelay): Promise<WslBridge> {
  const open = new Map<Socket, RemoteChild>()
  const server = createServer({ allowHalfOpen: true, noDelay: true }, (socket) => {
    const end = () => void socket.destroy()
    let relay: RemoteChild | undefined
    try {
      relay = startRelay(daemonPort)
    } catch {
      return end()
    }
    const { stdin, stdout } = relay
    relay.on('error', end)
    // What has arrived still goes out.
    relay.on('close', () => socket.destroySoon())
    if (!stdin || !stdout) {
      relay.kill()
      return end()
    }
    open.set(socket, relay)
    socket.on('error', end).on('close', () => {
      open.delete(socket)
      relay.kill()
    })
    stdin.on('error', end)
    stdout.on('error', end)
    socket.pipe(stdin)
    stdout.pipe(socket)
  })
  const port = await new Promise<number | undefined>((resolve) => {
    server.once('error', () => resolve(undefined))
    server.listen(0, '127.0.0.1', () => {
      const address = server.address()
      resolve(typeof address === 'object' ? address?.port : undefined)
    })
  })
  if (port === undefined) throw new Error('WSL bridge failed to bind')
  return {
    port,
    daemonPort,
    close: once(async () => {
      const closed = new Promise<void>((resolve) => server.close(() => resolve()))
      for (const [socket, relay] of open) {
        socket.destroy()
        relay.kill()
      }
      await closed
    }),
  }
}

/** Limits for a server behind a bridge, where each connection first starts a program. */
const patience = { timeoutMs: 30_000, perAttemptTimeoutMs: 10_000 }

/** A bridge through which the server answers. `findRelay` gives nothing when the distribution has no way to its ports. */
export async function connectWslRelay(
  daemonPort: number,
  findRelay: () => Promise<StartRelay | undefined>,
  signal: AbortSignal,
): Promise<{ port: number; health: HealthAnswer; bridge: WslBridge }> {
  const startRelay = await findRelay()
  signal.throwIfAborted()
  if (!startRelay) throw new WslRelayUnreachableError()
  const bridge = await startWslBridge(daemonPort, startRelay)
  try {
    const health = await waitForRemoteHealth(`http://127.0.0.1:${bridge.port}`, { ...patience, signal })
    return { port: bridge.port, health, bridge }
  } catch (err) {
    await bridge.close()
    throw err instanceof HttpReadyTimeoutError && !signal.aborted ? new WslRelayUnreachableError() : err
  }
}
