import { createHash } from 'node:crypto'
import type { SequencedUpdate } from '#common/session/stream.ts'

/** Tells whether a conversation still begins as it did when another session branched from it. */
export function transcriptPrefixFingerprint(updates: readonly Pick<SequencedUpdate, 'update'>[]): string {
  const hash = createHash('sha256')
  for (const { update } of updates) hash.update(`${JSON.stringify(update)}\n`)
  return hash.digest('hex')
}
