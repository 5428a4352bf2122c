/*
 * Connects the vocabulary learner to the stored vocabulary and installs it as the window's teacher
 * while this component is mounted. New suggestions reach the toast through
 * `vocabularySuggestions`.
 */
import { useEffect, useState } from 'react'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { useLatest } from '#ui/foundation/helpers/use-latest.ts'
import { VoiceSuggestionToast } from '#ui/shell/toasts/voice-suggestion-toast.tsx'
import { useVoiceSettingsPlace } from '#ui/voice/dictation/use-dictation.ts'
import { createVocabularyLearner, heardVersusWritten } from '#ui/voice/vocabulary/learner.ts'
import { installVoiceTeacher, vocabularySuggestions } from './voice-learning.ts'
import { useVocabulary } from './vocabulary-setting.ts'

/** Learns from the corrections in this window, and offers to review new terms. */
export function VocabularyTeacher() {
  const latest = useLatest(useVocabulary())
  const openReview = useVoiceSettingsPlace()('voice-vocabulary')
  // Made once, so the learner survives renders. It goes through `latest` because `useVocabulary`
  // returns a new object when the vocabulary changes, and a captured one would be outdated.
  const [learner] = useState(() =>
    createVocabularyLearner({
      read: () => latest.current.read(),
      write: (vocabulary) => latest.current.write(vocabulary),
      now: Date.now,
      onSuggested: () => vocabularySuggestions.call(),
    }),
  )
  useEffect(
    () =>
      installVoiceTeacher({
        analyze: heardVersusWritten,
        learn: (pairs) => logFailure('learning from a correction', learner.learn(pairs)),
        forgetTerm: learner.forgetTerm,
      }),
    [learner],
  )
  // Without a place to open for the review no toast is drawn, but learning goes on.
  return openReview && <VoiceSuggestionToast subscribe={vocabularySuggestions.add} openReview={openReview} />
}
