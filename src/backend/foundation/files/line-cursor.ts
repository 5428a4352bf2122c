import type { FileHandle } from 'node:fs/promises'
import { StringDecoder } from 'node:string_decoder'
import { readChunks } from './read-chunks.ts'
import type { ChunkOptions } from './read-chunks.ts'

/** A place in a growing file of lines, with the text of the line that is not finished yet. */
export interface LineCursor {
  /** The offset up to which the file was read. */
  position: number
  /** The offset just after the last line end that was met. */
  lineEnd: number
  partial: string
  decoder: StringDecoder
  /** Set until the end of the line that the cursor was started in has been passed. */
  dropLeadingPartial: boolean
  /** Takes decoded text, answers the lines that it completes, and keeps the rest in `partial`. */
  split(text: string): string[]
}

export function createLineCursor(position = 0, dropLeadingPartial = false): LineCursor {
  return {
    position,
    lineEnd: position,
    partial: '',
    decoder: new StringDecoder('utf8'),
    dropLeadingPartial,
    split(text) {
      let rest = text
      if (this.dropLeadingPartial) {
        const feed = text.indexOf('\n')
        if (feed === -1) return []
        this.dropLeadingPartial = false
        rest = text.slice(feed + 1)
      }
      const lines = rest.split('\n')
      lines[0] = this.partial + lines[0]
      this.partial = lines.pop() ?? ''
      return lines
    },
  }
}

export interface RangeResult {
  /** The offset just after the last line end that was met, or null. */
  lineEnd: number | null
  /** False when the file ended early or the caller stopped the read. */
  completed: boolean
}

/** Reads the lines between two offsets through a cursor, which can go on from there later. */
export async function forEachLineInRange(
  file: FileHandle,
  start: number,
  end: number,
  cursor: LineCursor,
  onLine: (line: string) => void,
  {
    onBytes,
    ...options
  }: ChunkOptions & {
    /** Receives what was read, in a buffer that the next read writes over. */
    onBytes?: (bytes: Buffer, offset: number) => void
  } = {},
): Promise<RangeResult> {
  let lineEnd: number | null = null
  const completed = await readChunks(file, start, end, options, (bytes, offset) => {
    onBytes?.(bytes, offset)
    const lastFeed = bytes.lastIndexOf(10)
    if (lastFeed !== -1) lineEnd = cursor.lineEnd = offset + lastFeed + 1
    const lines = cursor.split(cursor.decoder.write(bytes))
    cursor.position = offset + bytes.length
    for (const line of lines) onLine(line)
  })
  return { lineEnd, completed }
}
