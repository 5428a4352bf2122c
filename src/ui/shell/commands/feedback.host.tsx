/*
 * Shows the feedback dialog for the latest request. Both the command and outside callers go
 * through `requestFeedback`, which puts a request into `pending`; the component renders whatever
 * lies there, and closing clears it.
 */
import { Suspense } from 'react'
import { useCommandBus } from '#ui/components/primitives/hotkeys/hotkeys-context.ts'
import { useZoneCommand } from '#ui/components/primitives/hotkeys/use-zone-command.ts'
import { createPageValue, usePageValue } from '#ui/foundation/page-value.ts'
import type { HostSlot } from '#ui/foundation/slots/slots.ts'
import { useFlows } from '#ui/shell/frame/flows.ts'

const pending = createPageValue<{ id: number; initialType: string | undefined } | null>(null)
/**
 * Gives each request its own key, so a second request remounts the dialog even with the same
 * category.
 */
let lastId = 0

/** Opens a fresh feedback dialog, with this category chosen. */
export const requestFeedback = (initialType?: string): void => pending.set({ id: ++lastId, initialType })

function FeedbackCommand() {
  const { feedback: Dialog } = useFlows()
  const request = usePageValue(pending)
  useZoneCommand(useCommandBus(), 'send-feedback', () => requestFeedback(), { enabled: Dialog !== undefined })
  if (!Dialog || !request) return null
  // A late close from request 1 must not clear request 2, hence the comparison by identity.
  const close = () => pending.read() === request && pending.set(null)
  return (
    <Suspense>
      <Dialog key={request.id} initialType={request.initialType} onClose={close} />
    </Suspense>
  )
}

export default { windows: ['main'], gates: 'outside', Component: FeedbackCommand } satisfies HostSlot
