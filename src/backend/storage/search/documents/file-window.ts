/*
 * Checks a request for a part of a transcript and reads that part around, before or after an
 * offset in the file. The batches from either side are joined into one numbered list of updates.
 * The window also carries the offsets where its neighbours begin, so a caller walks through the
 * file by sending `earlier` or `later` back with the matching direction; null means that there is
 * nothing further on that side.
 */
import { isRecord } from '#common/json/read.ts'
import type { SequencedUpdate } from '#common/session/stream.ts'
import type {
  FileWindowRequest,
  TranscriptFileIdentity,
  TranscriptFileWindow,
} from '#common/transcript-search/records.ts'
import type {
  ConversationReader,
  ConversationRef,
  ReadRequest,
} from '#backend/storage/conversations/conversation-reader.ts'

const directions: readonly unknown[] = ['around', 'before', 'after']
const defaultBudgetBytes = 256 * 1024

/** Checks a request; null for anything that is none. */
export function parseFileWindowRequest(value: unknown): FileWindowRequest | null {
  if (!isRecord(value)) return null
  const { fileId, offset, direction, budgetBytes } = value
  if (!Number.isSafeInteger(fileId) || !Number.isSafeInteger(offset) || (offset as number) < 0) return null
  if (!directions.includes(direction)) return null
  // `> 0` also turns away NaN. Fractions pass, because the reading rounds them up.
  if (budgetBytes !== undefined && !(typeof budgetBytes === 'number' && budgetBytes > 0)) return null
  return {
    fileId: fileId as number,
    offset: offset as number,
    direction: direction as FileWindowRequest['direction'],
    ...(budgetBytes !== undefined && { budgetBytes }),
  }
}

/** Identifies a conversation as it is now; null when it no longer exists. */
export async function readFileIdentity(
  reader: ConversationReader,
  conversation: ConversationRef,
): Promise<TranscriptFileIdentity | null> {
  const now = await reader.look(conversation, Number.MAX_SAFE_INTEGER)
  return now && { size: now.size, headHash: now.digest }
}

/** Reads about as much as the budget allows, but at least something to show if there is anything. */
export async function readTranscriptWindow(
  reader: ConversationReader,
  conversation: ConversationRef,
  { fileId, offset: wanted, direction, budgetBytes = defaultBudgetBytes }: FileWindowRequest,
): Promise<TranscriptFileWindow | null> {
  const identity = await readFileIdentity(reader, conversation)
  if (!identity) return null
  // A place past the end of the file becomes the end.
  const offset = Math.min(wanted, identity.size)

  async function read(request: ReadRequest) {
    const batch = await reader.read(conversation, { after: { place: offset }, anew: true, ...request })
    if (batch.status === 'unreadable') throw new Error(batch.reason)
    return batch.status === 'ok' ? batch : undefined
  }

  // A window around a place gives half the budget to each side, 131072 bytes by default. Lines
  // without updates can use up a whole budget, so each further round doubles it and reads again
  // from the same offset, 350 then 700 then 1400, until there is something to show or both ends
  // are reached.
  for (let budget = direction === 'around' ? budgetBytes / 2 : budgetBytes; ; budget *= 2) {
    const bytes = Math.ceil(budget)
    const before =
      direction === 'after' ? undefined : await read({ bytesBefore: bytes, until: offset, bytes: Infinity })
    const after = direction === 'before' ? undefined : await read({ bytes })
    const records = [...(before?.records ?? []), ...(after?.records ?? []), ...(after?.open ?? [])]
    const updates: SequencedUpdate[] = []
    let anchorSeq: number | null = null
    for (const { start, end, at, updates: said } of records) {
      // The anchor is the index of the first update of the line that covers the offset. `end` is
      // exclusive, so an offset on a border belongs to the line that starts there; a line without
      // updates gives no anchor.
      if (direction === 'around' && start <= offset && offset < end && said.length > 0) anchorSeq = updates.length
      for (const update of said) updates.push({ seq: updates.length, update, at })
    }
    // A side that was not asked for counts as reached, since no larger budget would bring more
    // from it.
    const reachesStart = !before || before.start === 0
    const reachesEnd = !after || after.isLatest
    if (updates.length === 0 && !(reachesStart && reachesEnd)) continue

    // Without an earlier side the window begins at the offset itself: `after` at 500 offers
    // `earlier` from 500.
    const start = before?.start === 0 ? 0 : (before?.records[0]?.start ?? offset)
    const end = after ? (after.open.at(-1)?.end ?? after.position.place) : offset
    return {
      history: { epoch: `${fileId}:${start}-${end}:${identity.headHash}`, updates },
      anchorSeq,
      earlier: start > 0 ? { fileId, beforeOffset: start } : null,
      later: reachesEnd && after ? null : end < identity.size ? { fileId, afterOffset: end } : null,
      identity,
    }
  }
}
