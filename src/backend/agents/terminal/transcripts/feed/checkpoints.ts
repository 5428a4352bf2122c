import { parseJson } from '#common/json/read.ts'
import type { ToldRecord } from '#backend/agents/conversations/told-record.ts'
import type { ConversationRef, Position } from '#backend/storage/conversations/conversation-reader.ts'
import type { TranscriptCheckpoint } from '#backend/storage/tables/transcript-files.ts'
import { TranscriptFolds } from '../folds/transcript-folds.ts'
import type { FeedSetting } from './feed-options.ts'

/** How far one conversation was read, and what was made of it. It is replaced whole when the conversation is. */
export interface Reading {
  /** How far the conversation was read; undefined before the first read. */
  position: Position | undefined
  /** The records after that place when it was last read. They may still change. */
  open: readonly ToldRecord[]
  size: number
  /** The place from which on the conversation may still change. */
  settled: number
  folds: TranscriptFolds
  savedLineEnd: number
}

export function beginReading({ transcripts, continuationsBeforeAttach }: FeedSetting): Reading {
  const folds = new TranscriptFolds(transcripts, continuationsBeforeAttach === 'history' ? undefined : 0)
  return { position: undefined, open: [], size: 0, settled: 0, folds, savedLineEnd: 0 }
}

export const refOf = ({ adapterId, platformSessionId }: FeedSetting, path: string): ConversationRef => ({
  adapterId,
  conversationId: platformSessionId,
  path,
})

interface Resumed {
  outcome: string
  path?: string
  reading?: Reading
}

/**
 * Restores how far a conversation was read. Without a `reading` in the answer, it is read from its start.
 * `isSuperseded` is asked after each wait.
 */
export async function restoreCheckpoint(
  feed: FeedSetting,
  knownPath: string | undefined,
  isSuperseded: () => boolean,
): Promise<Omit<Resumed, 'outcome'>> {
  const { sessionId, logger } = feed
  let checkpoint: TranscriptCheckpoint | null
  try {
    checkpoint = feed.checkpoints.load()
  } catch (err) {
    logger.warn('external transcript checkpoint load failed', { sessionId, err })
    return {}
  }
  const { outcome, ...resumed } = checkpoint
    ? await resume(feed, checkpoint, knownPath, isSuperseded).catch(() => ({ outcome: 'skipped: unreadable' }))
    : { outcome: 'none saved' }
  logger.debug('external transcript checkpoint', { sessionId, outcome, lineEnd: checkpoint?.lineEnd })
  return resumed
}

async function resume(
  feed: FeedSetting,
  { filePath: path, lineEnd, fingerprint, stateJson }: TranscriptCheckpoint,
  knownPath: string | undefined,
  isSuperseded: () => boolean,
): Promise<Resumed> {
  if (knownPath !== undefined && knownPath !== path) return { outcome: 'skipped: another file' }
  if (!Number.isSafeInteger(lineEnd) || lineEnd <= 0) return { outcome: 'skipped: malformed' }
  const folds = TranscriptFolds.fromState(feed.transcripts, parseJson(stateJson))
  if (!folds) return { outcome: 'skipped: unrecognized state' }
  const conversation = refOf(feed, path)
  const found = await feed.reader.look(conversation)
  if (!found) return { outcome: 'skipped: file missing' }
  if (found.size < lineEnd) return { outcome: 'skipped: file shrank' }
  const isFarBehind = found.size - lineEnd > feed.limits.historyLimitBytes
  if (isFarBehind && !folds.title) return { outcome: 'skipped: too far behind' }
  const after = { place: lineEnd, proof: fingerprint }
  const start = await feed.reader.read(conversation, { after, until: lineEnd, only: 'notes' })
  if (isSuperseded()) return { outcome: 'skipped: superseded' }
  if (start.status === 'rewritten') return { outcome: 'skipped: file rewritten' }
  if (start.status !== 'ok') return { outcome: 'skipped: unreadable' }
  const fresh = beginReading(feed)
  if (isFarBehind) {
    if (folds.title?.value()) folds.title.finishPrefix?.()
    Object.assign(fresh.folds, { title: folds.title, titlePrefixEnd: lineEnd })
    return { outcome: 'resumed title prefix', path, reading: fresh }
  }
  if (feed.continuationsBeforeAttach === 'history') folds.continuation = fresh.folds.continuation
  return { outcome: 'resumed', path, reading: { ...fresh, position: start.position, folds, savedLineEnd: lineEnd } }
}

/** Saves a reading when it has moved; while a turn runs, only now and then. */
export function createCheckpointSaver(feed: FeedSetting) {
  const { checkpoints, limits, logger, now, reader, sessionId } = feed
  let savedAt = -Infinity
  let isFailing = false

  return async (path: string, reading: Reading, isRunning: boolean, isCurrent: () => boolean): Promise<void> => {
    const { folds, position, savedLineEnd } = reading
    if (!position || position.place === 0 || position.place === savedLineEnd) return
    if (folds.continuation.baseline === undefined) return
    if (isRunning && now() - savedAt < limits.checkpointIntervalMs) return
    try {
      const stateJson = JSON.stringify(folds.toState())
      // The seal must cover exactly what was folded.
      const sealed = await reader.seal(refOf(feed, path), position)
      if (!sealed || !isCurrent()) return
      checkpoints.save({ filePath: path, lineEnd: sealed.place, fingerprint: sealed.proof, stateJson })
      reading.savedLineEnd = sealed.place
      savedAt = now()
      isFailing = false
    } catch (err) {
      if (!isFailing) logger.warn('external transcript checkpoint save failed', { sessionId, err })
      isFailing = true
    }
  }
}
