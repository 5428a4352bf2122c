import type { HostSlot } from '#ui/foundation/slots/slots.ts'
import { useAppCommand } from '../commands/app-command.ts'
import { useInboxJump } from './inbox-jump.ts'

function InboxJumpCommands() {
  const jump = useInboxJump()
  useAppCommand('go-to-next-attention-task', () => jump('attention'))
  useAppCommand('go-to-next-unread-task', () => jump('unread'))
  useAppCommand('go-to-next-needs-you-task', () => jump('needs-you'))
  return null
}

export default { windows: ['main'], gates: 'inside', Component: InboxJumpCommands } satisfies HostSlot
