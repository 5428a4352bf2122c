import type { VoiceLearning } from '../composer/dictation/use-dictation-ledger.ts'
import { ListenerSet } from '#ui/foundation/client/event-hub.ts'

interface VocabularyTeacher extends VoiceLearning {
  /** Forgets corrections that were made once. */
  forgetTerm: (key: string) => void
}

/** What learns from corrections. It is loaded with the first dictation, before which there is nothing to learn from. */
let teacher: VocabularyTeacher | undefined

/** Answers what takes it away again. */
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

/** Hears when there are new words to approve. */
export const vocabularySuggestions = new ListenerSet<void>()
