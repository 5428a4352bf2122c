import { statSync } from 'node:fs'
import { DatabaseSync } from 'node:sqlite'

/** How long a read waits for a program that is writing. Reads hold the event loop, so this is only a moment. */
const busyTimeoutMs = 200

/**
 * Opens a database of an agent program, and only to read it: a writable handle that closes last would remove the
 * program's log.
 */
export function openAgentDatabase(path: string): DatabaseSync {
  // Opening a pipe would wait for its other end.
  if (!statSync(path).isFile()) throw new Error(`${path} is not a regular file`)
  return new DatabaseSync(path, { readOnly: true, timeout: busyTimeoutMs })
}
