import type { FileHandle } from 'node:fs/promises'
import { isRecord } from '#common/json/read.ts'
import type { SequencedUpdate } from '#common/session/stream.ts'
import type {
  FileWindowRequest,
  TranscriptFileIdentity,
  TranscriptFileWindow,
} from '#common/transcript-search/records.ts'
import { readLinesInRange, type LineRecord } from '#backend/foundation/files/lines-in-range.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { createTranscriptLineTranslator } from './line-translator.ts'
import { digestHead, readBytes } from './transcript-file.ts'
import type { TranscriptReader } from './transcript-reader.ts'

const directions: readonly unknown[] = ['around', 'before', 'after']
const defaultBudgetBytes = 256 * 1024

/** Null for anything that is no request. */
export function parseFileWindowRequest(value: unknown): FileWindowRequest | null {
  if (!isRecord(value)) return null
  const { fileId, offset, direction, budgetBytes } = value
  if (!Number.isSafeInteger(fileId) || !Number.isSafeInteger(offset) || (offset as number) < 0) return null
  if (!directions.includes(direction)) return null
  if (budgetBytes !== undefined && !(typeof budgetBytes === 'number' && budgetBytes > 0)) return null
  return {
    fileId: fileId as number,
    offset: offset as number,
    direction: direction as FileWindowRequest['direction'],
    ...(budgetBytes !== undefined && { budgetBytes }),
  }
}

/**
 * Reads the lines between two offsets; `limit` is the end of the file, up to which a last line may lack its line feed.
 * With `align`, `from` may lie inside a line, which is then left out.
 */
export async function readWindowLines(
  file: FileHandle,
  from: number,
  to: number,
  limit: number,
  { align = false }: { align?: boolean } = {},
): Promise<LineRecord[]> {
  const lines: LineRecord[] = []
  const { completed } = await readLinesInRange(file, from, to, (line) => lines.push(line), { alignToLine: align })
  if (!completed || to < limit) return lines
  const isInsideLine = lines.length === 0 && align && from > 0
  const start = lines.at(-1)?.end ?? from
  if (isInsideLine || start >= limit) return lines
  const bytes = await readBytes(file, start, limit)
  if (bytes.length === limit - start) lines.push({ line: bytes.toString('utf8'), start, end: limit })
  return lines
}

export async function readFileIdentity(file: FileHandle): Promise<TranscriptFileIdentity> {
  const { size } = await file.stat()
  return { size, headHash: await digestHead(file, size) }
}

/** Reads about as much as the budget says, but at least something to show if there is anything. */
export async function readTranscriptWindow(
  file: FileHandle,
  { fileId, offset: wanted, direction, budgetBytes = defaultBudgetBytes }: FileWindowRequest,
  reader: TranscriptReader,
  platformSessionId: string,
  logger: ScopedLogger,
): Promise<TranscriptFileWindow> {
  const identity = await readFileIdentity(file)
  const { size } = identity
  const offset = Math.min(wanted, size)

  for (let budget = direction === 'around' ? budgetBytes / 2 : budgetBytes; ; budget *= 2) {
    const from = direction === 'after' ? offset : Math.max(0, Math.floor(offset - budget))
    const to = direction === 'before' ? offset : Math.min(size, Math.ceil(offset + budget))
    const before = from < offset ? await readWindowLines(file, from, offset, size, { align: true }) : []
    const after = offset < to ? await readWindowLines(file, offset, to, size) : []
    const translator = createTranscriptLineTranslator(reader, platformSessionId, logger)
    const updates: SequencedUpdate[] = []
    let anchorSeq: number | null = null
    for (const line of [...before, ...after]) {
      const translated = translator.translate(line)
      const isAnchor = direction === 'around' && line.start <= offset && offset < line.end
      if (isAnchor && translated?.updates.length) anchorSeq = updates.length
      for (const update of translated?.updates ?? []) {
        const at = translated?.at ? new Date(translated.at).toISOString() : null
        updates.push({ seq: updates.length, update, at })
      }
    }
    const hasAnchor = direction !== 'around' || after.length > 0 || to === size
    const isWhole = (from === 0 || direction === 'after') && (to === size || direction === 'before')
    if (!isWhole && (updates.length === 0 || !hasAnchor)) continue

    const start = before[0]?.start ?? offset
    const end = after.at(-1)?.end ?? offset
    return {
      history: { epoch: `${fileId}:${start}-${end}:${identity.headHash}`, updates },
      anchorSeq,
      earlier: start > 0 ? { fileId, beforeOffset: start } : null,
      later: end < size ? { fileId, afterOffset: end } : null,
      identity,
    }
  }
}
