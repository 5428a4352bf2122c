/*
 * Opens a stored conversation and serves its entries by number, for both forms of Auggie history:
 * one JSON document, or a file of lines whose entries name their parent. A first pass records the
 * byte ranges of the entries; afterwards an entry is read from the open file when it is asked for.
 * The ranges are remembered by path and reused while the file's version stays the same. The
 * exported format joins this to the translators of both forms.
 */
import { hash } from 'node:crypto'
import type { FileHandle } from 'node:fs/promises'
import { LruMap } from '#common/collections/lru-map.ts'
import { isRecord, parseJson, recordOf, textOf } from '#common/json/read.ts'
import type { ConversationStore } from '#backend/agents/conversations/stores/conversation-store.ts'
import { createListStore } from '#backend/agents/conversations/stores/list-store.ts'
import type { ConversationFormat } from '#backend/agents/adapters/members/conversation-format.ts'
import { readLinesInRange } from '#backend/foundation/files/lines-in-range.ts'
import { openOutsideFile } from '#backend/foundation/files/outside-files.ts'
import { readChunks } from '#backend/foundation/files/read-chunks.ts'
import { versionOfFile } from './chunks.ts'
import { requiredTexts } from './legacy-document.ts'
import { translateV2Entry } from './sessions-v2.ts'
import { legacyTurnFactsOf, translateLegacyEntry, type LegacyState } from './translate-legacy.ts'

/** Where an entry lies in its file. */
interface Range {
  /**
   * Offsets count bytes, and `end` lies one past the last byte, so `end - start` is the length to
   * read.
   */
  start: number
  end: number
}

const rememberedFiles = 16
/** Auggie writes a document anew after each exchange; between two changes its entries stay where they are. */
const outlines = new LruMap<string, { version: string; entries: Range[] }>(rememberedFiles)

/**
 * On success the open file belongs to the store and is closed through its `close`; a failure while
 * opening closes it here.
 */
async function openHistory(path: string, conversationId: string): Promise<ConversationStore> {
  const file = await openOutsideFile(path)
  try {
    const { size, mtimeMs: changedAt } = await file.stat()
    // Read before the outline is made: if the file changes during the scan, the ranges are kept
    // under the older version, and the next opening scans again.
    const version = await versionOfFile(file)
    const known = outlines.get(path)
    const isDocument = path.endsWith('.json')
    const outline = isDocument ? () => outlineDocument(file, size, conversationId) : () => outlineBranch(file, size)
    const entries = known?.version === version ? known.entries : await outline()
    outlines.set(path, { version, entries })

    const textAt = async (index: number) => {
      const { start, end } = entries[index]!
      // `allocUnsafe` leaves old memory in the buffer, so the text must end at `bytesRead` in case
      // the file has become shorter.
      const { buffer, bytesRead } = await file.read(Buffer.allocUnsafe(end - start), 0, end - start, start)
      return buffer.toString('utf8', 0, bytesRead)
    }
    const entryAt = async (index: number) => JSON.parse(await textAt(index)) as unknown
    const last = isDocument && entries.length > 0 ? recordOf(await entryAt(entries.length - 1)) : undefined
    return createListStore({
      count: entries.length,
      changedAt,
      openRecords: last && !last.finishedAt ? 1 : 0,
      keyOf: async (index) => hash('sha256', await textAt(index)),
      bytesOf: (index) => entries[index]!.end - entries[index]!.start,
      recordAt: entryAt,
      close: () => file.close(),
    })
  } catch (err) {
    await file.close()
    throw err
  }
}

/**
 * Comparing single bytes is sound, as UTF-8 never uses these ASCII values inside a longer
 * character.
 */
const [quote, backslash, comma, openBrace, closeBrace, openBracket, closeBracket] = Buffer.from('"\\,{}[]')
/**
 * In `{"chatHistory":[{` the depth is 1 after the first brace and 2 after the bracket, so a
 * bracket that opens at depth 2 begins an entry.
 */
const historyDepth = 2

