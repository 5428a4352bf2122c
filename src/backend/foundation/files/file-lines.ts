/*
 * Passes the lines of a transcript to a callback and turns failures into an answer. Plain files
 * are read by byte range, so a long one can start near its end; compressed ones are unpacked from
 * the beginning. Both ways keep their unfinished line in a cursor, which `finishLines` empties at
 * the end, and both run inside `answerFor`.
 */
import { setImmediate as yieldToEventLoop } from 'node:timers/promises'
import { createZstdDecompress } from 'node:zlib'
import { isMissing } from './error-codes.ts'
import { createLineCursor, forEachLineInRange } from './line-cursor.ts'
import type { LineCursor } from './line-cursor.ts'
import { openOutsideFile } from './outside-files.ts'
import { standardChunkBytes } from './read-chunks.ts'

/**
 * Lines may already have been passed on when the answer is 'unreadable'.
 */
export type FileLinesAnswer =
  | { status: 'ok'; truncated: boolean }
  | { status: 'not-found' }
  | { status: 'unreadable'; error: unknown }

const standardCapBytes = 8 * 1024 * 1024
const standardTailBytes = 2 * 1024 * 1024
/**
 * Node's decompressors refuse a smaller output chunk.
 */
const smallestZstdChunkBytes = 64

export const isCompressedTranscript = (path: string) => path.endsWith('.zst')

/**
 * Reads a transcript line by line. Of one larger than `capBytes` (Infinity reads any file whole) only the end is read,
 * or the beginning when it is compressed, and `truncated` is set. Never fails.
 */
export async function readFileLines(
  path: string,
  onLine: (line: string) => void,
  options: { capBytes?: number; tailBytes?: number; chunkBytes?: number } = {},
): Promise<FileLinesAnswer> {
  const { capBytes = standardCapBytes, tailBytes = standardTailBytes, chunkBytes = standardChunkBytes } = options
  if (isCompressedTranscript(path)) return readStreamedFileLines(path, onLine, capBytes, chunkBytes)
  return answerFor(async () => {
    await using file = await openOutsideFile(path)
    const { size } = await file.stat()
    const truncated = size > capBytes
    // With the standard sizes, a file of 10 MiB starts at 8 MiB. A tail larger than the file
    // starts at 0.
    const start = truncated ? Math.max(0, size - tailBytes) : 0
    const cursor = createLineCursor(start, start > 0)
    await forEachLineInRange(file, start, size, cursor, onLine, { chunkBytes })
    finishLines(cursor, onLine)
    return truncated
  })
}

/** Reads a compressed transcript line by line until more than `capBytes` were decompressed. Never fails. */
export async function readStreamedFileLines(
  path: string,
  onLine: (line: string) => void,
  capBytes = standardCapBytes,
  chunkBytes = standardChunkBytes,
): Promise<FileLinesAnswer> {
  return answerFor(async () => {
    // The read stream owns this handle and closes it, so it is not declared with `await using`.
    const file = await openOutsideFile(path)
    const decompress = createZstdDecompress({ chunkSize: Math.max(chunkBytes, smallestZstdChunkBytes) })
    const cursor = createLineCursor()
    let total = 0
    // Leaving the loop, however, closes the file.
    for await (const chunk of file.createReadStream({ highWaterMark: chunkBytes }).compose(decompress)) {
      total += chunk.length
      // Checked before splitting, so the chunk that crosses the cap gives no lines. Exactly
      // `capBytes` is not yet truncated.
      if (total > capBytes) return true
      for (const line of cursor.split(cursor.decoder.write(chunk))) onLine(line)
      // Chunks that are already unpacked could otherwise follow each other without other work
      // getting a turn.
      await yieldToEventLoop()
    }
    finishLines(cursor, onLine)
    return false
  })
}

function finishLines(cursor: LineCursor, onLine: (line: string) => void): void {
  const last = cursor.partial + cursor.decoder.end()
  // If the flag is still set, no line end came after a start in mid-line, so this is only a line's
  // remainder.
  if (last && !cursor.dropLeadingPartial) onLine(last)
}

/**
 * An error thrown by `onLine` ends up here too.
 */
async function answerFor(read: () => Promise<boolean>): Promise<FileLinesAnswer> {
  try {
    return { status: 'ok', truncated: await read() }
  } catch (error) {
    if (isMissing(error)) return { status: 'not-found' }
    return { status: 'unreadable', error }
  }
}
