import type { FileHandle } from 'node:fs/promises'
import type { RangeResult } from './line-cursor.ts'
import { readChunks } from './read-chunks.ts'
import type { ChunkOptions } from './read-chunks.ts'

export interface LineRecord<Line extends string | null = string> {
  line: Line
  /** Byte offsets of the line's first byte and of what follows its line feed. */
  start: number
  end: number
}

/** Decides whether a line is passed over, so that huge records need not be held or decoded. */
export interface LineSkip {
  /** Decides by the first 160 bytes of the line, or by all of it when it is shorter. */
  head(bytes: Buffer): 'keep' | 'skip' | 'need-line'
  /** Called after `head` has answered "need-line": true passes the line over. */
  line(bytes: Buffer): boolean
}

export interface LinesInRangeOptions extends ChunkOptions {
  skip?: LineSkip
  onSkipped?: (record: LineRecord<null>) => void
  /** `start` may lie inside a line, whose rest is then dropped. */
  alignToLine?: boolean
  /** Receives what was read, in a buffer that the next read writes over. */
  onBytes?: (bytes: Buffer, offset: number) => void
}

const headBytes = 160

/** Reads the complete lines between two offsets. `lineEnd` tells where to go on later. */
export async function readLinesInRange(
  file: FileHandle,
  start: number,
  end: number,
  onLine: (record: LineRecord) => void,
  { skip, onSkipped, onBytes, alignToLine = false, ...options }: LinesInRangeOptions = {},
): Promise<RangeResult> {
  let lineEnd: number | null = null
  let lineStart = start
  let isBroken = alignToLine && start > 0
  /** The pieces of the line that goes on in the next chunk, as far as they were read. */
  let gathered: Buffer[] = []
  let gatheredBytes = 0
  let verdict: ReturnType<LineSkip['head']> | undefined
  const startLine = (at: number) => {
    lineStart = at
    isBroken = false
    gathered = []
    gatheredBytes = 0
    verdict = skip ? undefined : 'keep'
  }
  const joined = (part: Buffer) => (gathered.length > 0 ? Buffer.concat([...gathered, part]) : part)
  const judge = (part: Buffer, isWhole: boolean) => {
    if (verdict || !skip || (!isWhole && gatheredBytes + part.length < headBytes)) return
    const missing = Math.max(0, headBytes - gatheredBytes)
    verdict = skip.head(joined(part.subarray(0, missing)))
  }
  if (!skip) verdict = 'keep'

  const completed = await readChunks(file, start, end, options, (chunk, offset) => {
    onBytes?.(chunk, offset)
    const records: LineRecord<string | null>[] = []
    let from = 0
    for (let feed = chunk.indexOf(10); feed !== -1; feed = chunk.indexOf(10, from)) {
      if (!isBroken) {
        const part = chunk.subarray(from, feed)
        judge(part, true)
        const bytes = verdict === 'skip' ? null : joined(part)
        const isKept = bytes && !(verdict === 'need-line' && skip?.line(bytes))
        records.push({ line: isKept ? bytes.toString('utf8') : null, start: lineStart, end: offset + feed + 1 })
      }
      from = feed + 1
      startLine(offset + from)
    }

    const rest = chunk.subarray(from)
    if (rest.length > 0 && !isBroken) {
      judge(rest, false)
      if (verdict === 'skip') gathered = []
      else {
        gathered.push(Buffer.from(rest))
        gatheredBytes += rest.length
      }
    }

    for (const { line, ...place } of records) {
      if (line === null) onSkipped?.({ line, ...place })
      else onLine({ line, ...place })
    }
    lineEnd = records.at(-1)?.end ?? lineEnd
  })
  return { lineEnd, completed }
}
