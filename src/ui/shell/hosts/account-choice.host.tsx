/*
 * Shows the account-choice dialog for the request that `useConnectionPrompts` hands out, keyed by
 * its id so that each request starts with fresh state. Nothing is drawn while the dialog suspends.
 */
import { Suspense } from 'react'
import type { HostSlot } from '#ui/foundation/slots/slots.ts'
import { useFlows } from '#ui/shell/frame/flows.ts'
import { useConnectionPrompts } from './use-connection-prompts.ts'

function AccountChoiceHost() {
  const { 'account-choice': Dialog } = useFlows()
  const head = useConnectionPrompts('AccountChoiceHost', Dialog !== undefined)
  return (
    <Suspense>
      {Dialog && head && <Dialog key={head.request.id} request={head.request} onAnswer={head.answer} />}
    </Suspense>
  )
}

export default { windows: ['main', 'overlay'], gates: 'outside', Component: AccountChoiceHost } satisfies HostSlot
