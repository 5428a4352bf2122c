import { appendFileSync, chmodSync, mkdirSync, renameSync, rmSync, statSync, truncateSync } from 'node:fs'
import { appendFile } from 'node:fs/promises'
import { dirname } from 'node:path'
import { errorMessage } from '#common/text/error-message.ts'
import type { LogFileProbe } from './logger.ts'

export const maxLogFileBytes = 10_485_760
/** Small enough to keep the file close to its limit, large enough that a burst costs few writes. */
const maxBatchChars = 262_144
/**
 * The log and its folder are for the person alone, since logs tell what they work on. The log is the first to create
 * the data folder.
 */
const privateFile = { mode: 0o600 }

/** A text file that is moved aside when it is full; one earlier copy is kept. */
export interface LogFile {
  /** Writes the line soon. Lines keep the order of their calls. */
  append(line: string): void
  /** Writes the line before it returns, and so ahead of lines that still wait. */
  appendNow(line: string): void
  isWriting(): boolean
  /** Empties the file, drops what waits and deletes the copy. */
  clear(): void
}

export const rotatedLogPath = (filePath: string) => `${filePath}.old`

/** Creates the folder when it is missing, and tells whether the log can be written there. */
export function probeLogFile(filePath: string): LogFileProbe {
  try {
    mkdirSync(dirname(filePath), { recursive: true, mode: 0o700 })
    appendFileSync(filePath, '', privateFile)
    // Earlier versions made it readable for all.
    attempt(() => chmodSync(filePath, privateFile.mode))
    return { writable: true }
  } catch (err) {
    return { writable: false, reason: errorMessage(err) }
  }
}

/** Every failure is swallowed: whoever logs has better things to do than to care for a full disk. */
export function createLogFile(filePath: string): LogFile {
  let waiting: string[] = []
  let bytesInFlight = 0
  let writing = false

  // Synchronous for both writers: between a look at the size and the move, the other one could start a new file, and
  // the move would put it over the full copy. For the same reason no writer keeps the file open.
  function makeRoomFor(bytes: number) {
    const size = statSync(filePath, { throwIfNoEntry: false })?.size ?? 0
    if (size > 0 && size + bytesInFlight + bytes > maxLogFileBytes) renameSync(filePath, rotatedLogPath(filePath))
  }

  async function writeWaiting() {
    writing = true
    while (waiting.length > 0) {
      const batch = Buffer.from(takeBatch())
      attempt(() => makeRoomFor(batch.length))
      bytesInFlight = batch.length
      await appendFile(filePath, batch, privateFile).catch(() => {})
      bytesInFlight = 0
    }
    writing = false
  }

  function takeBatch() {
    let chars = 0
    const end = waiting.findIndex((line) => (chars += line.length) > maxBatchChars)
    return waiting.splice(0, end === -1 ? waiting.length : Math.max(1, end)).join('')
  }

  return {
    append(line) {
      waiting.push(line)
      // Lines of the same turn of the event loop go out together.
      if (!writing) {
        writing = true
        setImmediate(() => void writeWaiting())
      }
    },
    appendNow(line) {
      attempt(() => makeRoomFor(Buffer.byteLength(line)))
      attempt(() => appendFileSync(filePath, line, privateFile))
    },
    isWriting: () => writing,
    clear() {
      waiting = []
      attempt(() => truncateSync(filePath))
      attempt(() => rmSync(rotatedLogPath(filePath), { force: true }))
    },
  }
}

function attempt(action: () => void) {
  try {
    action()
  } catch {
    // See `createLogFile`.
  }
}
