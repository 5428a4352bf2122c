import { Socket } from 'node:net'
import type { Writable } from 'node:stream'

/**
 * Reports once that a child is gone, or no longer listens, and hasn't read the last that was written to it. A child that is
 * about to end still takes input, and on Linux only the other direction of its input tells what became of it.
 */
export function watchUnreadInput(stdin: Writable, onUnread: () => void): void {
  stdin.once('error', onUnread)
  // The pipe may break again, and the child's exit tells all that matters.
  stdin.on('error', () => {})
  if (process.platform === 'linux' && stdin instanceof Socket) stdin._read(0)
}
