import { useEffect, useRef } from 'react'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { trackQuietly } from '#ui/foundation/helpers/track-quietly.ts'
import { taskSlots } from '#ui/work/tasks/selection.ts'
import type { SlotStates } from '../slots/slot-state.ts'

/** So long a layout has to last to be worth telling. */
const settledMs = 2000

interface ViewFacts {
  slots: SlotStates
  tabsEnabled: boolean
  railCollapsed: boolean
}

/** Tells which parts of the page people use together, once per layout in which they stay. */
export function useViewTelemetry({ slots, tabsEnabled, railCollapsed }: ViewFacts): void {
  const { app } = useBackendClient()
  const shown = taskSlots.filter((slot) => slots[slot].tabs.length > 0)
  const splitSlots = taskSlots.filter((slot) => slots[slot].split)
  const tabCount = shown.reduce((count, slot) => count + slots[slot].tabs.length, 0)
  const signature = [shown.join(), tabCount, splitSlots.join(), tabsEnabled, railCollapsed].join('|')
  const sent = useRef<string>(undefined)
  useEffect(() => {
    if (signature === sent.current) return undefined
    const timer = setTimeout(() => {
      sent.current = signature
      trackQuietly(app, 'taskViewChanged', { slots: shown, tabCount, splitSlots, tabsEnabled, railCollapsed })
    }, settledMs)
    return () => clearTimeout(timer)
    // oxlint-disable-next-line react-hooks/exhaustive-deps -- the signature says when any of it has changed
  }, [app, signature])
}
