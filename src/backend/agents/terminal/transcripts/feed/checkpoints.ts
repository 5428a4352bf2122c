import { stat } from 'node:fs/promises'
import { parseJson } from '#common/json/read.ts'
import { openOutsideFile } from '#backend/foundation/files/outside-files.ts'
import type { TranscriptCheckpoint } from '#backend/storage/tables/transcript-files.ts'
import { TranscriptFolds } from '../folds/transcript-folds.ts'
import type { FeedSetting } from './feed-options.ts'
import { FileFollower, fingerprintOf, isSameContent } from './file-follower.ts'

/** How far one file was read, and what was made of it. It is replaced whole when the file is. */
export interface Reading {
  follower: FileFollower
  folds: TranscriptFolds
  /** The translator's own. */
  toolUseCache: Record<string, unknown>
  savedLineEnd: number
}

export function beginReading({ transcripts, continuationsBeforeAttach }: FeedSetting): Reading {
  const folds = new TranscriptFolds(transcripts, continuationsBeforeAttach === 'history' ? undefined : 0)
  return { follower: new FileFollower(), folds, toolUseCache: {}, savedLineEnd: 0 }
}

interface Resumed {
  outcome: string
  path?: string
  reading?: Reading
}

/** Without a `reading`, the file is read from its start. `isSuperseded` is asked after the waits. */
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
  const status = await stat(path).catch(() => undefined)
  if (!status) return { outcome: 'skipped: file missing' }
  if (status.size < lineEnd) return { outcome: 'skipped: file shrank' }
  const isFarBehind = status.size - lineEnd > feed.limits.historyLimitBytes
  if (isFarBehind && !folds.title) return { outcome: 'skipped: too far behind' }
  await using file = await openOutsideFile(path)
  const found = await fingerprintOf(file, lineEnd)
  const follower = await FileFollower.resume(file, status, lineEnd)
  if (isSuperseded()) return { outcome: 'skipped: superseded' }
  if (!isSameContent(fingerprint, found)) return { outcome: 'skipped: file rewritten' }
  const fresh = beginReading(feed)
  if (isFarBehind) {
    if (folds.title?.value()) folds.title.finishPrefix?.()
    Object.assign(fresh.folds, { title: folds.title, titlePrefixEnd: lineEnd })
    return { outcome: 'resumed title prefix', path, reading: fresh }
  }
  if (feed.continuationsBeforeAttach === 'history') folds.continuation = fresh.folds.continuation
  return { outcome: 'resumed', path, reading: { ...fresh, follower, folds, savedLineEnd: lineEnd } }
}

/** Saves a reading when it has moved; while a turn runs, only now and then. */
export function createCheckpointSaver({ checkpoints, limits, logger, now, sessionId }: FeedSetting) {
  let savedAt = -Infinity
  let isFailing = false

  return async (path: string, reading: Reading, isRunning: boolean, isCurrent: () => boolean): Promise<void> => {
    const { folds, follower, savedLineEnd } = reading
    const { lineEnd } = follower.cursor
    if (lineEnd === 0 || lineEnd === savedLineEnd || folds.continuation.baseline === undefined) return
    if (isRunning && now() - savedAt < limits.checkpointIntervalMs) return
    try {
      const stateJson = JSON.stringify(folds.toState())
      await using file = await openOutsideFile(path)
      const status = await file.stat()
      // The fingerprint must be of the bytes that were folded.
      if (await follower.isRewritten(file, status, () => !isCurrent())) return
      const fingerprint = await fingerprintOf(file, lineEnd)
      if (!isCurrent()) return
      checkpoints.save({ filePath: path, lineEnd, fingerprint, stateJson })
      reading.savedLineEnd = lineEnd
      savedAt = now()
      isFailing = false
    } catch (err) {
      if (!isFailing) logger.warn('external transcript checkpoint save failed', { sessionId, err })
      isFailing = true
    }
  }
}