/** Finds the entries of the history without building them: a long conversation is one large document. */
async function outlineDocument(file: FileHandle, size: number, expectedId: string): Promise<Range[]> {
  const entries: Range[] = []
  /** The document without its history entries: what is left is small enough to parse. */
  const around: Buffer[] = []
  let depth = 0
  let isInString = false
  let isEscaped = false
  let isInHistory = false
  let member = ''
  let start = 0
  const isWhole = await readChunks(file, 0, size, {}, (bytes, offset) => {
    let from = 0
    for (let at = 0; at < bytes.length; at++) {
      const byte = bytes[at]!
      if (isInString) {
        if (isEscaped) isEscaped = false
        else if (byte === backslash) isEscaped = true
        else if (byte === quote) isInString = false
        else if (depth === 1) member += String.fromCharCode(byte)
      } else if (byte === quote) {
        isInString = true
        // A name or a value starts afresh here, so when a bracket opens at depth 1, `member` holds
        // the name in front of it.
        if (depth === 1) member = ''
      } else if (byte === openBrace || byte === openBracket) {
        if (depth === 1) isInHistory = byte === openBracket && member === 'chatHistory'
        if (isInHistory && depth === historyDepth) {
          // `null` takes the entry's place, so a list of two entries is left as `[null,null]` and
          // still parses. The entry's own JSON is not parsed until it is read.
          start = offset + at
          around.push(Buffer.from(bytes.subarray(from, at)), Buffer.from('null'))
        }
        depth++
      } else if (byte === closeBrace || byte === closeBracket) {
        depth--
        if (isInHistory && depth === historyDepth) {
          entries.push({ start, end: offset + at + 1 })
          from = at + 1
        }
        if (depth === 1) isInHistory = false
      } else if (byte === comma && depth === 1) member = ''
    }
    // The rest of the chunk is kept unless the chunk ends inside an entry; the next chunk then
    // keeps nothing until that entry closes and moves `from`.
    if (!(isInHistory && depth > historyDepth)) around.push(Buffer.from(bytes.subarray(from)))
  })
  if (!isWhole) throw new Error('History changed during read')
  const { chatHistory, sessionId, ...told } = recordOf(JSON.parse(Buffer.concat(around).toString())) ?? {}
  const isSound = Array.isArray(chatHistory) && sessionId === expectedId
  const texts = { ...told, sessionId } as Record<string, unknown>
  if (!isSound || !requiredTexts.every((name) => textOf(texts[name])))
    throw new Error('Invalid legacy session document')
  return entries
}

/** Entries form a tree, and the conversation is the way to the one that was written last. */
async function outlineBranch(file: FileHandle, size: number): Promise<Range[]> {
  const entries = new Map<unknown, Range & { parentId: unknown }>()
  let last: unknown
  let header: unknown
  let end = 0
  const take = (line: string, place: Range) => {
    ;({ end } = place)
    if (line.trim() === '') return
    const entry: unknown = parseJson(line)
    if (!isRecord(entry)) throw new Error('Invalid history entry')
    if (header === undefined) header = entry
    else entries.set((last = entry.id), { ...place, parentId: entry.parentId ?? null })
  }
  const { completed } = await readLinesInRange(file, 0, size, ({ line, ...place }) => take(line, place))
  if (!completed) throw new Error('Incomplete history')
  // If the reported lines stop short of the size, as they may when the last one has no line break,
  // the remainder is taken as one more line.
  if (end < size) {
    const { buffer } = await file.read(Buffer.allocUnsafe(size - end), 0, size - end, end)
    take(buffer.toString('utf8'), { start: end, end: size })
  }
  const { id, cwd } = recordOf(header) ?? {}
  if (!textOf(id) || !textOf(cwd)) throw new Error('Invalid history entry')
  const way = new Set<Range & { parentId: unknown }>()
  // With entries 1, 2 and 3, where 2 and 3 both have parent 1, the walk goes 3, 1 and the result
  // is 1, 3. It ends at a parent that is not in the map, and `way` also stops it if the parents
  // form a circle.
  for (let at = entries.get(last); at && !way.has(at); at = entries.get(at.parentId)) way.add(at)
  return [...way].reverse()
}

const isOfDocument = (entry: unknown) => recordOf(entry)?.type !== 'message'

export const auggieConversations: ConversationFormat = {
  open: openHistory,
  unreadable: 'auggie history replay unreadable',
  translateLine(entry, state: Partial<LegacyState>) {
    if (!isOfDocument(entry)) return translateV2Entry(entry)
    // Kept from entry to entry, because a call made in one exchange may be answered in a later
    // one.
    state.calls ??= new Map()
    state.open ??= new Set()
    return translateLegacyEntry(entry, state as LegacyState)
  },
  timeOf: (entry) => textOf(recordOf(entry)?.finishedAt),
  holdsWholeTurns: true,
  observeTurnFacts: (entry) => (isOfDocument(entry) ? legacyTurnFactsOf(entry) : null),
}
