import type { TranscriptDoc } from '../index/source-docs.ts'

/** What was read of sessions and is not committed yet: at most one read for each session. */
export interface HeldReadRegistry {
  /** Takes the place of the read that the session held before. */
  hold(readId: number, sessionId: string, docs: TranscriptDoc[]): void
  /** Hands the documents over, if this read is held for that session. */
  take(readId: number, sessionId: string): TranscriptDoc[] | undefined
  release(readId: number): void
  clear(): void
}

export function createHeldReadRegistry(): HeldReadRegistry {
  const reads = new Map<string, { readId: number; docs: TranscriptDoc[] }>()
  return {
    hold: (readId, sessionId, docs) => void reads.set(sessionId, { readId, docs }),
    take(readId, sessionId) {
      const read = reads.get(sessionId)
      if (read?.readId !== readId) return undefined
      reads.delete(sessionId)
      return read.docs
    },
    release(readId) {
      for (const [sessionId, read] of reads) if (read.readId === readId) reads.delete(sessionId)
    },
    clear: () => reads.clear(),
  }
}
