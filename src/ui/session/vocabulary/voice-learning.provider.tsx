import type { ReactNode } from 'react'
import type { ProviderSlot } from '#ui/foundation/slots/slots.ts'
import { VoiceLearningContext } from '../composer/dictation/use-dictation-ledger.ts'
import { voiceLearning } from './voice-learning.ts'

/** Lets every composer teach the dictation what its person corrects. */
const VoiceLearningProvider = ({ children }: { children: ReactNode }) => (
  <VoiceLearningContext value={voiceLearning}>{children}</VoiceLearningContext>
)

export default { order: 90, Component: VoiceLearningProvider } satisfies ProviderSlot
