import type { AttentionScope } from '#common/attention/attention-targets.ts'
import { hasOpenDialog } from '#ui/components/primitives/hotkeys/hotkeys-provider.tsx'
import type { HostSlot } from '#ui/foundation/slots/slots.ts'
import { useAppCommand } from '../commands/app-command.ts'
import { useInboxJump } from './inbox-jump.ts'

function InboxJumpCommands() {
  const jump = useInboxJump()
  // A key must not change the page behind a dialog. The palette is one itself, and what is chosen there counts.
  const jumpIn = (scope: AttentionScope) => (press?: KeyboardEvent) => {
    if (!press || !hasOpenDialog()) jump(scope)
  }
  useAppCommand('go-to-next-attention-task', jumpIn('attention'))
  useAppCommand('go-to-next-unread-task', jumpIn('unread'))
  useAppCommand('go-to-next-needs-you-task', jumpIn('needs-you'))
  return null
}

export default { windows: ['main'], gates: 'inside', Component: InboxJumpCommands } satisfies HostSlot
