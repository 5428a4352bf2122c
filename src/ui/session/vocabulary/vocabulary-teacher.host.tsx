/*
 * Keeps the vocabulary teacher's code out of the main window's start: the lazy component is
 * rendered only after the dictation controller has first notified its subscribers.
 */
import { Suspense, useEffect, useState } from 'react'
import type { HostSlot } from '#ui/foundation/slots/slots.ts'
import { trackLazyResidency } from '#ui/foundation/start/lazy-module.tsx'
import { dictationController } from '#ui/voice/dictation/registration.ts'

const VocabularyTeacher = trackLazyResidency(() => import('./vocabulary-teacher.tsx'), 'VocabularyTeacher')

/** Loads the teacher with the first dictation. */
function VocabularyHost() {
  const [hasDictated, setDictated] = useState(false)
  // Nothing sets this back to false, so the teacher stays mounted afterwards.
  useEffect(() => dictationController.subscribe(() => setDictated(true)), [])
  return <Suspense>{hasDictated && <VocabularyTeacher />}</Suspense>
}

export default { windows: ['main'], gates: 'inside', Component: VocabularyHost } satisfies HostSlot
