/*
 * Installs the keyboard viewport variables on mount and gives the installer's result to React as
 * the effect's cleanup; it draws nothing.
 */
import { useEffect } from 'react'
import { installKeyboardViewportVariables } from '#ui/components/sheet/keyboard-viewport.ts'
import type { HostSlot } from '#ui/foundation/slots/slots.ts'

function KeyboardViewport() {
  useEffect(() => installKeyboardViewportVariables(), [])
  return null
}

export default { windows: ['main', 'overlay'], gates: 'outside', Component: KeyboardViewport } satisfies HostSlot
