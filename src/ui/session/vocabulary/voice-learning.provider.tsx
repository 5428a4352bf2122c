/*
 * Puts the shared `voiceLearning` object into context. The object looks up the installed teacher
 * on each call, so it can be provided before any teacher exists.
 */
import type { ReactNode } from 'react'
import type { ProviderSlot } from '#ui/foundation/slots/slots.ts'
import { VoiceLearningContext } from '../composer/dictation/use-dictation-ledger.ts'
import { voiceLearning } from './voice-learning.ts'

/** Lets every composer report corrections of dictated text. */
const VoiceLearningProvider = ({ children }: { children: ReactNode }) => (
  <VoiceLearningContext value={voiceLearning}>{children}</VoiceLearningContext>
)

export default { order: 90, Component: VoiceLearningProvider } satisfies ProviderSlot
