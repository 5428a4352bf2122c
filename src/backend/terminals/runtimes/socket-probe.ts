import { connect } from 'node:net'

const probeTimeoutMs = 2000

/** Tries to connect to a socket. Only `refused` proves that its owner is gone, because nothing listens there. */
export type SocketProbe = (path: string) => Promise<'answers' | 'refused' | 'missing' | 'unknown'>

const outcomes: Record<string, 'refused' | 'missing'> = { ECONNREFUSED: 'refused', ENOENT: 'missing' }

export const probeSocket: SocketProbe = (path) =>
  new Promise((resolve) => {
    const socket = connect({ path })
    const settle = (outcome: Awaited<ReturnType<SocketProbe>>) => {
      clearTimeout(timer)
      socket.destroy()
      resolve(outcome)
    }
    const timer = setTimeout(() => settle('unknown'), probeTimeoutMs)
    socket.once('connect', () => settle('answers'))
    socket.on('error', (err: NodeJS.ErrnoException) => settle(outcomes[err.code ?? ''] ?? 'unknown'))
  })
