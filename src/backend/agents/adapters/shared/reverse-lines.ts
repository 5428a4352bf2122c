import type { FileHandle } from 'node:fs/promises'

/**
 * How much is read, in bytes from the end of the file: the first read, the most that any may reach, and the factor
 * between reads.
 */
export interface ReverseWindow {
  first: number
  max: number
  growth: number
}

const standardWindow: ReverseWindow = { first: 64 * 1024, max: 4 * 1024 * 1024, growth: 4 }
const lineFeed = 10

/**
 * Passes the lines that aren't empty, from the last to the first, until `onLine` answers true or the window is used up.
 */
export async function scanLinesBackwards(
  file: FileHandle,
  size: number,
  onLine: (line: string) => boolean,
  { first, max, growth } = standardWindow,
): Promise<void> {
  let readFrom = size
  let unfinished = Buffer.alloc(0)
  for (let window = Math.min(first, max); ; window = Math.min(window * growth, max)) {
    const start = Math.max(0, size - window)
    const fresh = Buffer.allocUnsafe(readFrom - start)
    if ((await file.read(fresh, 0, fresh.length, start)).bytesRead < fresh.length) return
    readFrom = start

    unfinished = Buffer.concat([fresh, unfinished])
    for (let feed = unfinished.lastIndexOf(lineFeed); feed !== -1; feed = unfinished.lastIndexOf(lineFeed)) {
      if (feed + 1 < unfinished.length && onLine(unfinished.toString('utf8', feed + 1))) return
      unfinished = unfinished.subarray(0, feed)
    }
    if (start === 0 && unfinished.length > 0) onLine(unfinished.toString('utf8'))
    if (start === 0 || window === max) return
  }
}
