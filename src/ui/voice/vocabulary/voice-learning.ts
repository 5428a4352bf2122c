import type { VoiceLearning } from '#ui/session/composer/dictation/use-dictation-ledger.ts'
import { ListenerSet } from '#ui/foundation/client/event-hub.ts'

/** What learns from corrections. It is loaded with the first dictation, before which there is nothing to learn from. */
let teacher: VoiceLearning | undefined

/** Answers what takes it away again. */
export function installVoiceTeacher(next: VoiceLearning): () => void {
  teacher = next
  return () => {
    if (teacher === next) teacher = undefined
  }
}

export const voiceLearning: VoiceLearning = {
  analyze: (dictated, text) => teacher?.analyze(dictated, text) ?? [],
  learn: (pairs) => teacher?.learn(pairs),
}

/** Hears when there are new words to approve. */
export const vocabularySuggestions = new ListenerSet<void>()
