import type { Samples } from '#ui/voice/workers/messages.ts'

interface PendingSentence {
  samples: Samples
  /** The draft when the sentence began: its text goes behind that. */
  draftThen: string
}

/** The sentences of a hands-free dictation, from their first sound until their text is in the draft. */
export interface PendingSentences {
  /** Somebody begins to speak. */
  begin(): void
  /** What has begun was no speech. */
  drop(): void
  /** The sentence that has begun is complete; answers its number. */
  complete(samples: Samples): number
  /** Removes a sentence whose text is there; answers the draft when it began. */
  take(index: number): string | undefined
  /** Runs `write`, which puts a text into the draft. Later sentences go behind that text. */
  keepBehind(write: () => void): void
  /** The sound of all sentences whose text isn't there. */
  unwritten(): Samples[]
}

export function createPendingSentences(readDraft: () => string): PendingSentences {
  const sentences = new Map<number, PendingSentence>()
  let last = 0

  return {
    begin: () => void sentences.set(last + 1, { samples: new Float32Array(), draftThen: readDraft() }),
    drop: () => void sentences.delete(last + 1),
    complete(samples) {
      last++
      sentences.set(last, { samples, draftThen: sentences.get(last)?.draftThen ?? readDraft() })
      return last
    },
    take(index) {
      const draftThen = sentences.get(index)?.draftThen
      sentences.delete(index)
      return draftThen
    },
    keepBehind(write) {
      const before = readDraft()
      write()
      const after = readDraft()
      for (const later of sentences.values()) {
        const typedOn = before.slice(later.draftThen.length)
        if (before.startsWith(later.draftThen) && after.endsWith(typedOn)) {
          later.draftThen = after.slice(0, after.length - typedOn.length)
        }
      }
    },
    unwritten: () => Array.from(sentences.values(), ({ samples }) => samples),
  }
}
