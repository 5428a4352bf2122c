import { isRecord, parseJson, type JsonRecord } from '#common/json/read.ts'
import type { TranscriptAnchor, TranscriptFileIdentity } from '#common/transcript-search/records.ts'
import { isCount } from '#common/json/checks.ts'

// Agents get cursors as opaque texts and hand them back. Each kind begins with letters of its own.

const hitPrefix = 'hit1.'
const windowPrefix = 'win1.'

export const writeCursor = (prefix: string, members: JsonRecord): string =>
  prefix + Buffer.from(JSON.stringify(members)).toString('base64url')

export function readCursor(prefix: string, text: string): JsonRecord | undefined {
  const trimmed = text.trim()
  if (!trimmed.startsWith(prefix)) return undefined
  const members = parseJson(Buffer.from(trimmed.slice(prefix.length), 'base64url').toString())
  return isRecord(members) ? members : undefined
}

/** The cursor that leads to a match of the transcript search. */
export interface SearchHitCursor {
  sessionId: string
  anchor: TranscriptAnchor
}

export function mintSearchHitCursor({ sessionId: s, anchor }: SearchHitCursor): string {
  const place =
    anchor.kind === 'acp'
      ? { k: 'a', l: anchor.logId, r: anchor.rowId, q: anchor.seq }
      : { k: 'f', f: anchor.fileId, o: anchor.offset }
  return writeCursor(hitPrefix, { s, ...place })
}

export function parseSearchHitCursor(text: string): SearchHitCursor | undefined {
  const { s, k, l, r, q, f, o } = readCursor(hitPrefix, text) ?? {}
  if (typeof s !== 'string') return undefined
  if (k === 'a' && (l === null || typeof l === 'string') && isCount(r) && isCount(q)) {
    return { sessionId: s, anchor: { kind: 'acp', logId: l, rowId: r, seq: q } }
  }
  if (k === 'f' && isCount(f) && isCount(o)) return { sessionId: s, anchor: { kind: 'file', fileId: f, offset: o } }
  return undefined
}

const directions = ['around', 'before', 'after'] as const

/** Names a part of a transcript file: the one around an offset, or the one that ends or begins there. */
export interface WindowPlace {
  fileId: number
  offset: number
  direction: (typeof directions)[number]
}

export type FileWindowCursor = {
  sessionId: string
  window: WindowPlace
  /** The file as it was when the cursor was made. */
  identity?: TranscriptFileIdentity
} & (
  | { step: true }
  /** The next page lies in the same window, before or after the message with this number. */
  | { step?: undefined; epoch: string; before: number }
  | { step?: undefined; epoch: string; after: number }
)

export function mintFileWindowCursor(cursor: FileWindowCursor): string {
  const { sessionId: s, window, identity } = cursor
  return writeCursor(windowPrefix, {
    s,
    f: window.fileId,
    o: window.offset,
    w: window.direction,
    ...(!cursor.step && { e: cursor.epoch, ...('before' in cursor ? { b: cursor.before } : { a: cursor.after }) }),
    ...(identity && { z: identity.size, h: identity.headHash }),
  })
}

export function parseFileWindowCursor(text: string): FileWindowCursor | undefined {
  const { s, f, o, w, e, b, a, z, h } = readCursor(windowPrefix, text) ?? {}
  const direction = directions.find((known) => known === w)
  if (typeof s !== 'string' || !isCount(f) || !isCount(o) || !direction) return undefined
  const hasIdentity = isCount(z) && typeof h === 'string'
  if (!hasIdentity && (z !== undefined || h !== undefined)) return undefined
  const common = {
    sessionId: s,
    window: { fileId: f, offset: o, direction },
    ...(hasIdentity && { identity: { size: z, headHash: h } }),
  }
  if (e === undefined && b === undefined && a === undefined) {
    return direction === 'around' ? undefined : { ...common, step: true }
  }
  if (typeof e !== 'string') return undefined
  if (isCount(b) && a === undefined) return { ...common, epoch: e, before: b }
  if (isCount(a) && b === undefined) return { ...common, epoch: e, after: a }
  return undefined
}
