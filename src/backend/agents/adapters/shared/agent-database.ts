import { statSync } from 'node:fs'
import { DatabaseSync } from 'node:sqlite'

/** The program may be writing. Reads hold the event loop, so they wait only a moment for it. */
const busyTimeoutMs = 200

/** Opens a database of an agent program. Never for writing: a writable handle that closes last removes their log. */
export function openAgentDatabase(path: string): DatabaseSync {
  // Opening a pipe would wait for its other end.
  if (!statSync(path).isFile()) throw new Error(`${path} is not a regular file`)
  return new DatabaseSync(path, { readOnly: true, timeout: busyTimeoutMs })
}
