import { Socket } from 'node:net'
import type { Writable } from 'node:stream'

/**
 * Reports once that a child is gone, or no longer listens, and hasn't read the last that was written to it. A child that is
 * about to end still takes input, and on Linux only the other direction of its input tells what became of it.
 * @returns completes when nothing more can be reported, soon after the child's exit.
 */
export function watchUnreadInput(stdin: Writable, onUnread: () => void): Promise<void> {
  let isDropped = false
  // What is still written after the exit was never meant to be read.
  stdin.once('error', ({ syscall }: NodeJS.ErrnoException) => (!isDropped || syscall === 'read') && onUnread())
  // The pipe may break again, and the child's exit tells all that matters.
  stdin.on('error', () => {})
  if (process.platform === 'linux' && stdin instanceof Socket) {
    stdin._read(0)
    destroyAfterNextLook(stdin, () => (isDropped = true))
  }
  return new Promise((resolve) => void stdin.once('close', resolve))
}

/**
 * Destroys a child's input one step later than usual. Node drops it when it hears of the exit, which may be before it
 * has looked at what became of the input.
 */
function destroyAfterNextLook(stdin: Socket, onDropped: () => void): void {
  const destroy = stdin.destroy.bind(stdin)
  stdin.destroy = (err) => {
    if (err) return destroy(err)
    onDropped()
    // The first one comes before Node looks for news again, the second one after.
    setImmediate(() => setImmediate(destroy))
    return stdin
  }
}
