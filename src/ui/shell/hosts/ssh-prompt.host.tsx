/*
 * Shows the oldest SSH prompt of this window in the dialog that the flows provide. Whether there
 * is such a dialog goes into the hook, which declines prompts without one.
 */
import { Suspense } from 'react'
import type { HostSlot } from '#ui/foundation/slots/slots.ts'
import { useFlows } from '#ui/shell/frame/flows.ts'
import { useConnectionPrompts } from './use-connection-prompts.ts'

function SshPromptHost() {
  const { 'ssh-prompt': Dialog } = useFlows()
  const head = useConnectionPrompts('SshPromptHost', Dialog !== undefined)
  if (!Dialog || !head) return null
  return (
    <Suspense>
      <Dialog request={head.request} onReply={head.answer} onExpired={head.drop} />
    </Suspense>
  )
}

export default { windows: ['main', 'overlay'], gates: 'outside', Component: SshPromptHost } satisfies HostSlot
