import { statSync } from 'node:fs'
import { DatabaseSync } from 'node:sqlite'

/** The program may be writing. Reads hold the event loop, so they wait only a moment for it. */
const busyTimeoutMs = 200

const wholeReplayBytes = 64 * 1024 * 1024
const standardReplayBytes = 8 * 1024 * 1024
const tailBytes = 2_097_152

/** A message that is larger is never read. */
export const largestMessageBytes = 8 * 1024 * 1024

/** Opens a database of an agent program. Never for writing: a writable handle that closes last removes their log. */
export function openAgentDatabase(path: string): DatabaseSync {
  // Opening a pipe would wait for its other end.
  if (!statSync(path).isFile()) throw new Error(`${path} is not a regular file`)
  return new DatabaseSync(path, { readOnly: true, timeout: busyTimeoutMs })
}

/** Where the replay of messages with these sizes in bytes begins: of too much, only the end is shown. */
export function replayWindow(
  sizes: readonly number[],
  capBytes = standardReplayBytes,
): { start: number; truncated: boolean } {
  const counted = sizes.map((size) => (size > largestMessageBytes ? 0 : size))
  const total = counted.reduce((sum, size) => sum + size, 0)
  if (total <= Math.min(capBytes, wholeReplayBytes)) return { start: 0, truncated: false }
  let start = counted.length - 1
  for (let taken = counted[start]!; start > 0 && taken + counted[start - 1]! <= tailBytes;) taken += counted[--start]!
  return { start, truncated: true }
}
