import { writeSync } from 'node:fs'

const retryMs = 10

/**
 * The part of the terminal library's inner state that we use. The library's version is pinned, so this may be exact.
 */
interface UnixTerminal {
  fd: number
  _socket: { destroyed: boolean }
}

/**
 * Types into a terminal without ever waiting for its program. The library would: a program that doesn't read what was
 * pasted, or can't since nobody takes its output, would then hold up this whole process for good.
 */
export function createTerminalInput(terminal: object): (bytes: Uint8Array) => void {
  const { fd, _socket: socket } = terminal as UnixTerminal
  let waiting: Uint8Array[] = []

  function flush(): void {
    // The number may belong to another file by now.
    if (socket.destroyed) waiting = []
    while (waiting.length > 0) {
      const [next] = waiting as [Uint8Array]
      const written = writeSome(fd, next)
      if (written < next.length) {
        waiting[0] = next.subarray(written)
        setTimeout(retry, retryMs).unref()
        return
      }
      waiting.shift()
    }
  }

  function retry(): void {
    try {
      flush()
    } catch {
      // The program has ended, which is told by its exit.
      waiting = []
    }
  }

  return (bytes) => {
    waiting.push(bytes)
    if (waiting.length > 1) return
    try {
      flush()
    } catch (err) {
      waiting = []
      throw err
    }
  }
}

/** Writes as much as the terminal takes now, which may be nothing, and answers how much that was. */
function writeSome(fd: number, bytes: Uint8Array): number {
  try {
    return writeSync(fd, bytes)
  } catch (err) {
    if ((err as NodeJS.ErrnoException).code === 'EAGAIN') return 0
    throw err
  }
}
