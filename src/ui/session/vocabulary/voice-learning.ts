import type { VoiceLearning } from '../composer/dictation/use-dictation-ledger.ts'
import { ListenerSet } from '#ui/foundation/client/event-hub.ts'

interface VocabularyTeacher extends VoiceLearning {
  /** Forgets corrections for a term that were made only once. */
  forgetTerm: (key: string) => void
}

/** Learns from corrections. It is loaded with the first dictation; there is nothing to learn before that. */
let teacher: VocabularyTeacher | undefined

/** Sets the teacher, until the answered function is called. */
export function installVoiceTeacher(next: VocabularyTeacher): () => void {
  teacher = next
  return () => {
    if (teacher === next) teacher = undefined
  }
}

export const voiceLearning: VoiceLearning = {
  analyze: (dictated, text) => teacher?.analyze(dictated, text) ?? [],
  learn: (pairs) => teacher?.learn(pairs),
}

export const forgetPendingTerm = (key: string): void => teacher?.forgetTerm(key)

/** Notifies when there are new terms to approve. */
export const vocabularySuggestions = new ListenerSet<void>()
