import type { Socket } from 'node:net'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'

interface TrackedPair {
  pair: number
  forwardKey: string
  windowSocket: Socket
  daemonSocket: Socket
  openedAt: number
  sampledAt: number
  lastToDaemon: number
  lastToWindow: number
}

export interface ForwardByteTracker {
  track(forwardKey: string, windowSocket: Socket, daemonSocket: Socket): void
  dispose(): void
}

/** Logs how much the connections of a forward carry, as long as they carry something. */
export function trackForwardBytes(
  log: Pick<ScopedLogger, 'info'>,
  { intervalMs = 1000, now = Date.now }: { intervalMs?: number; now?: () => number } = {},
): ForwardByteTracker {
  const pairs = new Set<TrackedPair>()
  let count = 0
  let timer: NodeJS.Timeout | undefined

  function sample(each: TrackedPair, final: boolean) {
    const { pair, forwardKey, windowSocket, daemonSocket } = each
    const at = now()
    const toDaemonBytes = windowSocket.bytesRead - each.lastToDaemon
    const toWindowBytes = daemonSocket.bytesRead - each.lastToWindow
    const times = { ageMs: Math.round(at - each.openedAt), windowMs: Math.round(at - each.sampledAt) }
    each.sampledAt = at
    each.lastToDaemon = windowSocket.bytesRead
    each.lastToWindow = daemonSocket.bytesRead
    if (final || toDaemonBytes > 0 || toWindowBytes > 0)
      log.info('delivery forward', { forwardKey, pair, final, ...times, toDaemonBytes, toWindowBytes })
  }
  function finish(each: TrackedPair) {
    if (!pairs.delete(each)) return
    sample(each, true)
    if (pairs.size > 0) return
    clearInterval(timer)
    timer = undefined
  }

  return {
    track(forwardKey, windowSocket, daemonSocket) {
      const at = now()
      const each: TrackedPair = {
        pair: ++count,
        forwardKey,
        windowSocket,
        daemonSocket,
        openedAt: at,
        sampledAt: at,
        lastToDaemon: windowSocket.bytesRead,
        lastToWindow: daemonSocket.bytesRead,
      }
      pairs.add(each)
      timer ??= setInterval(() => pairs.forEach((pair) => sample(pair, false)), intervalMs).unref()
      let open = 2
      for (const socket of [windowSocket, daemonSocket]) socket.once('close', () => --open === 0 && finish(each))
    },
    dispose: () => pairs.forEach(finish),
  }
}
