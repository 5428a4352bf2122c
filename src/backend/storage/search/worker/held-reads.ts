import type { TranscriptDoc } from '../index/source-docs.ts'

/** Messages that were read from sessions and aren't committed yet, with at most one read for each session. */
export interface HeldReadRegistry {
  /** Keeps a read, and drops the former one of the session. */
  hold(readId: number, sessionId: string, docs: TranscriptDoc[]): void
  /** Answers the messages of a read and forgets it; undefined when it isn't held for that session. */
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
