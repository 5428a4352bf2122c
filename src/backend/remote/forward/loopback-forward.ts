import { connect, createServer, type NetConnectOpts, type Server, type Socket } from 'node:net'
import type { ConnectionType } from '#common/remote/connection-kinds.ts'
import type { UiMode } from '../connection-resolver.ts'
import type { ForwardByteTracker } from './forward-bytes.ts'
import { listenForForward, type ForwardPorts } from './forward-ports.ts'
import type { Dial } from './upstream.ts'
import { createForwardProxy, type WindowProxy, type WindowProxySettings } from './window-proxy.ts'

/** A local address of a server on another machine. It stays while tunnels come and go. */
export interface LoopbackForward {
  readonly key: string
  readonly server: Server
  readonly localPort: number
  /** The local port of the tunnel; undefined while there is none. */
  targetPort: number | undefined
  refCount: number
  /** The open connections to the server. */
  readonly sockets: Set<Socket>
  lingerTimer: NodeJS.Timeout | undefined
  readonly proxy: WindowProxy
  remoteType: ConnectionType | undefined
  roundTripMs: number | undefined
}

export interface ForwardLease {
  readonly localPort: number
  readonly mode: UiMode
  release(): Promise<void>
}

export interface ForwardFacts {
  remoteType?: ConnectionType
  roundTripMs?: number
}

export interface LoopbackForwardsOptions {
  settings: WindowProxySettings
  ports: ForwardPorts
  /** Logs the amounts of single connections; null logs nothing. */
  bytes: ForwardByteTracker | null
  lingerMs?: number
}

/**
 * How long a forward stays after its last use. A window that reloads, or a connect that is repeated, comes back within
 * this time.
 */
const standardLingerMs = 10_000
const shortestProbeMs = 2_000
const longestProbeMs = 10_000
/** How much one side may send ahead of the other. On a busy machine they get their turns seldom. */
const highWaterMark = 256 * 1024

/** The forwards of this process, one for each key. */
export function createLoopbackForwards({
  settings,
  ports,
  bytes,
  lingerMs = standardLingerMs,
}: LoopbackForwardsOptions) {
  const live = new Map<string, LoopbackForward>()
  const creating = new Map<string, Promise<LoopbackForward>>()
  const closing = new Map<string, Promise<void>>()

  async function createLoopbackForward(key: string, targetPort: number): Promise<LoopbackForward> {
    const sockets = new Set<Socket>()
    const dial: Dial = (port) => {
      const socket = connect({ host: '127.0.0.1', port, noDelay: true, highWaterMark } as NetConnectOpts)
      sockets.add(socket)
      socket.once('close', () => sockets.delete(socket))
      return socket
    }
    let forward: LoopbackForward | undefined
    const proxy = createForwardProxy(settings, {
      targetPort: () => forward?.targetPort,
      dial,
      probeLimitMs: () => Math.min(longestProbeMs, shortestProbeMs + 4 * Math.round(forward?.roundTripMs ?? 0)),
      onSplice: (windowSocket, daemonSocket) => bytes?.track(key, windowSocket, daemonSocket),
    })
    const server = createServer({ allowHalfOpen: true, noDelay: true, highWaterMark }, (socket) => proxy.accept(socket))
    try {
      const localPort = await listenForForward(server, key, ports)
      server.on('error', (err: NodeJS.ErrnoException) => {
        if (err.code !== 'EADDRINUSE' && err.code !== 'EACCES')
          console.warn(`[loopback-forward] listener error for "${key}": ${err.code ?? err.message}`)
      })
      forward = {
        key,
        server,
        localPort,
        targetPort,
        refCount: 0,
        sockets,
        lingerTimer: undefined,
        proxy,
        remoteType: undefined,
        roundTripMs: undefined,
      }
      return forward
    } catch (err) {
      proxy.dispose()
      server.close()
      throw err
    }
  }

  function setTarget(forward: LoopbackForward, port: number | undefined) {
    if (forward.targetPort === port) return
    forward.targetPort = port
    forward.proxy.retarget()
    // A page dials its socket again, and then goes through the new tunnel.
    for (const socket of forward.sockets) socket.destroy()
  }

  function lease(
    forward: LoopbackForward,
    targetPort: number,
    { remoteType, roundTripMs }: ForwardFacts,
  ): ForwardLease {
    clearTimeout(forward.lingerTimer)
    forward.lingerTimer = undefined
    forward.remoteType = remoteType ?? forward.remoteType
    forward.roundTripMs = roundTripMs ?? forward.roundTripMs
    forward.refCount += 1
    setTarget(forward, targetPort)
    let isReleased = false
    return {
      localPort: forward.localPort,
      mode: settings.mode(),
      async release() {
        if (isReleased) return
        isReleased = true
        forward.refCount -= 1
        if (forward.refCount === 0) forward.lingerTimer = setTimeout(() => void close(forward), lingerMs).unref()
      },
    }
  }

  function close(forward: LoopbackForward): Promise<void> {
    clearTimeout(forward.lingerTimer)
    live.delete(forward.key)
    const closed = new Promise<void>((resolve) => forward.server.close(() => resolve())).finally(() =>
      closing.delete(forward.key),
    )
    closing.set(forward.key, closed)
    forward.proxy.dispose()
    for (const socket of forward.sockets) socket.destroy()
    return closed
  }

  return {
    async acquireLoopbackForward(key: string, targetPort: number, facts: ForwardFacts = {}): Promise<ForwardLease> {
      for (;;) {
        await closing.get(key)
        const known = live.get(key)
        if (known) return lease(known, targetPort, facts)
        let made = creating.get(key)
        if (!made) {
          made = createLoopbackForward(key, targetPort).finally(() => creating.delete(key))
          creating.set(key, made)
          live.set(key, await made)
        } else await made
      }
    },
    /** Points the forward that leads to `localPort` at another port, or at none. */
    retargetForward(key: string, localPort: number, target: number | undefined): void {
      const forward = live.get(key)
      if (forward?.targetPort === localPort) setTarget(forward, target)
    },
    find: (key: string): LoopbackForward | undefined => live.get(key),
    async dispose(): Promise<void> {
      await Promise.all([...live.values()].map(close))
      bytes?.dispose()
    },
  }
}

export type LoopbackForwards = ReturnType<typeof createLoopbackForwards>
