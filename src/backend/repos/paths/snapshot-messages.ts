/*
 * Defines what the back end and the snapshot worker send each other, and checks a reply's shape
 * before its tables are used. The `id` of a request comes back in its reply, which ties the two
 * together.
 */
import { isRecord } from '#common/json/read.ts'
import { isPathIndexSnapshot, type PathIndexSnapshot } from './path-index.ts'

export interface TrackedSnapshotRequest {
  id: number
  worktreePath: string
  /** The output of `git ls-files -z`. */
  listing: Uint8Array
  /** The digest of the snapshot that the back end holds. */
  heldDigest: string | undefined
}

export type TrackedSnapshotReply =
  | { type: 'built'; id: number; snapshot: PathIndexSnapshot; digest: string }
  | { type: 'same'; id: number }
  | { type: 'failed'; id: number; message: string }

/**
 * Gives undefined without a numeric `id` or with an unknown type, and the receiver then ignores
 * the message.
 */
export function parseTrackedSnapshotReply(reply: unknown): TrackedSnapshotReply | undefined {
  if (!isRecord(reply) || typeof reply.id !== 'number') return undefined
  const { type, id, snapshot, digest, message } = reply
  if (type === 'same') return { type, id }
  if (type === 'failed')
    return { type, id, message: typeof message === 'string' ? message : 'Tracked snapshot build failed' }
  if (type !== 'built') return undefined
  if (isPathIndexSnapshot(snapshot) && typeof digest === 'string') return { type, id, snapshot, digest }
  // The `id` is readable, so this becomes a failure rather than undefined: the read that waits for
  // it would otherwise never end.
  return { type: 'failed', id, message: 'The tracked snapshot worker sent an unreadable snapshot' }
}
