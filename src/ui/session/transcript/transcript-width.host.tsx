/*
 * Applies the transcript width preference in the main and overlay windows through a component that
 * draws nothing.
 */
import type { HostSlot } from '#ui/foundation/slots/slots.ts'
import { useTranscriptWidth } from './rows/list/reading-preferences.ts'

function TranscriptWidth() {
  useTranscriptWidth()
  return null
}

export default { windows: ['main', 'overlay'], gates: 'inside', Component: TranscriptWidth } satisfies HostSlot
